/*
 * Computes, loads and stores allocation tags. Loads and stores go through readTags() and
 * writeTags(), which also trace them; a result of 0 means that the access failed, and loaded tags
 * are left in loadedTags. Whether the core may use tags is asked of hasTags() at each use: if not,
 * tags read as 0, but the memory access is still made.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Bus/MemoryMapping.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>
#include <array>

// Allocation tags (FEAT_MTE): each 16 bytes of tagged memory have one.

namespace {

constexpr std::uint64_t granule = 16;
// The arrays below have this size, so a block size must not exceed 9: 4 << 9 is 2048 bytes, or 128
// granules.
constexpr std::uint32_t mostGranules = 128; // of a block that is zeroed

// Of a block, whose size is the logarithm of a number of words.
constexpr std::uint32_t granulesOf(std::uint32_t log2Words)
{
    // A size of 4 means 64 bytes and 4 granules. Sizes 0 and 1 are less than a granule and count
    // as one.
    return std::max<std::uint32_t>((4u << log2Words) / granule, 1);
}

}

// Whether EL2 and EL3 let the level have tags.
bool CoreStateRuvel::areTagsPermitted() const
{
    constexpr unsigned byEL3 = 26, byEL2 = 56; // SCR_EL3.ATA and HCR_EL2.ATA
    // SCR_EL3 doesn't restrict EL3 itself, and HCR_EL2 only levels below an enabled EL2, outside
    // of the host regime.
    return (currentLevelByte == 3 || !features.hasEL3 || hasBit(scr, byEL3))
           && (!isBelowEnabledEL2() || hostRegime || hasBit(hcr.written, byEL2));
}

bool CoreStateRuvel::hasTags() const
{
    constexpr unsigned forUser = 42, forKernel = 43; // SCTLR_ELx.ATA0 and ATA
    return features.memoryTaggingSupportLevel >= 2 && areTagsPermitted() && hasBit(currentSctlr, currentLevelByte ? forKernel : forUser);
}

// Has to run again after a change of the override, the level, or the registers that
// areTagsPermitted() reads. SCTLR_ELx.ATA plays no part here.
void CoreStateRuvel::updateTagChecks()
{
    if (memory && features.memoryTaggingSupportLevel >= 2)
        memory->setTagChecks(!tagCheckOverride && areTagsPermitted());
}

std::uint64_t CoreStateRuvel::insertRandomTag(std::uint64_t address, std::uint64_t excluded)
{
    // Each of the 16 bits excludes one tag: 0x0003 rules out tags 0 and 1.
    return AllocationTags::insert(address, hasTags() ? tags.chooseRandom(excluded & 0xFFFF) : 0);
}

std::uint64_t CoreStateRuvel::moveTagged(std::uint64_t address, std::uint64_t distance, std::uint32_t tagSteps)
{
    // The tag is taken from the address before the addition, so a carry into the tag bits has no
    // effect on it.
    return AllocationTags::insert(address + distance, hasTags() ? tags.choose(AllocationTags::of(address), tagSteps) : 0);
}

std::uint32_t CoreStateRuvel::loadTag(std::uint64_t address, std::uint64_t into)
{
    std::uint8_t tag = 0;
    // Rounds down to the granule: 0x1238 becomes 0x1230. After a failure loadedTags keeps its old
    // value.
    if (!readTags(address & ~(granule - 1), &tag, 1))
        return false;
    loadedTags = AllocationTags::insert(into, hasTags() ? tag : 0);
    return true;
}

// In registers, the tags of a block lie where the address has them: each has four bits, and 256 bytes fill the register.
std::uint32_t CoreStateRuvel::loadTagBlock(std::uint64_t address)
{
    const std::uint32_t count = granulesOf(features.tagBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> read;
    if (!readTags(address, read.data(), count))
        return false;
    loadedTags = 0;
    for (std::uint32_t i = 0; i < count && hasTags(); ++i)
        loadedTags |= std::uint64_t{read[i]} << (address / granule + i) % 16 * 4;
    return true;
}

bool CoreStateRuvel::readTags(std::uint64_t address, std::uint8_t *values, std::uint32_t count)
{
    const bool isDone = memory->getSlowMemoryAccess()->readTags(address, values, count) == 1;
    traceTags(CoreTrace::MemtagLoads, CoreTrace::MemtagLoadInst, address, values, count, isDone);
    return isDone;
}

// Without a right to tags, a store still has its faults.
bool CoreStateRuvel::writeTags(std::uint64_t address, const std::uint8_t *values, std::uint32_t count)
{
    const bool isDone = memory->getSlowMemoryAccess()->writeTags(address, hasTags() ? values : nullptr, count) == 1;
    traceTags(CoreTrace::MemtagStores, CoreTrace::MemtagStoreInst, address, values, count, isDone);
    return isDone;
}

void CoreStateRuvel::traceTags(CoreTrace access, CoreTrace instruction, std::uint64_t address, const std::uint8_t *values,
                               std::uint32_t count, bool isDone)
{
    for (const CoreTrace source : {access, instruction}) {
        // Asked first, so that the address is translated only for a source that is in use.
        if (!traces->isActive(source))
            continue;
        std::uint64_t physical = 0;
        memory->currentDebugInterface().toPhysical(address, physical);
        traces->fire(source, count, 1, address, physical, nonSecure, 0, nonSecure, kq::TraceBytes{values, count}, 0, false, isDone, 0);
    }
}

bool CoreStateRuvel::zeroTagged(std::uint64_t address, std::uint32_t count)
{
    static constexpr std::array<std::uint8_t, mostGranules * granule> zeroes{};
    // Two elements of 8 bytes for each granule; 128 granules use up the whole array.
    return memory->getSlowMemoryAccess()->writeElements(address, zeroes.data(), 8, 2 * count, DataAccessKind::Normal,
                                                        qx::AccessFlags::ignoresTags) == 1;
}

std::uint32_t CoreStateRuvel::storeTag(std::uint64_t address, std::uint64_t source, std::uint32_t count, bool zeroes)
{
    std::array<std::uint8_t, 2> values;
    values.fill(static_cast<std::uint8_t>(AllocationTags::of(source)));
    // The tags go first: if that fails, no data is zeroed. count is at most 2, the size of the
    // array.
    return writeTags(address, values.data(), count) && (!zeroes || zeroTagged(address, count));
}

std::uint32_t CoreStateRuvel::storeTagBlock(std::uint64_t address, std::uint64_t source)
{
    const std::uint32_t count = granulesOf(features.tagBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    // The reverse of loadTagBlock(): the granule's number modulo 16 selects the four bits of the
    // source.
    for (std::uint32_t i = 0; i < count; ++i)
        values[i] = source >> (address / granule + i) % 16 * 4 & 15;
    return writeTags(address, values.data(), count);
}

std::uint32_t CoreStateRuvel::fillTagBlock(std::uint64_t address, std::uint64_t tag, bool zeroes)
{
    const std::uint32_t count = granulesOf(features.zeroBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    // Here the tag is in the lowest four bits of the operand, not where an address has it.
    values.fill(tag & 15);
    return writeTags(address, values.data(), count) && (!zeroes || zeroTagged(address, count));
}
