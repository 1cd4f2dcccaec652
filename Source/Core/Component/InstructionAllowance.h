#pragma once

#include <cstdint>

// What the cores of a platform may still execute together. Who executes the last of these instructions gives control to the host
// behind it, in the middle of its turn, and goes on with the rest of the turn when there are more.
struct InstructionAllowance {
    std::uint64_t left = ~std::uint64_t{0};
    bool isUsedUp = false; // a core has stopped for it
};
