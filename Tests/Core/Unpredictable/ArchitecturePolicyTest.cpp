// Tests what a model does where the architecture leaves a choice or says UNPREDICTABLE, as parameters and products decide.

#include "Core/Unpredictable/ArchitecturePolicy.h"
#include "Registry/Product.h"

#include <gtest/gtest.h>

namespace {

TEST(ArchitecturePolicy, TreatsAddressesThatAreNotSignExtendedAsConfigured)
{
    const struct { const char *rule; bool large; std::uint32_t mode; std::uint64_t address; bool accepted; std::uint64_t result; } cases[] = {
        {"refused", false, 0, 0x0001'0000'0000'0000, false, 0x0001'0000'0000'0000},
        {"sign-extended", false, 1, 0x0001'0000'0000'0000, true, 0xFFFF'0000'0000'0000},
        {"cleared above a clear sign bit", false, 1, 0xFF00'0000'0000'1000, true, 0x1000},
        {"kept", false, 2, 0x0001'0000'0000'0000, true, 0x0001'0000'0000'0000},
        {"already sign-extended", false, 0, 0xFFFF'0000'0000'1000, true, 0xFFFF'0000'0000'1000},
        {"within the large address size", true, 0, 0x000F'0000'0000'0000, true, 0x000F'0000'0000'0000},
    };
    for (const auto &c : cases) {
        ArchitectureChoices configuration;
        configuration.largeVirtualAddress = c.large;
        configuration.vncrUpperBitsMismatch = c.mode;
        std::uint64_t address = c.address;
        EXPECT_EQ(ArchitecturePolicy(configuration).acceptsUpperBits(address), c.accepted) << c.rule;
        EXPECT_EQ(address, c.result) << c.rule;
    }
}

TEST(ArchitecturePolicy, FaultsExclusivesByMemoryType)
{
    ArchitectureChoices configuration;
    configuration.exclusiveAbortMemtype = 1;
    EXPECT_EQ(ArchitecturePolicy(configuration).exclusiveToNonNormal(0), ExclusiveOutcome::ExternalAbort);
    EXPECT_EQ(ArchitecturePolicy(configuration).exclusiveToNonWriteback(0), ExclusiveOutcome::Allowed);
    configuration.exclusiveAbortMemtype = 2;
    configuration.hasUnsupportedExclusiveFault = true;
    EXPECT_EQ(ArchitecturePolicy(configuration).exclusiveToNonWriteback(0), ExclusiveOutcome::UnsupportedExclusiveFault);
}

TEST(ArchitecturePolicy, GivesReservedMemoryTypesTheMeaningOfTheProduct)
{
    using Attributes = MemoryAttributes;
    constexpr std::uint64_t normalWriteBack = 0xFFFFFFFF'000AAAAA;
    const struct { const char *rule; const char *product; std::uint32_t texCB; bool remapped; Attributes::Type type; std::uint32_t inner, shareability; } cases[] = {
        {"non-cacheable and shared", "QOR_Pravo-Gadrel", 9, false, Attributes::Normal, 0, Attributes::OuterShareable},
        {"write-back, shared as the descriptor says", "QOR_Pravo-Folby", 6, false, Attributes::Normal, 14, Attributes::NonShareable},
        {"only one has the meaning", "QOR_Pravo-Folby", 9, false, Attributes::Normal, 0, Attributes::NonShareable},
        {"Device", "QOR_Pravo-Halvo", 6, false, Attributes::DeviceNGnRnE, 0, Attributes::OuterShareable},
        {"also when remapped, whatever the upper bits of TEX", "QOR_Pravo-Halvo", 14, true, Attributes::DeviceNGnRnE, 0, Attributes::OuterShareable},
        {"what remapping says", "QOR_Pravo-Gadrel", 6, true, Attributes::Normal, 10, Attributes::NonShareable},
    };
    for (const auto &c : cases) {
        ArchitectureChoices configuration;
        chooseForProduct(*Product::find(c.product), configuration);
        ArchitecturePolicy policy(configuration);
        const Attributes found = decodeShortDescriptorType(c.texCB, false, c.remapped, normalWriteBack, &policy);
        EXPECT_EQ(found.type, c.type) << c.rule;
        EXPECT_EQ(found.inner, c.inner) << c.rule;
        EXPECT_EQ(found.shareability, c.shareability) << c.rule;
    }
}

TEST(ArchitecturePolicy, AdjustsMemoryAttributesAsTheProductDoes)
{
    using Attributes = MemoryAttributes;
    constexpr auto device = Attributes::DeviceNGRE, normal = Attributes::Normal;
    constexpr auto none = Attributes::NonShareable, inner = Attributes::InnerShareable, outer = Attributes::OuterShareable;
    const struct { const char *rule; const char *product; Attributes before, after; } cases[] = {
        {"write-back gets both hints", "QOR_Pravo-Folby", {normal, 0x12, 0x13}, {normal, 14, 3}},
        {"but not with write-back outside", "QOR_Pravo-Folby", {normal, 0x12, 0x12}, {normal, 0x12, 2}},
        {"write-through allocates on reads", "QOR_Pravo-Furno", {normal, 0x11, 0x10}, {normal, 9, 0}},
        {"there is no write-through", "QOR_Kavlo-Kiplo", {normal, 9, 10}, {normal, 0, 14}},
        {"Device memory is shared", "QOR_Vindar", {device, 0, 0, none}, {device, 0, 0, outer}},
        {"uncached memory is shared", "QOR_Vindar", {normal, 1, 2, none}, {normal, 0, 0, outer}},
        {"inner sharing is outer sharing", "QOR_Vindar", {normal, 2, 10, inner}, {normal, 14, 14, outer}},
        {"private memory stays so", "QOR_Vindar", {normal, 2, 2, none}, {normal, 14, 2, none}},
        {"cached inside only is uncached", "QOR_Pravo-Jarlo", {normal, 14, 1}, {normal, 0, 0}},
    };
    for (const auto &c : cases) {
        ArchitectureChoices configuration;
        chooseForProduct(*Product::find(c.product), configuration);
        Attributes attributes = c.before;
        ArchitecturePolicy(configuration).adjustMemoryAttributes(attributes);
        EXPECT_EQ(attributes, c.after) << c.rule;
    }
}

TEST(ArchitecturePolicy, SharesOutMemoryCopiesWithTheirSign)
{
    ArchitecturePolicy policy{ArchitectureChoices{}};
    EXPECT_EQ(policy.mopsCopyPrologueSize(0, 0, -1000), -100);
    EXPECT_EQ(policy.mopsCopyBlockSize(0, 0, -1000, 0), 64);
    EXPECT_EQ(policy.mopsCopyEpilogueSize(0, 0, -1000, 1), -110);
    EXPECT_EQ(policy.mopsCopyEpilogueSize(0, 0, -1000, 2), -1000);
    EXPECT_EQ(policy.mopsSetEpilogueSize(0, 100, 4), 16); // 110 aligned to 112, of which 11 aligned to 16
}

}
