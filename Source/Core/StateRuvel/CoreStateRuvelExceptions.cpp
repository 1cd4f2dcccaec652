#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Component/CoreExtensions.h"
#include "Core/Debug/DebugBackend.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/StateRuvel/Transactions.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint32_t longInstruction = 1u << 25; // the syndrome's IL bit

constexpr std::uint32_t softwareStep = 1u << 21; // PSTATE.SS: the instruction of a step is still to come

constexpr std::uint32_t misalignedPc = 0x22; // an exception class

constexpr std::uint32_t exceptionClass(std::uint32_t code)
{
    return code << 26;
}

// The instruction behind a branch hasn't begun when these are taken.
constexpr bool leavesBranchType(std::uint32_t reason)
{
    switch (reason) {
    case 0x0D: // branch target
    case 0x0E: // illegal state
    case 0x20:
    case 0x21: // its fetch
    case misalignedPc:
    case 0x30:
    case 0x31: // breakpoints
    case 0x32:
    case 0x33: // software steps
    case 0x3C: // BRK
        return true;
    default:
        return false;
    }
}

// AArch32 register numbers in a syndrome grow by a bit when AArch64 takes the exception.
struct RegisterField {
    std::uint32_t exceptionClass;
    unsigned lsb;
};

constexpr RegisterField registerFields[] = {
    {0x03, 5}, {0x05, 5}, {0x06, 5}, {0x08, 5}, // Rt of coprocessor accesses
    {0x04, 10}, {0x04, 5}, {0x0C, 10}, {0x0C, 5}, // Rt2, then Rt, of 64-bit ones
    {0x0A, 0},
    {0x24, 16}, // the register of a data access
};

}

// --- Raising what only AArch64 has

void CoreStateRuvel::raiseWithSyndrome(std::uint32_t syndrome)
{
    raiseUndefined(syndrome);
}

void CoreStateRuvel::raiseSPAlignmentFault()
{
    raiseUndefined(exceptionClass(0x26) | longInstruction);
}

void CoreStateRuvel::raisePCAlignmentFault(bool)
{
    if (!aarch64) {
        memory->recordDebugEvent(pc);
        memory->faultInfo().status = ABT_ALIGN;
        return raisePrefetchAbort();
    }
    if (!registerWidthOfLevel(routeUndefined().level)) {
        memory->recordDebugEvent(pc);
        memory->faultInfo().status = ABT_ALIGN;
        return raisePrefetchAbort();
    }
    raiseUndefined(exceptionClass(misalignedPc) | longInstruction);
}

void CoreStateRuvel::raiseBreakpoint(std::uint32_t, std::uint32_t comment)
{
    // Debug exceptions of the levels below a hypervisor go to it when it debugs them.
    constexpr unsigned trapDebugExceptions = 8; // MDCR_EL2.TDE
    if (debugBackend)
        debugBackend->setMethodOfEntry(DebugEvent::BreakpointInstruction);
    ExceptionRoute route = routeUndefined();
    if (isBelowEnabledEL2() && hasBit(hdcr.applied, trapDebugExceptions))
        route = {2, true};
    if (!registerWidthOfLevel(route.level)) {
        memory->recordDebugEvent(pc);
        raisePrefetchAbort();
        return;
    }
    const std::uint32_t instructionSet = getInstructionSetState();
    pendingSyndrome = exceptionClass(aarch64 ? 0x3C : 0x38) | (instructionSet == 1 ? 0 : longInstruction) | comment;
    takeUndefined(route);
}

void CoreStateRuvel::raiseHalt(std::uint32_t returnOffset, std::uint32_t)
{
    if (!debugBackend || !debugBackend->haltsFor(DebugEvent::HaltInstruction))
        raiseUndefinedInstruction(returnOffset);
}

