#pragma once

#include "Core/CoreUnit.h"
#include "Framework/CorePlugins.h"

#include <functional>
#include <memory>
#include <string>

class CoreState;
class OpTranslator;
enum class InstructionSet : std::uint32_t;

// Translates the code of a core in place of the library's own code generator. A plug-in that brings one is built with the
// insides of the library, and hands it over with kq::registerPlugin() before the core runs.
class CodeGeneratorMaker {
public:
    static constexpr const char *interfaceName = "TranslatorPluginInterface";
    using Core = CoreState;

    virtual ~CodeGeneratorMaker() = default;
    virtual std::unique_ptr<OpTranslator> make(InstructionSet instructionSet) = 0;
};

// Where a core keeps it. KORVEX_DISABLE_NEW_TRANSLATOR in the environment leaves it unused.
class CodeGeneratorSlot final : public CoreUnit, private FactoryPluginLoader<kq::CorePlugin<CodeGeneratorMaker>>::Client {
public:
    // A second one is refused, with a text.
    CodeGeneratorSlot(CoreState &core, kq::SimulationContext *context, std::function<void(const std::string &text)> refuse);
    ~CodeGeneratorSlot() override;

    // Null without one.
    std::unique_ptr<OpTranslator> make(InstructionSet instructionSet);

private:
    using Plugin = kq::CorePlugin<CodeGeneratorMaker>;
    void factoryAvailable(Plugin *plugin) override;

    CoreState &core;
    const std::function<void(const std::string &)> refuse;
    const bool isDisabled;
    Plugin *plugin = nullptr;
    CodeGeneratorMaker *maker = nullptr;
};
