#pragma once

#include <cstdint>

// Registers of 64 bits are accessed as two words: half 0 is the lower one.
namespace GICv3 {

constexpr std::uint32_t halfOf(std::uint64_t reg, unsigned half)
{
    return static_cast<std::uint32_t>(reg >> 32 * half);
}

constexpr std::uint64_t withHalf(std::uint64_t reg, std::uint32_t value, unsigned half)
{
    return (reg & ~(std::uint64_t{0xFFFFFFFF} << 32 * half)) | std::uint64_t{value} << 32 * half;
}

}
