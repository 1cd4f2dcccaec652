#include "Models/Shared/PYXBase.h"

#include "Framework/ParameterMap.h"
#include "Models/Shared/PYXv1Module.h"

#include <stdexcept>

namespace dxm {

PYXRegAccessChannel::PYXRegAccessChannel()
{
    registerBehaviour("readClusterRegister", readClusterRegister);
    registerBehaviour("writeClusterRegister", writeClusterRegister);
}

PYXBase::PYXBase(const std::string &instanceName, kq::SimulationContext *context)
    : Component(instanceName, context)
{
    publishPeerPort("qxbus_m", busMaster);
    publishPeerPort("cluster_sys_reg_access_channel", registerChannel);
    registerChannel.readClusterRegister.addBehaviour<&PYXBase::readClusterRegister>(this);
    registerChannel.writeClusterRegister.addBehaviour<&PYXBase::writeClusterRegister>(this);
}

std::unique_ptr<PYXBase> createPYXModule(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores,
                                         const kq::ParameterMap &parameters)
{
    const std::string kind = parameters.getString("dxm_kind");
    if (!kind.starts_with('A') && !kind.starts_with('B'))
        throw std::runtime_error("Parameter 'dxm_kind': there is no shared unit of kind \"" + kind + "\", only \"A\" and \"B\"");
    return std::make_unique<PYXv1Module>(instanceName, context, turn, cores, parameters);
}

} // namespace dxm
