#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::uint64_t bigEndianExceptions = 1u << Sctlr::EE, bigEndianUserData = 1u << Sctlr::E0E, kestoExceptions = 1u << Sctlr32::TE, highVectors = 1u << Sctlr32::V;

constexpr std::uint64_t withBit(std::uint64_t value, unsigned bit, bool set)
{
    return (value & ~(1ull << bit)) | std::uint64_t{set} << bit;
}

}

void CoreStateRuvel::reset(bool enableFp, bool powerOn)
{
    const ExceptionTrace trace(*this); // begins before registers are reset, so that these are traced as changed by the reset
    if (powerOn)
        nextResetAArch64 = resetWidthAArch64;
    inputs.clearErrors();
    delayedTrap = {};
    if (std::exchange(cryptographyDisabled, resetInputs.noCryptography) != resetInputs.noCryptography)
        runFlags |= RunFlag::FlushCodeCache;
    if (std::exchange(hasBigEndianCode, resetInputs.bigEndianCode) != resetInputs.bigEndianCode)
        runFlags |= RunFlag::FlushCodeCache;
    if (std::exchange(warmReset.isRequested, false))
        cancelAsyncCallback(&warmReset);
    el3IsAArch64 = !features.hasEL3 || nextResetAArch64;
    if (mmu)
        mmu->setLevelWidth(3, el3IsAArch64);
    resetControlRegisters(powerOn);
    CoreState::reset(enableFp, powerOn);
}

// Stores values without the effects of writes, and applies them all at the end.
void CoreStateRuvel::resetControlRegisters(bool powerOn)
{
    const ControlRegisterResets &registers = features.controlRegisters;
    static_cast<RegistersOfEachReset &>(*this) = RegistersOfEachReset(registers);

    const std::uint64_t inputs = (resetInputs.bigEndianExceptions ? bigEndianExceptions : 0);
    // If software can't choose the byte order, all levels have the one that the input signal selects.
    const std::uint64_t fixed = features.mixedEndianLevel >= 1 || !inputs ? 0 : features.mixedEndianLevel >= 0 ? inputs : inputs | bigEndianUserData;
    const std::uint64_t inputs32 = inputs | (resetInputs.kestoExceptions ? kestoExceptions : 0) | (resetInputs.highVectors ? highVectors : 0)
                                   | (resetInputs.nonMaskableFiq ? std::uint64_t{1} << Sctlr32::NMFI : 0)
                                   | (resetInputs.bigEndianCode ? std::uint64_t{1} << Sctlr32::IE : 0);
    sctlr[SecureBank] = el3IsAArch64 ? registers.sctlrEL3.value | inputs : registers.sctlr.value | inputs32;
    sctlr[HypBank] = registers.sctlrEL2.value | (features.hasEL3 ? 0 : inputs) | fixed;
    const bool startsInEL1 = !features.hasEL3 && !features.hasEL2;
    if (nextResetAArch64)
        sctlr[NonSecureBank] = registers.sctlrEL1.value | (startsInEL1 ? inputs : 0) | fixed;
    else
        sctlr[NonSecureBank] = registers.sctlr.value | (startsInEL1 ? inputs32 : 0) | fixed;

    scr = registers.scr.value & ~(el3IsAArch64 ? 0 : Scr::masksOfNonSecure | registers.scr.unknown); // in AArch32, all bits have a known value
    if (!features.hasEL3)
        scr = withBit(withBit(scr, Scr::RW, nextResetAArch64), Scr::NS, resetNonSecure);
    hcr.written = registers.hcr.value;
    if (!features.hasEL3 && !features.hasEL2)
        hcr.written = withBit(hcr.written, Hcr::RW, nextResetAArch64);
    hcptr = {registers.cptrEL2.value, registers.cptrEL2.value};
    cptrEL3 = {registers.cptrEL3.value, registers.cptrEL3.value};
    cpacr = cpacrEffective = static_cast<std::uint32_t>(registers.cpacr.value);
    nsacr = static_cast<std::uint32_t>(registers.nsacr.value);

    // A warm reset leaves multithreaded counting as it is.
    constexpr std::uint64_t multithreadedCounting = 1u << 28;
    const std::uint64_t kept = powerOn ? 0 : multithreadedCounting;
    mdcrEL3 = mergeBits(registers.mdcrEL3.value, mdcrEL3, kept);
    hdcr.written = mergeBits(registers.mdcrEL2.value, hdcr.written, kept);

    if (fineGrainedTraps)
        fineGrainedTraps->reset();

    mvbar = static_cast<std::uint32_t>(features.startsWithResetVectors ? rvbar : registers.mvbar.value);
    mpidr = vmpidr = features.affinityValue(true, features.isUniprocessor);
    vpidr = features.midr;
    applyControlRegisters();
}

