#pragma once

#include <cstdint>

// The words that the scheduler and the core state share. Translated code holds the first one in a host register and
// counts it down there.
struct TurnWords {
    std::int64_t remaining = 100; // until the core is to look at the time: instructions, or host ticks with timing annotation
    std::int64_t lookAt = 100;    // where that is 0, counted from where the turn began
    bool isHeld = false;          // translated code runs, or has called what runs
    bool breakRequested = false;  // by the host
    bool breakTaken = false;
};
