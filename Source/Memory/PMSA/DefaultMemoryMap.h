#pragma once

#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vmsa {
class UniformBlock;
}

// What memory is where a protection unit of version 8 has nothing to say: as the maker of a platform writes it, in JSON.
//
//     {"*": "NORMAL IWB OWB ISH", "0x80000000-0x8FFFFFFF": "nGnRE XN"}
//
// The star stands for all other addresses. What an entry leaves out is as in the one before it, but for XN.
class DefaultMemoryMap {
public:
    struct Entry {
        std::uint64_t first = 0, last = ~std::uint64_t{0};
        MemoryAttributes attributes;
        bool isExecutable = true;
        bool isNonSecure = false;
    };

    // What is wrong with the text, or nothing. Entries before that hold.
    std::string load(std::string_view text);

    // All that is shareable is so within the inner domain.
    void shareWithinInnerDomain();

    // The block ends where another entry begins.
    const Entry &at(std::uint64_t address, vmsa::UniformBlock &block) const;

private:
    std::vector<Entry> entries{{}}; // the last one that an address lies in holds
};
