#include "Framework/CAInterfaceRegistry.h"

#include <cstdio>
#include <string_view>

namespace zorvane {

CAInterface *CAInterfaceRegistry::ObtainInterface(const char *interfaceName, std::uint32_t revision, std::uint32_t *found)
{
    auto entry = entries.find(std::string_view(interfaceName ? interfaceName : ""));
    if (entry == entries.end())
        return nullptr;
    if (entry->second.revision < revision) {
        if (errorContext)
            std::fprintf(stderr, "Error: Newer revision '%u' of interface '%s' requested than available (%u).\n       %s", revision,
                         interfaceName, entry->second.revision, errorContext);
        return nullptr;
    }
    if (found)
        *found = entry->second.revision;
    return entry->second.interface;
}

void CAInterfaceRegistry::RegisterInterface(const char *interfaceName, std::uint32_t revision, CAInterface *interface)
{
    if (!interface || !interfaceName || !*interfaceName)
        return;
    auto [entry, isNew] = entries.try_emplace(interfaceName, Entry{revision, interface});
    if (!isNew && entry->second.revision <= revision)
        entry->second = {revision, interface};
}

void CAInterfaceRegistry::UnregisterInterface(const char *interfaceName)
{
    if (const auto entry = entries.find(std::string_view(interfaceName)); entry != entries.end())
        entries.erase(entry);
}

} // namespace zorvane
