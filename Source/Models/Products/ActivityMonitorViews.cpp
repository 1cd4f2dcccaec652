#include "Core/Performance/ActivityMonitors.h"
#include "Models/Products/ProductRegisters.h"

#include <utility>

// Defines the registers by which some products access the architecture's activity monitor under names of their own.

using namespace registerTable;

namespace {

using Monitor = ActivityMonitors;

SystemRegisterAccessControl *forUser(const RegisterUnits &units) { return units.state.find<Monitor>()->userAccess.get(); }

constexpr std::array<Rule *, 5> writable{forUser, tidcp, levels<0, 3>}, readOnly{forUser, tidcp, el0Read},
    permission{el0ReadEl1Write, tidcp};

constexpr struct {
    const char *name, *description;
    SysRegEncoding encoding;
    const std::array<Rule *, 5> &access;
    Create *create;
} rows[] = {
    {"CPUAMCR_EL0", "CPU Activity Monitors Control Register", {3, 3, 15, 2, 0}, writable, unit<&Monitor::readControl, &Monitor::writeControl>},
    {"CPUAMCFGR_EL0", "CPU Activity Monitor Configuration", {3, 3, 15, 2, 1}, readOnly, unit<&Monitor::readConfiguration, nullptr>},
    {"CPUAMCGCR_EL0", "CPU Activity Monitors Counter Group Configuration Register", {3, 3, 15, 2, 2}, readOnly, unit<&Monitor::readGroups, nullptr>},
    {"CPUAMUSERENR_EL0", "CPU Activity Monitor Enable/Disable EL0 access", {3, 3, 15, 2, 3}, permission, unit<&Monitor::readUserEnable, &Monitor::writeUserEnable>},
    {"CPUAMCNTENCLR0_EL0", "CPU Activity Monitors Count Enable Clear Register 0", {3, 3, 15, 2, 4}, writable, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear, Monitor::Architected>},
    {"CPUAMCNTENSET0_EL0", "CPU Activity Monitors Count Enable Set Register 0", {3, 3, 15, 2, 5}, writable, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet, Monitor::Architected>},
    {"CPUAMCNTENCLR1_EL0", "CPU Activity Monitors Count Enable Clear Register 1", {3, 3, 15, 3, 0}, writable, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear, Monitor::Auxiliary>},
    {"CPUAMCNTENSET1_EL0", "CPU Activity Monitors Count Enable Set Register 1", {3, 3, 15, 3, 1}, writable, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet, Monitor::Auxiliary>},
};

}

void ProductRegisters::defineMonitorViews(const RegisterUnits &units)
{
    constexpr unsigned gateBit = 30;
    if (!product.get(&Product::renamesActivityMonitor) || !units.state.find<Monitor>())
        return;
    SystemRegisterAccessControl *const gate = addMonitorGate(gateBit);
    const auto define = [&](const std::string &name, const char *description, SysRegEncoding encoding, const std::array<Rule *, 5> &rules, Create *create) {
        SystemRegisterAccessList access = accessList(units, rules);
        access.add(gate);
        units.registers.addRuvelRegister(name, description, encoding.key(), create(std::move(access), units));
    };
    for (const auto &row : rows)
        define(row.name, row.description, row.encoding, row.access, row.create);

    const auto defineCounter = [&]<Monitor::Group group, std::uint32_t index>() {
        if (group == Monitor::Auxiliary && index >= units.features.activityMonitors.auxiliaryCounters)
            return;
        constexpr unsigned crm = group == Monitor::Auxiliary ? 12 : 4;
        const std::string suffix = (group == Monitor::Auxiliary ? "1" : "") + std::to_string(index) + "_EL0";
        define("CPUAMEVCNTR" + suffix, "CPU Activity Monitor Read/Write Selected Counter", {3, 3, 15, crm, index}, readOnly,
               unit<&Monitor::readCounter, &Monitor::writeCounter, group, index>);
        define("CPUAMEVTYPER" + suffix, "CPU Activity Monitors Event Type Register", {3, 3, 15, crm + 2, index}, readOnly,
               unit<&Monitor::readEvent, nullptr, group, index>);
    };
    [&]<std::uint32_t... index>(std::integer_sequence<std::uint32_t, index...>) {
        (defineCounter.template operator()<Monitor::Architected, index>(), ...);
        (defineCounter.template operator()<Monitor::Auxiliary, index>(), ...);
    }(std::make_integer_sequence<std::uint32_t, Monitor::counterCount>());
}
