/*
 * Looks up a channel by address and attributes in one of four caches, chosen by direction and by
 * whether the channel must end at a LineLender, and sends the request along it. Where a cache has
 * to acquire a channel, its requests leave through the bus port by way of the private handle()
 * methods. When the bus map changes, the port calls invalidateDMI, which drops the channels of
 * that range and the notes on monitors, so that later accesses find both anew.
 */
#include "Bus/ChannelBusMaster.h"

#include "Bus/LineLender.h"
#include "Bus/SnoopRequest.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

// Sends the accesses of a master over its channels, and notes for which pages the platform monitors exclusive accesses.

namespace qx {

static constexpr std::uint64_t pageSize = 0x1000;

ChannelBusMaster::ChannelBusMaster(Bus &port, bool wholeRange)
    : port(port)
    , reads(*this, wholeRange)
    , writes(*this, wholeRange)
    , readLenders(*this, true)
    , writeLenders(*this, true)
{
    port.busMapChanged.addBehaviour<&ChannelBusMaster::invalidateDMI>(this);
}

ChannelBusMaster::~ChannelBusMaster()
{
    // The port is only referenced and can outlive this object, so it must not keep a behaviour
    // that points here.
    port.busMapChanged.removeBehaviour<&ChannelBusMaster::invalidateDMI>(this);
    setObserver(nullptr);
}

template <class Access>
Channel<Access> *ChannelBusMaster::findLender(std::uint64_t address, const MemoryAttributes &attributes)
{
    ChannelCache<Access> *ways;
    if constexpr (std::is_same_v<Access, AccessRead>)
        ways = &readLenders;
    else
        ways = &writeLenders;
    // A channel found by an earlier question is used again, so the route is asked only when none
    // is known.
    if (Channel<Access> *const known = ways->find(address, attributes))
        return known;
    TransactionRecord question;
    question.requestKind = LineLender<Access>::question;
    // No beats: the question travels the route like a request but moves no data.
    question.count = 0;
    return ways->acquire(address, question, attributes).channel;
}

template <class Access>
Tx_Result ChannelBusMaster::transfer(std::uint64_t address, TransactionRecord &record, const MemoryAttributes &attributes)
{
    // Gives the whole page at its start, and 0x10 at 0x1FF0.
    const auto leftInPage = [](std::uint64_t at) { return pageSize - at % pageSize; };
    const std::uint64_t length = record.length();
    if (length <= leftInPage(address))
        return channels<Access>().acquire(address, record, attributes).result;

    // No grant can stand for several pages, so the record ends without one, and the pieces may not
    // ask for any.
    record.clearGrant();
    TransactionRecord piece = record;
    piece.allowDMI = false;
    // With beats of 8 bytes, a burst from 0xFFC has the remainder 4, so the beat up to 0x1003
    // would lie in two pages. From 0xFF8 the remainder is 0, and the boundary falls between beats.
    const bool cutsBeats = address & (record.beatSize() - 1); // a page boundary cuts a beat: the burst goes on in single bytes
    if (cutsBeats) {
        piece.log2Size = 0;
        // The pieces now count bytes, while the array has one entry for a beat: responses for
        // single bytes would run past its end.
        piece.beatResponses = nullptr;
    }
    Tx_Result result = Tx_Result::Ok;
    std::uint64_t done = 0;
    while (done < length && result == Tx_Result::Ok) {
        // For 0x40 bytes from 0xFF0 the pieces are 0x10 bytes, then 0x30 bytes from 0x1000.
        const std::uint64_t size = std::min(length - done, leftInPage(address + done));
        piece.data = record.data + done;
        piece.index = 0;
        piece.count = static_cast<std::uint32_t>(size >> piece.log2Size);
        result = channels<Access>().acquire(address + done, piece, attributes).result;
        // Moves on to the entries of the next piece; a null pointer has to stay null.
        piece.beatResponses += piece.beatResponses ? piece.count : 0;
        done += size;
    }
    // One piece record serves the whole loop, so each request starts with the ticks that the one
    // before left.
    record.elapsedTicks = piece.elapsedTicks;
    // The burst counts as finished even if a failure kept later pieces from being sent.
    record.index = record.count;
    // A failed piece is part of "done", so its beats keep their own responses and only those
    // behind it get the result. If the first 8 of 16 beats lie in a page and fail, entries 8 to 15
    // are filled. With cut beats nothing was recorded, so the result goes into all entries.
    const auto answered = static_cast<std::uint32_t>(cutsBeats ? 0 : done >> record.log2Size);
    if (record.beatResponses)
        std::memset(record.beatResponses + answered, static_cast<int>(result), record.count - answered);
    return result;
}

template <class Access>
bool ChannelBusMaster::isHostMemory(std::uint64_t address, const MemoryAttributes &attributes, bool isBehindCaches)
{
    TransactionRecord question;
    question.count = 0;
    question.allowDMI = true;
    question.coherence = isBehindCaches ? ACE::Preload : 0; // Preload: caches pass the question on to memory
    // Ok alone isn't enough: the answer must also have left a host address for this direction in
    // the question.
    return channels<Access>().acquire(address, question, attributes).result == Tx_Result::Ok && question.hostFor<Access>();
}

// The templates are defined only in this source file, so other files can link to no more than
// these instances.
template bool ChannelBusMaster::isHostMemory<AccessRead>(std::uint64_t, const MemoryAttributes &, bool);
template bool ChannelBusMaster::isHostMemory<AccessWrite>(std::uint64_t, const MemoryAttributes &, bool);
template Channel<AccessRead> *ChannelBusMaster::findLender<AccessRead>(std::uint64_t, const MemoryAttributes &);
template Channel<AccessWrite> *ChannelBusMaster::findLender<AccessWrite>(std::uint64_t, const MemoryAttributes &);
template Tx_Result ChannelBusMaster::transfer<AccessRead>(std::uint64_t, TransactionRecord &, const MemoryAttributes &);
template Tx_Result ChannelBusMaster::transfer<AccessWrite>(std::uint64_t, TransactionRecord &, const MemoryAttributes &);

void ChannelBusMaster::setObserver(BusMasterObserver *observer)
{
    reads.setMasterObserver(observer);
    writes.setMasterObserver(observer);
}

// Monitors can ignore some memory types, so the type is part of the key. Allocation hints differ between reads and writes of the same
// memory: only whether there are any counts.
std::uint64_t ChannelBusMaster::monitorKey(std::uint64_t page, const MemoryAttributes &attributes)
{
    using Attributes = MemoryAttributes;
    constexpr std::uint32_t hints = Attributes::ReadAllocate | Attributes::WriteAllocate, hintsOfBoth = hints | hints << Attributes::outerShift;
    constexpr std::uint32_t type = Attributes::Bufferable | Attributes::Modifiable; // a core may refuse exclusive accesses to some memory types
    constexpr std::uint32_t alike = type | type << Attributes::outerShift | Attributes::ShareabilityMask | Attributes::NonSecure;
    static_assert((hintsOfBoth | alike) < 0x1000, "which lies below the number of a page");
    // A single hint sets all four hint bits, so memory with only ReadAllocate and the same memory
    // with only WriteAllocate share a key. Any address in the page will do: 0x5678 counts as
    // 0x5000.
    return (page & -pageSize) | (attributes.attributes & alike) | (attributes.attributes & hintsOfBoth ? hintsOfBoth : 0);
}

ChannelBusMaster::Monitor ChannelBusMaster::monitorOf(std::uint64_t page, const MemoryAttributes &attributes) const
{
    // A clear bit proves that there is no entry. A set bit doesn't prove one, since pages
    // 0x4000000 apart share it, so the map decides then.
    if (!pagesWithMonitors[page / pageSize % pagesWithMonitors.size()])
        return Monitor::Unknown;
    const auto known = monitors.find(monitorKey(page, attributes));
    return known == monitors.end() ? Monitor::Unknown : known->second;
}

void ChannelBusMaster::noteMonitor(std::uint64_t page, const MemoryAttributes &attributes, Monitor monitor)
{
    monitors[monitorKey(page, attributes)] = monitor;
    // Must go with every new entry, or monitorOf would never look for it.
    pagesWithMonitors.set(page / pageSize % pagesWithMonitors.size());
}

void ChannelBusMaster::reset()
{
    reads.noteRouteChange();
    writes.noteRouteChange();
}

void ChannelBusMaster::invalidateDMI(std::uint64_t base, std::uint64_t size)
{
    // The notes of all pages go, whatever the range: a bit can stand for several pages and can't
    // be cleared for one of them. The cost is only that the next exclusive accesses find out
    // again.
    monitors.clear();
    pagesWithMonitors.reset();
    const AddressRange range = AddressRange::sized(base, size);
    reads.removeOverlapping(range);
    writes.removeOverlapping(range);
    // Otherwise findLender would go on returning a channel along the former route.
    readLenders.removeOverlapping(range);
    writeLenders.removeOverlapping(range);
}

} // namespace qx
