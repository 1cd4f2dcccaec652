#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"
#include "Translator/CodeGeneratorMaker.h"

#include <functional>
#include <string>

// The code generators that a plug-in brings for one core. KORVEX_DISABLE_NEW_TRANSLATOR in the environment leaves them unused.
class CodeGeneratorSlot final : public CoreUnit, public CodeGeneratorMaker, private FactoryPluginLoader<kq::CorePlugin<CodeGeneratorMaker>>::Client {
public:
    // refuse is called with a message if a second plug-in appears.
    CodeGeneratorSlot(CoreState &core, kq::SimulationContext *context, std::function<void(const std::string &text)> refuse);
    ~CodeGeneratorSlot() override;

    // Null without a plug-in.
    std::unique_ptr<OpTranslator> make(InstructionSet instructionSet) override;

private:
    using Plugin = kq::CorePlugin<CodeGeneratorMaker>;
    void factoryAvailable(Plugin *plugin) override;

    CoreState &core;
    const std::function<void(const std::string &)> refuse;
    const bool isDisabled;
    Plugin *plugin = nullptr;
    CodeGeneratorMaker *maker = nullptr;
};
