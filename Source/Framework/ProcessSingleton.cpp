#include "Framework/ProcessSingleton.h"

#include "Platform/Memory.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <unordered_map>

#include <unistd.h>

// Every copy of the library reads this, so its layout only changes together with the version.
struct ProcessSingletonRegistry::Shared {
    struct Header {
        std::uint64_t size;
        std::uint32_t version;
        std::uint32_t tag;
        bool operator==(const Header &) const = default;
    };
    struct Entry {
        void *object;
        std::size_t size;
        std::size_t references;
    };

    static constexpr std::uint32_t version = 2, tag = 1916;

    Header header{sizeof(Shared), version, tag};
    std::unordered_map<std::string, Entry> entries;
    std::recursive_mutex lock; // making one object may need another
};

namespace {

using Shared = ProcessSingletonRegistry::Shared;

Shared &attachOrMake()
{
    // Not with EnvironmentVariables: their lock lives in this registry.
    const std::string variable = "QV_SINGLETON_REGISTRY_" + std::to_string(getpid());
    if (const char *value = std::getenv(variable.c_str())) {
        void *address = nullptr;
        int used = 0;
        if (std::sscanf(value, "%p%n", &address, &used) != 1 || value[used] || !address) {
            std::fprintf(stderr, "ERROR: Invalid environment var %s value: %s", variable.c_str(), value);
            std::exit(1);
        }
        // A program that replaces itself keeps its process id and environment, but not its memory.
        Shared::Header header;
        if (platform::readMemory(address, &header, sizeof header) && header == Shared::Header{sizeof(Shared), Shared::version, Shared::tag})
            return *static_cast<Shared *>(address);
    }
    auto *made = new Shared;
    char text[32];
    std::snprintf(text, sizeof text, "%p", static_cast<void *>(made));
    setenv(variable.c_str(), text, 1);
    return *made;
}

} // namespace

ProcessSingletonRegistry &ProcessSingletonRegistry::instance()
{
    static ProcessSingletonRegistry registry(attachOrMake());
    return registry;
}

void *ProcessSingletonRegistry::acquire(const std::string &name, std::size_t size, void *(*make)())
{
    std::lock_guard lock(shared.lock);
    auto found = shared.entries.find(name);
    if (found == shared.entries.end())
        found = shared.entries.emplace(name, Shared::Entry{make(), size, 0}).first;
    if (found->second.size != size) {
        std::fprintf(stderr, "FATAL ERROR: KORVEX - ObjectRegistry \"type mismatch\" of %s\n", name.c_str());
        std::abort();
    }
    ++found->second.references;
    return found->second.object;
}

bool ProcessSingletonRegistry::release(const std::string &name)
{
    std::lock_guard lock(shared.lock);
    auto found = shared.entries.find(name);
    if (found == shared.entries.end() || --found->second.references)
        return false;
    shared.entries.erase(found);
    return true;
}
