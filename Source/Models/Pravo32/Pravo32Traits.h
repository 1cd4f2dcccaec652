#pragma once

#include <cstdint>
#include <span>
#include <string_view>

class CoreFeatures;
struct CoreCacheConfiguration;
struct IdentificationValues;
namespace kq {
class ParameterMap;
}

// The 32-bit products, a bit for each, for the tables that say which of them have something.
using Pravo32Models = std::uint32_t;

namespace pravo32 {

enum : Pravo32Models { Dimor = 1u << 0, Delso = 1u << 1, Dovra = 1u << 2, Bofra = 1u << 3 };

}

// In which way the cores of a 32-bit product differ from the AArch32 of the architecture's newer model.
struct Pravo32Traits {
    const char *name;
    Pravo32Models bit;
    std::uint32_t memoryFeatures0, memoryFeatures1; // ID_MMFR0, ID_MMFR1
    std::uint32_t instructions4;                    // ID_ISAR4
    std::uint32_t revision;                         // REVIDR
    std::uint32_t cacheType;                        // CTR
    std::uint32_t floatingPointId;                  // FPSID
    std::uint32_t fpscrMask;
    std::uint32_t nonSecureAccess;                  // what NSACR opens besides coprocessors,
    std::uint32_t vectorAccess;                     // and its bits for vectors, which are ones without these
    std::uint32_t events;                           // PMCEID0
    // Where a size isn't among them, the first one holds.
    std::span<const std::uint32_t> instructionCacheSizes, dataCacheSizes, level2Sizes;
    std::uint32_t sharedInterrupts;                 // ports for them
    const char *interruptController;                // its style, or null

    void configure(const kq::ParameterMap &core, CoreFeatures &features, CoreCacheConfiguration &caches) const;
    void identify(IdentificationValues &values) const;
};

// Null for a name that isn't one of theirs.
const Pravo32Traits *findPravo32Traits(std::string_view name);
