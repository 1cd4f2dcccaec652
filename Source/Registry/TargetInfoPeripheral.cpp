#include "Registry/TargetInfoPeripheral.h"

#include "Framework/Component.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterRow.h"

ModelParts TargetInfoPeripheral::getParts(const std::string &, std::uint32_t) const
{
    return {{{facts.name, "", facts.description, facts.type, false, facts.version}, "", {facts.parameters.begin(), facts.parameters.end()}}};
}

void TargetInfoPeripheral::completeParameters(ParameterCompletion &completion, const std::string &) const
{
    completion.add("", facts.parameters);
    completion.allow("", facts.unlisted);
}

std::unique_ptr<kq::Component> TargetInfoPeripheral::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    return facts.create(context, instanceName, parameters);
}
