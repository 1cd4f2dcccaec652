#include "Core/Performance/PerformanceMonitors.h"
#include "Core/SystemRegisters/Table/RegisterRow.h"

#include <utility>

namespace registerTable {

namespace {

using Monitor = PerformanceMonitors;

constexpr Rule
    *tpm = toEL2<&State::hdcr, 6>,
    *tpmEl3 = debugTrapToEL3<6>,
    *tpmcr = toEL2<&State::hdcr, 5>;

template <auto control>
SystemRegisterAccessControl *user(const RegisterUnits &units)
{
    return (unitOf<Monitor>(units).*control).get();
}

constexpr Rule
    *forUser = user<&Monitor::userAccess>,
    *forUserCycles = user<&Monitor::userCycleAccess>,
    *forUserIncrement = user<&Monitor::userIncrementAccess>,
    *forUserCounter = user<&Monitor::userCounterAccess>,
    *forUserSelection = user<&Monitor::userSelectionAccess>,
    *selectionExists = user<&Monitor::selectionExists>,
    *typeSelectionExists = user<&Monitor::typeSelectionExists>,
    *selectionIsOwn = user<&Monitor::selectionIsOwn>;

template <std::uint32_t number>
SystemRegisterAccessControl *isOwn(const RegisterUnits &units)
{
    return &unitOf<Monitor>(units).isOwn(number);
}

constexpr std::uint32_t cycles = 31;

bool hasMachineIdentification(const CoreFeatures &features) { return features.pmuVersion >= 5; }

std::shared_ptr<RuvelSystemRegister> machineIdentification(SystemRegisterAccessList access, const RegisterUnits &units)
{
    return std::make_shared<ConstantRegister64>(std::move(access), units.features.machineIdentification);
}

constexpr Row rows[] = {
    {"PMCR_EL0", "Performance monitors control", {3, 3, 9, 12, 0}, {el0, forUser, tpmcr, tpm, fineDebugWriteTrap<21>, tpmEl3}, unit<&Monitor::readPMCR, &Monitor::writePMCR>},
    {"PMCNTENSET_EL0", "Performance monitors count enable set", {3, 3, 9, 12, 1}, {el0, forUser, tpm, fineDebugTrap<16>, tpmEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableSet>},
    {"PMCNTENCLR_EL0", "Performance monitors count enable clear", {3, 3, 9, 12, 2}, {el0, forUser, tpm, fineDebugTrap<16>, tpmEl3}, unit<&Monitor::readCountEnable, &Monitor::writeCountEnableClear>},
    {"PMOVSCLR_EL0", "Performance monitors overflow flag status clear", {3, 3, 9, 12, 3}, {el0, forUser, tpm, fineDebugTrap<18>, tpmEl3}, unit<&Monitor::readOverflowStatus, &Monitor::writeOverflowClear>},
    {"PMSWINC_EL0", "Performance monitors software increment", {3, 3, 9, 12, 4}, {el0Write, forUserIncrement, tpm, fineDebugWriteTrap<20>, tpmEl3}, unit<&Monitor::readCountEnable, &Monitor::writeSoftwareIncrement>},
    {"PMSELR_EL0", "Performance monitors event counter selection", {3, 3, 9, 12, 5}, {el0, forUserSelection, tpm, fineDebugTrap<19>, tpmEl3}, unit<&Monitor::getSelection, &Monitor::setSelection>},
    {"PMCEID0_EL0", "Performance monitors common event identification 0", {3, 3, 9, 12, 6}, {el0Read, forUser, tpm, fineDebugReadTrap<58>, tpmEl3}, unit<&Monitor::readCommonEvents, nullptr, 0u>},
    {"PMCEID1_EL0", "Performance monitors common event identification 1", {3, 3, 9, 12, 7}, {el0Read, forUser, tpm, fineDebugReadTrap<58>, tpmEl3}, unit<&Monitor::readCommonEvents, nullptr, 1u>},
    {"PMCCNTR_EL0", "Perforamnce monitors cycle count", {3, 3, 9, 13, 0}, {el0, forUserCycles, tpm, fineDebugTrap<15>, tpmEl3}, unit<&Monitor::readCounter, &Monitor::writeCounter, cycles>},
    {"PMXEVTYPER_EL0", "Performance monitors selected event type", {3, 3, 9, 13, 1}, {typeSelectionExists, el0, forUser, selectionIsOwn, tpm, fineDebugTrap<13>, tpmEl3}, unit<&Monitor::readSelectedType, &Monitor::writeSelectedType>, nullptr, {}, true},
    {"PMXEVCNTR_EL0", "Performance monitors selected event count", {3, 3, 9, 13, 2}, {selectionExists, el0, forUserCounter, selectionIsOwn, tpm, fineDebugTrap<12>, tpmEl3}, unit<&Monitor::readSelectedCounter, &Monitor::writeSelectedCounter>},
    {"PMUSERENR_EL0", "Performance monitors user enable", {3, 3, 9, 14, 0}, {el0ReadEl1Write, tpm, fineDebugTrap<57>, tpmEl3}, unit<&Monitor::readUserPermissions, &Monitor::writeUserPermissions>},
    {"PMINTENSET_EL1", "Performance monitors interrupt enable set", {3, 0, 9, 14, 1}, {el1, tpm, fineDebugTrap<17>, tpmEl3}, unit<&Monitor::readInterruptEnable, &Monitor::writeInterruptEnableSet>},
    {"PMINTENCLR_EL1", "Performance monitors interrupt enable clear", {3, 0, 9, 14, 2}, {el1, tpm, fineDebugTrap<17>, tpmEl3}, unit<&Monitor::readInterruptEnable, &Monitor::writeInterruptEnableClear>},
    {"PMOVSSET_EL0", "Performance monitors overflow flag status", {3, 3, 9, 14, 3}, {el0, forUser, tpm, fineDebugTrap<18>, tpmEl3}, unit<&Monitor::readOverflowStatus, &Monitor::writeOverflowSet>},
    {"PMMIR_EL1", "Performance monitors machine identification register", {3, 0, 9, 14, 6}, {el1Read, tpm, fineDebugReadTrap<22>, tpmEl3}, machineIdentification, hasMachineIdentification},
    {"PMCCFILTR_EL0", "Performance monitors cycle count filter", {3, 3, 14, 15, 7}, {el0, forUser, tpm, fineDebugTrap<14>, tpmEl3}, unit<&Monitor::readEventType, &Monitor::writeEventType, cycles>},
};

template <std::uint32_t number>
void defineCounter(const RegisterUnits &units)
{
    if (number >= units.features.eventCounterCount)
        return;
    const std::string index = std::to_string(number);
    constexpr unsigned counters = 8, types = 12, crm = number / 8, op2 = number % 8;
    defineRegister("PMEVCNTR" + index + "_EL0", "Event Counter", {3, 3, 14, counters + crm, op2}, {el0, forUserCounter, isOwn<number>, tpm, fineDebugTrap<12>, tpmEl3},
                   unit<&Monitor::readCounter, &Monitor::writeCounter, number>, units);
    defineRegister("PMEVTYPER" + index + "_EL0", "Event Type", {3, 3, 14, types + crm, op2}, {el0, forUser, isOwn<number>, tpm, fineDebugTrap<13>, tpmEl3},
                   unit<&Monitor::readEventType, &Monitor::writeEventType, number>, units)
        .markContextChanging(); // translated code only counts events that a counter has selected
}

}

}

void PerformanceMonitors::defineRegisters(const RegisterUnits &units)
{
    using namespace registerTable;
    identification = units.identification.monitors;
    defineRows(rows, units);
    [&]<std::uint32_t... numbers>(std::integer_sequence<std::uint32_t, numbers...>) {
        (defineCounter<numbers>(units), ...);
    }(std::make_integer_sequence<std::uint32_t, Monitor::maxEventCounters>());
}
