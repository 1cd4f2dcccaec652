/*
 * Runs the part of a core's life that doesn't depend on its profile: reset, changes between
 * running and waiting, events and wake-ups, barriers, semihosting calls and the choice of
 * translations. Signals and instructions end up in a few shared words, above all the run state,
 * the event register and the run flags, which tell the run loop what to do before it goes on.
 * Causes can pass through a delay unit before they take effect and wake the scheduler.
 * registerTraceSources() must come first, because many functions here fire traces without checking
 * that the sources exist.
 */
#include "Core/State/CoreState.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/Debug/V8DebugBackend.h"
#include "Core/State/CoreTraceSources.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Translator/CoreStateContext.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/State/CoreWarnings.h"
#include "Core/State/DelayedCauses.h"
#include "Core/Component/SemiHost.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/Timer/TimerComponent.h"
#include "Disassembler/InstructionPrinter.h"
#include "FloatingPoint/FloatingPointContext.h"

#include <utility>

CoreState::CoreState(std::string instanceName, const CoreFeatures &features)
    : features(features)
    , lateRegisters(!features.hasDelayedSystemRegisters)
    , instanceName(std::move(instanceName))
{
    ports.event.setValue.addBehaviour<&CoreState::onEventLine>(this);
}

CoreState::~CoreState() = default;

void CoreState::registerTraceSources()
{
    coreNumber = static_cast<std::uint8_t>(features.clusterIndex);
    // The callback only sets a run flag, so it can be called while translated code runs, when
    // flushing itself isn't allowed.
    traces = std::make_unique<CoreTraceSources>(features, [this] { requestCodeCacheFlush(); });
    fpexcMask = features.fpexcMask;
    fpscrStatusMask = features.fpscrMask & statusBits;
    fpscrControlMask = (features.fpscrMask & controlBits) | (features.hasFp16 ? 1u << 19 : 0);
    fpcrExtensionMask = features.hasV87FpEnhancements ? 7 : 0;
    fpTrapsShownAll = features.fpTrapsShownAll;
    if (features.hasFloatingPoint()) {
        fpContext = std::make_unique<FloatingPointContext>(*this, features.hasFp16, features.hasExtendedRecipEstimate);
        (*traces)[CoreTrace::FpState]->addActiveFlag(&fpContext->tellsEachFlag[0]);
        (*traces)[CoreTrace::DovoSysRegs]->addActiveFlag(&fpContext->tellsEachFlag[1]);
    }
    runFlags |= RunFlag::ContextChanged;
}

void CoreState::publishTraceSources(kq::ComponentTrace &registry)
{
    traces->publish(registry);
    if (semihosting)
        semihosting->registerTraceSources(registry);
}

// --- Reset

void CoreState::restart(bool powerOn)
{
    ports.inReset.drive(true); // not set yet if the simulation is reset, or if the core has no power
    // The order matters: the registers are reset on top of a memory system that is already reset,
    // and the units come last, when the core is at its starting point.
    memory->reset(powerOn);
    reset(startsWithFloatingPoint, powerOn);
    for (const auto &unit : units)
        unit->reset(powerOn);
    ports.inReset.drive(false);
}

void CoreState::reset(bool enableFp, bool clearCount)
{
    if (features.hasFloatingPoint())
        resetFpState(enableFp);
    // restart() passes powerOn here, so a warm reset goes on counting where the core was.
    if (clearCount)
        instructionCount = 0;
    if (debugger)
        debugger->forgetPassing();
    isWithinBlock = false;
    // Comes last, so that a profile's override, which starts the core at its reset vector, finds
    // the state above already cleared.
    takeReset();
}

void CoreState::resetFpState(bool enableFp)
{
    constexpr std::uint32_t enabled = 1u << 30;

    writeFpexc(features.fpexcReset);
    fpscrStatus = fpscrControl = fpcrExtension = 0;
    hostStatus = hostModes;
    fpTrapped = fpPendingTraps = 0;
    fpExceptionPending = 0;
    resetCumulativeFlags();
    driveFpExceptionFlags();
    updateFpContext();
    // Bit 30 is FPEXC.EN. It is set on top of the reset value only after the status, the modes and
    // the context are in order, as if software had just enabled the unit.
    if (enableFp)
        writeFpexcMasked(fpexc | enabled);
}

void CoreState::takeReset()
{
    forgetEnd();
    clearEventRegister();
}

