#pragma once

#include <cstdint>
#include <optional>

// Conversion between constants and the fields that hold them in A64 instructions.

// The constant of a logical instruction: a run of ones, rotated within an element of 2 to 64 bits that is repeated. "packed" has the
// fields N, immr and imms. Nothing for reserved combinations. Rotations by more than an element wrap around.
std::optional<std::uint64_t> expandBitmask(std::uint32_t packed);
// Nothing if the value can't be such a constant.
std::optional<std::uint32_t> packBitmask(std::uint64_t value);

// The number of the halfword that contains all ones of the value, as MOVZ needs it; -1 if there is none. For MOVN, the inverted value
// must have one.
int onlyHalfword(std::uint64_t value);

// The fields N, immr and imms of a bitfield instruction in the first encoding of A64, which works on each element of a register.
struct ElementFields {
    unsigned size; // of the element in bits
    unsigned first, last; // immr and imms, without the bits that aren't used for elements of this size
    unsigned beyond; // those other bits of immr
};
constexpr bool hasElement(std::uint64_t fields)
{
    return fields >> 12 || (fields & 63) != 63;
}
ElementFields splitElement(std::uint64_t fields);
