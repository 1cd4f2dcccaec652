#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace qx {

// Cores say with each access which one of their cluster they are: the master ID has that below the cluster's number, in two bits
// or, with this one set, in four.
inline constexpr std::uint32_t isLongMasterId = 1 << 14;

inline std::uint32_t getCoreOfMaster(std::uint32_t id) { return id & (id & isLongMasterId ? 15 : 3); }

// Masters without a number of the cluster's stand for its first core.
inline std::uint32_t findCoreOfMaster(const MemoryAttributes *attributes, std::uint32_t cores)
{
    const std::uint32_t core = attributes ? getCoreOfMaster(attributes->masterId) : 0;
    return core < cores ? core : 0;
}

}