void CoreStateRuvel::raiseFPAccessTrap(std::uint32_t, std::uint32_t accessMask, std::uint32_t syndrome)
{
    constexpr std::uint32_t conditionField = 0x01F00000, always = 0x01E00000;
    constexpr std::uint32_t noUnit = 2, trappedToEL3 = 1u << 6, disabled = 1u << 5, identification = 0x18;
    constexpr std::uint32_t vectors = 2, vectorAccess = 0x20, scalarAccess = 0xA; // as an AArch32 hypervisor is told
    const std::uint32_t reasons = fpAccessTrapWord & accessMask;
    const bool trapsVectors = accessMask & vectors && !aarch64 && isBelowEnabledEL2() && !isEL2AArch64() && hasBit(hcptr.applied, 15);
    const std::uint32_t trap = exceptionClass(0x07) | longInstruction | (aarch64 ? always : syndrome & conditionField);

    if (!features.hasFloatingPoint() && reasons & noUnit) {
        raiseUndefined(0);
        return;
    }
    // The lowest level that denies the access takes the trap.
    const bool fromEL1 = currentLevelByte < 2 && !hostRegime && isFpTrappedByEL1();
    const bool fromEL2 = currentLevelByte < 3 && isEL2Enabled() && (isFpTrappedByEL2() || trapsVectors);
    if (fromEL1 && isBelowEnabledEL2() && isTgeSet())
        raiseUndefined(0); // EL2 isn't told why
    else if (fromEL1)
        raiseTrapToLevel(1, trap);
    else if (reasons & disabled)
        raiseUndefined(0);
    else if (fromEL2)
        raiseTrapToLevel(2, trap | (isEL2AArch64() ? 0 : accessMask & vectors ? vectorAccess : scalarAccess));
    else if (reasons & identification)
        raiseTrapToLevel(2, syndrome);
    else if (reasons & trappedToEL3)
        raiseTrapToLevel(3, trap);
    else
        raiseUndefined(0);
}

void CoreStateRuvel::raiseFpExceptionTrap()
{
    constexpr std::uint32_t flagsAreValid = 1u << 23;
    const std::uint32_t flags = std::exchange(fpPendingTraps, 0);
    fpTrapped = 0;
    fpExceptionPending = 0;
    constexpr std::uint32_t describesTrap = 0x2C000700; // DEX, VV, TFV, and no vector that was cut short
    if (!isEL1AArch64()) // handlers in AArch32 look there
        writeFpexc((fpexc & ~exceptionFlags) | describesTrap | flags);
    raiseUndefined(exceptionClass(aarch64 ? 0x2C : 0x28) | longInstruction | flagsAreValid | flags);
}

void CoreStateRuvel::raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome)
{
    const unsigned trap = currentLevelByte ? FineGrainedTraps::CallFromEL1 : FineGrainedTraps::CallFromEL0;
    if (fineGrainedTraps && fineGrainedTraps->isTrapped(FineGrainedTraps::Instructions, trap))
        raiseTrapToLevel(2, syndrome);
    else
        CoreStateAR::raiseSupervisorCall(returnOffset, syndrome);
}

std::uint32_t CoreStateRuvel::isExceptionReturnTrapped()
{
    constexpr unsigned nestedHypervisor = 42; // HCR_EL2.NV
    return (isBelowEnabledEL2() && hasBit(hcr.applied, nestedHypervisor))
           || (fineGrainedTraps && fineGrainedTraps->isTrapped(FineGrainedTraps::Instructions, FineGrainedTraps::ExceptionReturn));
}

std::uint32_t CoreStateRuvel::isBranchTargetRefused(std::uint32_t allowedTypes)
{
    constexpr unsigned jumpsToSignedCode = 4;
    const unsigned strict = currentLevelByte == 0 ? 35 : 36; // SCTLR_ELx.BT0 and BT1 (BT)
    if (hasBit(allowedTypes, jumpsToSignedCode) && !hasBit(currentSctlr, strict))
        allowedTypes |= 1u << 3;
    if (!hasBit(allowedTypes, branchType) && !(forced && forced->prevents(ForcedEvents::BranchTarget)))
        return 1;
    acceptBranchType();
    return 0;
}

