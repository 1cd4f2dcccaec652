// Tests the names of instruction categories, operations and results, as the codec gives them.

#include "Codec/Categories.h"
#include "Codec/Result.h"

#include <gtest/gtest.h>

using namespace Icodec;

// Operations are numbered within their category, and a number without a name still gets a text: in
// DpImm, 11 is eon and 12 is illegal. A hint may show its number instead, and DBG shows the lower
// four bits, so that 255 becomes dbg #0xf.
TEST(Categories, NameEveryOperation)
{
    const struct { unsigned category, operation; const char *name; } cases[] = {
        {DpImm, 11, "eon"}, {DpImm, 12, "*Illegal*GenericDpImmOperation"}, {ParallelAddsub, 24, "???"}, {Hint, 6, "hint #0x6"},
        {Hint, 17, "psb csync"}, {Hint, 128, "???"}, {Hint, 255, "dbg #0xf"}, {Unrecognised, 3, "*GenericUnrecognisedOperation*"},
        {201, 0, "*Illegal*MajorOpcodeForMinorOpcode"}, {TlbMaintenance, 31, "vmalls12e1is"}, {AutSigSrc2, 12, "pacga"},
    };
    for (const auto &test : cases)
        EXPECT_STREQ(genericEnumName(test.category, test.operation), test.name);
    EXPECT_STREQ(categoryName(Unrecognised), "gimop_unrecognised");
    // The way back, from a name to its number within the category.
    EXPECT_EQ(findOperation(Vexa3RegSame, "vdot"), 41);
}

TEST(Result, HasNames)
{
    EXPECT_STREQ(resultName(0x00010009), "Deprecated inside IT block");
    EXPECT_STREQ(resultName(0x30000000), "iee_unspecified");
    EXPECT_STREQ(resultName(0x520e0000), "iee_destdtnotf163264");
    EXPECT_STREQ(resultName(0x20000017), "*Illegal*EncodeError");
    // Here the name of a feature chooses the result.
    EXPECT_EQ(missingFeatureResult("hasCRC32"), 0x20000045u);
}
