#include "Memory/PMSA/ProtectionUnit8.h"

#include "Framework/Bits.h"
#include "Framework/SerializedObjects.h"
#include "Memory/PMSA/DefaultMemoryMap.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <algorithm>
#include <utility>

// The protection unit of R-profile cores of version 8. Each region has a first and a last address.

namespace {

using namespace Permission;
constexpr std::uint8_t forAll(std::uint8_t permission) { return permission | permission << 4; }

// Permissions by the AP field of a region
constexpr std::uint8_t accessPermissions[] = {forLevel(Read | Write, true), forAll(Read | Write), forLevel(Read, true), forAll(Read)};

}

ProtectionUnit8::ProtectionUnit8(bool decidesForGuests, std::uint32_t regionCount, unsigned addressBits, const vmsa::TranslationRegisters &registers, std::shared_ptr<const DefaultMemoryMap> map)
    : regionCount(std::min(regionCount, maxRegions))
    , baseBits(bits(addressBits - 1, decidesForGuests ? 0 : 1))
    , limitBits(bits(addressBits - 1, 0) & ~std::uint64_t{0x20})
    , registers(registers)
    , map(std::move(map))
{
}

void ProtectionUnit8::reset()
{
    regions = {};
    selection = 0;
}

void ProtectionUnit8::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("prselr", &selection);
    objectsField(serializer, "regions", regions, [&](Region &region) {
        serializer.field("prbar", &region.base);
        serializer.field("prlar", &region.limit);
    });
}

// --- Registers

void ProtectionUnit8::writeSelection(std::uint64_t value)
{
    const std::uint32_t region = value & 0xFF;
    if (region < regionCount)
        selection = region;
    else if (wrapsSelection && regionCount)
        selection = region % regionCount;
}

std::uint64_t ProtectionUnit8::readEnables() const
{
    std::uint64_t result = 0;
    for (std::uint32_t region = 0; region < regionCount; ++region)
        result |= std::uint64_t{regions[region].isEnabled()} << region;
    return result;
}

void ProtectionUnit8::writeEnables(std::uint64_t value)
{
    for (std::uint32_t region = 0; region < regionCount; ++region)
        write(&Region::limit, (regions[region].limit & ~std::uint64_t{1}) | (value >> region & 1), region);
}

void ProtectionUnit8::write(std::uint64_t Region::*field, std::uint64_t value, std::uint32_t region)
{
    if (region >= regionCount || regions[region].*field == value)
        return;
    const Region before = regions[region];
    regions[region].*field = value;
    isChecked = false;
    for (const Region &version : {before, regions[region]})
        if (version.isEnabled() && hasRegions())
            onChange(version.first(), version.last());
}

std::uint32_t ProtectionUnit8::readBase32(std::uint32_t region) const
{
    const auto base = static_cast<std::uint32_t>(readBase(region));
    return (base & ~63u) | (base >> 1 & 31);
}

void ProtectionUnit8::writeBase32(std::uint32_t value, std::uint32_t region)
{
    writeBase((value & ~63u) | (value & 31) << 1, region);
}

// --- What lies where

std::uint64_t ProtectionUnit8::getControl() const
{
    constexpr std::uint64_t ofUnit = 1 << Sctlr::M | 1 << Sctlr::BR;
    return registers.getSctlr() & ~(registers.protectionDisable ? ofUnit : 0);
}

bool ProtectionUnit8::hasRegions() const
{
    return hasBit(getControl(), Sctlr::M) && !ignoresRegions;
}

void ProtectionUnit8::reportEmptyRegions() const
{
    if (isChecked || !hasRegions())
        return;
    isChecked = true;
    for (const Region &region : regions)
        if (region.isEnabled() && region.isEmpty())
            onEmptyRegion(static_cast<std::uint32_t>(&region - regions.data()), region.first(), region.last());
}

