#include "Memory/DataSide/MappedBusMasterProxy.h"

#include "Features/UnpredictablePolicy.h"
#include "Memory/MemorySystem.h"

template <class A>
qx::MemoryMapping *MappedBusMasterProxy<A>::getMapping(A address, std::uint32_t accessKind)
{
    return memorySystem.translateData(address, kind.unprivileged, kind.exclusive, false, 0, accessKind);
}

template <class A>
A MappedBusMasterProxy<A>::rangeEndForAddress(A address)
{
    const A end = (address + 0x1000) & ~A{0xfff};
    if (end || !policy)
        return end;
    constexpr std::uint8_t width = sizeof(A) * 8;
    policy->warnings.note(UnpredictableWarning::AccessWrapsAround, width);
    return static_cast<A>(policy->accessWrapsAroundMemory(width));
}

template <class A>
qx::MemoryCoreCallbackInterface *MappedBusMasterProxy<A>::getCostSink()
{
    return memorySystem.coreCallback();
}

template <class A>
void MappedBusMasterProxy<A>::reportAlignmentFault(A address, bool isRead)
{
    memorySystem.recordAccessAlignmentFault(address, isRead, kind.unprivileged ? 1 : kind.exclusive ? 2 : 0);
}

template <class A>
void MappedBusMasterProxy<A>::directAccessEnded(A page, bool isRead)
{
    if (const Known &known = isRead ? reads : writes; known.pages)
        known.pages->drop(*known.table, page);
}

template class MappedBusMasterProxy<std::uint32_t>;
template class MappedBusMasterProxy<std::uint64_t>;
