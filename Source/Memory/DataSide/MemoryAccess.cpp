#include "Memory/DataSide/MemoryAccess.h"

#include "Bus/FastAccessInterface.h"
#include "Bus/MemoryMapping.h"
#include "Core/State/CoreState.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/DataSide/CoreMemoryDSideMappedBusMaster.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace {

// Bits of an access's attributes that say which unit memory is accessed in. Without one it is the element, and an
// unaligned access faults only where alignment is checked.
enum UnitAttributes : std::uint32_t {
    ElementUnits = 0x1, // must be aligned
    WordUnits = 0x2,
    WholeUnit = 0x8, // the whole access at once, where it is aligned
    QuadwordUnits = 0x80,
    HalfwordUnits = 0x100,
};

void reverseElements(std::uint8_t *data, std::uint32_t size, std::uint32_t count)
{
    for (std::uint32_t i = 0; i < count; ++i, data += size)
        std::reverse(data, data + size);
}

std::uint32_t log2(std::uint32_t size)
{
    return static_cast<std::uint32_t>(std::countr_zero(size));
}

} // namespace

MemoryAccess::MemoryAccess(CoreMemoryDSideMappedBusMaster &dataSide, bool ppbLittleEndian)
    : dataSide(dataSide)
    , ppbLittleEndian(ppbLittleEndian)
{
}

void MemoryAccess::attachCoreState(CoreState *state)
{
    coreState = state;
    dataSide.showDirectPages();
}

void MemoryAccess::selectContext(std::uint32_t index)
{
    dataSide.selectContext(index);
}

bool MemoryAccess::isReversed(std::uint64_t address) const
{
    return bigEndianData && !(ppbLittleEndian && address - 0xe0000000 < 0x100000);
}

void MemoryAccess::alignmentFault(std::uint64_t address, std::uint32_t faultCode)
{
    constexpr std::uint32_t store = 4, atomic = 8; // which is to blame for the write where a mere read could be unaligned
    const bool isRead = faultCode & atomic ? strictAlignment || dataSide.isDevice(address) : !(faultCode & store);
    dataSide.raiseAlignmentFault(address, static_cast<DataAccessKind>(faultCode & 3), isRead);
}

std::uint32_t MemoryAccess::readOne(std::uint64_t address, std::uint32_t log2Size, DataAccessKind kind,
                                    std::uint32_t attributes)
{
    scratch = 0;
    return readElements(address, &scratch, 1u << log2Size, 1, kind, attributes, false);
}

std::uint32_t MemoryAccess::writeOne(std::uint64_t address, std::uint64_t value, std::uint32_t log2Size,
                                     DataAccessKind kind, std::uint32_t attributes)
{
    return writeElements(address, &value, 1u << log2Size, 1, kind, attributes);
}

std::uint32_t MemoryAccess::read64(std::uint64_t address, void *data, std::uint32_t attributes)
{
    return readElements(address, data, 8, 1, DataAccessKind::Normal, attributes, false);
}

std::uint32_t MemoryAccess::read32(std::uint64_t address, void *data, std::uint32_t attributes)
{
    return readElements(address, data, 4, 1, DataAccessKind::Normal, attributes, false);
}

std::uint32_t MemoryAccess::read16(std::uint64_t address, void *data, std::uint32_t attributes)
{
    return readElements(address, data, 2, 1, DataAccessKind::Normal, attributes, false);
}

std::uint32_t MemoryAccess::read8(std::uint64_t address, void *data, std::uint32_t attributes)
{
    return readElements(address, data, 1, 1, DataAccessKind::Normal, attributes, false);
}

std::uint32_t MemoryAccess::write64(std::uint64_t address, const void *data, std::uint32_t attributes)
{
    return writeElements(address, data, 8, 1, DataAccessKind::Normal, attributes);
}

std::uint32_t MemoryAccess::write32(std::uint64_t address, const void *data, std::uint32_t attributes)
{
    return writeElements(address, data, 4, 1, DataAccessKind::Normal, attributes);
}

