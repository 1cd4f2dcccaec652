#include "Core/Component/ChoicesSlot.h"

#include "Core/State/CoreState.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/CoreMemory.h"

ChoicesSlot::ChoicesSlot(CoreState &core, kq::SimulationContext *context)
    : Client(context, kq::CoreChoices::interfaceName)
    , core(core)
{
    if (Plugin *const latest = getLatestFactory())
        factoryAvailable(latest);
}

ChoicesSlot::~ChoicesSlot()
{
    for (const auto &[plugin, choices] : known)
        plugin->destroy(choices);
}

void ChoicesSlot::factoryAvailable(Plugin *plugin)
{
    kq::CoreChoices *const choices = plugin->create(*this);
    if (!choices)
        return;
    known.push_back({plugin, choices});
    core.unpredictablePolicy->reconsider([choices](const char *parameter, std::int64_t usual) { return choices->choose(parameter, usual); });
    core.requestCodeCacheFlush();
    if (core.memory) // null while the core is being built
        core.memory->dropAllMappings(); // mappings were made by the earlier choices
}

const char *ChoicesSlot::getName()
{
    return core.getInstanceName().c_str();
}

std::uint32_t ChoicesSlot::getNumber()
{
    return core.coreNumber;
}
