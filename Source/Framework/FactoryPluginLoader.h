#pragma once

#include "Framework/SharedInterfaceRegistry.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <vector>

namespace kq {

// Identifies everything that plug-ins and the library call in each other. It has to change with each declaration in the headers that they
// share; Tests/Structure/PluginInterfaceTest.cpp tells the new value.
inline constexpr const char *pluginInterfaceHash = "92e05324b4e272ba44202d7d6b9d287d";

// The interface by which a plug-in registers its factory. Plug-ins find it under the interface's name, in the simulation's shared registry
// of the same name.
template<class Factory>
class FactoryPluginInterface : public zorvane::CAInterface {
public:
    // False when the plug-in was made for another version of the library, or with other headers.
    virtual bool registerFactory(Factory *factory, const char *interfaceHash, int major, int minor, int patch) = 0;
};

// Refuses a plug-in that doesn't fit, with a message.
bool doesPluginFit(const char *interfaceName, const char *interfaceHash, int major, int minor, int patch);

} // namespace kq

// Passes a plug-in's factory on to all objects of the simulation that wait for one. It exists as long as there are such objects.
template<class Factory>
class FactoryPluginLoader final : public kq::FactoryPluginInterface<Factory> {
public:
    // Base of an object that waits for a factory. Factories that were handed over before it was made don't reach it, unless it
    // asks for the latest.
    class Client {
    public:
        virtual void factoryAvailable(Factory *factory) = 0;

    protected:
        Client(kq::SimulationContext *context, const char *interfaceName);
        virtual ~Client();
        Factory *getLatestFactory() const { return loader ? loader->latest : nullptr; } // null when there is none

    private:
        const char *const interfaceName;
        kq::SharedInterfaceRegistry registry;
        FactoryPluginLoader *loader = nullptr;
    };

    explicit FactoryPluginLoader(const char *interfaceName) : interfaceName(interfaceName) {}

    zorvane::CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    bool registerFactory(Factory *factory, const char *interfaceHash, int major, int minor, int patch) override;

private:
    const char *const interfaceName;
    std::mutex lock;
    std::vector<Client *> clients;
    Factory *latest = nullptr;
};

template<class Factory>
FactoryPluginLoader<Factory>::Client::Client(kq::SimulationContext *context, const char *interfaceName)
    : interfaceName(interfaceName), registry(context, interfaceName)
{
    if (!registry)
        return;
    loader = static_cast<FactoryPluginLoader *>(registry->ObtainInterface(interfaceName, 0, nullptr));
    if (!loader) {
        loader = new FactoryPluginLoader(interfaceName);
        registry->RegisterInterface(interfaceName, 0, loader);
    }
    std::lock_guard guard(loader->lock);
    loader->clients.push_back(this);
}

template<class Factory>
FactoryPluginLoader<Factory>::Client::~Client()
{
    if (!loader)
        return;
    {
        std::lock_guard guard(loader->lock);
        std::erase(loader->clients, this);
        if (!loader->clients.empty())
            return;
    }
    registry->UnregisterInterface(interfaceName);
    delete loader;
}

template<class Factory>
zorvane::CAInterface *FactoryPluginLoader<Factory>::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    const bool isOwn = !std::strcmp(name, interfaceName);
    if (isOwn && revision != 0)
        std::fprintf(stderr, "ERROR - Newer revision '%u' of interface '%s' requested than available (%u).\n"
                             "You need a newer release of the tool to work with this plugin.\n", revision, name, 0u);
    if (revision != 0 || (!isOwn && std::strcmp(name, "zorvane.CAInterface")))
        return nullptr;
    if (found)
        *found = 0;
    return this;
}

template<class Factory>
bool FactoryPluginLoader<Factory>::registerFactory(Factory *factory, const char *interfaceHash, int major, int minor, int patch)
{
    if (!kq::doesPluginFit(interfaceName, interfaceHash, major, minor, patch))
        return false;
    std::lock_guard guard(lock);
    latest = factory;
    for (auto *client : clients)
        client->factoryAvailable(factory);
    return true;
}
