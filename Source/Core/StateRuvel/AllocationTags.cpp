#include "Core/StateRuvel/AllocationTags.h"

#include "Bus/MemoryMapping.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Framework/Random.h"
#include "Framework/SerializationInterface.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Memory/MemorySpace.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::uint64_t granule = 16;
constexpr std::uint32_t mostGranules = 128; // largest block that is zeroed at once

// Number of granules of a block, whose size is given as the logarithm of a number of words.
constexpr std::uint32_t granulesOf(std::uint32_t log2Words)
{
    return std::max<std::uint32_t>((4u << log2Words) / granule, 1);
}

}

AllocationTags::AllocationTags(CoreStateRuvel &core)
    : core(core)
    , isDeterministic(core.features.deterministicRandomTags)
{
}

void AllocationTags::writeGcr(std::uint64_t value)
{
    excluded = value & 0xFFFF;
    usesGenerator = value >> 16 & 1;
    reseed();
}

void AllocationTags::writeRgsr(std::uint64_t value)
{
    last = value & 15;
    seed = value >> 8 & 0xFFFF;
    reseed();
}

void AllocationTags::reset(bool)
{
    writeGcr(0);
    writeRgsr(0);
}

void AllocationTags::serialize(cp::SerializationInterface &serializer)
{
    if (core.features.memoryTaggingSupportLevel < 2)
        return; // the core lacks these registers
    std::uint32_t control = readGcr(), state = readRgsr();
    serializer.field("gcr_el1", &control);
    serializer.field("rgsr_el1", &state);
    if (!serializer.is_saving()) {
        writeGcr(control);
        writeRgsr(state);
    }
    laterField(serializer, "forced_tag", forced);
    if (usesGenerator && !isDeterministic)
        kq::generatorField(serializer, "random_tags", generator);
}

void AllocationTags::reseed()
{
    if (usesGenerator && !isDeterministic)
        generator.seed(seed);
}

// Returns a random number from 0 to 15. If GCR_EL1.RRND is 0, it comes from the architecture's own sequence. Otherwise it comes from a
// generator of the C++ library, which begins anew from the seed when software writes GCR_EL1 or RGSR_EL1; with deterministicRandomTags, it
// is always the lowest four bits of the seed.
std::uint32_t AllocationTags::draw()
{
    if (usesGenerator) {
        if (isDeterministic)
            return seed & 15;
        seed = 0;
        return static_cast<std::uint32_t>(generator()) & 15;
    }
    std::uint32_t tag = 0;
    for (unsigned bit = 0; bit < 4; ++bit) {
        const std::uint32_t top = (seed >> 5 ^ seed >> 3 ^ seed >> 2 ^ seed) & 1;
        seed = top << 15 | seed >> 1;
        tag |= top << bit;
    }
    return tag;
}

std::uint32_t AllocationTags::choose(std::uint32_t start, std::uint32_t steps, std::uint32_t alsoExcluded) const
{
    constexpr std::uint32_t isForced = 16;
    if (forced & isForced)
        return forced & 15;
    const std::uint32_t mask = excluded | alsoExcluded;
    if ((mask & 0xFFFF) == 0xFFFF)
        return 0;
    const auto nextAllowed = [mask](std::uint32_t tag) {
        while (mask >> tag & 1)
            tag = (tag + 1) & 15;
        return tag;
    };
    if (steps == 0)
        return nextAllowed(start);
    while (steps-- > 0)
        start = nextAllowed((start + 1) & 15);
    return start;
}

std::uint32_t AllocationTags::chooseRandom(std::uint32_t alsoExcluded)
{
    return last = choose(last, draw(), alsoExcluded);
}

// --- How the core uses tags

// Whether EL2 and EL3 let the current level use tags.
bool AllocationTags::arePermitted() const
{
    return (core.exceptionLevel == 3 || !core.features.hasEL3 || hasBit(core.scr, Scr::ATA))
           && (!core.isBelowEnabledEL2() || core.isHostRegime() || hasBit(core.hcr.written, Hcr::ATA));
}

bool AllocationTags::areUsable() const
{
    return core.features.memoryTaggingSupportLevel >= 2 && arePermitted() && hasBit(core.currentSctlr, core.exceptionLevel ? Sctlr::ATA : Sctlr::ATA0);
}

std::uint64_t AllocationTags::insertRandom(std::uint64_t address, std::uint64_t excluded)
{
    core.rememberRegisters();
    const std::uint64_t chosen = insert(address, areUsable() ? chooseRandom(excluded & 0xFFFF) : 0);
    core.reportChangedRegisters();
    return chosen;
}

std::uint64_t AllocationTags::move(std::uint64_t address, std::uint64_t distance, std::uint32_t steps)
{
    return insert(address + distance, areUsable() ? choose(of(address), steps) : 0);
}

// LDG: "oldValue" is that of the destination register. "loaded" becomes the same value with the tag from memory.
std::uint32_t AllocationTags::load(std::uint64_t address, std::uint64_t oldValue)
{
    std::uint8_t tag = 0;
    if (!read(address & ~(granule - 1), &tag, 1))
        return false;
    loaded = insert(oldValue, areUsable() ? tag : 0);
    return true;
}

