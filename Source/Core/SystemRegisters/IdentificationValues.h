#pragma once

#include <cstdint>

class CoreFeatures;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

// The values of AArch32's identification registers: zeroes on cores without AArch32.
struct IdentificationValuesOfAArch32 {
    std::uint64_t pfr0 = 0, pfr1 = 0, pfr2 = 0;
    std::uint64_t dfr0 = 0, dfr1 = 0, didr = 0, devid = 0, devid1 = 0, afr0 = 0;
    std::uint64_t mmfr0 = 0, mmfr1 = 0, mmfr2 = 0, mmfr3 = 0, mmfr4 = 0, mmfr5 = 0;
    std::uint64_t isar0 = 0, isar1 = 0, isar2 = 0, isar3 = 0, isar4 = 0, isar5 = 0, isar6 = 0;
};

// The values of a core's identification registers. Features come from their rows in ArchitectureFeatures.inc, numbers and sizes are added
// here.
struct IdentificationValues : IdentificationValuesOfAArch32 {
    IdentificationValues(const CoreFeatures &features, const CoreMemoryConfiguration &memory,
                         const CoreCacheConfiguration &caches);

    std::uint64_t aa64pfr0 = 0, aa64pfr1 = 0;
    std::uint64_t aa64dfr0 = 0;
    std::uint64_t aa64afr0 = 0;
    std::uint64_t aa64isar0 = 0, aa64isar1 = 0, aa64isar2 = 0;
    std::uint64_t aa64mmfr0 = 0, aa64mmfr1 = 0, aa64mmfr2 = 0;

    std::uint64_t ctr = 0;
    std::uint64_t clidr = 0;
    std::uint64_t aidr = 0;
    std::uint64_t lorid = 0;
    std::uint32_t monitors = 0; // the upper half of PMCR: none, or an implementer and a code

private:
    void describeAArch32(const CoreFeatures &features);
};
