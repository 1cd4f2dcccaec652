#pragma once

#include "Core/StateRuvel/RuvelCryptoManager.h"
#include "Framework/SharedInterfaceRegistry.h"

#include <memory>

// The registry entry through which core models and the plug-in for cryptographic instructions find each other. The first model in a
// simulation creates it, and destroys it at its own end.
class SharedCryptoManager {
public:
    // The function is called for each plug-in that registers.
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
