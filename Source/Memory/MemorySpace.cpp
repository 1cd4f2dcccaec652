#include "Memory/MemorySpace.h"

#include "Bus/HeldMapping.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Memory/CoreMemory.h"
#include "Memory/InstructionSide/InstructionSide.h"
#include "Memory/PMSA/PMSA.h"
#include "Memory/Processor/ExclusiveMonitor.h"
#include "Memory/Processor/InnerShareableDomain.h"
#include "Memory/TransactionLog.h"
#include "Memory/VMSA/VMSA.h"

#include <algorithm>
#include <bit>
#include <type_traits>
#include <vector>

// How debuggers read and write a core's memory, by virtual, intermediate or physical addresses.

namespace {

using Id = MemorySpace::SpaceId;

const struct SpaceRow {
    Id id;
    const char *name, *description;
    std::uint32_t exceptionLevel; // of the virtual spaces
    std::uint32_t attributes; // of the physical ones
} spaces[] = {
    {Id::El3Virtual, "Secure Monitor", "Virtual Memory", 3, 0},
    {Id::El2Virtual, "NS Hyp", "Virtual Memory", 2, 0},
    {Id::El1Virtual, "Guest", "Virtual Memory", 1, 0},
    {Id::Intermediate, "IPA", "IPA Memory", 1, 0},
    {Id::RootPhysical, "Physical Memory (Root)", "Physical Memory", 0, qx::MemoryAttributes::ExtendedSecurity},
    {Id::RealmPhysical, "Physical Memory (Realm)", "Physical Memory", 0,
     qx::MemoryAttributes::ExtendedSecurity | qx::MemoryAttributes::NonSecure},
    {Id::SecurePhysical, "Physical Memory (Secure)", "Physical Memory", 0, 0},
    {Id::NonSecurePhysical, "Physical Memory (Non Secure)", "Physical Memory", 0, qx::MemoryAttributes::NonSecure},
};

const SpaceRow &rowOf(Id id)
{
    return *std::ranges::find(spaces, id, &SpaceRow::id);
}

bool isUnitSize(std::uint32_t bytes)
{
    return std::has_single_bit(bytes) && bytes <= 16;
}

} // namespace

MemorySpace::MemorySpace(CoreMemory &memory, SpaceId id, std::optional<Identity> identity)
    : memory(memory)
    , id(id)
    , identity(identity.value_or(Identity{rowOf(id).name, id}))
{
}

const char *MemorySpace::getDescription() const
{
    return rowOf(id).description;
}

std::uint64_t MemorySpace::getMaxAddress() const
{
    const bool hasLongAddresses = memory.features.profile == CoreFeatures::SixtyFourBitProfile;
    if (id == SecurePhysical || id == NonSecurePhysical || (id == Intermediate && !hasLongAddresses))
        return (std::uint64_t{1} << memory.caches.physicalAddressBits) - 1;
    return hasLongAddresses ? ~std::uint64_t{0} : 0xFFFFFFFF;
}

bool MemorySpace::getStates(std::uint8_t &levels, std::uint8_t &securityStates) const
{
    constexpr std::uint8_t nonSecure = 1, secure = 2;
    const std::uint32_t level = rowOf(id).exceptionLevel;
    if (memory.features.hasSpacesOfStates()) {
        levels = level == 2 ? 1 << level : 0;
        securityStates = level == 3 ? secure : nonSecure;
    } else {
        levels = level == 1 ? 3 : 1 << level;
        securityStates = level == 3 ? secure : secure | nonSecure;
    }
    return id < Intermediate;
}

bool MemorySpace::locate(std::uint64_t address, std::uint64_t &physical, qx::MemoryAttributes &attributes)
{
    if (isPhysical()) {
        physical = address;
        attributes.masterId = memory.getBusMasterId();
        attributes.attributes = rowOf(id).attributes | qx::MemoryAttributes::Debug | qx::MemoryAttributes::Privileged;
        return true;
    }
    const qx::HeldMapping mapping(memory.translateForDebug(address, rowOf(id).exceptionLevel, id == Intermediate));
    if (!mapping->isValid())
        return false;
    physical = mapping->getOutputAddress(address);
    attributes = *mapping->getTransactionAttributes(qx::ReadAccess);
    return true;
}

bool MemorySpace::toPhysical(std::uint64_t address, std::uint64_t &physical)
{
    qx::MemoryAttributes ignored;
    return locate(address, physical, ignored);
}

std::optional<MemorySpace::Page> MemorySpace::findPage(std::uint64_t address)
{
    const qx::HeldMapping mapping(isPhysical() ? nullptr : memory.translateForDebug(address, rowOf(id).exceptionLevel, id == Intermediate));
    if (!mapping || !mapping->isValid())
        return {};
    const std::uint64_t first = mapping->getPageBase(address);
    return Page{first, first + (std::uint64_t{1} << mapping->getPageSizeLog2(address)) - 1, mapping->getIntermediateAddress(address)};
}

