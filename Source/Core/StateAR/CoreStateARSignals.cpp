/*
 * Turns changes of the input signals into interrupts, resets and wakeups, and decides whether the
 * core may execute, has to wait or takes an event first. drive and forceSignal both end in
 * setSignal, which stores the level in inputs, has the interrupts evaluated and wakes the
 * scheduler. takePendingEvent then acts on what is in ready, and runUntilStop moves the core out
 * of reset and out of its waiting states. executeWFI and executeWFE put it into two of those,
 * after checking that nothing ends the wait at once and that no level traps it.
 */
#include "Core/StateAR/CoreStateAR.h"

#include "Core/Debug/DebugBackend.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Framework/SerializationInterface.h"
#include "Memory/MemoryInterface.h"

#include "Core/Component/CoreScheduler.h"

#include <algorithm>
#include <utility>

static constexpr std::uint32_t bitOf(CoreSignal signal) { return 1u << static_cast<std::uint32_t>(signal); }
static void setBits(std::uint32_t &word, std::uint32_t bits, bool isOn) { word = isOn ? word | bits : word & ~bits; }

// The driven level is noted even while the signal is forced or ignored, so that forceSignal can
// return to it later.
void CoreStateAR::drive(CoreSignal signal, bool asserted)
{
    setBits(bench.driven, bitOf(signal), asserted);
    if (!((bench.forced[0] | bench.forced[1] | bench.ignored) & bitOf(signal)))
        setSignal(signal, asserted);
}

void CoreStateAR::forceSignal(CoreSignal signal, bool level, bool isForced)
{
    const std::uint32_t bit = bitOf(signal);
    // Releasing a level that isn't forced must do nothing, or releasing low would undo a signal
    // that is forced high.
    if (!isForced && !(bench.forced[level] & bit))
        return;
    setBits(bench.forced[level], bit, isForced);
    // A signal is forced to one level at a time, so the opposite one is dropped. After a release
    // neither is left, and the driven level counts again.
    setBits(bench.forced[!level], bit, false);
    setSignal(signal, isForced ? level : (bench.driven & bit) != 0);
}

void CoreStateAR::ignoreSignal(CoreSignal signal, bool isIgnored)
{
    // The input itself keeps its level, both now and when the signal is no longer ignored, until
    // it is driven or forced again.
    setBits(bench.ignored, bitOf(signal), isIgnored);
}

void CoreStateAR::serializeChoices(cp::SerializationInterface &serializer)
{
    serializer.field("driven_signals", &bench.driven);
    serializer.field("signals_forced_low", &bench.forced[0]);
    serializer.field("signals_forced_high", &bench.forced[1]);
    serializer.field("ignored_signals", &bench.ignored);
    cp::fieldAs<std::uint8_t>(serializer, "wfe_choice", wfeChoice);
}

void CoreStateAR::setSignal(CoreSignal signal, bool asserted)
{
    traces->fire(CoreTrace::Signal, signal, asserted);
    switch (signal) {
    case CoreSignal::Fiq:
        inputs.fiq = asserted;
        break;
    case CoreSignal::Irq:
        inputs.irq = asserted;
        break;
    case CoreSignal::VirtualFiq:
        inputs.virtualFiq = asserted;
        break;
    case CoreSignal::VirtualIrq:
        inputs.virtualIrq = asserted;
        break;
    case CoreSignal::NmiFiq:
        // Without the NMI feature the input stays low whatever is driven, so later code needn't
        // ask for the feature.
        inputs.nonMaskable.fiq = asserted && features.hasNmi;
        break;
    case CoreSignal::NmiIrq:
        inputs.nonMaskable.irq = asserted && features.hasNmi;
        break;
    case CoreSignal::NmiVirtualFiq:
        inputs.nonMaskable.virtualFiq = asserted && features.hasNmi;
        break;
    case CoreSignal::NmiVirtualIrq:
        inputs.nonMaskable.virtualIrq = asserted && features.hasNmi;
        break;
    case CoreSignal::Abort:
        inputs.abort = asserted;
        break;
    case CoreSignal::SystemError:
        inputs.systemError = asserted;
        break;
    case CoreSignal::VirtualSystemError:
        inputs.virtualAbort = asserted;
        break;
    case CoreSignal::InterruptMask:
        inputs.interruptMask = asserted;
        break;
    case CoreSignal::Reset:
        inputs.reset = asserted;
        enterReset();
        break;
    case CoreSignal::PowerOnReset:
        inputs.powerOnReset = asserted;
        enterReset();
        break;
    case CoreSignal::SystemPowerOnReset:
        inputs.systemPowerOnReset = asserted;
        enterReset();
        break;
    case CoreSignal::DebugReset:
        inputs.debugReset = asserted;
        enterReset();
        break;
    case CoreSignal::ResetHold:
        inputs.resetHold = asserted;
        enterReset();
        break;
    default:
        return;
    }
    evaluateInterrupts();
    wakeScheduler();
}

