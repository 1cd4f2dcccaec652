#include "RandomOperands.h"
#include "Witness.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

// Compares conversions between formats and integers, and rounding to integral values, with exact numbers that are rounded by the test's own
// code (Witness.h).

namespace {

constexpr std::uint32_t invalidFlag = 1, inexactFlag = 16, denormalFlag = 128;

// Compares many random operands in each combination of the control bits that matter to conversions.
template <class Format, class Compare> void inEachMode(int roundings, Compare compare)
{
    TestUnit unit;
    RandomOperands<Format> operands;
    for (int mode = 0; mode < 8 * roundings; ++mode) {
        FpModes modes;
        modes.rounding = static_cast<Rounding>(mode / 8);
        modes.flush = mode & 1;
        modes.AH = mode & 2;
        modes.FIZ = mode & 4;
        unit.setModes(modes);
        for (unsigned i = operandCount(); i; --i) {
            compare(unit, modes, operands.next(), i);
            if (testing::Test::HasFailure())
                return;
        }
    }
}

// Makes a denormal operand zero if the modes say so. Returns the flag for it, which isn't set with alternate handling (AH).
template <class Format> std::uint32_t flushConverted(const FpModes &modes, typename Format::Value &a)
{
    if (!Format::isDenormal(a) || !(Format::isHalf ? modes.flush : modes.FIZ || (modes.flush && !modes.AH)))
        return 0;
    a = Format::sign(a);
    return modes.flush && !modes.AH && !Format::isHalf ? denormalFlag : 0;
}

template <class Format, class Type, class Convert> void compareToFixed(Convert convert)
{
    using Limits = std::numeric_limits<Type>;
    inEachMode<Format>(5, [&](TestUnit &unit, const FpModes &modes, typename Format::Value a, unsigned i) {
        const unsigned fractionBits = i % 3 ? 0 : i % (8 * sizeof(Type) + 1);
        const Type result = convert(unit.instance->of<Format>(), a, fractionBits);
        const std::uint32_t flags = unit.takeFlags();

        const auto operand = a;
        std::uint32_t rightFlags = flushConverted<Format>(modes, a);
        __int128 right = 0;
        if (!Format::isNaN(a)) {
            const __float128 magnitude
                = Format::isInfinity(a) ? timesPowerOfTwo(Format::isNegative(a) ? -1 : 1, 100) : valueOf<Format>(a);
            const WitnessInteger integer
                = integerAsWitness(timesPowerOfTwo(magnitude, static_cast<int>(fractionBits)), modes.rounding);
            right = std::clamp<__int128>(integer.value, Limits::min(), Limits::max());
            rightFlags |= right != integer.value ? invalidFlag : integer.inexact ? inexactFlag : 0;
        } else {
            rightFlags = invalidFlag;
        }
        ASSERT_TRUE(result == static_cast<Type>(right) && flags == rightFlags)
            << std::hex << "operand " << operand << " with " << fractionBits << " fraction bits, rounding "
            << static_cast<int>(modes.rounding) << ": got " << +result << " with flags " << flags << ", right is "
            << +static_cast<Type>(right) << " with " << rightFlags;
    });
}

template <class Format> void compareToFixed()
{
    compareToFixed<Format, std::int64_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedS64(a, bits); });
    compareToFixed<Format, std::uint64_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedU64(a, bits); });
    compareToFixed<Format, std::int32_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedS32(a, bits); });
    compareToFixed<Format, std::uint32_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedU32(a, bits); });
    compareToFixed<Format, std::int16_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedS16(a, bits); });
    compareToFixed<Format, std::uint16_t>([](auto &unit, auto a, unsigned bits) { return unit.toFixedU16(a, bits); });
}
TEST(ConversionTest, DoubleToFixedPoint) { compareToFixed<DoublePrecision>(); }
TEST(ConversionTest, SingleToFixedPoint) { compareToFixed<SinglePrecision>(); }
TEST(ConversionTest, HalfToFixedPoint) { compareToFixed<HalfPrecision>(); }

template <class Format, class Type> void compareFromFixed()
{
    inEachMode<DoublePrecision>(5, [&](TestUnit &unit, const FpModes &modes, std::uint64_t bits, unsigned i) {
        // Integers of all lengths, many with few ones.
        const auto value = static_cast<Type>(static_cast<std::int64_t>(bits << 11) >> (bits >> 55 & 63));
        const unsigned fractionBits = i % 2 ? 0 : bits % (8 * sizeof(Type) + 1);
        const WitnessResult result = {unit.instance->of<Format>().fromFixed(value, fractionBits), unit.takeFlags()};
        const WitnessResult right
            = roundAsWitness<Format>(timesPowerOfTwo(value, -static_cast<int>(fractionBits)), modes);
        ASSERT_EQ(result, right) << std::hex << "integer " << +value << " with " << fractionBits
                                 << " fraction bits, rounding " << static_cast<int>(modes.rounding) << ": got "
                                 << result.pattern << " with flags " << result.flags << ", right is " << right.pattern
                                 << " with " << right.flags;
    });
}

