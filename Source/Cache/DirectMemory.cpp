#include "Cache/DirectMemory.h"

#include "Bus/SnoopRequest.h"

#include <type_traits>

namespace cache {

DirectMemory::Page &DirectMemory::Pages::at(std::uint64_t address, const qx::MemoryAttributes *with)
{
    const std::uint64_t number = address / pageSize, salt = reinterpret_cast<std::uintptr_t>(with) / sizeof *with;
    return places[(number ^ salt * 0x9E5) % placeCount];
}

const DirectMemory::Page *DirectMemory::Pages::find(const qx::MemoryAttributes &with, std::uint64_t address)
{
    if (places.empty())
        return nullptr;
    const qx::MemoryAttributes *const kept = attributes.keep(with);
    const Page &page = at(address, kept);
    return page.base == (address & -pageSize) && page.attributes == kept ? &page : nullptr;
}

void DirectMemory::Pages::forget(const qx::AddressRange &range)
{
    if (places.empty())
        return;
    if ((range.hi - range.lo) / pageSize >= placeCount / 4)
        return places.assign(places.size(), {});
    for (std::uint64_t number = range.lo / pageSize; number <= range.hi / pageSize; ++number)
        attributes.forEach([&](const qx::MemoryAttributes &with) {
            if (Page &page = at(number * pageSize, &with); page.base == number * pageSize)
                page = {};
        });
}

void DirectMemory::invalidate(const qx::AddressRange &range)
{
    reads.forget(range);
    writes.forget(range);
    onWithdrawal(range);
}

template <class Access> DirectMemory::Pages &DirectMemory::pagesFor()
{
    if constexpr (std::is_same_v<Access, qx::AccessRead>)
        return reads;
    else
        return writes;
}

template <class Access> std::uint8_t *DirectMemory::find(qx::TransactionKind kind, const qx::MemoryAttributes &attributes, std::uint64_t address)
{
    const Page *const page = pagesFor<Access>().find(attributes, address);
    return page && page->kinds >> static_cast<unsigned>(kind) & 1 ? page->host + address % pageSize : nullptr;
}

template <class Access> void DirectMemory::learn(const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes, std::uint64_t address)
{
    constexpr bool isRead = std::is_same_v<Access, qx::AccessRead>;
    const std::uint64_t base = address & -pageSize;
    std::uint8_t *const host = isRead ? record.readHost : record.writeHost;
    const bool isFromMemory = record.coherence == ACE::FromCache, isFree = !(isRead ? record.readLatency : record.writeLatency);
    if (!record.hasGrant() || !host || !isFromMemory || !isFree || !record.granted.contains(qx::AddressRange::page(base)))
        return;
    Pages &pages = pagesFor<Access>();
    pages.places.resize(placeCount);
    const qx::MemoryAttributes *const with = pages.attributes.keep(attributes);
    Page &page = pages.at(address, with);
    const std::uint64_t kind = std::uint64_t{1} << static_cast<unsigned>(record.requestKind);
    std::uint8_t *const start = host + (base - record.granted.lo);
    const bool isKnown = page.base == base && page.attributes == with && page.host == start;
    page = {base, with, start, isKnown ? page.kinds | kind : kind};
}

template std::uint8_t *DirectMemory::find<qx::AccessRead>(qx::TransactionKind, const qx::MemoryAttributes &, std::uint64_t);
template std::uint8_t *DirectMemory::find<qx::AccessWrite>(qx::TransactionKind, const qx::MemoryAttributes &, std::uint64_t);
template void DirectMemory::learn<qx::AccessRead>(const qx::TransactionRecord &, const qx::MemoryAttributes &, std::uint64_t);
template void DirectMemory::learn<qx::AccessWrite>(const qx::TransactionRecord &, const qx::MemoryAttributes &, std::uint64_t);

}
