#pragma once

#include <cstdint>

namespace cache {

// What accesses cost, in ticks.
struct Latencies {
    std::uint64_t hit = 0, miss = 0;
    std::uint64_t readPerByte = 0, writePerByte = 0;
    std::uint64_t readPerAccess = 0, writePerAccess = 0; // for each transfer of the bus width; if not 0, they count instead of those per byte
    std::uint32_t readWidth = 8, writeWidth = 8;
    std::uint64_t snoop = 0, snoopedDataPerByte = 0, maintenance = 0;
};

}
