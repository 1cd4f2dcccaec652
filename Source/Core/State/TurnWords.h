#pragma once

#include <cstdint>

// Words that the scheduler and the core state share. While translated code runs, "remaining" is in a host register and is counted down
// there.
struct TurnWords {
    std::int64_t remaining = 100; // what is left until the core must check the time: instructions, or host ticks with timing annotation
    std::int64_t lookAt = 100;    // where "remaining" becomes 0, counted from the start of the turn
    bool isHeld = false;          // translated code is running, or has called the code that runs
    bool breakRequested = false;  // the host has asked for a break
    bool breakTaken = false;
};
