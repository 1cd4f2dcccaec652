#pragma once

#include "FloatingPoint/FloatingPointFormat.h"
#include "FloatingPoint/Rounding.h"

#include <algorithm>
#include <bit>

using Wide = unsigned __int128;

// Shifts right by 0 or more. If a 1 is shifted out, the last bit becomes 1: that is enough to round correctly later.
[[gnu::always_inline]] constexpr std::uint64_t shiftRightSticky(std::uint64_t word, int distance)
{
    if (distance > 63) [[unlikely]]
        return word != 0;
    return word >> distance | (word << 1 << (63 - distance) != 0);
}
[[gnu::always_inline]] constexpr Wide shiftRightSticky(Wide word, int distance)
{
    const auto upper = static_cast<std::uint64_t>(word >> 64);
    const auto lower = static_cast<std::uint64_t>(word);
    if (distance > 63) [[unlikely]]
        return shiftRightSticky(upper, distance - 64) | (lower != 0);
    const std::uint64_t fromUpper = upper << 1 << (63 - distance);
    const bool lost = lower << 1 << (63 - distance) != 0;
    return static_cast<Wide>(upper >> distance) << 64 | lower >> distance | fromUpper | lost;
}

// An unpacked number before rounding. The top bit of the significand is its leading 1, and stands for 2^(exponent - bias). The last
// bit is also set if anything below it was lost. The sign is 0, or -1 for negative numbers: used as a mask, it saves branches that the
// host can't predict.
struct Real {
    static constexpr int exponentOfZero = -100000; // below all other exponents, and far enough from INT_MIN

    std::int64_t sign;
    int exponent;
    std::uint64_t significand;

    static constexpr Real zero(std::int64_t sign) { return {sign, exponentOfZero, 0}; }
};

// Makes a number of a word whose top bits may be 0.
constexpr Real normalized(std::int64_t sign, int exponent, std::uint64_t word)
{
    if (!word) [[unlikely]]
        return Real::zero(sign);
    const int shift = std::countl_zero(word);
    return {sign, exponent - shift, word << shift};
}

[[gnu::always_inline]] constexpr Real normalized(std::int64_t sign, int exponent, Wide word)
{
    const auto upper = static_cast<std::uint64_t>(word >> 64);
    const auto lower = static_cast<std::uint64_t>(word);
    if (!upper) [[unlikely]]
        return normalized(sign, exponent - 64, lower);
    const int shift = std::countl_zero(upper);
    // Formats have 53 bits at most, so mostly it only matters whether the lower word is 0.
    if (shift < 8) [[likely]]
        return {sign, exponent - shift, upper << shift | (lower != 0)};
    return {sign, exponent - shift, upper << shift | lower >> (64 - shift) | (lower << shift != 0)};
}

template <class Format> [[gnu::always_inline]] constexpr Real unpackNormal(typename Format::Value a)
{
    // The shift drops the exponent but for its last bit, which is overwritten by the implicit 1.
    const std::uint64_t significand = std::uint64_t{a} << (63 - Format::fractionBits) | std::uint64_t{1} << 63;
    return {Format::signMask(a), Format::exponent(a), significand};
}

// Any finite number.
template <class Format> constexpr Real unpack(typename Format::Value a)
{
    if (Format::exponent(a))
        return unpackNormal<Format>(a);
    return normalized(Format::signMask(a), 1, std::uint64_t{Format::fraction(a)} << (63 - Format::fractionBits));
}

// --- Sums

// One term of a sum, exact and below 4: the third bit from the top stands for 2^(exponent - bias).
template <class Word> struct Term {
    std::int64_t sign;
    int exponent;
    Word word;
};

template <class Word> [[gnu::always_inline]] constexpr Term<Word> term(Real x)
{
    return {x.sign, x.exponent, static_cast<Word>(x.significand) << (8 * sizeof(Word) - 64) >> 2};
}

// The exponent of x must be at least that of y. When terms of opposite signs cancel out, 0 is negative only when rounding down.
template <class Word> [[gnu::always_inline]] constexpr Real sumOfOrdered(Term<Word> x, Term<Word> y, Rounding rounding)
{
    const Word aligned = shiftRightSticky(y.word, x.exponent - y.exponent);
    const auto negation = static_cast<Word>(x.sign ^ y.sign);
    Word word = x.word + (aligned ^ negation) - negation;
    if (word >> (8 * sizeof(Word) - 1)) [[unlikely]] { // y was larger than x: then both exponents are close, and no bit was lost
        word = -word;
        x.sign = y.sign;
    }
    if (!word) [[unlikely]]
        return Real::zero(x.sign == y.sign ? x.sign : -(rounding == Rounding::TowardsMinus));
    return normalized(x.sign, x.exponent + 2, word);
}

template <class Word> [[gnu::always_inline]] constexpr Real sum(Term<Word> x, Term<Word> y, Rounding rounding)
{
    return x.exponent >= y.exponent ? sumOfOrdered(x, y, rounding) : sumOfOrdered(y, x, rounding);
}

// --- Products, quotients and roots. No operand is 0.

template <class Format> [[gnu::always_inline]] constexpr Real product(Real x, Real y)
{
    const Wide word = static_cast<Wide>(x.significand) * y.significand;
    return normalized(x.sign ^ y.sign, x.exponent + y.exponent - Format::bias + 1, word);
}

// The word for products in a sum that is rounded once: it has room for twice the format's precision, and two free bits above.
template <class Format> using WordOfProduct = std::conditional_t<2 * Format::precision + 2 <= 64, std::uint64_t, Wide>;

template <class Format> [[gnu::always_inline]] constexpr Term<WordOfProduct<Format>> exactProduct(Real x, Real y)
{
    const Wide word = static_cast<Wide>(x.significand) * (y.significand >> 2);
    return {x.sign ^ y.sign, x.exponent + y.exponent - Format::bias + 1,
            static_cast<WordOfProduct<Format>>(word >> (128 - 8 * sizeof(WordOfProduct<Format>)))};
}

template <class Format> constexpr Real quotient(Real x, Real y)
{
    const Wide dividend = static_cast<Wide>(x.significand) << 63;
    const auto word = static_cast<std::uint64_t>(dividend / y.significand);
    const bool remainder = dividend != static_cast<Wide>(word) * y.significand;
    // The last bit tells of a remainder. It is free, since no format has that many bits.
    return normalized(x.sign ^ y.sign, x.exponent - y.exponent + Format::bias, word | remainder);
}

// x must be positive.
template <class Format> constexpr Real squareRoot(Real x)
{
    const int exponent = x.exponent - Format::bias;
    constexpr int digits = Format::precision + 2;
    std::uint64_t radicand = exponent & 1 ? x.significand : x.significand >> 1; // two binary digits before the point
    std::uint64_t root = 0;
    std::uint64_t remainder = 0;
    for (int i = 0; i < digits; ++i) {
        remainder = remainder << 2 | radicand >> 62;
        radicand <<= 2;
        const std::uint64_t trial = root << 2 | 1;
        const std::uint64_t digit = remainder >= trial;
        remainder -= trial & -digit;
        root = root << 1 | digit;
    }
    return {0, (exponent >> 1) + Format::bias, root << (64 - digits) | (remainder != 0)};
}
