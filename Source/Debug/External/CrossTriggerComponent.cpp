#include "Debug/External/CrossTriggerComponent.h"

#include "Framework/ParameterMap.h"

CrossTriggerComponent::CrossTriggerComponent(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : Component(instanceName, context)
    , matrix(parameters.getUint32("number-of-channels"), parameters.getBool("has_CTIAUTHSTATUS"))
{
    for (std::uint32_t core = 0; core < maxCores; ++core) {
        ports[core].getMatrix.addBehaviour<&CrossTriggerComponent::getMatrix>(this);
        publishPeerPortIndexed("cti", ports[core], core);
    }
}
