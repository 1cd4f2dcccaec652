// The identification, sizes and features of each 32-bit product, and the configuration of cores by them.

#include "Models/Pravo32/Pravo32Traits.h"

#include "Core/SystemRegisters/IdentificationValues.h"
#include "Features/ControlRegisterBits.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Features/CoreMemoryConfiguration.h"
#include "Framework/ParameterMap.h"
#include "Registry/Product.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

// Describes each 32-bit product in a row of constants and turns that row into the settings of a
// simulated core. findPravo32Traits() picks the row by the product's bit, and the other methods
// read that row beside the parameters of cluster and core. configure() settles features, caches,
// coupled memories and the resets of control registers; configureMemory() settles translation or
// protection, and identify() the registers that name the core. They mostly overwrite fields of
// structures that the caller has filled, but some steps narrow or reuse what is there. In the
// lists of cache sizes, the first entry is the fallback for a size that the product can't have, so
// their order matters.
static constexpr std::uint32_t only32K[] = {0x8000}, from32K[] = {0x8000, 0x10000}, from8K[] = {0x8000, 0x2000, 0x4000, 0x10000},
                               level2OfDimor[] = {0x80000, 0x100000, 0x200000, 0x400000},
                               level2OfDelso[] = {0x40000, 0x80000, 0x100000, 0x200000, 0x400000, 0x800000},
                               level2OfBofra[] = {0, 0x20000, 0x40000, 0x80000, 0x100000};

// 32 KB comes first because chooseSize() falls back to the first entry; the rest can stand in any
// order.
static constexpr std::uint32_t from16K[] = {0x8000, 0x4000, 0x10000};

// The fallbacks here are 16 KB at level 1 and 256 KB at level 2.
static constexpr std::uint32_t level1OfBluvo[] = {0x4000, 0x8000}, level2OfBluvo[] = {0x40000, 0x20000, 0x80000, 0x100000};

using Identification = std::array<std::uint32_t, 12>;

// The twelve words stand in the order in which identify() stores them: two of PFR, DFR0, four of
// MMFR, then ISAR0 to ISAR4. The parameters are therefore MMFR0, MMFR1 and ISAR4, the only words
// in which the products that share this function differ.
static constexpr Identification identifyDimor(std::uint32_t memory0, std::uint32_t memory1, std::uint32_t instructions4)
{
    return {0x1131, 0x11011, 0x02010555, memory0, memory1, 0x01240000, 0x02102211, 0x02101110, 0x13112111, 0x21232041, 0x11112131, instructions4};
}

static constexpr std::uint32_t onlySwitch = 1 << 30; // what software can write of FPEXC

// Gives both pairs of MVFR values, the first for cores with vector instructions and the second for
// those without; configure() picks one. The defaults serve three of the four products. Bofra
// passes its own, as there two bits of NSACR (0xC000) go with the vectors instead of one (0x8000).
static constexpr Pravo32Traits::FloatingPoint floatingPointOfDimor(std::uint32_t id, std::uint32_t statusMask, std::uint32_t featuresWithoutVectors = 0x10110222, std::uint32_t vectorAccess = 0x8000)
{
    return {id, statusMask, {0x10110222, 0x11111111}, {featuresWithoutVectors, 0x11000011}, 1u << 31, vectorAccess, onlySwitch};
}

// Shared by the MP and UP rows, so a change here reaches both.
static constexpr Identification identificationOfDabro{0x1231, 0x11, 0x00010444, 0x00100103, 0x20000000, 0x01230000, 0x00102111, 0x00101111, 0x13112111, 0x21232041, 0x11112131, 0x00011142};
static constexpr Pravo32Traits::FloatingPoint floatingPointOfDabro{0x41033093, 0xFFF7009F, {0x10110222, 0x01111111}, {0x10110221, 0x01000011}, 3u << 30, 0xC000};

static constexpr std::uint32_t midrOfBexil = 0x5B0F9E10, from4K[] = {0x8000, 0x1000, 0x2000, 0x4000, 0x10000};
// Only MMFR0 differs between the MP and UP products, in bits 8 to 11: 0x00100103 against
// 0x00100003.
static constexpr Identification identifyBexil(std::uint32_t memory0)
{
    return {0x1231, 0x11, 0x02010444, memory0, 0x40000000, 0x01230000, 0x00102011, 0x00101111, 0x13112111, 0x21232041, 0x11112131, 0x00011142};
}
static constexpr Pravo32Traits::FloatingPoint floatingPointOfBexil{0x5B02A610, 0xFFF7009F, {0x10110222, 0x11111111}, {0x10110221, 0x11000000}, 3u << 30, 0xC000};

