// The bus by which a system controller reaches registers of a cluster: control, power, errors, cache partitions, and activity monitors.

#include "Models/Shared/UtilityBus.h"

#include "Core/Errors/CoreErrorRecords.h"
#include "Debug/External/DebugWindow.h"
#include "Framework/ParameterMap.h"
#include "Models/Cluster.h"
#include "Models/ClusterDebug.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/Shared/UnitTraces.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// Cores follow each other at intervals of 1 MB from 0x80000, each with windows of 64 KB. The first
// window of core 2 is thus at 0x80000 + 2 * 0x100000 = 0x280000.
constexpr std::uint64_t windowSize = 0x10000, firstCore = 0x80000, coreStride = 0x100000;

// The slave has a window for the cluster's control registers, one for its error record, then for each core one that limits its power
// consumption ("mitigation"), and last for each core its activity monitor.
enum Window : std::uint64_t { ClusterControls, Errors, FirstMitigation };

// forwardOrRefuse recognizes control registers by comparing this pointer, not the text, so
// findWindow has to return this very constant.
constexpr const char *clusterControl = "cluster control register";

// In the order of their offsets, with eight bytes for each.
constexpr const char *clusterRegisterNames[] = {
    "IMP_CLUSTERIDR_EL1", "IMP_CLUSTERREVIDR_EL1", "IMP_CLUSTERPWRCTLR_EL1", "IMP_CLUSTERL3HIT_EL1", "IMP_CLUSTERL3MISS_EL1",
    "IMP_CLUSTERL3DNTH0_EL1", "IMP_CLUSTERL3DNTH1_EL1", "IMP_CLUSTERL3UPTH0_EL1", "IMP_CLUSTERL3UPTH1_EL1", "IMP_CLUSTERBUSQOS_EL1",
    "IMP_CLUSTERCFR_EL1", "IMP_CLUSTERACTLR_EL1", "IMP_CLUSTERECTLR_EL1", "IMP_CLUSTERCFR2_EL1",
};

// Products have one of the names.
constexpr struct {
    std::uint64_t offset;
    // The second is null where there is a single name, and the loops over the table skip it.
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

// The table below holds plain function pointers, which cannot carry a number, so the number is
// fixed at compile time.
template <std::uint32_t number>
std::uint64_t readMisc(Records &errors) { return errors.readMisc(number); }
template <std::uint32_t number>
void writeMisc(Records &errors, std::uint64_t value) { errors.writeMisc(value, number); }

// Offsets are within the window of the error record. They must be multiples of 8, because accesses
// to upper halves are rounded down before the search.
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

// The first record is the cluster's.
template <class Access>
void accessError(Records *errors, std::uint64_t offset, const Access &access)
{
    // Without error records, or at an offset that is not in the table, the access is not made: a
    // read keeps the caller's zero and a write has no effect.
    const auto row = std::ranges::find(errorRegisters, offset, [](const auto &reg) { return reg.offset; });
    if (!errors || row == std::end(errorRegisters))
        return;
    // The selected record is state of core 0 that its software uses too, so the change to record 0
    // is wrapped in keepSelection.
    errors->keepSelection([&] {
        errors->select(0);
        access(*row);
    });
}

// Registers only take aligned accesses to 4 or 8 bytes.
bool isRegisterAccess(std::uint64_t address, std::uint64_t bytes)
{
    // For example, 4 bytes at 0x14 pass, but 8 bytes there do not, as 0x14 % 8 is 4.
    return (bytes == 4 || bytes == 8) && address % bytes == 0;
}

template <class Transaction>
bool isDebug(const Transaction &transaction)
{
    // A transaction without attributes counts as a normal one.
    return transaction.attributes && transaction.attributes->attributes & qx::MemoryAttributes::Debug;
}

}

