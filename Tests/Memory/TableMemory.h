/*
 * Serves page table walks from a map that its owner can change between walks, and writes
 * hardware's updates of descriptors back into the same map.
 */
#pragma once

#include "Memory/VMSA/DescriptorSource.h"

#include <cstdint>
#include <map>

// Memory for page table walks, a map of words. Addresses that aren't in the map cause a bus error.
class TableMemory final : public DescriptorSource {
public:
    using Words = std::map<std::uint64_t, std::uint64_t>;

    explicit TableMemory(Words &words)
        : words(words)
    {
    }

    Status readDescriptor(const DescriptorAccess &access, std::uint64_t &descriptor) override
    {
        lastSpace = access.address.space;
        // Two short descriptors share a word of the map. For 0x40004 this is 4, so the key is
        // 0x40000 and the shift below is 8 * 4 = 32 bits. Long descriptors are aligned to 8 bytes
        // and get 0.
        const std::uint64_t upperHalf = access.address.address & 4;
        const auto found = words.find(access.address.address - upperHalf);
        if (found == words.end())
            return Status::SlaveError;
        descriptor = access.isShort ? static_cast<std::uint32_t>(found->second >> 8 * upperHalf) : found->second;
        lastPlace.host = reinterpret_cast<const std::uint8_t *>(&found->second);
        return Status::Ok;
    }
    Status compareAndSwapDescriptor(const DescriptorAccess &access, std::uint64_t expected, std::uint64_t newValue,
                                    bool &swapped) override
    {
        swapped = words[access.address.address] == expected;
        if (swapped)
            words[access.address.address] = newValue;
        return Status::Ok;
    }

    PhysicalSpace lastSpace{}; // where a descriptor was read

private:
    Words &words;
};
