#pragma once

#include "Framework/CAInterface.h"

#include <cstdint>
#include <functional>
#include <string>

namespace RuvelCrypto {

// Connects core models with a plug-in for cryptographic instructions. A core adds a word, the address of its CryptoFeatures2; the plug-in
// sets a callback that gets these words. Each word is delivered once, whichever of the two comes first.
class RuvelCryptoInterface : public zorvane::CAInterface {
public:
    virtual void addCryptoFeatureRecord(const std::string &core, std::uint64_t word) = 0;
    virtual void setCryptoFeatureCallback(void (*callback)(std::uint64_t word)) = 0;
};

// Delivers a second word in the same way, the address of the core's CryptoRoutines, which the plug-in fills.
class RuvelCryptoInterface2 : public RuvelCryptoInterface {
public:
    // The registry that core models and plug-ins share, and the name and revision of this interface there.
    static constexpr const char *registryName = "RuvelCryptoRegistry";
    static constexpr const char *interfaceName = "SystemRuvelCryptoInterface";
    static constexpr std::uint32_t interfaceRevision = 1;

    virtual void addCryptoFeatureSlot(const std::string &core, std::uint64_t word) = 0;
    virtual void setCryptoFeatureSlotCallback(std::function<void(std::uint64_t word)> callback) = 0;
    // For core models: "listener" is called whenever a plug-in has set its callback and got the words so far. Null removes it.
    virtual void setPluginListener(const void *model, std::function<void()> listener) = 0;
};

}
