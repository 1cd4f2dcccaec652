#include "TestUnit.h"

#include <gtest/gtest.h>

#include <functional>

// The architecture's own rules, where IEEE 754 leaves the answer open or says something else.

namespace {

enum : std::uint32_t { None = 0, IOC = 1, DZC = 2, OFC = 4, UFC = 8, IXC = 16, IDC = 128 };

constexpr FpModes plain = {};
constexpr FpModes defaultNaN = {.DN = true};
constexpr FpModes flush = {.flush = true};
constexpr FpModes alternate = {.AH = true};
constexpr FpModes flushInputs = {.FIZ = true};
constexpr FpModes down = {.rounding = Rounding::TowardsMinus};
constexpr FpModes up = {.rounding = Rounding::TowardsPlus};
constexpr FpModes towardsZero = {.rounding = Rounding::TowardsZero};
constexpr FpModes toOdd = {.rounding = Rounding::ToOdd, .flush = true};

struct Rule {
    const char *name;
    FpModes modes;
    std::function<std::uint64_t(TestUnit &)> compute;
    std::uint64_t result;
    std::uint32_t flags;
};

void check(const std::vector<Rule> &rules)
{
    TestUnit unit;
    for (const Rule &rule : rules) {
        unit.setModes(rule.modes);
        unit.takeFlags();
        const std::uint64_t result = rule.compute(unit);
        EXPECT_EQ(result, rule.result) << std::hex << rule.name << ": got " << result << ", right is " << rule.result;
        const std::uint32_t flags = unit.takeFlags();
        EXPECT_EQ(flags, rule.flags) << std::hex << rule.name << ": raised " << flags << ", right is " << rule.flags;
    }
}

#define SCALAR(operation) [](TestUnit &unit) -> std::uint64_t { return unit.instance->operation; }
#define GENERAL(operation) [](TestUnit &unit) -> std::uint64_t { return unit.context.general->operation; }

TEST(RulesTest, Products)
{
    check({
        {"infinity times zero is 2 in the extended product", plain, SCALAR(mulXF32(0xFF800000, 0x00000000)), 0xC0000000, None},
        {"a flushed denormal is a zero for the extended product", flush, SCALAR(mulXF32(0x00000001, 0x7F800000)), 0x40000000, IDC},
        {"FIZ doesn't flush half precision", flushInputs, SCALAR(mulXF16(0x0001, 0x7C00)), 0x7C00, None},
        {"an infinite product hides no quiet NaN with alternate handling", alternate, SCALAR(mulAddF32(0x7F800000, 0, 0x7FC00009)), 0x7FC00009, None},
        {"a flushed product has no inexact", flush, SCALAR(mulF32(0x3F7FFFFF, 0x00800000)), 0, UFC},
        {"the product that rounds up to a normal number was tiny before", plain, SCALAR(mulF32(0x3F7FFFFF, 0x00800000)), 0x00800000, UFC | IXC},
    });
}

TEST(RulesTest, NewtonSteps)
{
    check({
        {"infinity times zero leaves 2", plain, SCALAR(recipStepFusedAltF32(0x7F800000, 0x80000000)), 0x40000000, None},
        {"infinity times zero leaves 1.5", plain, SCALAR(rsqrtStepFusedAltF64(0, 0xFFF0000000000000)), 0x3FF8000000000000, None},
        {"the square root's step halves once more", plain, SCALAR(rsqrtStepFusedAltF16(0x3EA9, 0x3F35)), 0x0018, None},
        {"a NaN is negated with the first operand", plain, SCALAR(rsqrtStepFusedAltF32(0x7FE00000, 0x3F800000)), 0xFFE00000, None},
        {"alternate handling keeps the NaN's sign", alternate, SCALAR(rsqrtStepFusedAltF32(0x7FE00000, 0x3F800000)), 0x7FE00000, None},
        {"alternate handling reports no signalling NaN", alternate, SCALAR(recipStepFusedAltF32(0x7F800001, 0x3F800000)), 0x7FC00001, None},
        {"alternate handling reports no overflow", alternate, SCALAR(rsqrtStepFusedAltF32(0x7F000000, 0x7F000000)), 0xFF800000, None},
        {"without it overflow is reported", plain, SCALAR(rsqrtStepFusedAltF32(0x7F000000, 0x7F000000)), 0xFF800000, OFC | IXC},
        {"a difference that is too large before it is halved", plain, SCALAR(rsqrtStepFusedAltF32(0xC1400000, 0x7DEFB1F1)), 0x7F33C575, IXC},
        {"an exact zero is negative when rounding down", down, SCALAR(rsqrtStepFusedAltF32(0x3FC00000, 0x40000000)), 0x80000000, None},
        {"rounded after each operation", plain, GENERAL(rsqrtStepF32(0x3F800000, 0x3F800000)), 0x3F800000, None},
        {"infinity times zero, rounded after each operation", plain, GENERAL(recipStepF16(0xFC00, 0x0000)), 0x4000, None},
        {"standard steps flush their operands", plain, GENERAL(recipStepF32(0x00000001, 0x7F800000)), 0x40000000, IDC},
    });
}

TEST(RulesTest, AlternateAndBFloat16Arithmetic)
{
    check({
        {"the alternate sum flushes a tiny result in any mode", alternate, SCALAR(mulAddAltF32(0x00800000, 0x3F000000, 0)), 0, None},
        {"without alternate handling it is an ordinary sum", plain, SCALAR(mulAddAltF32(0x00800000, 0x3F000000, 0)), 0x00400000, None},
        {"a signalling NaN gives the default NaN quietly", plain, SCALAR(addQuietF32(0x7F800001, 0x3F800000)), 0x7FC00000, None},
        {"opposite infinities too", alternate, SCALAR(addQuietF32(0x7F800000, 0xFF800000)), 0xFFC00000, None},
        {"a denormal is a zero for the quiet product", plain, SCALAR(mulQuietF32(0x80400000, 0x40000000)), 0x80000000, None},
        {"a quiet overflow", towardsZero, SCALAR(mulQuietF32(0x7F7FFFFF, 0x40000000)), 0x7F7FFFFF, None},
        {"lost bits make the last one odd", toOdd, SCALAR(addQuietF32(0x3F800000, 0x30800000)), 0x3F800001, None},
        {"rounding to odd overflows to infinity", toOdd, SCALAR(mulQuietF32(0x71800000, 0x71800000)), 0x7F800000, None},
        {"the first factor belongs to the third", plain, SCALAR(sumOfProductsF16(0x3C00, 0x4000, 0x4200, 0x4400, true)), 0x4980, None},
        {"the signalling NaN wins over an earlier quiet one", plain, SCALAR(sumOfProductsF16(0x7E01, 0x3C00, 0x3C00, 0x7D00, true)), 0x7F00, None},
        {"an invalid product is quiet", plain, SCALAR(sumOfProductsF32(0, 0x3F800000, 0x7F800000, 0x3F800000, false)), 0x7FC00000, None},
        {"fused products keep only the format's precision", up, SCALAR(sumOfProductsF32(0x3F800001, 0, 0x3F800001, 0, true)), 0x3F800002, None},
        {"chained products round and report", up, SCALAR(sumOfProductsF32(0x3F800001, 0, 0x3F800001, 0, false)), 0x3F800003, IXC},
    });
}

TEST(RulesTest, ComparisonsThatGiveAMask)
{
    check({
        {"zeros are equal", plain, GENERAL(compareEqualF16(0x8000, 0x0000, true)), 0xFFFF, None},
        {"a quiet NaN equals nothing, itself included", plain, GENERAL(compareEqualF32(0x7FC00000, 0x7FC00000, true)), 0, None},
        {"a signalling NaN is invalid for equality", plain, GENERAL(compareEqualF64(0x7FF0000000000001, 0, true)), 0, IOC},
        {"denormals are flushed", flush, GENERAL(compareEqualF32(1, 0, true)), 0xFFFFFFFF, IDC},
        {"-0 is not less than +0", plain, GENERAL(compareRelationF32(0x80000000, 0, true)), 0, None},
        {"negative numbers", plain, GENERAL(compareRelationF32(0xBF800000, 0xC0000000, true)), 1, None},
        {"the relation of a NaN", plain, GENERAL(compareRelationF32(0x7FC00000, 0x3F800000, true)), 2, IOC},
        {"the relation in standard modes flushes", plain, GENERAL(compareRelationF32(1, 0, false)), 0, IDC},
        {"unordered without an exception", plain, GENERAL(isUnorderedF64(0x7FF8000000000000, 0)), 1, None},
    });
}

TEST(RulesTest, IntegersAndExponents)
{
    check({
        {"what doesn't fit 32 bits becomes the least integer", plain, SCALAR(roundToIntegralBoundedF32(0x4F000000, Rounding::TiesToEven, 32)), 0xCF000000, IOC},
        {"the least integer fits", plain, SCALAR(roundToIntegralBoundedF32(0xCF000000, Rounding::TiesToEven, 32)), 0xCF000000, None},
        {"a bounded result is inexact if it changed", plain, SCALAR(roundToIntegralBoundedF64(0x3FF8000000000000, Rounding::TowardsZero, 64)), 0x3FF0000000000000, IXC},
        {"a NaN has no integral value in 64 bits", plain, SCALAR(roundToIntegralBoundedF64(0x7FF8000000000000, Rounding::TiesToEven, 64)), 0xC3E0000000000000, IOC},
        {"a signalling NaN isn't integral", defaultNaN, SCALAR(roundToIntegralF32(0x7F800001, Rounding::TiesToEven, true)), 0x7FC00000, IOC},
        {"inexact can be suppressed", plain, SCALAR(roundToIntegralF32(0x40200000, Rounding::TiesAway, true)), 0x40400000, None},
        {"the exponent of a denormal", plain, SCALAR(logbF32(1)), static_cast<std::uint64_t>(-149), None},
        {"zero has no exponent", plain, SCALAR(logbF64(0)), 0x8000000000000000, IOC},
        {"infinity has the largest", plain, SCALAR(logbF16(0xFC00)), 0x7FFF, None},
        {"a negative number has no root", plain, SCALAR(sqrtF16(0x8001)), 0x7E00, IOC},
        {"-0 is its own root", plain, SCALAR(sqrtF64(0x8000000000000000)), 0x8000000000000000, None},
    });
}

TEST(RulesTest, Accelerators)
{
    check({
        {"a power of two with a fraction from the table", plain, SCALAR(expAccelF32(0x1FE0)), 0x3FB504F3, None},
        {"half precision has 32 fractions", plain, SCALAR(expAccelF16(0x03FF)), 0x7FD4, None},
        {"bits above the exponent don't count", plain, SCALAR(expAccelF16(0xFD23)), 0x2445, None},
        {"the square takes its sign from the second operand", plain, SCALAR(trigStartMulF32(0x40400000, 1)), 0xC1100000, None},
        {"selecting one", plain, SCALAR(trigSelectF32(0x7F800001, 3)), 0xBF800000, None},
        {"selecting a NaN changes its sign", plain, SCALAR(trigSelectF32(0x7F800001, 2)), 0xFF800001, None},
        {"but not with alternate handling", alternate, SCALAR(trigSelectF32(0x7F800001, 2)), 0x7F800001, None},
        {"a negative operand takes the cosine's coefficient", plain, SCALAR(trigMulAddF32(9, 0x40000000, 0xC0400000)), 0x40B00000, None},
    });
}

TEST(RulesTest, MaximumAndMinimum)
{
    check({
        {"+0 is greater than -0", plain, GENERAL(maxF32(0, 0x80000000, 1, true)), 0, None},
        {"-0 is less than +0", plain, GENERAL(minF32(0, 0x80000000, 1, true)), 0x80000000, None},
        {"with alternate handling the second zero wins", alternate, GENERAL(maxF32(0, 0x80000000, 1, true)), 0x80000000, None},
        {"a number wins over a quiet NaN", plain, GENERAL(maxF64(0x7FF8000000000000, 0x3FF0000000000000, 2, true)), 0x3FF0000000000000, None},
        {"and reports that it is denormal", alternate, GENERAL(maxF32(0x7FC00000, 1, 2, true)), 1, IDC},
        {"not over a signalling one", plain, GENERAL(maxF64(0x7FF0000000000001, 0x3FF0000000000000, 2, true)), 0x7FF8000000000001, IOC},
        {"kind 0 gives the default NaN", plain, GENERAL(maxF32(0x7FC00001, 0x3F800000, 0, true)), 0x7FC00000, None},
        {"with alternate handling the second operand wins over a NaN", alternate, GENERAL(maxF32(0x7FC00001, 0x3F800000, 1, true)), 0x3F800000, IOC},
        {"a flushed operand", flush, GENERAL(maxF32(0x80000001, 0xBF800000, 1, true)), 0x80000000, IDC},
        {"negative numbers", plain, GENERAL(minF16(0xBC00, 0xC000, 1, true)), 0xC000, None},
    });
}

TEST(RulesTest, Estimates)
{
    check({
        {"1/1", plain, GENERAL(recipEstimateF32(0x3F800000, true)), 0x3F7F8000, None},
        {"1/1 with 12 bits", alternate, GENERAL(recipEstimateF32(0x3F800000, true)), 0x3F7FF000, None},
        {"1/0", plain, GENERAL(recipEstimateF32(0x80000000, true)), 0xFF800000, DZC},
        {"1/0 with alternate handling", alternate, GENERAL(recipEstimateF32(0, true)), 0x7F800000, None},
        {"the reciprocal of a tiny number overflows", towardsZero, GENERAL(recipEstimateF32(0x00000001, true)), 0x7F7FFFFF, OFC | IXC},
        {"the reciprocal of the largest number is a denormal", plain, GENERAL(recipEstimateF64(0x7FEFFFFFFFFFFFFF, true)), 0x0004000000000000, None},
        {"unless it is flushed", flush, GENERAL(recipEstimateF64(0x7FEFFFFFFFFFFFFF, true)), 0, UFC},
        {"1/sqrt(4)", plain, GENERAL(rsqrtEstimateF32(0x40800000, true)), 0x3EFF8000, None},
        {"1/sqrt(2)", plain, GENERAL(rsqrtEstimateF64(0x4000000000000000, true)), 0x3FE6900000000000, None},
        {"1/sqrt(1) with 12 bits", alternate, GENERAL(rsqrtEstimateF32(0x3F800000, true)), 0x3F7FF000, None},
        {"1/sqrt(-1)", plain, GENERAL(rsqrtEstimateF16(0xBC00, true)), 0x7E00, IOC},
        {"1/sqrt of the smallest denormal", plain, GENERAL(rsqrtEstimateF16(0x0001, true)), 0x6BFC, None},
        {"the exponent of 1/8", plain, GENERAL(recipExponentF32(0x41000000)), 0x3E800000, None},
        {"the exponent of 1/0", plain, GENERAL(recipExponentF32(0)), 0x7F000000, None},
        {"the exponent of 1/infinity", plain, GENERAL(recipExponentF32(0xFF800000)), 0x80000000, None},
    });
}

// The architecture defines the estimates by searches. Half precision has an index in each of its numbers.
TEST(RulesTest, EstimatesAreThoseOfTheSearch)
{
    TestUnit unit;
    for (unsigned index = 0; index < 256; ++index) {
        const unsigned reciprocal = ((1u << 19) / (2 * (256 + index) + 1) + 1) / 2;
        EXPECT_EQ(unit.context.general->recipEstimateF16(0x3C00 | index << 2, true), 0x3800 | (reciprocal & 0xFF) << 2) << index;

        // From 0.25 to 0.5 the exponent is odd.
        const bool odd = index < 128;
        const unsigned input = odd ? 2 * (128 + index) + 1 : 2 * (2 * index + 1);
        unsigned root = 512;
        while (input * (root + 1) * (root + 1) < 1u << 28)
            ++root;
        const std::uint16_t operand = (odd ? 0x3400 : 0x3800) | index % 128 << 3;
        EXPECT_EQ(unit.context.general->rsqrtEstimateF16(operand, true), 0x3C00 | ((root + 1) / 2 & 0xFF) << 2) << index;
    }
}

TEST(RulesTest, ConversionsBetweenFormats)
{
    const auto inAlternativeHalf = [](std::function<std::uint64_t(GeneralOperations &)> convert) {
        return [convert](TestUnit &unit) {
            unit.context.AHP = true;
            const std::uint64_t result = convert(*unit.context.general);
            unit.context.AHP = false;
            return result;
        };
    };
    check({
        {"65520 rounds to infinity", plain, GENERAL(convertF32ToF16(0x477FF000, Rounding::TiesToEven, false)), 0x7C00, OFC | IXC},
        {"and to a number without infinities", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x477FF000, Rounding::TiesToEven, false); }), 0x7C00, IXC},
        {"what is too large is invalid there", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x49742400, Rounding::TiesToEven, false); }), 0x7FFF, IOC},
        {"so is what rounds beyond the largest number", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x47FFF000, Rounding::TiesToEven, false); }), 0x7FFF, IOC},
        {"infinity too", plain, inAlternativeHalf([](auto &unit) { return unit.convertF64ToF16(0xFFF0000000000000, Rounding::TiesToEven, false); }), 0xFFFF, IOC},
        {"a NaN becomes zero there", plain, inAlternativeHalf([](auto &unit) { return unit.convertF32ToF16(0x7FC00000, Rounding::TiesToEven, false); }), 0, IOC},
        {"its largest exponent is an ordinary one", plain, inAlternativeHalf([](auto &unit) { return unit.convertF16ToF32(0x7C00, false); }), 0x47800000, None},
        {"some instructions insist on infinities", plain, inAlternativeHalf([](auto &unit) { return unit.convertF16ToF32(0x7C00, true); }), 0x7F800000, None},
        {"a NaN keeps its upper bits", plain, GENERAL(convertF32ToF16(0xFF802000, Rounding::TiesToEven, true)), 0xFE01, IOC},
        {"and gets zeros below", plain, GENERAL(convertF16ToF64(0x7C01, true)), 0x7FF8040000000000, IOC},
        {"the middle rounds to even in BFloat16", plain, GENERAL(convertF32ToBF16(0x3F808000, Rounding::TiesToEven)), 0x3F80, IXC},
        {"and up", up, GENERAL(convertF32ToBF16(0x3F808000, Rounding::TowardsPlus)), 0x3F81, IXC},
        {"but always to nearest with alternate handling", alternate, GENERAL(convertF32ToBF16(0x3F808000, Rounding::TowardsPlus)), 0x3F80, None},
        {"alternate handling flushes a BFloat16 denormal", alternate, GENERAL(convertF32ToBF16(0x80400000, Rounding::TiesToEven)), 0x8000, None},
    });
}

}