void CoreState::forgetEnd()
{
    // The scheduler is asked first, even without semihosting, since forgetBreak() has an effect of
    // its own. Only if it returns true, or if there is no scheduler, does semihosting forget the
    // end.
    if ((!scheduler || scheduler->forgetBreak()) && semihosting)
        semihosting->forgetEnd();
}

// --- Run state

void CoreState::setRunState(CoreRunState state)
{
    if (state == runState)
        return;
    const CoreRunState old = std::exchange(runState, state);
    isWithinBlock = false;
    traces->fire(CoreTrace::RunState, instructionCount, state, old);
    const auto isOff = [](CoreRunState each) { return each == CoreRunState::Dormant || each == CoreRunState::Shutdown; };
    // Only told when the power goes or comes back: from Dormant to Shutdown nothing is reported.
    // The argument is true if the core was off, and so is now on.
    if (debugBackend && isOff(state) != isOff(old))
        debugBackend->powerChanged(isOff(old));

    // The standby outputs stay as they are while the core is halted, and when it goes on.
    if (old == CoreRunState::Halted || state == CoreRunState::Halted || state == CoreRunState::Unknown)
        return;

    // The old state is left completely before the new one is entered. From StandbyWfe to
    // StandbyWfi, the first output falls and WfeEnd is traced before the second output rises.
    switch (old) {
    case CoreRunState::StandbyWfe:
        traces->fire(CoreTrace::WfeEnd, instructionCount);
        ports.standbyWfe.drive(false);
        break;
    case CoreRunState::StandbyWfi:
        traces->fire(CoreTrace::WfiEnd, instructionCount);
        ports.standbyWfi.drive(false);
        break;
    case CoreRunState::InReset:
        ports.inReset.drive(false);
        break;
    // Nothing else here wakes the scheduler: for the two standby states, takeEvent() and
    // takeWakeup() do it.
    case CoreRunState::Dormant:
    case CoreRunState::Shutdown:
    case CoreRunState::BarrierWait:
        wakeScheduler();
        break;
    default:
        break;
    }

    switch (state) {
    case CoreRunState::StandbyWfe:
        traces->fire(CoreTrace::WfeStart, instructionCount);
        ports.standbyWfe.drive(true);
        break;
    case CoreRunState::StandbyWfi:
        traces->fire(CoreTrace::WfiStart, instructionCount);
        ports.standbyWfi.drive(true);
        break;
    case CoreRunState::InReset:
        ports.inReset.drive(true);
        break;
    default:
        break;
    }
}

void CoreState::wakeScheduler()
{
    if (scheduler)
        scheduler->wakeUp();
}

void CoreState::countInstructionAndTick()
{
    if (maxLatency != 1)
        ++instructionCount;
    isWithinBlock = false;
    scheduler->consumeInstructions(1);
}

void CoreState::firePeriodicTrace()
{
    // Checked first to save the virtual call for the PC when no tool listens.
    if (traces->isActive(CoreTrace::Periodic))
        traces->fire(CoreTrace::Periodic, instructionCount, getCurrentPC(), coreNumber);
}

void CoreState::fireSyncTrace(std::int64_t localTime, std::int64_t localQuantum, std::uint32_t reason)
{
    traces->fire(CoreTrace::Sync, instructionCount, localTime, localQuantum, coreNumber, reason);
}

// --- Wake-up

namespace {

// The numbers of event sources in the trace of the event register.
constexpr std::uint32_t eventReasons[] = {0, 3, 4, 5, 6, 7, 8, 9, 16, 17, 18, 33, 2, 32, 128, 256, 512};
// Reasons that come from the core's own instructions and event line, and are traced without an
// EventSource.
constexpr std::uint32_t clearedByWfe = 0, setBySev = 1, setBySevl = 64;

}

void CoreState::traceEvent(std::uint32_t reason)
{
    traces->fire(CoreTrace::WfeEventRegister, instructionCount, reason);
}

void CoreState::takeEvent()
{
    // Set even if the core isn't waiting, so that an event that arrives before a WFE isn't lost. A
    // core in StandbyWfi isn't woken by it.
    eventRegister = true;
    if (runState == CoreRunState::StandbyWfe)
        wakeScheduler();
}

void CoreState::takeWakeup()
{
    wfiWakePending = true;
    if (runState == CoreRunState::StandbyWfi)
        wakeScheduler();
}

