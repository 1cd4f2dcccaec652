#include "Bus/MemoryMapping.h"

#include "Bus/MemoryFaultInfo.h"

namespace qx {

MemoryMapping::~MemoryMapping()
{
    end();
}

void MemoryMapping::end()
{
    while (Observer *observer = observers.takeLast())
        observer->mappingInvalidated(this);
}

AccessCheck MemoryMapping::checkAccess(std::uint64_t, std::uint32_t, std::uint32_t, std::uint64_t &, std::uint32_t,
                                       std::uint32_t)
{
    return AccessCheck::Proceed;
}

FaultInfo MemoryMapping::getFaultInfo() const
{
    return {};
}

} // namespace qx
