#include "Framework/SharedInterfaceRegistry.h"

#include "Framework/ComponentRegistry.h"

namespace kq {

static constexpr const char *registryInterface = "zorvane.CAInterfaceRegistry";

SharedInterfaceRegistry::SharedInterfaceRegistry(SimulationContext *context, const char *name) : components(ComponentRegistry::of(context))
{
    if (!components)
        return;
    if (auto *present = components->findComponent(name)) {
        registry = static_cast<zorvane::CAInterfaceRegistry *>(present->ObtainInterface(registryInterface, 0, nullptr));
    } else {
        registry = new zorvane::CAInterfaceRegistry(name);
        registry->RegisterInterface("zorvane.CAInterface", 0, registry);
        registry->RegisterInterface(registryInterface, 0, registry);
        components->registerComponent(name, registry);
    }
    if (registry)
        components->addReference(name, 1);
}

SharedInterfaceRegistry::~SharedInterfaceRegistry()
{
    if (!registry || components->addReference(registry->getName(), -1) != 0)
        return;
    components->unregisterComponent(registry->getName());
    delete registry;
}

} // namespace kq
