/*
 * Remembers which host pages the bus lets the cache access directly, in separate tables for reads
 * and writes. learn() fills them from answers to requests, and invalidate() empties them when the
 * bus withdraws a grant, before it tells the cache.
 */
#include "Cache/DirectMemory.h"

#include "Bus/SnoopRequest.h"

#include <type_traits>
#include <utility>

namespace cache {

DirectMemory::Page &DirectMemory::Pages::take(std::uint64_t base)
{
    if (places.empty())
        places.resize(fewestPlaces);
    const Page &present = places[placeOf(base)];
    // Moving the pages can't make two collide: those with different low bits before still differ
    // with one bit more.
    if (present.host && present.base != base && taken > places.size() / 2) {
        const std::vector<Page> before = std::exchange(places, std::vector<Page>(2 * places.size()));
        for (const Page &page : before)
            if (page.host)
                places[placeOf(page.base)] = page;
    }
    Page &page = places[placeOf(base)];
    // Counts on the caller to set the host at once.
    taken += !page.host;
    return page;
}

void DirectMemory::Pages::forget(const qx::AddressRange &range)
{
    if (places.empty())
        return;
    // Large ranges clear everything, which is quicker than a search and costs only new requests to
    // the bus. With 8192 places, this starts at 8 MiB.
    if ((range.hi - range.lo) / pageSize >= places.size() / 4) {
        taken = 0;
        return places.assign(places.size(), {});
    }
    for (std::uint64_t number = range.lo / pageSize; number <= range.hi / pageSize; ++number)
        if (Page &page = places[placeOf(number * pageSize)]; page.base == number * pageSize) {
            page = {};
            --taken;
        }
}

void DirectMemory::invalidate(const qx::AddressRange &range)
{
    reads.forget(range);
    writes.forget(range);
    onWithdrawal(range);
}

template <class Access> void DirectMemory::learn(const qx::TransactionRecord &record, const KnownAttributes &attributes, std::uint64_t address)
{
    constexpr bool isRead = std::is_same_v<Access, qx::AccessRead>;
    const std::uint64_t base = address & -pageSize;
    std::uint8_t *const host = isRead ? record.readHost : record.writeHost;
    const bool isFromMemory = record.coherence == ACE::FromCache, isFree = !(isRead ? record.readLatency : record.writeLatency);
    const bool isCounted = attributes.number != KnownAttributes::lastNumber;
    if (!record.hasGrant() || !host || !isFromMemory || !isFree || !isCounted || !record.granted.contains(qx::AddressRange::page(base)))
        return;
    Page &page = pagesFor<Access>().take(base);
    // With a grant from 0x8000, page 0xA000 starts at host + 0x2000.
    std::uint8_t *const start = host + (base - record.granted.lo);
    if (page.base != base || page.host != start) {
        page = {};
        page.base = base;
        page.host = start;
    }
    const std::uint32_t own = page.slotsOf(attributes), free = page.slotsWith(0);
    // Prefers the slot of these attributes, then a free one, and else replaces one of the eight.
    const std::size_t slot = own ? std::countr_zero(own) : free ? std::countr_zero(free) : attributes.number % page.sets.size();
    // A replaced slot starts without the kinds of its former attributes.
    page.kinds[slot] = (own ? page.kinds[slot] : 0) | 1u << static_cast<unsigned>(record.requestKind);
    page.sets[slot] = static_cast<std::uint16_t>(attributes.number + 1);
}

template void DirectMemory::learn<qx::AccessRead>(const qx::TransactionRecord &, const KnownAttributes &, std::uint64_t);
template void DirectMemory::learn<qx::AccessWrite>(const qx::TransactionRecord &, const KnownAttributes &, std::uint64_t);

}