// Needs at least one core, since core 0 gives access to everything that the cores share, and a
// cluster with unit traces. The mapper's number of outputs depends on the list of power units, so
// these have to be built before it. The slave is sized by windows: 4 cores with 4 activity
// monitors need 2 + 4 + 4 = 10 of them, or 0xA0000 bytes.
UtilityBus::UtilityBus(Cluster &cluster, kq::PChannel &power, kq::Port *partitionRegisters)
    : cores(cluster.getMembers())
    , errors(cores[0].state.errorRecords)
    , powerUnits(cluster, power)
    , activity(cluster.getDebug()->getActivityMonitors())
    , hasPartitions(partitionRegisters)
    , traces(*cluster.getUnitTraces())
    , mapper(cluster.colonQualifiedName("utility_bus.mapper"), cluster.getSimulationContext(), firstPowerUnit + static_cast<std::uint32_t>(powerUnits.list().size()), {})
    , slave(cluster.colonQualifiedName("utility_bus.bus_slave"), cluster.getSimulationContext(), (FirstMitigation + cores.size() + activity.size()) * windowSize, 3)
{
    control.remap.addBehaviour<&UtilityBus::route>(this);
    // Debug accesses share the handlers of normal ones, so they have the same effects on
    // registers; isDebug tells them apart for the traces.
    device.read.addBehaviour<&UtilityBus::read>(this);
    device.debugRead.addBehaviour<&UtilityBus::read>(this);
    device.write.addBehaviour<&UtilityBus::write>(this);
    device.debugWrite.addBehaviour<&UtilityBus::write>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", registers), slave.findPort("qxbus_s"));
    // Without partition registers this output stays unconnected, and findWindow refuses the
    // addresses that would lead to it.
    if (partitionRegisters)
        kq::connectPorts(mapper.findPort("qxbus_m", partitions), *partitionRegisters);
    kq::connectPorts(slave.findPort("device"), device);
    // Keeps the order of the list: the cluster's unit is at firstPowerUnit, and that of core n at
    // firstPowerUnit + 1 + n.
    for (std::uint32_t unit = 0; unit < powerUnits.list().size(); ++unit)
        kq::connectPorts(mapper.findPort("qxbus_m", firstPowerUnit + unit), powerUnits.list()[unit]->findPort("qxbus_s"));
    cluster.publishPeerPort("utility_bus_s", mapper.findPort("qxbus_s"));
}

// Translates an address on the bus to an output of the mapper and a place behind it, or gives a
// reason to refuse; a null refusal means that the access may go on. For example, 0x1B0010 is
// 0x130010 after the first core's address, so it belongs to core 1 and to window 3 there,
// Mitigation. Its place in the slave is (2 + 1) * 0x10000 + 0x10 = 0x30010.
UtilityBus::Window UtilityBus::findWindow(std::uint64_t address, bool isNonSecure) const
{
    enum OfCluster { Control, Partitioning, ClusterErrors, ClusterPower };
    enum OfCore { Power, Activity, CoreErrors, Mitigation };
    const std::uint64_t offset = address % windowSize;
    const auto ifSecure = [&](const char *refusal) { return isNonSecure ? refusal : nullptr; };
    switch (address / windowSize) {
    case Control: return {clusterControl, nullptr, 0, registers, ClusterControls * windowSize + offset};
    case Partitioning: return {"cluster MPAM register", hasPartitions ? nullptr : "", 0, partitions, offset};
    case ClusterErrors: return {"cluster RAS register", ifSecure("\nCluster RAS access is secure only"), 0, registers, Errors * windowSize + offset};
    case ClusterPower: return {"cluster PPU register", ifSecure("\nCluster PPU access is secure only"), 0, firstPowerUnit, offset};
    }
    // Wraps to a huge number for addresses below firstCore, which is why the condition tests the
    // address as well. Addresses from 0x40000 to 0x7FFFF, which no case above handles, end up here
    // and are refused.
    const std::uint64_t core = (address - firstCore) / coreStride;
    const auto number = static_cast<std::uint32_t>(core);
    if (address >= firstCore && core < cores.size())
        switch ((address - firstCore) % coreStride / windowSize) {
        case Power: return {"core PPU register", ifSecure("\nCore PPU access is secure only"), number, firstPowerUnit + 1 + number, offset};
        case Activity:
            // Monitors come after the mitigation windows of all cores: with 4 cores, that of core
            // 1 is in window 2 + 4 + 1 = 7. A core without a monitor is refused here, so its
            // window is not used.
            return {"core AMU register", core < activity.size() && activity[core] ? nullptr : "", number, registers,
                    (FirstMitigation + cores.size() + core) * windowSize + offset};
        case CoreErrors: return {"core RAS register", "\nLirra utility bus doesn't currently implement Core RAS", number};
        case Mitigation: return {"core MPMM register", ifSecure(""), number, registers, (FirstMitigation + core) * windowSize + offset};
        }
    // Has no name, by which forwardOrRefuse knows that there is no component to report as
    // accessed.
    return {.refusal = "\nAddress received on utility bus is reserved/out of range"};
}

