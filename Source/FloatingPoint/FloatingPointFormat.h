/*
 * Derives the constants and bit tests of a format from the widths of its exponent and fraction at
 * compile time, so that arithmetic and conversions can be templates over the format. Values stay
 * raw bits in an unsigned integer. Without the sign bit, their order as integers is that of their
 * magnitudes, with infinity above the finite numbers and NaNs above infinity, and the tests rely
 * on this.
 */
#pragma once

#include <cstdint>
#include <type_traits>

// A floating-point format: its constants, and tests of values that are given as raw bits.
template <class T, int exponentWidth, int fractionWidth>
struct FloatingPointFormat {
    using Value = T;

    static constexpr int width = 8 * sizeof(T);
    static constexpr int fractionBits = fractionWidth;
    static constexpr int precision = fractionWidth + 1;
    static constexpr int bias = (1 << (exponentWidth - 1)) - 1;
    static constexpr int largestExponent = (1 << exponentWidth) - 2; // of finite numbers, including the bias
    static constexpr bool isHalf = exponentWidth == 5; // has a flush mode of its own, and never raises InputDenormal

    static constexpr T signBit = static_cast<T>(T{1} << (width - 1));
    static constexpr T implicitBit = static_cast<T>(T{1} << fractionWidth);
    static constexpr T quietBit = implicitBit / 2;
    // The subtraction leaves ones in just the exponent field: 0x8000 - 0x0400 = 0x7C00 for half
    // precision.
    static constexpr T infinity = static_cast<T>(signBit - implicitBit);
    static constexpr T largestFinite = infinity - 1;
    static constexpr T defaultNaN = infinity | quietBit;
    static constexpr T one = static_cast<T>(T{bias} << fractionWidth);
    static constexpr T two = one + implicitBit;
    static constexpr T three = two | quietBit;
    static constexpr T oneAndAHalf = one | quietBit;

    static constexpr T magnitude(T a) { return a & static_cast<T>(~signBit); }
    static constexpr T sign(T a) { return a & signBit; }
    static constexpr T negated(T a) { return a ^ signBit; }
    static constexpr bool isNegative(T a) { return a & signBit; }
    static constexpr std::int64_t signMask(T a) { return -static_cast<std::int64_t>(a >> (width - 1)); } // 0 or -1
    static constexpr int exponent(T a) { return static_cast<int>(a >> fractionWidth & ((1 << exponentWidth) - 1)); }
    static constexpr T fraction(T a) { return a & (implicitBit - 1); }

    static constexpr bool isNaN(T a) { return magnitude(a) > infinity; }
    static constexpr bool isSignalingNaN(T a) { return isNaN(a) && !(a & quietBit); }
    static constexpr bool isInfinity(T a) { return magnitude(a) == infinity; }
    static constexpr bool isZero(T a) { return magnitude(a) == 0; }
    // Subtracting 1 makes zero wrap around to the largest value, so that one comparison excludes
    // both zero and normal numbers. The cast is needed because 16-bit values are calculated as
    // int, where 0 - 1 would be -1 and pass.
    static constexpr bool isDenormal(T a) { return static_cast<T>(magnitude(a) - 1) < implicitBit - 1; }
    static constexpr bool isNormal(T a) { return static_cast<unsigned>(exponent(a) - 1) < unsigned{largestExponent}; }
};

using HalfPrecision = FloatingPointFormat<std::uint16_t, 5, 10>;
using SinglePrecision = FloatingPointFormat<std::uint32_t, 8, 23>;
using DoublePrecision = FloatingPointFormat<std::uint64_t, 11, 52>;
using BFloat16 = FloatingPointFormat<std::uint16_t, 8, 7>;

// Half precision without infinities and NaNs: their exponent is that of further finite numbers.
struct AlternativeHalf : HalfPrecision {
    static constexpr int largestExponent = HalfPrecision::largestExponent + 1;
    static constexpr std::uint16_t largestFinite = 0x7FFF;
};

// The tests that AlternativeHalf inherits still take exponent 31 for an infinity or NaN, so
// templates must ask this before they call isNaN() or isInfinity().
template <class Format>
constexpr bool hasInfinity = !std::is_same_v<Format, AlternativeHalf>;
