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

    // Where the address lies in the host; null when the bus is to be asked.
    template <class Access> std::uint8_t *find(qx::TransactionKind kind, const KnownAttributes &attributes, std::uint64_t address)
    {
        const Page *const page = pagesFor<Access>().find(address);
        const std::uint32_t slots = page ? page->slotsOf(attributes) : 0;
        return slots && page->kinds[std::countr_zero(slots)] >> static_cast<unsigned>(kind) & 1 ? page->host + address % pageSize : nullptr;
    }
    // Where it probably lies, if that is known.
    const std::uint8_t *guess(std::uint64_t address)
    {
        const Page *const page = reads.find(address);
        return page ? page->host + address % pageSize : nullptr;
    }
    // What the bus answered to a request.
    template <class Access> void learn(const qx::TransactionRecord &record, const KnownAttributes &attributes, std::uint64_t address);

    std::function<void(const qx::AddressRange &range)> onWithdrawal; // by the bus

private:
    static constexpr std::uint64_t pageSize = 0x1000;
    static constexpr std::size_t fewestPlaces = 8192;
    // In one line of the host's cache
    struct alignas(64) Page {
        std::uint64_t base = ~std::uint64_t{0};
        std::uint8_t *host = nullptr;
        // The attributes of requests that were allowed, by their numbers from 1, and the kinds of these, a bit for each
        alignas(16) std::array<std::uint16_t, 8> sets{};
        std::array<std::uint32_t, 8> kinds{};

        // A bit for the slot of the attributes; 0 without one
        std::uint32_t slotsOf(const KnownAttributes &attributes) const { return slotsWith(static_cast<std::uint16_t>(attributes.number + 1)); }
        std::uint32_t slotsWith(std::uint16_t set) const
        {
            const __m128i same = _mm_cmpeq_epi16(_mm_load_si128(reinterpret_cast<const __m128i *>(sets.data())), _mm_set1_epi16(static_cast<short>(set)));
            return _mm_movemask_epi8(_mm_packs_epi16(same, _mm_setzero_si128()));
        }
    };
    struct Pages {
        std::vector<Page> places; // the number of a page selects one; none before the first page
        std::size_t taken = 0; // of these, which become more when two pages want the same and most are taken

        const Page *find(std::uint64_t address) const
        {
            if (places.empty())
                return nullptr;
            const Page &page = places[placeOf(address)];
            return page.base == (address & -pageSize) ? &page : nullptr;
        }
        // Its place, which another page may have so far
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
