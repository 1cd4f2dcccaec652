/*
 * Answers accesses from the selected region's registers and from SCTLR, which is read anew for
 * each question, so switching the unit on or off changes nothing stored here. Register writes go
 * through change(), which reports the addresses of the region's old and new version to onChange.
 * areaAt() starts with the default map, lets each matching region replace the answer, and works
 * out how large a block around the address shares it.
 */
#include "Memory/PMSA/ProtectionUnitR.h"

#include "Framework/Bits.h"
#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <algorithm>
#include <bit>

// The protection unit of R-profile cores before version 8. The size of each region is a power of two.

namespace {

using namespace Permission;

// allReads also serves as a mask in areaAt(), to derive execution from the read permissions of
// both levels.
constexpr std::uint8_t privilegedAccess = forLevel(Read | Write, true), allReads = forLevel(Read, true) | Read;
// Permissions by the AP field of a region: those of privileged software come from forLevel(), the others are EL0's. 4 and 7 are reserved.
constexpr std::uint8_t accessPermissions[] = {0, privilegedAccess, privilegedAccess | Read, privilegedAccess | Read | Write, 0, forLevel(Read, true), allReads, 0};

}

// A power of two lets writeNumber() select with a mask: 12 regions get 16 places. At least four
// exist even without regions, so "number" is always a valid index.
ProtectionUnitR::ProtectionUnitR(std::uint32_t regionCount, std::uint32_t smallestRegion, const vmsa::TranslationRegisters &registers)
    : registers(registers)
    , regionCount(regionCount)
    , smallestRegion(smallestRegion)
    , regions(std::bit_ceil(std::max(regionCount, 4u)))
{
}

void ProtectionUnitR::reset()
{
    // This doesn't call onChange, and neither does loading a state, so whoever keeps answers of
    // areaAt() must forget them separately.
    std::ranges::fill(regions, PowerOfTwoRegion{});
    number = 0;
}

void ProtectionUnitR::serialize(cp::SerializationInterface &serializer)
{
    // Compared with the number of places, not of regions, because software may select a place that
    // has no region.
    cp::checkedField(serializer, "rgnr", number, [this](std::uint32_t region) { return region < regions.size(); });
    objectsField(serializer, "mpu_regions", regions, [&](PowerOfTwoRegion &region) {
        serializer.field("base", &region.base);
        serializer.field("attributes", &region.attributes);
    });
}

void ProtectionUnitR::change(std::uint32_t PowerOfTwoRegion::*field, std::uint32_t mask, std::uint32_t value)
{
    if (regionCount == 0)
        return;
    PowerOfTwoRegion &region = regions[number];
    const PowerOfTwoRegion before = region;
    // Size and access registers share the attributes word, as its lower and upper half; the mask
    // keeps the other half.
    region.*field = (region.*field & ~mask) | value;
    if (region == before || number >= regionCount)
        return;
    // The callback wants the last address, not the one behind it: 4 KB at 0 are reported as 0 to
    // 0xFFF. An end of 0 marks a version that covers nothing.
    for (const PowerOfTwoRegion &version : {before, region})
        if (const PowerOfTwoRegion::Extent extent = extentOf(version); extent.end)
            onChange(extent.begin, extent.end - 1);
}

// Empty if the region is switched off, smaller than possible, or not aligned to its size.
PowerOfTwoRegion::Extent ProtectionUnitR::extentOf(PowerOfTwoRegion region) const
{
    constexpr std::uint32_t sizeField = 31 << 1, of256Bytes = 7 << 1;
    // A field value of n means 2^(n+1) bytes, so 4, for 32 bytes, becomes 7, for 256. Only this
    // copy changes: software still reads the size that it wrote.
    if (smallestRegion == 256 && (region.attributes & sizeField) < of256Bytes)
        region.attributes = (region.attributes & ~sizeField) | of256Bytes;
    const PowerOfTwoRegion::Extent extent = region.getExtent(smallestRegion);
    // Base and size are written one after the other, so a base can be misaligned for a while. The
    // region then covers nothing, rather than addresses below its base.
    return extent.begin == region.base ? extent : PowerOfTwoRegion::Extent{};
}

ProtectionUnitR::Area ProtectionUnitR::areaAt(std::uint64_t address, bool isData) const
{
    constexpr unsigned partOfDefaultMap = 28;
    const std::uint64_t sctlr = registers.getSctlr();
    Area area = defaultAreaAt(static_cast<std::uint32_t>(address), isData);
    area.sizeLog2 = partOfDefaultMap;
    if (!hasBit(sctlr, Sctlr::M))
        return area;
    // Holds only if no region matches: the assignment in the loop replaces the whole area, this
    // fault included.
    area.fault = ABT_BACKGROUND;
    if (!hasBit(sctlr, Sctlr::BR))
        area.permissions = 0;
    area.permissions &= forLevel(Read | Write | Execute, true);
    area.region = Area::Background;

    // The default map changes only at multiples of 256 MB, so the search for a uniform block can
    // start with that size.
    vmsa::UniformBlock block(address, partOfDefaultMap);
    for (std::uint32_t index = 0; index < regionCount; ++index) { // of regions that overlap, the last one counts
        const PowerOfTwoRegion &region = regions[index];
        const PowerOfTwoRegion::Extent extent = extentOf(region);
        if (extent.end == 0)
            continue;
        // Comes before the check for the address, because edges of other regions can also cut the
        // block. A region with parts switched off has nine edges, one for each part from 0 to 8;
        // otherwise only 0 and 8 count.
        for (unsigned part = 0; part <= 8; part += extent.missingParts ? 1 : 8)
            block.endAt(extent.begin + part * extent.partSize());
        if (!extent.contains(address))
            continue;
        const std::uint8_t data = accessPermissions[region.getAccess()];
        const auto execution = static_cast<std::uint8_t>(region.isNeverExecuted() ? 0 : (data & allReads) << 2);
        area = {region.getMemoryAttributes(), static_cast<std::uint8_t>(data | execution)};
        area.region = static_cast<std::uint8_t>(index);
        area.keepsShareability = true;
    }
    area.sizeLog2 = block.getSizeLog2();
    return area;
}

// What holds where there is no region, if caches are on. While SCTLR switches them off, TLBEntry makes the memory non-cacheable.
ProtectionUnitR::Area ProtectionUnitR::defaultAreaAt(std::uint32_t address, bool isData) const
{
    using enum MemoryAttributes::Type;
    using Attributes = MemoryAttributes;
    constexpr std::uint8_t dataOnly = privilegedAccess | Read | Write;
    const auto normal = [&](std::uint32_t caching) {
        // Instruction fetches see write-through memory whatever caching the part has for data.
        return Area{Attributes::normal(isData ? caching : std::uint32_t{Attributes::WriteThroughReadAllocate}, Attributes::NonShareable), All};
    };
    if (address < 0x40000000)
        return normal(Attributes::WriteBackBothAllocate);
    if (address < 0x60000000)
        return normal(Attributes::WriteThroughReadAllocate);
    if (address < 0x80000000)
        return normal(Attributes::NonCacheable);
    if (address < 0xC0000000)
        return {Attributes::device(DeviceNGnRE), dataOnly};
    // The uppermost 256 MB allow execution only while SCTLR.V places the exception vectors there;
    // data accesses see device memory either way.
    if (address < 0xF0000000 || !hasBit(registers.getSctlr(), Sctlr32::V))
        return {Attributes::device(DeviceNGnRnE), dataOnly};
    return {isData ? Attributes::device(DeviceNGnRnE) : Attributes::normal(Attributes::NonCacheable, Attributes::NonShareable), All};
}
