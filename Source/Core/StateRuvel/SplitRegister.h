#pragma once

#include "Framework/Bits.h"

#include <cstdint>

// A 64-bit register whose halves are separate registers in AArch32.
struct SplitRegister {
    std::uint32_t low = 0;
    std::uint32_t high = 0;

    constexpr SplitRegister() = default;
    constexpr SplitRegister(std::uint64_t value)
        : low(static_cast<std::uint32_t>(value))
        , high(static_cast<std::uint32_t>(value >> 32))
    {
    }
    constexpr operator std::uint64_t() const { return std::uint64_t{high} << 32 | low; }
};

// A register that the core uses as "applied"; a written value gets there at the next synchronisation point.
struct PostponedRegister {
    SplitRegister written;
    SplitRegister applied;
};

constexpr std::uint64_t mergeBits(std::uint64_t old, std::uint64_t value, std::uint64_t mask)
{
    return (old & ~mask) | (value & mask);
}