void CoreStateRuvel::acceptBranchType()
{
    acceptedBranchType = traces->isActive(CoreTrace::Cpsr) ? branchType : 0;
    branchType = 0;
}

// The target of an indirect branch is what clears its type.
void CoreStateRuvel::traceInstruction(std::uint32_t opcode, std::uint32_t size)
{
    CoreState::traceInstruction(opcode, size);
    acceptedBranchType = 0;
}

void CoreStateRuvel::raiseBranchTargetException()
{
    if (traces->isActive(CoreTrace::WhyBranchTarget)) {
        std::uint32_t opcode = 0;
        memory->currentDebugInterface().read(pc, &opcode, sizeof opcode, 1);
        traces->fire(CoreTrace::WhyBranchTarget, pc, opcode, branchType);
    }
    raiseUndefined(exceptionClass(0x0D) | longInstruction | branchType);
}

// --- Taking exceptions

bool CoreStateRuvel::failsTransaction(ExceptionKind kind, bool isDebugEvent)
{
    if (!transactionDepth)
        return false;
    constexpr std::uint32_t masks[] = {0, 1 << 7, 1 << 6, 1 << 8}; // of IRQ, FIQ and SError in SPSR
    pendingSyndrome = 0;
    if (kind == ExceptionKind::Synchronous)
        transactions->failByException(isDebugEvent);
    else
        transactions->failByInterrupt(masks[static_cast<std::uint32_t>(kind)]);
    if (kind == ExceptionKind::SError) { // it is taken afterwards
        inputs.*errorTaken = true;
        signalsChanged();
    }
    return true;
}

void CoreStateRuvel::takeUndefined(ExceptionRoute route)
{
    if (failsTransaction(ExceptionKind::Synchronous))
        return;
    if (registerWidthOfLevel(route.level))
        takeExceptionAArch64(route.level, ExceptionKind::Synchronous, pc);
    else
        CoreStateAR::takeUndefined(route);
}

void CoreStateRuvel::takeCall(ExceptionRoute route, std::uint32_t returnOffset)
{
    if (failsTransaction(ExceptionKind::Synchronous))
        return;
    if (registerWidthOfLevel(route.level))
        takeExceptionAArch64(route.level, ExceptionKind::Synchronous, pc + returnOffset);
    else
        CoreStateAR::takeCall(route, returnOffset);
}

void CoreStateRuvel::takeAbort(ExceptionRoute route, AbortKind kind)
{
    if (kind == AbortKind::SError ? failsTransaction(ExceptionKind::SError) : failsTransaction(ExceptionKind::Synchronous, memory->faultInfo().isDebugEvent()))
        return;
    if (kind != AbortKind::SError && debugBackend && debugBackend->isAboutToHalt())
        return;
    if (!registerWidthOfLevel(route.level)) {
        CoreStateAR::takeAbort(route, kind);
        return;
    }
    const FaultInfo &fault = memory->faultInfo();
    // Breakpoints and watchpoints have classes of their own.
    if (fault.isDebugEvent() && kind != AbortKind::SError)
        pendingSyndrome += exceptionClass(0x10);
    // EL3 can have external aborts delivered as if they were asynchronous.
    const bool asError = kind == AbortKind::SError
                         || (route.level == 3 && features.hasRasDoubleFault && scrFlags.ease && fault.isExternalAbort());
    takeExceptionAArch64(route.level, asError ? ExceptionKind::SError : ExceptionKind::Synchronous, pc, kind != AbortKind::SError);
}

