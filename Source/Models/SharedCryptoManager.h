#pragma once

#include "Core/StateRuvel/RuvelCryptoManager.h"
#include "Framework/SharedInterfaceRegistry.h"

#include <memory>

// The simulation's one meeting place of core models and the plug-in for cryptographic instructions. The first model that
// finds none makes it, and takes it along.
class SharedCryptoManager {
public:
    explicit SharedCryptoManager(kq::SimulationContext *context);
    ~SharedCryptoManager();
    SharedCryptoManager(const SharedCryptoManager &) = delete;
    SharedCryptoManager &operator=(const SharedCryptoManager &) = delete;

    RuvelCrypto::RuvelCryptoInterface2 *operator->() const { return manager; }

private:
    kq::SharedInterfaceRegistry registry;
    std::unique_ptr<RuvelCryptoManager> own;
    RuvelCrypto::RuvelCryptoInterface2 *manager = nullptr;
};
