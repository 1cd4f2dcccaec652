#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace qx {

// A block of guest memory that translated code may access directly in host memory
struct DirectBlock {
    std::uint64_t address;
    std::uint64_t distance; // what to add to a guest address to get the host address
};

// A table of such blocks. Translated code selects a place by the low bits of the block's number.
template <std::uint32_t places> struct DirectBlockPlaces {
    static constexpr std::uint32_t count = places;
    std::array<std::uint64_t, places> addresses, distances;
};

// Enters blocks into such a table. All blocks of a table have the same size, that of a page or of a cache line.
class DirectBlocks {
public:
    // Empties all places.
    template <std::uint32_t count>
    DirectBlocks(DirectBlockPlaces<count> &places, std::uint32_t size)
        : addresses(places.addresses.data())
        , distances(places.distances.data())
        , last(count - 1)
        , blockSize(size)
    {
        for (std::size_t place = 0; place < count; ++place)
            clear(place);
    }

    std::uint32_t size() const { return blockSize; }
    // Replaces the block that had the same place.
    void add(const DirectBlock &block) const { set(placeOf(block.address), block); }
    // Removes the block that the address lies in.
    void drop(std::uint64_t address) const
    {
        const std::size_t place = placeOf(address);
        if (addresses[place] == (address & -std::uint64_t{blockSize}))
            clear(place);
    }

private:
    std::size_t placeOf(std::uint64_t address) const { return address >> std::countr_zero(blockSize) & last; }
    void set(std::size_t place, const DirectBlock &block) const
    {
        addresses[place] = block.address;
        distances[place] = block.distance;
    }
    // An empty place holds an address that no access looks for there: 0, except in the first place, where block 0 belongs, and in the last,
    // whose next block may be block 0.
    void clear(std::size_t place) const { set(place, {place == 0 || place == last ? 0xAAAA'AAAA'AAAA'AAAA : 0, 0}); }

    std::uint64_t *const addresses, *const distances;
    const std::size_t last;
    const std::uint32_t blockSize;
};

} // namespace qx
