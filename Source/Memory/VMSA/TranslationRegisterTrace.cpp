#include "Memory/VMSA/TranslationRegisterTrace.h"

#include "Core/State/CoreState.h"
#include "Core/State/CoreTraceSources.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/TranslationRegisters.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string>

// Tells trace tools the values of the MMU's registers after a reset (those of AArch32 or of AArch64, whichever the core is in), and of the
// tag fault registers whenever a fault is recorded.

namespace {

using Registers = VMSA;

// Which cores have a register; has() tells. Those up to OfHyp belong to AArch32. OfLongDescriptors are those for translation tables with
// descriptors of 64 bits.
enum Presence : std::uint8_t { Banked, BankedUnderOneName, OfLongDescriptors, OfLongDescriptorsWithEL3, OfHyp, OfEL1, OfEL2, OfEL2Alone, OfHost, OfContextOfEL2, OfSecureEL2, OfEL3, OfRealms, OfTags };
constexpr bool isOfAArch32(Presence presence) { return presence <= OfHyp; }
constexpr std::uint32_t first = 0x200; // the trace's number of the first of them; lower ones are for registers of other units

// Reads a register, or its upper part, for the Secure (0) or Non-secure (1) state, or always that of EL2
constexpr std::uint32_t ofEL2 = 2;
template <Registers::Register reg, unsigned lowest = 0, std::uint32_t always = 0>
std::uint64_t ofRegime(VMSA &memory, std::uint32_t bank)
{
    return memory.readRegister(reg, always ? always : bank) >> lowest;
}

template <auto get>
std::uint64_t ofBank(VMSA &memory, std::uint32_t bank)
{
    return (memory.*get)(bank);
}

template <auto get>
std::uint64_t value(VMSA &memory, std::uint32_t)
{
    return (memory.*get)();
}

template <unsigned level>
std::uint64_t tagFaults(VMSA &memory, std::uint32_t)
{
    return memory.getTFSR(level);
}

// isWide: 64 bits. isUnknown: a reset may leave any value. The place in the list gives a register its number, which tools may have stored, so
// that new registers are added at the end.
constexpr struct {
    const char *name;
    Presence presence;
    bool isWide, isUnknown;
    std::uint64_t (*read)(VMSA &memory, std::uint32_t bank);
} rows[] = {
    {"PRRR", Banked, false, false, ofRegime<&vmsa::TranslationRegisters::mair>},
    {"NMRR", Banked, false, false, ofRegime<&vmsa::TranslationRegisters::mair, 32>},
    {"DACR", Banked, false, false, ofBank<&Registers::getDACR>},
    {"FCSE", Banked, false, false, ofBank<&Registers::getProcessId>},
    {"TTBCR", Banked, false, false, ofRegime<&vmsa::TranslationRegisters::tcr>},
    {"TTBR0", Banked, false, false, ofRegime<&vmsa::TranslationRegisters::ttbr0>},
    {"TTBR1", Banked, false, false, ofRegime<&vmsa::TranslationRegisters::ttbr1>},
    {"AMAIR0", OfLongDescriptors, false, false, ofRegime<&vmsa::TranslationRegisters::amair>},
    {"AMAIR1", OfLongDescriptors, false, false, ofRegime<&vmsa::TranslationRegisters::amair, 32>},
    {"CONTEXTIDR", Banked, false, false, ofBank<&Registers::readContextId>},
    {"CSSELR", BankedUnderOneName, false, false, ofBank<&Registers::readCsselr>},
    {"TTBR0_64", OfLongDescriptorsWithEL3, true, false, ofRegime<&vmsa::TranslationRegisters::ttbr0>},
    {"TTBR1_64", OfLongDescriptorsWithEL3, true, false, ofRegime<&vmsa::TranslationRegisters::ttbr1>},
    {"PAR_64", OfLongDescriptorsWithEL3, true, false, ofBank<&Registers::getPAR64>},
    {"TTBCR2", OfLongDescriptorsWithEL3, false, false, ofRegime<&vmsa::TranslationRegisters::tcr, 32>},
    {"HAMAIR0", OfHyp, false, false, ofRegime<&vmsa::TranslationRegisters::amair, 0, ofEL2>},
    {"HAMAIR1", OfHyp, false, false, ofRegime<&vmsa::TranslationRegisters::amair, 32, ofEL2>},
    {"HTCR", OfHyp, false, false, ofRegime<&vmsa::TranslationRegisters::tcr, 0, ofEL2>},
    {"VTCR", OfHyp, false, false, value<&Registers::getVTCR>},
    {"HMAIR0", OfHyp, false, false, ofRegime<&vmsa::TranslationRegisters::mair, 0, ofEL2>},
    {"HMAIR1", OfHyp, false, false, ofRegime<&vmsa::TranslationRegisters::mair, 32, ofEL2>},
    {"HTTBR", OfHyp, true, false, ofRegime<&vmsa::TranslationRegisters::ttbr0, 0, ofEL2>},
    {"VTTBR", OfHyp, true, false, value<&Registers::getVTTBR>},
    {"TCR_EL3", OfEL3, false, false, ofRegime<&vmsa::TranslationRegisters::tcr>},
    {"TTBR0_EL3", OfEL3, true, true, ofRegime<&vmsa::TranslationRegisters::ttbr0>},
    {"MAIR_EL3", OfEL3, true, false, ofRegime<&vmsa::TranslationRegisters::mair>},
    {"AMAIR_EL3", OfEL3, true, false, ofRegime<&vmsa::TranslationRegisters::amair>},
    {"TCR_EL2", OfHost, true, false, ofRegime<&vmsa::TranslationRegisters::tcr, 0, ofEL2>},
    {"TTBR0_EL2", OfEL2, true, true, ofRegime<&vmsa::TranslationRegisters::ttbr0, 0, ofEL2>},
    {"TTBR1_EL2", OfHost, true, true, ofRegime<&vmsa::TranslationRegisters::ttbr1, 0, ofEL2>},
    {"MAIR_EL2", OfEL2, true, false, ofRegime<&vmsa::TranslationRegisters::mair, 0, ofEL2>},
    {"AMAIR_EL2", OfEL2, true, false, ofRegime<&vmsa::TranslationRegisters::amair, 0, ofEL2>},
    {"VTTBR_EL2", OfEL2, true, true, value<&Registers::getVTTBR>},
    {"VTCR_EL2", OfEL2, false, false, value<&Registers::getVTCR>},
    {"VSTTBR_EL2", OfSecureEL2, true, false, value<&Registers::getVSTTBR>},
    {"VSTCR_EL2", OfSecureEL2, false, false, value<&Registers::getVSTCR>},
    {"TCR_EL1", OfEL1, true, false, ofRegime<&vmsa::TranslationRegisters::tcr>},
    {"TTBR0_EL1", OfEL1, true, true, ofRegime<&vmsa::TranslationRegisters::ttbr0>},
    {"TTBR1_EL1", OfEL1, true, true, ofRegime<&vmsa::TranslationRegisters::ttbr1>},
    {"MAIR_EL1", OfEL1, true, false, ofRegime<&vmsa::TranslationRegisters::mair>},
    {"AMAIR_EL1", OfEL1, true, false, ofRegime<&vmsa::TranslationRegisters::amair>},
    {"CONTEXTIDR_EL1", OfEL1, false, false, ofBank<&Registers::readContextId>},
    {"CSSELR_EL1", OfEL1, false, false, ofBank<&Registers::readCsselr>},
    {"CONTEXTIDR_EL2", OfContextOfEL2, false, false, [](VMSA &memory, std::uint32_t) -> std::uint64_t { return memory.readContextId(2); }},
    {"DACR32_EL2", OfEL2, false, false, ofBank<&Registers::getDACR>},
    {"GPCCR_EL3", OfRealms, true, false, value<&Registers::getGPCCR>},
    {"GPTBR_EL3", OfRealms, true, false, value<&Registers::getGPTBR>},
    {"TFSRE0_EL1", OfTags, true, false, tagFaults<0>},
    {"TFSR_EL1", OfTags, true, false, tagFaults<1>},
    {"TFSR_EL2", OfTags, true, false, tagFaults<2>},
    {"TFSR_EL3", OfTags, true, false, tagFaults<3>},
    {"TCR_EL2", OfEL2Alone, false, false, ofRegime<&vmsa::TranslationRegisters::tcr, 0, ofEL2>},
};
constexpr std::size_t firstTagFaults = std::ranges::find(rows, OfTags, [](const auto &row) { return row.presence; }) - rows;

bool has(const CoreFeatures &features, Presence presence)
{
    switch (presence) {
    case OfTags:
        return features.memoryTaggingSupportLevel >= 2;
    case OfEL3:
        return features.hasAArch64 && features.hasEL3;
    case OfSecureEL2:
        return features.hasAArch64 && features.hasSecureEL2;
    case OfHost:
        return features.hasAArch64 && features.hasEL2 && features.hasVirtualizationHostExtensions;
    case OfEL2Alone:
        return features.hasAArch64 && features.hasEL2 && !features.hasVirtualizationHostExtensions;
    case OfContextOfEL2:
        return features.hasAArch64 && features.hasEL2 && features.debug.level >= 4;
    case OfEL2:
        return features.hasAArch64 && features.hasEL2;
    case OfEL1:
        return features.hasAArch64;
    case OfHyp:
        return features.hasEL2;
    case OfRealms:
        return features.hasRealmManagement;
    case OfLongDescriptors:
        return features.hasEL2 || features.hasAArch64;
    case OfLongDescriptorsWithEL3:
        return features.hasEL3 && (features.hasEL2 || features.hasAArch64);
    default:
        return true;
    }
}

// Whether there is a copy for each security state.
constexpr bool isBanked(Presence presence)
{
    return presence <= OfLongDescriptorsWithEL3;
}

// Where there are both security states, most registers of AArch32 are there twice. The visitor gets the row, its bank and its number.
template <class Visit>
void forEach(const CoreFeatures &features, Visit &&visit)
{
    for (std::uint32_t index = 0; index < std::size(rows); ++index) {
        const Presence presence = rows[index].presence;
        if (!has(features, presence))
            continue;
        const bool isSecure = presence == OfEL3 || (isBanked(presence) && features.hasEL3), isNonSecure = presence != OfEL3 && (!isSecure || features.hasMonitorMode());
        for (std::uint32_t bank = !isSecure; bank <= isNonSecure; ++bank)
            visit(rows[index], bank, first + index * 2 + bank);
    }
}

CoreTrace sourceOf(bool isWide)
{
    return isWide ? CoreTrace::SysregUpdate64 : CoreTrace::SysregUpdate32;
}

}

