#pragma once

#include "FloatingPoint/FloatingPointFormat.h"
#include "TestUnit.h"

#include <array>

// Calculates right results for comparisons, without the code that is tested. Single and double precision are left to the host's
// floating-point unit. Half precision is calculated in numbers of 113 bits, exactly or at least so precisely that the rounding is right.
// Then the architecture's rules for denormals, tiny results and NaNs are applied.

enum class Operation { Add, Sub, Mul, Div, Sqrt, MulAdd }; // MulAdd: a * b + c

struct WitnessResult {
    std::uint64_t pattern;
    std::uint32_t flags; // as FPSCR has them

    bool operator==(const WitnessResult &) const = default;
};

template <class Format>
WitnessResult witness(Operation operation, const FpModes &modes, std::array<typename Format::Value, 3> operands);

// Rounds an exact number to the format, and replaces a tiny result by 0 if the modes say so. The flags are those of the rounding.
template <class Format> WitnessResult roundAsWitness(__float128 exact, const FpModes &modes);

// Rounds an exact number to an integer. Numbers beyond 2^100 count as 2^100.
struct WitnessInteger {
    __int128 value;
    bool inexact;
};
WitnessInteger integerAsWitness(__float128 exact, Rounding rounding);

template <class Format> __float128 valueOf(typename Format::Value pattern);
__float128 timesPowerOfTwo(__float128 value, int exponent);
