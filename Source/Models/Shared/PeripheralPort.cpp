#include "Models/Shared/PeripheralPort.h"

#include "Framework/ParameterMap.h"

PeripheralPort::PeripheralPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : mapper(name, context, 2, {})
    , inputStart(parameters.getUint64("periph_address_start"))
    , inputEnd(parameters.getUint64("periph_address_end"))
{
    control.remap.addBehaviour<&PeripheralPort::route>(this);
    kq::connectPorts(mapper.findPort("control"), control);
}

void PeripheralPort::reset()
{
    constexpr std::uint64_t megabytes = 0x7FFFFF00000;
    start = inputStart & megabytes;
    end = inputEnd & megabytes;
    control.allBusMapChanging();
}

std::uint32_t PeripheralPort::route(qx::RemapRequest &request)
{
    request.allowDirectAccess = true;
    if (request.address < start || request.address >= end)
        return bus;
    const qx::MemoryAttributes &attributes = request.attributes;
    const bool isDevice = (attributes.attributes & qx::MemoryAttributes::OuterMask) <= qx::MemoryAttributes::OuterDevice;
    return !isDevice || attributes.isDeviceGRE() || attributes.attributes & qx::MemoryAttributes::Exclusive ? qx::QXBusMapperControl::refuse : peripherals;
}
