#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Features/UnpredictablePolicy.h"
#include "Memory/MemoryInterface.h"

// Registers of a guest hypervisor that lie in memory. They are in EL2's byte order, whatever the guest's is.

static constexpr unsigned bigEndian = 25; // SCTLR_EL2.EE

AccessOutcome CoreStateRuvel::accessVncrPage(std::uint32_t offset, std::uint64_t &value, bool isRead)
{
    std::uint64_t page = vncr;
    if (unpredictablePolicy)
        unpredictablePolicy->acceptsUpperBits(page); // may extend it; one that it refuses has no translation
    const std::uint64_t address = page + offset;
    const bool succeeds = memory->accessRegister(address, value, isRead);
    reportAccess(isRead ? CoreTrace::NestedLoads : CoreTrace::NestedStores,
                 {.address = address, .data = &value, .size = sizeof value, .elementSize = 1, .response = succeeds, .isOfEL2 = true});
    return succeeds ? AccessOutcome::Allowed : AccessOutcome::MemoryAccessFailed;
}

AccessOutcome CoreStateRuvel::readVncrRegister(std::uint32_t offset, std::uint64_t &value)
{
    value = 0;
    const AccessOutcome outcome = accessVncrPage(offset, value, true);
    if (hasBit(getSctlr(2), bigEndian))
        value = __builtin_bswap64(value);
    return outcome;
}

AccessOutcome CoreStateRuvel::writeVncrRegister(std::uint32_t offset, std::uint64_t value)
{
    if (hasBit(getSctlr(2), bigEndian))
        value = __builtin_bswap64(value);
    return accessVncrPage(offset, value, false);
}
