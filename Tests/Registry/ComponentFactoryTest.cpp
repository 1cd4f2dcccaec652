#include "Registry/ComponentFactory.h"

#include "Framework/ClockSignal.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Host/Simulation.h"

#include <gtest/gtest.h>

TEST(ComponentFactory, MakesAClockTreeFromText)
{
    host::Simulation simulation;
    const auto dividers = kq::makeClockDividerFactory();
    auto master = kq::makeMasterClockFactory()->create("top:master", &simulation, {});
    auto divider = dividers->create("top:divider", &simulation, {{"mul", "0x1000000000"}, {"div", "2"}});
    auto plain = dividers->create("top:plain", &simulation, {});
    auto timer = kq::makeClockTimerFactory()->create("top:timer", &simulation, {});
    kq::ClockSignal output;
    kq::connectPorts(master->findPort("clk_out"), divider->findPort("clk_in"));
    kq::connectPorts(divider->findPort("clk_out"), plain->findPort("clk_in"));
    kq::connectPorts(plain->findPort("clk_out"), output);
    EXPECT_EQ(output.rateInHz(), 0x800000000);
    EXPECT_TRUE(timer->findPortIfExists("timer_control"));
}

TEST(ComponentFactory, DescribesTheParameters)
{
    const auto factory = kq::makeClockDividerFactory();
    const auto *description = factory->findDescription("");
    ASSERT_TRUE(description);
    EXPECT_EQ(description, factory->getDescription(0));
    EXPECT_STREQ(description->targetInfo.componentName, "ClockDivider");
    ASSERT_EQ(description->parameters.size(), 2u);
    EXPECT_STREQ(description->parameters[1].name, "div");
    EXPECT_EQ(factory->getDescription(1), nullptr);
    EXPECT_EQ(factory->findDescription("ClockDivider"), nullptr);
}
