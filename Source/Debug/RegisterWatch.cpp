#include "Debug/RegisterWatch.h"

#include <algorithm>

void RegisterWatch::add(std::uint32_t place, std::uint32_t bank, std::uint32_t number)
{
    numbers.insert({{place, bank}, number});
    known.emplace(number, place >= Cp15Registers::firstPlace32);
}

std::shared_ptr<void> RegisterWatch::subscribe(Receiver receiver)
{
    observer->set([this](const Cp15Registers::ObservedAccess &access) {
        report(access.place, access.bank, access.isWrite, false, access.before, access.value);
    });
    auto *const added = new Receiver(std::move(receiver));
    receivers.push_back(added);
    return {added, [this](const Receiver *ended) {
                std::erase(receivers, ended);
                delete ended;
                if (receivers.empty())
                    observer->set(nullptr);
            }};
}

void RegisterWatch::report(std::uint32_t place, std::uint32_t bank, bool isWrite, bool isByDebugger, std::uint64_t before, std::uint64_t value)
{
    Access access{{}, false, isWrite, isByDebugger, before, value};
    for (const std::uint32_t each : {bank, std::uint32_t{AnyBank}})
        for (auto [found, end] = numbers.equal_range({place, each}); found != end; ++found)
            access.numbers.push_back(found->second);
    if (access.numbers.empty())
        return;
    access.isOfAArch32 = known.at(access.numbers.front());
    const std::vector<Receiver *> all = receivers; // a copy, as receivers may end subscriptions
    for (Receiver *const receiver : all)
        if (std::ranges::find(receivers, receiver) != receivers.end())
            Receiver{*receiver}(access);
}
