#pragma once

#include "Bus/TransactionAttributes.h"

#include <array>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace qx {

// Stores that only their own core sees yet, as they belong to its transaction (TME). They reach memory when that is committed. Also knows what
// memory held at the places that the transaction has used, so that a change by others is found.
class PrivateStores {
public:
    void put(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes);
    // Writes the bytes that have been stored over those that were read from memory.
    void copyTo(void *read, std::uint64_t address, std::uint32_t size, const MemoryAttributes &attributes) const;
    // Changes the bytes that have been stored, and only these: a debugger has written there.
    void replace(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes);
    // Notes what memory holds, below the transaction's own stores.
    void noteRead(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes);
    void clear();

    // Bytes that go to memory by a single access
    struct Store {
        std::uint64_t address = 0, contents = 0;
        std::uint8_t size = 0; // 1, 2, 4 or 8, to which the address is aligned
        MemoryAttributes attributes;
    };
    // All of them, by address
    std::vector<Store> list() const { return list(&Word::stored); }
    // What noteRead() has been told, in the same form
    std::vector<Store> listReads() const { return list(&Word::read); }
    bool isReadChanged = false; // noteRead() has been told of a change

private:
    static constexpr std::uint32_t wordSize = 8;
    struct Bytes {
        std::array<std::uint8_t, wordSize> values{};
        std::uint8_t known = 0; // a bit for each byte
    };
    struct Word {
        Bytes stored, read;
        MemoryAttributes attributes;
    };
    using Place = std::pair<std::uint64_t, std::uint32_t>; // the address, and the bits of attributes that tell its physical address space
    static Place placeOf(std::uint64_t address, const MemoryAttributes &attributes);
    std::vector<Store> list(Bytes Word::*bytes) const;
    template <class Visit>
    void forEachByte(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes, const Visit &visit);
    template <class Words, class Visit>
    static void forStoredBytes(Words &words, std::uint64_t address, std::uint32_t size, const MemoryAttributes &attributes, const Visit &visit);

    std::map<Place, Word> words;
};

} // namespace qx
