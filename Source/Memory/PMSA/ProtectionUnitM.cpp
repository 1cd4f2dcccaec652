/*
 * Keeps the protection registers of an M-profile core and answers what an address may be used for.
 * Writes to a region end in write(), which stores the field, works out the region's extent again
 * and notes the old and new addresses in "changes". areaAt() searches these extents, so they must
 * stay in step with the regions. What may concern any address raises "generation" instead, and
 * MPU_CTRL shows in getMode(). The two words of a region mean different things before and from
 * version 8, which hasLimits tells apart.
 */
#include "Memory/PMSA/ProtectionUnitM.h"

#include "Features/CoreFeatures.h"
#include "Framework/SerializedObjects.h"
#include "Memory/VMSA/TLBEntry.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

enum Control : std::uint32_t { Enable = 1, EnableAtNegativePriority = 2, DefaultMapForPrivileged = 4 };
constexpr std::uint32_t regionFromAddress = 1 << 4; // VALID in MPU_RBAR, before version 8: the lowest bits select the region
constexpr std::uint32_t systemRegion = 0xE0000000, privateBusSize = 0x100000;

using namespace Permission;
constexpr std::uint8_t forAll(std::uint8_t permission) { return permission | permission << 4; }
constexpr std::uint8_t privilegedAccess = forLevel(Read | Write, true);

// Permissions by the AP field of a region
constexpr std::uint8_t accessPermissions[] = {
    0, privilegedAccess, privilegedAccess | Read, forAll(Read | Write), 0, forLevel(Read, true), forAll(Read), forAll(Read),
};
constexpr std::uint8_t accessPermissions8[] = {privilegedAccess, forAll(Read | Write), forLevel(Read, true), forAll(Read)};

// Memory that can be read can be executed, except for XN regions and the system's addresses.
std::uint8_t withExecution(std::uint8_t permissions, std::uint32_t address, bool executeNever)
{
    // Execute lies two bits above Read for both levels, so the shift lets just those execute who
    // can read.
    return executeNever || address >= systemRegion ? permissions : permissions | (permissions & forAll(Read)) << 2;
}

ProtectionUnitM::Area defaultAreaAt(std::uint32_t address, bool isVersion8)
{
    using Area = ProtectionUnitM::Area;
    const auto normal = [](std::uint32_t caching) { return Area{MemoryAttributes::normal(caching, MemoryAttributes::NonShareable), All, true, Area::DefaultMap, 29}; };
    const auto device = [](MemoryAttributes::Type type, std::uint32_t sizeLog2 = 29) {
        return Area{MemoryAttributes::device(type), forAll(Read | Write), true, Area::DefaultMap, sizeLog2};
    };
    // The top three bits pick one of eight parts of 512 MB, hence the size of 29 bits: 0x20000000
    // gives 1, 0x60000000 gives 3.
    switch (address >> 29) {
    case 0:
    case 4:
        return normal(MemoryAttributes::WriteThroughReadAllocate);
    case 1:
    case 3:
        return normal(MemoryAttributes::WriteBackBothAllocate);
    case 7:
        return address - systemRegion < privateBusSize ? device(MemoryAttributes::DeviceNGnRnE, isVersion8 ? 0 : 20)
                                                       : device(MemoryAttributes::DeviceNGnRE, isVersion8 ? 0 : 29);
    default:
        return device(MemoryAttributes::DeviceNGnRE);
    }
}

}

ProtectionUnitM::ProtectionUnitM(const CoreFeatures &features, std::uint32_t regionCount)
    : features(features)
    , hasLimits(features.isV8MProfile())
    , regions(regionCount)
    , extents(regionCount)
{
}

void ProtectionUnitM::reset()
{
    std::ranges::fill(regions, Region{});
    findExtents();
    control = regionNumber = attributeBytes[0] = attributeBytes[1] = 0;
    negativePriority = false;
    // The regions changed without write(), so no ranges were noted; the new generation stands for
    // all addresses.
    ++generation;
}

void ProtectionUnitM::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("mpu_ctrl", &control);
    serializer.field("mpu_rnr", &regionNumber);
    serializer.field("mpu_disabled", &disabled);
    // Must follow the loading of "disabled": the input starts from that value, and keeps it if
    // laterField() doesn't supply another.
    disableInput = serializer.is_saving() ? disableInput : disabled;
    laterField(serializer, "mpu_disable_input", disableInput);
    serializer.field("mpu_mair0", &attributeBytes[0]);
    serializer.field("mpu_mair1", &attributeBytes[1]);
    objectsField(serializer, "mpu_regions", regions, [&](Region &region) {
        serializer.field("rbar", &region.base);
        serializer.field("rasr", &region.attributes);
    });
    if (serializer.is_saving())
        return;
    // Extents aren't saved, as they follow from the regions.
    findExtents();
    ++generation;
}

