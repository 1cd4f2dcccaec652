/*
 * Converts between 64-bit constants and the packed fields in which A64 instructions express
 * repeated, rotated runs of ones. Whatever packBitmask yields, expandBitmask turns back into the
 * same value; zero and all ones have no such form.
 */
#include "Codec/A64Constants.h"

#include <bit>

std::optional<std::uint64_t> expandBitmask(std::uint32_t packed)
{
    const unsigned rotation = packed >> 6 & 63;
    // The highest bit set here is the element size: low bits 110001 with bit 12 clear leave
    // 001110, so 8 bits, with 2 ones.
    const unsigned sizeBits = (packed >> 12 & 1) << 6 | (~packed & 63);
    if (sizeBits < 2)
        return {};
    const unsigned size = std::bit_floor(sizeBits);
    const unsigned ones = (packed & (size - 1)) + 1;
    if (ones == size)
        return {};
    std::uint64_t value = (1ull << ones) - 1;
    for (unsigned width = size; width < 64; width *= 2)
        value |= value << width;
    // Rotating the whole value rotates each copy of the pattern alike.
    return std::rotr(value, static_cast<int>(rotation));
}

std::optional<std::uint32_t> packBitmask(std::uint64_t value)
{
    if (value == 0 || value == ~0ull)
        return {};
    unsigned size = 64;
    while (size > 2 && std::rotr(value, static_cast<int>(size / 2)) == value)
        size /= 2;
    // The rotation that moves the run of ones to bit 0.
    const int start = value & 1 ? 64 - std::countl_one(value) : std::countr_zero(value);
    // A run may wrap around: 0x81 in every byte gives start 63, element 3 and rotation 1.
    const std::uint64_t element = std::rotr(value, start) & (~0ull >> (64 - size));
    if (element & (element + 1))
        return {};
    const unsigned sizeMark = ~(size * 2 - 1) & 63;
    const unsigned rotation = (size - static_cast<unsigned>(start) % size) % size;
    return (size == 64) << 12 | rotation << 6 | sizeMark | static_cast<unsigned>(std::popcount(element) - 1);
}

// Zero yields 0; -1 means that more than one halfword has bits set.
int onlyHalfword(std::uint64_t value)
{
    for (int number = 0; number < 4; number++)
        if (!(value & ~(0xffffull << number * 16)))
            return number;
    return -1;
}

ElementFields splitElement(std::uint64_t fields)
{
    const unsigned rotation = fields >> 6 & 63, count = fields & 63;
    const unsigned size = fields >> 12 & 1 ? 64 : std::bit_floor(~count & 63u);
    // Only bit 12 clear with a count of 63 gets here. Full elements pass, unlike in expandBitmask.
    if (!size)
        return {1, 0, 0, rotation};
    return {size, rotation & (size - 1), count & (size - 1), rotation & ~(size - 1)};
}