void CoreState::sendEvent(EventSource source)
{
    // A core with a delay must have a DelayedCauses unit, because the result of find() is used
    // unchecked. The trace below is fired at once, even if the event itself is delayed.
    if (features.eventDelay)
        find<DelayedCauses>()->delay(DelayedCauses::Event, features.eventDelay);
    else
        takeEvent();
    // Unspecified means that the caller has traced the reason itself, as onEventLine() does. Other
    // sources are indices into the 17 entries of eventReasons.
    if (source != EventSource::Unspecified)
        traceEvent(eventReasons[static_cast<std::uint32_t>(source)]);
}

void CoreState::clearEventRegister()
{
    if (eventLineSet)
        return; // the event line is still set, so the register stays set, too
    // If the register was clear already, there is neither a trace nor a call to the timer.
    if (!std::exchange(eventRegister, false))
        return;
    traceEvent(clearedByWfe);
    if (CoreStateRuvel *const ruvel = asCoreStateRuvel(); ruvel && ruvel->timer)
        ruvel->timer->awaitEvents();
}

void CoreState::signalWfiWakeup(std::uint32_t reason)
{
    traces->fire(CoreTrace::WfiWakeup, instructionCount, reason);
    if (features.wakeupDelay)
        find<DelayedCauses>()->delay(DelayedCauses::Wakeup, features.wakeupDelay);
    else
        takeWakeup();
}

void CoreState::raiseImpreciseAbort()
{
    if (features.abortDelay)
        find<DelayedCauses>()->delay(DelayedCauses::Abort, features.abortDelay);
    else
        signalAsyncAbort();
}

void CoreState::setLocalEvent()
{
    // Needs no wake-up and no delay: the core that executes SEVL is running, and the event is for
    // itself alone.
    eventRegister = true;
    traceEvent(setBySevl);
}

void CoreState::pulseEventLine()
{
    if (eventLineSet)
        return;
    ports.event.drive(true);
    // The line must fall again, because a line that stays set keeps clearEventRegister() from
    // clearing the register.
    ports.event.drive(false);
}

void CoreState::useUpTurn()
{
    if (scheduler)
        scheduler->useUpTurn();
}

void CoreState::endTurn()
{
    if (scheduler)
        scheduler->endTurn();
}

void CoreState::onEventLine(kq::Signal::State state)
{
    // Noted before the event is sent. When the line falls, only this note changes: the event
    // register stays set until something clears it.
    eventLineSet = state == kq::Signal::Set;
    if (!eventLineSet)
        return;
    traceEvent(setBySev);
    sendEvent(EventSource::Unspecified);
}

// --- Deferred work

void CoreState::applyLateWrites()
{
    // Register writes take effect before memory synchronises, so that it works with the new
    // values.
    lateRegisters.synchronize();
    if (memory)
        memory->synchronizeContext();
    traces->fire(CoreTrace::ContextSync, false, true, pc);
}

void CoreState::postponeAsyncCallback(AsyncCallback *callback)
{
    // The list doesn't own the callback, and doesn't look for duplicates: one that is postponed
    // twice runs twice.
    asyncCallbacks.push_back(callback);
    runFlags |= RunFlag::PendingWork;
}

void CoreState::runAsyncCallbacks()
{
    // Work that a callback postpones is done at the next call.
    for (AsyncCallback *callback : std::exchange(asyncCallbacks, {}))
        callback->run();
}

void CoreState::cancelAsyncCallback(AsyncCallback *callback)
{
    // Removes each entry of this callback. PendingWork stays set, which does no harm:
    // runAsyncCallbacks() accepts an empty list.
    std::erase(asyncCallbacks, callback);
}

// --- Translated code

void CoreState::attachMemory(CoreMemory &attached)
{
    memory = &attached;
    mmu = attached.getVmsa();
    // Must follow the assignment of memory, without which no translations are selected. Settings
    // made earlier take effect here.
    hostArithmeticChanged();
}

void CoreState::hostArithmeticChanged()
{
    // Host arithmetic is only selected in AArch64 state; in AArch32, the first argument is false
    // whatever usesHostArithmetic says.
    if (InstructionSide *code = memory ? memory->getInstructionSide() : nullptr)
        code->selectTranslations(isAArch64State() && usesHostArithmetic, stopsAnywhere());
}

