#pragma once

#include "Memory/VMSA/TranslationRegime.h"

#include <cstdint>
#include <optional>
#include <vector>

// A sample of the statistical profiling unit: what one instruction has done, and its format in memory.
struct SampleRecord {
    enum Kind : std::uint8_t { Other, Branch, Load, Store };
    // As the filters of software number them
    enum Event : std::uint64_t {
        GeneratedException = 1 << 0,
        Retired = 1 << 1,
        DataAccess = 1 << 2,
        DataRefill = 1 << 3,
        TranslationAccess = 1 << 4,
        NotTaken = 1 << 6,
        Misaligned = 1 << 11,
        Transactional = 1 << 16,
    };
    struct CodeAddress {
        std::uint64_t address = 0;
        std::uint8_t level = 0;
        PhysicalSpace world = PhysicalSpace::Secure;
    };

    Kind kind = Other;
    std::uint64_t events = Retired;
    CodeAddress pc;
    std::optional<std::uint32_t> contextEL1, contextEL2;
    std::optional<std::uint64_t> timestamp;
    std::uint64_t latency = 0; // in cycles

    bool isConditional = false;
    // Of branches
    bool isIndirect = false;
    CodeAddress target;
    std::optional<std::uint64_t> previousTarget;

    // Of loads and stores
    bool isVector = false, isExclusive = false, isAtomic = false;
    bool isOrdered = false; // an acquire or a release
    bool isRegisterInMemory = false; // a guest hypervisor's access to a system register that lies in memory (HCR_EL2.NV2)
    std::optional<std::uint64_t> dataAddress, physicalAddress;
    PhysicalSpace physicalSpace = PhysicalSpace::Secure;
    std::optional<std::uint8_t> comparedTag; // the memory's allocation tag, if the access was checked against it

    // The bytes for the profiling buffer, not padded to its alignment. Latencies are limited to the highest count of the unit's counters.
    std::vector<std::uint8_t> encode(std::uint16_t highestCount) const;
};
