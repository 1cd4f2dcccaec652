// Tests the variants of the GICv2 interrupt controller, which depend on the processor and on parameters.

#include "VGIC/Style.h"

#include "Framework/ParameterMap.h"

#include <gtest/gtest.h>

TEST(GICStyle, SaysWhatTheParametersChange)
{
    const kq::ParameterMap oneEdge{{"ppi_bitmask_present", "0x80000000"}, {"ppi_bitmask_level_sensitive", "0"}, {"core-impl-id", "0x12"}};
    const kq::ParameterMap nothing;
    const struct {
        const char *rule, *name;
        const kq::ParameterMap *parameters;
        std::uint16_t privateInputs;
        std::uint32_t configuration, interfaceId;
    } cases[] = {
        {"a processor's own", "pravo-dabro", nullptr, 0xF800, 0x7DC00000, 0x3901043B},
        {"parameters replace its private interrupts even if they aren't given", "pravo-dabro", &nothing, 0xFE00, 0x55540000, 0x3901043B},
        {"one private interrupt with an edge", "generic", &oneEdge, 0x8000, 0xC0000000, 0x12},
    };
    for (const auto &[rule, name, parameters, privateInputs, configuration, interfaceId] : cases) {
        const auto style = GICStyle::make(name, 2, 64, 8, 4, parameters);
        ASSERT_TRUE(style) << rule;
        EXPECT_EQ(style->privateInputs, privateInputs) << rule;
        EXPECT_EQ(style->privateConfiguration, configuration) << rule;
        EXPECT_EQ(style->interfaceId, interfaceId) << rule;
    }
    EXPECT_FALSE(GICStyle::make("Pravo-Dimor", 1, 64, 8)) << "names have one spelling";
}
