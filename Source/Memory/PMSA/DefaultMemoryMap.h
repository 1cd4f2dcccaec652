#pragma once

#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vmsa {
class UniformBlock;
}

// The attributes of memory where a protection unit of version 8 has no region. The platform's developer gives them as JSON:
//
//     {"*": "NORMAL IWB OWB ISH", "0x80000000-0x8FFFFFFF": "nGnRE XN"}
//
// The star stands for all other addresses. Attributes that an entry leaves out are those of the entry before, except for XN.
class DefaultMemoryMap {
public:
    struct Entry {
        std::uint64_t first = 0, last = ~std::uint64_t{0};
        MemoryAttributes attributes;
        bool isExecutable = true;
        bool isNonSecure = false;
    };

    // Returns what is wrong with the text, or nothing. Entries before the error take effect.
    std::string load(std::string_view text);

    // Makes all shareable memory Inner Shareable.
    void shareWithinInnerDomain();

    // Returns the entry for the address, and limits the block to addresses that have the same one.
    const Entry &at(std::uint64_t address, vmsa::UniformBlock &block) const;

private:
    std::vector<Entry> entries{{}}; // the last one that has an address counts
};
