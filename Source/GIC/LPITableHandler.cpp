#include "GIC/LPITableHandler.h"

#include "GIC/QXBusMaster.h"

#include <algorithm>

namespace GICv3 {

namespace {

constexpr std::uint64_t propertiesAddress = 0xFFFFFFFFFF000, pendingAddress = 0xFFFFFFFFF0000;
constexpr std::uint64_t implementedProperties = 0x070FFFFFFFFFFF9F, implementedPending = 0x470FFFFFFFFF0F80;
constexpr std::uint64_t tableIsEmpty = 1ull << 62; // GICR_PENDBASER.PTZ, which only software writes

}

void LPITableHandler::reset()
{
    enabled = false;
    properties = pendingTable = 0;
    pending.clear();
}

unsigned LPITableHandler::idBits() const
{
    return std::min(maxIdBits, static_cast<unsigned>(properties & 31) + 1);
}

void LPITableHandler::writeBase(std::uint32_t value, unsigned half)
{
    if (!enabled)
        properties = withHalf(properties, value, half) & implementedProperties;
}

std::uint32_t LPITableHandler::readPendingBase(unsigned half) const
{
    return halfOf(pendingTable & ~tableIsEmpty, half);
}

void LPITableHandler::writePendingBase(std::uint32_t value, unsigned half)
{
    if (!enabled)
        pendingTable = withHalf(pendingTable, value, half) & implementedPending;
}

void LPITableHandler::enable()
{
    enabled = true;
    if (pendingTable & tableIsEmpty || !isInRange(firstMessage))
        return;
    const std::uint64_t base = pendingTable & pendingAddress;
    for (std::uint32_t id = firstMessage; isInRange(id); id += 64) {
        const std::uint64_t bits = memory.read<std::uint64_t>(base + id / 8).value_or(0);
        for (unsigned bit = 0; bit < 64; ++bit)
            if (bits >> bit & 1)
                pending.insert(id + bit);
    }
}

LPITableHandler::Properties LPITableHandler::readProperties(std::uint32_t id) const
{
    const std::uint8_t entry = memory.read<std::uint8_t>((properties & propertiesAddress) + id - firstMessage).value_or(0);
    return {(entry & 1) != 0, static_cast<std::uint8_t>(entry & 0xFC)};
}

}
