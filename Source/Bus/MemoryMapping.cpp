#include "Bus/MemoryMapping.h"

#include "Memory/MemoryFaultInfo.h"

namespace qx {

MemoryMapping::~MemoryMapping()
{
    while (Observer *observer = observers.takeLast())
        observer->mappingInvalidated(this);
}

bool MemoryMapping::allowsDirectAccess(std::uint32_t, std::uint32_t &) const
{
    return false;
}

bool MemoryMapping::checkDirectAccess(std::uint32_t, std::uint32_t &, std::uint64_t)
{
    return false;
}

AccessCheck MemoryMapping::checkAccess(std::uint64_t, std::uint32_t, std::uint32_t, std::uint64_t &, std::uint32_t,
                                       std::uint32_t)
{
    return AccessCheck::Proceed;
}

AccessCheck MemoryMapping::probeAccess(std::uint64_t address, std::uint32_t kind, std::uint32_t elementSizeLog2,
                                       std::uint64_t &stopAddress, std::uint32_t flags)
{
    return checkAccess(address, kind, elementSizeLog2, stopAddress, 1, flags | AccessFlags::probe);
}

AccessCheck MemoryMapping::checkWatchpoints(const void *, std::uint64_t, std::uint32_t, std::uint32_t, std::uint32_t)
{
    return AccessCheck::Proceed;
}

FaultInfo MemoryMapping::getFaultInfo() const
{
    return {};
}

} // namespace qx
