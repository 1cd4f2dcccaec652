#pragma once

#include "Framework/CAInterface.h"

#include <cstdint>
#include <functional>
#include <string>

namespace RuvelCrypto {

// Where core models and a plug-in for cryptographic instructions meet. A core deposits a word, the address of its
// CryptoFeatures2; the plug-in installs a callback. Each word is delivered once, whoever comes first.
class RuvelCryptoInterface : public zorvane::CAInterface {
public:
    virtual void addCryptoFeatureRecord(const std::string &core, std::uint64_t word) = 0;
    virtual void setCryptoFeatureCallback(void (*callback)(std::uint64_t word)) = 0;
};

// The same once more, for the address of the core's CryptoRoutines, which the plug-in fills.
class RuvelCryptoInterface2 : public RuvelCryptoInterface {
public:
    // The shared registry, and the name and revision under which the first core model puts the manager there.
    static constexpr const char *registryName = "RuvelCryptoRegistry";
    static constexpr const char *interfaceName = "SystemRuvelCryptoInterface";
    static constexpr std::uint32_t interfaceRevision = 1;

    virtual void addCryptoFeatureSlot(const std::string &core, std::uint64_t word) = 0;
    virtual void setCryptoFeatureSlotCallback(std::function<void(std::uint64_t word)> callback) = 0;
    // For core models: hears of each plug-in that comes, behind it. Null ends that.
    virtual void setPluginListener(const void *model, std::function<void()> listener) = 0;
};

}