// --- What lies where

ProtectionUnitM::Extent ProtectionUnitM::extentOf(const Region &region) const
{
    if (!hasLimits)
        return region.getExtent(features.architectureVersion > ArchitectureVersion::V6 ? granule : 256);
    if (!(region.attributes & 1))
        return {};
    // The limit register has the last granule and, in its low bits, other fields, so these are
    // filled with ones: 0x200000E1 gives the end 0x20000100. The sum has 64 bits because a region
    // can end at 4 GB, which would wrap to 0. A limit below the base gives an end that isn't
    // behind the beginning.
    return {region.base & ~(granule - 1), std::uint64_t{region.attributes | (granule - 1)} + 1};
}

void ProtectionUnitM::findExtents()
{
    std::ranges::transform(regions, extents.begin(), [this](const Region &region) { return extentOf(region); });
}

std::uint64_t ProtectionUnitM::edgeBehind(std::uint64_t address) const
{
    std::uint64_t edge = std::uint64_t{1} << 32;
    if (isEnabled())
        for (const Extent &extent : extents)
            edge = std::min(edge, extent.edgeBehind(address));
    return edge;
}

bool ProtectionUnitM::isEnabled() const
{
    // The input signal wins over MPU_CTRL. At negative priority both bits are needed: a control
    // value of 1 leaves the unit off there, 3 keeps it on.
    return control & Enable && !disabled && (!negativePriority || control & EnableAtNegativePriority);
}

ProtectionUnitM::Area ProtectionUnitM::areaAt(std::uint32_t address) const
{
    // The private bus has the default map even while the unit is on. The subtraction wraps for
    // lower addresses, so one comparison checks both bounds: 0xDFFFFFFF becomes 0xFFFFFFFF, which
    // is too large.
    if (!isEnabled() || address - systemRegion < privateBusSize)
        return defaultAreaAt(address, hasLimits);
    const auto isThere = [=](const Extent &extent) { return extent.contains(address); };
    // Before version 8, the last one of overlapping regions counts; later, an overlap permits nothing.
    const auto region = std::find_if(extents.rbegin(), extents.rend(), isThere);
    if (region != extents.rend()) {
        // Turns the reverse iterator into an index: of 8 regions, a hit at rbegin() is 8 - 0 - 1 =
        // 7.
        const auto number = static_cast<std::uint32_t>(extents.rend() - region - 1);
        if (!hasLimits)
            return describe(number, address);
        // The search went from the last region down, so a second hit can only have a lower number.
        const bool overlaps = std::find_if(region + 1, extents.rend(), isThere) != extents.rend();
        return overlaps ? Area{defaultAreaAt(address, hasLimits).attributes, 0, true, Area::Overlap} : describeVersion8(number, address);
    }
    // Without a region, the default map's attributes remain, but its permissions are left to
    // privileged software at most, and to nobody if MPU_CTRL doesn't ask for the map.
    Area area = defaultAreaAt(address, hasLimits);
    area.isMapped = control & DefaultMapForPrivileged;
    area.region = area.isMapped ? Area::Background : Area::Nothing;
    if (!area.isMapped)
        area.sizeLog2 = hasLimits ? 0 : 32;
    area.permissions &= area.isMapped ? forLevel(Read | Write | Execute, true) : 0;
    return area;
}

ProtectionUnitM::Area ProtectionUnitM::describe(std::uint32_t region, std::uint32_t address) const
{
    const Region &fields = regions[region];
    const Extent &extent = extents[region];
    // A whole region of 64 KB gives 16. If parts of it are switched off, only the size of one part
    // is uniform.
    return {fields.getMemoryAttributes(),
            withExecution(accessPermissions[fields.getAccess()], address, fields.isNeverExecuted()), true, region,
            static_cast<std::uint32_t>(std::countr_zero(extent.missingParts ? extent.partSize() : extent.end - extent.begin))};
}

ProtectionUnitM::Area ProtectionUnitM::describeVersion8(std::uint32_t region, std::uint32_t address) const
{
    const std::uint32_t base = regions[region].base, limit = regions[region].attributes;
    const std::uint32_t index = limit >> 1 & 7;
    // Each register has four attribute bytes: index 5 is in the second one, shifted by 5 % 4 * 8 =
    // 8 bits.
    const auto attributes = static_cast<std::uint8_t>(attributeBytes[index / 4] >> index % 4 * 8);
    constexpr std::uint32_t privilegedExecuteNever = 1 << 4;
    const std::uint8_t permissions = withExecution(accessPermissions8[base >> 1 & 3], address, base & 1);
    return {decodeAttributeByte(attributes, base >> 3 & 3, false, nullptr),
            limit & privilegedExecuteNever ? static_cast<std::uint8_t>(permissions & ~forLevel(Execute, true)) : permissions, true, region};
}