static constexpr std::uint32_t midrOfBluvo = 0x412FC081;
static constexpr Identification identificationOfBluvo{0x1131, 0x11, 0, 0x01100003, 0x20000000, 0x01202000, 0x211, 0x00101111, 0x13112111, 0x21232031, 0x11112131, 0x00011142};
// Both pairs of MVFR values are equal and no control bits go with the vectors. A core without
// vector instructions thus differs only in FPSCR, where configure() takes bit 27 from the mask:
// 0xFBF7009F becomes 0xF3F7009F.
static constexpr Pravo32Traits::FloatingPoint floatingPointOfBluvo{0x410330C2, 0xFBF7009F, {0x11110222, 0x00011111}, {0x11110222, 0x00011111}, 0, 0, onlySwitch};

// The R profile: a protection unit in place of an MMU
static constexpr std::uint32_t midrOfLambro = 0x5B1F9E22, midrOfLefto = 0x5B1F9E32, level1OfLambro[] = {0x10000, 0x1000, 0x2000, 0x4000, 0x8000};
static constexpr Identification identificationOfLambro{0x131, 1, 0, 0x00210030, 0, 0x01200000, 0x10, 0x01101111, 0x13112111, 0x21232131, 0x01112131, 0x00010142},
                                identificationOfLefto{0x131, 1, 0x00010400, 0x00210030, 0, 0x01200000, 0x211, 0x02101111, 0x13112111, 0x21232141, 0x01112131, 0x00010142},
                                identificationOfLidvo{0x131, 1, 0x00010404, 0x00110130, 0, 0x01200000, 0x2111, 0x02101111, 0x13112111, 0x21232141, 0x01112131, 0x00010142};
static constexpr Pravo32Traits::FloatingPoint floatingPointOfLambro(std::uint32_t id) { return {id, 0xF3F7009F, {}, {0x10110221, 0x11}, 0, 0xC000}; }
static constexpr Pravo32Traits::FloatingPoint floatingPointOfLidvo(std::uint32_t id) { return {id, 0xF7F7009F, {}, {0x10110221, 0x01000011}, 0xC0000000, 0xC000}; }

// From before version 7
static constexpr std::uint32_t midrOfQualdo = 0x4117B361, level1OfQualdo[] = {0x4000};
static constexpr Identification identificationOfQualdo{0x111, 1, 0, 0x01130003, 0x10030302, 0x01222110, 0, 0x00140011, 0x12002111, 0x11231111, 0x01102131, 0x141};

