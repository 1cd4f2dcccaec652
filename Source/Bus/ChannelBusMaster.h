#pragma once

#include "Bus/Bus.h"

namespace qx {

// Sends the requests of a master out through its bus port, and keeps the channels that they travel on.
class ChannelBusMaster final : private Channel<AccessRead>::Handler, private Channel<AccessWrite>::Handler {
public:
    // With wholeRange a channel keeps everything that its route treats alike, else a 4 KiB page.
    ChannelBusMaster(Bus &port, bool wholeRange);
    ~ChannelBusMaster();

    template <class Access>
    ChannelCache<Access> &channels()
    {
        if constexpr (std::is_same_v<Access, AccessRead>)
            return reads;
        else
            return writes;
    }

    // Told when direct access to some addresses ends, and of requests that ended because their route changed.
    void setObserver(BusMasterObserver *observer);
    // Requests in progress end with ResetOccurred.
    void reset();
    // The bus serves these addresses differently from now on.
    void invalidateDMI(std::uint64_t base, std::uint64_t size);

private:
    Tx_Result handle(DownstreamRequest<AccessRead> &request) override { return port.doReadAccess(&request); }
    Tx_Result handle(DownstreamRequest<AccessWrite> &request) override { return port.doWriteAccess(&request); }

    Bus &port;
    ChannelCache<AccessRead> reads;
    ChannelCache<AccessWrite> writes;
};

} // namespace qx
