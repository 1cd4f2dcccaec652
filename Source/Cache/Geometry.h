/*
 * Gives a cache's capacity as sets * ways * lineLength.
 */
#pragma once

#include <cstdint>

namespace cache {

struct Geometry {
    std::uint32_t sets = 0; // 0: nothing is stored
    std::uint32_t ways = 0;
    std::uint32_t lineLength = 64;
};

}
