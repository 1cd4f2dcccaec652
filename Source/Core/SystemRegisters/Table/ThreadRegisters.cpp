#include "Core/SystemRegisters/Table/RegisterRow.h"

namespace registerTable {

namespace {

constexpr std::uint32_t nonSecure = 1; // the index of EL1's copy

constexpr Rule
    *tscxt = userTrap<Sctlr::TSCXT>,
    *enScxtEL2 = byBit<&State::hcr, BitTrap{2, Hcr::EnSCXT, true, BitTrap::ReadsAndWrites, BitTrap::Hosts}>,
    *enScxtEL3 = toEL3WhenClear<&State::scr, Scr::EnSCXT>;

bool hasContextNumbers(const CoreFeatures &features) { return features.hasSoftwareContextNumbers(); }
bool hasContextNumberOfEL2(const CoreFeatures &features) { return features.hasSoftwareContextNumbers() && features.hasEL2; }
bool hasContextNumberOfEL3(const CoreFeatures &features) { return features.hasSoftwareContextNumbers() && features.hasEL3; }
bool hasNoEL2ButContextNumbers(const CoreFeatures &features) { return !features.hasEL2 && hasContextNumbers(features); }

bool hasAcceleratorData(const CoreFeatures &features) { return features.acceleratorSupportLevel == 3; }

constexpr Field acceleratorData[] = {{"ACCDATA", 0, 32, "Accelerator Data"}};

constexpr Row rows[] = {
    {"CONTEXTIDR_EL1", "Context ID", {3, 0, 13, 0, 1}, {el1, tvm, trvm, fineTrap<11>}, unit<&VMSA::readContextId, &VMSA::writeContextId, nonSecure>, nullptr, {}, true},
    {"TPIDR_EL0", "Read/write software thread ID", {3, 3, 13, 0, 2}, {el0, fineTrap<35>}, kept<&State::tpidrEL0, nonSecure>},
    {"TPIDRRO_EL0", "Read-only software thread ID", {3, 3, 13, 0, 3}, {el0ReadEl1Write, fineTrap<34>}, kept<&State::tpidrroEL0, nonSecure>},
    {"TPIDR_EL1", "EL1 Software thread ID", {3, 0, 13, 0, 4}, {el1, fineTrap<33>}, kept<&State::tpidr, 1>},
    {"TPIDR_EL3", "EL3 software thread ID", {3, 6, 13, 0, 2}, {el3}, kept<&State::tpidr, 3>, hasEL3},

    {"ACCDATA_EL1", "Accelerator EL1 Data", {3, 0, 13, 0, 5}, {el1, fineTrapWhenClear<50>, toEL3WhenClear<&State::scr, Scr::ADEn>}, lateBits<lateRegister::AcceleratorData, 0xFFFFFFFF, &State::accData>, hasAcceleratorData, acceleratorData},

    {"SCXTNUM_EL0", "Software Context Number EL0", {3, 3, 13, 0, 7}, {el0, tscxt, enScxtEL2, fineTrap<31>, enScxtEL3}, unit<&State::contextNumbers, &State::contextNumbers, 0>, hasContextNumbers},
    {"SCXTNUM_EL1", "Software Context Number EL1", {3, 0, 13, 0, 7}, {el1, nv1Trap, enScxtEL2, fineTrap<30>, enScxtEL3}, unit<&State::contextNumbers, &State::contextNumbers, 1>, hasContextNumbers},
    {"SCXTNUM_EL2", "Software Context Number EL2", {3, 4, 13, 0, 7}, {el2, enScxtEL3}, unit<&State::contextNumbers, &State::contextNumbers, 2>, {hasContextNumberOfEL2, hasNoEL2ButContextNumbers}},
    {"SCXTNUM_EL3", "Software Context Number EL3", {3, 6, 13, 0, 7}, {el3}, unit<&State::contextNumbers, &State::contextNumbers, 3>, hasContextNumberOfEL3},
};

}

constinit const std::span<const Row> threadRegisters = rows;

}