std::uint32_t MemoryAccess::write16(std::uint64_t address, const void *data, std::uint32_t attributes)
{
    return writeElements(address, data, 2, 1, DataAccessKind::Normal, attributes);
}

std::uint32_t MemoryAccess::write8(std::uint64_t address, const void *data, std::uint32_t attributes)
{
    return writeElements(address, data, 1, 1, DataAccessKind::Normal, attributes);
}

// An exclusive access that isn't aligned
bool MemoryAccess::mayLieAnywhere(std::uint64_t address, std::uint32_t total) const
{
    constexpr std::uint32_t pageSize = 0x1000;
    if (!coreState->features.hasUnalignedAtomicity || !coreState->isAArch64State())
        return false;
    return address % 16 + total <= 16
           || (!(coreState->features.unalignedFaults & CoreFeatures::AcrossSixteen) && address % pageSize + total <= pageSize);
}

bool MemoryAccess::chooseUnits(std::uint64_t address, std::uint32_t size, std::uint32_t count, DataAccessKind kind,
                               std::uint32_t &attributes, bool isRead, Units &units)
{
    const std::uint32_t total = size * count;
    std::uint32_t unit = 0;
    if ((attributes & WholeUnit) && address % total == 0)
        unit = total;
    else if (attributes & HalfwordUnits)
        unit = 2;
    else if (attributes & WordUnits)
        unit = 4;
    else if (attributes & QuadwordUnits)
        unit = 16;
    else if (attributes & ElementUnits)
        unit = size;

    const std::uint32_t alignment = unit ? unit : kind == DataAccessKind::Exclusive ? total : size;
    units = unit ? Units{unit, total / unit, true} : Units{size, count, true};
    if (std::has_single_bit(alignment) ? !(address & (alignment - 1)) : address % alignment == 0) // a division takes its time
        return true;
    const bool mayFault = !coreState || !coreState->forced || !coreState->forced->prevents(ForcedEvents::DataAlignment);
    if (mayFault && (strictAlignment || (attributes & ElementUnits) || (kind == DataAccessKind::Exclusive && !mayLieAnywhere(address, total)))) {
        dataSide.raiseAlignmentFault(address, kind, isRead);
        return false;
    }
    units.aligned = false;
    const std::uint32_t faults = coreState ? coreState->features.unalignedFaults : 0;
    if ((attributes & qx::AccessFlags::atomic && faults & CoreFeatures::Atomics) || (attributes & qx::AccessFlags::ordered && faults & CoreFeatures::OrderedAccesses))
        attributes |= qx::AccessFlags::alwaysChecked;
    return true;
}

static constexpr std::uint32_t word = 4;

std::uint64_t MemoryAccess::withoutIgnoredBits(std::uint64_t address, std::uint32_t size) const
{
    return dataSide.ignoresLowBits() ? address & ~std::uint64_t{std::min(size, word) - 1} : address;
}

// Leaves the address that a core from before version 7 accesses.
std::uint32_t MemoryAccess::takeIgnoredBits(std::uint64_t &address, std::uint32_t size, std::uint32_t count, DataAccessKind kind) const
{
    const std::uint64_t asked = address;
    if (kind != DataAccessKind::Exclusive)
        address = withoutIgnoredBits(address, size);
    const auto ignored = static_cast<std::uint32_t>(asked - address);
    if (dataSide.hasBytesFromAbove() && size < word && count == 1)
        address ^= word - size;
    return ignored;
}

