#pragma once

#include "FloatingPoint/Exceptions.h"
#include "FloatingPoint/FloatingPointContext.h"
#include "FloatingPoint/Real.h"

// A result and the exceptions that come with it.
template <class Format> struct Rounded {
    typename Format::Value value;
    std::uint32_t exceptions;
};

// What happens to results below the normal range.
enum class TinyResult {
    Kept,
    Flushed,           // with alternate handling, only results that are still tiny after rounding
    FlushedAsBFloat16, // the same, but alternate handling also needs EBF
    FlushedBeforeRounding, // even with alternate handling
    FlushedAfterRounding,  // even without it
};

struct RoundedInteger {
    std::uint64_t magnitude;
    bool inexact;
};

// Shifts right by 1 to 63 and rounds. Inlined, so that a constant rounding mode needs no test.
[[gnu::always_inline]] constexpr RoundedInteger shiftRightRounded(std::uint64_t word, int distance, bool negative,
                                                                  Rounding rounding)
{
    const std::uint64_t half = std::uint64_t{1} << (distance - 1);
    const std::uint64_t lost = word & (half * 2 - 1);
    std::uint64_t magnitude = word >> distance;
    switch (rounding) {
    case Rounding::TiesToEven: magnitude += lost + (magnitude & 1) > half; break;
    case Rounding::TiesAway: magnitude += lost >= half; break;
    case Rounding::TowardsPlus: magnitude += lost && !negative; break;
    case Rounding::TowardsMinus: magnitude += lost && negative; break;
    case Rounding::TowardsZero: break;
    case Rounding::ToOdd: magnitude |= lost != 0; break;
    }
    return {magnitude, lost != 0};
}

// The same for any distance from 1 on. The word's top bit must be 1.
[[gnu::always_inline]] constexpr RoundedInteger shiftRightFarRounded(std::uint64_t word, int distance, bool negative,
                                                                     Rounding rounding)
{
    if (distance > 63) {
        word = shiftRightSticky(word, distance - 63);
        distance = 63;
    }
    return shiftRightRounded(word, distance, negative, rounding);
}

// Whether a number would round up to the next power of two if exponents had no limit.
template <class Format> constexpr bool carries(Real x, Rounding rounding)
{
    const RoundedInteger mantissa = shiftRightRounded(x.significand, 63 - Format::fractionBits, x.sign, rounding);
    return mantissa.magnitude == 2 * std::uint64_t{Format::implicitBit};
}

template <class Format> [[gnu::cold, gnu::noinline]] Rounded<Format> roundOverflow(bool negative, Rounding rounding)
{
    using Value = typename Format::Value;
    const Value sign = negative ? Format::signBit : 0;
    if constexpr (!hasInfinity<Format>)
        return {static_cast<Value>(sign | Format::largestFinite), InvalidOperation};
    const bool finite
        = rounding == Rounding::TowardsZero || rounding == (negative ? Rounding::TowardsPlus : Rounding::TowardsMinus);
    return {static_cast<Value>(sign | (finite ? Format::largestFinite : Format::infinity)), Overflow | Inexact};
}

// Rounds 0 and numbers below the normal range. With alternate handling, a number that rounds up to the normal range doesn't count as
// tiny.
template <class Format>
[[gnu::cold, gnu::noinline]] Rounded<Format> roundTiny(Real x, Rounding rounding, TinyResult tinyResult,
                                                       const FloatingPointContext &context)
{
    using Value = typename Format::Value;
    const Value sign = x.sign & Format::signBit;
    if (!x.significand)
        return {sign, 0};

    const bool flushed = tinyResult != TinyResult::Kept;
    const bool flushedAfterRounding = tinyResult == TinyResult::FlushedAfterRounding
                                      || (tinyResult == TinyResult::Flushed && context.AH)
                                      || (tinyResult == TinyResult::FlushedAsBFloat16 && context.AH && context.EBF);
    if (flushed && !flushedAfterRounding)
        return {sign, FlushedBeforeRounding};

    const bool reachesNormal = x.exponent == 0 && carries<Format>(x, rounding);
    const bool tiny = !(context.AH && reachesNormal);
    if (flushed && tiny)
        return {sign, FlushedAfterRounding};

    const int distance = 63 - Format::fractionBits + 1 - x.exponent;
    const RoundedInteger denormal = shiftRightFarRounded(x.significand, distance, x.sign, rounding);
    std::uint32_t exceptions = denormal.inexact ? Inexact : 0;
    if (tiny && (denormal.inexact || context.isUnderflowTrapEnabled()))
        exceptions |= Underflow;
    return {static_cast<Value>(sign | denormal.magnitude), exceptions};
}

// The quick way to round a normal number, if the result is normal, too. Numbers with the largest exponent are left out, since they could
// round to infinity.
template <class Format> struct RoundedNormal {
    bool isNormal; // false: the other members have no meaning
    bool inexact;
    typename Format::Value value;
};

template <class Format> [[gnu::always_inline]] constexpr RoundedNormal<Format> roundNormal(Real x, Rounding rounding)
{
    const RoundedInteger mantissa = shiftRightRounded(x.significand, 63 - Format::fractionBits, x.sign, rounding);
    // The mantissa's leading 1 adds one to the exponent field, and so does a carry out of the mantissa.
    const std::uint64_t packed
        = (static_cast<std::uint64_t>(x.exponent - 1) << Format::fractionBits) + mantissa.magnitude;
    const bool isNormal = static_cast<unsigned>(x.exponent - 1) < static_cast<unsigned>(Format::largestExponent - 1);
    const std::uint64_t sign = static_cast<std::uint64_t>(x.sign) << (Format::width - 1);
    return {isNormal, mantissa.inexact, static_cast<typename Format::Value>(packed | sign)};
}

template <class Format>
Rounded<Format> round(Real x, Rounding rounding, TinyResult tinyResult, const FloatingPointContext &context)
{
    const RoundedNormal<Format> normal = roundNormal<Format>(x, rounding);
    if (normal.isNormal)
        return {normal.value, normal.inexact ? Inexact : 0u};
    if (x.exponent < 1)
        return roundTiny<Format>(x, rounding, tinyResult, context);
    if (x.exponent > Format::largestExponent || carries<Format>(x, rounding))
        return roundOverflow<Format>(x.sign, rounding);
    return {normal.value, normal.inexact ? Inexact : 0u};
}
