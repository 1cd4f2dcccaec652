/*
 * Moves a core into and out of Debug state and runs a debugger's instructions there. enter() saves
 * the program's PC and status in restartAddress and restartStatus, then writePstate() gives the
 * core a status that suits the debugger's code; leave() puts the saved pair back. In between,
 * execute() runs one instruction at a time without letting the PC drift, while enterLevel() and
 * returnFromLevel() change the exception level. What these steps make UNKNOWN is noted in two bit
 * masks, which lead to warnings when the state is used after all.
 */
#include "Core/Debug/DebugState.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Translator/CoreStateContext.h"

#include <algorithm>

namespace {

constexpr std::uint32_t modeBits = 0x1F, stepBit = 1u << 21, illegalStateBit = 1u << 20;
constexpr std::uint32_t t32Bit = 1u << 5, instructionSetBits = 0x0700FC20; // J, IT and T

// A32 instructions that a debugger gives the core
constexpr bool isBranchExchange(std::uint32_t a32) { return (a32 & 0x0FFFFFF0) == 0x012FFF10; }
constexpr bool readsStatus(std::uint32_t a32) { return (a32 & 0x0FFF0FFF) == 0x010F0000; }
// Matches only an MSR to the CPSR that names all four fields; the condition and the source
// register are left out of the comparison.
constexpr bool writesWholeStatus(std::uint32_t a32) { return (a32 & 0x0FFFFFF0) == 0x012FF000; }
constexpr bool writesPc(std::uint32_t a32)
{
    // A data-processing instruction with 15 as its destination, bits 12 to 15. Comparisons have 10
    // in bits 24 and 23 and write no register, so they don't count. BX has the same two bits there
    // and needs its own test.
    const bool isCalculation = (a32 & 0x0C00F000) == 0x0000F000 && (a32 & 0x01800000) != 0x01000000;
    return isCalculation || isBranchExchange(a32);
}

}

// The debugger's instructions are A64 or T32 code, before version 8 A32 code, and nothing interrupts them.
void DebugState::writePstate()
{
    constexpr std::uint32_t t32State = 0x0710FDE0; // with J, IT and IL
    constexpr unsigned tagCheckOverrideBit = 25, speculativeStores = 12;
    constexpr std::uint32_t allInterrupts = 1u << 13;
    if (core.features.debug.isClassic)
        return core.writePstate(0, instructionSetBits, CoreStateRuvel::PstateLayout::AArch32);
    // IT has to be cleared with the rest: if bits of the program's IT block were left, the
    // debugger's instruction would be executed conditionally.
    if (!core.isAArch64State())
        return core.writePstate(t32Bit | Pstate::interruptMasks, t32State, CoreStateRuvel::PstateLayout::AArch32);
    const std::uint32_t tags = core.features.hasTagCheckOverride() ? 1u << tagCheckOverrideBit : 0;
    const std::uint32_t safe = hasBit(core.currentSctlr, Sctlr::DSSBS) << speculativeStores;
    // What is in the second argument but not in the first gets cleared: the illegal state, the
    // step bit and bit 13. The tag check override is in both, but only on cores that have it.
    core.writePstate(Pstate::allMasks | tags | safe, Pstate::allMasks | illegalStateBit | stepBit | tags | allInterrupts | 1u << speculativeStores, CoreStateRuvel::PstateLayout::AArch64);
}

void DebugState::enter()
{
    const CoreState::ExceptionTrace trace(core);
    if (core.features.debug.entrySynchronizes)
        core.applyLateWrites();
    // The program's PC and status have to be saved before writePstate() below replaces the status.
    core.restartAddress = core.pc;
    core.restartStatus = core.getPstateAsSpsr();
    unknownRestartParts = 0;
    // A core halted in its sleep would otherwise not run the debugger's instructions.
    if (core.getRunState() == CoreRunState::StandbyWfi || core.getRunState() == CoreRunState::StandbyWfe)
        core.setRunState(CoreRunState::Running);
    if (core.branchRecords)
        core.branchRecords->halted(core.pc);
    core.isHalted = 1;
    writePstate();
    core.updateInterruptRouting();
    core.runFlags |= RunFlag::LeaveTranslatedCode;
    core.contextSynchronization();
}