// One row for each product. Rows are found by comparing the whole bit, so each needs a single bit
// of its own, and their order is free. In control, the first number is the reset value of SCTLR
// and the second the mask of bits that software can write; configure() adjusts both. Fields that a
// row leaves out keep their defaults.
static constexpr Pravo32Traits products[] = {
    {.bit = product::Dimor, .identification = identifyDimor(0x10201105, 0x20000000, 0x10011142), .revision = 0x10000,
     .cacheType = 0x8444C003, .events = 0x3FFF0F3F, .floatingPoint = floatingPointOfDimor(0x410430F0, 0xFFF7009F), .nonSecureAccess = 0x60000,
     .instructionCacheSizes = only32K, .dataCacheSizes = only32K, .level2Sizes = level2OfDimor, .interruptController = "pravo-dimor", .control = {0x00C50078, 0x72183C07}},
    {.bit = product::Delso, .identification = identifyDimor(0x10101105, 0x40000000, 0x00011142), .revision = 0,
     .cacheType = 0x84448003, .events = 0x3BFF0F3F, .floatingPoint = floatingPointOfDimor(0x410330D0, 0xFFC0009F), .nonSecureAccess = 0x70000,
     .instructionCacheSizes = from32K, .dataCacheSizes = only32K, .level2Sizes = level2OfDelso, .control = {0x00C50078, 0x72183807}},
    {.bit = product::Dovra, .identification = identifyDimor(0x10101105, 0x40000000, 0x00011142), .revision = 0,
     .cacheType = 0x84448003, .events = 0x3BFF0F3F, .floatingPoint = floatingPointOfDimor(0x410330E0, 0xFFC0009F), .nonSecureAccess = 0x70000,
     .instructionCacheSizes = from32K, .dataCacheSizes = only32K, .level2Sizes = level2OfDelso, .control = {0x00C50078, 0x72183807}},
    {.bit = product::Bofra, .identification = identifyDimor(0x10101105, 0x40000000, 0x10011142), .revision = 0,
     .cacheType = 0x84448003, .events = 0x23FFFFFF, .floatingPoint = floatingPointOfDimor(0x41023070, 0xFFF7009F, 0x10110221, 0xC000), .nonSecureAccess = 0x40000,
     .instructionCacheSizes = from8K, .dataCacheSizes = from8K, .level2Sizes = level2OfBofra, .sharedInterrupts = 480, .interruptController = "pravo-bofra", .control = {0x00C50078, 0x72183C07}},
    {.bit = product::DabroMP, .identification = identificationOfDabro, .revision = 0x413FC090, .cacheType = 0x83338003,
     .floatingPoint = floatingPointOfDabro, .nonSecureAccess = 0x60000, .instructionCacheSizes = from16K, .dataCacheSizes = from16K,
     .level2Sizes = {}, .interruptController = "pravo-dabro", .control = {0x00C50078, 0x72003C07}},
    {.bit = product::DabroUP, .identification = identificationOfDabro, .revision = 0x413FC090, .cacheType = 0x83038003,
     .floatingPoint = floatingPointOfDabro, .nonSecureAccess = 0x60000, .instructionCacheSizes = from16K, .dataCacheSizes = from16K,
     .level2Sizes = {}, .control = {0x00C50078, 0x72003C07}},
    {.bit = product::BexilMP, .identification = identifyBexil(0x00100103), .revision = midrOfBexil, .cacheType = 0x80038003,
     .floatingPoint = floatingPointOfBexil, .nonSecureAccess = 0x40000, .instructionCacheSizes = from4K, .dataCacheSizes = from4K,
     .level2Sizes = {}, .interruptController = "pravo-dabro", .control = {0x00C50078, 0x72003C07}},
    {.bit = product::BexilUP, .identification = identifyBexil(0x00100003), .revision = midrOfBexil, .cacheType = 0x80038003,
     .floatingPoint = floatingPointOfBexil, .nonSecureAccess = 0x40000, .instructionCacheSizes = from4K, .dataCacheSizes = from4K,
     .level2Sizes = {}, .control = {0x00C50078, 0x72003C07}},
    {.bit = product::Bluvo, .identification = identificationOfBluvo, .revision = midrOfBluvo, .cacheType = 0x82048004,
     .floatingPoint = floatingPointOfBluvo, .nonSecureAccess = 0x70000, .instructionCacheSizes = level1OfBluvo,
     .dataCacheSizes = level1OfBluvo, .level2Sizes = level2OfBluvo, .control = {0x00C50078, 0x72003807}},
    {.bit = product::Lambro, .identification = identificationOfLambro, .revision = midrOfLambro, .cacheType = 0x8003C003,
     .floatingPoint = floatingPointOfLambro(0x5B02A726), .nonSecureAccess = 0x20000, .instructionCacheSizes = level1OfLambro,
     .dataCacheSizes = level1OfLambro, .level2Sizes = {}, .control = {0x00E50878, 0x430A7407}},
    {.bit = product::Lefto, .identification = identificationOfLefto, .revision = midrOfLefto, .cacheType = 0x8003C003,
     .floatingPoint = floatingPointOfLambro(0x5B02A733), .nonSecureAccess = 0x20000, .instructionCacheSizes = level1OfLambro,
     .dataCacheSizes = level1OfLambro, .level2Sizes = {}, .control = {0x00E50878, 0x430A7407}},
    {.bit = product::Lidvo, .identification = identificationOfLidvo, .revision = 0, .cacheType = 0x8333C003,
     .floatingPoint = floatingPointOfLidvo(0x5B02A740), .nonSecureAccess = 0x60000, .instructionCacheSizes = from4K,
     .dataCacheSizes = from4K, .level2Sizes = {}, .sharedInterrupts = 480, .interruptController = "pravo-lidvo", .control = {0x00C50078, 0x422A3C07}},
    {.bit = product::Lonka, .identification = identificationOfLidvo, .revision = 0, .cacheType = 0x8333C003,
     .floatingPoint = floatingPointOfLidvo(0x41023180), .nonSecureAccess = 0x60000, .instructionCacheSizes = from4K,
     .dataCacheSizes = from4K, .level2Sizes = {}, .sharedInterrupts = 480, .interruptController = "pravo-lonka", .control = {0x00C50078, 0x422A3C07}},
    {.bit = product::Qualdo, .identification = identificationOfQualdo, .revision = midrOfQualdo, .cacheType = 0x1D152152,
     .floatingPoint = {0x410120B3, 0xF3F79F9F, {0x11111111, 0}, {0x11111111, 0}, 0, 0, 0xD000078D}, .nonSecureAccess = 0,
     .instructionCacheSizes = level1OfQualdo, .dataCacheSizes = level1OfQualdo, .level2Sizes = {}, .control = {0x00050078, 0x33E0FB87}},
};
// A product without a row would get the empty traits from findPravo32Traits() without any message,
// so the table is checked when it is compiled.
static_assert(coversEach(products, &Pravo32Traits::bit, product::upToVersion7));

