#pragma once

#include <array>
#include <cstdint>

// How many bits of a pointer are the address, and whether its top byte is ignored.
struct PointerLayout {
    bool ignoresTopByteOfData = false, ignoresTopByteOfCode = false;
    std::uint8_t addressBits = 32;

    bool operator==(const PointerLayout &) const = default;
    bool ignoresTopByte(bool isData) const { return isData ? ignoresTopByteOfData : ignoresTopByteOfCode; }
};

// For the lower half of the address space, then for the upper one: the same if there is only one.
using PointerLayouts = std::array<PointerLayout, 2>;