void CoreStateRuvel::takeInterrupt(ExceptionRoute route, bool isFiq)
{
    if (failsTransaction(isFiq ? ExceptionKind::Fiq : ExceptionKind::Irq))
        return;
    events.add(isFiq ? CountedEvent::FiqTaken : CountedEvent::IrqTaken);
    if (registerWidthOfLevel(route.level))
        takeExceptionAArch64(route.level, isFiq ? ExceptionKind::Fiq : ExceptionKind::Irq, pc);
    else
        CoreStateAR::takeInterrupt(route, isFiq);
}

// Which quarter of the vector table: from the same level with SP_EL0 or with its own stack pointer, or from a lower
// level that uses AArch64 or AArch32. The level directly below decides, not the one that the exception comes from.
std::uint32_t CoreStateRuvel::getVectorCategory(std::uint32_t level) const
{
    if (currentLevelByte >= level)
        return cpsrWord & 1;
    std::uint32_t below = level - 1;
    if (level == 2 && hostRegime)
        below = 0;
    else if (level == 3 && !isEL2Enabled())
        below = 1;
    return registerWidthOfLevel(below) ? 2 : 3;
}

bool CoreStateRuvel::isPanSetOnEntry(std::uint32_t level) const
{
    constexpr unsigned keepPan = 23; // SCTLR_ELx.SPAN
    const bool concerned = level == 1 || (level == 2 && hostExtension && isTgeSet());
    return features.hasPstatePan && concerned && !hasBit(sctlr[level == 1 ? NonSecureBank : HypBank], keepPan);
}

