#include "Framework/ClockSignal.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Host/Simulation.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

namespace {

struct Peripherals : testing::Test {
    std::unique_ptr<kq::Component> make(const std::string &model, const kq::ParameterMap &given = {})
    {
        const TargetInfoRegistryObject &found = *TargetInfoRegistry::findByName(model);
        kq::ParameterMap parameters = completeParameters(found, model, given, "top:unit");
        return found.create(&simulation, "top:unit", parameters);
    }
    host::Simulation simulation;
};

}

TEST_F(Peripherals, MakeATreeOfClocksFromText)
{
    auto master = make("MasterClock"), divider = make("ClockDivider", {{"mul", "0x1000000000"}, {"div", "2"}}), plain = make("ClockDivider"), timer = make("ClockTimer");
    kq::ClockSignal output;
    kq::connectPorts(master->findPort("clk_out"), divider->findPort("clk_in"));
    kq::connectPorts(divider->findPort("clk_out"), plain->findPort("clk_in"));
    kq::connectPorts(plain->findPort("clk_out"), output);
    EXPECT_EQ(output.rateInHz(), 0x800000000);
    EXPECT_TRUE(timer->findPortIfExists("timer_control"));
}

TEST_F(Peripherals, StandAlone)
{
    EXPECT_TRUE(make("Lirra")->findPortIfExists("qxbus_l3_s", 15));
    EXPECT_TRUE(make("PPUv1", {{"device_channels", "2"}})->findPortIfExists("devpactive"));
}
