#include "Core/Performance/QorRuvelAMU.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

namespace registerTable {

namespace {

using Monitor = QorRuvelAMU;

constexpr Rule *tamEl2 = trap<&RuvelAccessControls::cptrEl2TamTrap>, *tamEl3 = trap<&RuvelAccessControls::cptrEl3TamTrap>;

template <auto control>
SystemRegisterAccessControl *monitorRule(const RegisterUnits &units)
{
    return (unitOf<Monitor>(units).*control).get();
}

constexpr Rule *forUser = monitorRule<&Monitor::userAccess>, *highestWrites = monitorRule<&Monitor::writeAccess>;

constexpr std::uint64_t configuration = 0x01003F00 | (Monitor::counterCount - 1);
constexpr std::uint64_t cycles = 0x11, constantCycles = 0x4004, instructions = 0x08, memoryStalls = 0x4005;

constexpr Row rows[] = {
    {"AMCR_EL0", "Activity Monitor Control Register", {3, 3, 13, 2, 0}, {el0, highestWrites, forUser, tamEl2, tamEl3}, unit<&Monitor::readControl, &Monitor::writeControl>},
    {"AMCFGR_EL0", "Activity Monitors Configuration Register", {3, 3, 13, 2, 1}, {el0Read, forUser, tamEl2, tamEl3}, constant<configuration>},
    {"AMCGCR_EL0", "Activity Monitors Counter Group Configuration Register", {3, 3, 13, 2, 2}, {el0Read, forUser, tamEl2, tamEl3}, constant<Monitor::counterCount>},
    {"AMUSERENR_EL0", "Activity Monitors User Enable Register", {3, 3, 13, 2, 3}, {el0ReadEl1Write, tamEl2, tamEl3}, unit<&Monitor::readUserEnable, &Monitor::writeUserEnable>},
    {"AMCNTENCLR0_EL0", "Activity Monitor Count Enable Clear Register 0", {3, 3, 13, 2, 4}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<0>}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear>},
    {"AMCNTENSET0_EL0", "Activity Monitors Count Enable Set Register 0", {3, 3, 13, 2, 5}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<0>}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet>},
    {"AMEVCNTR00_EL0", "Activity Monitors Event Counter Registers 0", {3, 3, 13, 4, 0}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<1>}, unit<&Monitor::readCounter, &Monitor::writeCounter, 0u>},
    {"AMEVCNTR01_EL0", "Activity Monitors Event Counter Registers 0", {3, 3, 13, 4, 1}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<2>}, unit<&Monitor::readCounter, &Monitor::writeCounter, 1u>},
    {"AMEVCNTR02_EL0", "Activity Monitors Event Counter Registers 0", {3, 3, 13, 4, 2}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<3>}, unit<&Monitor::readCounter, &Monitor::writeCounter, 2u>},
    {"AMEVCNTR03_EL0", "Activity Monitors Event Counter Registers 0", {3, 3, 13, 4, 3}, {el0, highestWrites, forUser, tamEl2, tamEl3, fineActivityTrap<4>}, unit<&Monitor::readCounter, &Monitor::writeCounter, 3u>},
    {"AMEVTYPER00_EL0", "Activity Monitors Event Type Registers 0", {3, 3, 13, 6, 0}, {el0Read, forUser, tamEl2, tamEl3}, constant<cycles>},
    {"AMEVTYPER01_EL0", "Activity Monitors Event Type Registers 0", {3, 3, 13, 6, 1}, {el0Read, forUser, tamEl2, tamEl3}, constant<constantCycles>},
    {"AMEVTYPER02_EL0", "Activity Monitors Event Type Registers 0", {3, 3, 13, 6, 2}, {el0Read, forUser, tamEl2, tamEl3}, constant<instructions>},
    {"AMEVTYPER03_EL0", "Activity Monitors Event Type Registers 0", {3, 3, 13, 6, 3}, {el0Read, forUser, tamEl2, tamEl3}, constant<memoryStalls>},
};

}

}

void QorRuvelAMU::defineRegisters(const RegisterUnits &units)
{
    registerTable::defineRows(registerTable::rows, units);
}
