#pragma once

#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>

// A region of the protection units before version 8, as software writes it: its size is a power of two, to which it is aligned, and each
// eighth of it can be left out.
struct PowerOfTwoRegion {
    std::uint32_t base = 0;
    std::uint32_t attributes = 0; // size and enable in the lower half, type and permissions in the upper one

    bool operator==(const PowerOfTwoRegion &) const = default;

    struct Extent {
        std::uint64_t begin = 0, end = 0;
        std::uint32_t missingParts = 0;

        std::uint64_t partSize() const { return (end - begin) / 8; }
        bool contains(std::uint64_t address) const
        {
            return address >= begin && address < end && !(missingParts && missingParts >> (address - begin) / partSize() & 1);
        }
        // The next address at which the region, or a part of it, begins or ends; the end of the address space if there is none.
        std::uint64_t edgeBehind(std::uint64_t address) const
        {
            if (address >= end)
                return std::uint64_t{1} << 32;
            if (address < begin)
                return begin;
            return missingParts ? address + partSize() - (address - begin) % partSize() : end;
        }
    };
    // Empty unless the region is enabled and has at least the smallest size. A misaligned base is rounded down.
    Extent getExtent(std::uint64_t smallest) const
    {
        const std::uint64_t size = std::uint64_t{2} << (attributes >> 1 & 31), begin = base & ~(size - 1);
        if (!(attributes & 1) || size < smallest)
            return {};
        return {begin, begin + size, size >= 256 ? attributes >> 8 & 0xFF : 0};
    }

    MemoryAttributes getMemoryAttributes() const
    {
        constexpr std::uint32_t writeBack = 3, privateDevice = 8;
        MemoryAttributes result = decodeShortDescriptorType(getType(), isShareable(), false, 0, nullptr);
        if (getType() == writeBack)
            result.inner = MemoryAttributes::WriteBackBothAllocate;
        if (getType() == privateDevice)
            result.shareability = MemoryAttributes::NonShareable;
        return result;
    }
    // TEX, C and B, as short descriptors have them
    std::uint32_t getType() const { return (attributes >> 19 & 7) << 2 | (attributes >> 17 & 1) << 1 | (attributes >> 16 & 1); }
    bool isShareable() const { return attributes >> 18 & 1; }
    std::uint32_t getAccess() const { return attributes >> 24 & 7; }
    bool isNeverExecuted() const { return attributes >> 28 & 1; }
};
