#pragma once

#include "Bus/PartialPage.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

namespace qx {

// What a core has stored in a page, and memory hasn't got yet.
class WaitingStores {
public:
    static constexpr std::uint32_t pageSize = 0x1000;

    void put(std::uint32_t offset, const void *bytes, std::uint32_t count)
    {
        std::memcpy(&data[offset], bytes, count);
        forWords(offset, count, [this](std::uint32_t word, std::uint64_t bits) { waiting[word] |= bits; });
    }
    bool hasAll(std::uint32_t offset, std::uint32_t size) const
    {
        std::uint64_t missing = 0;
        forWords(offset, size, [&](std::uint32_t word, std::uint64_t bits) { missing |= ~waiting[word] & bits; });
        return !missing;
    }
    bool hasAny(std::uint32_t offset, std::uint32_t size) const { return findNext(offset) < offset + size; }
    // The first that waits there or behind; the size of a page when there are no more
    std::uint32_t findNext(std::uint32_t from) const
    {
        for (std::uint32_t word = from / 64; word < waiting.size(); ++word)
            if (const std::uint64_t left = waiting[word] & (word == from / 64 ? ~std::uint64_t{0} << from % 64 : ~std::uint64_t{0}))
                return word * 64 + static_cast<std::uint32_t>(std::countr_zero(left));
        return pageSize;
    }

    // Translated code knows these: a bit for each byte of the page, and where it is.
    std::array<std::uint64_t, pageSize / 64> waiting{};
    std::array<std::uint8_t, pageSize> data{};

private:
    template <class Use> static void forWords(std::uint32_t offset, std::uint32_t size, Use &&use)
    {
        for (const std::uint32_t end = offset + size; offset < end;) {
            const std::uint32_t piece = std::min(64 - offset % 64, end - offset);
            use(offset / 64, ~std::uint64_t{0} >> (64 - piece) << offset % 64);
            offset += piece;
        }
    }
};

// A page whose stores may wait. Its loads find in memory only what doesn't.
struct BufferedPage {
    static constexpr std::uint8_t mark = 0;
    TaggedPage tagged{nullptr, &mark}; // is none, nor that of a PartialPage
    WaitingStores *const *stores = nullptr; // leads to null while none wait: the next one has to be told to whoever keeps them
    std::uint8_t *memory = nullptr;         // null where loads take a transaction
};

} // namespace qx
