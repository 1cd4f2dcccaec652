#include "Models/Shared/UtilityBus.h"

#include "Core/Errors/CoreErrorRecords.h"
#include "Debug/External/DebugWindow.h"
#include "Framework/ParameterMap.h"
#include "Models/Products/ProductRegisters.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr std::uint64_t windowSize = 0x10000, clusterErrors = 0x20000, clusterPowerUnit = 0x30000, firstCore = 0x80000, coreStride = 0x100000,
    activityMonitors = 0x10000, powerMitigation = 0x30000; // of a core

// The windows of the slave that has all registers, one behind the other; the activity monitors come behind the last mitigation.
enum Window : std::uint64_t { Cluster, Errors, FirstMitigation };

// By their places, eight bytes for each.
constexpr const char *clusterRegisterNames[] = {
    "IMP_CLUSTERIDR_EL1", "IMP_CLUSTERREVIDR_EL1", "IMP_CLUSTERPWRCTLR_EL1", "IMP_CLUSTERL3HIT_EL1", "IMP_CLUSTERL3MISS_EL1",
    "IMP_CLUSTERL3DNTH0_EL1", "IMP_CLUSTERL3DNTH1_EL1", "IMP_CLUSTERL3UPTH0_EL1", "IMP_CLUSTERL3UPTH1_EL1", "IMP_CLUSTERBUSQOS_EL1",
    "IMP_CLUSTERCFR_EL1", "IMP_CLUSTERACTLR_EL1", "IMP_CLUSTERECTLR_EL1", "IMP_CLUSTERCFR2_EL1",
};

// Products have one of the names.
constexpr struct {
    std::uint64_t offset;
    const char *names[2];
} mitigationRegisters[] = {
    {0x00, {"IMP_CPUPPMCR_EL3"}},
    {0x10, {"IMP_CPUMPMMCR_EL3", "IMP_CPUPPMCR2_EL3"}},
    {0x20, {"IMP_CPUPPMPDPCR_EL1"}},
    {0x80, {"IMP_CPUPDPTUNE_EL3"}},
    {0x88, {"IMP_CPUPDPTUNE2_EL3"}},
    {0x90, {"IMP_CPUMPMMTUNE_EL3", "IMP_CPUPPMCR6_EL3"}},
};

using Records = CoreErrorRecords;

template <std::uint32_t number>
std::uint64_t readMisc(Records &errors) { return errors.readMisc(number); }
template <std::uint32_t number>
void writeMisc(Records &errors, std::uint64_t value) { errors.writeMisc(value, number); }

constexpr struct {
    std::uint64_t offset;
    std::uint64_t (*read)(Records &errors);
    void (*write)(Records &errors, std::uint64_t value);
} errorRegisters[] = {
    {0x008, [](Records &errors) { return errors.readControl(); }, [](Records &errors, std::uint64_t value) { errors.writeControl(value); }},
    {0x010, [](Records &errors) { return errors.readStatus(); }, [](Records &errors, std::uint64_t value) { errors.writeStatus(value); }},
    {0x018, [](Records &errors) { return errors.readAddress(); }, [](Records &errors, std::uint64_t value) { errors.writeAddress(value); }},
    {0x020, readMisc<0>, writeMisc<0>},
    {0x028, readMisc<1>, writeMisc<1>},
    {0x030, readMisc<2>, writeMisc<2>},
    {0x038, readMisc<3>, writeMisc<3>},
    {0x808, [](Records &errors) { return errors.readInjection(); }, [](Records &errors, std::uint64_t value) { errors.writeInjection(value); }},
    {0x810, [](Records &errors) { return errors.readCountdown(); }, [](Records &errors, std::uint64_t value) { errors.writeCountdown(value); }},
};

// The first record is the cluster's. What software on the core has selected stays so.
template <class Access>
void accessError(Records *errors, std::uint64_t offset, const Access &access)
{
    const auto row = std::ranges::find(errorRegisters, offset, [](const auto &reg) { return reg.offset; });
    if (!errors || row == std::end(errorRegisters))
        return;
    const std::uint64_t selected = errors->getSelected();
    errors->select(0);
    access(*row);
    errors->select(selected);
}

// Words and doublewords at their places are registers, nothing else is.
bool isRegisterAccess(std::uint64_t address, std::uint64_t bytes)
{
    return (bytes == 4 || bytes == 8) && address % bytes == 0;
}

}

