#include "Models/SharedCryptoManager.h"

SharedCryptoManager::SharedCryptoManager(kq::SimulationContext *context)
    : registry(context, RuvelCryptoManager::registryName)
{
    constexpr auto name = RuvelCryptoManager::interfaceName;
    constexpr std::uint32_t revision = RuvelCryptoManager::interfaceRevision;
    if (registry)
        manager = static_cast<RuvelCrypto::RuvelCryptoInterface2 *>(registry->ObtainInterface(name, revision, nullptr));
    if (manager)
        return;
    own = std::make_unique<RuvelCryptoManager>();
    manager = own.get();
    if (registry)
        registry->RegisterInterface(name, revision, own.get());
}

SharedCryptoManager::~SharedCryptoManager()
{
    if (own && registry)
        registry->UnregisterInterface(RuvelCryptoManager::interfaceName);
}
