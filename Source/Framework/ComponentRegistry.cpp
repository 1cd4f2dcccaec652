#include "Framework/ComponentRegistry.h"

#include "Framework/SimulationContext.h"

#include <cstring>
#include <string_view>

namespace kq {

ComponentRegistry *ComponentRegistry::of(SimulationContext *context)
{
    auto *services = context ? context->getInterfaceRegistry() : nullptr;
    return services ? static_cast<ComponentRegistry *>(services->ObtainInterface(interfaceName, 0, nullptr)) : nullptr;
}

zorvane::CAInterface *SimpleComponentRegistry::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    const bool isThis = std::strcmp(name, interfaceName) == 0 || std::strcmp(name, "zorvane.CAInterface") == 0;
    CAInterface *offered = revision != 0 ? nullptr : isThis ? this : findComponent(name);
    if (offered && found)
        *found = 0;
    return offered;
}

zorvane::CAInterface *SimpleComponentRegistry::findComponent(const char *name)
{
    auto entry = components.find(std::string_view(name));
    return entry == components.end() ? nullptr : entry->second.component;
}

void SimpleComponentRegistry::registerComponent(const char *name, zorvane::CAInterface *component)
{
    if (component)
        components[name] = {component, 0};
}

void SimpleComponentRegistry::unregisterComponent(const char *name)
{
    if (const auto entry = components.find(std::string_view(name)); entry != components.end())
        components.erase(entry);
}

int SimpleComponentRegistry::addReference(const char *name, int delta)
{
    auto entry = components.find(std::string_view(name));
    return entry == components.end() ? 0 : entry->second.references += delta;
}

} // namespace kq
