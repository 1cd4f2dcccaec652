#pragma once

#include "FloatingPoint/Dovo_number.h"
#include "FloatingPoint/Rounding.h"

#include <algorithm>
#include <bit>

using Wide = unsigned __int128;

constexpr int leadingZeros(std::uint64_t word) { return std::countl_zero(word); }
constexpr int leadingZeros(Wide word)
{
    const auto upper = static_cast<std::uint64_t>(word >> 64);
    return upper ? std::countl_zero(upper) : 64 + std::countl_zero(static_cast<std::uint64_t>(word));
}

// Shifts right by 0 or more. The last bit becomes 1 if a 1 was lost: enough to round correctly later.
template<class Word>
constexpr Word shiftRightSticky(Word word, int distance)
{
    distance = std::min<int>(distance, 8 * sizeof(Word) - 1);
    return word >> distance | ((word & ((Word{1} << distance) - 1)) != 0);
}

// A number between unpacking and rounding: the significand has its leading 1 in the top bit, which weighs
// 2^(exponent - bias), and the last bit stands for everything below it.
template<class Word = std::uint64_t>
struct Real {
    static constexpr int top = 8 * sizeof(Word) - 1;
    static constexpr int exponentOfZero = -100000; // below every other, and above INT_MIN by far

    bool negative;
    int exponent;
    Word significand;

    static constexpr Real zero(bool negative) { return {negative, exponentOfZero, 0}; }
    // The top bit of the word may be 0.
    static constexpr Real normalized(bool negative, int exponent, Word word)
    {
        if (!word) [[unlikely]]
            return zero(negative);
        const int shift = leadingZeros(word);
        return {negative, exponent - shift, word << shift};
    }
};

// Any finite number.
template<class Format>
constexpr Real<> unpack(typename Format::Value a)
{
    constexpr int shift = Real<>::top - Format::fractionBits;
    const int exponent = Format::exponent(a);
    const std::uint64_t fraction = Format::fraction(a);
    if (exponent == 0) [[unlikely]]
        return Real<>::normalized(Format::isNegative(a), 1, fraction << shift);
    return {Format::isNegative(a), exponent, (fraction | Format::implicitBit) << shift};
}

template<class Word>
constexpr Real<Word> widened(Real<> x)
{
    return {x.negative, x.exponent, static_cast<Word>(x.significand) << (Real<Word>::top - Real<>::top)};
}

constexpr Real<> narrowed(Real<> x) { return x; }
constexpr Real<> narrowed(Real<Wide> x)
{
    return {x.negative, x.exponent, static_cast<std::uint64_t>(shiftRightSticky(x.significand, 64))};
}

// Both operands are exact and leave at least two bits of the word free. An exact zero of opposite signs is negative
// only when rounding down.
template<class Word>
[[gnu::always_inline]] constexpr Real<Word> sum(Real<Word> x, Real<Word> y, Rounding rounding)
{
    const bool swap = x.exponent < y.exponent || (x.exponent == y.exponent && x.significand < y.significand);
    const Real<Word> larger = swap ? y : x;
    const Real<Word> smaller = swap ? x : y;
    const Word aligned = shiftRightSticky<Word>(smaller.significand >> 1, larger.exponent - smaller.exponent);
    const Word negation = -static_cast<Word>(x.negative != y.negative);
    const Word word = (larger.significand >> 1) + (aligned ^ negation) - negation;
    if (!word) [[unlikely]]
        return Real<Word>::zero(x.negative == y.negative ? x.negative : rounding == Rounding::TowardsMinus);
    return Real<Word>::normalized(larger.negative, larger.exponent + 1, word);
}

// Exact if the word has room for twice the format's precision. No operand is zero.
template<class Format, class Word>
constexpr Real<Word> product(Real<> x, Real<> y)
{
    const Wide word = static_cast<Wide>(x.significand) * y.significand;
    const int shift = static_cast<int>(~word >> 127);
    const Real<Wide> result{x.negative != y.negative, x.exponent + y.exponent - Format::bias + 1 - shift, word << shift};
    if constexpr (sizeof(Word) == sizeof(Wide))
        return result;
    else
        return narrowed(result);
}

// No operand is zero.
template<class Format>
constexpr Real<> quotient(Real<> x, Real<> y)
{
    const Wide dividend = static_cast<Wide>(x.significand) << 63;
    const auto word = static_cast<std::uint64_t>(dividend / y.significand);
    const bool remainder = dividend != static_cast<Wide>(word) * y.significand;
    // The last bit is free to take the remainder: no format has as many bits.
    return Real<>::normalized(x.negative != y.negative, x.exponent - y.exponent + Format::bias, word | remainder);
}

// x is positive.
template<class Format>
constexpr Real<> squareRoot(Real<> x)
{
    const int exponent = x.exponent - Format::bias;
    constexpr int digits = Format::precision + 2;
    std::uint64_t radicand = exponent & 1 ? x.significand : x.significand >> 1; // two digits before the point
    std::uint64_t root = 0;
    std::uint64_t remainder = 0;
    for (int i = 0; i < digits; ++i) {
        remainder = remainder << 2 | radicand >> 62;
        radicand <<= 2;
        const std::uint64_t trial = root << 2 | 1;
        root <<= 1;
        if (remainder >= trial) {
            remainder -= trial;
            root |= 1;
        }
    }
    return {false, (exponent >> 1) + Format::bias, root << (64 - digits) | (remainder != 0)};
}
