#pragma once

#include "Bus/AddressSpacePages.h"
#include "Bus/ChannelBusMaster.h"
#include "Bus/LineLender.h"
#include "Bus/MemoryMapping.h"
#include "Bus/PageDmiTable.h"
#include "Bus/WaitingStores.h"
#include "Framework/Recycled.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace qx {

// Whether an aligned access with these flags may go to the page's host memory without further checks.
template <class A, class Access>
bool mayGoDirectly(const PageEntry<A, Access> &entry, std::uint32_t flags)
{
    return AccessFlags::mayGoDirectly(flags) && (entry.allowsUnaligned || !(flags & AccessFlags::needsNormalMemory))
           && (entry.allowsAtomics || !(flags & AccessFlags::atomic));
}

// The state of a page that has been used, to which its PageEntry points. It makes the accesses that can't go straight to host memory:
// checks them with the page's mapping, sends them to the bus, and installs the direct access that comes back. It observes whatever direct
// access depends on, and ends it in time.
//
// A page that several mappings share is divided into granules of 32 bytes, each with a record; no element crosses one. The first access to
// a granule can open direct access to more than the granule: to the whole block for which its mapping holds. The records stay when a
// mapping later holds for all of the page.
template <class A, class Access>
class PageState final : public Recycled<PageState<A, Access>>, MemoryMapping::Observer, Channel<Access>::Observer, BusMasterObserver {
public:
    using Owner = MappedPagesOwner<A>;

    PageState(PageEntry<A, Access> &entry, Owner &owner, ChannelBusMaster &bus, PartialPages &partialPages, A address, MemoryMapping &mapping);
    // Leaves the entry unused.
    ~PageState() override;