// A null product counts as bit 0, which no row has, and gives the empty traits, as does a product
// that the table lacks. The result refers to static storage, so callers can keep the reference for
// as long as they like.
const Pravo32Traits &findPravo32Traits(const Product *product)
{
    static constexpr Pravo32Traits none{};
    const Products bit = product ? product->get(&Product::bit) : 0;
    const auto found = std::ranges::find(products, bit, &Pravo32Traits::bit);
    return found == std::end(products) ? none : *found;
}

// The first pair whose mask contains the product's bit wins, so one entry can serve a whole
// family. The result is null when no pair matches, and callers must expect that.
const char *Pravo32Traits::findClusterName() const
{
    constexpr std::pair<Products, const char *> names[] = {
        {product::dimors, "QORPravoDimorCluster"}, {product::dabros, "QORPravoDabroCluster"}, {product::bexils, "QORPravoBexilCluster"},
        {product::Lefto, "QORPravoLeftoCluster"},  {product::Lidvo, "QORPravoLidvoCluster"},  {product::Lonka, "QORPravoLonkaCluster"},
    };
    const auto found = std::ranges::find_if(names, [this](const auto &row) { return row.first & bit; });
    return found == std::end(names) ? nullptr : found->second;
}

// Keeps the number of ways and the line length, and changes only the number of sets. With 4 ways
// and line length code 3, a set has 4 * (4 << 3) = 128 bytes, so a fallback of 0x8000 gives 256
// sets. Ways must not be zero, and the list must not be empty, when the present size isn't in the
// list.
static void chooseSize(CacheDescriptor &cache, std::span<const std::uint32_t> sizes)
{
    const std::uint32_t bytesOfSet = cache.ways * (4u << cache.lineLengthCode);
    if (std::ranges::find(sizes, cache.sets * bytesOfSet) == sizes.end())
        cache.sets = sizes[0] / bytesOfSet;
    // Level 2 of Bofra can be 0, which is also its fallback. Clearing the whole descriptor makes
    // the cache count as absent, where otherwise ways and line length would remain without sets.
    if (!cache.sets)
        cache = {};
}

