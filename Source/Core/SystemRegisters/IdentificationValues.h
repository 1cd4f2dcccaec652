#pragma once

#include <cstdint>

class CoreFeatures;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;

// What the AArch64 identification registers of a core report.
struct IdentificationValues {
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
};
