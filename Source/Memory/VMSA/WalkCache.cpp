#include "Memory/VMSA/WalkCache.h"

#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/MMUTraceSources.h"
#include "Memory/VMSA/TLBEntry.h"

#include <algorithm>
#include <stdexcept>

namespace vmsa {

WalkCache::WalkCache(std::int32_t size)
    : capacity(size < 0 ? maxEntries : std::min<std::size_t>(size, maxEntries))
{
    entries.reserve(capacity);
}

LastTable WalkCache::lookup(const TLBLookupKey &key) const
{
    for (const Entry &entry : entries)
        if (key.address >> entry.table.regionSizeLog2 == entry.key.address >> entry.table.regionSizeLog2
            && entry.key.regime == key.regime && entry.key.vmid == key.vmid && entry.key.asid == key.asid
            && entry.key.ipaNonSecure == key.ipaNonSecure)
            return entry.table;
    return {};
}

void WalkCache::fill(const TLBLookupKey &key, const LastTable &table)
{
    if (capacity == 0)
        return;
    Entry entry = {key, table};
    entry.key.address &= ~((std::uint64_t{1} << table.regionSizeLog2) - 1);
    if (entries.size() < capacity) {
        entries.push_back(entry);
    } else {
        report(entries[next]);
        if (trace)
            trace->spilled();
        entries[next] = entry;
        next = (next + 1) % capacity;
    }
}

void WalkCache::report(const Entry &entry) const
{
    if (trace)
        trace->evicted(entry.key, entry.table);
}

void WalkCache::flushAll()
{
    for (const Entry &entry : entries)
        report(entry);
    entries.clear();
}

void WalkCache::flush(const TLBInvalidateRequest &request)
{
    if (trace)
        trace->flushed(request);
    const bool byAddress = request.match == TLBInvalidateRequest::InputAddress;
    std::erase_if(entries, [&](const Entry &entry) {
        const std::uint64_t last = entry.key.address | ((std::uint64_t{1} << entry.table.regionSizeLog2) - 1);
        const bool isFlushed = request.match == TLBInvalidateRequest::OutputAddress
               || (entry.key.regime == request.regime
                   && (!byAddress || (request.first <= last && request.last >= entry.key.address))
                   && (!request.byAsid || entry.key.asid == request.asid)
                   && (!request.byVmid || entry.key.vmid == request.vmid));
        if (isFlushed)
            report(entry);
        return isFlushed;
    });
    next = 0;
}

void WalkCache::serialize(const char *name, cp::SerializationInterface &serializer)
{
    serializer.start_object(name);
    cp::elementsField<Entry>(serializer, "entries", entries, [&](Entry &entry) {
        const auto fields = [&](auto &...held) { (cp::fieldAs<std::uint64_t>(serializer, nullptr, held), ...); };
        serializer.start_array(nullptr, nullptr);
        fields(entry.key.address, entry.key.regime, entry.key.asid, entry.key.vmid, entry.key.ipaNonSecure);
        fields(entry.table.regionSizeLog2, entry.table.address, entry.table.space, entry.table.readOnly, entry.table.privilegedOnly, entry.table.uxn, entry.table.pxn);
        serializer.end_array(nullptr);
        if (entry.table.regionSizeLog2 >= 64 || entry.key.regime > TranslationRegime::El1Realm || entry.table.space > PhysicalSpace::Realm)
            throw std::runtime_error("a table that no walk leads to");
    });
    cp::fieldAs<std::uint64_t>(serializer, "next", next);
    serializer.end_object(name);
    if (entries.size() > capacity || next >= std::max<std::size_t>(capacity, 1))
        throw std::runtime_error("tables that the walk cache has no place for");
}

} // namespace vmsa
