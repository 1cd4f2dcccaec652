#pragma once

#include "Core/StateRuvel/RuvelCryptoManager.h"
#include "Framework/SharedInterfaceRegistry.h"

#include <memory>

// The simulation's one meeting place of core models and the plug-in for cryptographic instructions. The first model that
// finds none makes it, and takes it along.
class SharedCryptoManager {
public:
    // The function hears of each plug-in that comes.
    explicit SharedCryptoManager(kq::SimulationContext *context, std::function<void()> pluginCame = {});
    ~SharedCryptoManager();
    SharedCryptoManager(const SharedCryptoManager &) = delete;
    SharedCryptoManager &operator=(const SharedCryptoManager &) = delete;

    RuvelCrypto::RuvelCryptoInterface2 *operator->() const { return manager; }

private:
    RuvelCrypto::RuvelCryptoInterface2 *findRegistered() const;

    kq::SharedInterfaceRegistry registry;
    std::unique_ptr<RuvelCryptoManager> own;
    RuvelCrypto::RuvelCryptoInterface2 *manager = nullptr;
};
