#pragma once

#include "FloatingPoint/FloatingPointFormat.h"
#include "TestUnit.h"

#include <array>

// Right results that owe nothing to the library's arithmetic: single and double precision come from the host's
// floating-point unit, half precision from numbers of 113 bits in which its operations are exact. The architecture's
// rules for denormals, tiny results and NaNs are applied around them.

enum class Operation { Add, Sub, Mul, Div, Sqrt, MulAdd };

struct WitnessResult {
    std::uint64_t pattern;
    std::uint32_t flags; // as FPSCR has them

    bool operator==(const WitnessResult &) const = default;
};

template <class Format>
WitnessResult witness(Operation operation, const FpModes &modes, std::array<typename Format::Value, 3> operands);

// An exact number in the format, rounded, with the flags that belong to the result.
template <class Format> WitnessResult roundAsWitness(__float128 exact, const FpModes &modes);

// The integer next to a number in the direction of rounding. Beyond 2^100 it stops growing.
struct WitnessInteger {
    __int128 value;
    bool inexact;
};
WitnessInteger integerAsWitness(__float128 exact, Rounding rounding);

template <class Format> __float128 valueOf(typename Format::Value pattern);
__float128 timesPowerOfTwo(__float128 value, int exponent);
