#pragma once

#include "Bus/AddressMap.h"

#include <cstdint>
#include <type_traits>

namespace qx {

class ChannelBusMaster;
class DirectBlocks;
class MemoryClient;
class MemoryMapping;
class PartialPages;

// The owner of an address space: translates addresses for its pages, and is told of direct access to them.
template <class A>
class MappedPagesOwner {
public:
    // Never null.
    virtual MemoryMapping *getMapping(A address) = 0;
    // Where the page after this address begins.
    virtual A rangeEndForAddress(A address) { return (address + 0x1000) & ~A{0xfff}; }
    // The core to tell of bus accesses and of the time that direct accesses take; may be null.
    virtual MemoryClient *getCostSink() = 0;
    // Whether each access has to translate its page again. Then no page gets direct access to memory.
    virtual bool mustRebuildPage() = 0;
    // From now on, any plain access to the page may go to host memory. Not called for pages whose direct accesses take time.
    virtual void directAccessBegan(A /*page*/, bool /*isRead*/, std::uint8_t * /*host*/) {}
    // Direct access to the page has ended: its entry had a host pointer until now, or its allocation tags were known.
    virtual void directAccessEnded(A /*page*/, bool /*isRead*/) {}
    // The table in which translated code finds parts of pages that may be accessed directly; null if it doesn't use one.
    virtual const DirectBlocks *getBlocks(bool /*isRead*/) const { return nullptr; }
    // Told of an access that begins at the address and goes on in the next page. "access" is an AccessKind.
    virtual void pageIsCrossed(A /*address*/, std::uint32_t /*size*/, std::uint32_t /*access*/) {}

protected:
    ~MappedPagesOwner() = default;
};

// Reads, or writes, guest memory page by page. Each page that was used has an entry in a table, which translated code searches, too; while
// the entry has a host pointer, an access is a copy. The owner's MemoryMapping tells where a page lies and which checks apply. Flags are
// those of AccessFlags.
//
// An access that goes on in the next page is made in two parts. If the second one fails, the first has been made.
template <class A, class Access>
class MappedPages {
public:
    static constexpr bool areRead = std::is_same_v<Access, AccessRead>;
    template <class Type> using Data = std::conditional_t<areRead, Type, const Type>;

    MappedPages(MappedPagesOwner<A> &owner, ChannelBusMaster &bus, PartialPages &partialPages);
    MappedPages(const MappedPages &) = delete;
    MappedPages &operator=(const MappedPages &) = delete;

    // Accesses "count" elements of 2^log2Size bytes, at an address that is aligned to their size.
    PageAccessStatus access(A address, Data<void> *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // Accesses "size" bytes at any address.
    PageAccessStatus accessUnaligned(A address, Data<void> *data, std::uint32_t size, std::uint32_t flags);
    // A plain access of all bytes at once, if they lie in one page and in host memory. Else nothing happens, and it returns false.
    bool accessDirectly(A address, Data<void> *data, std::uint32_t size);

    // Reads or writes the allocation tags of count times 16 bytes, from an address that is a multiple of 16; see PageState.
    PageAccessStatus accessTags(A address, Data<std::uint8_t> *tags, std::uint32_t count, std::uint32_t flags);
    // The tags of the address's page. They may be read directly until the owner is told that this has ended; null when they can't be.
    const std::uint8_t *getPageTags(A address) const;

    // Host memory of the page that the address lies in; null when it can't be accessed directly.
    std::uint8_t *getHostPage(A address, std::uint32_t flags);
    // Whether one store may zero a whole block of the page, as nobody can tell it from several. This holds while a cache keeps the page's
    // lines and lends them to this core, and accesses to them take no time and aren't traced.
    bool isLentFreely(A address) const;
    // Called after an exclusive access, which has shown whether a monitor watches the page: if none does, the next ones may go directly.
    void reviewExclusives(A address);

    // Translated code searches this table by itself.
    const AddressMap<A, Access> &getTable() const { return table; }
    // For accesses that look at the page entry themselves.
    PageEntry<A, Access> &lookup(A address) const { return table.lookup(address); }

private:
    void copyDirectly(const PageEntry<A, Access> &entry, A address, Data<void> *data, std::uint32_t size) const;
    PageState<A, Access> &getPage(A address);
    template <class Operation> PageAccessStatus onPage(A address, Operation &&operation);

    MappedPagesOwner<A> &owner;
    ChannelBusMaster &bus;
    PartialPages &partialPages;
    AddressMap<A, Access> table;
};

extern template class MappedPages<std::uint32_t, AccessRead>;
extern template class MappedPages<std::uint32_t, AccessWrite>;
extern template class MappedPages<std::uint64_t, AccessRead>;
extern template class MappedPages<std::uint64_t, AccessWrite>;

// The pages of one address space, for reads and for writes. The partial pages, of which only parts such as lines of a cache may be accessed
// directly, outlive them.
template <class A>
struct AddressSpacePages {
    AddressSpacePages(MappedPagesOwner<A> &owner, ChannelBusMaster &bus, PartialPages &partialPages)
        : reads(owner, bus, partialPages)
        , writes(owner, bus, partialPages)
    {
    }

    MappedPages<A, AccessRead> reads;
    MappedPages<A, AccessWrite> writes;
};

} // namespace qx
