/*
 * Compares single operations with bit patterns and flags written down by hand, for cases that
 * depend on the control bits in FpModes. Each table row holds a name, the modes, a call wrapped in
 * a lambda, the right pattern and the right flags. check() applies the modes, runs the call and
 * compares both results, so a flag too many fails just as a wrong pattern does. The modes must be
 * set before the call, because setModes() selects the instance that the lambda then uses. The last
 * test but one has no table: it computes the entries of the estimates and compares them with the
 * unit's.
 */
#include "TestUnit.h"

#include <gtest/gtest.h>

#include <functional>

// Tests the results that the architecture defines where IEEE 754 leaves them open or says something else.

namespace {

// The values are the bit positions of the cumulative flags in FPSR, hence the gap between 16 and
// 128. Rows combine them with |.
enum : std::uint32_t { None = 0, IOC = 1, DZC = 2, OFC = 4, UFC = 8, IXC = 16, IDC = 128 };

constexpr FpModes plain = {};
constexpr FpModes defaultNaN = {.DN = true};
constexpr FpModes flush = {.flush = true};
constexpr FpModes alternate = {.AH = true};
constexpr FpModes flushInputs = {.FIZ = true};
constexpr FpModes down = {.rounding = Rounding::TowardsMinus};
constexpr FpModes up = {.rounding = Rounding::TowardsPlus};
constexpr FpModes towardsZero = {.rounding = Rounding::TowardsZero};
// ToOdd makes setModes() select currentBf16 rather than a scalar instance. DN and flush then reach
// the operation through the context alone.
constexpr FpModes toOdd = {.rounding = Rounding::ToOdd, .flush = true};

// One row of a table. The names continue each other in places, so a row may need the one above it
// to be understood.
struct Rule {
    const char *name;
    FpModes modes;
    // Runs after the modes are set, and returns the pattern widened to 64 bits whatever the
    // format.
    std::function<std::uint64_t(TestUnit &)> compute;
    std::uint64_t result;
    std::uint32_t flags;
};

// Runs the rows in order on one unit. State that setModes() doesn't write, such as AHP, therefore
// passes from row to row unless the row restores it.
void check(const std::vector<Rule> &rules)
{
    TestUnit unit;
    for (const Rule &rule : rules) {
        unit.setModes(rule.modes);
        // Drops flags that are still set, so that those read after the operation belong to this
        // row.
        unit.takeFlags();
        const std::uint64_t result = rule.compute(unit);
        EXPECT_EQ(result, rule.result) << std::hex << rule.name << ": got " << result << ", right is " << rule.result;
        const std::uint32_t flags = unit.takeFlags();
        EXPECT_EQ(flags, rule.flags) << std::hex << rule.name << ": raised " << flags << ", right is " << rule.flags;
    }
}

// The argument is pasted behind a dot, so it has to be a member call. The instance is looked up
// when the lambda runs, not when the table is built. The cast keeps the sign of a negative
// integer: logb(1) is compared with -149 widened in the same way.
#define F64(operation) [](TestUnit &unit) -> std::uint64_t { return static_cast<std::uint64_t>(unit.instance->of<DoublePrecision>().operation); }
#define F32(operation) [](TestUnit &unit) -> std::uint64_t { return static_cast<std::uint64_t>(unit.instance->of<SinglePrecision>().operation); }
#define F16(operation) [](TestUnit &unit) -> std::uint64_t { return static_cast<std::uint64_t>(unit.instance->of<HalfPrecision>().operation); }
// Conversions are members of the context, not of an instance, and take their rounding as an
// argument. A row for another direction names it twice, in the modes and in the call.
#define CONVERSION(operation) [](TestUnit &unit) -> std::uint64_t { return unit.context.operation; }

// The last two rows share their operands: (1 - 2^-24) * 2^-126 lies in the middle between the
// largest denormal and 2^-126. It rounds to the even neighbour, 0x00800000, yet underflow is
// raised because the exact product was below the normal range. With flushing the same product
// gives 0 and UFC without IXC.
TEST(RulesTest, Products)
{
    check({
        {"infinity times zero is 2 in the extended product", plain, F32(mulX(0xFF800000, 0x00000000)), 0xC0000000, None},
        {"a flushed denormal is a zero for the extended product", flush, F32(mulX(0x00000001, 0x7F800000)), 0x40000000, IDC},
        {"FIZ doesn't flush half precision", flushInputs, F16(mulX(0x0001, 0x7C00)), 0x7C00, None},
        {"an infinite product hides no quiet NaN with alternate handling", alternate, F32(mulAdd(0x7F800000, 0, 0x7FC00009)), 0x7FC00009, None},
        {"a flushed product has no inexact", flush, F32(mul(0x3F7FFFFF, 0x00800000)), 0, UFC},
        {"the product that rounds up to a normal number was tiny before", plain, F32(mul(0x3F7FFFFF, 0x00800000)), 0x00800000, UFC | IXC},
    });
}

// The steps are 2 - a * b and (3 - a * b) / 2. For 0x3EA9 and 0x3F35 the product is 3145725 /
// 2^20, which is 3 / 2^20 less than 3. Half of that is 24 * 2^-24, the denormal 0x0018.
TEST(RulesTest, NewtonSteps)
{
    // Halving has to come before the range check. In the row with 0xC1400000 (-12) the difference
    // is about 1.4 * 2^128, too large for single precision, but half of it is 0x7F33C575. With
    // 2^127 as both operands even the half is about -2^253, so that row overflows.
    check({
        {"infinity times zero leaves 2", plain, F32(recipStepFusedAlt(0x7F800000, 0x80000000)), 0x40000000, None},
        {"infinity times zero leaves 1.5", plain, F64(rsqrtStepFusedAlt(0, 0xFFF0000000000000)), 0x3FF8000000000000, None},
        {"the square root's step halves once more", plain, F16(rsqrtStepFusedAlt(0x3EA9, 0x3F35)), 0x0018, None},
        {"a NaN is negated with the first operand", plain, F32(rsqrtStepFusedAlt(0x7FE00000, 0x3F800000)), 0xFFE00000, None},
        {"alternate handling keeps the NaN's sign", alternate, F32(rsqrtStepFusedAlt(0x7FE00000, 0x3F800000)), 0x7FE00000, None},
        {"alternate handling reports no signalling NaN", alternate, F32(recipStepFusedAlt(0x7F800001, 0x3F800000)), 0x7FC00001, None},
        {"alternate handling reports no overflow", alternate, F32(rsqrtStepFusedAlt(0x7F000000, 0x7F000000)), 0xFF800000, None},
        {"without it overflow is reported", plain, F32(rsqrtStepFusedAlt(0x7F000000, 0x7F000000)), 0xFF800000, OFC | IXC},
        {"a difference that is too large before it is halved", plain, F32(rsqrtStepFusedAlt(0xC1400000, 0x7DEFB1F1)), 0x7F33C575, IXC},
        {"an exact zero is negative when rounding down", down, F32(rsqrtStepFusedAlt(0x3FC00000, 0x40000000)), 0x80000000, None},
        {"rounded after each operation", plain, F32(rsqrtStep(0x3F800000, 0x3F800000)), 0x3F800000, None},
        {"infinity times zero, rounded after each operation", plain, F16(recipStep(0xFC00, 0x0000)), 0x4000, None},
        {"standard steps flush their operands", plain, F32(recipStep(0x00000001, 0x7F800000)), 0x40000000, IDC},
    });
}

// The last argument of sumOfProducts chooses between fused (true) and chained products. The first
// factor is multiplied by the third and the second by the fourth: 1 * 3 + 2 * 4 = 11, which is
// 0x4980, where neighbours would give 14.
TEST(RulesTest, AlternateAndBFloat16Arithmetic)
{
    // The square of 0x3F800001 is 1 + 2^-22 + 2^-46. Rounding up would give 0x3F800003, as the
    // chained row does with IXC, but the fused row drops the 2^-46 and raises nothing. Rounding to
    // odd turns 1 + 2^-30 into 0x3F800001, since the lower neighbour 0x3F800000 is even.
    check({
        {"the alternate sum flushes a tiny result in any mode", alternate, F32(mulAddAlt(0x00800000, 0x3F000000, 0)), 0, None},
        {"without alternate handling it is an ordinary sum", plain, F32(mulAddAlt(0x00800000, 0x3F000000, 0)), 0x00400000, None},
        {"a signalling NaN gives the default NaN quietly", plain, F32(addQuiet(0x7F800001, 0x3F800000)), 0x7FC00000, None},
        {"opposite infinities too", alternate, F32(addQuiet(0x7F800000, 0xFF800000)), 0xFFC00000, None},
        {"a denormal is a zero for the quiet product", plain, F32(mulQuiet(0x80400000, 0x40000000)), 0x80000000, None},
        {"a quiet overflow", towardsZero, F32(mulQuiet(0x7F7FFFFF, 0x40000000)), 0x7F7FFFFF, None},
        {"lost bits make the last one odd", toOdd, F32(addQuiet(0x3F800000, 0x30800000)), 0x3F800001, None},
        {"rounding to odd overflows to infinity", toOdd, F32(mulQuiet(0x71800000, 0x71800000)), 0x7F800000, None},
        {"the first factor belongs to the third", plain, F16(sumOfProducts(0x3C00, 0x4000, 0x4200, 0x4400, true)), 0x4980, None},
        {"the signalling NaN wins over an earlier quiet one", plain, F16(sumOfProducts(0x7E01, 0x3C00, 0x3C00, 0x7D00, true)), 0x7F00, None},
        {"an invalid product is quiet", plain, F32(sumOfProducts(0, 0x3F800000, 0x7F800000, 0x3F800000, false)), 0x7FC00000, None},
        {"fused products keep only the format's precision", up, F32(sumOfProducts(0x3F800001, 0, 0x3F800001, 0, true)), 0x3F800002, None},
        {"chained products round and report", up, F32(sumOfProducts(0x3F800001, 0, 0x3F800001, 0, false)), 0x3F800003, IXC},
    });
}

// A true equality fills the format's width with ones, so half precision gives 0xFFFF and not 64
// ones. relation() gives 0 for equal operands, 1 if the first is greater (-1 against -2) and 2 if
// one is a NaN. A quiet NaN raises IOC there but not in compareEqual().
TEST(RulesTest, ComparisonsThatGiveAMask)
{
    check({
        {"zeros are equal", plain, F16(compareEqual(0x8000, 0x0000)), 0xFFFF, None},
        {"a quiet NaN equals nothing, itself included", plain, F32(compareEqual(0x7FC00000, 0x7FC00000)), 0, None},
        {"a signalling NaN is invalid for equality", plain, F64(compareEqual(0x7FF0000000000001, 0)), 0, IOC},
        {"denormals are flushed", flush, F32(compareEqual(1, 0)), 0xFFFFFFFF, IDC},
        {"-0 is not less than +0", plain, F32(relation(0x80000000, 0)), 0, None},
        {"negative numbers", plain, F32(relation(0xBF800000, 0xC0000000)), 1, None},
        {"the relation of a NaN", plain, F32(relation(0x7FC00000, 0x3F800000)), 2, IOC},
        {"the relation in standard modes flushes", plain, F32(relation(1, 0, false)), 0, IDC},
    });
}

// The bounded rounding returns a floating-point number, so an integer out of range shows as -2^31
// (0xCF000000) or -2^63 (0xC3E0000000000000). 2^31 itself is already one too large, while -2^31
// fits and raises nothing. logb() returns an integer of the format's width: infinity gives 0x7FFF
// in half precision, and zero gives the least 64-bit integer in double precision.
TEST(RulesTest, IntegersAndExponents)
{
    check({
        {"what doesn't fit 32 bits becomes the least integer", plain, F32(roundToIntegralBounded(0x4F000000, Rounding::TiesToEven, 32)), 0xCF000000, IOC},
        {"the least integer fits", plain, F32(roundToIntegralBounded(0xCF000000, Rounding::TiesToEven, 32)), 0xCF000000, None},
        {"a bounded result is inexact if it changed", plain, F64(roundToIntegralBounded(0x3FF8000000000000, Rounding::TowardsZero, 64)), 0x3FF0000000000000, IXC},
        {"a NaN has no integral value in 64 bits", plain, F64(roundToIntegralBounded(0x7FF8000000000000, Rounding::TiesToEven, 64)), 0xC3E0000000000000, IOC},
        {"a signalling NaN isn't integral", defaultNaN, F32(roundToIntegral(0x7F800001, Rounding::TiesToEven, true)), 0x7FC00000, IOC},
        {"inexact can be suppressed", plain, F32(roundToIntegral(0x40200000, Rounding::TiesAway, true)), 0x40400000, None},
        {"the exponent of a denormal", plain, F32(logb(1)), static_cast<std::uint64_t>(-149), None},
        {"zero has no exponent", plain, F64(logb(0)), 0x8000000000000000, IOC},
        {"infinity has the largest", plain, F16(logb(0xFC00)), 0x7FFF, None},
        {"a negative number has no root", plain, F16(sqrt(0x8001)), 0x7E00, IOC},
        {"-0 is its own root", plain, F64(sqrt(0x8000000000000000)), 0x8000000000000000, None},
    });
}

// Instructions that help to compute exponential and trigonometric functions
TEST(RulesTest, ExponentialAndTrigonometricSteps)
{
    // For single precision, the low 6 bits of expAccel's operand select the fraction and the 8
    // above them are the exponent: 0x1FE0 is exponent 127 with fraction 32, so 2^(32/64), the
    // square root of 2. Half precision splits 5 and 5: 0xFD23 leaves exponent 9 and fraction 3
    // once the upper bits are dropped. In the last row 2 * |-3| is 6, and the cosine's coefficient
    // -0.5 makes it 5.5.
    check({
        {"a power of two with a fraction from the table", plain, F32(expAccel(0x1FE0)), 0x3FB504F3, None},
        {"half precision has 32 fractions", plain, F16(expAccel(0x03FF)), 0x7FD4, None},
        {"bits above the exponent don't count", plain, F16(expAccel(0xFD23)), 0x2445, None},
        {"the square takes its sign from the second operand", plain, F32(trigStartMul(0x40400000, 1)), 0xC1100000, None},
        {"selecting one", plain, F32(trigSelect(0x7F800001, 3)), 0xBF800000, None},
        {"selecting a NaN changes its sign", plain, F32(trigSelect(0x7F800001, 2)), 0xFF800001, None},
        {"but not with alternate handling", alternate, F32(trigSelect(0x7F800001, 2)), 0x7F800001, None},
        {"a negative operand takes the cosine's coefficient", plain, F32(trigMulAdd(9, 0x40000000, 0xC0400000)), 0x40B00000, None},
    });
}

// Zeros of both signs compare equal, so a plain comparison can't choose between them and the sign
// needs a rule of its own. With alternate handling the second operand is taken instead, for two
// zeros as for a NaN, where even a quiet NaN raises IOC.
TEST(RulesTest, MaximumAndMinimum)
{
    // Flushing comes before the comparison and keeps the sign: 0x80000001 becomes -0, which is
    // greater than -1.
    check({
        {"+0 is greater than -0", plain, F32(max(0, 0x80000000)), 0, None},
        {"-0 is less than +0", plain, F32(min(0, 0x80000000)), 0x80000000, None},
        {"with alternate handling the second zero wins", alternate, F32(max(0, 0x80000000)), 0x80000000, None},
        {"a number wins over a quiet NaN", plain, F64(maxNumber(0x7FF8000000000000, 0x3FF0000000000000)), 0x3FF0000000000000, None},
        {"and reports that it is denormal", alternate, F32(maxNumber(0x7FC00000, 1)), 1, IDC},
        {"not over a signalling one", plain, F64(maxNumber(0x7FF0000000000001, 0x3FF0000000000000)), 0x7FF8000000000001, IOC},
        {"with alternate handling the second operand wins over a NaN", alternate, F32(max(0x7FC00001, 0x3F800000)), 0x3F800000, IOC},
        {"a flushed operand", flush, F32(max(0x80000001, 0xBF800000)), 0x80000000, IDC},
        {"negative numbers", plain, F16(min(0xBC00, 0xC000)), 0xC000, None},
    });
}

// Estimates are coarse even for exact reciprocals: 1/1 is 511/512 (0x3F7F8000), or 4095/4096 with
// alternate handling. They raise no IXC for that; it appears with an overflow, as for 1 / 2^-149.
TEST(RulesTest, Estimates)
{
    // recipExponent inverts the exponent field and clears the fraction: 8 has field 130, and 255 -
    // 130 = 125 is 0.25. Zero would give 255, the field of infinity, so it gets 254 instead.
    check({
        {"1/1", plain, F32(recipEstimate(0x3F800000)), 0x3F7F8000, None},
        {"1/1 with 12 bits", alternate, F32(recipEstimate(0x3F800000)), 0x3F7FF000, None},
        {"1/0", plain, F32(recipEstimate(0x80000000)), 0xFF800000, DZC},
        {"1/0 with alternate handling", alternate, F32(recipEstimate(0)), 0x7F800000, None},
        {"the reciprocal of a tiny number overflows", towardsZero, F32(recipEstimate(0x00000001)), 0x7F7FFFFF, OFC | IXC},
        {"the reciprocal of the largest number is a denormal", plain, F64(recipEstimate(0x7FEFFFFFFFFFFFFF)), 0x0004000000000000, None},
        {"unless it is flushed", flush, F64(recipEstimate(0x7FEFFFFFFFFFFFFF)), 0, UFC},
        {"1/sqrt(4)", plain, F32(rsqrtEstimate(0x40800000)), 0x3EFF8000, None},
        {"1/sqrt(2)", plain, F64(rsqrtEstimate(0x4000000000000000)), 0x3FE6900000000000, None},
        {"1/sqrt(1) with 12 bits", alternate, F32(rsqrtEstimate(0x3F800000)), 0x3F7FF000, None},
        {"1/sqrt(-1)", plain, F16(rsqrtEstimate(0xBC00)), 0x7E00, IOC},
        {"1/sqrt of the smallest denormal", plain, F16(rsqrtEstimate(0x0001)), 0x6BFC, None},
        {"the exponent of 1/8", plain, F32(recipExponent(0x41000000)), 0x3E800000, None},
        {"the exponent of 1/0", plain, F32(recipExponent(0)), 0x7F000000, None},
        {"the exponent of 1/infinity", plain, F32(recipExponent(0xFF800000)), 0x80000000, None},
    });
}

// The architecture defines the estimates of reciprocals and of reciprocal square roots by a search, which is repeated here. The mantissas
// of half precision are enough to reach each entry of the tables.
TEST(RulesTest, EstimatesAreThoseOfTheSearch)
{
    TestUnit unit;
    // Each index is one entry of both tables, so a failure names the entry.
    for (unsigned index = 0; index < 256; ++index) {
        // The input is the middle of the entry's interval, hence 2 * (256 + index) + 1, and the
        // outer + 1 and / 2 round to nearest. Index 0 gives 2^19 / 513 = 1022, then 1023 / 2 =
        // 511. The results run from 511 down to 256.
        const unsigned reciprocal = ((1u << 19) / (2 * (256 + index) + 1) + 1) / 2;
        // The operand is 1 + index / 256, with the index in the upper 8 of the 10 fraction bits.
        // Bit 8 of the reciprocal is the implicit one and is masked away: 511 leaves 255, so the
        // estimate of 1 is 0x3BFC.
        EXPECT_EQ(unit.instance->of<HalfPrecision>().recipEstimate(0x3C00 | index << 2), 0x3800 | (reciprocal & 0xFF) << 2) << index;

        // From 0.25 to 0.5 the exponent is odd.
        const bool odd = index < 128;
        // The middle of the interval in units of 1/1024. The lower half of the table covers 0.25
        // to 0.5 in steps of 1/512, the upper half 0.5 to 1 in steps of 1/256, which is why the
        // index is doubled there.
        const unsigned input = odd ? 2 * (128 + index) + 1 : 2 * (2 * index + 1);
        unsigned root = 512;
        // Finds the largest root with input * root * root < 2^28. For index 0 the input is 257 and
        // the search stops at 1022, because 257 * 1023 * 1023 is above 2^28. Starting at 512 is
        // low enough: the largest input, 1022, stops there at once.
        while (input * (root + 1) * (root + 1) < 1u << 28)
            ++root;
        // Seven bits of the index fill the top of the fraction. The eighth has already chosen the
        // exponent, 0x3400 for 0.25 or 0x3800 for 0.5.
        const std::uint16_t operand = (odd ? 0x3400 : 0x3800) | index % 128 << 3;
        EXPECT_EQ(unit.instance->of<HalfPrecision>().rsqrtEstimate(operand), 0x3C00 | ((root + 1) / 2 & 0xFF) << 2) << index;
    }
}

// Half precision has two encodings. With AHP the largest exponent holds ordinary numbers up to
// 131008 (0x7FFF), and there are no infinities or NaNs.
TEST(RulesTest, ConversionsBetweenFormats)
{
    // Wraps a conversion so that AHP is set just while it runs. setModes() doesn't touch AHP, so
    // without the reset it would leak into the rows below. The inner lambda copies convert because
    // it outlives this call.
    const auto inAlternativeHalf = [](std::function<std::uint64_t(FloatingPointContext &)> convert) {
        return [convert](TestUnit &unit) {
            unit.context.AHP = true;
            const std::uint64_t result = convert(unit.context);
            unit.context.AHP = false;
            return result;
        };
    };
    // 65520 is the middle between 65504 and 65536. It rounds to even, which is infinity in the
    // ordinary encoding and the number 65536 in the alternative one, both 0x7C00. 131040
    // (0x47FFF000) would round to 131072, beyond 0x7FFF, so it is invalid instead. NaN payloads
    // are aligned at the top: bit 13 of a single-precision NaN becomes bit 0 in half precision,
    // and the quiet bit is added.
    check({
        {"65520 rounds to infinity", plain, CONVERSION(convertF32ToF16(0x477FF000, Rounding::TiesToEven, false)), 0x7C00, OFC | IXC},
        {"and to a number without infinities", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x477FF000, Rounding::TiesToEven, false); }), 0x7C00, IXC},
        {"what is too large is invalid there", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x49742400, Rounding::TiesToEven, false); }), 0x7FFF, IOC},
        {"so is what rounds beyond the largest number", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x47FFF000, Rounding::TiesToEven, false); }), 0x7FFF, IOC},
        {"infinity too", plain, inAlternativeHalf([](auto &unit) { return unit.convertF64ToF16(0xFFF0000000000000, Rounding::TiesToEven, false); }), 0xFFFF, IOC},
        {"a NaN becomes zero there", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x7FC00000, Rounding::TiesToEven, false); }), 0, IOC},
        {"its largest exponent is an ordinary one", plain, inAlternativeHalf([](auto &unit) { return unit.convertF16ToF32(0x7C00, false); }), 0x47800000, None},
        {"some instructions insist on infinities", plain, inAlternativeHalf([](auto &unit) { return unit.convertF16ToF32(0x7C00, true); }), 0x7F800000, None},
        {"a NaN keeps its upper bits", plain, CONVERSION(convertF32ToF16(0xFF802000, Rounding::TiesToEven, true)), 0xFE01, IOC},
        {"and gets zeros below", plain, CONVERSION(convertF16ToF64(0x7C01, true)), 0x7FF8040000000000, IOC},
        {"the middle rounds to even in BFloat16", plain, CONVERSION(convertF32ToBF16(0x3F808000, Rounding::TiesToEven)), 0x3F80, IXC},
        {"and up", up, CONVERSION(convertF32ToBF16(0x3F808000, Rounding::TowardsPlus)), 0x3F81, IXC},
        {"but always to nearest with alternate handling", alternate, CONVERSION(convertF32ToBF16(0x3F808000, Rounding::TowardsPlus)), 0x3F80, None},
        {"alternate handling flushes a BFloat16 denormal", alternate, CONVERSION(convertF32ToBF16(0x80400000, Rounding::TiesToEven)), 0x8000, None},
    });
}

}
