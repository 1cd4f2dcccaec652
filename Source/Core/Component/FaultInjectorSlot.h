#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"

class CoreState;

// The place for a plug-in that injects faults into the core. Only the first plug-in is used.
class FaultInjectorSlot final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::FaultInjector>>::Client, private kq::FaultyCore {
public:
    FaultInjectorSlot(CoreState &core, zorvane::CAInterface &debugInterface, kq::SimulationContext *context);
    ~FaultInjectorSlot() override;

private:
    using Plugin = kq::CorePlugin<kq::FaultInjector>;

    void factoryAvailable(Plugin *newPlugin) override;

    // kq::FaultyCore
    const char *getName() override;
    std::uint32_t getNumber() override;
    zorvane::CAInterface &getDebugInterface() override { return debugInterface; }

    CoreState &core;
    zorvane::CAInterface &debugInterface;
    Plugin *plugin = nullptr;
    kq::FaultInjector *injector = nullptr;
};
