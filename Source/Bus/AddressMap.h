#pragma once

#include "Bus/PageEntry.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <unordered_map>

class CGLabel;
class CodeGen;

namespace qx {

// The page table of an address space for one direction, reads or writes. Its entries lie in groups, each for 256 KiB of neighbouring pages;
// groups used recently also have a place in a small table, where translated code finds them.
template <class A, class Access>
class AddressMap {
public:
    using Entry = PageEntry<A, Access>;

    AddressMap() = default;
    ~AddressMap();
    AddressMap(const AddressMap &) = delete;
    AddressMap &operator=(const AddressMap &) = delete;

    // The entry of the page that the address lies in. Unused pages can share one entry, so callers don't write to an unused one.
    Entry &lookup(A address) const;
    // An entry to write to. Beyond a fixed number of groups the oldest one is reused, and the states of its pages are deleted.
    Entry &getOrCreateEntry(A address);

    // Emits code that looks up the address in r12 in the map that *map points to when the code runs, and leaves the address of the entry in
    // rcx. It changes r8, r10 and the flags. It jumps to the label when the group isn't in the small table: lookup() puts it there.
    static void emitLookup(CodeGen &code, const AddressMap *const *map, CGLabel &unknown);

private:
    struct Place {
        std::uint64_t number = ~std::uint64_t{0}; // the address divided by the size of a group
        Entry *entries = nullptr;
    };
    using Places = std::array<Place, 512>;
    Place &placeOf(std::uint64_t number) const { return (*recent)[number % recent->size()]; }
    static void endPages(Entry *entries);

    static Places none;
    Places *recent = &none; // "none", which stays empty, until there is a group. Translated code expects this member first.
    std::unique_ptr<Places> ownPlaces;
    std::unordered_map<std::uint64_t, std::unique_ptr<Entry[]>> groups;
    std::deque<std::uint64_t> order; // numbers of the groups, the oldest first
};

extern template class AddressMap<std::uint32_t, AccessRead>;
extern template class AddressMap<std::uint32_t, AccessWrite>;
extern template class AddressMap<std::uint64_t, AccessRead>;
extern template class AddressMap<std::uint64_t, AccessWrite>;

} // namespace qx
