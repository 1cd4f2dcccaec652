#pragma once

#include <algorithm>
#include <cstdint>

namespace qx {

// Addresses from lo to hi, both included. Every range with hi below lo is empty and is written as {1, 0}.
struct AddressRange {
    std::uint64_t lo = 1;
    std::uint64_t hi = 0;

    static constexpr AddressRange whole() { return {0, ~std::uint64_t{0}}; }
    static constexpr AddressRange page(std::uint64_t address) { return {address & ~std::uint64_t{0xfff}, address | 0xfff}; }
    // Empty when size is 0 or the range would pass the top of the address space.
    static constexpr AddressRange sized(std::uint64_t base, std::uint64_t size)
    {
        return size != 0 && base + (size - 1) >= base ? AddressRange{base, base + (size - 1)} : AddressRange{};
    }

    constexpr bool empty() const { return hi < lo; }
    constexpr bool contains(std::uint64_t address) const { return lo <= address && address <= hi; }
    constexpr bool contains(const AddressRange &other) const { return other.empty() || (lo <= other.lo && other.hi <= hi); }

    constexpr AddressRange intersect(const AddressRange &other) const
    {
        const AddressRange common{std::max(lo, other.lo), std::min(hi, other.hi)};
        return empty() || other.empty() || common.empty() ? AddressRange{} : common;
    }
    constexpr bool overlaps(const AddressRange &other) const { return !intersect(other).empty(); }

    // An empty range stays as it is.
    constexpr AddressRange moved(std::uint64_t distance) const
    {
        return empty() ? AddressRange{} : AddressRange{lo + distance, hi + distance};
    }

    constexpr bool operator==(const AddressRange &) const = default;
};

} // namespace qx
