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

// What accesses by page ask whoever makes them.
template <class A>
class MappedPagesOwner {
public:
    // Never null.
    virtual MemoryMapping *getMapping(A address) = 0;
    // Where the page after this address begins.
    virtual A rangeEndForAddress(A address) { return (address + 0x1000) & ~A{0xfff}; }
    // Told of bus accesses and of the time that direct ones take; may be null. Asked when a page is first used.
    virtual MemoryClient *getCostSink() = 0;
    // Pages are to be translated afresh for each access, and none gets direct access to memory.
    virtual bool mustRebuildPage() = 0;
    // Any access to the page may go to host memory now, without a cost.
    virtual void directAccessBegan(A /*page*/, bool /*isRead*/, std::uint8_t * /*host*/) {}
    // The page's entry had a host pointer until now, or its tags were known.
    virtual void directAccessEnded(A /*page*/, bool /*isRead*/) {}
    // Where translated code finds parts of pages; null where it doesn't.
    virtual const DirectBlocks *getBlocks(bool /*isRead*/) const { return nullptr; }
    // An access of so many bytes, a read or a write, begins at the address and goes on in the next page.
    virtual void pageIsCrossed(A /*address*/, std::uint32_t /*size*/, std::uint32_t /*access*/) {}

protected:
    ~MappedPagesOwner() = default;
};

// Reads, or writes, guest memory by page. Each page that was used has an entry in a table; while the entry has a host
// pointer, the access is a copy. Translated code walks the same table. Where a page lies and which checks apply is the
// owner's answer, a MemoryMapping. The flags are those of AccessFlags.
template <class A, class Access>
class MappedPages {
public:
    static constexpr bool areRead = std::is_same_v<Access, AccessRead>;
    template <class Type> using Data = std::conditional_t<areRead, Type, const Type>;

    MappedPages(MappedPagesOwner<A> &owner, ChannelBusMaster &bus, PartialPages &partialPages);
    MappedPages(const MappedPages &) = delete;
    MappedPages &operator=(const MappedPages &) = delete;

    // Count elements of 2^log2Size bytes, at an address that is aligned to their size.
    PageAccessStatus access(A address, Data<void> *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // So many bytes at any address.
    PageAccessStatus accessUnaligned(A address, Data<void> *data, std::uint32_t size, std::uint32_t flags);
    // A plain access of all bytes at once, if they lie in one page and in host memory. Else nothing happens, and it returns false.
    bool accessDirectly(A address, Data<void> *data, std::uint32_t size);

    // The allocation tags of count times 16 bytes, from an address that is aligned to that; see PageState.
    PageAccessStatus accessTags(A address, Data<std::uint8_t> *tags, std::uint32_t count, std::uint32_t flags);
    // Those of its page, which may be accessed directly until the owner is told that this has ended; null when they can't be.
    const std::uint8_t *getPageTags(A address) const;

    // Host memory of the page that the address lies in; null when it can't be accessed directly.
    std::uint8_t *getHostPage(A address, std::uint32_t flags);
    // Whether it makes no difference how many stores write to a line of the page, which a cache has.
    bool isLentFreely(A address) const;
    // After an exclusive access, which has told whether somebody monitors the page: the next ones may go directly.
    void reviewExclusives(A address);

    // For translated code, which finds pages by itself.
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

// Both for one address space. The partial pages outlive it.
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
