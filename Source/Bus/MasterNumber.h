#pragma once

#include "Bus/TransactionAttributes.h"

#include <cstdint>

namespace qx {

// The master ID of a core ends with the core's number in its cluster, which has two bits or, where this bit is set, four.
inline constexpr std::uint32_t isLongMasterId = 1 << 14;

inline std::uint32_t getCoreOfMaster(std::uint32_t id) { return id & (id & isLongMasterId ? 15 : 3); }

// The core that an access comes from; core 0 for masters without a valid number.
inline std::uint32_t findCoreOfMaster(const MemoryAttributes *attributes, std::uint32_t cores)
{
    const std::uint32_t core = attributes ? getCoreOfMaster(attributes->masterId) : 0;
    return core < cores ? core : 0;
}

}
