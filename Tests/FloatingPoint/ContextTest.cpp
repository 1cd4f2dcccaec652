// Tests FloatingPointContext, by which a core calculates as its control registers say: rounding modes, trapped exceptions, and flags.
// TestUnit has a core's floating-point unit alone.

#include "TestUnit.h"

#include <gtest/gtest.h>

namespace {

TEST(ContextTest, PointsToTheInstancesOfTheModes)
{
    TestUnit unit;
    FloatingPointContext &context = unit.context;
    context.DN = context.FZ = context.FZ16 = true;
    context.RMode = Rounding::TowardsZero;
    context.selectImplementation();
    EXPECT_EQ(context.currentScalar, context.scalarInstance(true, true, true, Rounding::TowardsZero));
    EXPECT_EQ(context.currentScalar->of<SinglePrecision>().add(0x3F800000, 0x33800001), 0x3F800000u);
    EXPECT_EQ(context.scalarWith(Rounding::TowardsPlus).of<SinglePrecision>().add(0x3F800000, 0x33800001), 0x3F800001u);
    EXPECT_FALSE(context.currentScalar->of<SinglePrecision>().isVector);

    EXPECT_EQ(context.currentAdvSimd, context.advSimdInstance(true, Rounding::TiesToEven));
    EXPECT_EQ(context.currentAdvSimd->of<SinglePrecision>().add(0x7FC00001, 0), 0x7FC00000u);
    EXPECT_TRUE(context.currentAdvSimd->of<SinglePrecision>().isVector);
}

TEST(ContextTest, ExtendedBFloat16RoundsInTheCurrentMode)
{
    TestUnit unit;
    FloatingPointContext &context = unit.context;
    EXPECT_EQ(context.currentBf16->of<SinglePrecision>().addQuiet(0x3F800000, 0x30800000), 0x3F800001u); // rounds to odd
    context.EBF = true;
    context.selectImplementation();
    EXPECT_EQ(context.currentBf16->of<SinglePrecision>().addQuiet(0x3F800000, 0x30800000), 0x3F800000u);
    context.RMode = Rounding::TowardsPlus;
    context.selectImplementation();
    EXPECT_EQ(context.currentBf16->of<SinglePrecision>().addQuiet(0x3F800000, 0x30800000), 0x3F800001u);
}

TEST(ContextTest, AnEnabledExceptionTrapsAndLeavesTheFlagsAlone)
{
    TestUnit unit;
    unit.core.fpscrStatusMask = FloatingPointState::statusBits;
    unit.context.trapEnables = 1; // invalid operation

    unit.context.currentScalar->of<DoublePrecision>().compareSignaling(0x7FF8000000000000, 0);
    EXPECT_TRUE(unit.context.trapTaken());
    EXPECT_EQ(unit.core.getNZCV(), 0u);
    EXPECT_TRUE(unit.context.coreExceptionPending());

    unit.core.fpPendingTraps = 0;
    unit.context.currentAdvSimd->of<DoublePrecision>().compareSignaling(0x7FF8000000000000, 0);
    EXPECT_FALSE(unit.context.trapTaken());
    EXPECT_EQ(unit.core.getNZCV(), 0x30000000u);
    EXPECT_FALSE(unit.context.coreExceptionPending());
    EXPECT_EQ(unit.core.getFpscr(), 1u);
}

TEST(ContextTest, ComparisonsAndTheJavaScriptConversionWriteTheCoresFlags)
{
    TestUnit unit;
    const auto compare = [&](std::uint32_t a, std::uint32_t b) {
        unit.context.currentScalar->of<SinglePrecision>().compare(a, b);
        return unit.core.getNZCV() >> 28;
    };
    EXPECT_EQ(compare(0x3F800000, 0x40000000), 8u);
    EXPECT_EQ(compare(0x80000000, 0x00000000), 6u);
    EXPECT_EQ(compare(0xBF800000, 0xC0000000), 2u);
    EXPECT_EQ(compare(0x7FC00000, 0x3F800000), 3u);

    const struct {
        std::uint64_t operand;
        std::int32_t result;
        std::uint32_t nzcv, flags;
    } conversions[] = {
        {0x0000000000000000, 0, 4, 0},         {0x8000000000000000, 0, 0, 0}, {0xC1E0000000000000, INT32_MIN, 4, 0},
        {0x41E0000000000000, INT32_MIN, 0, 1}, {0x41F0000000100000, 1, 0, 1}, // 2^32 + 1
        {0xBFF8000000000000, -1, 0, 16},       {0x7FF0000000000000, 0, 0, 1},
    };
    unit.core.fpscrStatusMask = FloatingPointState::statusBits;
    for (const auto &conversion : conversions) {
        unit.core.writeFpscrStatus(0);
        EXPECT_EQ(unit.context.currentScalar->of<DoublePrecision>().toInt32JS(conversion.operand), conversion.result)
            << std::hex << conversion.operand;
        EXPECT_EQ(unit.core.getNZCV() >> 28, conversion.nzcv) << std::hex << conversion.operand;
        EXPECT_EQ(unit.core.getFpscr(), conversion.flags) << std::hex << conversion.operand;
    }
}

// An exact denormal result doesn't set the underflow flag, but it causes a trap if underflow is trapped.
TEST(ContextTest, AnExactTinyResultTrapsButSetsNoFlag)
{
    TestUnit unit;
    unit.context.currentScalar->of<SinglePrecision>().mul(0x00800000, 0x3F000000);
    EXPECT_EQ(unit.takeFlags(), 0u);
    unit.context.trapEnables = 8;
    unit.context.currentScalar->of<SinglePrecision>().mul(0x00800000, 0x3F000000);
    EXPECT_EQ(unit.core.fpTrapped, 8u);
}

// With FPCR.AH, a result that is flushed to zero is inexact, which can trap. Its underflow never traps, and sets its flag all the same.
TEST(ContextTest, AFlushedResultIsReportedThoughItsInexactnessTraps)
{
    TestUnit unit;
    unit.core.fpscrStatusMask = FloatingPointState::statusBits;
    unit.setModes({.flush = true, .AH = true});
    unit.context.trapEnables = 0x18; // underflow and inexact
    unit.instance->of<SinglePrecision>().mul(0x00800000, 0x3F000000);
    EXPECT_TRUE(unit.context.coreExceptionPending());
    EXPECT_EQ(unit.core.fpPendingTraps, 0x10u);
    EXPECT_EQ(unit.core.getFpscr(), 8u);
}

TEST(ContextTest, AVectorStopsAtTheElementThatTraps)
{
    TestUnit unit;
    unit.context.trapEnables = 2; // division by zero
    const std::uint32_t divisors[] = {0x3F800000, 0x40000000, 0, 0x3F800000};
    int element = 0;
    for (; element < 4; ++element) {
        unit.context.currentScalar->of<SinglePrecision>().div(0x3F800000, divisors[element]);
        if (unit.context.commitExceptionFlags())
            break;
    }
    EXPECT_EQ(element, 2);
}

} // namespace
