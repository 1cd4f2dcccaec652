#pragma once

#include "Memory/VMSA/PageTableWalk.h"
#include "Memory/VMSA/VMSATLB.h"

#include <cstdint>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace vmsa {

class WalkCacheTraceSources;

// Remembers the last table of walks by region of input addresses, so that later walks there read one descriptor.
class WalkCache {
public:
    static constexpr std::size_t maxEntries = 64;

    // Negative sizes mean the largest one, 0 keeps nothing.
    explicit WalkCache(std::int32_t size);
    void setTrace(WalkCacheTraceSources *sources) { trace = sources; }
    WalkCacheTraceSources *getTrace() const { return trace; } // null until there are any

    // An empty table when the region isn't known.
    LastTable lookup(const TLBLookupKey &key) const;
    void fill(const TLBLookupKey &key, const LastTable &table);
    void flush(const TLBInvalidateRequest &request);
    void flushAll();
    void serialize(const char *name, cp::SerializationInterface &serializer);

private:
    struct Entry {
        TLBLookupKey key; // with the first address of the region
        LastTable table;

        bool isUsed() const { return table.regionSizeLog2 != 0; }
    };

    void remove(Entry &entry);

    WalkCacheTraceSources *trace = nullptr;
    std::vector<Entry> slots;
    std::size_t next = 0; // the slot that is filled next, whether others are free or not
};

} // namespace vmsa
