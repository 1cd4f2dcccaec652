#include "Cache/DirectMemory.h"

#include "Bus/SnoopRequest.h"

#include <type_traits>

namespace cache {

void DirectMemory::Pages::forget(const qx::AddressRange &range, const AttributeSets &sets)
{
    if (places.empty())
        return;
    if ((range.hi - range.lo) / pageSize >= placeCount / 4)
        return places.assign(places.size(), {});
    for (std::uint64_t number = range.lo / pageSize; number <= range.hi / pageSize; ++number)
        sets.forEach([&](const KnownAttributes &with) {
            if (Page &page = at(number * pageSize, with); page.base == number * pageSize)
                page = {};
        });
}

void DirectMemory::invalidate(const qx::AddressRange &range)
{
    reads.forget(range, sets);
    writes.forget(range, sets);
    onWithdrawal(range);
}

template <class Access> void DirectMemory::learn(const qx::TransactionRecord &record, const KnownAttributes &attributes, std::uint64_t address)
{
    constexpr bool isRead = std::is_same_v<Access, qx::AccessRead>;
    const std::uint64_t base = address & -pageSize;
    std::uint8_t *const host = isRead ? record.readHost : record.writeHost;
    const bool isFromMemory = record.coherence == ACE::FromCache, isFree = !(isRead ? record.readLatency : record.writeLatency);
    if (!record.hasGrant() || !host || !isFromMemory || !isFree || !record.granted.contains(qx::AddressRange::page(base)))
        return;
    Pages &pages = pagesFor<Access>();
    pages.places.resize(placeCount);
    Page &page = pages.at(address, attributes);
    const std::uint64_t kind = std::uint64_t{1} << static_cast<unsigned>(record.requestKind);
    std::uint8_t *const start = host + (base - record.granted.lo);
    const bool isKnown = page.base == base && page.attributes == &attributes && page.host == start;
    page = {base, &attributes, start, isKnown ? page.kinds | kind : kind};
}

template void DirectMemory::learn<qx::AccessRead>(const qx::TransactionRecord &, const KnownAttributes &, std::uint64_t);
template void DirectMemory::learn<qx::AccessWrite>(const qx::TransactionRecord &, const KnownAttributes &, std::uint64_t);

}
