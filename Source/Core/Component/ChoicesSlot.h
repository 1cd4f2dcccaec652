#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"

#include <vector>

class CoreState;

// The place for plug-ins that say what a core does where the architecture leaves that open.
class ChoicesSlot final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<kq::CoreChoices>>::Client, private kq::ChoosingCore {
public:
    ChoicesSlot(CoreState &core, kq::SimulationContext *context);
    ~ChoicesSlot() override;

private:
    using Plugin = kq::CorePlugin<kq::CoreChoices>;

    void factoryAvailable(Plugin *plugin) override;

    // kq::ChoosingCore
    const char *getName() override;
    std::uint32_t getNumber() override;

    CoreState &core;
    struct Known {
        Plugin *plugin;
        kq::CoreChoices *choices;
    };
    std::vector<Known> known;
};
