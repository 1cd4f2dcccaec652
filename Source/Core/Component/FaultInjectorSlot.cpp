#include "Core/Component/FaultInjectorSlot.h"

#include "Core/State/CoreState.h"

FaultInjectorSlot::FaultInjectorSlot(CoreState &core, zorvane::CAInterface &debugInterface, kq::SimulationContext *context)
    : Client(context, kq::FaultInjector::interfaceName)
    , core(core)
    , debugInterface(debugInterface)
{
}

FaultInjectorSlot::~FaultInjectorSlot()
{
    if (injector)
        plugin->destroy(injector);
}

void FaultInjectorSlot::factoryAvailable(Plugin *newPlugin)
{
    if (!injector && (injector = newPlugin->create(*this)))
        plugin = newPlugin;
}

const char *FaultInjectorSlot::getName()
{
    return core.getInstanceName().c_str();
}

std::uint32_t FaultInjectorSlot::getNumber()
{
    return core.coreNumber;
}
