/*
 * Compares system registers before and after a change that the core makes by itself, and reports
 * the differences to trace tools. rememberRegisters() must run before the change and
 * reportChangedRegisters() after it; between them the old values wait in systemRegistersBefore,
 * one for each row of the table. A row's index is also the number that traces give for the
 * register, and nameSystemRegisters() tells the tools which name belongs to it. FPSR is also
 * reported outside of such a pair, whenever a calculation changes it.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/VMSA.h"

// Tells trace tools of system registers that the core changes by itself, for example when it takes an exception. If that changes the
// execution state, only registers of the new one (AArch64 or AArch32) are reported. Those that an exception has written are reported
// even if their values are the same as before.

namespace {

// What a core must have for a register. Of registers with a copy for each security state, cores without EL3 only have the Non-secure
// one, and cores with EL3 but a single state only the Secure one.
enum class Need : std::uint8_t { Nothing, EL2, Monitor, SecureState, NonSecureState, RestartRegisters, ErrorBarriers, Tags, Realms };

// isAArch64 says in which execution state the register is reported, and isWide which of the two
// trace sources gets it; they are independent, as FPSR shows. read is called both before and after
// the change, so it must not alter the core.
struct Row {
    const char *name;
    bool isAArch64, isWide;
    std::uint64_t (*read)(CoreStateRuvel &);
    Need need = Need::Nothing;
};

// The mode is a template argument, not a parameter, so that each instance fits the plain function
// pointer in a row.
template <std::uint32_t mode>
std::uint64_t savedStatusOf(CoreStateRuvel &core)
{
    return core.banked.read(mode, BankedRegisters::spsrNumber);
}

// Does the same for the members that take an exception level.
template <std::uint64_t (CoreStateRuvel::*member)(std::uint32_t) const, std::uint32_t level>
std::uint64_t ofLevel(CoreStateRuvel &core)
{
    return (core.*member)(level);
}

// The first two select the copy of a banked register. Inside the member functions of
// CoreStateRuvel below, nonSecure is the core's own field instead, which hides this constant.
// fpsrBits are the cumulative flags of FPSR: bit 27 for saturation, and bits 7 and 4 to 0 for
// floating-point exceptions.
constexpr std::uint32_t secure = 0, nonSecure = 1, fpsrBits = 0x0800009F;

// Reads another AArch32 register like a debugger; 0 if the core lacks it.
template <Cp15Encoding encoding, std::uint32_t bank = nonSecure>
std::uint64_t coprocessorRegister(CoreStateRuvel &core)
{
    SystemRegister<std::uint32_t> *const reg = core.sysCoproc->findRegister32(encoding);
    // Without EL3 the bank in the template is ignored, and the core's own security state selects
    // the copy.
    return reg ? reg->peekValue(core.features.hasEL3 ? bank : core.nonSecure) : 0;
}

// 0 if the selected cache doesn't exist, though software can be configured to read something else then.
std::uint64_t sizeOfSelectedCache(CoreStateRuvel &core)
{
    constexpr std::uint64_t ofInstructions = 1;
    const std::uint64_t selection = coprocessorRegister<Cp15Encoding{0, 2, 0, 0}>(core);
    // Bits 3 to 1 of the selection are the cache level, counted from 0, and each level has three
    // bits for its type. A selection of 2 is the data or unified cache of the second level, whose
    // type is in bits 5 to 3.
    const std::uint64_t type = coprocessorRegister<Cp15Encoding{0, 1, 0, 1}>(core) >> (selection >> 1 & 7) * 3 & 7;
    // Type 1 is an instruction cache only, 2 a data cache only, 3 both, and 4 a unified cache. So
    // an instruction cache needs the lowest bit, while a data or unified cache needs a type above
    // 1: a unified cache doesn't exist for a selection of instructions.
    const bool exists = selection & ofInstructions ? type & ofInstructions : type > ofInstructions;
    return exists ? coprocessorRegister<Cp15Encoding{0, 1, 0, 0}>(core) : 0;
}

// The order matters: the index is the register's number in traces, and writtenByException has bits
// for the first 64 rows only. FPSR has to stay last. Some rows show the same storage under two
// names, such as DFAR_S and HDFAR, which both read far[2].low, so one change can be reported for
// both.
constexpr Row rows[] = {
    // CoreStateRuvel::TracedRegister has the numbers of the first rows.
    {"ESR_EL1", true, true, ofLevel<&CoreStateRuvel::readEsr, 1>},
    {"ESR_EL2", true, true, ofLevel<&CoreStateRuvel::readEsr, 2>},
    {"ESR_EL3", true, true, ofLevel<&CoreStateRuvel::readEsr, 3>},
    {"SPSR_EL1", true, true, ofLevel<&CoreStateRuvel::readSpsr, 1>},
    {"SPSR_EL2", true, true, ofLevel<&CoreStateRuvel::readSpsr, 2>},
    {"SPSR_EL3", true, true, ofLevel<&CoreStateRuvel::readSpsr, 3>},
    {"ELR_EL1", true, true, ofLevel<&CoreStateRuvel::readElr, 1>},
    {"ELR_EL2", true, true, ofLevel<&CoreStateRuvel::readElr, 2>},
    {"ELR_EL3", true, true, ofLevel<&CoreStateRuvel::readElr, 3>},
    {"FAR_EL1", true, true, ofLevel<&CoreStateRuvel::readFar, 1>},
    {"FAR_EL2", true, true, ofLevel<&CoreStateRuvel::readFar, 2>},
    {"FAR_EL3", true, true, ofLevel<&CoreStateRuvel::readFar, 3>},
    {"HPFAR_EL2", true, true, [](CoreStateRuvel &core) { return core.hpfar; }},
    {"PAR_EL1", true, true, [](CoreStateRuvel &core) { return core.mmu->getPAR64(1); }},

    {"SPSR_svc", false, false, savedStatusOf<SupervisorMode>},
    {"SPSR_irq", false, false, savedStatusOf<IrqMode>},
    {"SPSR_fiq", false, false, savedStatusOf<FiqMode>},
    {"SPSR_abt", false, false, savedStatusOf<AbortMode>},
    {"SPSR_und", false, false, savedStatusOf<UndefinedMode>},
    {"SPSR_mon", false, false, savedStatusOf<MonitorMode>, Need::Monitor},
    {"SPSR_hyp", false, false, savedStatusOf<HypMode>, Need::EL2},
    {"ELR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.banked.elrHyp; }, Need::EL2},
    {"PAR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return static_cast<std::uint32_t>(core.mmu->getPAR64(0)); }, Need::SecureState},
    {"PAR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return static_cast<std::uint32_t>(core.mmu->getPAR64(1)); }, Need::NonSecureState},
    {"DFSR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.esr[3].low; }, Need::SecureState},
    {"DFSR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.esr[1].low; }, Need::NonSecureState},
    {"DFAR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[2].low; }, Need::SecureState},
    {"DFAR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[1].low; }, Need::NonSecureState},
    {"IFSR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.ifsr[0]; }, Need::SecureState},
    {"IFSR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.ifsr[1]; }, Need::NonSecureState},
    {"IFAR_S", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[2].high; }, Need::SecureState},
    {"IFAR_NS", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[1].high; }, Need::NonSecureState},
    {"HSR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.esr[2].low; }, Need::EL2},
    {"HDFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[2].low; }, Need::EL2},
    {"HIFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.far[2].high; }, Need::EL2},
    {"HPFAR", false, false, [](CoreStateRuvel &core) -> std::uint64_t { return static_cast<std::uint32_t>(core.hpfar); }, Need::EL2},
    {"CPACR", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 2}>},
    {"SCR", false, false, coprocessorRegister<Cp15Encoding{1, 0, 1, 0}>, Need::Monitor},
    {"NSACR", false, false, coprocessorRegister<Cp15Encoding{1, 0, 1, 2}>, Need::Monitor},
    {"HCR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 1, 0}>, Need::EL2},
    {"HDCR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 1, 1}>, Need::EL2},
    {"HCPTR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 1, 2}>, Need::EL2},
    {"HSTR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 1, 3}>, Need::EL2},
    {"WFAR", false, false, coprocessorRegister<Cp15Encoding{6, 0, 0, 1}>},
    {"AIFSR_S", false, false, coprocessorRegister<Cp15Encoding{5, 0, 1, 1}, secure>, Need::SecureState},
    {"AIFSR_NS", false, false, coprocessorRegister<Cp15Encoding{5, 0, 1, 1}>, Need::NonSecureState},
    {"ADFSR_S", false, false, coprocessorRegister<Cp15Encoding{5, 0, 1, 0}, secure>, Need::SecureState},
    {"ADFSR_NS", false, false, coprocessorRegister<Cp15Encoding{5, 0, 1, 0}>, Need::NonSecureState},
    {"HSCTLR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 0, 0}>, Need::EL2},
    {"SCTLR_S", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 0}, secure>, Need::SecureState},
    {"SCTLR_NS", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 0}>, Need::NonSecureState},
    {"TPIDRURW_S", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 2}, secure>, Need::SecureState},
    {"TPIDRURW_NS", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 2}>, Need::NonSecureState},
    // The first name has a zero, as trace tools expect it.
    {"TPIDRUR0_S", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 3}, secure>, Need::SecureState},
    {"TPIDRURO_NS", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 3}>, Need::NonSecureState},
    {"TPIDRPRW_S", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 4}, secure>, Need::SecureState},
    {"TPIDRPRW_NS", false, false, coprocessorRegister<Cp15Encoding{13, 0, 0, 4}>, Need::NonSecureState},
    {"HTPIDR", false, false, coprocessorRegister<Cp15Encoding{13, 4, 0, 2}>, Need::EL2},
    {"VBAR_S", false, false, coprocessorRegister<Cp15Encoding{12, 0, 0, 0}, secure>, Need::SecureState},
    {"VBAR_NS", false, false, coprocessorRegister<Cp15Encoding{12, 0, 0, 0}>, Need::NonSecureState},
    {"HVBAR", false, false, coprocessorRegister<Cp15Encoding{12, 4, 0, 0}>, Need::EL2},
    {"MVBAR", false, false, coprocessorRegister<Cp15Encoding{12, 0, 0, 1}>, Need::Monitor},
    {"KXECR", false, false, coprocessorRegister<Cp15Encoding{0, 6, 0, 0, 14}>},
    {"KXEHBR", false, false, coprocessorRegister<Cp15Encoding{1, 6, 0, 0, 14}>},
    {"MPIDR", false, false, coprocessorRegister<Cp15Encoding{0, 0, 0, 5}>},
    {"HCR2", false, false, coprocessorRegister<Cp15Encoding{1, 4, 1, 4}>, Need::EL2},
    {"ACTLR_S", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 1}, secure>, Need::SecureState},
    {"ACTLR_NS", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 1}>, Need::NonSecureState},
    {"VPIDR", false, false, coprocessorRegister<Cp15Encoding{0, 4, 0, 0}>, Need::EL2},
    {"VMPIDR", false, false, coprocessorRegister<Cp15Encoding{0, 4, 0, 5}>, Need::EL2},
    {"CCSIDR", false, false, sizeOfSelectedCache},
    {"ISR", false, false, coprocessorRegister<Cp15Encoding{12, 0, 1, 0}>},
    {"HACTLR", false, false, coprocessorRegister<Cp15Encoding{1, 4, 0, 1}>, Need::EL2},
    {"ACTLR2_S", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 3}, secure>, Need::SecureState},
    {"ACTLR2_NS", false, false, coprocessorRegister<Cp15Encoding{1, 0, 0, 3}>, Need::NonSecureState},
    {"HACTLR2", false, false, coprocessorRegister<Cp15Encoding{1, 4, 0, 3}>, Need::EL2},
    {"VDFSR", false, false, coprocessorRegister<Cp15Encoding{5, 4, 2, 3}>, Need::EL2},
    {"SDER", false, false, coprocessorRegister<Cp15Encoding{1, 0, 1, 1}>, Need::Monitor},
    {"DSPSR_EL0", true, true, [](CoreStateRuvel &core) { return core.restartStatus; }, Need::RestartRegisters},
    {"DSPSR", false, false, [](CoreStateRuvel &core) { return core.restartStatus; }, Need::RestartRegisters},
    {"DLR_EL0", true, true, [](CoreStateRuvel &core) { return core.restartAddress; }, Need::RestartRegisters},
    {"DLR", false, false, [](CoreStateRuvel &core) { return core.restartAddress; }, Need::RestartRegisters},
    {"DISR_EL1", true, true, [](CoreStateRuvel &core) { return core.disr; }, Need::ErrorBarriers},
    {"DISR", false, false, [](CoreStateRuvel &core) { return core.disr; }, Need::ErrorBarriers},
    {"VDISR_EL2", true, true, [](CoreStateRuvel &core) { return core.vdisr; }, Need::ErrorBarriers},
    {"VDISR", false, false, [](CoreStateRuvel &core) { return core.vdisr; }, Need::ErrorBarriers},
    {"RGSR_EL1", true, true, [](CoreStateRuvel &core) -> std::uint64_t { return core.tags->readRgsr(); }, Need::Tags},
    {"MFAR_EL3", true, true, [](CoreStateRuvel &core) { return core.mfar; }, Need::Realms},
    {"FPSR", true, false, [](CoreStateRuvel &core) -> std::uint64_t { return core.getFpscr() & fpsrBits; }},
};
// traceFpSystemRegister() reports FPSR without searching the table, so it needs the number of that
// row.
constexpr std::uint32_t fpsr = std::size(rows) - 1;

// Used for naming, remembering and reporting alike, so that a register without a name is never
// reported from the table.
bool exists(const Row &row, const CoreFeatures &features)
{
    if (row.isAArch64 && !features.hasAArch64)
        return false;
    switch (row.need) {
    case Need::EL2: return features.hasEL2;
    case Need::Monitor: return features.hasMonitorMode();
    case Need::SecureState: return features.hasEL3;
    // With EL3 but no Monitor mode, SCTLR_S exists and SCTLR_NS doesn't; without EL3 it is the
    // other way round; with Monitor mode there are both.
    case Need::NonSecureState: return !features.hasEL3 || features.hasMonitorMode();
    case Need::RestartRegisters: return !features.debug.isClassic;
    case Need::ErrorBarriers: return features.hasRasExtension;
    case Need::Tags: return features.memoryTaggingSupportLevel != 0;
    case Need::Realms: return features.hasRealmManagement;
    case Need::Nothing: break;
    }
    return true;
}

// Both sources share the numbering of the table, so the numbers within one source have gaps.
CoreTrace sourceOf(const Row &row)
{
    return row.isWide ? CoreTrace::SysregUpdate64 : CoreTrace::SysregUpdate32;
}

}

void CoreStateRuvel::nameSystemRegisters()
{
    for (std::uint32_t i = 0; i < std::size(rows); ++i) {
        if (!exists(rows[i], features))
            continue;
        std::string name = rows[i].name;
        // A core that has only AArch32 and no Monitor mode has a single copy of these registers,
        // so the suffix is dropped: SCTLR_NS becomes SCTLR. No name can occur twice by that, as
        // exists() has left out the other copy. Every row with one of these two needs must have an
        // underscore in its name.
        if ((rows[i].need == Need::SecureState || rows[i].need == Need::NonSecureState) && !features.hasMonitorMode() && !features.hasAArch64)
            name.resize(name.rfind('_'));
        (*traces)[sourceOf(rows[i])]->addFieldEnumValue(0, i, name.c_str());
    }
    if (fineGrainedTraps)
        fineGrainedTraps->nameRegisters();
}

// In AArch64, calculations change FPSR, which is reported, too.
void CoreStateRuvel::traceFpSystemRegister(FpSystemRegister id, std::uint32_t value, std::uint32_t old, std::uint32_t mask)
{
    CoreState::traceFpSystemRegister(id, value, old, mask);
    // The FPSCR also holds control bits, which aren't part of FPSR. If only the rounding mode
    // changes, for example by 0x00400000, none of fpsrBits differs and nothing is reported.
    if (aarch64 && id == FpSystemRegister::Fpscr && (value ^ old) & fpsrBits)
        traces->fire(CoreTrace::SysregUpdate32, fpsr, value & fpsrBits, 0, nonSecure != 0);
}

// Each call needs its reportChangedRegisters() before the next one: values are appended, and a
// second set would no longer match the rows.
void CoreStateRuvel::rememberRegisters()
{
    // Cleared even if nobody traces, so that marks of an earlier exception can't be left over when
    // tracing begins.
    writtenByException = 0;
    if (!traces->isActive(CoreTrace::SysregUpdate32) && !traces->isActive(CoreTrace::SysregUpdate64))
        return;
    // Registers that the core lacks are entered as 0 rather than skipped, since the position in
    // the list has to equal the row's index.
    for (const Row &row : rows)
        systemRegistersBefore.push_back(exists(row, features) ? row.read(*this) : 0);
}

void CoreStateRuvel::reportChangedRegisters()
{
    // The list is empty if no trace was active when the registers were to be remembered; then
    // nothing is read or reported, even if one has become active since.
    for (std::uint32_t i = 0; i < systemRegistersBefore.size(); ++i) {
        const Row &row = rows[i];
        // aarch64 is already the state after the change. On an exception from AArch32 to AArch64,
        // changes of AArch32 rows are therefore passed over.
        if (row.isAArch64 != aarch64 || !exists(row, features))
            continue;
        const std::uint64_t value = row.read(*this);
        // A second exception with the same cause leaves ESR_EL1 as it was, but its mark still gets
        // it reported. The test for 64 keeps hasBit() within the width of the marks; later rows
        // are reported only if their values differ.
        if (value != systemRegistersBefore[i] || (i < 64 && hasBit(writtenByException, i)))
            traces->fire(sourceOf(row), i, value, 0, nonSecure != 0);
    }
    // Leaves the list empty for the next rememberRegisters().
    systemRegistersBefore.clear();
}
