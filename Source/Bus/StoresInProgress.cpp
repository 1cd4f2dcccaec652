#include "Bus/StoresInProgress.h"

#include "Bus/MemoryClient.h"
#include "Framework/Scheduler.h"

#include <algorithm>

namespace qx {

StoresInProgress::StoresInProgress(kq::SchedulerInterfaceForComponents &host)
    : host(host)
{
}

StoresInProgress::~StoresInProgress() = default;

void StoresInProgress::begin(MemoryClient &core, const AddressRange &bytes, bool isUpdate)
{
    const auto previous = std::ranges::find(stores, &core, &Store::core);
    if (previous != stores.end() && previous->isUpdate && previous->bytes == bytes)
        return;
    end(core);
    stores.push_back({&core, bytes, isUpdate});
    const auto isKeptWaiting = [&] { return mustWait(*std::ranges::find(stores, &core, &Store::core)); };
    if (stores.size() == 1 || !isKeptWaiting())
        return;
    const MayWait forOthers(&core);
    waitWhile(isKeptWaiting);
}

void StoresInProgress::end(MemoryClient &core)
{
    if (stores.empty() || !std::erase_if(stores, [&](const Store &store) { return store.core == &core; }))
        return;
    hasEnded();
    if (std::ranges::find(stores, true, &Store::isLeft) == stores.end())
        return;
    const MayWait forOthers(&core);
    while (makeNext([](const Store &store) { return store.isLeft; })) {}
}

std::uint64_t StoresInProgress::addLate(Buffer &buffer, const AddressRange &bytes, bool isOrdered)
{
    stores.push_back({.core = nullptr, .bytes = bytes, .isOrdered = isOrdered, .waits = true, .buffer = &buffer, .number = ++lateCount});
    return lateCount;
}

void StoresInProgress::makeLate(const Buffer &buffer)
{
    const auto isMeant = [&](const Store &store) { return store.buffer == &buffer; };
    while (makeNext(isMeant)) {}
    for (Store &store : stores)
        store.isLeft |= store.waits && isMeant(store);
}

void StoresInProgress::completeLate(const Buffer &buffer)
{
    makeLate(buffer);
    waitWhile([&] { return std::ranges::find(stores, &buffer, &Store::buffer) != stores.end(); });
}

void StoresInProgress::forget(const Buffer &buffer)
{
    if (std::erase_if(stores, [&](const Store &store) { return store.buffer == &buffer; }))
        hasEnded();
}

// Makes the first of the late stores that are meant and needn't wait; false if there is none. The others are left to whoever has sent them: a
// device can keep one of them until this core goes on.
template <class Choice>
bool StoresInProgress::makeNext(const Choice &isMeant)
{
    const auto next = std::ranges::find_if(stores, [&](const Store &store) { return store.waits && isMeant(store) && !mustWait(store); });
    if (next == stores.end())
        return false;
    next->waits = next->isLeft = false;
    const std::uint64_t number = next->number;
    next->buffer->makeStore(number); // meanwhile, others may begin and end
    stores.erase(std::ranges::find(stores, number, &Store::number));
    hasEnded();
    return true;
}

bool StoresInProgress::mustWait(const Store &store) const
{
    return std::any_of(stores.data(), &store, [&](const Store &earlier) {
        const bool isOfSameBuffer = earlier.buffer && earlier.buffer == store.buffer;
        return (isOfSameBuffer && earlier.isOrdered && store.isOrdered)
               || ((isOfSameBuffer || earlier.isUpdate || store.isUpdate) && earlier.bytes.overlaps(store.bytes));
    });
}

template <class Condition>
void StoresInProgress::waitWhile(const Condition &condition)
{
    while (condition()) {
        if (!ended)
            ended.reset(host.createThreadSignal("store"));
        const std::uint64_t before = endCount;
        host.wait(ended.get());
        if (endCount == before) // no store has ended: the thread is to end
            break;
    }
}

void StoresInProgress::hasEnded()
{
    ++endCount;
    if (ended)
        ended->notify();
}

} // namespace qx
