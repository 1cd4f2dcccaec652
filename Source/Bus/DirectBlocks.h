#pragma once

#include <bit>
#include <cstdint>

namespace qx {

// Memory that translated code finds in the host by itself
struct DirectBlock {
    std::uint64_t address;
    std::uint64_t distance; // from there to its place in the host
};

// Where it looks for these: blocks of one size, pages or the lines of a cache, each in the place that its number selects.
class DirectBlocks {
public:
    // The first of so many places, and how far apart they are. All are empty then.
    DirectBlocks(DirectBlock *first, std::uint32_t count, std::uint32_t step, std::uint32_t size)
        : first(reinterpret_cast<std::uint8_t *>(first))
        , mask((count - 1) * step)
        , shift(std::countr_zero(size / step))
        , blockSize(size)
    {
        for (std::uint32_t offset = 0; offset <= mask; offset += step)
            clear(offset);
    }

    std::uint32_t size() const { return blockSize; }
    // Instead of what had its place
    void add(const DirectBlock &block) const { at(offsetOf(block.address)) = block; }
    // The one around an address
    void drop(std::uint64_t address) const
    {
        const std::uint32_t offset = offsetOf(address);
        if (at(offset).address == (address & -std::uint64_t{blockSize}))
            clear(offset);
    }

private:
    std::uint32_t offsetOf(std::uint64_t address) const { return address >> shift & mask; }
    DirectBlock &at(std::uint32_t offset) const { return *reinterpret_cast<DirectBlock *>(first + offset); }
    // Whatever the size, no block there begins at 0, nor does the next one, where an access may go on; in the first place and the last, none
    // begins at the other address.
    void clear(std::uint32_t offset) const { at(offset) = {offset == 0 || offset == mask ? 0xAAAA'AAAA'AAAA'AAAA : 0, 0}; }

    std::uint8_t *const first;
    const std::uint32_t mask;
    const unsigned shift;
    const std::uint32_t blockSize;
};

} // namespace qx
