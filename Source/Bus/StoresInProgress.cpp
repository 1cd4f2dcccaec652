#include "Bus/StoresInProgress.h"

#include "Bus/MemoryClient.h"
#include "Framework/Scheduler.h"

#include <algorithm>
#include <utility>

namespace qx {

StoresInProgress::StoresInProgress(kq::SchedulerInterfaceForComponents &host)
    : host(host)
{
}

StoresInProgress::~StoresInProgress() = default;

void StoresInProgress::beginAmongOthers(MemoryClient &core, const AddressRange &bytes, bool isUpdate)
{
    const auto previous = std::ranges::find(stores, &core, &Store::core);
    if (previous != stores.end() && previous->isUpdate && previous->bytes == bytes)
        return;
    end(core);
    const Store &store = add({&core, bytes, isUpdate});
    if (!mustWait(store))
        return;
    const MayWait forOthers(&core);
    waitWhile([&] { return mustWait(store); });
}

void StoresInProgress::endAmongOthers(MemoryClient &core)
{
    if (!std::erase_if(stores, [&](const Store &store) { return store.core == &core; }))
        return;
    hasEnded();
    if (std::ranges::none_of(stores, &Store::isLeft))
        return;
    const MayWait forOthers(&core);
    while (makeNext([](const Store &store) { return store.isLeft; })) {}
}

StoresInProgress::Store &StoresInProgress::add(const CoreStore &store)
{
    if (only.core)
        stores.emplace_back(std::exchange(only, {}));
    return stores.emplace_back(store);
}

bool StoresInProgress::areUpdatedByOthers(const MemoryClient &core, const AddressRange &bytes) const
{
    const auto isMeant = [&](const CoreStore &store) { return store.core && store.core != &core && store.isUpdate && store.bytes.overlaps(bytes); };
    return isMeant(only) || std::ranges::any_of(stores, isMeant);
}

void StoresInProgress::addLate(Buffer &buffer, LateStore &&late, bool isOrdered)
{
    Store &store = add({.bytes = late.bytes()});
    store.late = std::move(late);
    store.buffer = &buffer;
    store.isOrdered = isOrdered;
    store.waits = true;
}

void StoresInProgress::makeLate(const Buffer *buffer)
{
    const auto isMeant = [&](const Store &store) { return !buffer || store.buffer == buffer; };
    while (makeNext(isMeant)) {}
    for (Store &store : stores)
        store.isLeft |= store.waits && isMeant(store);
}

void StoresInProgress::completeLate(const Buffer &buffer)
{
    makeLate(&buffer);
    waitWhile([&] { return !lateStoresOf(buffer).empty(); });
}

void StoresInProgress::forget(const Buffer &buffer)
{
    for (Store &store : stores)
        if (store.buffer == &buffer && !store.waits) // somebody is making it
            store.buffer = nullptr;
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
    next->waits = false;
    const Tx_Result result = next->buffer->makeStore(next->late); // meanwhile, others may begin and end
    next->waits = next->buffer && result == Tx_Result::ResetOccurred;
    if (next->waits)
        return true;
    if (next->buffer)
        next->buffer->storeArrived(next->late, result);
    stores.erase(next);
    hasEnded();
    return true;
}

bool StoresInProgress::mustWait(const Store &store) const
{
    for (const Store &earlier : stores) {
        if (&earlier == &store)
            break;
        const bool isOfSameBuffer = earlier.buffer && earlier.buffer == store.buffer;
        if ((isOfSameBuffer && earlier.isOrdered && store.isOrdered)
            || ((isOfSameBuffer || earlier.isUpdate || store.isUpdate) && earlier.bytes.overlaps(store.bytes)))
            return true;
    }
    return false;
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
