#pragma once

#include <cstdint>
#include <optional>

// How A64 instructions hold constants.

// Logical instructions: a run of ones, rotated within an element of 2 to 64 bits that repeats. Packed are the fields N,
// immr and imms. Nothing for the combinations that stand for nothing; rotations by more than an element go round again.
std::optional<std::uint64_t> expandBitmask(std::uint32_t packed);
// Nothing for values that aren't such constants.
std::optional<std::uint32_t> packBitmask(std::uint64_t value);

// The halfword outside which the value has no ones, which is what MOVZ can make; -1 for any other value. MOVN makes
// those whose inverse has such a halfword.
int onlyHalfword(std::uint64_t value);

// The fields N, immr and imms of a bitfield within elements, which the first encoding of A64 had.
struct ElementFields {
    unsigned size; // of the element in bits
    unsigned first, last; // immr and imms as far as they lie within the element
    unsigned beyond; // what immr has besides
};
constexpr bool hasElement(std::uint64_t fields)
{
    return fields >> 12 || (fields & 63) != 63;
}
ElementFields splitElement(std::uint64_t fields);
