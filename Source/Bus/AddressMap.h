#pragma once

#include "Bus/PageEntry.h"

#include <cstdint>
#include <memory>

class CodeGen;

namespace qx {

// The page table of a mapped bus master for one direction: a radix tree with page entries as leaves. Parts of the address
// space that hold nothing lead through shared empty tables to an unresolved entry, so that a walk needs no test.
template <class A, class Access>
class AddressMap {
public:
    using Entry = PageEntry<A, Access>;

    AddressMap();
    ~AddressMap();
    AddressMap(const AddressMap &) = delete;
    AddressMap &operator=(const AddressMap &) = delete;

    // The entry of the page that the address lies in. One without a handler may be shared: it isn't written to.
    Entry &lookup(A address) const;
    // An entry of this map's own, to be resolved. Takes a reference, which releaseEntry gives back when the page's
    // handler goes; the tables live as long as they have one. The least recently made table is reused when there are
    // many: its pages' handlers are told to leave.
    Entry &getOrCreateEntry(A address);
    void releaseEntry(A address);

    // See MappedBusMaster.
    void emitLookup(CodeGen &code) const;

private:
    struct Tables;
    std::unique_ptr<Tables> tables;
};

extern template class AddressMap<std::uint32_t, AccessRead>;
extern template class AddressMap<std::uint32_t, AccessWrite>;
extern template class AddressMap<std::uint64_t, AccessRead>;
extern template class AddressMap<std::uint64_t, AccessWrite>;

} // namespace qx
