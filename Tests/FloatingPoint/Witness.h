#pragma once

#include "FloatingPoint/Dovo_number.h"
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

template<class Format>
WitnessResult witness(Operation operation, const FpModes &modes, std::array<typename Format::Value, 3> operands);

// The nearest number of the format to a number in a wider one, in the direction of rounding. No flags for tiny results.
struct WitnessRounding {
    std::uint64_t pattern;
    bool inexact;
    bool overflow;
};
template<class Format>
WitnessRounding roundAsWitness(__float128 exact, Rounding rounding);
template<class Format>
__float128 valueOf(typename Format::Value pattern);
