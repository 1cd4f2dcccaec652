// Tests how the parameters of a product are translated to those of the general model from which it is built.

#include "Registry/CpuProfile.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using Row = ParameterOverride;

const Row baseRows[] = {
    {.name = "PA_SIZE", .isPublished = true, .value = 48},
    {.name = "RVBAR", .scope = Row::Scope::EachCore, .isPublished = true, .publicName = "RVBARADDR"},
    {.name = "has_el3", .kind = Row::Kind::Fixed, .value = 1},
};
const Row ownRows[] = {
    {.name = "PA_SIZE", .kind = Row::Kind::Fixed, .value = 40},
    {.name = "dcache-size", .isPublished = true, .value = 0x8000, .range = Row::Range{0x4000, 0x10000}, .description = "Size"},
    {.name = "CONFIG64", .scope = Row::Scope::EachThread, .isPublished = true},
};
constexpr CpuProfile::PortAlias aliases[] = {{"rvbar", "rvbaraddr"}};

struct CpuProfileTest : testing::Test {
    CpuProfile base{"", nullptr, baseRows, aliases};
    CpuProfile product{"QOR_Product", &base, ownRows};
};

ParameterRow parameter(const char *name)
{
    return number(name, 1, 0, -1, "general");
}

} // namespace

TEST_F(CpuProfileTest, AProductOffersWhatItPublishes)
{
    auto size = parameter("dcache-size");
    ASSERT_TRUE(product.publish(size, ""));
    EXPECT_EQ(size.defaultValue, 0x8000);
    EXPECT_EQ(size.maximum, 0x10000);
    EXPECT_STREQ(size.description, "Size");

    auto reset = parameter("RVBAR");
    ASSERT_TRUE(product.publish(reset, "cpu0"));
    EXPECT_STREQ(reset.name, "RVBARADDR");

    auto fixedBelow = parameter("PA_SIZE");
    EXPECT_TRUE(base.publish(fixedBelow, ""));
    EXPECT_FALSE(product.publish(fixedBelow, "")) << "the product's own line replaces the published one";
    auto unknown = parameter("has_el2");
    EXPECT_FALSE(product.publish(unknown, ""));
    EXPECT_EQ(product.findPortAlias("rvbar"), "rvbaraddr");
    EXPECT_EQ(product.findPortAlias("irq"), "irq");
}

TEST_F(CpuProfileTest, SettingsReachTheGeneralModelUnderItsNames)
{
    const kq::ParameterMap settings{{"cpu0.RVBARADDR", "0x100"}, {"cpu1.RVBAR", "1"}, {"nothing", "1"},
                                    {"cpu1.thread1.CONFIG64", "0"}, {"dcache-size", "0x4000"}};
    const CpuProfile::Cores cores{.count = 2, .threads = 2};
    kq::ParameterMap parameters = product.translate(settings, cores);
    product.addValues(parameters, cores, false);
    const std::map<std::string, std::string> expected{{"cpu0.RVBAR", "0x100"}, {"cpu1.thread1.CONFIG64", "0"},
                                                      {"dcache-size", "0x4000"}, {"PA_SIZE", "40"}, {"has_el3", "1"}};
    EXPECT_EQ(std::map(parameters.begin(), parameters.end()), expected);
    product.addValues(parameters, cores, true);
    EXPECT_EQ(parameters.valueOrEmpty("dcache-size"), "32768");
}

TEST_F(CpuProfileTest, SaysWhichSettingsContradictTheProduct)
{
    std::string warnings;
    product.checkFixedValues({{"PA_SIZE", "48"}, {"has_el3", "1"}, {"dcache-size", "1"}}, "top", std::identity(), {},
                             [&](const std::string &text) { warnings += text + "\n"; });
    EXPECT_EQ(warnings, "top.PA_SIZE=0x30: for QOR_Product value should be 0x28\n");
}
