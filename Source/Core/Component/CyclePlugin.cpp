#include "Core/Component/CyclePlugin.h"

#include "Core/Component/CoreScheduler.h"

CyclePlugin::CyclePlugin(CoreScheduler &scheduler, kq::SimulationContext *context)
    : Client(context, "CPIPluginInterface")
    , scheduler(scheduler)
{
}

CyclePlugin::~CyclePlugin()
{
    if (calculator)
        plugin->destroyCalculator(calculator);
}

// The latest counts.
void CyclePlugin::factoryAvailable(CPIPluginFactory *factory)
{
    if (calculator)
        plugin->destroyCalculator(calculator);
    plugin = factory->getPlugin();
    calculator = plugin ? plugin->createCalculator(scheduler.getName()) : nullptr;
    scheduler.instructionCostsChanged();
}