// --- Reset inputs

static bool isOff(CoreRunState state) { return state == CoreRunState::Dormant || state == CoreRunState::Shutdown; }

bool CoreStateAR::anyResetAsserted() const
{
    // resetHold alone doesn't reset a running core; it counts only while the core is dormant or
    // shut down.
    return inputs.reset || isHeldInPowerOnReset() || inputs.debugReset || (inputs.resetHold && isOff(getRunState()));
}

void CoreStateAR::enterReset()
{
    // Runs on both edges of a reset input. resetPending follows the inputs, while inReset stays
    // set until leaveReset. An asserted resetHold keeps resetPending set after the other inputs
    // are released.
    if (anyResetAsserted()) {
        resetPending = inReset = true;
        forgetEnd();
        // Accumulates, so that a power-on reset isn't forgotten if another reset input is released
        // after it.
        isPowerOnReset |= isHeldInPowerOnReset();
        signalWfiWakeup(0);
        sendEvent(EventSource::Unspecified);
        runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::SignalsChanged;
    } else if (!inputs.resetHold)
        resetPending = false;
    if (!inReset || !debugBackend)
        return;
    debugBackend->resetChanged(isPowerOnReset);
    if (resetPending && inputs.resetHold && isPowerOnReset && !isHeldInPowerOnReset())
        debugBackend->heldAfterPowerOn();
}

// --- Running

void CoreStateAR::idle()
{
    scheduler->sleepUntilWoken();
}

void CoreStateAR::endSlice()
{
    if (scheduler)
        scheduler->endSlice();
}

void CoreStateAR::leaveReset()
{
    if (!inReset || resetPending)
        return;
    inReset = false;
    // The exchange uses up the power-on flag, so a later reset counts as a warm one unless it sets
    // the flag again.
    restart(std::exchange(isPowerOnReset, false));
    setRunState(CoreRunState::Running);
}

