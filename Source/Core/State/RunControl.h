#pragma once

#include <cstdint>

// What makes a core leave translated code: bits of the run-control word. Translated code tests the whole word between
// blocks, so nothing may stay set while the core runs freely.
namespace RunFlag {

enum : std::uint32_t {
    LeaveTranslatedCode = 0x1,    // look at the state again; also set while single instructions are stepped
    Stop = 0x2,                   // return to the scheduler
    SignalsChanged = 0x4,         // an input changed: interrupts must be evaluated
    PendingWork = 0x8,            // asynchronous callbacks or pending exceptions
    MisalignedPc = 0x10,
    DebugEvent = 0x20,
    ContextChanged = 0x40,        // the instruction-set context must be chosen anew
    LookOnce = 0x80,              // take the slow path at the next block, once
    FlushCodeCache = 0x1000,
    ExceptionTaken = 0x8000,

    Leave = LeaveTranslatedCode | Stop | FlushCodeCache, // ends the loop of the instruction-set context
};

}

// The word itself. Translated code looks at it and at the time together: while a flag is set, no tick budget is enough.
class RunFlags {
public:
    operator std::uint32_t() const { return flags; }
    RunFlags &operator=(std::uint32_t newFlags)
    {
        flags = newFlags;
        tooLittle = flags ? never : 0;
        return *this;
    }
    RunFlags &operator|=(std::uint32_t more) { return *this = flags | more; }
    RunFlags &operator&=(std::uint32_t mask) { return *this = flags & mask; }

    static constexpr std::int64_t never = 0x7FFFFFFF'FFFFFFFF;
    std::int64_t tooLittle = 0; // the budget must be more than this
    std::uint32_t flags = 0;
};

enum class CoreRunState : std::uint32_t {
    Unknown,     // not started
    Running,
    Halted,      // by a debugger or a stopped clock
    StandbyWfe,
    StandbyWfi,
    InReset,
    Dormant,     // powered down, state retained
    Shutdown,
    BarrierWait, // until the memory system has completed a barrier
};

// What sets the event register, by the number that sendEvent() takes.
enum class EventSource : std::uint32_t {
    Unspecified,
    ExternalFiq,
    ExternalIrq,
    ExternalAbort,
    VirtualFiq,
    VirtualIrq,
    VirtualAbort,
    MicroArchitecture,
    DebugRequest,
    DebugHalt,
    DebugOsUnlock,
    ExceptionTaken, // M profile
    ExceptionReturn,
    PendingException, // M profile
    GlobalTimer,
    GlobalVirtualTimer,
    GlobalMonitor,
};
