#include "Memory/VMSA/BusAttributes.h"

#include "Bus/TransactionAttributes.h"

namespace {

using Bus = qx::MemoryAttributes;

// The attributes for the inner or for the outer caches. Memory for which a cache allocates only in the other direction is marked so, and
// memory for which it never allocates gets the same mark: a cache may hold the line already.
std::uint32_t caching(const MemoryAttributes &attributes, std::uint32_t word, bool isRead)
{
    if (!attributes.isNormal())
        return attributes.type == MemoryAttributes::DeviceNGnRnE ? 0u : std::uint32_t{Bus::Bufferable};
    if (!(word & MemoryAttributes::KindMask))
        return Bus::Modifiable | Bus::Bufferable;

    const bool readAllocate = word & MemoryAttributes::ReadAllocate,
               writeAllocate = word & MemoryAttributes::WriteAllocate;
    std::uint32_t result = Bus::Modifiable;
    if (word & MemoryAttributes::WriteBack)
        result |= Bus::Bufferable;
    if (isRead ? readAllocate : readAllocate || !writeAllocate)
        result |= Bus::ReadAllocate;
    if (isRead ? writeAllocate || !readAllocate : writeAllocate)
        result |= Bus::WriteAllocate;
    return result;
}

} // namespace

std::uint32_t busAttributeWord(const MemoryAttributes &attributes, PhysicalSpace space, bool isRead)
{
    const std::uint32_t inner = caching(attributes, attributes.inner, isRead);
    const std::uint32_t outer = attributes.outer == attributes.inner ? inner : caching(attributes, attributes.outer, isRead);
    std::uint32_t word = inner | outer << Bus::outerShift | attributes.shareability << 8;
    if (attributes.type == MemoryAttributes::DeviceNGRE || attributes.type == MemoryAttributes::DeviceGRE)
        word |= Bus::DeviceReordering;
    if (attributes.type == MemoryAttributes::DeviceGRE)
        word |= Bus::DeviceGathering;
    if (attributes.inner & MemoryAttributes::Transient)
        word |= Bus::InnerTransient;
    if (attributes.outer & MemoryAttributes::Transient)
        word |= Bus::OuterTransient;
    if (hasNonSecureBit(space))
        word |= Bus::NonSecure;
    if (space == PhysicalSpace::Root || space == PhysicalSpace::Realm)
        word |= Bus::ExtendedSecurity;
    return word;
}
