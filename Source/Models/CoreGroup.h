#pragma once

#include <cstdint>

// Cores of a subcluster that one core model drives.
struct CoreGroup {
    std::uint32_t subcluster;
    std::uint32_t first; // in the cluster
    std::uint32_t count;
};
