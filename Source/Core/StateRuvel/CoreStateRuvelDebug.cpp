#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/Debug/DebugBackend.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/State/CoreWarnings.h"
#include "Features/CoreFeatures.h"
#include "Memory/MemoryInterface.h"
#include "Translator/CoreStateContext.h"

#include <algorithm>

// Debug state: what the core does while an external debugger has halted it.

namespace {

constexpr std::uint32_t modeBits = 0x1F, interruptMasks = 0x3C0, stepBit = 1u << 21, illegalStateBit = 1u << 20;
constexpr std::uint32_t t32Bit = 1u << 5, instructionSetBits = 0x0700FC20; // J, IT and T

// MOV and its like, and BX
constexpr bool writesPc(std::uint32_t a32)
{
    return (a32 & 0x0C00F000) == 0x0000F000 && (a32 & 0x01900000) != 0x01100000;
}

}

// The debugger's instructions are A64 or T32 code, before version 8 A32 code, and nothing interrupts them.
void CoreStateRuvel::writeDebugPstate()
{
    constexpr std::uint32_t t32AndMasks = 0x1E0, t32State = 0x0710FDE0; // with J, IT and IL
    constexpr unsigned tagCheckOverrideBit = 25, speculativeStores = 12, speculativeStoresOnEntry = 44; // SCTLR_ELx.DSSBS
    constexpr std::uint32_t allInterrupts = 1u << 13;
    if (features.debug.isClassic)
        return writePstate(0, instructionSetBits, PstateLayout::AArch32);
    if (!aarch64)
        return writePstate(t32AndMasks, t32State, PstateLayout::AArch32);
    const std::uint32_t tags = features.hasTagCheckOverride() ? 1u << tagCheckOverrideBit : 0;
    const std::uint32_t safe = hasBit(currentSctlr, speculativeStoresOnEntry) << speculativeStores;
    writePstate(interruptMasks | tags | safe, interruptMasks | illegalStateBit | stepBit | tags | allInterrupts | 1u << speculativeStores, PstateLayout::AArch64);
}

void CoreStateRuvel::debugRequestsChanged()
{
    evaluateInterrupts();
    signalsChanged();
    wakeScheduler();
}

void CoreStateRuvel::enterDebugState()
{
    const ExceptionTrace trace(*this);
    if (features.debug.entrySynchronizes)
        applyLateWrites();
    restartAddress = pc;
    restartStatus = getPstateAsSpsr();
    unknownRestartParts = 0;
    if (getRunState() == CoreRunState::StandbyWfi || getRunState() == CoreRunState::StandbyWfe)
        setRunState(CoreRunState::Running);
    if (branchRecords)
        branchRecords->halted(pc);
    debugStateByte = 1;
    writeDebugPstate();
    updateInterruptRouting();
    runFlags |= RunFlag::LeaveTranslatedCode;
    contextSynchronization();
}

void CoreStateRuvel::leaveDebugState()
{
    if (features.debug.isClassic) // The rest is what the debugger has left.
        restartStatus = (getPstateAsSpsr() & ~std::uint64_t{instructionSetBits}) | (restartStatus & instructionSetBits);
    const auto status = static_cast<std::uint32_t>(restartStatus);
    const bool wasAtEL0 = currentLevelByte == 0;
    const ExceptionTrace trace(*this);
    applyLateWrites();
    if (unknownRestartParts)
        warn(*this, UnpredictableWarning::RestartUnknown);
    debugStateByte = 0;
    setIllegalState(false);
    pc = restartAddress;
    restorePstateFromSpsr(status, ~0u);
    if (wasAtEL0) { // which could not have done so itself
        writePstate(status, interruptMasks, PstateLayout::AArch64);
        if ((status ^ cpsrWord) & modeBits)
            setIllegalState(true);
    }
    if (!aarch64) {
        if (pc & 1)
            warn(*this, UnpredictableWarning::RestartUnaligned);
        pc &= features.debug.alignsRestartAddress ? 0xFFFFFFFE : 0xFFFFFFFF;
    }
    if (status & stepBit && debugBackend->isSoftwareStepEnabled())
        cpsrWord |= stepBit;
    updateInterruptRouting();
    contextSynchronization();
    if (branchRecords)
        branchRecords->restarted(pc);
}

// The debugger finds out and says where the program goes on by moves from and to the PC.
void CoreStateRuvel::executeClassicInDebugState(std::uint32_t instruction)
{
    constexpr std::uint64_t readAhead = 4; // less by T32 code
    pc = restartAddress - (restartStatus & t32Bit ? readAhead : 0);
    getTranslationContext()->runGivenInstruction(instruction);
    if (writesPc(instruction)) {
        restartAddress = pc;
        restartStatus |= getPstateAsSpsr() & t32Bit;
    }
    pc = restartAddress;
    writeDebugPstate();
}

void CoreStateRuvel::executeInDebugState(std::uint32_t instruction)
{
    if (features.debug.isClassic)
        return executeClassicInDebugState(instruction);
    if (aarch64 && extensions && extensions->executeInDebugState(instruction))
        return;
    const std::uint64_t here = pc;
    getTranslationContext()->runGivenInstruction(instruction);
    pc = here;
}

// --- DCPS1 to DCPS3, and DRPS

bool CoreStateRuvel::mayEnterInDebugState(std::uint32_t level) const
{
    const std::uint32_t target = el3IsAArch64 ? std::max<std::uint32_t>(level, currentLevelByte) : level;
    switch (target) {
    case 1:
        return !(currentLevelByte == 0 && isEL2Enabled() && isTgeSet());
    case 2:
        return isEL2Enabled();
    default:
        return features.hasEL3 && !debugBackend->isSecureStateClosed();
    }
}

void CoreStateRuvel::enterInDebugState(std::uint32_t level)
{
    constexpr std::uint32_t privilegedAccessNeverBit = 1u << 22, bigEndian = 1u << 9;
    const std::uint32_t target = std::max<std::uint32_t>(level, currentLevelByte);
    applyLateWrites();
    const std::uint32_t pan = isPanSetOnEntry(target) ? privilegedAccessNeverBit : 0;
    if (registerWidthOfLevel(target)) {
        constexpr std::uint32_t ownStackPointer = 1, userAccessOverrideBit = 1u << 23;
        writePstate(target << 2 | ownStackPointer | pan, modeBits | userAccessOverrideBit | pan, PstateLayout::AArch64);
    } else {
        if (currentLevelByte == 3)
            writeSCR(scr & ~1ull);
        const std::uint32_t mode = target == 2 ? HypMode : level == 3 ? MonitorMode : SupervisorMode;
        const SplitRegister &control = sctlr[target == 2 ? HypBank : target == 3 ? SecureBank : NonSecureBank];
        writePstate(mode | (hasBit(control, 25) ? bigEndian : 0) | pan, modeBits | bigEndian | pan, PstateLayout::AArch64);
    }
    writeDebugPstate();
    forgetSavedState(target);
    contextSynchronization();
}

void CoreStateRuvel::forgetSavedState(std::uint32_t level)
{
    unknownSavedStates |= 1u << level;
    unknownRestartParts = AddressPart | StatusPart;
}

void CoreStateRuvel::returnInDebugState()
{
    if (hasBit(unknownSavedStates, currentLevelByte))
        warn(*this, UnpredictableWarning::ReturnUnknown);
    restorePstateFromSpsr(static_cast<std::uint32_t>(aarch64 ? spsr[currentLevelByte] : banked.spsr), ~0u);
    writeDebugPstate();
    contextSynchronization();
}