void DebugState::leave()
{
    if (core.features.debug.isClassic) // before version 8, all but the instruction set stays as the debugger has left it
        core.restartStatus = (core.getPstateAsSpsr() & ~std::uint64_t{instructionSetBits}) | (core.restartStatus & instructionSetBits);
    const auto status = static_cast<std::uint32_t>(core.restartStatus);
    // Noted now, since restoring the status below may change the level.
    const bool wasAtEL0 = core.exceptionLevel == 0;
    const CoreState::ExceptionTrace trace(core);
    core.applyLateWrites();
    if (unknownRestartParts)
        warn(core, UnpredictableWarning::RestartUnknown);
    core.isHalted = 0;
    core.setIllegalState(false);
    core.pc = core.restartAddress;
    core.restorePstateFromSpsr(status, ~0u);
    if (wasAtEL0) { // restorePstateFromSpsr() leaves out what EL0 can't change
        core.writePstate(status, Pstate::allMasks, CoreStateRuvel::PstateLayout::AArch64);
        // EL0 can't return to another mode. If the status asks for mode 5 while the core stays in
        // mode 0, they differ, and the program goes on in the illegal state.
        if ((status ^ core.cpsrWord) & modeBits)
            core.setIllegalState(true);
    }
    if (!core.isAArch64State()) {
        if ((status ^ core.cpsrWord) & t32Bit) // an illegal return has left it as it was for the debugger
            core.writePstate(status, t32Bit, CoreStateRuvel::PstateLayout::AArch32);
        if (core.pc & 1)
            warn(core, UnpredictableWarning::RestartUnaligned);
        // With alignment, 0x8001 becomes 0x8000; without it, only the upper half of the PC is
        // cleared.
        core.pc &= core.features.debug.alignsRestartAddress ? 0xFFFFFFFE : 0xFFFFFFFF;
    }
    // Whether steps are enabled depends on the level, so this has to follow the restored status.
    if (status & stepBit && core.debugBackend->isSoftwareStepEnabled())
        core.cpsrWord |= stepBit;
    core.updateInterruptRouting();
    core.contextSynchronization();
    if (core.branchRecords)
        core.branchRecords->restarted(core.pc);
}

// The debugger reads and sets the program's PC and instruction set by instructions that move from and to the PC and the CPSR.
void DebugState::executeClassic(std::uint32_t instruction)
{
    constexpr std::uint64_t readAhead = 4; // A32 code reads the PC further ahead than T32 code, by this
    // The core itself must stay in A32 state for the next instruction, so a new T bit goes to the
    // saved status instead. The low four bits of the instruction name the source register.
    if (writesWholeStatus(instruction)) // others, as those that only change the mode, leave the instruction set alone
        core.restartStatus = core.readRegisterByIndex(instruction & 15);
    // An A32 instruction reads the PC as its address plus 8, but a T32 program expects plus 4. For
    // a restart at 0x8000 in T32 code the PC is set to 0x7FFC, so that the debugger reads 0x8004.
    core.pc = core.restartAddress - (core.restartStatus & t32Bit ? readAhead : 0);
    core.getTranslationContext()->runGivenInstruction(instruction);
    if (readsStatus(instruction)) {
        const std::uint32_t target = instruction >> 12 & 15;
        // writePstate() has cleared these bits in the live CPSR, so the program's are merged into
        // what the instruction has read.
        core.writeRegisterByIndex(target, core.readRegisterByIndex(target) | (core.restartStatus & instructionSetBits));
    }
    if (writesPc(instruction)) {
        core.restartAddress = core.pc;
        // Only BX can go back to A32 code, so it alone clears T before the new T bit is added.
        // After a plain move to the PC, a T32 program stays one.
        if (isBranchExchange(instruction))
            core.restartStatus &= ~std::uint64_t{t32Bit};
        core.restartStatus |= core.getPstateAsSpsr() & t32Bit;
    }
    core.pc = core.restartAddress;
    writePstate();
}

