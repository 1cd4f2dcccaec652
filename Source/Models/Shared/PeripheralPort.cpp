// A second bus of a cluster, for peripherals. It gets the accesses to some ranges of addresses.

#include "Models/Shared/PeripheralPort.h"

#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"
#include "Models/Cluster.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/Shared/UnitTraces.h"

#include <algorithm>
#include <utility>

namespace {

// These registers hold range 0 in the second generation. takeInputs writes them when the cluster's
// reset ends, and route reads them for each decision, so the copy in ranges[0] is no more than a
// scratch value there.
constexpr const char *startRegister = "IMP_CLUSTERPPSTART_EL1", *endRegister = "IMP_CLUSTERPPEND_EL1";

}

// The generation decides the names: the first has a single pair without a number, "ASTARTMP" and
// "AENDMP", the second has pairs from "ASTART0MP" and "AEND0MP" up to number 3, and "defaultMP".
void PeripheralPort::Ports::publish(kq::Component &cluster, bool areOfSecondGeneration)
{
    cluster.publishPeerPort("qxbus_periph_m", bus);
    for (std::uint32_t range = 0; range < (areOfSecondGeneration ? maxRanges : 1); ++range) {
        const std::string number = areOfSecondGeneration ? std::to_string(range) : "";
        for (kq::ValueStatePort64 *const port : {&starts[range], &ends[range]})
            port->setValue.addDefaultBehaviour<[](kq::ValueStatePort64 *, std::uint64_t) {}>(port); // clusters without such a bus ignore the addresses
        cluster.publishPeerPort("ASTART" + number + "MP", starts[range]);
        cluster.publishPeerPort("AEND" + number + "MP", ends[range]);
    }
    if (areOfSecondGeneration)
        cluster.publishPeerPort("defaultMP", inversion);
}

PeripheralPort::PeripheralPort(Cluster &cluster)
    : registers(cluster.getUnitTraces() ? cluster.getMembers().front().registers : nullptr)
    , traces(cluster.getUnitTraces())
    , mapper(cluster.colonQualifiedName("peripheral_port"), cluster.getSimulationContext(), 2, {})
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    // These values are the fallback of the first generation: takeInputs replaces each of them once
    // a platform has connected the port for it.
    if (!registers)
        inputs[0] = {parameters.getUint64("periph_address_start"), parameters.getUint64("periph_address_end")};
    control.remap.addBehaviour<&PeripheralPort::route>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    // Puts the mapper into the cluster's path to memory. Its output "bus" carries on along that
    // path, while the other output leaves by the peripheral port.
    cluster.toMemory.insert(mapper.findPort("qxbus_s"), mapper.findPort("qxbus_m", bus));
    kq::connectPorts(mapper.findPort("qxbus_m", peripherals), ports.bus);
    ports.publish(cluster, registers);
    for (std::uint32_t range = 0; range < maxRanges; ++range) {
        ports.starts[range].setValue.addOwnedBehaviour<&PeripheralPort::setStart>(this, range);
        ports.ends[range].setValue.addOwnedBehaviour<&PeripheralPort::setEnd>(this, range);
    }
    // A write to either register moves range 0, so the mapper has to be told that its routes may
    // no longer hold.
    for (const char *const name : {startRegister, endRegister})
        if (registers)
            registers->serve(name, {.read = nullptr, .written = [this](std::uint64_t, CoreStateRuvel &) { rangesChanged(); }});
    ports.inversion.setValue.addBehaviour<&PeripheralPort::setInverted>(this);
}

// Only records the address for a later takeInputs; the range in effect stays as it is. The trace
// shows the new start beside the end known so far, so a platform that sets both causes two traces,
// the first with the old end.
void PeripheralPort::setStart(std::uint32_t range, std::uint64_t address)
{
    inputs[range].start = address;
    if (traces)
        traces->peripheralRange.fire(true, range, address, inputs[range].end);
}

void PeripheralPort::setEnd(std::uint32_t range, std::uint64_t address)
{
    inputs[range].end = address;
    if (traces)
        traces->peripheralRange.fire(false, range, inputs[range].start, address);
}

void PeripheralPort::setInverted(kq::Signal::State level)
{
    isInversionWanted = level == kq::Signal::Set;
    if (traces)
        traces->inversion.fire(isInversionWanted);
}