TranslationRegisterTrace::TranslationRegisterTrace(CoreState &core, bool hidesUnknown)
    : core(core)
    , hidesUnknown(hidesUnknown)
{
    forEach(core.features, [&core](const auto &row, std::uint32_t bank, std::uint32_t number) {
        const bool hasOneName = !isBanked(row.presence) || row.presence == BankedUnderOneName || !core.features.hasMonitorMode();
        const char *const suffix = hasOneName ? "" : bank ? "_NS" : "_S";
        (*core.traces)[sourceOf(row.isWide)]->addFieldEnumValue(0, number, (row.name + std::string(suffix)).c_str());
    });
}

void TranslationRegisterTrace::wereReset()
{
    if (!core.traces->isAnyActive(CoreTrace::SysregUpdate32, CoreTrace::SysregUpdate64))
        return;
    forEach(core.features, [this](const auto &row, std::uint32_t bank, std::uint32_t number) {
        if (isOfAArch32(row.presence) != core.isAArch64State() && !(hidesUnknown && row.isUnknown))
            core.traces->fire(sourceOf(row.isWide), number, row.read(*core.mmu, bank), 0, core.nonSecure != 0);
    });
}

void TranslationRegisterTrace::hasTagFault(unsigned level)
{
    const std::size_t index = firstTagFaults + level;
    core.traces->fire(CoreTrace::SysregUpdate64, first + static_cast<std::uint32_t>(index) * 2 + 1, rows[index].read(*core.mmu, 1), 0, core.nonSecure != 0);
}
