#include "Memory/PMSA/PlatformAttribution.h"

#include "Bus/TransactionResult.h"

PlatformAttribution::Region PlatformAttribution::regionOf(std::uint32_t address)
{
    if (port.doReadAccess.isUnbound())
        return {0, 0xFFFFFFFF};
    const auto known = regions.lower_bound(address);
    if (known != regions.end() && known->second.first <= address)
        return known->second;
    const Region region = ask(address);
    regions[region.last] = region;
    return region;
}

PlatformAttribution::Region PlatformAttribution::ask(std::uint32_t address)
{
    constexpr std::uint32_t blockSize = 32, beatSize = 8;
    constexpr std::uint64_t isRegion = 1 << 8, nonSecure = 1 << 9, callable = 1 << 10, exempt = 1 << 11;
    const std::uint32_t block = address & ~(blockSize - 1);
    std::uint64_t answer[blockSize / beatSize] = {}; // first and last address of the region, then flags
    qx::TransactionRecord record;
    record.data = reinterpret_cast<std::uint8_t *>(answer);
    record.setLog2Size(beatSize);
    record.count = std::size(answer);
    const bool isAnswered = master.channels<qx::AccessRead>().acquire(block, record, {}).result == qx::Tx_Result::Ok;
    const auto &[first, last, flags, unused] = answer;
    if (!isAnswered || first > address || last < address || last > 0xFFFFFFFF)
        return {block, block + blockSize - 1};
    const Kind kind = !(flags & isRegion) ? Unknown : flags & exempt ? Exempt : flags & nonSecure ? NonSecure : flags & callable ? NonSecureCallable : Secure;
    return {static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(last), kind, static_cast<std::uint32_t>(flags & 0xFF)};
}
