#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace qx {

// Memory that translated code finds in the host by itself
struct DirectBlock {
    std::uint64_t address;
    std::uint64_t distance; // from there to its place in the host
};

// Places for so many of these: translated code selects one by the block's number.
template <std::uint32_t places> struct DirectBlockPlaces {
    static constexpr std::uint32_t count = places;
    std::array<std::uint64_t, places> addresses, distances;
};

// Where it looks for them: blocks of one size, pages or the lines of a cache.
class DirectBlocks {
public:
    // All places are empty then.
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
    // Instead of what had its place
    void add(const DirectBlock &block) const { set(placeOf(block.address), block); }
    // The one around an address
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
    // Whatever the size, no block there begins at 0, nor does the next one, where an access may go on; in the first place and the last, none
    // begins at the other address.
    void clear(std::size_t place) const { set(place, {place == 0 || place == last ? 0xAAAA'AAAA'AAAA'AAAA : 0, 0}); }

    std::uint64_t *const addresses, *const distances;
    const std::size_t last;
    const std::uint32_t blockSize;
};

} // namespace qx
