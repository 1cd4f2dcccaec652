#pragma once

#include "Core/State/CoreState.h"

// While such an object lives, accesses to the core's registers count as those of a debugger, which may do more than software.
class DebugAccess {
public:
    explicit DebugAccess(CoreState &state)
        : state(state)
        , before(state.isInDebugAccess())
    {
        state.setInDebugAccess(true);
    }
    DebugAccess(const DebugAccess &) = delete;
    DebugAccess &operator=(const DebugAccess &) = delete;
    ~DebugAccess() { state.setInDebugAccess(before); }

private:
    CoreState &state;
    const bool before;
};
