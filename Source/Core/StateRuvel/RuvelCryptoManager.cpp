#include "Core/StateRuvel/RuvelCryptoManager.h"

#include <utility>

RuvelCryptoManager::RuvelCryptoManager()
    : interfaces("RuvelCryptoManager")
{
    interfaces.setErrorContext("You need a newer release of the tool to work with this Crypto plugin.\n");
    interfaces.RegisterInterface("zorvane.CAInterface", 0, this);
    interfaces.RegisterInterface(interfaceName, 0, this);
}

zorvane::CAInterface *RuvelCryptoManager::ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found)
{
    return interfaces.ObtainInterface(name, revision, found);
}

void RuvelCryptoManager::setCryptoFeatureSlotCallback(std::function<void(std::uint64_t)> callback)
{
    slots.setCallback(std::move(callback));
    for (const auto &[model, listener] : listeners)
        listener();
}

void RuvelCryptoManager::setPluginListener(const void *model, std::function<void()> listener)
{
    if (listener)
        listeners[model] = std::move(listener);
    else
        listeners.erase(model);
}

void RuvelCryptoManager::Channel::add(std::uint64_t word)
{
    pending.push_back(word);
    deliver();
}

void RuvelCryptoManager::Channel::setCallback(std::function<void(std::uint64_t)> newCallback)
{
    callback = std::move(newCallback);
    deliver();
}

void RuvelCryptoManager::Channel::deliver()
{
    if (!callback)
        return;
    // The callback may install another one, which gets only what comes later.
    const auto current = callback;
    for (const std::uint64_t word : std::exchange(pending, {}))
        current(word);
}
