/*
 * Supplies names, texts and parameter completion for the architecture's own models. The generation
 * picks the version 8 or the other variant, and completion runs the base class first, then the
 * implementation profile.
 */
#include "Registry/TargetInfoSarn.h"

#include "Models/ModelNames.h"
#include "Registry/ParameterCompletion.h"

#include <algorithm>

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

void TargetInfoSarn::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    // This copy must precede the base's completion, which adds parameters to the same map.
    // Afterwards, nobody could tell what the host gave.
    const kq::ParameterMap given = completion.parameters;
    TargetInfoV8ABase::completeParameters(completion, modelName);
    applyImplementationProfile(completion.parameters, given, completion.instanceName, generation, [&](const std::string &name) { return completion.hostNameOf(name); });
}

std::string TargetInfoSarnR::getBaseName() const
{
    return std::string(sarnV8RModelName);
}