// The first generation takes its inputs at once. The second empties its ranges, as no address is
// both at or above 0 and below 0, and waits for clusterResetChanged to take the inputs.
void PeripheralPort::reset()
{
    if (!registers)
        return takeInputs();
    ranges = {};
    rangesChanged();
}

// Called when the registers that the cores share have been reset. In the second generation, two of them hold the first range, so this has
// changed. The first generation has no such registers, and reads its inputs.
void PeripheralPort::registersReset()
{
    registers ? rangesChanged() : takeInputs();
}

void PeripheralPort::clusterResetChanged(bool isHeld)
{
    if (!isHeld)
        takeInputs();
}

// Copies the inputs to the ranges in effect, cut to the granularity of each range, and then makes
// the mapper ask again.
void PeripheralPort::takeInputs()
{
    const auto ask = [this](kq::ValueStatePort64 &port, std::uint64_t &address) {
        if (!registers && !port.getValue.isUnconnected()) // the second generation only has what setStart and setEnd were told
            address = port.getValue();
    };
    ask(ports.starts[0], inputs[0].start);
    ask(ports.ends[0], inputs[0].end);
    // Range 0 keeps bits 20 to 42, the others bits 30 to 51. A start of 0x12345678 becomes
    // 0x12300000 in range 0, and 0x123456789 becomes 0x100000000 in range 1. The end is rounded
    // down too, so an incomplete last megabyte or gigabyte is left out.
    constexpr std::uint64_t megabytes = 0x7FFFFF00000, gigabytes = 0xFFFFFC0000000;
    for (std::uint32_t range = 0; range < maxRanges; ++range) {
        const std::uint64_t mask = range ? gigabytes : megabytes;
        ranges[range] = {inputs[range].start & mask, inputs[range].end & mask};
    }
    // Range 0 has to go to the registers, since route takes it from there and overwrites
    // ranges[0]. The inversion also comes into effect at this point, not when its signal changes.
    if (registers) {
        registers->writeByName(startRegister, inputs[0].start);
        registers->writeByName(endRegister, inputs[0].end);
        isInverted = isInversionWanted;
    }
    rangesChanged();
}

// Chooses the output for an address: the cluster's own bus, the peripheral bus, or a refusal in
// the first generation.
std::uint32_t PeripheralPort::route(qx::RemapRequest &request)
{
    request.allowDirectAccess = true;
    if (registers)
        ranges[0] = {registers->readByName(startRegister), registers->readByName(endRegister)};
    // The end is exclusive: with 0x40000000 and 0x40100000, the address 0x400FFFFF is inside and
    // 0x40100000 is not. A range whose end is not above its start contains nothing.
    const bool isInside = std::ranges::any_of(ranges, [&](const Range &range) { return request.address >= range.start && request.address < range.end; });
    // Equal values mean the cluster's bus: outside the ranges without inversion, or inside them
    // with it.
    if (isInside == isInverted)
        return bus;
    const qx::MemoryAttributes &attributes = request.attributes;
    const bool isDevice = (attributes.attributes & qx::MemoryAttributes::OuterMask) <= qx::MemoryAttributes::OuterDevice;
    // Looked at only for accesses that belong to the peripherals. The first generation refuses
    // them if they are not to Device memory, are to Device-GRE memory, or are exclusive; the
    // second lets them all through.
    const bool isRefused = !isDevice || attributes.isDeviceGRE() || attributes.attributes & qx::MemoryAttributes::Exclusive;
    return !registers && isRefused ? qx::QXBusMapperControl::refuse : peripherals;
}

void PeripheralPort::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("peripheral_port");
    for (const auto &[name, list] : {std::pair{"inputs", &inputs}, std::pair{"ranges", &ranges}}) {
        serializer.start_array(name, nullptr);
        for (Range &range : *list)
            for (std::uint64_t *const address : {&range.start, &range.end})
                serializer.field(nullptr, address);
        serializer.end_array(name);
    }
    serializer.field("is_inversion_wanted", &isInversionWanted);
    serializer.field("is_inverted", &isInverted);
    serializer.end_object("peripheral_port");
    // After loading, routes that the mapper got from the former ranges no longer apply.
    if (!serializer.is_saving())
        rangesChanged();
}
