#include "Framework/ComponentWithSchedulerAccess.h"

#include "Framework/ComponentRegistry.h"
#include "Framework/Scheduler.h"
#include "Framework/SimulationContext.h"

#include <cstdio>
#include <stdexcept>

namespace kq {

SchedulerInterfaceForComponents *getSchedulerInterface(SimulationContext *context, const char *caller, const std::string &instance)
{
    auto missing = [&](const char *what) {
        std::printf("Fatal internal error: %s(instance=%s): %s!\n", caller, instance.c_str(), what);
        return nullptr;
    };
    if (!context)
        return missing("simulation context may not be NULL");
    if (!context->getInterfaceRegistry())
        return missing("global interface registry not available");
    auto *components = ComponentRegistry::of(context);
    if (!components)
        return missing("global component registry not available");
    auto *component = components->findComponent("scheduler");
    if (!component)
        return missing("global 'scheduler' component not available");
    using Scheduler = SchedulerInterfaceForComponents;
    auto *scheduler = component->ObtainInterface(Scheduler::interfaceName, Scheduler::interfaceRevision, nullptr);
    if (!scheduler)
        return missing("SchedulerInterfaceForComponents not available");
    return static_cast<Scheduler *>(scheduler);
}

ComponentWithSchedulerAccess::ComponentWithSchedulerAccess(const std::string &instanceName, SimulationContext *context)
    : Component(instanceName, context),
      scheduler(getSchedulerInterface(context, "ComponentWithSchedulerAccess::ComponentWithSchedulerAccess", getName()))
{
}

SchedulerInterfaceForComponents &ComponentWithSchedulerAccess::requireScheduler() const
{
    if (!scheduler)
        throw std::runtime_error(getHierarchicalName() + " needs a scheduler");
    return *scheduler;
}

} // namespace kq
