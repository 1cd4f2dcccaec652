// Tests the models that aren't processors, such as clocks and bus components, as platforms make them by their names.

#include "Debug/Oski.h"
#include "Framework/ClockSignal.h"
#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Framework/Version.h"
#include "Host/Simulation.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <vector>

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

TEST_F(Peripherals, SayWhatTheyAre)
{
    const struct {
        const char *name, *type, *version;
    } units[] = {{"PPUv1", "Peripheral", "unreleased"}, {"QXBusLogger", "Bus", "unreleased"}, {"QXBusExclusiveMonitor", "Bus", "unreleased"},
                 {"GICv3Consolidator", "Peripheral", quorinVersion}, {"GICv3InterruptTranslationService", "Peripheral", quorinVersion}};
    for (const auto &[name, type, version] : units) {
        const zorvane::OskiTargetInfo_t info = TargetInfoRegistry::findByName(name)->getParts(name, 1).front().makeTargetInfo();
        EXPECT_STREQ(info.componentType, type) << name;
        EXPECT_STREQ(info.version, version) << name;

        const auto unit = make(name);
        kq::OskiMap interfaces;
        unit->populateOskiMap(interfaces, "");
        auto &view = dynamic_cast<zorvane::Oski &>(*interfaces.at(unit->getName())->ObtainInterface("zorvane.Oski2", 0, nullptr));
        zorvane::OskiTargetInfo_t shown;
        EXPECT_EQ(view.OskiGetTargetInfo(&shown), zorvane::OskiStatusOk) << name;
        EXPECT_STREQ(shown.componentName, name);
        zorvane::OskiTargetFeatures_t features;
        EXPECT_EQ(view.OskiGetTargetFeatures(&features), zorvane::OskiStatusOk) << name;
        EXPECT_STREQ(features.targetName, name);
        std::vector<zorvane::OskiParameterInfo_t> parameters(info.parameterCount + 1);
        std::uint32_t count = 0;
        EXPECT_EQ(view.OskiGetParameters(0, parameters.size(), &count, parameters.data()), zorvane::OskiStatusOk) << name;
        EXPECT_EQ(count, info.parameterCount) << name;
    }
}

// For these old cores, the library only has descriptions: the models can't be made.
TEST(DescribedModels, HaveParametersButNoCore)
{
    constexpr struct {
        const char *name;
        std::size_t parameters, units;
    } cases[] = {{"QOR_Quesko", 23, 5}, {"QOR_Quilby", 19, 2}, {"QOR_Quivro", 23, 1}};
    for (const auto &[name, parameters, units] : cases) {
        const TargetInfoRegistryObject &model = *TargetInfoRegistry::findByName(name);
        const ModelParts parts = model.getParts(name, 1);
        EXPECT_EQ(parts.front().parameters.size(), parameters) << name;
        EXPECT_EQ(parts.size(), 1 + units) << name;
        kq::ParameterMap none;
        EXPECT_THROW(model.create(nullptr, name, none), std::runtime_error);
    }
}
