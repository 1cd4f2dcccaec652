#pragma once

#include "Bus/MemoryFaultInfo.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>

namespace vmsa {

// Says what memory is and who may access it where a memory protection unit does so in place of page tables. Addresses stay as
// they are.
class ProtectionMap {
public:
    struct Area {
        enum : std::uint8_t { Overlap = 0xAA, Background = 0xBB, Default = 0xDD, Nothing = 0xEE }; // in place of a region's number

        MemoryAttributes attributes;
        std::uint8_t permissions = 0;  // see Permission
        FaultStatus fault = ABT_PERM;  // of accesses that these refuse
        unsigned sizeLog2 = 12;        // of the block around the address that is alike
        int level = 1;                 // as faults report it
        bool keepsShareability = false; // where nothing is cached, too
        bool isBackground = false;     // no region, but a default for privileged software
        bool isNonSecure = false;      // accesses of a core in the Secure state leave it
        std::uint8_t executeNever = 0; // what stage 2 finds in a region: two bits, as in the entries of its tables
        std::uint8_t region = Default; // its number; with none, the unit is off, or one of the reasons above
    };

    virtual Area areaAt(std::uint64_t address, bool isData) const = 0;

protected:
    ~ProtectionMap() = default;
};

// Finds the largest aligned block around an address in which nothing begins or ends.
class UniformBlock {
public:
    UniformBlock(std::uint64_t address, unsigned largestLog2) : address(address), sizeLog2(largestLog2) {}

    void endAt(std::uint64_t boundary)
    {
        while ((boundary ^ address) >> sizeLog2 == 0 && boundary & ((std::uint64_t{1} << sizeLog2) - 1))
            --sizeLog2;
    }
    unsigned getSizeLog2() const { return sizeLog2; }

private:
    const std::uint64_t address;
    unsigned sizeLog2;
};

}
