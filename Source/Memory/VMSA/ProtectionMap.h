#pragma once

#include "Bus/MemoryFaultInfo.h"
#include "Memory/VMSA/MemoryAttributes.h"

#include <cstdint>

namespace vmsa {

// The attributes and permissions of memory where a memory protection unit takes the place of page tables. Addresses aren't translated.
class ProtectionMap {
public:
    struct Area {
        enum : std::uint8_t { Overlap = 0xAA, Background = 0xBB, Default = 0xDD, Nothing = 0xEE }; // in place of a region's number

        MemoryAttributes attributes;
        std::uint8_t permissions = 0;  // see Permission
        FaultStatus fault = ABT_PERM;  // of accesses that the permissions refuse
        unsigned sizeLog2 = 12;        // of the aligned block around the address in which all this is the same
        int level = 1;                 // as faults report it
        bool keepsShareability = false; // also for memory that isn't cached, which is outer shareable otherwise
        bool isBackground = false;     // no region, but a default for privileged software
        bool isNonSecure = false;      // accesses go to Non-secure memory, also in the Secure state
        std::uint8_t executeNever = 0; // what stage 2 finds in a region: two bits, as in the entries of its tables
        std::uint8_t region = Default; // its number; with none, the unit is off, or one of the reasons above
    };

    virtual Area areaAt(std::uint64_t address, bool isData) const = 0;
    // Whether regions apply. Otherwise all software may access everything.
    virtual bool hasRegions() const { return true; }

protected:
    ~ProtectionMap() = default;
};

// Finds the largest aligned block around an address that has none of the given boundaries inside.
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