// The caller must have filled in the caches' geometry and features.midr, both of which are read
// here. The order of steps matters: sizes are settled before registers are derived from them, and
// what concerns floating point comes last, after a return for cores without it.
void Pravo32Traits::configure(const kq::ParameterMap &cluster, const kq::ParameterMap &core, CoreFeatures &features, CoreCacheConfiguration &caches) const
{
    features.architectureVersion = bit == product::Qualdo ? ArchitectureVersion::V6 : ArchitectureVersion::V7;
    features.profile = CoreFeatures::ClassicProfile;
    constexpr std::size_t isar0 = 7;
    // The top digit but one of ISAR0, so that the feature agrees with what software reads.
    // 0x02101110 of Dimor gives 2, 0x01101111 of Lambro gives 1, and 0x00101111 of Dabro gives 0.
    features.divisionLevel = identification[isar0] >> 24 & 15;
    features.hasMultiprocessing = !(bit & (product::Qualdo | product::Bluvo | product::Lambro));
    features.hasHalt = features.hasSevl = false;
    features.hidesJoscr = true;
    // Lambro has this regardless of parameters; Lefto only when the cluster's parameter asks for
    // it.
    features.hasCodeEndianness = bit == product::Lambro || (bit == product::Lefto && cluster.getBool("INST_ENDIAN"));
    if (bit == product::Lefto) {
        features.breakpointCount = cluster.getUint32("NUM_BREAKPOINTS");
        features.watchpointCount = cluster.getUint32("NUM_WATCHPOINTS");
    }
    features.debug.isClassic = true;
    features.debug.isLockedAtReset = hasVirtualization();
    if (!(bit & (product::dimors | product::dabros | product::lidvos))) // only these have inputs that forbid debugging
        features.debug.authenticationInputs = 0;
    features.hasHalfDoubleConversion = features.hasSimdDirectedRounding = features.hasSimdMaxMinNumber = false;
    features.pmuVersion = hasVirtualization() ? 2 : 1;
    features.eventFilters = hasVirtualization() ? 0xF8000000 : 0;
    features.commonEvents[0] = events;
    features.commonEvents[1] = 0;
    features.hasAccessEvents = bit & (product::Dimor | product::Delso | product::Dovra);
    features.countsReservedCounters = bit & (product::Dimor | product::Bofra);
    features.bankedRegistersOfHypAreUndefined = bit == product::Bofra;
    // What an access to a banked register does when it is refused: two products ignore it, Dimor
    // takes the register of the current mode, and the rest follow the architecture.
    features.refusedBankedRegister = bit & (product::Delso | product::Dovra) ? CoreFeatures::ChangesNothing : bit == product::Dimor ? CoreFeatures::IsCurrentModes : CoreFeatures::ByArchitecture;
    features.trapsReservedIdentification = bit & (product::Dimor | product::Bofra);
    chooseSize(caches.instructionCaches[0], instructionCacheSizes);
    chooseSize(caches.dataCaches[0], dataCacheSizes);
    if (caches.dataCaches[1].present())
        chooseSize(caches.dataCaches[1], level2Sizes);
    // Asked again because chooseSize() may just have removed the level 2 cache. Without that
    // cache, coherence is reached at level 1 at the latest; a lower value stays.
    if (!caches.dataCaches[1].present())
        caches.levelOfCoherence = std::min(caches.levelOfCoherence, 1u);
    // A size parameter of zero for one cache makes it take the sets of the other, whose size was
    // settled above. When both are zero the sets don't matter, as hasCaches below marks both
    // caches absent.
    if (bit & product::lidvos) { // These have both caches or none.
        if (!core.getUint32("icache-size"))
            caches.instructionCaches[0].sets = caches.dataCaches[0].sets;
        if (!core.getUint32("dcache-size"))
            caches.dataCaches[0].sets = caches.instructionCaches[0].sets;
    }
    if (bit & (product::Bluvo | product::Lambro)) {
        features.busMasterIdOverride = true;
        features.busMasterIdOverrideValue = core.getUint32("master_id");
    }
    if (bit == product::Bluvo) {
        caches.dataCaches[0].writeAllocate = false;
        caches.dataCaches[0].writeThrough = caches.dataCaches[1].writeThrough = true;
    }

    // Only the lidvos can be without caches here, and only when both parameters are zero.
    const bool hasCaches = !(bit & product::lidvos) || core.getUint32("dcache-size") || core.getUint32("icache-size");
    if (isRProfile()) {
        const std::uint64_t ofNone = bit == product::Lidvo ? 0x7E019 : 0x1FE019;
        for (CacheDescriptor *const cache : {&caches.dataCaches[0], &caches.instructionCaches[0]}) {
            const std::uint64_t policies = bit & (product::Lambro | product::Lefto) ? 0xF : cache == &caches.dataCaches[0] ? 7 : 2;
            // Lays out CCSIDR: policies from bit 28, sets less one from bit 13, and 0x19 for 4
            // ways with lines of 32 bytes. A data cache of 32 KB has 256 sets, so on Lonka the
            // result is 7 << 28 | 255 << 13 | 0x19 = 0x701FE019. Without caches, the register
            // still shows a size but no policies: 0x7E019 is 64 sets, or 8 KB. The sets must be
            // final by now.
            cache->ccsidrOverride = !hasCaches ? ofNone : policies << 28 | std::uint64_t{cache->sets - 1} << 13 | 0x19;
            if (!hasCaches)
                cache->kind = CacheDescriptor::Absent;
        }
    }
    if (hasCoupledMemories()) {
        // These products have a single security state.
        features.hasSecurityExtension = false;
        configureCoupledMemories(core, caches);
    }

    // On cores with floating point but no vector instructions, the bits that forbid the latter always read as 1.
    constexpr std::uint64_t coprocessors = 0xF00000, ofNonSecure = 0xC00;
    // Vector instructions need floating point, so "ase-present" has no effect when "dovo-present"
    // is off.
    const bool hasFloatingPoint = core.getBool("dovo-present"), hasVectors = hasFloatingPoint && core.getBool("ase-present");
    ControlRegisterResets &registers = features.controlRegisters;
    // Builds a reset value and a mask of writable bits. For Dabro with floating point but no
    // vectors, CPACR gets the value 0xC0000000 and the mask 0xF00000: the two bits read as 1 and
    // can't be cleared. With vectors, the value is 0 and the mask 0xC0F00000. Without floating
    // point, the value is 0 and only the bits in "always" can be written.
    const auto controls = [&](std::uint64_t always, std::uint64_t calculation, std::uint64_t vectors) {
        return RegisterReset{hasFloatingPoint && !hasVectors ? vectors : 0, always | (hasFloatingPoint ? calculation : 0) | (hasVectors ? vectors : 0)};
    };
    registers.cpacr = controls(0, coprocessors, floatingPoint.vectorControls);
    registers.nsacr = controls(nonSecureAccess, ofNonSecure, floatingPoint.vectorAccess);
    if (hasVirtualization()) { // HCPTR: accesses to what the core lacks always trap
        constexpr std::uint64_t always = 0x33FF, accessControl = 1u << 31, ofCalculation = 0xC00, ofVectors = 1 << 15;
        const std::uint64_t present = (hasFloatingPoint ? ofCalculation : 0) | (hasVectors ? ofVectors : 0);
        registers.hstr.writable |= 3 << 16; // traps of the registers of Kestrix and J
        // A trap bit is either writable or fixed at 1, never both. With floating point but no
        // vectors, present is 0xC00, so the value is 0x33FF | 0x8000 = 0xB3FF and the mask
        // 0x80000C00.
        registers.cptrEL2 = {always | ((ofCalculation | ofVectors) & ~present), accessControl | present};
    }
    constexpr std::uint64_t branchPrediction = 1 << Sctlr32::Z;
    // On these products the Z bit reads as 1 and ignores writes, so it is added to the value and
    // taken from the mask. For Delso, 0x00C50078 becomes 0x00C50878, and 0x72183807 becomes
    // 0x72183007.
    const bool alwaysPredicts = bit & (product::Delso | product::Dovra | product::Bofra);
    // Inputs of the core that are sampled into SCTLR. They change only the value after reset, not
    // what software can write.
    const auto atReset = [&](const char *input, unsigned bit) { return core.isOn(input) ? 1u << bit : 0u; };
    registers.sctlr.value = control.value | atReset("BIGENDINIT", Sctlr32::B) | atReset("UBITINIT", Sctlr32::U) | (alwaysPredicts ? branchPrediction : 0);
    registers.sctlr.writable = registers.sctlrBanked = control.writable & ~(alwaysPredicts ? std::uint32_t{branchPrediction} : 0u);
    constexpr std::uint32_t randomReplacement = 1 << Sctlr32::RR;
    registers.dfsrBits = hasVirtualization() ? 0x3EFF : 0x1CFF;
    registers.ifsrBits = hasVirtualization() ? 0x163F : bit & product::Qualdo ? 0x100F : 0x140F;
    // The rows of these products leave RR, bit 14, out of their writable mask 0x72003C07, so it is
    // given here, apart from the banked bits.
    registers.sctlrShared = bit & (product::bexils | product::dabros) ? randomReplacement : 0;
    constexpr std::uint64_t cachesOn = 1 << Sctlr::I | 1 << Sctlr::C;
    // The bits that turn caches on are 0 in the reset value, and without the right to write them
    // they stay 0. This has to follow the assignment of the masks above.
    if (!hasCaches) {
        registers.sctlr.writable &= ~cachesOn;
        registers.sctlrBanked &= ~cachesOn;
    }
    // Fields set below keep the caller's values on cores without floating point. Settings that
    // such cores need too must therefore stand above this line.
    if (!hasFloatingPoint)
        return;
    features.floatingPointVersion = bit == product::Qualdo ? 2 : 5;
    features.fpexcMask = floatingPoint.exceptionMask;
    features.fpexcReset = 0;
    // On Bofra the last digit of FPSID follows the revision in MIDR: a MIDR that ends in 5 gives
    // 0x41023075.
    features.fpsid = floatingPoint.id | (bit == product::Bofra ? features.midr & 15 : 0);
    // Bit 27 of FPSCR, the flag of saturation, is set by vector instructions. Without them it
    // can't be written, except on Delso and Dovra: 0xFFF7009F becomes 0xF7F7009F on Dimor.
    const bool keepsSaturation = hasVectors || bit & (product::Delso | product::Dovra);
    features.fpscrMask = keepsSaturation ? floatingPoint.statusMask : floatingPoint.statusMask & 0xF7FFFFFF;
    const auto &[mvfr0, mvfr1] = hasVectors ? floatingPoint.features : floatingPoint.withoutVectors;
    constexpr std::uint32_t doublePrecision = 0x200;
    // Cores of the R profile can have single precision alone. Clearing the bit turns 0x10110221
    // into 0x10110021, which tells software that double precision is missing.
    features.mvfr0 = isRProfile() && !core.getBool("dovo-dp-present") ? mvfr0 & ~doublePrecision : mvfr0;
    features.mvfr1 = mvfr1;
    features.mvfr2 = 0;
}

