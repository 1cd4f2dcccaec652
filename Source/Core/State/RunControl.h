#pragma once

#include <cstdint>

// Reasons for a core to leave translated code, as bits of RunFlags. Translated code checks all of them together between blocks, so none may
// stay set while the core is to run at full speed.
namespace RunFlag {

enum : std::uint32_t {
    LeaveTranslatedCode = 0x1,    // the run loop checks the state again; stays set while single instructions are stepped
    Stop = 0x2,                   // return to the scheduler
    SignalsChanged = 0x4,         // an interrupt can be taken now, or a request to halt or reset the core has come
    PendingWork = 0x8,            // asynchronous callbacks or pending exceptions
    MisalignedPc = 0x10,
    DebugEvent = 0x20,
    ContextChanged = 0x40,        // another instruction-set context must be selected
    LookOnce = 0x80,              // the run loop finds the next block, once
    FlushCodeCache = 0x1000,
    ExceptionTaken = 0x8000,

    Leave = LeaveTranslatedCode | Stop | FlushCodeCache, // these end the loop of the instruction-set context
};

}

// The flags that are set. Translated code checks them and the tick budget with one comparison: while a flag is set, no budget is large
// enough.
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
    std::int64_t tooLittle = 0; // translated code only goes on if its budget is larger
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

// Causes for which sendEvent() sets the event register.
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
