#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/Timer/TimerComponent.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/CoreMemory.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

// What a core does besides executing instructions: it is reset, takes interrupts and other events, and waits in standby.

using enum CoreSignal;

// --- Reset inputs

static bool isOff(CoreRunState state) { return state == CoreRunState::Dormant || state == CoreRunState::Shutdown; }

bool CoreStateRuvel::anyResetAsserted() const
{
    return inputs[Reset] || isHeldInPowerOnReset() || inputs[DebugReset] || (inputs[ResetHold] && isOff(getRunState()));
}

void CoreStateRuvel::enterReset()
{
    if (anyResetAsserted()) {
        resetPending = inReset = true;
        forgetEnd();
        isPowerOnReset |= isHeldInPowerOnReset();
        signalWfiWakeup(0);
        sendEvent(EventSource::Unspecified);
        runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::SignalsChanged;
    } else if (!inputs[ResetHold])
        resetPending = false;
    if (!inReset || !debugBackend)
        return;
    debugBackend->resetChanged(isPowerOnReset);
    if (resetPending && inputs[ResetHold] && isPowerOnReset && !isHeldInPowerOnReset())
        debugBackend->heldAfterPowerOn();
}

// --- Running

void CoreStateRuvel::idle()
{
    scheduler->sleepUntilWoken();
}

void CoreStateRuvel::leaveReset()
{
    if (!inReset || resetPending)
        return;
    inReset = false;
    restart(std::exchange(isPowerOnReset, false));
    setRunState(CoreRunState::Running);
}

// Handles what keeps the core from executing instructions: resets, its debugger, and waits. True if nothing does: the caller then has it
// execute them.
bool CoreStateRuvel::runUntilStop()
{
    if (inReset) {
        if (!isOff(getRunState())) // a core without power stays off during a reset
            setRunState(CoreRunState::InReset);
        if (resetPending)
            idle();
        if (resetPending)
            return false;
        leaveReset();
        return false;
    }
    if (debugBackend && debugBackend->serveDebugger())
        return false;
    if (getRunState() != CoreRunState::Running)
        runAsyncCallbacks(); // one of them can be a warm reset that software has requested and awaits in standby

    switch (getRunState()) {
    case CoreRunState::StandbyWfi:
        if (!wfiWakePending && !debuggerStep) {
            idle();
            return false;
        }
        wfiWakePending = false;
        setRunState(CoreRunState::Running);
        return true;
    case CoreRunState::StandbyWfe:
        // Another core's store that ends the exclusive reservation also wakes the core. Where watchReservation() can't notice it, the core
        // only waits until its next turn. The same holds in a transaction.
        if (!eventRegister && !debuggerStep && !transactionDepth && memory->watchReservation()) {
            idle();
            return false;
        }
        setRunState(CoreRunState::Running);
        if (eventRegister || debuggerStep) {
            clearEventRegister();
        } else {
            endTurn();
            checkTurn();
        }
        return true;
    case CoreRunState::BarrierWait:
        if (!isBarrierComplete()) {
            idle();
            return false;
        }
        setRunState(CoreRunState::Running);
        return true;
    case CoreRunState::Dormant:
    case CoreRunState::Shutdown:
        if (!debuggerStep) {
            idle();
            return false;
        }
        return true;
    default:
        return true;
    }
}

bool CoreStateRuvel::takePendingEvent()
{
    runFlags &= ~(RunFlag::PendingWork | RunFlag::SignalsChanged);
    runAsyncCallbacks();
    const bool isTaken = takeFirstEvent();
    // Interrupts can still be ready after an exception: not every exception masks them, and in a transaction they may only have made it
    // fail.
    if (ready.any())
        signalsChanged();
    return isTaken;
}

