/*
 * Answers accesses with mappings of 4 KiB pages, which getMapping() makes on demand and keeps by
 * page, view and kind of access. What an address is comes from areaAt(), where enabled regions
 * override a fixed default map. Register writes change the state at once but only set a flag, and
 * applyChanges() has to follow for contextChanged() to run. Writes to control or a region also
 * raise the generation, a part of viewConditions(), so that older mappings don't pass for current
 * ones.
 */
#include "Memory/PMSA/ZQ3_PMSA_PravoM.h"

#include "Bus/TransactionResult.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Translator/CoreFeatures.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint32_t pageSize = 4096;
enum Control : std::uint32_t { Enable = 1, EnableAtNegativePriority = 2, DefaultMapForPrivileged = 4 };
constexpr std::uint32_t regionFromAddress = 1 << 4; // in MPU_RBAR: the lowest bits select the region

using namespace Permission;
// The low four bits are for unprivileged accesses, the high four for privileged ones. Both get the
// same here: 3 becomes 0x33.
constexpr std::uint8_t forAll(std::uint8_t permission) { return permission | permission << 4; }

// By the AP field of a region
constexpr std::uint8_t accessPermissions[] = {
    0, forLevel(Read | Write, true), forLevel(Read | Write, true) | Read, forAll(Read | Write), 0, forLevel(Read, true), forAll(Read), forAll(Read),
};

}

ZQ3_PMSA_PravoM::ZQ3_PMSA_PravoM(const std::string &instanceName, const CoreFeatures &features, const CoreCacheConfiguration &caches)
    : CoreMemory(instanceName, features, caches)
    , regions(features.mProfile.protectedRegions)
{
}

ZQ3_PMSA_PravoM::~ZQ3_PMSA_PravoM()
{
    // Mappings refer to the memory system, which is still whole here.
    mappings.clear();
}

void ZQ3_PMSA_PravoM::reset(bool cold)
{
    CoreMemory::reset(cold);
    std::ranges::fill(regions, Region{});
    control = regionNumber = 0;
    negativePriority = false;
    // Grows instead of going back to 0, or conditions from before the reset could look current
    // again.
    ++generation;
    changed = false;
    contextChanged();
}

void ZQ3_PMSA_PravoM::serialize(cp::SerializationInterface &serializer)
{
    CoreMemory::serialize(serializer);
    serializer.field("mpu_ctrl", &control);
    serializer.field("mpu_rnr", &regionNumber);
    serializer.start_array("mpu_regions", nullptr);
    for (Region &region : regions) {
        serializer.start_object(nullptr);
        serializer.field("rbar", &region.base);
        serializer.field("rasr", &region.attributes);
        serializer.end_object(nullptr);
    }
    serializer.end_array("mpu_regions");
    if (serializer.is_saving())
        return;
    // The generation isn't saved. One step is enough to tell the restored regions from those that
    // existing mappings were made for.
    ++generation;
    contextChanged();
}

// --- What lies where

bool ZQ3_PMSA_PravoM::Region::overlaps(std::uint32_t address, std::uint32_t length) const
{
    // The sums need 64 bits: the page at 0xFFFFF000 ends at 0x100000000, which would wrap to 0 and
    // miss regions there.
    return isEnabled() && std::uint64_t{address} + length > base && address < base + size();
}

bool ZQ3_PMSA_PravoM::Region::contains(std::uint32_t address) const
{
    // In a region of 0x1000 bytes, offset 0xA00 lies in part 0xA00 / 0x200 = 5, so bit 5 decides.
    // overlaps() has to come first, because address - base could wrap otherwise.
    return overlaps(address, 1) && !(disabledParts() >> (address - base) / (size() / 8) & 1);
}

bool ZQ3_PMSA_PravoM::isEnabled() const
{
    // With control 1 the unit is off while the priority is negative; with 3 it stays on.
    return control & Enable && (!negativePriority || control & EnableAtNegativePriority);
}