void CoreStateRuvel::applyControlRegisters()
{
    followSCR();
    applyHDCR();
    applyHCR();
    updateCurrentSCTLR();
    if (mmu) {
        mmu->writeSctlr(sctlr[SecureBank], SecureBank);
        mmu->writeSctlr(sctlr[NonSecureBank], NonSecureBank);
        mmu->writeSctlrEl2(sctlr[HypBank]);
    }
}

void CoreStateRuvel::resetFpState(bool enableFp)
{
    CoreState::resetFpState(enableFp);
    if (!enableFp)
        return;
    constexpr std::uint32_t traps = 0x80000400, fullAccess = 0xF << 20; // TCPAC and TFP; CPACR
    writeCpacr(cpacr | fullAccess);
    for (PostponedRegister *reg : {&hcptr, &cptrEL3})
        reg->applied.low = reg->written.low &= ~traps;
    updateCoprocessorAccessSummary();
}

void CoreStateRuvel::writeRmr(std::uint64_t value)
{
    constexpr unsigned aarch64Bit = 0, requestBit = 1;
    const bool canBeAArch32 = static_cast<std::int32_t>(resetLevel) <= features.max32BitEL;
    nextResetAArch64 = features.hasAArch64 && (hasBit(value, aarch64Bit) || !canBeAArch32);
    if (!hasBit(value, requestBit) || warmReset.isRequested)
        return;
    warmReset.isRequested = true;
    if (forced && forced->keepsResetPending)
        forced->hasPendingReset = true;
    else
        postponeAsyncCallback(&warmReset);
}

void CoreStateRuvel::WarmReset::run()
{
    core.restart(false);
    core.setRunState(CoreRunState::Running); // software may have waited for the reset in standby
}

void CoreStateRuvel::fillRegisters(std::uint64_t pattern)
{
    const auto pattern32 = static_cast<std::uint32_t>(pattern);
    constexpr std::uint32_t firstBanked = 20, lastBanked = 60;
    if (aarch64) {
        std::ranges::fill(x, pattern);
        sp = pattern;
        for (std::uint32_t level = 0; level < 4; ++level) {
            spEL[level] = elr[level] = pattern;
            spsr[level] = pattern & spsrWritable;
        }
    }
    for (std::uint32_t number = firstBanked; number <= lastBanked; ++number)
        if (const RegisterRecord &record = banked.record(number); !aarch64 || record.number == BankedRegisters::spsrNumber)
            *record.storage = pattern32;
    for (std::uint32_t number = 0; number < 32; ++number)
        for (std::uint32_t half = 0; half < 2; ++half)
            std::memcpy(vectorRegister(number) + 8 * half, &pattern, sizeof pattern);
}

void CoreStateRuvel::takeReset()
{
    constexpr std::uint32_t ownStackPointer = 1;
    const std::uint64_t from = pc, link = r[14];

    const ExceptionTrace trace(*this);
    CoreState::takeReset();
    applyLateWrites();
    vectorCatchPending = false;
    if (nextResetAArch64) {
        writePstate(resetLevel << 2 | Pstate::allMasks | ownStackPointer | ssbsReset << 12, ~0u, PstateLayout::AArch64);
        pc = rvbar;
    } else {
        const std::uint32_t mode = resetLevel == 2 ? HypMode : SupervisorMode;
        const std::uint32_t state = resetInputs.bigEndianExceptions << 9 | resetInputs.kestoExceptions << 5 | ssbsReset << 23;
        writePstate(mode | Pstate::interruptMasks | state, ~0u, PstateLayout::AArch32);
        setSecurityState(nonSecure, levelOfMode(mode)); // needed if the core was already in this mode, but in Non-secure state
        pc = resetInputs.highVectors ? 0xFFFF0000 : features.resetAddressOfAArch32.value_or(rvbar & 0xFFFFFFFF);
    }
    if (features.scrambleUnknownsAtReset)
        fillRegisters(features.registerResetData);
    if (memory) // the memory system may have been reset, too
        memory->setTranslationContext(nonSecure, exceptionLevel, isRealm());
    // In AArch32, a reset has no return address.
    traces->fire(CoreTrace::Exception, from, nextResetAArch64 ? from : link, nextResetAArch64 ? from : 0, pc, 0, getInstructionSetState(), coreNumber, true, 0);
    if (debugger)
        debugger->exceptionTaken(0); // debuggers have 0 as the number of a reset
    runFlags |= RunFlag::ContextChanged;
    contextSynchronization();
}