// Sizes are in KB, rounded up to one that the product can have.
void Pravo32Traits::configureCoupledMemories(const kq::ParameterMap &core, CoreCacheConfiguration &caches) const
{
    // Zero means no memory. Other sizes become a power of two of at least 4 KB: 3 gives 4 KB, and
    // 20 gives 32 KB.
    const auto bytes = [&](const char *name) {
        const std::uint32_t size = core.getUint32(name);
        return size ? std::bit_ceil(std::max(size, 4u)) << 10 : 0;
    };
    CoreCacheConfiguration::CoupledMemory instructions{bytes("itcm_size"), core.getUint32("itcm_base"), core.getBool("INITRAMI")},
        data{bytes("dtcm_size"), core.getUint32("dtcm_base"), core.getBool("INITRAMD")};
    // Replaces the sizes read above, but keeps the bases and the states at reset. Code 1 gives 512
    // << 1 = 1 KB, and code 7 gives 64 KB. Code 0 must be handled apart, since the shift would
    // make it 512 bytes.
    if (bit == product::Lefto) { // its sizes are codes: 1 KB for 1, and twice as much for each more
        const auto decode = [&](const char *name) { return core.getUint32(name) ? 512u << core.getUint32(name) : 0; };
        instructions.size = decode("CFGATCMSZ");
        data.size = decode("CFGBTCMSZ");
    } else if (bit & product::lidvos) {
        constexpr std::uint32_t highVectors = 0xFFFF0000;
        // The parameter for the base is ignored here. The memory lies at the high vectors only if
        // it is on at reset and the core starts from there, so that the first instructions come
        // from it; otherwise it lies at 0.
        instructions.base = instructions.isEnabledAtReset && core.getBool("VINITHI") ? highVectors : 0;
        if (!core.getBool("tcm-present"))
            instructions = data = {};
    }
    // Set after the sizes, as a limit that doesn't depend on them: 8 MB, even for a memory that is
    // absent.
    if (bit & product::lambros)
        instructions.largestSize = data.largestSize = 8 << 20;
    caches.memories = {instructions, data};
}