ZQ3_PMSA_PravoM::Area ZQ3_PMSA_PravoM::defaultAreaAt(std::uint32_t address) const
{
    constexpr std::uint32_t privateBusSize = 0x100000;
    const auto normal = [](std::uint32_t caching) { return Area{MemoryAttributes::normal(caching, MemoryAttributes::NonShareable), All}; };
    const auto device = [](MemoryAttributes::Type type) { return Area{MemoryAttributes::device(type), forAll(Read | Write)}; };
    // Blocks of 512 MiB decide: 0x60000000 is in block 3 and so write-back, 0x80000000 in block 4
    // and write-through. Device areas get no Execute permission.
    switch (address >> 29) {
    case 0:
    case 4:
        return normal(MemoryAttributes::WriteThroughReadAllocate);
    case 1:
    case 3:
        return normal(MemoryAttributes::WriteBackBothAllocate);
    case 7:
        // Only the first MiB of the block has the stricter type: 0xE00FFFFF does, 0xE0100000
        // doesn't.
        return device((address & 0x1FFFFFFF) < privateBusSize ? MemoryAttributes::DeviceNGnRnE : MemoryAttributes::DeviceNGnRE);
    default:
        return device(MemoryAttributes::DeviceNGnRE);
    }
}

ZQ3_PMSA_PravoM::Area ZQ3_PMSA_PravoM::areaAt(std::uint32_t address) const
{
    constexpr std::uint32_t systemRegion = 0xE0000000, privateBusEnd = 0xE0100000;
    const Area byDefault = defaultAreaAt(address);
    // Regions have no say over the private bus, even while the unit is on.
    if (!isEnabled() || (address >= systemRegion && address < privateBusEnd))
        return byDefault;
    // Of regions that overlap, the last one counts.
    const auto region = std::find_if(regions.rbegin(), regions.rend(), [=](const Region &candidate) { return candidate.contains(address); });
    if (region == regions.rend()) {
        // The mask takes away what unprivileged accesses may do. isMapped stays true, so that
        // reportFault() makes a permission fault of them and not a background fault.
        if (control & DefaultMapForPrivileged)
            return {byDefault.attributes, static_cast<std::uint8_t>(byDefault.permissions & forLevel(Read | Write | Execute, true))};
        return {byDefault.attributes, 0, false};
    }
    const std::uint32_t fields = region->attributes;
    // From 0xE0000000 on nothing can be executed, whatever bit 28 of the region says.
    const bool executeNever = fields >> 28 & 1 || address >= systemRegion;
    // Packs three fields into five bits for the decoder: if each of them is 1, the result is 4 + 2
    // + 1 = 7.
    const std::uint32_t typeBits = (fields >> 19 & 7) << 2 | (fields >> 17 & 1) << 1 | (fields >> 16 & 1);
    std::uint8_t permissions = accessPermissions[fields >> 24 & 7];
    // Who may read may execute as well: the shift moves the Read bit of each half to its Execute
    // bit.
    if (!executeNever)
        permissions |= (permissions & forAll(Read)) << 2;
    return {decodeShortDescriptorType(typeBits, fields >> 18 & 1, false, 0, nullptr), permissions};
}

bool ZQ3_PMSA_PravoM::isUniform(std::uint32_t page) const
{
    // Only a region smaller than a page, or one with disabled parts whose eighths are, can split a
    // page. This counts on bases that are multiples of the region's size. With disabled parts, a
    // region of 8 KiB has eighths of 1 KiB, so the pages it overlaps aren't uniform.
    return !isEnabled() || std::ranges::none_of(regions, [=](const Region &region) {
        const std::uint64_t part = region.disabledParts() ? region.size() / 8 : region.size();
        return part < pageSize && region.overlaps(page, pageSize);
    });
}

void ZQ3_PMSA_PravoM::reportFault(bool isData, std::uint64_t address, const Area &area, bool isWrite)
{
    faultInfo().set(address, area.isMapped ? ABT_PERM : ABT_BACKGROUND, isWrite, 0, isData);
}

// --- Mappings

CoreMemory::ViewConditions ZQ3_PMSA_PravoM::viewConditions()
{
    // The lowest bit is needed because setNegativePriority() can switch the unit without a new
    // generation. Generation 3 gives 7 with the unit on and 6 with it off.
    return {.regime = 0, .controls = std::uint64_t{generation} << 1 | isEnabled()};
}

void ZQ3_PMSA_PravoM::dropMappings(std::uint32_t view)
{
    std::erase_if(mappings, [=](const auto &entry) { return entry.first.view == view; });
}

void ZQ3_PMSA_PravoM::forget(PMSAMemoryMapping &mapping)
{
    // Copies the request for use as the key, since erasing the entry destroys the mapping that
    // holds the original.
    mappings.erase(PMSAMapping(mapping.getRequest()));
}

