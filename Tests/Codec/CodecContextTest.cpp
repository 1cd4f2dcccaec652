// Tests which instruction sets and features the codec derives from a variant of the architecture and its extensions.

#include "Codec/CodecContext.h"

#include <gtest/gtest.h>

using namespace Icodec;

TEST(CodecContext, ChoosesTheInstructionSet)
{
    const struct { const char *rule; unsigned variant; IsaMode wanted; bool exists; IsaMode chosen; } cases[] = {
        {"A32 comes first", 21, IsaMode::None, true, IsaMode::A32},
        {"the M profile has T32 only", 12, IsaMode::None, true, IsaMode::T32},
        {"64 bits only", 23, IsaMode::None, true, IsaMode::A64},
        {"... and no A32", 23, IsaMode::A32, false, IsaMode::None},
        {"all states can be asked for", 21, IsaMode::A64, true, IsaMode::A64},
        {"an unknown architecture has none", 40, IsaMode::None, false, IsaMode::None},
    };
    for (const auto &test : cases) {
        CodecContext context(test.variant, 24);
        EXPECT_EQ(context.selectIsa(test.wanted), test.exists) << test.rule;
        EXPECT_EQ(context.isa(), test.chosen) << test.rule;
    }
}

TEST(CodecContext, DerivesFeatures)
{
    const struct { const char *rule; unsigned variant, subVariant; IsaMode mode; Feature feature; bool expected; } cases[] = {
        {"version 7 has no CRC32", 10, 14, IsaMode::A32, hasCRC32, false},
        {"version 8 has", 21, 24, IsaMode::A32, hasCRC32, true},
        {"ADDW belongs to T32", 21, 24, IsaMode::A32, hasADDW, false},
        {"... where it exists", 21, 24, IsaMode::T32, hasADDW, true},
        {"... but not in version 6-M", 14, 0, IsaMode::T32, hasADDW, false},
        {"a rule that asks for a later feature", 21, 21, IsaMode::A32, hasCrypto, true},
        {"byte codes have no features", 21, 24, IsaMode::ByteCode, hasCLZ, false},
        {"no floating point in configuration 0", 21, 0, IsaMode::A32, hasDovoSingle, false},
        {"atomics since 8.1", 28, 24, IsaMode::A64, hasAtomics, true},
        {"... not before", 23, 24, IsaMode::A64, hasAtomics, false},
    };
    for (const auto &test : cases) {
        CodecContext context(test.variant, test.subVariant);
        ASSERT_TRUE(context.selectIsa(test.mode)) << test.rule;
        EXPECT_EQ(context.has(test.feature), test.expected) << test.rule;
    }
}

TEST(CodecContext, ExtensionsNeverTakeAway)
{
    CodecContext context(21, 24);
    const auto before = context.idWords;
    context.addExtension(6);    // division in T32, which is less than the architecture has
    EXPECT_EQ(context.idWords, before);
    context.addExtension(17);
    context.selectIsa(IsaMode::A64);
    EXPECT_TRUE(context.has(hasAtomics));
}

TEST(CodecContext, GuardsFloatSystemRegisters)
{
    EXPECT_FALSE(CodecContext(21, 0).canAccessFloatSystemRegister(1, true));
    EXPECT_TRUE(CodecContext(21, 24).canAccessFloatSystemRegister(7, true));
    EXPECT_FALSE(CodecContext(21, 24).canAccessFloatSystemRegister(7, false));
    EXPECT_FALSE(CodecContext(12, 16).canAccessFloatSystemRegister(0, true));
}
