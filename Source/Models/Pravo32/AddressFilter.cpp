#include "Models/Pravo32/AddressFilter.h"

#include "Framework/Component.h"
#include "Framework/ParameterMap.h"

#include <cstdio>

namespace {

constexpr std::uint64_t addressMask = 0xFFFFF00000;
constexpr const char *enablePorts[] = {"CFGADDRFILTENS", "CFGADDRFILTENNS"};
// Start and end of the window for each security state
constexpr const char *addressPorts[] = {"CFGADDRFILTSTARTS", "CFGADDRFILTENDS", "CFGADDRFILTSTARTNS", "CFGADDRFILTENDNS"};

}

AddressFilter::AddressFilter(kq::Component &cluster, const kq::ParameterMap &parameters, qx::Bus &mainBus)
    : cluster(cluster)
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName("mapper"), cluster.getSimulationContext(), 2, {}))
{
    cluster.addChild(mapper);
    for (std::uint32_t bank = 0; bank < 2; ++bank) {
        settings[bank] = {parameters.getBool(enablePorts[bank]), parameters.getUint64(addressPorts[2 * bank]) & addressMask,
                          parameters.getUint64(addressPorts[2 * bank + 1]) & addressMask};
        cluster.publishPeerPort(enablePorts[bank], enable[bank]);
        enable[bank].setValue.addOwnedBehaviour<&AddressFilter::onEnable>(this, bank);
    }
    for (std::uint32_t i = 0; i < std::size(addresses); ++i) {
        cluster.publishPeerPort(addressPorts[i], addresses[i]);
        addresses[i].setValue.addOwnedBehaviour<&AddressFilter::onAddress>(this, i);
    }
    cluster.publishPeerPort("peripheral_m", peripheralBus);
    kq::connectPorts(mapper->findPort("control"), control);
    kq::connectPorts(mapper->findPort("qxbus_m", 0), mainBus);
    kq::connectPorts(mapper->findPort("qxbus_m", 1), peripheralBus);
    control.remap.addBehaviour<&AddressFilter::route>(this);
}

std::uint32_t AddressFilter::route(qx::RemapRequest &request)
{
    using Attributes = qx::MemoryAttributes;
    constexpr std::uint32_t toMainBus = 0, toPeripherals = 1, modifiable = Attributes::Modifiable | Attributes::Modifiable << Attributes::outerShift;
    const std::uint32_t attributes = request.attributes.attributes;
    const Window &window = windows[(attributes & Attributes::NonSecure) != 0];
    const std::uint64_t block = request.address >> 8 & 0xFFFFF000;
    request.allowDirectAccess = true;
    if (!(window.start & 1) || block < (window.start & ~0xFFFu) || block > window.end)
        return toMainBus;
    if (!(attributes & modifiable))
        return toPeripherals;
    return ignoresNormalMemory && !(attributes & Attributes::Instruction) ? control.discard : control.refuse;
}

void AddressFilter::setWindow(std::uint32_t bank, Window window)
{
    if (windows[bank] == window)
        return;
    windows[bank] = window;
    control.allBusMapChanging();
}

void AddressFilter::reset()
{
    for (std::uint32_t bank = 0; bank < 2; ++bank)
        setWindow(bank, {static_cast<std::uint32_t>(settings[bank].start >> 8) | settings[bank].isEnabled, static_cast<std::uint32_t>(settings[bank].end >> 8)});
}

void AddressFilter::onEnable(std::uint32_t bank, kq::Signal::State level)
{
    settings[bank].isEnabled = level == kq::Signal::Set;
}

void AddressFilter::onAddress(std::uint32_t bankAndEnd, std::uint64_t address)
{
    Settings &own = settings[bankAndEnd / 2];
    (bankAndEnd % 2 ? own.end : own.start) = address & addressMask;
    if (address & ~addressMask)
        cluster.messagef(kq::Component::Warning, "%s: %s set to 0x%016llx. Only bits [39:20] may be set. Masking value.", cluster.getName().c_str(),
                         addressPorts[bankAndEnd], static_cast<unsigned long long>(address));
}

void AddressFilter::serialize(const char *name, cp::SerializationInterface *serializer)
{
    serializer->start_object(name);
    for (std::uint32_t bank = 0; bank < 2; ++bank) {
        serializer->start_object(bank ? "non_secure" : "secure");
        serializer->field("enabled", &settings[bank].isEnabled);
        serializer->field("first", &settings[bank].start);
        serializer->field("last", &settings[bank].end);
        serializer->field("start", &windows[bank].start);
        serializer->field("end", &windows[bank].end);
        serializer->end_object(bank ? "non_secure" : "secure");
    }
    serializer->end_object(name);
    if (!serializer->is_saving())
        control.allBusMapChanging();
}