void CoreStateRuvel::takeExceptionAArch64(std::uint32_t level, ExceptionKind kind, std::uint64_t preferredReturn, bool hasFaultAddress)
{
    constexpr std::uint32_t everythingMasked = 0x3C0, ownStackPointer = 1;
    constexpr std::uint32_t alwaysWritten = 0x3003FF; // the mode, D, A, I, F, IL and SS

    // Errors have come in by now, as after each instruction: only trace tools see this barrier.
    constexpr unsigned synchronizesErrors = 21; // SCTLR_ELx.IESB
    const SplitRegister &control = sctlr[level == 1 ? NonSecureBank : level == 2 ? HypBank : SecureBank];
    const bool hasErrorBarrier = features.hasImplicitErrorSynchronization && hasBit(control, synchronizesErrors) && !(forced && forced->hasNoErrorBarrier && waitingInterrupts());
    const bool comesFirst = forced ? forced->synchronizesErrorsFirst : features.synchronizesErrorsFirst;
    if (hasErrorBarrier && comesFirst)
        traces->fire(CoreTrace::Esb, false, true);
    const ExceptionTrace trace(*this);
    applyLateWrites();
    events.add(CountedEvent::ExceptionTaken);
    if (forced)
        forced->recentInterrupts = 0;
    instructionStepped = false;
    if (branchRecords)
        branchRecords->exceptionBegins();

    std::uint32_t saved = getPstateAsSpsr();
    if (preferredReturn != pc)
        saved &= ~softwareStep; // the instruction is complete
    if (kind == ExceptionKind::Synchronous && features.branchTargetChecks && !features.reports.keepsBranchType && !leavesBranchType(pendingSyndrome >> 26))
        saved &= ~(3u << 10);
    const std::uint64_t hypervisor = hcr.applied;
    // A guest hypervisor at EL1 is to believe that it runs at EL2.
    if (features.hasNestedVirtualization && level == 1 && currentLevelByte == 1 && isEL2Enabled() && hasBit(hypervisor, Hcr::NV)
        && (!hasBit(hypervisor, Hcr::NV1) || hasBit(hypervisor, Hcr::NV2)))
        saved = (saved & ~0xCu) | 0x8;

    if (!aarch64)
        preferredReturn &= 0xFFFFFFFF;
    else if (memory)
        preferredReturn = memory->stripTag(preferredReturn);

    std::uint32_t value = level << 2 | everythingMasked | ownStackPointer;
    std::uint32_t written = alwaysWritten;
    if (features.branchTargetChecks)
        written |= 3u << 10;
    if (features.hasPstateUao)
        written |= 1u << 23;
    if (isPanSetOnEntry(level)) {
        value |= 1u << 22;
        written |= 1u << 22;
    }
    if (features.pstateSsbsType) {
        value |= hasBit(control, 44) << 12;
        written |= 1u << 12;
    }
    if (features.hasTagCheckOverride()) {
        value |= 1u << 25;
        written |= 1u << 25;
    }
    if (features.hasNmi) {
        value |= !hasBit(control, 62) << 13;
        written |= 1u << 13;
    }

    // Of those that are ready, physical ones are taken first.
    const bool isPhysical = kind == ExceptionKind::Irq      ? ready.irq
                            : kind == ExceptionKind::Fiq    ? ready.fiq
                            : kind == ExceptionKind::SError ? ready.abort || !ready.virtualAbort
                                                            : true;
    const std::uint32_t vector = static_cast<std::uint32_t>(kind) + 4 * getVectorCategory(level);
    const std::uint64_t handler = (vbar[level] & ~0x7FFull) + vector * 0x80;
    traces->fire(CoreTrace::Exception, pc, preferredReturn, preferredReturn, handler, 128 + vector, 4, coreNumber, isPhysical, vector * 0x80);
    const std::uint32_t syndrome = completeSyndrome();
    if (handler == pc) {
        constexpr std::uint32_t unknown = 0x00, fetchAbort = 0x20, ownFetchAbort = 0x21;
        const std::uint32_t reason = syndrome >> 26;
        endSlice();
        if (kind == ExceptionKind::Synchronous && (reason == unknown || reason == fetchAbort || reason == ownFetchAbort))
            traces->fire(CoreTrace::RecursiveException, pc, saved, reason == unknown ? 4 : 12);
    }

    const std::uint64_t from = std::exchange(pc, handler);
    writePstate(value, written, PstateLayout::AArch64);
    if (hasErrorBarrier && !comesFirst)
        traces->fire(CoreTrace::Esb, false, true);

    if (debugStateByte) {
        debugBackend->instructionFailed(false);
        forgetSavedState(level);
    } else {
        spsr[level] = saved;
        elr[level] = preferredReturn;
        tellWritten(TracedSpsr, level - 1);
        tellWritten(TracedElr, level - 1);
    }
    if (kind == ExceptionKind::Synchronous || kind == ExceptionKind::SError) {
        esr[level] = syndrome | accessSyndrome;
        tellWritten(TracedEsr, level - 1);
    }
    if (hasFaultAddress)
        recordFaultAddress(level);
    else if (kind == ExceptionKind::Synchronous && syndrome >> 26 == misalignedPc)
        recordFaultAddress(from, level);
    pendingSyndrome = 0;
    if (kind == ExceptionKind::Irq || kind == ExceptionKind::Fiq)
        traces->fire(kind == ExceptionKind::Irq ? CoreTrace::IrqTaken : CoreTrace::FiqTaken);
    if (debugger)
        debugger->exceptionTaken(vector + (level == 3   ? DebuggerImpl::EL3Vectors
                                           : level == 2 ? (nonSecure ? DebuggerImpl::EL2Vectors : DebuggerImpl::SecureEL2Vectors)
                                           : nonSecure  ? DebuggerImpl::EL1Vectors
                                                        : DebuggerImpl::SecureEL1Vectors));

    contextSynchronization();
    if (debugBackend && debugBackend->catchesExceptions)
        debugBackend->levelEntered(false);
    if (branchRecords)
        branchRecords->exceptionTaken(preferredReturn, handler, vector);
    reportStrayException({from, handler, vector * 0x80, true});
}

