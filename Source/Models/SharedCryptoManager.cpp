/*
 * Uses the crypto manager found in the simulation's registry, or creates and registers one if
 * there is none, and then sets the listener on it. The destructor withdraws either the entry or
 * the listener.
 */
#include "Models/SharedCryptoManager.h"

SharedCryptoManager::SharedCryptoManager(kq::SimulationContext *context, std::function<void()> pluginCame)
    : registry(context, RuvelCryptoManager::registryName)
    , manager(findRegistered())
{
    if (!manager) {
        own = std::make_unique<RuvelCryptoManager>();
        manager = own.get();
        if (registry)
            registry->RegisterInterface(RuvelCryptoManager::interfaceName, RuvelCryptoManager::interfaceRevision, own.get());
    }
    manager->setPluginListener(this, std::move(pluginCame));
}

SharedCryptoManager::~SharedCryptoManager()
{
    // The entry goes first, as own is freed after this body, when the members are destroyed.
    if (own && registry)
        registry->UnregisterInterface(RuvelCryptoManager::interfaceName);
    else if (!own && findRegistered() == manager) // the model that made the manager may have destroyed it already
        manager->setPluginListener(this, nullptr);
}

RuvelCrypto::RuvelCryptoInterface2 *SharedCryptoManager::findRegistered() const
{
    // Without a registry nothing is found, so the constructor makes a manager that it cannot
    // register.
    if (!registry)
        return nullptr;
    return static_cast<RuvelCrypto::RuvelCryptoInterface2 *>(registry->ObtainInterface(RuvelCryptoManager::interfaceName, RuvelCryptoManager::interfaceRevision, nullptr));
}