// Every access goes through the intermediary, which needs the page's address.
std::uint32_t UtilityBus::route(qx::RemapRequest &request)
{
    // Works on pages: the place found here becomes the target, and the original page goes along as
    // the argument, because the intermediary can't get it back from the translated address.
    const Window window = findWindow(request.address, request.attributes.attributes & qx::MemoryAttributes::NonSecure);
    request.targetPage = window.place;
    request.intermediary = this;
    request.intermediaryArgument = qx::AddressRange::page(request.address).lo;
    // A refused page needs some output, too. Its data accesses end in forwardOrRefuse and don't
    // arrive there.
    return window.refusal ? registers : window.port;
}

// Traces an access before it goes on. One that is refused ends here: reads give zero, and writes are ignored.
qx::Tx_Result UtilityBus::forwardOrRefuse(bool isRead, std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    using Attributes = qx::MemoryAttributes;
    // Restores the address on the utility bus from the original page and the low 12 bits, which
    // translation leaves alone. With the argument 0x1B0000 and the address 0x30010, this gives
    // 0x1B0010.
    const std::uint64_t offset = next.getArgument() + address % 0x1000, bytes = record.beatSize();
    const std::uint32_t attributes = next.getAttributes().attributes;
    const bool isNonSecure = attributes & Attributes::NonSecure;
    // Looks up the window again, now with the security state of this very access, for the name,
    // the core and the refusal.
    const auto [name, refusedAnyway, core, port, place] = findWindow(offset, isNonSecure);
    const char *refusal = refusedAnyway;
    if (record.count == 0)
        return qx::Tx_Result::NoTransfer;
    // Has to come before the checks below, which divide by the size of a beat.
    if (bytes == 0) // cache maintenance
        return next.forward(address, record);
    if (name)
        traces.utilityAccess.fire(offset, isRead, (attributes & Attributes::Debug) != 0, name, offset < firstCore, core);
    // The first failing test supplies the reason: a Non-secure access of 8 bytes at 0x14 is
    // reported as misaligned, not as Non-secure.
    if (name == clusterControl)
        refusal = offset % bytes                ? "Cluster Control Registers access must be aligned"
                  : isNonSecure                 ? "Cluster Control Registers access is secure only"
                  : bytes != 4 && bytes != 8 ? "Cluster Control Registers access is 64-bit or 32-bit width only"
                                                : nullptr;
    if (!refusal)
        return next.forward(address, record);
    traces.utilityRefused.fire(offset, isRead, refusal);
    // Clears the data of the whole burst, not just one beat.
    if (isRead)
        std::memset(record.data, 0, record.length());
    // Marks all beats as done. Together with the result Ok, this makes the refusal invisible to
    // the requester, apart from the zeros.
    record.index = record.count;
    return qx::Tx_Result::Ok;
}

// Expects a place in the slave that is a multiple of 8 and outside the activity monitors, and
// gives the whole 64-bit register. Places without a register read as zero.
std::uint64_t UtilityBus::readRegister(std::uint64_t place)
{
    const std::uint64_t window = place / windowSize, offset = place % windowSize;
    std::uint64_t value = 0;
    // The cluster's registers are reached through core 0. Offset 0x50 is entry 10,
    // IMP_CLUSTERCFR_EL1.
    if (window == ClusterControls)
        return offset / 8 < std::size(clusterRegisterNames) ? cores[0].registers->readByName(clusterRegisterNames[offset / 8]) : 0;
    if (window == Errors)
        accessError(errors, offset, [&](const auto &reg) { value = reg.read(*errors); });
    else
        for (const auto &[at, names] : mitigationRegisters)
            for (const char *const name : names)
                if (at == offset && name)
                    value |= cores[window - FirstMitigation].registers->readByName(name);
    return value;
}

