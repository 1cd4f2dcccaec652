#pragma once

#include <cstdint>

// Masks of the bits that architecture manuals number.
constexpr std::uint64_t bit(unsigned number)
{
    return std::uint64_t{1} << number;
}

constexpr std::uint64_t bits(unsigned high, unsigned low)
{
    return (~std::uint64_t{0} >> (63 - high)) & (~std::uint64_t{0} << low);
}

constexpr bool hasBit(std::uint64_t value, unsigned number)
{
    return value >> number & 1;
}
