#include "Models/Shared/UtilityBus.h"

#include "Framework/ParameterMap.h"
#include "Models/Products/ProductRegisters.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr std::uint64_t windowSize = 0x10000, clusterPowerUnit = 0x30000, firstCore = 0x80000, coreStride = 0x100000;

// By their places, eight bytes for each.
constexpr const char *clusterRegisterNames[] = {
    "IMP_CLUSTERIDR_EL1", "IMP_CLUSTERREVIDR_EL1", "IMP_CLUSTERPWRCTLR_EL1", "IMP_CLUSTERL3HIT_EL1", "IMP_CLUSTERL3MISS_EL1",
    "IMP_CLUSTERL3DNTH0_EL1", "IMP_CLUSTERL3DNTH1_EL1", "IMP_CLUSTERL3UPTH0_EL1", "IMP_CLUSTERL3UPTH1_EL1", "IMP_CLUSTERBUSQOS_EL1",
    "IMP_CLUSTERCFR_EL1", "IMP_CLUSTERACTLR_EL1", "IMP_CLUSTERECTLR_EL1", "IMP_CLUSTERCFR2_EL1",
};

const char *registerAt(std::uint64_t address)
{
    return address / 8 < std::size(clusterRegisterNames) ? clusterRegisterNames[address / 8] : "";
}

// Words and doublewords at their places are registers, nothing else is.
bool isRegisterAccess(std::uint64_t address, std::uint64_t bytes)
{
    return (bytes == 4 || bytes == 8) && address % bytes == 0;
}

}

UtilityBus::UtilityBus(const std::string &name, kq::SimulationContext *context, ProductRegisters &registers, const std::vector<kq::Component *> &powerUnits)
    : registers(registers)
    , powerUnitCount(static_cast<std::uint32_t>(powerUnits.size()))
    , mapper(name + ".mapper", context, firstPowerUnit + powerUnitCount, {})
    , slave(name + ".bus_slave", context, windowSize, 3)
{
    control.remap.addBehaviour<&UtilityBus::route>(this);
    device.read.addBehaviour<&UtilityBus::read>(this);
    device.debugRead.addBehaviour<&UtilityBus::read>(this);
    device.write.addBehaviour<&UtilityBus::write>(this);
    device.debugWrite.addBehaviour<&UtilityBus::write>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", clusterRegisters), slave.findPort("qxbus_s"));
    kq::connectPorts(slave.findPort("device"), device);
    for (std::uint32_t unit = 0; unit < powerUnitCount; ++unit)
        kq::connectPorts(mapper.findPort("qxbus_m", firstPowerUnit + unit), powerUnits[unit]->findPort("qxbus_s"));
}

std::uint32_t UtilityBus::route(qx::RemapRequest &request)
{
    if (request.attributes.attributes & qx::MemoryAttributes::NonSecure)
        return qx::QXBusMapperControl::discard;
    const auto liesIn = [&](std::uint64_t window) {
        const bool isInside = request.address - window < windowSize;
        if (isInside)
            request.targetPage = request.address - window;
        return isInside;
    };
    if (liesIn(0))
        return clusterRegisters;
    if (liesIn(clusterPowerUnit))
        return firstPowerUnit;
    for (std::uint32_t core = 0; core + 1 < powerUnitCount; ++core)
        if (liesIn(firstCore + core * coreStride))
            return firstPowerUnit + 1 + core;
    return qx::QXBusMapperControl::discard;
}

qx::Tx_Result UtilityBus::read(qx::ReadTransaction transaction)
{
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    const std::uint64_t value = isRegisterAccess(address, bytes) ? registers.readByName(registerAt(address)) >> address % 8 * 8 : 0;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result UtilityBus::write(qx::WriteTransaction transaction)
{
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    if (!isRegisterAccess(address, bytes))
        return qx::Tx_Result::Ok;
    std::uint64_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    const unsigned shift = address % 8 * 8;
    const std::uint64_t written = bytes == 8 ? ~0ull : 0xFFFFFFFFull << shift;
    const char *const name = registerAt(address);
    registers.writeByName(name, (registers.readByName(name) & ~written) | value << shift);
    return qx::Tx_Result::Ok;
}