// Takes the first event that is pending: a request to halt or a vector catch, then physical before virtual interrupts, and of each sort FIQ
// before IRQ before errors.
bool CoreStateRuvel::takeFirstEvent()
{
    if (debugBackend && debugBackend->takeHaltRequest())
        return true;
    if (std::exchange(vectorCatchPending, false)) {
        debugBackend->setMethodOfEntry(DebugEvent::VectorCatch);
        memory->recordDebugEvent(pc);
        raisePrefetchAbort();
        return true;
    }

    const ExceptionRoute ofVirtual{std::max<std::uint32_t>(exceptionLevel, 1)};
    if (ready.fiq)
        takeInterrupt(routeAsynchronous(scrFlags.fiq, fmo), true);
    else if (ready.irq)
        takeInterrupt(routeAsynchronous(scrFlags.irq, imo), false);
    else if (ready.abort)
        takeSystemError(routeAsynchronous(scrFlags.ea, amo), false);
    else if (ready.virtualFiq)
        takeInterrupt(ofVirtual, true);
    else if (ready.virtualIrq)
        takeInterrupt(ofVirtual, false);
    else if (ready.virtualAbort)
        takeSystemError(ofVirtual, true);
    else
        return false;
    if (forced)
        endForcedInterrupt(); // now others can be taken, too
    return true;
}

// --- Waiting: all four functions return 0 if the core has to wait, 1 if the instruction is complete, and 2 if it is trapped.

std::uint32_t CoreStateRuvel::levelOfWaitTrap(bool isWfe) const
{
    if (exceptionLevel == 0 && !hasBit(currentSctlr, isWfe ? Sctlr::nTWE : Sctlr::nTWI))
        return 1;
    if (isBelowEnabledEL2() && hasBit(hcr.applied, isWfe ? Hcr::TWE : Hcr::TWI))
        return 2;
    const bool atEL3 = exceptionLevel == 3 && (el3IsAArch64 || getCurrentMode() == MonitorMode);
    return hasBit(scr, isWfe ? Scr::TWE : Scr::TWI) && !atEL3 ? 3 : 0;
}

CoreStateRuvel::VirtualInterrupts CoreStateRuvel::pendingVirtualInterrupts() const
{
    if (hasOnlyMonitorMode() && nonSecure)
        return {.fiq = fmo && (inputs[VirtualFiq] || hasBit(monitorsInterrupts, Pstate::F)),
                .irq = imo && (inputs[VirtualIrq] || hasBit(monitorsInterrupts, Pstate::I)),
                .abort = amo && (inputs[VirtualSystemError] || hasBit(monitorsInterrupts, Pstate::A))};
    if (!isBelowEnabledEL2() || isTgeSet())
        return {};
    return {.fiq = fmo && (inputs[VirtualFiq] || inputs[NmiVirtualFiq] || hasBit(hcr.applied, Hcr::VF)),
            .irq = imo && (inputs[VirtualIrq] || inputs[NmiVirtualIrq] || hasBit(hcr.applied, Hcr::VI)),
            .abort = amo && (inputs[VirtualSystemError] || hasBit(hcr.applied, Hcr::VSE))};
}

// An interrupt that software has asked for without a barrier is sent before the core sleeps: another core may await it. Late writes of other
// registers go on waiting, as they could end the reservation of a lock whose release is to wake the core.
static void sendInterrupts(CoreStateRuvel &core)
{
    if (core.interruptInterface)
        core.interruptInterface->contextChanged();
}

std::uint32_t CoreStateRuvel::executeWFI()
{
    const VirtualInterrupts forGuest = pendingVirtualInterrupts();
    const bool pending = inputs[Fiq] || inputs[Irq] || inputs[NmiFiq] || inputs[NmiIrq] || inputs.anyError() || resetPending || forGuest.fiq || forGuest.irq || forGuest.abort;
    const bool complete = pending || treatsWfiAsNop;
    if (complete || levelOfWaitTrap(false)) {
        traces->fire(CoreTrace::WfiIgnored, instructionCount, !complete, treatsWfiAsNop, 0);
        return complete ? 1 : 2;
    }
    wfiWakePending = false;
    sendInterrupts(*this);
    advanceItState();
    setRunState(CoreRunState::StandbyWfi);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    return 0;
}

