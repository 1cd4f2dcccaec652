#include "Core/Performance/ActivityMonitors.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <utility>

namespace registerTable {

namespace {

using Monitor = ActivityMonitors;

constexpr Rule *tamEl2 = toEL2<&State::hcptr, 30>, *tamEl3 = toEL3<&State::cptrEL3, 30>,
               *offsetTrap = toEL3WhenClear<&State::scr, Scr::AMVOFFEN>;

template <auto control>
SystemRegisterAccessControl *monitorRule(const RegisterUnits &units)
{
    return (unitOf<Monitor>(units).*control).get();
}

constexpr Rule *forUser = monitorRule<&Monitor::userAccess>, *highestWrites = monitorRule<&Monitor::writeAccess>;

bool hasAuxiliary(const CoreFeatures &features) { return features.activityMonitors.auxiliaryCounters != 0; }
bool hasOffsets(const CoreFeatures &features) { return features.hasActivityOffsets; } // from version 1.1 of the monitors on, like AMCG1IDR

constexpr Row rows[] = {
    {"AMCR_EL0", "Activity Monitor Control Register", {3, 3, 13, 2, 0}, {el0, highestWrites, forUser, tamEl2, tamEl3}, unit<&Monitor::readControl, &Monitor::writeControl>},
    {"AMCFGR_EL0", "Activity Monitors Configuration Register", {3, 3, 13, 2, 1}, {el0Read, forUser, tamEl2, tamEl3}, unit<&Monitor::readConfiguration, nullptr>},
    {"AMCGCR_EL0", "Activity Monitors Counter Group Configuration Register", {3, 3, 13, 2, 2}, {el0Read, forUser, tamEl2, tamEl3}, unit<&Monitor::readGroups, nullptr>},
    {"AMUSERENR_EL0", "Activity Monitors User Enable Register", {3, 3, 13, 2, 3}, {el0ReadEl1Write, tamEl2, tamEl3}, unit<&Monitor::readUserEnable, &Monitor::writeUserEnable>},
    {"AMCG1IDR_EL0", "Activity Monitors Counter Identification Register", {3, 3, 13, 2, 6}, {el0Read, forUser, tamEl2, tamEl3}, unit<&Monitor::readAuxiliaryGroup, nullptr>, hasOffsets},
    {"AMCNTENCLR0_EL0", "Activity Monitor Count Enable Clear Register 0", {3, 3, 13, 2, 4}, {el0, highestWrites, forUser, tamEl2, fineActivityTrap<0>, tamEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear, Monitor::Architected>},
    {"AMCNTENSET0_EL0", "Activity Monitors Count Enable Set Register 0", {3, 3, 13, 2, 5}, {el0, highestWrites, forUser, tamEl2, fineActivityTrap<0>, tamEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet, Monitor::Architected>},
    {"AMCNTENCLR1_EL0", "Activity Monitor Count Enable Clear Register 1", {3, 3, 13, 3, 0}, {el0, highestWrites, forUser, tamEl2, fineActivityTrap<17>, tamEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear, Monitor::Auxiliary>, hasAuxiliary},
    {"AMCNTENSET1_EL0", "Activity Monitors Count Enable Set Register 1", {3, 3, 13, 3, 1}, {el0, highestWrites, forUser, tamEl2, fineActivityTrap<17>, tamEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet, Monitor::Auxiliary>, hasAuxiliary},
};

template <std::uint32_t index>
void defineCounter(const RegisterUnits &units)
{
    const std::string name = std::to_string(index) + "_EL0";
    defineRegister("AMEVCNTR0" + name, "Activity Monitors Event Counter Registers 0", {3, 3, 13, 4, index},
                   {el0, highestWrites, forUser, tamEl2, fineActivityTrap<index + 1>, tamEl3},
                   unit<&Monitor::readCounter, &Monitor::writeCounter, Monitor::Architected, index>, units);
    defineRegister("AMEVTYPER0" + name, "Activity Monitors Event Type Registers 0", {3, 3, 13, 6, index}, {el0Read, forUser, tamEl2, tamEl3},
                   unit<&Monitor::readEvent, nullptr, Monitor::Architected, index>, units);
    // The counter of the system counter's ticks has no offset.
    if (units.features.hasActivityOffsets && index != 1)
        defineRegister("AMEVCNTVOFF0" + std::to_string(index) + "_EL2", "Activity Monitors Event Virtual Offset Registers 0", {3, 4, 13, 8, index},
                       {el2, tamEl3, offsetTrap}, unit<&Monitor::readOffset, &Monitor::writeOffset, Monitor::Architected, index>, units);
}

std::uint32_t readAuxiliaryEvent(Monitor &monitor, std::uint32_t index) { return monitor.readEvent(Monitor::Auxiliary, index); }

template <std::uint32_t index>
void defineAuxiliaryCounter(const RegisterUnits &units)
{
    const ActivityMonitorFeatures &features = units.features.activityMonitors;
    if (index >= features.auxiliaryCounters)
        return;
    constexpr unsigned upper = index / 8, op2 = index % 8;
    const std::string name = std::to_string(index) + "_EL0";
    defineRegister("AMEVCNTR1" + name, "Activity Monitors Event Counter Registers 1", {3, 3, 13, 12 + upper, op2},
                   {el0, highestWrites, forUser, tamEl2, fineActivityTrap<2 * index + 18>, tamEl3},
                   unit<&Monitor::readCounter, &Monitor::writeCounter, Monitor::Auxiliary, index>, units);
    const auto create = [](SystemRegisterAccessList access, const RegisterUnits &units) -> std::shared_ptr<RuvelSystemRegister> {
        return std::make_shared<UnitRegister64>(
            std::move(access), 32, &unitOf<Monitor>(units),
            [](void *monitor) -> std::uint64_t { return readAuxiliaryEvent(*static_cast<Monitor *>(monitor), index); },
            [](void *monitor, std::uint64_t value) { static_cast<Monitor *>(monitor)->writeEvent(value, index); });
    };
    Rule *const fineTrap = fineActivityTrap<2 * index + 19>;
    if (features.fixedEvents[index])
        defineRegister("AMEVTYPER1" + name, "Activity Monitors Event Type Registers 1", {3, 3, 13, 14 + upper, op2},
                       {el0Read, forUser, tamEl2, fineTrap, tamEl3}, create, units);
    else
        defineRegister("AMEVTYPER1" + name, "Activity Monitors Event Type Registers 1", {3, 3, 13, 14 + upper, op2},
                       {el0, highestWrites, forUser, tamEl2, fineTrap, tamEl3}, create, units);
    if (units.features.hasActivityOffsets && features.auxiliaryOffsets >> index & 1)
        defineRegister("AMEVCNTVOFF1" + std::to_string(index) + "_EL2", "Activity Monitors Event Virtual Offset Registers 1",
                       {3, 4, 13, 10 + upper, op2}, {el2, tamEl3, offsetTrap},
                       unit<&Monitor::readOffset, &Monitor::writeOffset, Monitor::Auxiliary, index>, units);
}

}

}

void ActivityMonitors::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    if (!units.features.activityMonitors.hasRegisters)
        return;
    defineRows(rows, units);
    [&]<std::uint32_t... index>(std::integer_sequence<std::uint32_t, index...>) {
        (defineCounter<index>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, counterCount>());
    [&]<std::uint32_t... index>(std::integer_sequence<std::uint32_t, index...>) {
        (defineAuxiliaryCounter<index>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, mostAuxiliary>());
}
