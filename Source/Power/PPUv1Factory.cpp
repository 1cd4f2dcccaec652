/*
 * Describes the unit's parameters in one table and builds units from it. Hosts see the table
 * through powerPolicyUnitParameters() and through the target info of getPowerUnits(), whose
 * callback ends in the same makePowerPolicyUnit() that hosts can call directly. That function
 * fills gaps in the host's parameters from the table before it constructs PPUv1, which needs a
 * value for every one of them.
 */
#include "Power/PPUv1Factory.h"

#include "Power/PPUv1.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoPeripheral.h"

namespace {

// A parameter that PPUv1 needs must have a row here, as this is where its default comes from. The
// functions below return spans over this array, so it must keep static storage.
constexpr ParameterRow rows[] = {
    flag("is_core_ppu", false, "PPU is core_ppu type which means wake_request would wait till PPU is OFF/OFF_EMU"),
    number("device_channels", 0, 0, 8, "Number of device channels (0: P-Channel, 1-8: Q-Channels)"),
    flag("default_power_state_on", false, "Default power state ON"),
    flag("default_pwr_dyn_en", false, "Whether to enable dynamic power mode transition by default"),
    number("func_ret", 0, 0, 2, "Functional Retention (0: not supported, 1: static, 2: dynamic)"),
    number("mem_off", 0, 0, 2, "Memory Off (0: not supported, 1: static, 2: dynamic)"),
    number("full_ret", 0, 0, 2, "Full Retention (0: not supported, 1: static, 2: dynamic)"),
    number("mem_ret", 0, 0, 2, "Memory Retention (0: not supported, 1: static, 2: dynamic)"),
    flag("dynamic_off", false, "Dynamic Off"),
    flag("dynamic_on", false, "Dynamic On"),
    number("logic_ret", 0, 0, 2, "Logic Retention (0: not supported, 1: static, 2: dynamic)"),
    flag("dynamic_warm_reset", false, "Dynamic Warm Reset"),
    flag("use_active_signal", false, "Use device-active signal"),
    flag("default_op_dyn_en", false, "Whether to enable operating mode dynamic transition by default"),
    number("default_op_policy", 0, 0, 15, "Default operating policy"),
    number("op_active_cfg", 0, 0, 1, "Operating mode active configuration (0: Ladder use model, 1: Independent user model)"),
    number("num_opmode_cfg", 0, 0, 15, "Number of operating modes"),
    flag("lock_support", true, "Whether to support OFF lock feature"),
    flag("RevD_support", false, "Whether to support Rev D locked IRQ"),
    text("revision", "r1p1", "Revision"),
};

}

std::unique_ptr<kq::Component> makePowerPolicyUnit(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
{
    // PPUv1 has a parameter map of its own, so this local one can go when the function returns.
    ParameterCompletion completion(instanceName, parameters, nullptr);
    completion.add("", rows);
    return std::make_unique<PPUv1>(instanceName, context, completion.parameters);
}

std::span<const TargetInfoPeripheral> getPowerUnits()
{
    // Built on the first call and kept until the process ends, so that the span returned below
    // stays valid.
    static const TargetInfoPeripheral unit({"PPUv1", "Qor Power Policy Unit (PPU) architectural model", rows, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &parameters) {
        return makePowerPolicyUnit(name, context, parameters);
    }, "Peripheral", "unreleased"});
    return {&unit, 1};
}

std::span<const ParameterRow> powerPolicyUnitParameters()
{
    return rows;
}
