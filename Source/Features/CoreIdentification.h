#pragma once

#include <cstdint>

// Values of identification registers that the cluster's parameters give to all cores.
struct CoreIdentification {
    std::uint32_t midr = 0;
    std::uint32_t aidr = 0;
    std::uint64_t dbgpidr = 0;
    std::uint64_t ctipidr = 0;
    std::uint64_t pmupidr = 0;
};