qx::MemoryMapping *ZQ3_PMSA_PravoM::getMapping(std::uint64_t address64, const PMSAMapping &wanted)
{
    const auto address = static_cast<std::uint32_t>(address64);
    PMSAMapping request = wanted;
    // Callers fill in only the kind of access. Page and view are added here, or mappings of
    // different pages would share a key.
    request.page = address & ~(pageSize - 1);
    request.view = getView();
    std::unique_ptr<PMSAMemoryMapping> &mapping = mappings[request];
    if (!mapping)
        mapping = std::make_unique<PMSAMemoryMapping>(*this, request, address, isUniform(request.page));
    return mapping.get();
}

qx::MemoryMapping *ZQ3_PMSA_PravoM::translateFetch(std::uint64_t address, bool debug)
{
    return getMapping(address, {.isData = false, .isPrivileged = currentExceptionLevel() != 0, .debug = debug});
}

qx::MemoryMapping *ZQ3_PMSA_PravoM::translateData(std::uint64_t address, bool unprivileged, bool exclusive, bool debug, std::uint32_t,
                                                  std::uint32_t, bool)
{
    // Privileged code can ask for an unprivileged access, but not the other way round.
    return getMapping(address, {.isPrivileged = !unprivileged && currentExceptionLevel() != 0, .exclusive = exclusive, .debug = debug});
}

qx::MemoryMapping *ZQ3_PMSA_PravoM::translateForDebug(std::uint64_t address, std::uint32_t, bool)
{
    return getMapping(address, {.debug = true});
}

// --- Registers

void ZQ3_PMSA_PravoM::writeMpuCtrl(std::uint32_t value)
{
    // Without regions the register stays 0, so that the unit can't be turned on.
    control = regions.empty() ? 0 : value & (Enable | EnableAtNegativePriority | DefaultMapForPrivileged);
    ++generation;
    changed = true;
}

void ZQ3_PMSA_PravoM::writeMpuRnr(std::uint32_t value)
{
    // A number past the last region is ignored, which keeps regions[regionNumber] in range.
    // Selecting a region changes no answer of areaAt(), so the generation stays.
    if ((value & 0xFF) < regions.size())
        regionNumber = value & 0xFF;
}

std::uint32_t ZQ3_PMSA_PravoM::readMpuRbar() const
{
    return regions.empty() ? 0 : regions[regionNumber].base | regionNumber;
}

void ZQ3_PMSA_PravoM::writeMpuRbar(std::uint32_t value)
{
    // The selection comes first: 0x20000013 has bit 4 set, so region 3 gets the base 0x20000000.
    if (value & regionFromAddress)
        writeMpuRnr(value & 15);
    if (regions.empty())
        return;
    regions[regionNumber].base = value & ~31u;
    ++generation;
    changed = true;
}

std::uint32_t ZQ3_PMSA_PravoM::readMpuRasr() const
{
    return regions.empty() ? 0 : regions[regionNumber].attributes;
}

void ZQ3_PMSA_PravoM::writeMpuRasr(std::uint32_t value)
{
    if (regions.empty())
        return;
    constexpr std::uint32_t type = 7 << 19, implemented = 0x173FFF3F;
    const bool hasType = features.architectureVersion > 60;
    // Bits outside the mask read back as 0. Up to version 60 that goes for bits 19 to 21 too, and
    // areaAt() then decodes them as 0.
    regions[regionNumber].attributes = value & implemented & (hasType ? ~0u : ~type);
    ++generation;
    changed = true;
}

void ZQ3_PMSA_PravoM::setNegativePriority(bool negative)
{
    const bool wasEnabled = isEnabled();
    negativePriority = negative;
    // A change still pending from an earlier call must survive, hence no plain assignment.
    changed |= isEnabled() != wasEnabled;
}

void ZQ3_PMSA_PravoM::setAlignmentCheck(bool on)
{
    changed |= std::exchange(alignmentCheck, on) != on;
}

void ZQ3_PMSA_PravoM::applyChanges()
{
    // However many registers were written, contextChanged() runs once, and not at all if nothing
    // is pending.
    if (std::exchange(changed, false))
        contextChanged();
}

bool ZQ3_PMSA_PravoM::readVector(std::uint32_t address, std::uint32_t &value)
{
    qx::MemoryAttributes attributes;
    attributes.masterId = getBusMasterId();
    attributes.attributes = qx::MemoryAttributes::Privileged;
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(&value);
    record.setLog2Size(sizeof value);
    // Neither areaAt() nor a mapping is asked here, and any result but Ok becomes false.
    return accessPhysical<qx::AccessRead>(address, record, attributes) == qx::Tx_Result::Ok;
}
