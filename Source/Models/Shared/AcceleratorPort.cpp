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
    std::uint32_t &attributes = request.attributes.attributes;
    if ((attributes & mask) != pattern)
        return qx::QXBusMapperControl::refuse;
    request.allowDirectAccess = !(attributes & qx::MemoryAttributes::Exclusive);
    if (!request.allowDirectAccess) {
        attributes &= ~std::uint32_t{qx::MemoryAttributes::Exclusive};
        request.intermediary = this;
    }
    return cluster;
}

qx::Tx_Result AcceleratorPort::interceptRead(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return merge(next.forward(address, record), qx::Tx_Result::ExclusiveAbort);
}

qx::Tx_Result AcceleratorPort::interceptWrite(std::uint64_t address, qx::TransactionRecord &record, Continuation &next)
{
    return merge(next.forward(address, record), qx::Tx_Result::ExclusiveAbort);
}