    // Count elements of 2^log2Size bytes, all in this page, at an address aligned to their size. With count 0 the page only finds out
    // whether it can be accessed directly. After PageAccessRefresh the caller replaces this state by a new one.
    PageAccessStatus access(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // A plain access to host memory. False if some of the bytes can't be accessed directly: then nothing has happened.
    bool copy(A address, void *data, std::uint32_t size);
    // Bytes at any address.
    PageAccessStatus accessUnaligned(A address, void *data, std::uint32_t count, std::uint32_t flags);

    // Reads or writes the allocation tags of count times 16 bytes, all in this page, at an address aligned to that. Memory without tags has
    // zeroes, and ignores writes. A write without values only checks for faults.
    PageAccessStatus accessTags(A address, std::uint8_t *tags, std::uint32_t count, std::uint32_t flags);

    // All tags of the page, if accesses to them may go there directly.
    const std::uint8_t *getPageTags() const;

    // Exclusive accesses may follow the others to host memory once it is known that no monitor wants to see them.
    void reviewExclusives();
    // The same for a page that is only direct in parts. A lender then lends the line that the exclusive access has brought.
    void reviewExclusivesInParts(A address);
    // The bus address of an exclusive access that access() may make like a plain one, because a cache lends the page's lines and other
    // masters can share them; else nothing.
    std::optional<std::uint64_t> findForExclusives(A address) const
    {
        const bool isPlain = lender && entry.allowsExclusives && (records[0].attributes.attributes & MemoryAttributes::ShareabilityMask);
        return isPlain ? std::optional(records[0].busAddress + (address & 0xfff)) : std::nullopt;
    }

    // Whether nobody can tell how many stores write a line of the page: a cache keeps the line, and accesses to it take no time and aren't
    // traced. Then a single store can zero a block.
    bool isLentFreely() const
    {
        constexpr std::uint32_t kept = MemoryAttributes::InnerMask | MemoryAttributes::OuterMask; // written back, and allocated for any access
        return lender && lender->isFree() && (records[0].attributes.attributes & kept) == kept;
    }
    // Whether only parts of the page, such as lines of a cache, may be accessed directly.
    bool isDirectInParts() const { return partialPage && !isWholeDirect; }

private:
    struct Record {
        MemoryMapping *mapping = nullptr;
        MemoryAttributes attributes;       // of the mapping, for this direction
        std::uint64_t busAddress = 0;      // of the granule
        unsigned mappedLog2 = 0;           // the aligned block around it that the mapping holds for, up to the page
        Channel<Access> *channel = nullptr; // the route that covers the whole granule
        bool endsInMemory = false;          // the route leads to memory, not to a device, whatever caches are on the way
        bool isUnbuffered = false;          // no write buffer is at its end, which could show its stores
        bool isObserved = false;           // this state is told when direct access through the channel ends
        // This state's places among the observers of the mapping, of the channel, and of its direct access: such lists can have thousands
        std::uint32_t placeInMapping = 0, placeInChannel = 0, placeAmongMasters = 0;
    };

    static bool isNormal(const Record &record) { return (record.attributes.attributes & MemoryAttributes::OuterMask) > MemoryAttributes::OuterDevice; }
    bool isUnmonitored(const Record &record) const { return bus.monitorOf(record.busAddress, record.attributes) == ChannelBusMaster::Monitor::Absent; }
    std::uint32_t granuleSize() const { return 1u << granuleShift; }
    std::size_t recordCount() const { return std::size_t{1} << (12 - granuleShift); }
    Record &recordOf(A address) { return records[(address & 0xfff) >> granuleShift]; }

    MemoryMapping &mappingFor(Record &record, A address);
    void bind(Record &record, A address, MemoryMapping &mapping);
    void attach(Record &record, Channel<Access> &channel);
    void detach(Record &record);
    void directAccessMayBegin(Record &record);
    void ignoreGrants(Record &record);
    void ignoreAllGrants();
    void markExclusive(Record &record);
    Tx_Result sendExclusively(Record &record, std::uint64_t busAddress, TransactionRecord &transaction);

    bool copyDirectly(A address, void *data, std::uint32_t size);
    bool copyParts(std::uint32_t offset, std::uint8_t *data, std::uint32_t size);
    bool copyBuffered(std::uint32_t offset, std::uint8_t *data, std::uint32_t size);
    // The tag of the 16 bytes that the address lies in; null without tags.
    std::uint8_t *findTag(Record &record, A address);
    // False when the access must not be made.
    bool passesTagCheck(Record &record, MemoryMapping &mapping, A address, std::uint32_t size, std::uint32_t flags);
    PageAccessStatus accessPieces(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    PageAccessStatus accessPiece(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    PageAccessStatus transfer(Record &record, const MemoryMapping &mapping, AccessCheck check, A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // Lets memory perform an atomic instruction (see AtomicUpdate); nothing when the core has to make the access like any other.
    std::optional<PageAccessStatus> updateFar(Record &record, MemoryMapping &mapping, A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    // The status of a checked access, after the bus has answered its last transaction. Reports faults.
    PageAccessStatus conclude(Record &record, AccessCheck check, Tx_Result result, const TransactionRecord &transaction, A address, std::uint32_t flags);
    Tx_Result send(Record &record, std::uint64_t busAddress, TransactionRecord &transaction);
    bool waitsForDevice(Record &record, std::uint64_t busAddress);
    // Sends the transaction to the bus, unless the lender has served it already
    Tx_Result sendOn(Tx_Result lent, Record &record, std::uint64_t busAddress, TransactionRecord &transaction);
    PageAccessStatus accessLine(A address, void *data, std::uint32_t log2Size, std::uint32_t count, std::uint32_t flags);
    Tx_Result borrow(std::uint64_t busAddress, std::uint8_t *data, std::uint64_t size, std::uint64_t &ticks);
    void install(Record &record, std::uint64_t busAddress, const TransactionRecord &answer);
    void lookForStores(Record &record);
    void beginDirectAccess(Record &record, std::uint8_t *host, std::uint32_t cost);
    // Restores direct access to the whole page, if an earlier mapping had it.
    bool resumeDirectAccess(Record &record, const MemoryMapping &mapping);
    void endDirectAccess(); // of data
    void endTagAccess();
    void findLender(const Record &record, const MemoryMapping &mapping);
    void borrowFrom(Channel<Access> *way);
    void forgetLender();
    // Prepares the page for direct access to parts of it; setParts then opens them.
    void openInParts();
    // Opens parts of the page for translated code, or closes them: host is the place of the first byte, or null.
    void setParts(std::uint32_t first, std::uint32_t last, std::uint8_t *host);
    void closeParts(std::uint32_t first, std::uint32_t last);
    void invalidateRange(std::uint32_t first, std::uint32_t last);
    // Where the aligned block begins in the page that a record's mapping covers
    std::uint32_t blockBegin(std::size_t record) const { return (record << granuleShift) >> records[record].mappedLog2 << records[record].mappedLog2; }
    void invalidateBlock(std::size_t record);

    void mappingInvalidated(MemoryMapping *mapping) override;
    void channelRevoked(Channel<Access> &channel) override;
    void invalidate(const AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}

    bool mayBeDirect = false; // some of the page, or its tags; if not, withdrawals are ignored
    std::uint8_t *granted = nullptr; // host memory of the whole page, kept for later mappings until the bus withdraws it
    std::uint32_t costOfGranted = 0;
    Record *grantedTo; // the record whose access brought "granted"
    std::size_t observedRecords = 0;
    PageEntry<A, Access> &entry;
    Owner &owner;
    ChannelBusMaster &bus;
    MemoryClient *const costSink; // the core, which is told of bus accesses and of the time that accesses take; may be null
    const DirectBlocks *const blocks; // where translated code finds lines of a cache; null where it doesn't
    const A pageAddress;
    const unsigned granuleShift;
    Record whole; // the only record of most pages
    const std::unique_ptr<Record[]> several;
    MemoryMapping *refused = nullptr; // the invalid mapping with which this state was made: the access that follows reports its fault
    Record *const records;
    PageDmiTable directForCpp; // what only C++ code accesses directly: parts of the page, or all of it where tags are checked
    std::uint8_t *pageTags = nullptr; // null until they are known
    bool isWholeDirect = false; // the entry gives direct access to the whole page
    TaggedPage taggedPage;
    PartialPage *partialPage = nullptr; // null unless the page is direct in parts
    bool isBorrowing = false;
    PartialPages &partialPages;
    BufferedPage buffered; // the page's stores that wait in the core's write buffer, if that shows them: loads look there first
    LineLender<Access> *lender = nullptr; // serves the whole page, while the mapping allows all plain accesses
    // The channel that leads to the lender; null without one. It is the record's own channel, if that exists already: accesses that the
    // lender serves need none.
    Channel<Access> *wayToLender = nullptr;
    std::uint32_t placeInWay = 0; // this state's place among the observers of that channel
};

extern template class PageState<std::uint32_t, AccessRead>;
extern template class PageState<std::uint32_t, AccessWrite>;
extern template class PageState<std::uint64_t, AccessRead>;
extern template class PageState<std::uint64_t, AccessWrite>;

} // namespace qx
