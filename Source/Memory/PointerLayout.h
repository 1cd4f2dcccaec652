#pragma once

#include <array>
#include <cstdint>

// What pointers have above their addresses.
struct PointerLayout {
    bool ignoresTopByteOfData = false, ignoresTopByteOfCode = false;
    std::uint8_t addressBits = 32;

    bool operator==(const PointerLayout &) const = default;
    bool ignoresTopByte(bool isData) const { return isData ? ignoresTopByteOfData : ignoresTopByteOfCode; }
};

// In the lower range of addresses, then in the upper one: the same where there is only one.
using PointerLayouts = std::array<PointerLayout, 2>;
