#pragma once

#include "Features/ControlRegisterResets.h"
#include "Models/Configuration/ArchitectureOptions.h"

#include <random>

// Gives the bits of registers that are UNKNOWN after a reset a value: random ones, those of the
// "register_reset_data" parameter, or none, so that they keep what they have.
class UnknownBits {
public:
    explicit UnknownBits(const ArchitectureOptions &options);

    void mark(RegisterReset &reg, std::uint64_t bits);

private:
    bool randomize;
    bool scramble;
    std::uint64_t data;
    std::mt19937_64 generator;
};
