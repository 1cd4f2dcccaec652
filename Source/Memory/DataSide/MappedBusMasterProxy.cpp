#include "Memory/DataSide/MappedBusMasterProxy.h"

#include "Bus/MemoryMapping.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/CoreMemory.h"

template <class A>
qx::MemoryMapping *MappedBusMasterProxy<A>::getMapping(A address, std::uint32_t)
{
    return memorySystem.translateData(address, kind);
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
bool MappedBusMasterProxy<A>::mustRebuildPage()
{
    return memorySystem.caches.isSlow;
}

template <class A>
qx::MemoryCoreCallbackInterface *MappedBusMasterProxy<A>::getCostSink()
{
    return memorySystem.coreCallback();
}

template <class A>
void MappedBusMasterProxy<A>::directAccessBegan(A page, bool isRead, std::uint8_t *host)
{
    if (const Known &known = isRead ? reads : writes; known.pages)
        known.pages->add(*known.table, page, reinterpret_cast<std::uintptr_t>(host) - page);
}

template <class A>
void MappedBusMasterProxy<A>::directAccessEnded(A page, bool isRead)
{
    if (const Known &known = isRead ? reads : writes; known.pages)
        known.pages->drop(*known.table, page);
}

// Nothing is decided here: trace tools only want to know of such accesses.
template <class A>
qx::PageAccessStatus MappedBusMasterProxy<A>::resolvePageCrossing(qx::PageCrossingRequest &request, qx::PageCrossingDecision &, std::uint32_t)
{
    using enum UnpredictableWarning;
    if (!policy || !request.overflowBytes)
        return qx::PageAccessOk;
    const UnpredictableWarnings &warnings = policy->warnings;
    warnings.note(CrossesPages);
    if (!warnings.isWatched(CrossesPagesWithFault) && !warnings.isWatched(CrossesPagesWithFaults) && !warnings.isWatched(CrossesMemoryTypes))
        return qx::PageAccessOk;
    unsigned faults = 0, isNotNormal[2] = {};
    const std::uint32_t direction = request.isRead ? qx::ReadAccess : qx::WriteAccess;
    const auto first = static_cast<A>(request.address);
    for (const unsigned page : {0, 1}) {
        qx::MemoryMapping *const mapping = getMapping(page ? rangeEndForAddress(first) : first, direction);
        if (!mapping->isValid()) {
            ++faults;
            continue;
        }
        isNotNormal[page] = !(mapping->getTransactionAttributes(direction)->attributes & qx::MemoryAttributes::Modifiable << qx::MemoryAttributes::outerShift);
    }
    if (faults)
        warnings.note(faults == 1 ? CrossesPagesWithFault : CrossesPagesWithFaults);
    else if (isNotNormal[0] != isNotNormal[1])
        warnings.note(CrossesMemoryTypes, first, isNotNormal[0], isNotNormal[1]);
    return qx::PageAccessOk;
}

template class MappedBusMasterProxy<std::uint32_t>;
template class MappedBusMasterProxy<std::uint64_t>;
