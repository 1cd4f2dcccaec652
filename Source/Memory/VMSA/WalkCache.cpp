#include "Memory/VMSA/WalkCache.h"

#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/MMUTraceSources.h"
#include "Memory/VMSA/TLBEntry.h"

#include <algorithm>
#include <stdexcept>

namespace vmsa {

WalkCache::WalkCache(std::int32_t size)
    : slots(size < 0 ? maxEntries : std::min<std::size_t>(size, maxEntries))
{
}

LastTable WalkCache::lookup(const TLBLookupKey &key) const
{
    for (const Entry &entry : slots)
        if (entry.isUsed() && key.address >> entry.table.regionSizeLog2 == entry.key.address >> entry.table.regionSizeLog2
            && entry.key.regime == key.regime && entry.key.vmid == key.vmid && entry.key.asid == key.asid
            && entry.key.ipaNonSecure == key.ipaNonSecure)
            return entry.table;
    return {};
}

void WalkCache::fill(const TLBLookupKey &key, const LastTable &table)
{
    if (slots.empty())
        return;
    Entry &entry = slots[next];
    next = (next + 1) % slots.size();
    if (entry.isUsed()) {
        remove(entry);
        if (trace)
            trace->spilled();
    }
    entry = {key, table};
    entry.key.address &= ~((std::uint64_t{1} << table.regionSizeLog2) - 1);
}

void WalkCache::remove(Entry &entry)
{
    if (trace)
        trace->evicted(entry.key, entry.table);
    entry = {};
}

void WalkCache::flushAll()
{
    for (Entry &entry : slots)
        if (entry.isUsed())
            remove(entry);
}

void WalkCache::flush(const TLBInvalidateRequest &request)
{
    if (trace)
        trace->flushed(request);
    const bool byAddress = request.match == TLBInvalidateRequest::InputAddress;
    for (Entry &entry : slots) {
        const std::uint64_t last = entry.key.address | ((std::uint64_t{1} << entry.table.regionSizeLog2) - 1);
        const bool isMeant = request.match == TLBInvalidateRequest::OutputAddress
               || (entry.key.regime == request.regime
                   && (!byAddress || (request.first <= last && request.last >= entry.key.address))
                   && (!request.byAsid || entry.key.asid == request.asid)
                   && (!request.byVmid || entry.key.vmid == request.vmid));
        if (entry.isUsed() && isMeant)
            remove(entry);
    }
}

void WalkCache::serialize(const char *name, cp::SerializationInterface &serializer)
{
    serializer.start_object(name);
    std::vector<Entry> entries = slots;
    cp::elementsField<Entry>(serializer, "entries", entries, [&](Entry &entry) {
        const auto fields = [&](auto &...held) { (cp::fieldAs<std::uint64_t>(serializer, nullptr, held), ...); };
        serializer.start_array(nullptr, nullptr);
        fields(entry.key.address, entry.key.regime, entry.key.asid, entry.key.vmid, entry.key.ipaNonSecure);
        fields(entry.table.regionSizeLog2, entry.table.address, entry.table.space, entry.table.readOnly, entry.table.privilegedOnly, entry.table.uxn, entry.table.pxn);
        serializer.end_array(nullptr);
        if (entry.table.regionSizeLog2 >= 64 || entry.key.regime > TranslationRegime::El1Realm || entry.table.space > PhysicalSpace::Realm)
            throw std::runtime_error("a table that no walk leads to");
    });
    std::size_t following = next;
    cp::fieldAs<std::uint64_t>(serializer, "next", following);
    serializer.end_object(name);
    if (entries.size() > slots.size() || following >= std::max<std::size_t>(slots.size(), 1))
        throw std::runtime_error("tables that the walk cache has no place for");
    next = entries.size() < slots.size() ? entries.size() : following; // older checkpoints lack the free slots, which were filled first
    entries.resize(slots.size());
    slots = std::move(entries);
}

} // namespace vmsa