ProtectionUnit8::Area ProtectionUnit8::areaAt(std::uint64_t address, bool isData) const
{
    constexpr unsigned partOfDefaultMap = 29;
    vmsa::UniformBlock block(address, partOfDefaultMap);
    Area area = defaultAreaAt(address, isData, block);
    area.level = 0;
    const std::uint64_t control = getControl();
    area.isBackground = hasBit(control, Sctlr::BR);
    if (hasRegions()) {
        reportEmptyRegions();
        const Region *found = nullptr;
        bool overlaps = false;
        for (const Region &region : regions) {
            if (!region.isEnabled() || region.isEmpty())
                continue;
            block.endAt(region.first());
            block.endAt(region.last() + 1);
            if (region.contains(address))
                overlaps = std::exchange(found, &region) != nullptr;
        }
        area.isBackground = !found && hasBit(control, Sctlr::BR);
        if (found && !overlaps) {
            area = describe(*found);
            area.region = static_cast<std::uint8_t>(found - regions.data());
        } else {
            area.permissions &= area.isBackground ? forLevel(Read | Write | Execute, true) : 0;
            area.region = overlaps ? Area::Overlap : area.isBackground ? Area::Background : Area::Nothing;
        }
        if (!found || overlaps)
            area.fault = ABT_TRANS;
    }
    area.sizeLog2 = block.getSizeLog2();
    return area;
}

ProtectionUnit8::Area ProtectionUnit8::describe(const Region &region) const
{
    constexpr std::uint64_t executeNever = 2, isNonSecure = 1 << 4;
    const auto attributes = static_cast<std::uint8_t>(registers.mair >> 8 * (region.limit >> 1 & 7));
    const std::uint8_t data = accessPermissions[region.base >> 2 & 3];
    // AArch32 can only execute memory that it may read.
    const auto execution = static_cast<std::uint8_t>(region.base & executeNever ? 0 : registers.is64Bit ? forAll(Execute) : (data & forAll(Read)) << 2);
    return {.attributes = decodeAttributeByte(attributes, region.base >> 4 & 3, false, nullptr), .permissions = static_cast<std::uint8_t>(data | execution), .level = 0,
            .isNonSecure = (region.limit & isNonSecure) != 0, .executeNever = static_cast<std::uint8_t>(region.base & 3)};
}

// Attributes without a region. They are fixed, but AArch64 takes them from the default memory map if SCTLR_ELx.BR is set and HCR_EL2.DC
// isn't. TLBEntry makes them non-cacheable while SCTLR_ELx switches caches off.
ProtectionUnit8::Area ProtectionUnit8::defaultAreaAt(std::uint64_t address, bool isData, vmsa::UniformBlock &block) const
{
    using enum MemoryAttributes::Type;
    using Attributes = MemoryAttributes;
    const auto normal = [](std::uint32_t caching, std::uint32_t shareability) { return Area{.attributes = Attributes::normal(caching, shareability), .permissions = All}; };
    if (registers.isDefaultCacheable)
        return normal(Attributes::WriteBackBothAllocate, Attributes::NonShareable);
    if (registers.is64Bit) {
        if (map && hasBit(getControl(), Sctlr::BR)) {
            const DefaultMemoryMap::Entry &entry = map->at(address, block);
            return {.attributes = entry.attributes, .permissions = entry.isExecutable ? All : forAll(Read | Write), .isNonSecure = entry.isNonSecure};
        }
        return isData ? Area{.attributes = Attributes::device(DeviceNGnRnE), .permissions = forAll(Read | Write)}
                      : normal(Attributes::WriteThroughReadAllocate, Attributes::OuterShareable);
    }
    if (address < 0x80000000) {
        const std::uint32_t ofData = address < 0x40000000 ? std::uint32_t{Attributes::WriteBackBothAllocate} : address < 0x60000000 ? Attributes::WriteThroughReadAllocate | Attributes::WriteAllocate : 0;
        return normal(isData ? ofData : std::uint32_t{Attributes::WriteThroughReadAllocate}, Attributes::NonShareable);
    }
    return {.attributes = Attributes::device(address < 0xC0000000 ? DeviceNGnRE : DeviceNGnRnE), .permissions = forAll(Read | Write)};
}
