#pragma once

#include "Bus/AddressMap.h"

#include <cstdint>
#include <type_traits>

class CodeGen;

namespace qx {

class ChannelBusMaster;
class MemoryCoreCallbackInterface;
class MemoryMapping;
class PartialPages;

// An access that reaches into the next page, for the owner to judge.
struct PageCrossingRequest {
    std::uint64_t address;
    bool isRead;
    std::uint32_t elementSize;
    std::uint32_t count;
    std::uint32_t overflowBytes;  // beyond the first page; 0 when an unaligned access ends exactly there
    bool unaligned;
};

struct PageCrossingDecision {
    bool doFirst = true;
    bool doSecond = true;
    // Of unaligned accesses: this part is made byte by byte, as an aligned access.
    bool firstViaElementRoutine = false;
    bool secondViaElementRoutine = false;
    std::uint32_t firstPageShortening = 0;  // bytes that an unaligned access leaves out at the end of the first page
};

// Reads and writes guest memory by page. Each page that was used has an entry in a table; while the entry has a host
// pointer, the access is a copy. Translated code walks the same tables. Where a page lies and which checks apply is the
// owner's answer, a MemoryMapping.
//
// Addresses of elements are aligned to their size. The flags are those of AccessFlags.
template <class A>
class MappedBusMaster {
public:
    class Owner {
    public:
        // Never null. The kind is an AccessKind.
        virtual MemoryMapping *getMapping(A address, std::uint32_t kind) = 0;
        // Where the page after this address begins.
        virtual A rangeEndForAddress(A address) { return (address + 0x1000) & ~A{0xfff}; }
        // Told of bus accesses and of the time that direct ones take; may be null. Asked when a page is first used.
        virtual MemoryCoreCallbackInterface *getCostSink() = 0;
        // Pages are to be translated afresh for each access, and none gets direct access to memory.
        virtual bool mustRebuildPage() = 0;
        // Any access to the page may go to host memory now, without a cost.
        virtual void directAccessBegan(A /*page*/, bool /*isRead*/, std::uint8_t * /*host*/) {}
        // The page's entry had a host pointer until now, or its tags were known.
        virtual void directAccessEnded(A /*page*/, bool /*isRead*/) {}
        // Anything but PageAccessOk ends the access with that status before any part is made.
        virtual PageAccessStatus resolvePageCrossing(PageCrossingRequest &, PageCrossingDecision &, std::uint32_t /*flags*/)
        {
            return PageAccessOk;
        }

    protected:
        ~Owner() = default;
    };

    // The partial pages outlive it.
    MappedBusMaster(Owner &owner, ChannelBusMaster &bus, PartialPages &partialPages);
    MappedBusMaster(const MappedBusMaster &) = delete;
    MappedBusMaster &operator=(const MappedBusMaster &) = delete;

    // Count elements of 2^log2Size bytes.
    PageAccessStatus read(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    PageAccessStatus write(A address, const void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // The same at an address that isn't aligned.
    PageAccessStatus readUnaligned(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    PageAccessStatus writeUnaligned(A address, const void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);

    // A plain access of all bytes at once, if they lie in one page and in host memory. Else nothing happens, and it returns false.
    bool readDirectly(A address, void *data, std::uint32_t size);
    bool writeDirectly(A address, const void *data, std::uint32_t size);

    // The allocation tags of count times 16 bytes, from an address that is aligned to that; see PageState.
    PageAccessStatus readTags(A address, std::uint8_t *tags, std::uint32_t count);
    PageAccessStatus writeTags(A address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags);

    // Those of its page, which may be accessed directly until the owner is told that this has ended; null when they can't be.
    const std::uint8_t *getPageTags(A address, bool isRead);

    // Host memory of the page that the address lies in; null when it can't be accessed directly.
    std::uint8_t *getReadHostPage(A address, std::uint32_t flags);
    std::uint8_t *getWriteHostPage(A address, std::uint32_t flags);
    // After an exclusive access, which has told whether somebody monitors the page: the next ones may go directly.
    void reviewExclusives(A address, bool isRead);

    // The mapping that governs an address; an invalid one when it doesn't translate.
    MemoryMapping &getReadMapping(A address);
    MemoryMapping &getWriteMapping(A address);

    // For translated code, which finds pages by itself.
    const AddressMap<A, AccessRead> &getReadPages() const { return readPages; }
    const AddressMap<A, AccessWrite> &getWritePages() const { return writePages; }

    // For accesses that look at the page entry themselves.
    template <class Access> PageEntry<A, Access> &lookup(A address) const
    {
        if constexpr (std::is_same_v<Access, AccessRead>)
            return readPages.lookup(address);
        else
            return writePages.lookup(address);
    }
    Owner &getOwner() const { return owner; }

private:
    template <class Access> PageAccessStatus access(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    template <class Access> PageAccessStatus accessUnaligned(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    template <class Access> PageAccessStatus accessTags(A address, std::uint8_t *tags, std::uint32_t count, std::uint32_t flags);
    template <class Access> std::uint8_t *getHostPage(A address, std::uint32_t flags);
    template <class Access> bool transferDirectly(A address, void *data, std::uint32_t size);

    template <class Access> void copyDirectly(const PageEntry<A, Access> &entry, A address, void *data, std::uint32_t size) const;
    template <class Access> PageState<A, Access> &getPage(A address);
    template <class Access, class Operation> PageAccessStatus onPage(A address, Operation &&operation);

    Owner &owner;
    ChannelBusMaster &bus;
    PartialPages &partialPages;
    const bool copiesUnaligned; // else such accesses take the long way
    AddressMap<A, AccessRead> readPages;
    AddressMap<A, AccessWrite> writePages;
};

extern template class MappedBusMaster<std::uint32_t>;
extern template class MappedBusMaster<std::uint64_t>;

} // namespace qx
