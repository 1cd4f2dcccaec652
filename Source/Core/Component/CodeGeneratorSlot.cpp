#include "Core/Component/CodeGeneratorSlot.h"

#include "Framework/EnvironmentVariables.h"
#include "Translator/OpTranslator.h"

#include <utility>

CodeGeneratorSlot::CodeGeneratorSlot(CoreState &core, kq::SimulationContext *context, std::function<void(const std::string &)> refuse)
    : Client(context, CodeGeneratorMaker::interfaceName)
    , core(core)
    , refuse(std::move(refuse))
    , isDisabled(kq::parseBoolString(EnvironmentVariables::get_env("KORVEX_DISABLE_NEW_TRANSLATOR").value_or("")).value_or(false))
{
}

CodeGeneratorSlot::~CodeGeneratorSlot()
{
    if (maker)
        plugin->destroy(maker);
}

void CodeGeneratorSlot::factoryAvailable(Plugin *newPlugin)
{
    if (plugin)
        return refuse("Failed to initialise a binary translator - Only one translator plugin can be loaded.");
    plugin = newPlugin;
    maker = plugin->create(core);
}

std::unique_ptr<OpTranslator> CodeGeneratorSlot::make(InstructionSet instructionSet)
{
    return maker && !isDisabled ? maker->make(instructionSet) : nullptr;
}
