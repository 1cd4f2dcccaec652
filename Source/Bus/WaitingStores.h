#pragma once

#include "Bus/PartialPage.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

namespace qx {

// The stores of a core to one page that wait in its write buffer.
class WaitingStores {
public:
    static constexpr std::uint32_t pageSize = 0x1000;

    // Where the write buffer finds the pages that have got their first store since it last looked.
    struct Begun {
        WaitingStores **next = nullptr, **end = nullptr;
    };
    explicit WaitingStores(Begun &begun) : begun(&begun) {}

    // False if that has no room: then the store has to go to the write buffer.
    bool put(std::uint32_t offset, const void *bytes, std::uint32_t count)
    {
        if (!isUsed()) {
            if (begun->next == begun->end)
                return false;
            *begun->next++ = this;
        }
        std::memcpy(&data[offset], bytes, count);
        forWords(offset, count, [this](std::uint32_t word, std::uint64_t bits) {
            waiting[word] |= bits;
            usedWords |= std::uint64_t{1} << word;
        });
        return true;
    }
    bool isUsed() const { return usedWords; }
    // "waiting" has been read from a checkpoint.
    void findUsedWords()
    {
        usedWords = 0;
        for (std::uint32_t word = 0; word < waiting.size(); ++word)
            usedWords |= std::uint64_t{waiting[word] != 0} << word;
    }
    // Writes the bytes that wait among these over the same ones of "to", and leaves the others there as they are.
    void copyTo(std::uint8_t *to, std::uint32_t offset, std::uint32_t size) const
    {
        for (std::uint32_t next = findNext(offset); next < offset + size; next = findNext(next)) {
            const std::uint32_t length = std::min<std::uint32_t>(std::countr_one(waiting[next / 64] >> next % 64), offset + size - next);
            std::memcpy(to + (next - offset), &data[next], length);
            next += length;
        }
    }
    void clear()
    {
        waiting.fill(0);
        usedWords = 0;
    }
    // Calls visit with the offset and length of each run of bytes that wait, none across a multiple of 64. They stop waiting when it returns
    // true; false ends the visits.
    template <class Visit> void takeRuns(Visit &&visit)
    {
        for (std::uint64_t words = usedWords | usedWords << 1; words; words &= words - 1) {
            const auto word = static_cast<std::uint32_t>(std::countr_zero(words));
            for (std::uint64_t &left = waiting[word]; left; left &= left + (left & -left)) { // without the first of its runs of ones
                const std::uint32_t first = std::countr_zero(left);
                if (!visit(word * 64 + first, static_cast<std::uint32_t>(std::countr_one(left >> first))))
                    return;
            }
        }
        usedWords = 0;
    }
    bool hasAll(std::uint32_t offset, std::uint32_t size) const
    {
        std::uint64_t missing = 0;
        forWords(offset, size, [&](std::uint32_t word, std::uint64_t bits) { missing |= ~waiting[word] & bits; });
        return !missing;
    }
    // The offset of the first byte that waits, from this one on; the size of a page if there is none
    std::uint32_t findNext(std::uint32_t from) const
    {
        for (std::uint32_t word = from / 64; word < waiting.size(); ++word)
            if (const std::uint64_t left = waiting[word] & (word == from / 64 ? ~std::uint64_t{0} << from % 64 : ~std::uint64_t{0}))
                return word * 64 + static_cast<std::uint32_t>(std::countr_zero(left));
        return pageSize;
    }

    // Translated code uses these: a bit for each byte that waits, and the bytes.
    Begun *begun;
    std::uint64_t usedWords = 0; // a bit for each word of "waiting" that isn't 0; that of the word before is enough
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

// A page whose stores may wait in a write buffer. Loads have to look there first, and then in memory.
struct BufferedPage {
    static constexpr std::uint8_t mark = 0;
    TaggedPage tagged{nullptr, &mark}; // has no host page, and this mark: so translated code knows a buffered page
    WaitingStores *const *stores = nullptr; // points to null while the buffer doesn't expect stores: the next one has to go there
    std::uint8_t *memory = nullptr;         // null where loads need a transaction, and stores that may not wait
    const PartialPage *lines = nullptr;     // instead of memory: the lines that a cache behind the buffer lends to loads
};

} // namespace qx
