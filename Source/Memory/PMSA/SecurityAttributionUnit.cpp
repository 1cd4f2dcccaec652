/*
 * Decides which security state an address belongs to. attributionOf() first settles the addresses
 * with a fixed answer, then asks the regions that software has set, and last lets the platform's
 * answer restrict the result. Register writes and a changed platform raise "generation", which
 * tells that earlier answers may be outdated, while edgeBehind() tells how far an answer reaches.
 */
#include "Memory/PMSA/SecurityAttributionUnit.h"

#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"

#include <algorithm>

namespace {

// AllNonSecure matters only while Enable is clear.
enum Control : std::uint32_t { Enable = 1, AllNonSecure = 2 };
// These flags fit into the limit because regions end at multiples of 32 bytes, which leaves its
// low five bits free.
enum RegionLimit : std::uint32_t { RegionEnable = 1, Callable = 2 };
constexpr std::uint32_t granuleMask = 31;

// The core's own registers are exempt: they belong to no security state. The owner says which cores have registers at these addresses.
enum Owner { All, WithErrorRecords, Version8_1 };
constexpr struct {
    std::uint32_t first, last;
    Owner owner = All;
} exemptData[] = {
    {0xE0000000, 0xE0003FFF}, {0xE0005000, 0xE0005FFF, WithErrorRecords}, {0xE000E000, 0xE000EFFF}, {0xE001E000, 0xE001FFFF, Version8_1},
    {0xE002E000, 0xE002EFFF}, {0xE0040000, 0xE0041FFF}, {0xE0042000, 0xE0042FFF, Version8_1}, {0xE0045000, 0xE0048FFF, Version8_1},
    {0xE00FF000, 0xE00FFFFF},
};

}

SecurityAttributionUnit::SecurityAttributionUnit(const MProfileFeatures &features)
    : features(features)
    , regions(features.attributedRegions)
{
}

void SecurityAttributionUnit::reset()
{
    // The regions start with the core's configured values, not empty. They must be in place before
    // writeSauCtrl(), which checks whether there are any.
    regions = features.attributedRegions;
    regionNumber = 0;
    writeSauCtrl(features.attributionControl);
}

bool SecurityAttributionUnit::isExempt(std::uint32_t address) const
{
    constexpr std::size_t processorFeatures0 = 0;
    // Any value but 0 in the uppermost four bits counts.
    const bool hasErrorRecords = features.featureRegisters[processorFeatures0] >> 28;
    return std::ranges::any_of(exemptData, [&](const auto &range) {
        return address >= range.first && address <= range.last && (range.owner == All || (range.owner == Version8_1 ? features.hasVersion8_1 : hasErrorRecords));
    });
}

SecurityAttributionUnit::Attribution SecurityAttributionUnit::attributionOf(std::uint32_t address, bool isData)
{
    constexpr std::uint32_t systemCode = 0xE, vendorCode = 0xF; // uppermost digits of addresses from which no code can run
    // Data uses the list of ranges, but for code all addresses from 0xE0000000 to 0xEFFFFFFF are
    // exempt. Data at 0xE0004000 isn't in the list and goes on to the regions.
    if (isData ? isExempt(address) : address >> 28 == systemCode)
        return {Exempt, Attribution::Fixed, isData ? Attribution::Fixed : Attribution::Unknown};
    if (!isData && address >> 28 == vendorCode)
        return {Secure, Attribution::Fixed};
    Attribution result = attributionBySoftware(address);
    const PlatformAttribution::Region region = platform.regionOf(address);
    if (region.kind == PlatformAttribution::Unknown)
        return result;
    result.platformRegion = region.number;
    // Apart from exemption, the platform can only make an answer stricter: what software left
    // secure stays so, even if the platform calls it non-secure.
    const bool isOpen = result.kind == NonSecure || result.kind == NonSecureCallable;
    if (region.kind == PlatformAttribution::Exempt)
        result = {Exempt, Attribution::Fixed, Attribution::Fixed};
    else if (region.kind == PlatformAttribution::Secure && isOpen)
        result.kind = SecureByPlatform;
    else if (region.kind == PlatformAttribution::NonSecureCallable && result.kind == NonSecure)
        result.kind = NonSecureCallable;
    return result;
}

