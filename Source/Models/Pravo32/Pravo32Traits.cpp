#include "Models/Pravo32/Pravo32Traits.h"

#include "Core/SystemRegisters/IdentificationValues.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"

#include <algorithm>
#include <iterator>

static constexpr std::uint32_t only32K[] = {0x8000}, from32K[] = {0x8000, 0x10000}, from8K[] = {0x8000, 0x2000, 0x4000, 0x10000},
                               level2OfDimor[] = {0x80000, 0x100000, 0x200000, 0x400000},
                               level2OfDelso[] = {0x40000, 0x80000, 0x100000, 0x200000, 0x400000, 0x800000},
                               level2OfBofra[] = {0, 0x20000, 0x40000, 0x80000, 0x100000};

static constexpr Pravo32Traits products[] = {
    {"QOR_Pravo-Dimor", pravo32::Dimor, 0x10201105, 0x20000000, 0x10011142, 0x10000, 0x8444C003, 0x410340F0, 0xFFF7009F, 0x60000, 0x8000, 0x3FFF0F3F,
     only32K, only32K, level2OfDimor, 224, "pravo-dimor"},
    {"QOR_Pravo-Delso", pravo32::Delso, 0x10101105, 0x40000000, 0x00011142, 0, 0x84448003, 0x410330D0, 0xFFC0009F, 0x70000, 0x8000, 0x3BFF0F3F,
     from32K, only32K, level2OfDelso, 224, nullptr},
    {"QOR_Pravo-Dovra", pravo32::Dovra, 0x10101105, 0x40000000, 0x00011142, 0, 0x84448003, 0x410330E0, 0xFFC0009F, 0x70000, 0x8000, 0x3BFF0F3F,
     from32K, only32K, level2OfDelso, 224, nullptr},
    {"QOR_Pravo-Bofra", pravo32::Bofra, 0x10101105, 0x40000000, 0x10011142, 0, 0x84448003, 0x41023070, 0xFFF7009F, 0x40000, 0xC000, 0x23FFFFFF,
     from8K, from8K, level2OfBofra, 480, "pravo-bofra"},
};

const Pravo32Traits *findPravo32Traits(std::string_view name)
{
    const auto found = std::ranges::find(products, name, &Pravo32Traits::name);
    return found == std::end(products) ? nullptr : found;
}

static void chooseSize(CacheDescriptor &cache, std::span<const std::uint32_t> sizes)
{
    const std::uint32_t bytesOfSet = cache.ways * (4u << cache.lineLengthCode);
    if (std::ranges::find(sizes, cache.sets * bytesOfSet) == sizes.end())
        cache.sets = sizes[0] / bytesOfSet;
}

void Pravo32Traits::configure(const kq::ParameterMap &core, CoreFeatures &features, CoreCacheConfiguration &caches) const
{
    features.architectureVersion = 70;
    features.profile = CoreFeatures::ClassicProfile;
    features.hasHalt = features.hasSevl = false;
    features.hasHalfDoubleConversion = features.hasSimdDirectedRounding = features.hasSimdMaxMinNumber = false;
    features.commonEvents[0] = events;
    features.commonEvents[1] = 0;
    chooseSize(caches.instructionCaches[0], instructionCacheSizes);
    chooseSize(caches.dataCaches[0], dataCacheSizes);
    if (caches.dataCaches[1].present())
        chooseSize(caches.dataCaches[1], level2Sizes);

    // Who lacks vectors finds the bits that forbid them set.
    constexpr std::uint64_t coprocessors = 0xF00000, ofNonSecure = 0xC00, noVectors = 1u << 31;
    const bool hasFloatingPoint = core.getBool("dovo-present"), hasVectors = hasFloatingPoint && core.getBool("ase-present");
    ControlRegisterResets &registers = features.controlRegisters;
    registers.cpacr = {!hasFloatingPoint || hasVectors ? 0 : noVectors, hasFloatingPoint ? coprocessors | (hasVectors ? noVectors : 0) : 0};
    registers.nsacr = {!hasFloatingPoint || hasVectors ? 0 : vectorAccess,
                       nonSecureAccess | (hasFloatingPoint ? ofNonSecure | (hasVectors ? vectorAccess : 0) : 0)};
    if (hasFloatingPoint) {
        features.floatingPointVersion = 5;
        features.fpsid = floatingPointId | (bit == pravo32::Bofra ? features.midr & 15 : 0);
        features.fpscrMask = hasVectors ? fpscrMask : fpscrMask & 0xF7FFFFFF;
        features.mvfr0 = 0x10110222;
        features.mvfr1 = hasVectors ? 0x11111111 : 0x11000011;
        features.mvfr2 = 0;
    }
}

void Pravo32Traits::identify(IdentificationValues &values) const
{
    values.pfr0 = 0x1131;
    values.pfr1 = 0x11011;
    values.dfr0 = 0x02010555;
    constexpr std::uint64_t debugVersion = 5;
    values.didr = (values.didr & ~(std::uint64_t{15} << 16)) | debugVersion << 16;
    values.afr0 = 0;
    values.mmfr0 = memoryFeatures0;
    values.mmfr1 = memoryFeatures1;
    values.mmfr2 = 0x01240000;
    values.mmfr3 = 0x02102211;
    values.isar0 = 0x02101110;
    values.isar1 = 0x13112111;
    values.isar2 = 0x21232041;
    values.isar3 = 0x11112131;
    values.isar4 = instructions4;
    values.isar5 = 0;
    values.pfr2 = values.mmfr4 = values.mmfr5 = values.isar6 = 0;
}
