#include "Registry/TargetInfo.h"

#include "Framework/Version.h"
#include "Registry/CpuProfile.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

zorvane::OskiTargetInfo_t ModelPart::makeTargetInfo() const
{
    zorvane::OskiTargetInfo_t record;
    zorvane::copyText(record.componentName, component.name.c_str());
    zorvane::copyText(record.instanceName, instanceName.empty() ? component.instanceName.c_str() : instanceName.c_str());
    zorvane::copyText(record.version, component.version ? component.version : quorinVersion);
    zorvane::copyText(record.description, component.description.c_str());
    zorvane::copyText(record.componentType, component.type);
    record.executesSoftware = component.executesSoftware;
    record.parameterCount = parameters.size();
    return record;
}

TargetInfoEntry::TargetInfoEntry(const ModelPart &part)
    : targetInfo(part.makeTargetInfo())
    , instanceName(part.instanceName)
{
    parameters.reserve(part.parameters.size());
    for (const ParameterRow &row : part.parameters)
        parameters.push_back(row.makeRecord(parameters.size()));
}

void TargetInfoRegistryObject::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    for (const ModelPart &part : getParts(modelName, matchName(modelName)))
        completion.add(part.instanceName, part.parameters);
}

void TargetInfoRegistryObject::addOfferedNames(kq::ParameterMap &parameters) const
{
    if (const CpuProfile *const profile = getProfile())
        profile->addOfferedNames(parameters);
}
