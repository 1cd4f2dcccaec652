#include "Bus/Channel.h"

#include "Bus/AcceleratorAtomicPayload.h"
#include "Bus/AtomicPayload.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

// A channel is the route from a master to whatever serves a range of its addresses. Masters keep their channels and find them by address.

namespace qx {

template <class Access>
Tx_Result DownstreamRequest<Access>::finish(Tx_Result result)
{
    if (std::is_same_v<Access, AccessRead> && result == Tx_Result::Ok && record->length() != 0)
        std::memset(record->data, 0, record->length());
    if (record->beatResponses)
        std::memset(record->beatResponses, static_cast<int>(result), record->count);
    if (record->accelerator) {
        record->accelerator->served = true;
        record->accelerator->status = static_cast<std::uint32_t>(result);
    }
    if (record->atomic) {
        record->atomic->served = true;
        record->atomic->status = static_cast<std::uint32_t>(result);
    }
    record->index = record->count;
    return result;
}

template <class Access>
void Channel<Access>::release()
{
    if (--references != 0)
        return;
    ++references; // observers may take and drop a reference, which must not delete the channel again
    dissolve(nullptr);
    delete this;
}

template <class Access>
void Channel<Access>::revoke(Observer *except)
{
    const Reference keep(this);
    dissolve(except);
}

template <class Access>
void Channel<Access>::dissolve(Observer *except)
{
    if (except)
        observers.remove(except);
    while (Observer *observer = observers.takeLast())
        observer->channelRevoked(*this);
    handler = nullptr;
    answered = false;
    range = downstream = {};
    notifyIfIdle();
}

template <class Access>
void Channel<Access>::notifyIfIdle()
{
    while (requestsInProgress == 0 && !handler) {
        DestroyedAndEmptyObserver *observer = destroyedObservers.takeLast();
        if (!observer)
            break;
        observer->channelDestroyedOrEmpty(*this);
    }
}

// Passes the request to the handler with the kind that it has on this route.
template <class Access>
Tx_Result Channel<Access>::hand(DownstreamRequest<Access> &request)
{
    TransactionRecord &record = *request.record;
    const TransactionKind kind = record.requestKind;
    if (kindRemap)
        record.requestKind = kindRemap[static_cast<std::size_t>(kind)];
    const Tx_Result result = handler->handle(request);
    record.requestKind = kind;
    return result;
}

template <class Access>
Tx_Result Channel<Access>::request(std::uint64_t address, TransactionRecord &record)
{
    const Reference keep(this);
    const auto before = changes;
    const std::uint32_t countBefore = changeCount;
    DownstreamRequest<Access> request{toDownstream(address), &record, this};
    record.clearGrant();
    ++requestsInProgress;
    const Tx_Result result = hand(request);
    --requestsInProgress;
    notifyIfIdle();

    if (changeCount != countBefore) {
        const bool master = changes[Master] != before[Master], interconnect = changes[Interconnect] != before[Interconnect],
                   slave = changes[Slave] != before[Slave];
        // A part of the route was reset during the request. Observers may report that as a possible deadlock. But if master and slave were
        // both reset, neither waits for the other any more.
        if (!(master && slave))
            masterObservers.forEach([&](BusMasterObserver *observer) { observer->routeChanged(master, interconnect, slave); });
        record.clearGrant();
        return Tx_Result::ResetOccurred;
    }
    filterAnswer(record);
    return result;
}

template <class Access>
void Channel<Access>::filterAnswer(TransactionRecord &record) const
{
    // Allocation tags are granted for a whole page of the slave. They don't fit if the route moves addresses by a part of a page.
    if (!isValid() || (range.lo - downstream.lo) % 0x1000 != 0)
        record.pageTags = nullptr;
    if (!isValid() || !record.hasGrant()) {
        record.clearGrant();
        return;
    }
    if (!grantsBothDirections)
        record.hostFor<std::conditional_t<std::is_same_v<Access, AccessRead>, AccessWrite, AccessRead>>() = nullptr;
    record.clipGrant(downstream);
    record.granted = record.granted.moved(range.lo - downstream.lo);
}

template <class Access>
void Channel<Access>::retarget(const AddressRange &window, std::uint64_t newBase)
{
    if (range.empty())
        return;
    const AddressRange clipped = downstream.intersect(window);
    range = clipped.moved(range.lo - downstream.lo);
    downstream = clipped.moved(newBase - window.lo);
    observers.forEach([&](Observer *observer) { observer->rangeChanged(*this); });
}

template <class Access>
Tx_Result Channel<Access>::answer(DownstreamRequest<Access> &request, Handler &finalHandler)
{
    // A channel that was revoked on its way still serves the request that it carries.
    const bool revoked = range.empty();
    handler = &finalHandler;
    answered = !revoked;
    const Tx_Result result = hand(request);
    if (revoked)
        handler = nullptr;
    return result;
}

template <class Access>
void Channel<Access>::invalidateGrantedRange(const AddressRange &downstreamRange)
{
    const AddressRange withdrawn = toMaster(downstreamRange);
    if (withdrawn.empty())
        return;
    const Reference keep(this);
    masterObservers.forEach([&](BusMasterObserver *observer) { observer->invalidate(withdrawn); });
}

template <class Access>
ChannelAddressMap<Access>::~ChannelAddressMap()
{
    forEach([this](Channel<Access> &channel) {
        channel.observers.remove(this);
        if (masterObserver)
            channel.masterObservers.remove(masterObserver);
    });
}

template <class Access>
Channel<Access> *ChannelAddressMap<Access>::find(std::uint64_t address)
{
    if (const Reference *const channel = pages.find(address / pageSize); channel && *channel)
        return channel->get();
    const auto other = others.lower_bound(address);
    return other != others.end() && other->second->getRange().contains(address) ? other->second.get() : nullptr;
}

template <class Access>
Channel<Access> *ChannelAddressMap<Access>::insert(const Reference &channel, std::uint64_t address)
{
    if (Channel<Access> *const known = find(address); known || !channel)
        return known;
    if (channel->getRange() == AddressRange::page(address)) {
        if (pagesAdded++ == mostPages) {
            removeOverlapping(AddressRange::whole());
            pagesAdded = 1;
        }
        pages[address / pageSize] = channel;
    } else if (!others.emplace(channel->getRange().hi, channel).second)
        return nullptr;
    channel->observers.append(this);
    if (masterObserver)
        channel->masterObservers.append(masterObserver);
    return channel.get();
}

template <class Access>
void ChannelAddressMap<Access>::removeOverlapping(const AddressRange &range)
{
    if (range.empty())
        return;
    // Revoking a channel may change the map in any way, so its reference is moved out first.
    pages.forRange(range.lo / pageSize, range.hi / pageSize, [this](Reference &place) {
        if (const Reference channel = std::move(place))
            channel->revoke(this);
    });
    for (auto found = others.lower_bound(range.lo); found != others.end() && found->second->getRange().overlaps(range); found = others.lower_bound(range.lo)) {
        const Reference channel = std::move(found->second);
        others.erase(found);
        channel->revoke(this);
    }
    if (masterObserver)
        masterObserver->invalidate(range);
}

template <class Access>
void ChannelAddressMap<Access>::setMasterObserver(BusMasterObserver *observer)
{
    forEach([&](Channel<Access> &channel) {
        if (masterObserver)
            channel.masterObservers.remove(masterObserver);
        if (observer)
            channel.masterObservers.append(observer);
    });
    masterObserver = observer;
}

template <class Access>
void ChannelAddressMap<Access>::channelRevoked(Channel<Access> &channel)
{
    const AddressRange range = channel.getRange();
    if (Reference *const page = pages.find(range.lo / pageSize); page && page->get() == &channel)
        *page = {};
    else if (const auto other = others.find(range.hi); other != others.end() && other->second.get() == &channel)
        others.erase(other);
    if (masterObserver)
        masterObserver->invalidate(range);
}

template <class Access>
Channel<Access> *ChannelCache<Access>::find(std::uint64_t address, const MemoryAttributes &attributes)
{
    // Each set of attributes has a map of its own. Its place among the recent ones is computed from only some of the attributes.
    const std::uint32_t word = attributes.attributes;
    Recent &known = recent[(word >> 10 ^ word >> 1) % recent.size()];
    if (!known.map || known.attributes != attributes) {
        const auto map = maps.find(attributes);
        if (map == maps.end())
            return nullptr;
        known = {attributes, map->second.get()};
    }
    return known.map->find(address);
}

template <class Access>
typename ChannelCache<Access>::Answer ChannelCache<Access>::acquire(std::uint64_t address, TransactionRecord &record,
                                                                    const MemoryAttributes &attributes)
{
    if (const typename Channel<Access>::Reference channel(find(address, attributes)); channel) {
        const Tx_Result result = channel->request(address, record);
        return {result, channel->isValid() ? channel.get() : nullptr};
    }

    const auto channel = Channel<Access>::create(attributes, master);
    if (!wholeRange)
        channel->retarget(AddressRange::page(address), AddressRange::page(address).lo);
    pending.append(channel.get());
    const Tx_Result result = channel->request(address, record);
    const bool undisturbed = pending.remove(channel.get());

    auto &map = maps[attributes];
    if (!map)
        map = std::make_unique<ChannelAddressMap<Access>>(masterObserver);
    // Meanwhile, another request may have built a channel for the same address, or all channels may have been revoked.
    return {result, map->insert(channel->isValid() && undisturbed ? channel : typename Channel<Access>::Reference(), address)};
}

template <class Access>
void ChannelCache<Access>::removeOverlapping(const AddressRange &range)
{
    if (range.empty())
        return;
    for (auto &[attributes, map] : maps)
        map->removeOverlapping(range);
    while (Channel<Access> *channel = pending.takeLast())
        channel->revoke();
}

template <class Access>
void ChannelCache<Access>::setMasterObserver(BusMasterObserver *observer)
{
    masterObserver = observer;
    for (auto &[attributes, map] : maps)
        map->setMasterObserver(observer);
}

template <class Access>
void ChannelCache<Access>::noteRouteChange()
{
    for (auto &[attributes, map] : maps)
        map->forEach([](Channel<Access> &channel) { channel.noteRouteChange(Channel<Access>::Master); });
}

template struct DownstreamRequest<AccessRead>;
template struct DownstreamRequest<AccessWrite>;
template class Channel<AccessRead>;
template class Channel<AccessWrite>;
template class ChannelAddressMap<AccessRead>;
template class ChannelAddressMap<AccessWrite>;
template class ChannelCache<AccessRead>;
template class ChannelCache<AccessWrite>;

} // namespace qx