std::uint32_t CoreStateRuvel::indexOfAArch32Register(RegisterBank bank, std::uint32_t number)
{
    if (number == 15)
        return 31;
    if (bank == RegisterBank::Fiq)
        return number < 8 ? number : number + 16;
    if (number < 13)
        return number;
    const std::uint32_t isStackPointer = number == 13;
    switch (bank) {
    case RegisterBank::Irq:
        return 16 + isStackPointer;
    case RegisterBank::Supervisor:
        return 18 + isStackPointer;
    case RegisterBank::Abort:
        return 20 + isStackPointer;
    case RegisterBank::Undefined:
        return 22 + isStackPointer;
    case RegisterBank::Hyp:
        return isStackPointer ? 15 : 14;
    default:
        return number;
    }
}

// The pending syndrome as AArch64 reports it.
std::uint32_t CoreStateRuvel::completeSyndrome() const
{
    std::uint32_t syndrome = pendingSyndrome;
    const std::uint32_t code = syndrome >> 26;
    if (code == 0)
        syndrome |= longInstruction;
    if (aarch64)
        return syndrome;
    for (const RegisterField &field : registerFields) {
        if (field.exceptionClass != code)
            continue;
        const std::uint32_t number = indexOfAArch32Register(banked.bankOf(getCurrentMode()), syndrome >> field.lsb & 15);
        syndrome = (syndrome & ~(31u << field.lsb)) | number << field.lsb;
    }
    return syndrome;
}

void CoreStateRuvel::recordFaultAddress(std::uint64_t address, std::uint32_t level)
{
    far[level] = address;
    tellWritten(TracedFar, level - 1);
}

void CoreStateRuvel::recordFaultAddress(std::uint32_t level)
{
    const FaultInfo &fault = memory->faultInfo();
    recordFaultAddress(fault.addressUnknown ? 0 : fault.address, level);
    if (level == 3 && fault.isGranuleFault()) {
        constexpr std::uint64_t spaces[] = {0, 1ull << 63, 1ull << 62, 3ull << 62}; // NS, NSE
        mfar = spaces[fault.physicalSpace & 3] | (fault.physicalAddress & 0xFFFFFFFFFF000);
    }
    if (level == 2 && fault.stage == 2) {
        constexpr unsigned nonSecureSpace = 63;
        const std::uint64_t page = fault.ipa.address >> 12 << 4;
        const bool marked = !nonSecure && fault.ipa.nonSecure == 1;
        hpfar = (page | std::uint64_t{marked} << nonSecureSpace) & features.controlRegisters.hpfar.writable;
        tellWritten(TracedHpfar);
    }
}

void CoreStateRuvel::raiseUndefinedInstruction(std::uint32_t size)
{
    if (!extensions || !extensions->execute(size))
        CoreStateAR::raiseUndefinedInstruction(size);
}

// Others may have something to do that the barrier waits for.
void CoreStateRuvel::dataSynchronizationBarrier(std::uint32_t domain, std::uint32_t type)
{
    CoreStateAR::dataSynchronizationBarrier(domain, type);
    if (isBarrierComplete())
        return;
    setRunState(CoreRunState::BarrierWait);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
}

bool CoreStateRuvel::waitsAtSynchronizationBarriers() const
{
    return (extensions && extensions->areAny()) || CoreStateAR::waitsAtSynchronizationBarriers();
}

bool CoreStateRuvel::isBarrierComplete() const
{
    return !extensions || extensions->isBarrierComplete();
}

// --- Software steps: after an exception return with SPSR_ELx.SS the core executes one instruction

void CoreStateRuvel::updateSoftwareStep()
{
    softwareStepActive = debugBackend && (debugBackend->isSoftwareStepEnabled() || debugBackend->isHaltingStepActive());
    if (softwareStepActive)
        runFlags |= RunFlag::LookOnce; // only the run loop steps
}

void CoreStateRuvel::contextSynchronization()
{
    CoreStateAR::contextSynchronization();
    for (CoreUnit *const unit : contextFollowers)
        unit->contextChanged();
    updateSoftwareStep();
}

