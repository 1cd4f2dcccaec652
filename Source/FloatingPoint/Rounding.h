#pragma once

#include <cstdint>

// Numbered as the architecture's control register numbers the first four.
enum class Rounding : std::uint8_t {
    TiesToEven,
    TowardsPlus,
    TowardsMinus,
    TowardsZero,
    TiesAway,
    ToOdd, // truncate, then set the last bit when anything was lost
};
