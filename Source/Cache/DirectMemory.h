#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Cache/AttributeSets.h"

#include <cstdint>
#include <functional>
#include <type_traits>
#include <vector>

namespace cache {

// Pages of memory below a cache that it may read or write by itself, for as long as the bus allows it.
class DirectMemory final : private qx::BusMasterObserver {
public:
    // The sets are those of whoever asks.
    DirectMemory(qx::ChannelBusMaster &master, const AttributeSets &sets) : master(master), sets(sets) { master.setObserver(this); }
    ~DirectMemory() { master.setObserver(nullptr); }

    // Where the address lies in the host; null when the bus is to be asked.
    template <class Access> std::uint8_t *find(qx::TransactionKind kind, const KnownAttributes &attributes, std::uint64_t address)
    {
        const Page *const page = pagesFor<Access>().find(attributes, address);
        return page && page->kinds >> static_cast<unsigned>(kind) & 1 ? page->host + address % pageSize : nullptr;
    }
    // Where it probably lies, if that is known.
    const std::uint8_t *guess(const KnownAttributes &attributes, std::uint64_t address)
    {
        const Page *const page = reads.find(attributes, address);
        return page ? page->host + address % pageSize : nullptr;
    }
    // What the bus answered to a request.
    template <class Access> void learn(const qx::TransactionRecord &record, const KnownAttributes &attributes, std::uint64_t address);

    std::function<void(const qx::AddressRange &range)> onWithdrawal; // by the bus

private:
    static constexpr std::uint64_t pageSize = 0x1000;
    static constexpr std::size_t placeCount = 8192;
    struct Page {
        std::uint64_t base = ~std::uint64_t{0};
        const KnownAttributes *attributes = nullptr;
        std::uint8_t *host = nullptr;
        std::uint64_t kinds = 0; // of requests that were allowed, a bit for each
    };
    struct Pages {
        std::vector<Page> places; // address and attributes select one; none before the first page

        Page &at(std::uint64_t address, const KnownAttributes &with)
        {
            const std::uint64_t number = address / pageSize, salt = reinterpret_cast<std::uintptr_t>(&with) / sizeof with;
            return places[(number ^ salt * 0x9E5) % placeCount];
        }
        const Page *find(const KnownAttributes &with, std::uint64_t address)
        {
            if (places.empty())
                return nullptr;
            const Page &page = at(address, with);
            return page.base == (address & -pageSize) && page.attributes == &with ? &page : nullptr;
        }
        void forget(const qx::AddressRange &range, const AttributeSets &sets);
    };
    template <class Access> Pages &pagesFor()
    {
        if constexpr (std::is_same_v<Access, qx::AccessRead>)
            return reads;
        else
            return writes;
    }

    void invalidate(const qx::AddressRange &range) override;
    void routeChanged(bool, bool, bool) override {}

    qx::ChannelBusMaster &master;
    const AttributeSets &sets;
    Pages reads, writes;
};

}
