#pragma once

#include <cstdint>

// The words that the scheduler and the core state share. Translated code holds the first one in a host register and
// counts it down there.
struct SliceWords {
    std::int64_t remaining = 100;    // of the slice: instructions, or host ticks with timing annotation
    std::int64_t budget = 100;       // what the slice was granted
    std::int64_t sliceLength = 100;  // what each new slice is granted
    bool deferAdjustments = false;   // translated code holds "remaining": changes go to deferredTicks
    std::int64_t deferredTicks = 0;
    bool breakRequested = false;     // by the host
    bool breakTaken = false;
};
