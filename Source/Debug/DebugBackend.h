#pragma once

#include <cstdint>

class V8DebugBackend;

namespace kq {
class ComponentTrace;
}

// Debug events, numbered as the method-of-entry codes of the debug status register.
enum class DebugEvent : std::uint32_t {
    HaltRequest = 0,
    Breakpoint = 1,
    AsynchronousWatchpoint = 2,
    BkptInstruction = 3,
    ExternalRequest = 4,
    VectorCatch = 5,
    OsUnlockCatch = 8,
    SynchronousWatchpoint = 10,
    BkptLike = 260              // recorded as a breakpoint
};

constexpr bool isHaltingEvent(std::uint32_t event) { return event <= 14 && (27601u >> event & 1); }
constexpr bool isSoftwareEvent(std::uint32_t event) { return event == 260 || (event <= 10 && (1070u >> event & 1)); }
constexpr bool isWatchpointEvent(std::uint32_t event) { return event == 2 || event == 10; }

// The architectural debug logic of one core: its debug registers and signals. It decides whether a
// debug event is taken, and follows the core into and out of debug state. The core creates it for its
// debug architecture, owns it, and tells it of every step that matters to debug.
//
// The answers given here are those of a core without debug logic: no event is taken, nothing is locked
// and no signal has an effect.
class ArchitecturalDebugBackend {
public:
    // What becomes of a debug event.
    enum Classification : std::uint32_t { Ignore, EnterDebugState, TakeDebugException };

    ArchitecturalDebugBackend() = default;
    ArchitecturalDebugBackend(const ArchitecturalDebugBackend &) = delete;
    ArchitecturalDebugBackend &operator=(const ArchitecturalDebugBackend &) = delete;
    virtual ~ArchitecturalDebugBackend() = default;

    // Null unless it is that of a 64-bit core.
    virtual V8DebugBackend *asV8DebugBackend() { return nullptr; }
    virtual void registerTraceSources(kq::ComponentTrace *) {}

    // --- Debug events ----------------------------------------------------------------------------

    virtual bool isDebugEventPermitted(std::uint32_t /*event*/) { return false; }
    virtual std::uint32_t classifyDebugEvent(std::uint32_t /*event*/) { return Ignore; }
    virtual void setHaltStatus(std::uint32_t /*reason*/) {}
    virtual void setMethodOfEntry(std::uint32_t /*event*/) {}
    // Whether entry for this answer of classifyDebugEvent records the return address.
    virtual bool recordsPreferredReturn(std::uint32_t /*answer*/) { return true; }
    virtual std::uint32_t raiseVectorCatchEvent() { return 0; }
    virtual bool catchesExceptionVector(std::uint32_t /*offset*/) { return false; }
    // The vector base addresses changed.
    virtual void refreshVectorCatch() {}

    virtual bool hasWatchpoints() { return false; }
    virtual bool matchesWatchpoint(std::uint64_t /*address*/, std::uint32_t /*size*/, bool /*isWrite*/, bool /*isPrivileged*/) { return false; }
    // Software runs single instructions of the present level.
    virtual bool isSoftwareStepEnabled() { return false; }

    // Event counting and sampling, in the current security state and exception level.
    virtual bool isNonInvasiveDebugAllowed() { return false; }
    virtual bool isCurrentStateProfilingAllowed() { return isNonInvasiveDebugAllowed(); }

    // --- Debug state -----------------------------------------------------------------------------

    virtual void setDebugState(bool /*entering*/) {}
    virtual bool isRestartRequested() { return false; }
    // The instruction that a debugger handed over for the halted core to run, if there is one.
    virtual bool fetchTransferredInstruction(std::uint32_t & /*instruction*/) { return false; }
    virtual void onTransferredInstructionDone() {}
    virtual bool areAsyncAbortsDiscarded() { return false; }
    virtual void setStickyAsyncAbort() {}
    virtual void setStickySyncAbort() {}
    virtual bool setStickyUndefined() { return true; }

    // --- What the core tells of itself -----------------------------------------------------------

    virtual void onPrivilegeChange(bool /*privileged*/) {}
    virtual void onSecurityStateChange(std::uint32_t /*state*/) {}
    virtual void setSecureDebugEnable(std::uint32_t /*bits*/) {}
    virtual void setWarmReset(bool /*asserted*/) {}
    virtual void onCoreResetDone() {}
    virtual void onCorePowerChange(bool /*powered*/) {}
    // Register effects that wait for a synchronisation point.
    virtual void scheduleRegisterSync() {}
    virtual void flushDeferredRegisters() {}

    virtual bool isOsLocked() { return false; }
    virtual bool isOsDoubleLocked() { return false; }

    // --- Debugger access to the registers; false when there is no such register --------------------

    virtual bool debuggerReadCp14(std::uint32_t /*coprocessor*/, std::uint32_t /*key*/, std::uint32_t & /*value*/) { return false; }
    virtual bool debuggerWriteCp14(std::uint32_t /*coprocessor*/, std::uint32_t /*key*/, std::uint32_t /*value*/) { return false; }
    virtual bool debuggerReadMemoryMapped(std::uint32_t /*number*/, std::uint32_t & /*value*/) { return false; }
    virtual bool debuggerWriteMemoryMapped(std::uint32_t /*number*/, std::uint32_t /*value*/) { return false; }
};