// LDGM: loads the tags of a block into a register, with four bits for each tag. The memory's address determines their places, so that 256
// bytes of memory fill the register.
std::uint32_t AllocationTags::loadBlock(std::uint64_t address)
{
    const std::uint32_t count = granulesOf(core.features.tagBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    if (!read(address, values.data(), count))
        return false;
    loaded = 0;
    for (std::uint32_t i = 0; i < count && areUsable(); ++i)
        loaded |= std::uint64_t{values[i]} << (address / granule + i) % 16 * 4;
    return true;
}

bool AllocationTags::read(std::uint64_t address, std::uint8_t *values, std::uint32_t count)
{
    const bool isDone = core.memory->getMemoryAccess().readTags(address, values, count) == 1;
    if (core.forced && core.forced->givesTags)
        for (std::uint32_t i = 0; i < count; ++i)
            values[i] = core.forced->givenTags >> core.forced->tagsTaken++ % 16 * 4 & 15;
    for (const CoreTrace source : {CoreTrace::MemtagLoads, CoreTrace::MemtagLoadInst})
        trace(source, address, values, count, isDone);
    return isDone;
}

// If the level can't use tags, the store changes nothing, but may still fault.
bool AllocationTags::write(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags)
{
    const bool isDone = writeQuietly(address, values, count, flags);
    if (count > 1)
        core.traces->fire(CoreTrace::TagStoredRange, address, address + count * granule - 1);
    if (core.traces->isActive(CoreTrace::MemtagStores) && (!isDone || areStored(address)))
        trace(CoreTrace::MemtagStores, address, values, count, isDone);
    trace(CoreTrace::MemtagStoreInst, address, values, count, isDone);
    return isDone;
}

bool AllocationTags::writeQuietly(std::uint64_t address, const std::uint8_t *values, std::uint32_t count, std::uint32_t flags)
{
    return core.memory->getMemoryAccess().writeTags(address, areUsable() ? values : nullptr, count, flags) == 1;
}

bool AllocationTags::areStored(std::uint64_t address) const
{
    const qx::MemoryMapping *const mapping = areUsable() ? core.memory->translateData(address) : nullptr;
    return mapping && mapping->isValid() && mapping->hasTags() && core.memory->findTag(mapping->getOutputAddress(address), *mapping->getTransactionAttributes(qx::WriteAccess));
}

void AllocationTags::trace(CoreTrace source, std::uint64_t address, const std::uint8_t *values, std::uint32_t count, bool isDone)
{
    core.reportAccess(source, {.address = address, .data = values, .size = static_cast<std::uint8_t>(count), .elementSize = 1, .response = isDone});
}

bool AllocationTags::zero(std::uint64_t address, std::uint32_t count)
{
    static constexpr std::array<std::uint8_t, mostGranules * granule> zeroes{};
    return core.memory->getMemoryAccess().writeElements(address, zeroes.data(), 8, 2 * count, DataAccessKind::Normal,
                                                             qx::AccessFlags::ignoresTags) == 1;
}

// Stores zeros, and reports them to trace tools in pieces of 128 bytes.
bool AllocationTags::storeZeroes(std::uint64_t address, std::uint32_t count)
{
    constexpr std::uint32_t most = 8;
    constexpr std::uint64_t stored[most * granule / 8] = {};
    const bool isDone = zero(address, count);
    for (std::uint32_t first = 0; first < count; first += most)
        core.traceAccess(address + first * granule, CoreState::IsStore | 8 << 8 | std::min(count - first, most) * granule, isDone ? CoreState::AccessDone : CoreState::AccessAborted, stored);
    return isDone;
}

std::uint32_t AllocationTags::store(std::uint64_t address, std::uint64_t source, std::uint32_t count, bool zeroes)
{
    std::array<std::uint8_t, 2> values;
    values.fill(static_cast<std::uint8_t>(of(source)));
    return write(address, values.data(), count) && (!zeroes || storeZeroes(address, count));
}

// STGM: the reverse of LDGM. Each 16 bytes get a tag of their own from the register.
std::uint32_t AllocationTags::storeBlock(std::uint64_t address, std::uint64_t source)
{
    const std::uint32_t count = granulesOf(core.features.tagBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    for (std::uint32_t i = 0; i < count; ++i)
        values[i] = source >> (address / granule + i) % 16 * 4 & 15;
    return write(address, values.data(), count);
}

std::uint32_t AllocationTags::storeZeroedBlock(std::uint64_t address, std::uint64_t tag)
{
    const std::uint32_t count = granulesOf(core.features.zeroBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    values.fill(tag & 15);
    return write(address, values.data(), count) && storeZeroes(address, count);
}

std::uint32_t AllocationTags::fillBlock(std::uint64_t address, std::uint64_t tag, bool zeroes)
{
    const std::uint32_t count = granulesOf(core.features.zeroBlockSize);
    address &= ~(count * granule - 1);
    std::array<std::uint8_t, mostGranules> values;
    values.fill(tag & 15);
    const bool isDone = writeQuietly(address, values.data(), count, qx::AccessFlags::needsNormalMemory) && (!zeroes || zero(address, count));
    if (core.traces->isActive(CoreTrace::TaggedBlock) && areStored(address))
        core.reportBlock(CoreTrace::TaggedBlock, address, count * granule, isDone, tag & 15);
    if (zeroes)
        core.reportBlock(CoreTrace::ZeroedBlock, address, count * granule, isDone);
    return isDone;
}
