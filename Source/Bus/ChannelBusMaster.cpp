#include "Bus/ChannelBusMaster.h"

namespace qx {

static constexpr std::uint64_t pageSize = 0x1000;

ChannelBusMaster::ChannelBusMaster(Bus &port, bool wholeRange) : port(port), reads(*this, wholeRange), writes(*this, wholeRange)
{
    port.busMapChanged.addBehaviour<&ChannelBusMaster::invalidateDMI>(this);
}

ChannelBusMaster::~ChannelBusMaster()
{
    port.busMapChanged.removeBehaviour<&ChannelBusMaster::invalidateDMI>(this);
    setObserver(nullptr);
}

void ChannelBusMaster::setObserver(BusMasterObserver *observer)
{
    reads.setMasterObserver(observer);
    writes.setMasterObserver(observer);
}

// Monitors can leave out some kinds of memory. Reads and writes of one kind differ in their hints to caches.
std::uint64_t ChannelBusMaster::monitorKey(std::uint64_t page, const MemoryAttributes &attributes)
{
    using Attributes = MemoryAttributes;
    constexpr std::uint32_t hints = Attributes::ReadAllocate | Attributes::WriteAllocate, hintsOfBoth = hints | hints << Attributes::outerShift;
    constexpr std::uint32_t alike = Attributes::Bufferable | Attributes::Bufferable << Attributes::outerShift | Attributes::ShareabilityMask | Attributes::NonSecure;
    static_assert((hintsOfBoth | alike) < 0x1000, "which lies below the number of a page");
    return (page & -pageSize) | (attributes.attributes & alike) | (attributes.attributes & hintsOfBoth ? hintsOfBoth : 0);
}

ChannelBusMaster::Monitor ChannelBusMaster::monitorOf(std::uint64_t page, const MemoryAttributes &attributes) const
{
    if (!pagesWithMonitors[page / pageSize % pagesWithMonitors.size()])
        return Monitor::Unknown;
    const auto known = monitors.find(monitorKey(page, attributes));
    return known == monitors.end() ? Monitor::Unknown : known->second;
}

void ChannelBusMaster::noteMonitor(std::uint64_t page, const MemoryAttributes &attributes, Monitor monitor)
{
    monitors[monitorKey(page, attributes)] = monitor;
    pagesWithMonitors.set(page / pageSize % pagesWithMonitors.size());
}

void ChannelBusMaster::reset()
{
    reads.noteRouteChange();
    writes.noteRouteChange();
}

void ChannelBusMaster::invalidateDMI(std::uint64_t base, std::uint64_t size)
{
    monitors.clear();
    pagesWithMonitors.reset();
    const AddressRange range = AddressRange::sized(base, size);
    reads.removeOverlapping(range);
    writes.removeOverlapping(range);
}

} // namespace qx