UtilityBus::UtilityBus(const std::string &name, kq::SimulationContext *context, std::vector<ProductRegisters *> allCores, CoreErrorRecords *errors,
                       const std::vector<kq::Component *> &powerUnits, std::vector<DebugWindow *> allActivity)
    : cores(std::move(allCores))
    , errors(errors)
    , activity(std::move(allActivity))
    , powerUnitCount(static_cast<std::uint32_t>(powerUnits.size()))
    , mapper(name + ".mapper", context, firstPowerUnit + powerUnitCount, {})
    , slave(name + ".bus_slave", context, (FirstMitigation + cores.size() + activity.size()) * windowSize, 3)
{
    control.remap.addBehaviour<&UtilityBus::route>(this);
    device.read.addBehaviour<&UtilityBus::read>(this);
    device.debugRead.addBehaviour<&UtilityBus::read>(this);
    device.write.addBehaviour<&UtilityBus::write>(this);
    device.debugWrite.addBehaviour<&UtilityBus::write>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", registers), slave.findPort("qxbus_s"));
    kq::connectPorts(slave.findPort("device"), device);
    for (std::uint32_t unit = 0; unit < powerUnitCount; ++unit)
        kq::connectPorts(mapper.findPort("qxbus_m", firstPowerUnit + unit), powerUnits[unit]->findPort("qxbus_s"));
}

std::uint32_t UtilityBus::route(qx::RemapRequest &request)
{
    const auto liesIn = [&](std::uint64_t start, std::uint64_t window = 0) {
        const bool isInside = request.address - start < windowSize;
        if (isInside)
            request.targetPage = request.address - start + window * windowSize;
        return isInside;
    };
    for (std::uint32_t core = 0; core < activity.size(); ++core)
        if (activity[core] && liesIn(firstCore + core * coreStride + activityMonitors, FirstMitigation + cores.size() + core))
            return registers;
    if (request.attributes.attributes & qx::MemoryAttributes::NonSecure)
        return qx::QXBusMapperControl::discard;
    if (liesIn(0, Cluster) || liesIn(clusterErrors, Errors))
        return registers;
    if (liesIn(clusterPowerUnit))
        return firstPowerUnit;
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        const std::uint64_t start = firstCore + core * coreStride;
        if (liesIn(start))
            return firstPowerUnit + 1 + core;
        if (liesIn(start + powerMitigation, FirstMitigation + core))
            return registers;
    }
    return qx::QXBusMapperControl::discard;
}

std::uint64_t UtilityBus::readRegister(std::uint64_t place)
{
    const std::uint64_t window = place / windowSize, offset = place % windowSize;
    std::uint64_t value = 0;
    if (window == Cluster)
        return offset / 8 < std::size(clusterRegisterNames) ? cores[0]->readByName(clusterRegisterNames[offset / 8]) : 0;
    if (window == Errors)
        accessError(errors, offset, [&](const auto &reg) { value = reg.read(*errors); });
    else
        for (const auto &[at, names] : mitigationRegisters)
            for (const char *const name : names)
                if (at == offset && name)
                    value |= cores[window - FirstMitigation]->readByName(name);
    return value;
}

void UtilityBus::writeRegister(std::uint64_t place, std::uint64_t value)
{
    const std::uint64_t window = place / windowSize, offset = place % windowSize;
    if (window == Cluster) {
        if (offset / 8 < std::size(clusterRegisterNames))
            cores[0]->writeByName(clusterRegisterNames[offset / 8], value);
    } else if (window == Errors) {
        accessError(errors, offset, [&](const auto &reg) { reg.write(*errors, value); });
    } else {
        for (const auto &[at, names] : mitigationRegisters)
            for (const char *const name : names)
                if (at == offset && name)
                    cores[window - FirstMitigation]->writeByName(name, value);
    }
}

DebugWindow *UtilityBus::activityAt(std::uint64_t place) const
{
    const std::uint64_t window = place / windowSize, first = FirstMitigation + cores.size();
    return window >= first ? activity[window - first] : nullptr;
}

qx::Tx_Result UtilityBus::read(qx::ReadTransaction transaction)
{
    if (DebugWindow *const monitor = activityAt(transaction.address))
        return accessWindow(monitor, transaction, DebugWindow::System, false);
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    const std::uint64_t value = isRegisterAccess(address, bytes) ? readRegister(address & ~7ull) >> address % 8 * 8 : 0;
    std::memcpy(transaction.record->data, &value, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result UtilityBus::write(qx::WriteTransaction transaction)
{
    if (DebugWindow *const monitor = activityAt(transaction.address))
        return accessWindow(monitor, transaction, DebugWindow::System, false);
    const std::uint64_t address = transaction.address, place = address & ~7ull, bytes = transaction.record->beatSize();
    if (!isRegisterAccess(address, bytes))
        return qx::Tx_Result::Ok;
    std::uint64_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    const unsigned shift = address % 8 * 8;
    const std::uint64_t written = bytes == 8 ? ~0ull : 0xFFFFFFFFull << shift;
    writeRegister(place, (readRegister(place) & ~written) | value << shift);
    return qx::Tx_Result::Ok;
}