void CoreState::setStopsAnywhere(bool on)
{
    if (std::exchange(isStoppingAnywhere, on) != on)
        hostArithmeticChanged();
}

void CoreState::setMaxLatency(std::uint32_t instructions)
{
    // 16 stays 16, while 0 and 2000 both become 1024.
    const std::uint32_t limit = instructions >= 1 && instructions <= 1024 ? instructions : 1024;
    // Existing blocks were made for the old limit and may be longer than the new one allows. The
    // flush is skipped if the limit stays the same, as when 0 follows 1024.
    if (std::exchange(maxLatency, limit) != limit)
        requestCodeCacheFlush();
}

std::uint64_t CoreState::getInstructionCost() const
{
    return scheduler ? static_cast<std::uint64_t>(scheduler->getClock().costOf(1)) : 1;
}

// --- Synchronisation

void CoreState::dataSynchronizationBarrier(std::uint32_t, std::uint32_t)
{
    // Domain and type are ignored, so each DSB has the full effect. Unlike a DMB, it completes
    // maintenance operations too.
    memory->completeMaintenance();
}

void CoreState::dataMemoryBarrier(std::uint32_t, std::uint32_t)
{
    if (memory)
        memory->completeStores();
}

bool CoreState::waitsAtMemoryBarriers() const
{
    // Without a scheduler or memory, the answer is the cautious one: barriers count as having work
    // to do.
    return !scheduler || !memory || memory->delaysStores();
}

bool CoreState::waitsAtSynchronizationBarriers() const
{
    return waitsAtMemoryBarriers();
}

void CoreState::instructionSynchronizationBarrier()
{
    // Late writes come first, so that the instruction side then synchronises with their results.
    // An ISB therefore fires ContextSync at least twice, with opposite flags.
    applyLateWrites();
    // After an ISB, translated code looks up what follows, because late writes may have selected other translations. Within an IT block,
    // only the run loop can.
    if (itWord)
        runFlags |= RunFlag::LeaveTranslatedCode;
    contextSynchronization();
}

void CoreState::contextSynchronization()
{
    if (InstructionSide *code = memory ? memory->getInstructionSide() : nullptr)
        code->synchronize();
    traces->fire(CoreTrace::ContextSync, true, false, pc);
}

void CoreState::semihostingCall(std::uint32_t size)
{
    pc += size;
    // Kept for a repetition: the PC and the IT state move on before the call, so that its handler
    // sees the core after the instruction.
    const std::uint32_t conditions = itWord;
    advanceItState();
    const std::uint64_t next = pc;
    const auto call = [&] {
        // Preset before the trace and read again after it, so that a listener can answer the call
        // by changing it.
        if (semihosting)
            semihosting->lastAction = SemiHost::Done;
        traces->fire(CoreTrace::SemihostingPrecall, isAArch64State() ? 8 : 4, nonSecure != 0, exceptionLevel == 2);
        // Without semihosting, the action is DoneByClient, which also keeps the next expression
        // from using the null pointer.
        const std::uint32_t action = semihosting ? semihosting->lastAction : std::uint32_t{SemiHost::DoneByClient};
        const bool isRepeated = action == SemiHost::ToBeRepeated
                                || (action != SemiHost::DoneByClient && semihosting->handleSemihostingCall() == SemiHost::ExecuteAgain);
        // With size 4 at 0x8000, next is 0x8004. If the call is to be repeated and the PC is still
        // 0x8004, it goes back to 0x8000, with the old IT state.
        if (isRepeated && pc == next) { // otherwise whoever has handled the call has changed the PC
            pc -= size;
            itWord = conditions;
        }
        traces->fire(CoreTrace::SemihostingCall, pc);
    };
    if (debugger)
        debugger->tellAt(DebuggerImpl::Moment::AfterJump, call);
    else
        call();
}

std::uint32_t CoreState::isBreakpointHit(std::uint32_t id)
{
    return static_cast<std::uint32_t>(debugger->checkBreakpoint(id));
}

void CoreState::breakpointHook(std::uint32_t answer)
{
    if (static_cast<BreakpointAnswer>(answer) == BreakpointAnswer::Stop)
        return; // the run flag Stop is set already
    // Recorded before the exception is raised, while the PC is still the address of the
    // instruction with the breakpoint.
    memory->recordDebugEvent(pc);
    raisePrefetchAbort();
    countInstructionAndTick(); // the exception counts as an instruction: its handler may begin with a breakpoint, too
}