void DebugState::execute(std::uint32_t instruction)
{
    if (core.features.debug.isClassic)
        return executeClassic(instruction);
    if (core.isAArch64State() && core.extensions && core.extensions->executeInDebugState(instruction))
        return;
    const std::uint64_t here = core.pc;
    core.getTranslationContext()->runGivenInstruction(instruction);
    core.pc = here;
}

// --- DCPS1 to DCPS3, and DRPS

std::uint32_t DebugState::mayEnterLevel(std::uint32_t level) const
{
    // With an AArch64 EL3, a request for a lower level stays at the present one: DCPS1 at EL2 is
    // judged as level 2.
    const std::uint32_t target = core.isEL3AArch64() ? std::max<std::uint32_t>(level, core.exceptionLevel) : level;
    switch (target) {
    case 1:
        return !(core.exceptionLevel == 0 && core.isEL2Enabled() && core.isTgeSet());
    case 2:
        return core.isEL2Enabled() && !core.debugBackend->isClosedToDebugger(2);
    default:
        return core.features.hasEL3 && !core.debugBackend->isClosedToDebugger(3);
    }
}

void DebugState::enterLevel(std::uint32_t level)
{
    constexpr std::uint32_t privilegedAccessNeverBit = 1u << 22, bigEndian = 1u << 9;
    const std::uint32_t target = std::max<std::uint32_t>(level, core.exceptionLevel);
    core.applyLateWrites();
    const std::uint32_t pan = core.isPanSetOnEntry(target) ? privilegedAccessNeverBit : 0;
    if (core.registerWidthOfLevel(target)) {
        constexpr std::uint32_t ownStackPointer = 1, userAccessOverrideBit = 1u << 23;
        // The mode is the level in bits 2 and 3 plus the level's own stack pointer: EL2 gives 9.
        core.writePstate(target << 2 | ownStackPointer | pan, modeBits | userAccessOverrideBit | pan, CoreStateRuvel::PstateLayout::AArch64);
    } else {
        // Monitor mode may have NS set; Supervisor mode would then be a Non-secure one.
        if (core.exceptionLevel == 3)
            core.writeScrEl3(core.scr & ~(1ull << Scr::NS));
        // Looks at the requested level, not the target, for Monitor mode: DCPS1 at EL3 leads to
        // Supervisor mode, which is at EL3 there too.
        const std::uint32_t mode = target == 2 ? HypMode : level == 3 ? MonitorMode : SupervisorMode;
        const SplitRegister &control = core.sctlr[target == 2 ? CoreStateRuvel::HypBank : target == 3 ? CoreStateRuvel::SecureBank : CoreStateRuvel::NonSecureBank];
        core.writePstate(mode | (hasBit(control, Sctlr::EE) ? bigEndian : 0) | pan, modeBits | bigEndian | pan, CoreStateRuvel::PstateLayout::AArch64);
    }
    // Comes after the change of level, as the new one may use the other register width and thus
    // another layout.
    writePstate();
    makeReturnStateUnknown(target);
    core.contextSynchronization();
}

// The registers keep their values, but their use is reported until they are written.
void DebugState::makeReturnStateUnknown(std::uint32_t level)
{
    unknownSavedStates |= 1u << level;
    unknownRestartParts = AddressPart | StatusPart;
}

void DebugState::returnFromLevel()
{
    if (hasBit(unknownSavedStates, core.exceptionLevel))
        warn(core, UnpredictableWarning::ReturnUnknown);
    core.restorePstateFromSpsr(static_cast<std::uint32_t>(core.isAArch64State() ? core.readSpsr(core.exceptionLevel) : core.banked.spsr), ~0u);
    // The restored status may unmask interrupts or change the register width, which the debugger's
    // next instruction must not meet.
    writePstate();
    core.contextSynchronization();
}
