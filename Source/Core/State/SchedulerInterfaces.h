#pragma once

#include "Core/State/RunControl.h"

#include <cstdint>

// The words that the scheduler and the core state share. Translated code holds the first one in a host register and
// counts it down there.
struct CoreSchedulerCoreState {
    std::int64_t remaining = 100;    // of the slice: instructions, or host ticks with timing annotation
    std::int64_t budget = 100;       // what the slice was granted
    std::int64_t sliceLength = 100;  // what each new slice is granted
    bool deferAdjustments = false;   // translated code holds "remaining": changes go to deferredTicks
    std::int64_t deferredTicks = 0;
    bool breakRequested = false;     // by the host
    bool breakTaken = false;
};

// The core as its scheduler sees it.
class CoreSchedulerCoreInterface {
public:
    virtual ~CoreSchedulerCoreInterface() = default;

    // A core goes on from a saved state, perhaps the first: all of them must see what the others store from now on.
    virtual void watchReservations() = 0;
    virtual void runUntilStopped() = 0;
    virtual void stepInstructions(std::uint64_t count) = 0;
    virtual void requestBreakAndWake() = 0;
    // Forgets stop requests and the marks of a running slice.
    virtual void clearRunFlags() = 0;
    virtual const char *getInstanceName() = 0;
    virtual std::uint32_t getBusMasterId() = 0;
    // Instructions that a debugger asked to step and that aren't done.
    virtual std::uint64_t getPendingStepCount() = 0;
    virtual void message(const char *text, int severity) = 0;
};

// The core's state as its scheduler sees it.
class CoreSchedulerCoreStateInterface {
public:
    virtual ~CoreSchedulerCoreStateInterface() = default;

    // Other cores are about to run.
    virtual void endTurn() = 0;
    // The core knows what is left of its slice: it may have it pause before.
    virtual void lookAtTime() {}
    // Whether it is to look at the time behind each instruction, which doesn't change where slices end.
    virtual void setRunsAlone(bool) {}
    virtual void firePeriodicTrace() = 0;
    virtual void fireSyncTrace(std::int64_t localTime, std::uint32_t reason) = 0;

    virtual std::uint64_t getInstructionCount() = 0;
    virtual std::uint32_t getRequestedSyncLevel() = 0;
    virtual std::uint32_t getMaxLatency() = 0;
    virtual CoreRunState getRunState() = 0;
    virtual bool isSingleStep() = 0;
    virtual bool isInDebugAccess() = 0;
    virtual bool isRunStateUnknown() = 0;
    virtual bool isHalted() = 0;
    virtual bool isInSlice() = 0;

    virtual void setRunState(CoreRunState state) = 0;
    // After a break was taken: must a breakpoint at the PC stop the core?
    virtual void recheckBreakpointAtPc() = 0;
    virtual void requestCodeCacheFlush() = 0;
    virtual void requestStop() = 0;
    virtual void setMaxLatency(std::uint32_t instructions) = 0;
    virtual void requestSyncLevel(std::uint32_t level) = 0;
    // Without traces and side effects.
    virtual void setRunStateRaw(CoreRunState state) = 0;
};

// Set while a debugger reads or writes through the core: nothing may consume time or have side effects then.
class InDebugAccessInterface {
public:
    virtual ~InDebugAccessInterface() = default;

    virtual bool isInDebugAccess() = 0;
    virtual void setInDebugAccess(bool access) = 0;
};
