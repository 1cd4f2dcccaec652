#pragma once

#include <cstdint>

// How a fast access ended.
enum FastAccessStatus : std::uint32_t {
    FastAccessAborted = 0,          // its fault has been reported
    FastAccessOk = 1,
    FastAccessExclusiveFailed = 2,  // a store-exclusive wasn't performed
};
