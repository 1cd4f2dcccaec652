#include "Bus/PrivateStores.h"

#include <cstring>

namespace qx {

PrivateStores::Place PrivateStores::placeOf(std::uint64_t address, const MemoryAttributes &attributes)
{
    return {address & -std::uint64_t{wordSize}, attributes.attributes & (MemoryAttributes::NonSecure | MemoryAttributes::ExtendedSecurity)};
}

// Visits the words of a range, with each byte's place in its word and its value.
template <class Visit>
void PrivateStores::forEachByte(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes, const Visit &visit)
{
    const auto *next = static_cast<const std::uint8_t *>(data);
    for (const std::uint64_t end = address + size; address != end;) {
        Word &word = words[placeOf(address, attributes)];
        if (!word.stored.known) {
            word.attributes = attributes;
            word.attributes.attributes &= ~std::uint32_t{MemoryAttributes::Exclusive}; // whether an exclusive store succeeds is known already
        }
        do
            visit(word, address % wordSize, *next++);
        while (++address != end && address % wordSize);
    }
}

void PrivateStores::put(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes)
{
    forEachByte(address, data, size, attributes, [](Word &word, std::uint32_t offset, std::uint8_t value) {
        word.stored.values[offset] = value;
        word.stored.known |= 1 << offset;
    });
}

void PrivateStores::noteRead(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes)
{
    forEachByte(address, data, size, attributes, [this](Word &word, std::uint32_t offset, std::uint8_t value) {
        if (word.read.known >> offset & 1)
            isReadChanged |= word.read.values[offset] != value;
        word.read.values[offset] = value;
        word.read.known |= 1 << offset;
    });
}

void PrivateStores::clear()
{
    words.clear();
    isReadChanged = false;
}

// Visits each byte that has been stored in this range, with its offset there.
template <class Words, class Visit>
void PrivateStores::forStoredBytes(Words &words, std::uint64_t address, std::uint32_t size, const MemoryAttributes &attributes, const Visit &visit)
{
    const Place first = placeOf(address, attributes);
    for (auto next = words.lower_bound(first); next != words.end() && next->first.first < address + size; ++next) {
        auto &[place, word] = *next;
        for (std::uint32_t i = 0; i < wordSize && place.second == first.second; ++i)
            if (const std::uint64_t offset = place.first + i - address; word.stored.known >> i & 1 && offset < size)
                visit(word.stored.values[i], offset);
    }
}

void PrivateStores::copyTo(void *read, std::uint64_t address, std::uint32_t size, const MemoryAttributes &attributes) const
{
    forStoredBytes(words, address, size, attributes, [read](std::uint8_t stored, std::uint64_t offset) { static_cast<std::uint8_t *>(read)[offset] = stored; });
}

void PrivateStores::replace(std::uint64_t address, const void *data, std::uint32_t size, const MemoryAttributes &attributes)
{
    forStoredBytes(words, address, size, attributes, [data](std::uint8_t &stored, std::uint64_t offset) { stored = static_cast<const std::uint8_t *>(data)[offset]; });
}

std::vector<PrivateStores::Store> PrivateStores::list(Bytes Word::*bytes) const
{
    std::vector<Store> stores;
    for (const auto &[place, word] : words)
        for (std::uint32_t offset = 0, size; offset < wordSize; offset += size) {
            const auto areStored = [&] { return ((word.*bytes).known >> offset & ((1 << size) - 1)) == (1 << size) - 1; };
            for (size = wordSize; size > 1 && (offset % size || !areStored());)
                size /= 2;
            if (!areStored())
                continue;
            stores.push_back({place.first + offset, 0, static_cast<std::uint8_t>(size), word.attributes});
            std::memcpy(&stores.back().contents, &(word.*bytes).values[offset], size);
        }
    return stores;
}

} // namespace qx
