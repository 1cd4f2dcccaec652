#include "Registry/TargetInfoSarn.h"

#include "Framework/Component.h"
#include "Models/ModelNames.h"

std::string TargetInfoSarn::getBaseName() const
{
    return std::string(generation == ProductGeneration::Version8 ? sarnV8AModelName : sarnAModelName);
}

TargetInfoV8ABase::Texts TargetInfoSarn::getTexts() const
{
    if (generation == ProductGeneration::Version8)
        return {"Cluster_QORSarnv8-A_MP", "QORSarnv8-A Cluster JX model", "QORSarnv8-A_MP", "QORSarnv8-A MP JX model"};
    return {"Cluster_QOR_Sarn-A_MP", "QOR SarnvA Cluster JX model", "QOR_Sarn-A_MP", "QOR Sarn-A MP JX model"};
}

std::unique_ptr<kq::Component> TargetInfoSarn::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters,
                                                      const std::string &modelName, std::uint32_t coreCount) const
{
    applyImplementationProfile(parameters, instanceName, generation);
    return TargetInfoV8ABase::create(context, instanceName, parameters, modelName, coreCount);
}