// How long a WFE waits for an event before it is trapped: not at all, unless the control register that traps it also sets a delay.
std::int64_t CoreStateRuvel::delayOfWaitTrap() const
{
    if (!features.hasDelayedWfeTrap)
        return 0;
    const auto delayOf = [](std::uint64_t control, unsigned enable) -> std::int64_t {
        return hasBit(control, enable) ? std::int64_t{256} << (control >> (enable + 1) & 15) : 0;
    };
    const bool ofEL1 = exceptionLevel == 0 && !hasBit(currentSctlr, Sctlr::nTWE), ofEL2 = isBelowEnabledEL2() && hasBit(hcr.applied, Hcr::TWE);
    const std::int64_t cycles = ofEL1 ? delayOf(currentSctlr, Sctlr::TWEDEn) : ofEL2 ? delayOf(hcr.applied, Hcr::TWEDEn) : delayOf(scr, Scr::TWEDEn);
    return cycles * static_cast<std::int64_t>(getInstructionCost());
}

void CoreStateRuvel::passTrapDelay()
{
    const std::int64_t passing = std::min(delayedTrap.left, std::max<std::int64_t>(turn.remaining, 1));
    delayedTrap.left -= passing;
    turn.remaining -= passing;
}

std::uint32_t CoreStateRuvel::executeWFE()
{
    const bool event = eventRegister;
    const bool usual = event || treatsWfeAsNop || ready.virtualFiq || ready.virtualIrq || ready.virtualAbort;
    const bool complete = wfeChoice == WfeChoice::Usual ? usual : wfeChoice == WfeChoice::NeverWaits;
    if (complete || levelOfWaitTrap(true)) {
        if (!complete && delayedTrap.instruction != instructionCount)
            delayedTrap = {instructionCount, delayOfWaitTrap()};
        if (!complete && isTrapDelayed(instructionCount) && debugger && debugger->isolatesAccess(1))
            return 2; // other cores run first, then the instruction is executed again
        traces->fire(CoreTrace::WfeIgnored, instructionCount, !complete, event);
        if (complete)
            clearEventRegister();
        return complete ? 1 : 2;
    }
    if (event)
        clearEventRegister();
    sendInterrupts(*this);
    advanceItState();
    setRunState(CoreRunState::StandbyWfe);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    return 0;
}

// The count at which a wait with a timeout really ends. Parameters can make timeouts come so many percent too late, or too early if negative.
static std::uint64_t withError(std::uint64_t count, std::int32_t percent)
{
    const auto part = static_cast<std::uint64_t>(static_cast<unsigned __int128>(count) * static_cast<unsigned>(std::abs(percent)) / 100);
    return percent < 0 ? count - part : count + std::min(part, ~count);
}

// If the time has passed already, the wait ends before traps are checked.
std::uint32_t CoreStateRuvel::executeWFIT(std::uint64_t wanted)
{
    const std::uint64_t count = withError(wanted, features.interruptTimeoutError);
    if (timer && timer->getCNTVCT() >= count) {
        traces->fire(CoreTrace::WfiIgnored, instructionCount, false, treatsWfiAsNop, 0);
        return 1;
    }
    const std::uint32_t outcome = executeWFI();
    if (outcome == 0 && timer)
        timer->limitWait(count, false);
    return outcome;
}

// The same for a wait for events
std::uint32_t CoreStateRuvel::executeWFET(std::uint64_t wanted)
{
    const std::uint64_t count = withError(wanted, features.eventTimeoutError);
    if (timer && timer->getCNTVCT() >= count) {
        traces->fire(CoreTrace::WfeIgnored, instructionCount, false, eventRegister);
        clearEventRegister();
        return 1;
    }
    const std::uint32_t outcome = executeWFE();
    if (outcome == 0 && timer)
        timer->limitWait(count, true);
    return outcome;
}
