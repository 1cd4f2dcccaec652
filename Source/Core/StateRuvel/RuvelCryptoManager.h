#pragma once

#include "Core/StateRuvel/RuvelCryptoInterface.h"
#include "Framework/CAInterfaceRegistry.h"

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

class RuvelCryptoManager final : public RuvelCrypto::RuvelCryptoInterface2 {
public:
    RuvelCryptoManager();

    zorvane::CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    void addCryptoFeatureRecord(const std::string &, std::uint64_t word) override { records.add(word); }
    void setCryptoFeatureCallback(void (*callback)(std::uint64_t)) override { records.setCallback(callback); }
    void addCryptoFeatureSlot(const std::string &, std::uint64_t word) override { slots.add(word); }
    void setCryptoFeatureSlotCallback(std::function<void(std::uint64_t)> callback) override;
    void setPluginListener(const void *model, std::function<void()> listener) override;

private:
    class Channel {
    public:
        void add(std::uint64_t word);
        void setCallback(std::function<void(std::uint64_t)> newCallback);

    private:
        void deliver();

        std::function<void(std::uint64_t)> callback;
        std::vector<std::uint64_t> pending;
    };

    Channel records, slots;
    std::map<const void *, std::function<void()>> listeners;
    zorvane::CAInterfaceRegistry interfaces;
};