// Large TLBs make guests faster. Only software that forgets to invalidate translations notices.
void Pravo32Traits::configureTlbs(const kq::ParameterMap &cluster, CoreMemoryConfiguration &memory) const
{
    using namespace product;
    // The parameter is read only for the products named here; for others the condition ends before
    // it.
    const bool isAccurate = bit & (bexils | dabros | Bluvo | Qualdo) && cluster.getBool("device-accurate-tlb");
    memory.mainTlb.hasSets = isAccurate && bit & bexils;
    if (isAccurate) {
        memory.mainTlb.size = bit == Bluvo ? 32 : 64;
        memory.mainTlb.room = 0;
    } else if (bit & (Bluvo | Qualdo)) {
        // Bluvo gets twice the 32 entries of its accurate TLB. Products that neither branch names
        // keep the caller's size.
        memory.mainTlb.size = bit == Bluvo ? 64 : 2048;
    }
    // Copied last, so that the instruction TLB takes over the size chosen above, accurate or not.
    if (bit == Bluvo)
        memory.instructionTlb = memory.mainTlb;
}

// Sets what the product has of protection regions, TLBs and table formats, and which bits of the translation registers can be written. Only
// products with Hyp mode have long descriptors.
void Pravo32Traits::configureMemory(const kq::ParameterMap &cluster, CoreMemoryConfiguration &memory) const
{
    if (isRProfile()) {
        struct Counts {
            std::uint32_t most, less;
        };
        const std::uint32_t asked = cluster.getUint32("NUM_MPU_REGION");
        // Picks one of the two counts that the product can have, or none. For Lambro, 9 or more
        // regions give 12, exactly 8 give 8, and 7 or fewer give 0.
        const auto choose = [=](Counts counts) { return asked > counts.less ? counts.most : asked == counts.less ? counts.less : 0; };
        memory.hasProtectionUnit = true;
        // Lidvo has no choice of zero: up to 12 gives 12, and more gives 16. The last case, Lonka,
        // takes any number from 12 to 24 as asked and moves others to the nearer end.
        memory.protectedRegions = bit == product::Lambro  ? choose({12, 8})
                                  : bit == product::Lefto ? choose({16, 12})
                                  : bit == product::Lidvo ? (asked > 12 ? 16 : 12)
                                                          : std::clamp(asked, 12u, 24u);
        memory.smallestProtectedRegion = bit & product::lidvos ? 256 : 32;
    }
    configureTlbs(cluster, memory);
    memory.hasLongDescriptors = hasVirtualization();
    memory.hasRomProtection = bit == product::Qualdo;
    // Has to follow configureTlbs(), which fills the instruction TLB of Bluvo. That product is
    // left out here and keeps the copy.
    if (!(bit & (product::dimors | product::Bluvo)))
        memory.instructionTlb = {}; // one TLB holds code and data
    constexpr std::uint64_t remaps = 0x44E048E0'00098AA4; // PRRR and NMRR
    if (!(bit & (product::Delso | product::Dovra)))
        memory.mair.value = remaps;
    // The masks are combined with those present, so bits that the caller made read-only stay so.
    // Products without long descriptors keep only the fields of TTBCR that short ones use, which
    // excludes bit 31, the choice of format.
    constexpr std::uint64_t ofShortDescriptors = 0x37, ofBoth = 0xBFC73FB7;
    for (RegisterReset *reg : {&memory.tcrEl1, &memory.tcrEl3})
        reg->writable &= hasVirtualization() ? ofBoth : ofShortDescriptors;
    if (hasVirtualization()) { // 40 bits of an address, and 8 of a process or guest
        // Bits 0 to 39 take the address and bits 48 to 55 the process. The table of Hyp mode below
        // has no process, so its mask lacks the upper field.
        memory.ttbr0El1.writable = memory.ttbr1El1.writable = memory.ttbr0El3.writable = memory.ttbr1Secure.writable = 0x00FF00FF'FFFFFFFB;
        memory.ttbr0El2.writable = 0x000000FF'FFFFFFF0;
        memory.vttbrEl2.writable = 0x00FF00FF'FFFFFFF0;
        memory.tcrEl2.writable = 0x3F07;
        memory.vtcrEl2.writable = 0x3FDF;
    }
    // What follows narrows masks for Dabro and Bexil alone. Settings for other products must stand
    // above.
    if (!(bit & (product::dabros | product::bexils)))
        return;
    memory.par.writable = 0xFFFFF2FF;
    // The first table can be as small as 128 bytes, depending on TTBCR, so address bits down to 7
    // are kept. The second always has 16 KB, and its mask drops bits 7 to 13.
    memory.ttbr0El1.writable = memory.ttbr0El3.writable = 0xFFFFFFDB;
    memory.ttbr1El1.writable = memory.ttbr1Secure.writable = 0xFFFFC05B;
    memory.mair.writable = 0xCFFFCFFF'000FCFFF;
}

