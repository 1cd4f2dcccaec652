#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Cache/AttributeSets.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace cache {

// Pages of memory below a cache that it may read or write by itself, for as long as the bus allows it.
class DirectMemory final : private qx::BusMasterObserver {
public:
    explicit DirectMemory(qx::ChannelBusMaster &master) : master(master) { master.setObserver(this); }
    ~DirectMemory() { master.setObserver(nullptr); }

    // Where the address lies in the host; null when the bus is to be asked.
    template <class Access> std::uint8_t *find(qx::TransactionKind kind, const qx::MemoryAttributes &attributes, std::uint64_t address);
    // Has the host bring what will be read.
    void expect(const qx::MemoryAttributes &attributes, std::uint64_t address)
    {
        if (const Page *const page = reads.find(attributes, address))
            __builtin_prefetch(page->host + address % pageSize);
    }
    // What the bus answered to a request.
    template <class Access> void learn(const qx::TransactionRecord &record, const qx::MemoryAttributes &attributes, std::uint64_t address);

    std::function<void(const qx::AddressRange &range)> onWithdrawal; // by the bus

private:
    static constexpr std::uint64_t pageSize = 0x1000;
    static constexpr std::size_t placeCount = 8192;
    struct Page {
        std::uint64_t base = ~std::uint64_t{0};
        const qx::MemoryAttributes *attributes = nullptr;
        std::uint8_t *host = nullptr;
        std::uint64_t kinds = 0; // of requests that were allowed, a bit for each
    };
    struct Pages {
        std::vector<Page> places; // address and attributes select one; none before the first page
        AttributeSets attributes;

        Page &at(std::uint64_t address, const qx::MemoryAttributes *with);
        const Page *find(const qx::MemoryAttributes &with, std::uint64_t address);
        void forget(const qx::AddressRange &range);
    };
    template <class Access> Pages &pagesFor();

    void invalidate(const qx::AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}

    qx::ChannelBusMaster &master;
    Pages reads, writes;
};

}
