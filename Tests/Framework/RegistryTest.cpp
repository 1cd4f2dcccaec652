// Tests how interfaces and plug-ins are registered and found by their names.

#include "Framework/Simulation.h"

#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/FactoryPluginLoader.h"

#include <gtest/gtest.h>

namespace {

struct Factory {};

struct Waiter : FactoryPluginLoader<Factory>::Client {
    Waiter(Simulation &simulation, std::string &log) : Client(&simulation, "SomePlugin"), log(log) {}
    void factoryAvailable(Factory *) override { log += "f"; }

    std::string &log;
};

} // namespace

TEST(CAInterfaceRegistry, KeepsTheNewestRevision)
{
    zorvane::CAInterfaceRegistry registry("r"), first("1"), second("2");
    registry.RegisterInterface("a", 2, &first);
    registry.RegisterInterface("a", 1, &second);
    std::uint32_t found = 0;
    EXPECT_EQ(registry.ObtainInterface("a", 1, &found), &first);
    EXPECT_EQ(found, 2u);
    registry.RegisterInterface("a", 2, &second);
    EXPECT_EQ(registry.ObtainInterface("a", 2, nullptr), &second);

    registry.setErrorContext("x");
    testing::internal::CaptureStderr();
    EXPECT_EQ(registry.ObtainInterface("a", 3, nullptr), nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Error: Newer revision '3' of interface 'a' requested than available (2).\n       x");
}

TEST(FactoryPluginLoader, PassesAFactoryToAllWhoWait)
{
    Simulation simulation;
    std::string log;
    {
        Waiter first(simulation, log), second(simulation, log);
        auto *shared = simulation.components.findComponent("SomePlugin");
        ASSERT_TRUE(shared);
        auto *loader = static_cast<kq::FactoryPluginInterface<Factory> *>(shared->ObtainInterface("SomePlugin", 0, nullptr));
        Factory factory;
        EXPECT_TRUE(loader->registerFactory(&factory, kq::pluginInterfaceHash, 11, 16, 26));
        EXPECT_EQ(log, "ff");

        testing::internal::CaptureStderr();
        EXPECT_FALSE(loader->registerFactory(&factory, nullptr, 11, 16, 25));
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "ERROR - Version mismatch - plugin is 11.16.25 but model is 11.16.26\n");

        testing::internal::CaptureStderr();
        EXPECT_FALSE(loader->registerFactory(&factory, "of old", 11, 16, 26));
        EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("ERROR - SomePlugin: Private interface hash mismatch - extension is \"of old\" but model is "));
        EXPECT_EQ(log, "ff");
    }
    EXPECT_EQ(simulation.components.findComponent("SomePlugin"), nullptr);
}

TEST(ComponentWithSchedulerAccess, FindsTheSchedulerOrSaysWhatIsMissing)
{
    Simulation simulation;
    simulation.components.unregisterComponent("scheduler");
    testing::internal::CaptureStdout();
    kq::ComponentWithSchedulerAccess early("top:timer", &simulation);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Fatal internal error: ComponentWithSchedulerAccess::ComponentWithSchedulerAccess(instance=timer): "
              "global 'scheduler' component not available!\n");
    EXPECT_EQ(early.getScheduler(), nullptr);

    simulation.components.registerComponent("scheduler", &simulation.scheduler);
    kq::ComponentWithSchedulerAccess component("top:timer", &simulation);
    EXPECT_EQ(component.getScheduler(), &simulation.scheduler);
}