// The revision comes from the midr passed in, not from the row, so the fields derived from it
// follow the MIDR that the caller chose. Some values already in the structure are kept in part, so
// it must be filled before.
void Pravo32Traits::identify(IdentificationValues &values, std::uint32_t midr) const
{
    // The order has to match that of the words in Identification, and there must be as many
    // pointers as words. A swap would compile and give software wrong features.
    std::uint64_t *const registers[] = {&values.pfr0, &values.pfr1, &values.dfr0, &values.mmfr0, &values.mmfr1, &values.mmfr2,
                                        &values.mmfr3, &values.isar0, &values.isar1, &values.isar2, &values.isar3, &values.isar4};
    for (std::size_t i = 0; i < identification.size(); ++i)
        *registers[i] = identification[i];
    // The implementer's byte is taken from MIDR and the product's number is put below it: a MIDR
    // that starts with 0x41 gives 0x41170000 on Lidvo.
    if (bit & product::lidvos)
        values.monitors = (midr & 0xFF000000) | (bit == product::Lidvo ? 0x17 : 0x18) << 16;
    values.afr0 = values.isar5 = values.pfr2 = values.mmfr4 = values.mmfr5 = values.isar6 = 0;
    // DBGDIDR names version 7.1 of the debug architecture on products with Hyp mode, and version 7 with all registers open to software on
    // others. DBGDEVID only describes version 7.1.
    constexpr std::uint64_t security = 0x5000, counts = 0xFFF00000, describesDevice = 1 << 15, samplesAtInstruction = 1 << 13;
    // Keeps the counts from the earlier value, and the bits about security except on the R
    // profile. Variant and revision of MIDR move to the lowest byte: 0x412FC081 gives 0x20 | 1 =
    // 0x21.
    values.didr = (values.didr & (isRProfile() ? counts : counts | security)) | (midr >> 16 & 0xF0) | (midr & 15)
                  | (hasVirtualization() ? 5 << 16 | describesDevice : 3 << 16 | samplesAtInstruction);
    values.devid = hasVirtualization() ? values.devid : 0;
    values.devid1 = 1;
}