// Returns true if the core may execute instructions now, and false if the caller has to come back,
// after a sleep or a change of state.
bool CoreStateAR::runUntilStop()
{
    if (inReset) {
        if (!isOff(getRunState())) // A reset alone doesn't bring the power back.
            setRunState(CoreRunState::InReset);
        // Asked twice, because the reset may be released while the core sleeps in idle. It can
        // then leave reset in the same call.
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
        runAsyncCallbacks(); // software may wait for a reset that it has asked for

    switch (getRunState()) {
    case CoreRunState::StandbyWfi:
        // A debugger that steps isn't made to wait, here and in the states below.
        if (!wfiWakePending && !debuggerStep) {
            idle();
            return false;
        }
        wfiWakePending = false;
        setRunState(CoreRunState::Running);
        return true;
    case CoreRunState::StandbyWfe:
        // A store of another core ends a reservation, which is an event. So does the end of the core's turn with its transaction.
        if (!eventRegister && !debuggerStep && !transactionDepth && memory->watchReservation()) {
            idle();
            return false;
        }
        setRunState(CoreRunState::Running);
        // An event that ended the wait is used up. Without one the wait ends early, and the core
        // gives up its slice, so that a loop around WFE doesn't keep the others from running.
        if (eventRegister || debuggerStep) {
            clearEventRegister();
        } else {
            endSlice();
            checkSlice();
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

// In this order: physical before virtual ones, FIQ before IRQ before aborts.
bool CoreStateAR::takePendingEvent()
{
    constexpr std::uint32_t serror = 0x2Fu << 26 | 1u << 25;

    runFlags &= ~(RunFlag::PendingWork | RunFlag::SignalsChanged); // set again if more is ready behind the exception
    runAsyncCallbacks();
    if (debugBackend && debugBackend->takeHaltRequest())
        return true;
    // The catch stops the core before the first instruction of the handler, so it goes before the
    // interrupts. The debug event has to be recorded first, because raisePrefetchAbort builds its
    // syndrome from the fault record.
    if (std::exchange(vectorCatchPending, false)) {
        debugBackend->setMethodOfEntry(DebugEvent::VectorCatch);
        memory->recordDebugEvent(pc);
        raisePrefetchAbort();
        return true;
    }

    // Virtual interrupts stay with the guest: they go to the current level, or to EL1 from EL0.
    const ExceptionRoute ofVirtual{std::max<std::uint32_t>(currentLevelByte, 1)};
    if (ready.fiq)
        takeInterrupt(routeAsynchronous(scrFlags.fiq, fmo), true);
    else if (ready.irq)
        takeInterrupt(routeAsynchronous(scrFlags.irq, imo), false);
    else if (ready.abort) {
        // The class and the IL bit make 0xBE000000, to which the details of the error are added.
        // takeAbort replaces this if Hyp mode takes it.
        pendingSyndrome = serror | takeError();
        takeAbort(routeAsynchronous(scrFlags.ea, amo), AbortKind::SError);
    } else if (ready.virtualFiq)
        takeInterrupt(ofVirtual, true);
    else if (ready.virtualIrq)
        takeInterrupt(ofVirtual, false);
    else if (ready.virtualAbort) {
        pendingSyndrome = serror | takeVirtualError();
        takeAbort(ofVirtual, AbortKind::SError);
    } else
        return false;
    if (forced)
        asCoreStateRuvel()->endForcedInterrupt(); // others follow
    return true;
}

// --- Waiting

bool CoreStateAR::isWaitTrapped(bool isWfe) const
{
    if (currentLevelByte == 0 && !hasBit(currentSctlr, isWfe ? 18 : 16))
        return true;
    if (isBelowEnabledEL2() && hasBit(hcr.applied, isWfe ? 14 : 13))
        return true;
    // With an AArch32 EL3 only Monitor mode is exempt; the other secure modes at level 3 are still
    // trapped by scr.
    const bool atEL3 = currentLevelByte == 3 && (el3IsAArch64 || getCurrentMode() == MonitorMode);
    return hasBit(scr, isWfe ? 13 : 12) && !atEL3;
}

// A virtual interrupt needs its routing bit (fmo, imo or amo) and either an input or a bit set by
// software. Without EL2, monitorsInterrupts supplies those bits in the non-secure state, at
// positions 6 to 8.
CoreStateAR::VirtualInterrupts CoreStateAR::pendingVirtualInterrupts() const
{
    if (hasOnlyMonitorMode() && nonSecure)
        return {.fiq = fmo && (inputs.virtualFiq || hasBit(monitorsInterrupts, 6)),
                .irq = imo && (inputs.virtualIrq || hasBit(monitorsInterrupts, 7)),
                .abort = amo && (inputs.virtualAbort || hasBit(monitorsInterrupts, 8))};
    if (!isBelowEnabledEL2() || isTgeSet())
        return {};
    return {.fiq = fmo && (inputs.virtualFiq || inputs.nonMaskable.virtualFiq || hasBit(hcr.applied, Hcr::VF)),
            .irq = imo && (inputs.virtualIrq || inputs.nonMaskable.virtualIrq || hasBit(hcr.applied, Hcr::VI)),
            .abort = amo && (inputs.virtualAbort || hasBit(hcr.applied, Hcr::VSE))};
}

// Returns 0 if the core now waits, 1 if the instruction is complete and 2 if it has to be trapped.
std::uint32_t CoreStateAR::executeWFI()
{
    synchronizeTime(SyncReason::WaitForInterrupt); // what the others did until now may end the wait
    const VirtualInterrupts forGuest = pendingVirtualInterrupts();
    // These are the inputs as they stand, without a look at the masks of the status, so a masked
    // interrupt ends the wait too. This comes before the question of a trap, as a WFI that
    // wouldn't wait isn't trapped.
    const bool pending = inputs.fiq || inputs.irq || inputs.nonMaskable.fiq || inputs.nonMaskable.irq || inputs.abort || inputs.systemError || resetPending || forGuest.fiq || forGuest.irq || forGuest.abort;
    const bool complete = pending || treatsWfiAsNop;
    if (complete || isWaitTrapped(false)) {
        traces->fire(CoreTrace::WfiIgnored, instructionCount, !complete, treatsWfiAsNop, 0);
        return complete ? 1 : 2;
    }
    // A wakeup from before this instruction must not end the new wait.
    wfiWakePending = false;
    advanceItState();
    setRunState(CoreRunState::StandbyWfi);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    return 0;
}

// Whoever asked for the trap can leave an event some cycles to come before it.
bool CoreStateAR::eventSparesTrap()
{
    const auto delayOf = [](std::uint64_t control, unsigned enable) -> std::int64_t {
        // The four bits above the enable bit are an exponent: 3 gives 256 << 3 = 2048 cycles. A
        // clear enable bit gives 0, so the loop below doesn't run.
        return hasBit(control, enable) ? std::int64_t{256} << (control >> (enable + 1) & 15) : 0;
    };
    const bool ofEL1 = currentLevelByte == 0 && !hasBit(currentSctlr, Sctlr::nTWE), ofEL2 = isBelowEnabledEL2() && hasBit(hcr.applied, 14);
    std::int64_t left = ofEL1 ? delayOf(currentSctlr, 45) : ofEL2 ? delayOf(hcr.applied, 59) : delayOf(scr, 29);
    left *= static_cast<std::int64_t>(getInstructionCost());
    while (left > 0 && !eventRegister && !(runFlags & ~RunFlag::LookOnce)) {
        // Time passes in pieces no longer than the rest of the slice. Of 2048 with 500 remaining,
        // 500 go first, and checkSlice follows before the other 1548. The minimum of 1 guarantees
        // progress when nothing remains.
        const std::int64_t passing = std::min(left, std::max<std::int64_t>(quantum.remaining, 1));
        left -= passing;
        quantum.remaining -= passing;
        if (quantum.remaining <= 0)
            checkSlice();
    }
    return eventRegister;
}

std::uint32_t CoreStateAR::executeWFE()
{
    if (!transactionDepth) // which would fail in the middle of the instruction
        synchronizeTime(SyncReason::WaitForEvent);
    const bool event = eventRegister;
    // eventSparesTrap comes last since it uses up time, which must happen only if the WFE would
    // otherwise be trapped.
    const bool usual = event || treatsWfeAsNop || ready.virtualFiq || ready.virtualIrq || ready.virtualAbort
                       || (features.hasDelayedWfeTrap && isWaitTrapped(true) && eventSparesTrap());
    const bool complete = wfeChoice == WfeChoice::Usual ? usual : wfeChoice == WfeChoice::NeverWaits;
    if (complete || isWaitTrapped(true)) {
        traces->fire(CoreTrace::WfeIgnored, instructionCount, !complete, event);
        // Also clears an event that arrived during the delay of eventSparesTrap and that the
        // variable event doesn't show. A trapped WFE leaves the register alone.
        if (complete)
            clearEventRegister();
        return complete ? 1 : 2;
    }
    // Reached with an event only when wfeChoice is neither Usual nor NeverWaits. The event has to
    // go, or it would end the wait at once.
    if (event)
        clearEventRegister();
    advanceItState();
    setRunState(CoreRunState::StandbyWfe);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    return 0;
}
