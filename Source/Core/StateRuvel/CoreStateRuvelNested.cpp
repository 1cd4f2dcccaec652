#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Features/UnpredictablePolicy.h"
#include "Memory/CoreDebugMemoryInterface.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>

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

void CoreStateRuvel::debugAccessVncrRegister(std::uint32_t offset, std::uint64_t &value, bool isRead)
{
    const auto spaces = memory->memorySpaces();
    CoreDebugMemoryInterface &space = **std::ranges::find(spaces, CoreDebugMemoryInterface::El2Virtual, &CoreDebugMemoryInterface::getId);
    const bool isSwapped = hasBit(getSctlr(2), bigEndian);
    std::uint64_t bytes = isSwapped ? __builtin_bswap64(value) : value;
    if (isRead)
        bytes = 0;
    isRead ? space.read(vncr + offset, &bytes, 1, sizeof bytes) : space.write(vncr + offset, &bytes, 1, sizeof bytes);
    value = isSwapped ? __builtin_bswap64(bytes) : bytes;
}
