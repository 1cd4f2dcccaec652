#pragma once

#include "Features/Products.h"

#include <array>
#include <cstdint>
#include <span>

class CoreFeatures;
struct CoreCacheConfiguration;
struct CoreMemoryConfiguration;
struct IdentificationValues;
struct Product;
namespace kq {
class ParameterMap;
}

// How the cores of a 32-bit product differ from the AArch32 of the architecture's newer model.
struct Pravo32Traits {
    Products bit;
    // ID_PFR0 and 1, ID_DFR0, ID_MMFR0 to 3, ID_ISAR0 to 4
    std::array<std::uint32_t, 12> identification;
    std::uint32_t revision;  // REVIDR
    std::uint32_t cacheType; // CTR
    std::uint32_t events = 0x3FFFF; // events that the first performance monitors count, or PMCEID0
    struct FloatingPoint {
        std::uint32_t id;           // FPSID
        std::uint32_t statusMask;   // FPSCR
        std::uint32_t features[2];  // MVFR0 and MVFR1
        std::uint32_t withoutVectors[2]; // the same for cores without vectors
        std::uint32_t vectorControls;    // bits of CPACR and, below, of NSACR that forbid vectors: always 1 on cores without them
        std::uint32_t vectorAccess;
        std::uint32_t exceptionMask = 0x60000000; // FPEXC
    } floatingPoint;
    std::uint32_t nonSecureAccess; // what NSACR opens besides coprocessors
    // If a parameter asks for a size that the product can't have, it gets the first one.
    std::span<const std::uint32_t> instructionCacheSizes, dataCacheSizes, level2Sizes;
    std::uint32_t sharedInterrupts = 224;        // number of input ports for them
    const char *interruptController = nullptr;   // which kind, by the name of a product
    struct {
        std::uint32_t value, writable;
    } control; // SCTLR

    bool hasVirtualization() const { return !(bit & ~product::dimors); } // Whether the product has Hyp mode, like the architecture's newer model
    bool isRProfile() const { return bit & product::rProfile; }
    bool hasCoupledMemories() const { return bit & (product::rProfile | product::Qualdo); }
    bool hasOptionalKestrix() const { return bit & (product::Delso | product::Dovra); }
    // Whether masters outside can be told of the cores' shared accesses and maintenance, if inputs ask for that
    bool tellsOthers() const { return !(bit & (product::Delso | product::withSnoopControl | product::lidvos)); }
    // Of the cluster's ports
    bool namesBitsOfBase() const { return bit & product::lidvos; } // in messages, which come only while the platform drives "periphbase"
    bool refusesInterruptReads() const { return bit & product::Dimor; }

    // What debuggers call the cluster; null where they have no name for it
    const char *findClusterName() const;

    void configureMemory(const kq::ParameterMap &cluster, CoreMemoryConfiguration &memory) const;
    void configure(const kq::ParameterMap &cluster, const kq::ParameterMap &core, CoreFeatures &features, CoreCacheConfiguration &caches) const;
    void configureCoupledMemories(const kq::ParameterMap &core, CoreCacheConfiguration &caches) const;
    void identify(IdentificationValues &values, std::uint32_t midr) const;

private:
    void configureTlbs(const kq::ParameterMap &cluster, CoreMemoryConfiguration &memory) const;
};

// For other products, and for none, the traits have no bit and nothing applies.
const Pravo32Traits &findPravo32Traits(const Product *product);