void MemorySpace::orderBytes(std::uint8_t *buffer, std::uint32_t unitSize, std::uint32_t count) const
{
    if (isPhysical() || !memory.isBigEndian())
        return;
    for (std::uint32_t i = 0; i < count; ++i)
        std::reverse(buffer + i * unitSize, buffer + (i + 1) * unitSize);
}

// Removes what a debugger has overwritten from the instruction caches, which would otherwise keep the old code.
void MemorySpace::dropReplacedCode(std::uint64_t physical, std::uint64_t size, const qx::MemoryAttributes &attributes)
{
    if (VMSA *const vmsa = memory.getVmsa())
        vmsa->getCacheLevels().dropReplacedCode({physical, attributes}, size);
    else if (PMSA *const pmsa = memory.getPmsa(); pmsa && pmsa->getCaches())
        pmsa->getCaches()->dropReplacedCode({physical, attributes}, size);
}

template <class Access>
std::uint32_t MemorySpace::transfer(std::uint64_t address, std::uint8_t *buffer, std::uint32_t unitSize,
                                                 std::uint32_t count)
{
    constexpr std::uint64_t pageSize = 0x1000;
    if (address % unitSize)
        return 0;
    std::uint32_t moved = 0;
    while (moved < count) {
        std::uint64_t physical;
        qx::MemoryAttributes attributes;
        if (!locate(address, physical, attributes))
            break;
        qx::TransactionRecord record;
        record.data = buffer;
        record.setLog2Size(unitSize);
        record.count = std::min<std::uint64_t>(count - moved, (pageSize - address % pageSize) / unitSize);
        const std::uint32_t beats = record.count;
        if (memory.accessPhysical<Access>(physical, record, attributes) != qx::Tx_Result::Ok)
            break;
        const std::uint64_t size = std::uint64_t{beats} * unitSize;
        TransactionLog *const transaction = memory.getTransaction();
        if constexpr (std::is_same_v<Access, qx::AccessWrite>) {
            dropReplacedCode(physical, size, attributes);
            if (transaction)
                transaction->stores.replace(physical, buffer, static_cast<std::uint32_t>(size), attributes);
        } else if (transaction) {
            transaction->stores.copyTo(buffer, physical, static_cast<std::uint32_t>(size), attributes);
        }
        moved += beats;
        address += size;
        buffer += size;
    }
    return moved;
}

// In big-endian memory as cores have it before version 7, the bytes and halfwords of each word lie in reverse order.
template <class Access>
std::uint32_t MemorySpace::transferInOrder(std::uint64_t address, std::uint8_t *buffer, std::uint32_t unitSize, std::uint32_t count)
{
    constexpr std::uint32_t word = 4;
    if (isPhysical() || unitSize >= word || !memory.getMemoryAccess().getControls().hasBytesFromAbove)
        return transfer<Access>(address, buffer, unitSize, count);
    std::uint32_t moved = 0;
    while (moved < count && transfer<Access>((address + std::uint64_t{moved} * unitSize) ^ (word - unitSize), buffer + std::size_t{moved} * unitSize, unitSize, 1))
        ++moved;
    return moved;
}

std::uint32_t MemorySpace::read(std::uint64_t address, void *buffer, std::uint32_t unitSize,
                                             std::uint32_t count)
{
    if (!isUnitSize(unitSize))
        return 0;
    auto *bytes = static_cast<std::uint8_t *>(buffer);
    const std::uint32_t moved = transferInOrder<qx::AccessRead>(address, bytes, unitSize, count);
    orderBytes(bytes, unitSize, moved);
    return moved;
}

std::uint32_t MemorySpace::write(std::uint64_t address, const void *buffer, std::uint32_t unitSize,
                                              std::uint32_t count)
{
    if (!isUnitSize(unitSize))
        return 0;
    const auto *bytes = static_cast<const std::uint8_t *>(buffer);
    std::vector<std::uint8_t> copy(bytes, bytes + std::size_t{unitSize} * count);
    orderBytes(copy.data(), unitSize, count);
    const std::uint32_t moved = transferInOrder<qx::AccessWrite>(address, copy.data(), unitSize, count);
    if (moved) {
        memory.coreMemoryChanged();
        memory.getInstructionSide()->synchronize(); // so that the core runs changed code at once, not only after its next ISB or exception
        if (InnerShareableDomain *const domain = memory.getExclusiveMonitor().getDomain())
            domain->codeWasReplaced(); // the same for the other cores
    }
    return moved;
}