SecurityAttributionUnit::Attribution SecurityAttributionUnit::attributionBySoftware(std::uint32_t address) const
{
    if (!(control & Enable))
        return {control & AllNonSecure ? NonSecure : Secure, Attribution::UnitIsOff};
    Attribution result;
    for (std::uint32_t number = 0; number < regions.size(); ++number) {
        const auto [base, limit] = regions[number];
        // The limit's low bits are flags, so they are filled with ones to get the last address:
        // 0x2000FFE1 is an enabled region up to 0x2000FFFF.
        if (!(limit & RegionEnable) || address < base || address > (limit | granuleMask))
            continue;
        // A second match ends the search, as no single region can then be named, whether the two
        // agree or not.
        if (Attribution::isRegion(result.region))
            return {Overlap, Attribution::Unknown};
        result = {limit & Callable ? NonSecureCallable : NonSecure, number};
    }
    return result;
}

// Regions and the platform's answers can end within a page. Exempt addresses can't, so they don't matter here.
std::uint64_t SecurityAttributionUnit::edgeBehind(std::uint32_t address)
{
    // With 64 bits, a platform region that ends at 0xFFFFFFFF gives 0x100000000 instead of 0.
    std::uint64_t edge = std::uint64_t{platform.regionOf(address).last} + 1;
    // A region contributes its base and the address behind it, if they are beyond the address. For
    // 0x20000000 to 0x2000FFFF, asking at 0x20000000 gives at most 0x20010000.
    for (const auto &[base, limit] : regions)
        if (control & Enable && limit & RegionEnable)
            for (const std::uint64_t end : {std::uint64_t{base}, std::uint64_t{limit | granuleMask} + 1})
                if (end > address)
                    edge = std::min(edge, end);
    return edge;
}

void SecurityAttributionUnit::forgetPlatform()
{
    platform.forgetAnswers();
    ++generation;
}

// --- Registers

void SecurityAttributionUnit::writeSauCtrl(std::uint32_t value)
{
    // Without regions the unit can't be enabled, so AllNonSecure alone decides.
    control = value & (regions.empty() ? AllNonSecure : Enable | AllNonSecure);
    ++generation;
}

void SecurityAttributionUnit::writeSauRnr(std::uint32_t value)
{
    // Numbers wrap around, so the index stays valid for the writes below: with 8 regions, 11
    // selects 3. The check also avoids a division by zero.
    if (!regions.empty())
        regionNumber = (value & 0xFF) % regions.size();
}

void SecurityAttributionUnit::writeSauRbar(std::uint32_t value)
{
    if (regions.empty())
        return;
    regions[regionNumber].base = value & features.regionAddressMask & ~granuleMask;
    ++generation;
}

void SecurityAttributionUnit::writeSauRlar(std::uint32_t value)
{
    if (regions.empty())
        return;
    // Keeps the two flags besides the implemented address bits; bits 2 to 4 read as zero.
    regions[regionNumber].limit = value & ((features.regionAddressMask & ~granuleMask) | Callable | RegionEnable);
    ++generation;
}

void SecurityAttributionUnit::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("sau_ctrl", &control);
    // 0 is accepted separately, because it is the number of a unit without regions, where no index
    // is valid.
    cp::checkedField(serializer, "sau_rnr", regionNumber, [this](std::uint32_t number) { return number == 0 || number < regions.size(); });
    objectsField(serializer, "sau_regions", regions, [&](auto &region) {
        serializer.field("rbar", &region.base);
        serializer.field("rlar", &region.limit);
    });
    // Only loading replaces the registers; saving leaves earlier answers valid.
    if (!serializer.is_saving())
        ++generation;
}
