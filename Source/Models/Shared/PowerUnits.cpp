#include "Models/Shared/PowerUnits.h"

#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Power/PPUv1Factory.h"

namespace {

struct Value {
    const char *parameter, *ofCluster, *ofCores;
};

// What the unit of the cluster and those of the cores have unless parameters say otherwise: modes that software can choose (1)
// or that the unit may also choose itself (2), and more.
constexpr Value values[] = {
    {"is_core_ppu", "0", "1"},
    {"mem_ret", "2", "0"},
    {"full_ret", "0", "2"},
    {"func_ret", "2", "2"},
    {"dynamic_on", "1", "1"},
    {"dynamic_off", "1", "1"},
    {"use_active_signal", "1", "1"},
    {"num_opmode_cfg", "7", "0"},
    {"op_active_cfg", "1", "0"},
    {"revision", "r2p1", "r2p1"},
};
// Registers after a reset, whatever parameters say
constexpr Value registers[] = {
    {"device_starts_itself", "1", "1"},
    {"ppu_pwcr_reset_value", "0x0707FE01", "0x0007A201"},
    {"ppu_imr_reset_value", "0x3A", "0x3A"},
    {"ppu_aimr_reset_value", "0x1E", "0x6"},
    {"ppu_idr0_reset_value", "0x18F78F70", "0x1C37C300"},
    {"ppu_idr1_reset_value", "0x1706", "0x6"},
    {"ppu_iidr_reset_value", "0x0B61143B", "0x0B61143B"},
};

}

std::vector<std::unique_ptr<kq::Component>> makePowerUnits(const std::string &namePrefix, kq::SimulationContext *context, std::uint32_t cores,
                                                           const kq::ParameterMap &parameters)
{
    const bool startsOn = parameters.isOn("core_power_on_by_default");
    std::vector<std::unique_ptr<kq::Component>> units;
    const auto make = [&](const std::string &prefix, const std::string &name, const char *Value::*column) {
        kq::ParameterMap own = parameters.subset(prefix);
        for (const Value &row : values)
            if (!own.contains(row.parameter))
                own.set(row.parameter, std::string(row.*column));
        for (const Value &row : registers)
            own.set(row.parameter, std::string(row.*column));
        if (!own.contains("default_power_state_on"))
            own.set("default_power_state_on", std::string(startsOn ? "1" : "0"));
        units.push_back(makePowerPolicyUnit(namePrefix + name, context, own));
    };
    make("ppu_cluster", "cluster", &Value::ofCluster);
    for (std::uint32_t core = 0; core < cores; ++core)
        make("ppu" + std::to_string(core), "core" + std::to_string(core), &Value::ofCores);
    return units;
}
