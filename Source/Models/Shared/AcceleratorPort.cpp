#include "Models/Shared/AcceleratorPort.h"

#include "Framework/ParameterMap.h"

static std::uint32_t numberIn(const kq::ParameterMap &parameters, const char *name)
{
    return parameters.contains(name) ? parameters.getUint32(name) : 0;
}

AcceleratorPort::AcceleratorPort(const std::string &name, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : mask(numberIn(parameters, "memory.acp.AxCACHE_mask") & qx::MemoryAttributes::InnerMask)
    , pattern(numberIn(parameters, "memory.acp.AxCACHE_pattern"))
    , mapper(name, context, 1, {})
{
    control.remap.addBehaviour<&AcceleratorPort::route>(this);
    kq::connectPorts(mapper.findPort("control"), control);
}

std::uint32_t AcceleratorPort::route(qx::RemapRequest &request)
{
    constexpr std::uint32_t cluster = 0;
    const std::uint32_t attributes = request.attributes.attributes;
    if (attributes & qx::MemoryAttributes::Exclusive || (attributes & mask) != pattern)
        return qx::QXBusMapperControl::refuse;
    request.allowDirectAccess = true;
    return cluster;
}
