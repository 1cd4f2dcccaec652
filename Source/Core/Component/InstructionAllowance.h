#pragma once

#include <cstdint>

// How many instructions the cores of a platform may still execute together. The core that executes the last one returns control to the host
// in the middle of its turn, and continues the turn once the host has allowed more.
struct InstructionAllowance {
    std::uint64_t left = ~std::uint64_t{0};
    bool isUsedUp = false; // a core has stopped because none was left
};
