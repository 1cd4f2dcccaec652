#pragma once

#include <cstdint>

// The first four have the numbers of the architecture's control register.
enum class Rounding : std::uint8_t {
    TiesToEven,
    TowardsPlus,
    TowardsMinus,
    TowardsZero,
    TiesAway,
    ToOdd, // truncate, then set the last bit when anything was lost
};