bool CoreStateRuvel::takeSoftwareStep()
{
    if (debugBackend->takeHaltRequest())
        return true;
    if (cpsrWord & softwareStep || !debugBackend->isSoftwareStepEnabled())
        return false;
    constexpr std::uint32_t isKnown = 1u << 24, loadExclusive = 1u << 6;
    memory->recordDebugEvent(pc);
    const FaultInfo &fault = memory->faultInfo();
    const ExceptionRoute route = routeAbort(fault);
    pendingSyndrome = exceptionClass(route.level == currentLevelByte ? 0x33 : 0x32) | longInstruction | fault.getSyndrome(0)
                      | (instructionStepped ? isKnown | (exclusiveAccessFlag ? loadExclusive : 0) : 0);
    takeUndefined(route);
    return true;
}

void CoreStateRuvel::endSoftwareStep()
{
    enum { Inactive, Active, ActivePending };
    debugBackend->stepDone();
    cpsrWord &= ~softwareStep;
    traces->fire(CoreTrace::SoftwareStep, softwareStepActive ? ActivePending : Inactive);
}

// --- Exception return

void CoreStateRuvel::exceptionReturn()
{
    if (aarch64)
        exceptionReturnToAddress(elr[currentLevelByte]);
    else
        exceptionReturn32(getCurrentMode() == HypMode ? banked.elrHyp : r[14]);
}

void CoreStateRuvel::exceptionReturnTo(std::uint64_t address, std::uint64_t status)
{
    constexpr std::uint32_t aarch32Mode = 1u << 4, tBit = 1u << 5;

    if (currentLevelByte == 0) {
        raiseUndefinedInstruction(4);
        return;
    }
    const ExceptionTrace trace(*this);
    if (features.debug.delayedMonitorControl && debugBackend && debugBackend->areStepsPostponed())
        warn(*this, UnpredictableWarning::ReturnBeforeStep);
    applyLateWrites();
    if (memory)
        memory->clearExclusive();
    sendEvent(EventSource::ExceptionReturn);
    events.add(CountedEvent::ExceptionReturn);
    if (branchRecords)
        branchRecords->exceptionBegins();

    traces->fire(CoreTrace::ExceptionReturnPrebranch);
    const std::uint64_t from = std::exchange(pc, address);
    const std::uint32_t fromSet = getInstructionSetState();
    const std::uint32_t value = static_cast<std::uint32_t>(status);
    // Where steps are possible already, the return itself was one.
    const bool beginsStep = !softwareStepActive && value & softwareStep;
    const bool legal = restorePstateFromSpsr(value, ~0u);
    if (value & aarch32Mode) {
        if (!aarch64 || (!legal && features.truncatePcOnIllegalReturn))
            pc &= 0xFFFFFFFF;
        if (!aarch64 || (!legal && features.alignPcOnIllegalReturn))
            pc &= value & tBit ? ~1ull : ~3ull;
    }
    if (aarch64 && memory)
        pc = memory->stripTag(pc);
    const auto report = [&](CoreTrace source) { traces->fire(source, from, fromSet, pc, getInstructionSetState(), false, instructionCount, coreNumber, false); };
    report(CoreTrace::ExceptionReturn);
    report(CoreTrace::BraIndir);
    if (debugger)
        debugger->exceptionReturned(getCurrentMode());
    contextSynchronization();
    if (beginsStep && debugBackend && debugBackend->isSoftwareStepEnabled())
        cpsrWord |= softwareStep;
    if (debugBackend && debugBackend->catchesExceptions)
        debugBackend->levelEntered(true);
    if (branchRecords)
        branchRecords->exceptionReturned(from, pc);
}

void CoreStateRuvel::recordBranch(std::uint64_t target, std::uint32_t kind)
{
    branchRecords->branchTaken(pc, aarch64 ? memory->stripTag(target) : target, kind);
}
