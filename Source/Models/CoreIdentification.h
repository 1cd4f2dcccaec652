#pragma once

#include <cstdint>
#include <string>

// Identification values and delays of one core that the cluster reads from its parameters before the
// core's features are configured.
struct CoreIdentification {
    std::uint32_t midr = 0;
    std::uint32_t aidr = 0;
    std::uint32_t afr0 = 0;
    std::uint64_t dbgpidr = 0;
    std::uint64_t ctipidr = 0;
    std::uint64_t pmupidr = 0;
    std::uint32_t registerTopBehaviour = 0;     // upper halves of X registers on a change of the register width
    std::uint32_t branchPredictorClearPolicy = 0;
    std::uint32_t branchPredictorOperations = 0;
};
