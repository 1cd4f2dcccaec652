#include "Core/Unpredictable/QORv8UnpredictablePolicy.h"

#include <gtest/gtest.h>

namespace {

TEST(QORv8UnpredictablePolicy, TreatsAddressesThatAreNotSignExtendedAsConfigured)
{
    const struct { const char *rule; bool large; std::uint32_t mode; std::uint64_t address; std::uint32_t outcome; std::uint64_t result; } cases[] = {
        {"refused", false, 0, 0x0001'0000'0000'0000, 7, 0x0001'0000'0000'0000},
        {"sign-extended", false, 1, 0x0001'0000'0000'0000, 0, 0xFFFF'0000'0000'0000},
        {"cleared above a clear sign bit", false, 1, 0xFF00'0000'0000'1000, 0, 0x1000},
        {"kept", false, 2, 0x0001'0000'0000'0000, 0, 0x0001'0000'0000'0000},
        {"already sign-extended", false, 0, 0xFFFF'0000'0000'1000, 0, 0xFFFF'0000'0000'1000},
        {"within the large address size", true, 0, 0x000F'0000'0000'0000, 0, 0x000F'0000'0000'0000},
    };
    for (const auto &c : cases) {
        QORv8UnpredictableConfiguration configuration;
        configuration.largeVirtualAddress = c.large;
        configuration.vncrUpperBitsMismatch = c.mode;
        std::uint64_t address = c.address;
        EXPECT_EQ(QORv8UnpredictablePolicy(configuration).checkAddressUpperBits(address), c.outcome) << c.rule;
        EXPECT_EQ(address, c.result) << c.rule;
    }
}

TEST(QORv8UnpredictablePolicy, FaultsExclusivesByMemoryType)
{
    QORv8UnpredictableConfiguration configuration;
    configuration.exclusiveAbortMemtype = 1;
    EXPECT_EQ(QORv8UnpredictablePolicy(configuration).exclusiveToNonNormal(0), 2u);
    EXPECT_EQ(QORv8UnpredictablePolicy(configuration).exclusiveToNonWriteback(0), 0u);
    configuration.exclusiveAbortMemtype = 2;
    configuration.hasUnsupportedExclusiveFault = true;
    EXPECT_EQ(QORv8UnpredictablePolicy(configuration).exclusiveToNonWriteback(0), 1u);
}

TEST(QORv8UnpredictablePolicy, SharesOutMemoryCopiesWithTheirSign)
{
    QORv8UnpredictablePolicy policy{QORv8UnpredictableConfiguration{}};
    EXPECT_EQ(policy.mopsCopyPrologueSize(0, 0, -1000), -100);
    EXPECT_EQ(policy.mopsCopyBlockSize(0, 0, -1000, 0), 64);
    EXPECT_EQ(policy.mopsCopyEpilogueSize(0, 0, -1000, 1), -110);
    EXPECT_EQ(policy.mopsCopyEpilogueSize(0, 0, -1000, 2), -1000);
    EXPECT_EQ(policy.mopsSetEpilogueSize(0, 100, 4), 16); // 110 aligned to 112, of which 11 aligned to 16
}

}