std::uint32_t MemoryAccess::readElements(std::uint64_t address, void *data, std::uint32_t size, std::uint32_t count,
                                         DataAccessKind kind, std::uint32_t attributes, bool copyOnFault)
{
    if (count == 0)
        return FastAccessOk;
    address = truncated(address);
    const std::uint32_t ignored = takeIgnoredBits(address, size, count, kind);
    Units units;
    if (!chooseUnits(address, size, count, kind, attributes, true, units))
        return FastAccessAborted;

    // The destination stays as it was when the access fails.
    std::uint8_t buffer[256];
    const std::size_t total = std::size_t{size} * count;
    std::vector<std::uint8_t> large(total > sizeof buffer ? total : 0);
    std::uint8_t *const bytes = large.empty() ? buffer : large.data();
    std::memset(bytes, 0, total);
    const std::uint32_t status = !units.aligned
        ? dataSide.readUnaligned(address, bytes, log2(units.size), units.count, kind, attributes)
        : attributes & qx::AccessFlags::vectorElements && dataSide.readsWholeQuadwords()
        ? readQuadwordsAround(address, {bytes, total}, kind, attributes)
        : dataSide.read(address, bytes, log2(units.size), units.count, kind, attributes);
    if (status != FastAccessOk && !copyOnFault)
        return status;
    if (isReversed(address))
        reverseElements(bytes, size, count);
    if (ignored && size == 4 && count == 1 && !(attributes & (ElementUnits | WordUnits)))
        std::rotate(bytes, bytes + ignored, bytes + size);
    std::memcpy(data, bytes, total);
    if (kind == DataAccessKind::Exclusive && status == FastAccessOk)
        dataSide.reviewExclusives(address, true);
    return status;
}

std::uint32_t MemoryAccess::readQuadwordsAround(std::uint64_t address, std::span<std::uint8_t> wanted, DataAccessKind kind, std::uint32_t attributes)
{
    constexpr std::uint32_t quadword = 16;
    const std::uint64_t offset = address % quadword, count = (offset + wanted.size() + quadword - 1) / quadword;
    std::vector<std::uint8_t> read(count * quadword);
    const std::uint32_t status = dataSide.read(address - offset, read.data(), log2(quadword), static_cast<std::uint32_t>(count), kind, attributes);
    std::copy_n(read.begin() + static_cast<std::ptrdiff_t>(offset), wanted.size(), wanted.begin());
    return status;
}

std::uint32_t MemoryAccess::writeElements(std::uint64_t address, const void *data, std::uint32_t size, std::uint32_t count,
                                          DataAccessKind kind, std::uint32_t attributes)
{
    if (count == 0)
        return FastAccessOk;
    address = truncated(address);
    takeIgnoredBits(address, size, count, kind);
    Units units;
    if (!chooseUnits(address, size, count, kind, attributes, false, units))
        return FastAccessAborted;

    std::vector<std::uint8_t> reversed;
    if (isReversed(address)) {
        const auto *const bytes = static_cast<const std::uint8_t *>(data);
        reversed.assign(bytes, bytes + std::size_t{size} * count);
        reverseElements(reversed.data(), size, count);
        data = reversed.data();
    }
    const std::uint32_t status = units.aligned
        ? dataSide.write(address, data, log2(units.size), units.count, kind, attributes)
        : dataSide.writeUnaligned(address, data, log2(units.size), units.count, kind, attributes);
    if (kind == DataAccessKind::Exclusive && status == FastAccessOk)
        dataSide.reviewExclusives(address, false);
    return status;
}

std::uint32_t MemoryAccess::readTags(std::uint64_t address, std::uint8_t *tags, std::uint32_t count)
{
    return dataSide.readTags(address, tags, count);
}

std::uint32_t MemoryAccess::writeTags(std::uint64_t address, const std::uint8_t *tags, std::uint32_t count, std::uint32_t flags)
{
    if (address % 16 == 0)
        return dataSide.writeTags(address, tags, count, flags);
    dataSide.raiseAlignmentFault(address, DataAccessKind::Normal, false);
    return FastAccessAborted;
}

bool MemoryAccess::readDirectly(std::uint64_t address, void *data, std::uint32_t size)
{
    return dataSide.readDirectly(truncated(address), data, size);
}

bool MemoryAccess::writeDirectly(std::uint64_t address, const void *data, std::uint32_t size)
{
    return dataSide.writeDirectly(truncated(address), data, size);
}

std::uint8_t *MemoryAccess::getHostPage(std::uint64_t address, bool isRead)
{
    return bigEndianData ? nullptr : dataSide.getHostPage(truncated(address), isRead);
}

std::uint32_t MemoryAccess::zeroBlock(std::uint64_t address)
{
    return dataSide.zeroBlock(truncated(address));
}

void MemoryAccess::clearExclusive()
{
    dataSide.clearExclusive();
}