// --- Registers

void ProtectionUnitM::writeMpuCtrl(std::uint32_t value)
{
    // Without regions the register stays 0, so the unit can't be enabled. No range is noted here,
    // since getMode() changes with the value.
    control = regions.empty() ? 0 : value & (Enable | EnableAtNegativePriority | DefaultMapForPrivileged);
}

void ProtectionUnitM::write(std::uint32_t Region::*field, std::uint32_t value, std::uint32_t region)
{
    if (regions[region].*field == value)
        return;
    regions[region].*field = value;
    // Moving a region of 4 KB from 0x20000000 to 0x20001000 notes both ranges; enabling one notes
    // only the new range, as the old extent is empty. The caller has checked that the region
    // exists.
    const Extent before = std::exchange(extents[region], extentOf(regions[region]));
    for (const Extent &extent : {before, extents[region]}) // both the old and the new addresses of the region have changed
        if (extent.end > extent.begin)
            changes.push_back({extent.begin, extent.end});
}

void ProtectionUnitM::writeMpuRnr(std::uint32_t value)
{
    const std::uint32_t wanted = value & 0xFF;
    // Compares all eight bits, before any are dropped below; an ignored write keeps the former
    // selection.
    if (wanted >= regions.size() && features.mProfile.ignoresUnknownRegions)
        return;
    regionNumber = regions.size() <= 16 && features.mProfile.keepsFourRegionBits ? wanted & 15 : wanted;
}

std::uint32_t ProtectionUnitM::select(std::uint32_t alias) const
{
    // The number selects among a power of two of places, at least four, some of which have no region.
    const std::uint32_t places = regions.size() <= 16 ? std::bit_ceil(std::max<std::uint32_t>(static_cast<std::uint32_t>(regions.size()), 4)) : 256;
    // With 12 regions there are 16 places: number 18 selects region 2, but 13 a place without a
    // region, so callers must compare the result with the number of regions.
    const std::uint32_t region = regionNumber & (places - 1);
    // With region 6 selected, alias 1 means region 5. Before version 8, an alias accesses the
    // selected region itself.
    return hasLimits && alias ? (region & ~3u) + alias : region;
}

std::uint32_t ProtectionUnitM::readMpuRbar(std::uint32_t alias) const
{
    const std::uint32_t region = select(alias);
    return region >= regions.size() ? 0 : regions[region].base | (hasLimits ? 0 : regionNumber);
}

void ProtectionUnitM::writeMpuRbar(std::uint32_t value, std::uint32_t alias)
{
    // Must come before select(), which uses the new number: 0x20000013 selects region 3, then sets
    // its base to 0x20000000. The selection stays afterwards.
    if (!hasLimits && value & regionFromAddress)
        writeMpuRnr(value & 15);
    const std::uint32_t region = select(alias);
    if (region >= regions.size())
        return;
    // From version 8 on, the bits below the granule hold permissions and shareability, so they are
    // stored too. Before, they are dropped, and reading puts the region's number there.
    const std::uint32_t implemented = features.mProfile.regionAddressMask | (hasLimits ? granule - 1 : 0);
    write(&Region::base, value & (hasLimits ? implemented : implemented & ~(granule - 1)), region);
}

std::uint32_t ProtectionUnitM::readMpuRasrOrRlar(std::uint32_t alias) const
{
    const std::uint32_t region = select(alias);
    return region >= regions.size() ? 0 : regions[region].attributes;
}

void ProtectionUnitM::writeMpuRasrOrRlar(std::uint32_t value, std::uint32_t alias)
{
    constexpr std::uint32_t type = 7 << 19, implemented = 0x173FFF3F, withoutPrivilegedExecuteNever = ~(1u << 4);
    const bool hasType = features.architectureVersion > ArchitectureVersion::V6;
    const std::uint32_t region = select(alias);
    if (region >= regions.size())
        return;
    // With limits, bit 4 forbids privileged execution and is kept only for version 8.1, so
    // describeVersion8() finds it clear otherwise. Without limits, version 6 loses the type bits
    // 19 to 21.
    write(&Region::attributes, value & (hasLimits ? (features.mProfile.hasVersion8_1 ? ~0u : withoutPrivilegedExecuteNever) & (features.mProfile.regionAddressMask | (granule - 1)) : hasType ? implemented : implemented & ~type), region);
}

void ProtectionUnitM::writeMpuMair(std::uint32_t value, std::uint32_t index)
{
    // Any region may refer to these bytes by its index, so a range of addresses couldn't describe
    // the change.
    attributeBytes[index] = value;
    ++generation;
}
