#pragma once

#include "Bus/PageEntry.h"

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

class CodeGen;

namespace qx {

// The page table of a mapped bus master for one direction: a radix tree with page entries as leaves. Parts of the address
// space that hold nothing lead through shared empty tables to an unused entry, so that a walk needs no test.
template <class A, class Access>
class AddressMap {
public:
    using Entry = PageEntry<A, Access>;

    AddressMap();
    ~AddressMap();
    AddressMap(const AddressMap &) = delete;
    AddressMap &operator=(const AddressMap &) = delete;

    // The entry of the page that the address lies in. An unused one may be shared: it isn't written to.
    Entry &lookup(A address) const;
    // An entry to write to. Beyond a fixed number of leaf tables the oldest is reused, and its pages end.
    Entry &getOrCreateEntry(A address);

    // Writes the walk: the address in r12, the entry's address out in rcx; r8, r10 and the flags are lost.
    void emitLookup(CodeGen &code);

private:
    struct Leaf {
        std::unique_ptr<Entry[]> entries;
        void **slot; // that leads to it
    };

    // Where the last walk of translated code ended: the next one mostly ends there too, and saves the way.
    struct RecentLeaf {
        static constexpr std::uint64_t none = ~std::uint64_t{0};
        std::uint64_t number = none; // the address without the bits that are looked up in the leaf
        Entry *entries = nullptr;
    };

    void takeLeaf(void **slot);
    static void endPages(Entry *entries);

    std::unique_ptr<void *[]> top;
    std::vector<std::unique_ptr<void *[]>> tables;
    std::deque<Leaf> leaves; // the oldest first
    RecentLeaf recent;
};

extern template class AddressMap<std::uint32_t, AccessRead>;
extern template class AddressMap<std::uint32_t, AccessWrite>;
extern template class AddressMap<std::uint64_t, AccessRead>;
extern template class AddressMap<std::uint64_t, AccessWrite>;

} // namespace qx
