#pragma once

#include "Features/ControlRegisterResets.h"
#include "Models/Configuration/ArchitectureOptions.h"

#include <random>

// Chooses values for register bits that are UNKNOWN after a reset: random ones, those of the parameter "register_reset_data", or none, so
// that the bits keep their old value.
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
