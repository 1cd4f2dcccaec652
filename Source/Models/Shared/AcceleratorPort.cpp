#include "Models/Shared/AcceleratorPort.h"

#include "Framework/ParameterMap.h"
#include "Models/Cluster.h"
#include "Models/Shared/PYXModule.h"

AcceleratorPort::AcceleratorPort(Cluster &cluster, const kq::ParameterMap &parameters)
    : mask(parameters.findNumber("memory.acp.AxCACHE_mask", 0u) & qx::MemoryAttributes::InnerMask)
    , pattern(parameters.findNumber("memory.acp.AxCACHE_pattern", 0u))
    , supportsExclusives(parameters.isOn("memory.acp.supports_exclusives"))
    , sharesFurther(parameters.isOn("memory.acp.force_outer_shared"))
    , mapper(cluster.colonQualifiedName("acp"), cluster.getSimulationContext(), 1, {})
{
    control.remap.addBehaviour<&AcceleratorPort::route>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m"), cluster.getSharedUnit().findPort("acp_s"));
    cluster.publishPeerPort(cluster.nameOfPort("acp_s"), mapper.findPort("qxbus_s"));
}

std::uint32_t AcceleratorPort::route(qx::RemapRequest &request)
{
    constexpr std::uint32_t cluster = 0;
    std::uint32_t &attributes = request.attributes.attributes;
    using Attributes = qx::MemoryAttributes;
    if (sharesFurther && (attributes & Attributes::ShareabilityMask) == Attributes::InnerShareable)
        attributes ^= Attributes::InnerShareable | Attributes::OuterShareable;
    if ((attributes & mask) != pattern)
        return qx::QXBusMapperControl::refuse;
    request.allowDirectAccess = !(attributes & qx::MemoryAttributes::Exclusive);
    if (!request.allowDirectAccess && !supportsExclusives) {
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
