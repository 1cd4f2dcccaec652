#include "Registry/TargetInfo.h"

#include "Framework/Version.h"
#include "Registry/CpuProfile.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

TargetInfoEntry::TargetInfoEntry(const ComponentDescription &component, std::string instance, std::span<const OskiParameter *const> rows,
                                 const CpuProfile *profile)
    : instanceName(std::move(instance))
{
    zorvane::copyText(targetInfo.componentName, component.name);
    zorvane::copyText(targetInfo.instanceName, instanceName.empty() ? component.instanceName : instanceName.c_str());
    zorvane::copyText(targetInfo.version, quorinVersion);
    zorvane::copyText(targetInfo.description, component.description);
    zorvane::copyText(targetInfo.componentType, component.type);
    targetInfo.executesSoftware = component.executesSoftware;

    parameters.reserve(rows.size());
    for (const OskiParameter *row : rows) {
        zorvane::OskiParameterInfo_t parameter = row->info;
        if (!row->isAvailable() || (profile && !profile->publish(parameter, instanceName)))
            continue;
        parameters.push_back(parameter);
        parameters.back().id = parameters.size() - 1;
    }
    targetInfo.parameterCount = parameters.size();
}

static std::vector<const OskiParameter *> pointersTo(const std::vector<OskiParameter> &parameters)
{
    std::vector<const OskiParameter *> pointers;
    for (const OskiParameter &parameter : parameters)
        pointers.push_back(&parameter);
    return pointers;
}

TargetInfoEntry::TargetInfoEntry(const ComponentDescription &component, const std::vector<OskiParameter> &parameters)
    : TargetInfoEntry(component, "", pointersTo(parameters))
{
}

void TargetInfoRegistryObject::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    TargetInfoEntries entries;
    getParameters(entries, modelName, matchName(modelName));
    for (const auto &entry : entries)
        for (const auto &parameter : entry->parameters)
            completion.add(entry->instanceName, parameter);
}

void TargetInfoRegistryObject::addOfferedNames(kq::ParameterMap &parameters) const
{
    if (const CpuProfile *const profile = getProfile())
        profile->addOfferedNames(parameters);
}