// Takes a full 64-bit value; write has already merged in the half that a 4-byte access leaves
// alone. Places without a register ignore it.
void UtilityBus::writeRegister(std::uint64_t place, std::uint64_t value)
{
    const std::uint64_t window = place / windowSize, offset = place % windowSize;
    if (window == ClusterControls) {
        if (offset / 8 < std::size(clusterRegisterNames))
            cores[0].registers->writeByName(clusterRegisterNames[offset / 8], value);
    } else if (window == Errors) {
        accessError(errors, offset, [&](const auto &reg) { reg.write(*errors, value); });
    } else {
        for (const auto &[at, names] : mitigationRegisters)
            for (const char *const name : names)
                if (at == offset && name)
                    cores[window - FirstMitigation].registers->writeByName(name, value);
    }
}

// Null for places before the first monitor's window, which read and write then treat as registers.
DebugWindow *UtilityBus::activityAt(std::uint64_t place) const
{
    const std::uint64_t window = place / windowSize, first = FirstMitigation + cores.size();
    return window >= first ? activity[window - first] : nullptr;
}

// The cluster's registers as traces show them
const char *UtilityBus::nameAt(std::uint64_t place)
{
    // Both halves of a register give the same name: 0x10 and 0x14 are entry 2,
    // IMP_CLUSTERPWRCTLR_EL1.
    return place / 8 < std::size(clusterRegisterNames) ? clusterRegisterNames[place / 8] : "<error>";
}

// Reports core 0 for listed registers, since that core carries out the access, and 255 for other
// offsets.
std::uint32_t UtilityBus::coreAt(std::uint64_t place)
{
    constexpr std::uint32_t none = 255;
    return place / 8 < std::size(clusterRegisterNames) ? 0 : none;
}

qx::Tx_Result UtilityBus::read(qx::ReadTransaction transaction)
{
    // Monitors handle their accesses themselves, so the rules for sizes and halves below don't
    // apply to them.
    if (DebugWindow *const monitor = activityAt(transaction.address))
        return accessWindow(monitor, transaction, DebugWindow::System, false);
    const std::uint64_t address = transaction.address, bytes = transaction.record->beatSize();
    // Reads the whole register and moves the wanted half down: 4 bytes at 0x14 take the register
    // at 0x10 and shift it right by 4 * 8 = 32 bits. Other sizes and misaligned addresses read as
    // zero.
    const std::uint64_t value = isRegisterAccess(address, bytes) ? readRegister(address & ~7ull) : 0, shown = value >> address % 8 * 8;
    // The trace shows the full register, even when the requester gets one half of it. Error and
    // mitigation registers are not traced here.
    if (address < windowSize)
        traces.registerRead.fire(nameAt(address), coreAt(address), isDebug(transaction), value);
    std::memcpy(transaction.record->data, &shown, bytes);
    return qx::Tx_Result::Ok;
}

qx::Tx_Result UtilityBus::write(qx::WriteTransaction transaction)
{
    if (DebugWindow *const monitor = activityAt(transaction.address))
        return accessWindow(monitor, transaction, DebugWindow::System, false);
    const std::uint64_t address = transaction.address, place = address & ~7ull, bytes = transaction.record->beatSize();
    // Drops accesses of the wrong size or alignment before any trace, yet reports success.
    if (!isRegisterAccess(address, bytes))
        return qx::Tx_Result::Ok;
    std::uint64_t value = 0;
    std::memcpy(&value, transaction.record->data, bytes);
    const unsigned shift = address % 8 * 8;
    // A mask of the bits that the access covers. Writing 0xAB as 4 bytes at 0x14 gives a shift of
    // 32, the mask 0xFFFFFFFF00000000 and the value 0xAB00000000.
    const std::uint64_t written = bytes == 8 ? ~0ull : 0xFFFFFFFFull << shift;
    value <<= shift;
    // Registers take whole values, so the half that the access doesn't cover is read first and
    // written back.
    writeRegister(place, (readRegister(place) & ~written) | value);
    // The name is looked up only for listed offsets, so that isWritable doesn't get "<error>". An
    // ignored write is also traced as a write below.
    if (address < windowSize && place / 8 < std::size(clusterRegisterNames) && !cores[0].registers->isWritable(nameAt(place)))
        traces.writeIgnored.fire(nameAt(place));
    // The value is already shifted to its position in the register, to match the mask beside it.
    if (address < windowSize)
        traces.registerWritten.fire(nameAt(address), coreAt(address), value, isDebug(transaction), written);
    return qx::Tx_Result::Ok;
}
