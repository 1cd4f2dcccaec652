#pragma once

#include "Bus/ChannelBusMaster.h"
#include "Cache/AttributeSets.h"

#include <array>
#include <bit>
#include <cstdint>
#include <emmintrin.h>
#include <functional>
#include <type_traits>
#include <vector>

namespace cache {

// Pages of memory below a cache that it may read or write by itself, for as long as the bus allows it.
class DirectMemory final : private qx::BusMasterObserver {
public:
    explicit DirectMemory(qx::ChannelBusMaster &master) : master(master) { master.setObserver(this); }
    ~DirectMemory() { master.setObserver(nullptr); }

    // The host memory of the address; null when the request has to go to the bus.
    template <class Access> std::uint8_t *find(qx::TransactionKind kind, const KnownAttributes &attributes, std::uint64_t address)
    {
        const Page *const page = pagesFor<Access>().find(address);
        const std::uint32_t slots = page ? page->slotsOf(attributes) : 0;
        return slots && page->kinds[std::countr_zero(slots)] >> static_cast<unsigned>(kind) & 1 ? page->host + address % pageSize : nullptr;
    }
    // The same for a prefetch, whatever the request is; null if it isn't known.
    const std::uint8_t *guess(std::uint64_t address)
    {
        const Page *const page = reads.find(address);
        return page ? page->host + address % pageSize : nullptr;
    }
    // Notes the direct access that the bus has granted in its answer to a request.
    template <class Access> void learn(const qx::TransactionRecord &record, const KnownAttributes &attributes, std::uint64_t address);

    std::function<void(const qx::AddressRange &range)> onWithdrawal; // called when the bus withdraws direct access

private:
    static constexpr std::uint64_t pageSize = 0x1000;
    static constexpr std::size_t fewestPlaces = 8192;
    // Fills one cache line of the host.
    struct alignas(64) Page {
        std::uint64_t base = ~std::uint64_t{0};
        std::uint8_t *host = nullptr;
        // The requests that may access the page directly: the number of their attributes, plus 1, and with each a bit for each kind of
        // request
        alignas(16) std::array<std::uint16_t, 8> sets{};
        std::array<std::uint32_t, 8> kinds{};

        // A bit for the place of the attributes in "sets"; 0 if they aren't there
        std::uint32_t slotsOf(const KnownAttributes &attributes) const { return slotsWith(static_cast<std::uint16_t>(attributes.number + 1)); }
        std::uint32_t slotsWith(std::uint16_t set) const
        {
            const __m128i same = _mm_cmpeq_epi16(_mm_load_si128(reinterpret_cast<const __m128i *>(sets.data())), _mm_set1_epi16(static_cast<short>(set)));
            return _mm_movemask_epi8(_mm_packs_epi16(same, _mm_setzero_si128()));
        }
    };
    struct Pages {
        std::vector<Page> places; // indexed by the low bits of a page's number; empty before the first page
        std::size_t taken = 0; // places in use. Their number doubles when two pages want the same one and most are in use

        const Page *find(std::uint64_t address) const
        {
            if (places.empty())
                return nullptr;
            const Page &page = places[placeOf(address)];
            return page.base == (address & -pageSize) ? &page : nullptr;
        }
        // The place for a page. It may still hold another one
        Page &take(std::uint64_t base);
        std::size_t placeOf(std::uint64_t address) const { return address / pageSize & (places.size() - 1); }
        void forget(const qx::AddressRange &range);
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
    Pages reads, writes;
};

}