template <class Format> void compareFromFixed()
{
    compareFromFixed<Format, std::int64_t>();
    compareFromFixed<Format, std::uint64_t>();
    compareFromFixed<Format, std::int32_t>();
    compareFromFixed<Format, std::uint32_t>();
}
TEST(ConversionTest, DoubleFromFixedPoint) { compareFromFixed<DoublePrecision>(); }
TEST(ConversionTest, SingleFromFixedPoint) { compareFromFixed<SinglePrecision>(); }
TEST(ConversionTest, HalfFromFixedPoint) { compareFromFixed<HalfPrecision>(); }

template <class Format> void compareIntegral()
{
    inEachMode<Format>(5, [&](TestUnit &unit, const FpModes &modes, typename Format::Value a, unsigned) {
        if (Format::isNaN(a) || Format::isInfinity(a))
            return;
        const WitnessResult result = {unit.instance->of<Format>().roundToIntegral(a, modes.rounding, false), unit.takeFlags()};
        const auto operand = a;
        std::uint32_t flags = flushConverted<Format>(modes, a);
        std::uint64_t right = a;
        if (Format::exponent(a) < Format::bias + Format::fractionBits) {
            const WitnessInteger integer = integerAsWitness(valueOf<Format>(a), modes.rounding);
            right = roundAsWitness<Format>(integer.value, FpModes()).pattern | Format::sign(a);
            flags |= integer.inexact ? inexactFlag : 0;
        }
        ASSERT_EQ(result, (WitnessResult{right, flags}))
            << std::hex << "operand " << operand << ", rounding " << static_cast<int>(modes.rounding) << ": got "
            << result.pattern << " with flags " << result.flags;
    });
}

TEST(ConversionTest, RoundToIntegral)
{
    compareIntegral<DoublePrecision>();
    compareIntegral<SinglePrecision>();
    compareIntegral<HalfPrecision>();
}

// Compares conversions to another format, or products with a power of two ("scaled"): the exact result is rounded once. Conversions ignore
// FZ16.
template <class From, class To, class Convert> void compareExact(bool scaled, Convert convert)
{
    inEachMode<From>(4, [&](TestUnit &unit, FpModes modes, typename From::Value a, unsigned i) {
        if (From::isNaN(a) || From::isInfinity(a))
            return;
        const int exponent = scaled ? static_cast<int>(i % 64) - 32 : 0;
        const WitnessResult result = {convert(unit, a, modes.rounding, exponent), unit.takeFlags()};
        const auto operand = a;
        std::uint32_t flags = scaled || !From::isHalf ? flushConverted<From>(modes, a) : 0;
        if (From::isDenormal(a) && modes.AH && !From::isHalf)
            flags |= denormalFlag;
        modes.flush &= scaled || !To::isHalf;
        WitnessResult right
            = roundAsWitness<To>(From::isZero(a) ? 0 : timesPowerOfTwo(valueOf<From>(a), exponent), modes);
        if (From::isZero(a) && From::isNegative(a))
            right.pattern = To::signBit;
        right.flags |= flags;
        ASSERT_EQ(result, right) << std::hex << "operand " << operand << ", power " << std::dec << exponent
                                 << ", rounding " << static_cast<int>(modes.rounding) << std::hex << ": got "
                                 << result.pattern << " with flags " << result.flags << ", right is " << right.pattern
                                 << " with " << right.flags;
    });
}

TEST(ConversionTest, Scale)
{
    compareExact<DoublePrecision, DoublePrecision>(
        true, [](TestUnit &unit, auto a, Rounding, int n) { return unit.instance->of<DoublePrecision>().scale(a, n); });
    compareExact<SinglePrecision, SinglePrecision>(
        true, [](TestUnit &unit, auto a, Rounding, int n) { return unit.instance->of<SinglePrecision>().scale(a, n); });
    compareExact<HalfPrecision, HalfPrecision>(
        true, [](TestUnit &unit, auto a, Rounding, int n) { return unit.instance->of<HalfPrecision>().scale(a, n); });
}

TEST(ConversionTest, BetweenFormats)
{
    compareExact<DoublePrecision, SinglePrecision>(false, [](TestUnit &unit, auto a, Rounding rounding, int) {
        return unit.context.convertF64ToF32(a, rounding);
    });
    compareExact<DoublePrecision, HalfPrecision>(false, [](TestUnit &unit, auto a, Rounding rounding, int) {
        return unit.context.convertF64ToF16(a, rounding, true);
    });
    compareExact<SinglePrecision, HalfPrecision>(false, [](TestUnit &unit, auto a, Rounding rounding, int) {
        return unit.context.convertF32ToF16(a, rounding, true);
    });
    compareExact<SinglePrecision, DoublePrecision>(
        false, [](TestUnit &unit, auto a, Rounding, int) { return unit.context.convertF32ToF64(a); });
    compareExact<HalfPrecision, DoublePrecision>(
        false, [](TestUnit &unit, auto a, Rounding, int) { return unit.context.convertF16ToF64(a, true); });
    compareExact<HalfPrecision, SinglePrecision>(
        false, [](TestUnit &unit, auto a, Rounding, int) { return unit.context.convertF16ToF32(a, true); });
}

} // namespace
