#pragma once

#include "Bus/Bus.h"

#include <bitset>
#include <cstdint>
#include <unordered_map>

namespace qx {

// Sends the requests of a master out through its bus port, and keeps the channels that they travel on.
class ChannelBusMaster final : private Channel<AccessRead>::Handler, private Channel<AccessWrite>::Handler {
public:
    // With wholeRange a channel covers all addresses that its route treats alike, else a 4 KiB page.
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

    // The channel that leads to a LineLender, such as a cache that lends its lines for direct access, if there is one at this address. It
    // covers all pages that the route treats alike, and is found without an access.
    template <class Access> Channel<Access> *findLender(std::uint64_t address, const MemoryAttributes &attributes);

    // Sends a request of any length. Since channels may end with a page, a burst goes on in the next page as another request, unless one
    // has failed.
    template <class Access> Tx_Result transfer(std::uint64_t address, TransactionRecord &record, const MemoryAttributes &attributes);

    // Whether such accesses may go directly to memory of the host, or could do so without the caches on their way.
    template <class Access> bool isHostMemory(std::uint64_t address, const MemoryAttributes &attributes, bool isBehindCaches = false);

    // Told when direct access to some addresses ends, and of requests that ended because their route changed.
    void setObserver(BusMasterObserver *observer);
    // Whether a monitor of the platform watches exclusive accesses to a page. The first such access finds out.
    enum class Monitor : std::uint8_t { Unknown, Absent, Present };
    Monitor monitorOf(std::uint64_t page, const MemoryAttributes &attributes) const;
    void noteMonitor(std::uint64_t page, const MemoryAttributes &attributes, Monitor monitor);

    // Requests in progress end with ResetOccurred.
    void reset();
    // The bus serves these addresses differently from now on.
    void invalidateDMI(std::uint64_t base, std::uint64_t size);

private:
    static std::uint64_t monitorKey(std::uint64_t page, const MemoryAttributes &attributes);
    Tx_Result handle(DownstreamRequest<AccessRead> &request) override { return port.doReadAccess(&request); }
    Tx_Result handle(DownstreamRequest<AccessWrite> &request) override { return port.doWriteAccess(&request); }

    Bus &port;
    ChannelCache<AccessRead> reads;
    ChannelCache<AccessWrite> writes;
    ChannelCache<AccessRead> readLenders; // channels to LineLenders
    ChannelCache<AccessWrite> writeLenders;
    std::unordered_map<std::uint64_t, Monitor> monitors;
    std::bitset<16384> pagesWithMonitors; // pages with an entry in "monitors", by the low bits of their number: saves the search for most pages
};

} // namespace qx
