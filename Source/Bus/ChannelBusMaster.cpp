#include "Bus/ChannelBusMaster.h"

namespace qx {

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

void ChannelBusMaster::reset()
{
    reads.noteRouteChange();
    writes.noteRouteChange();
}

void ChannelBusMaster::invalidateDMI(std::uint64_t base, std::uint64_t size)
{
    const AddressRange range = AddressRange::sized(base, size);
    reads.removeOverlapping(range);
    writes.removeOverlapping(range);
}

} // namespace qx
