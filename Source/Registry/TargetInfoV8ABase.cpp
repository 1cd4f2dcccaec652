#include "Registry/TargetInfoV8ABase.h"

#include "Registry/CpuProfile.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterGroups.h"
#include "Registry/SubUnitEntries.h"

#include <algorithm>
#include <set>
#include <string_view>

// Some parameters stand in several groups.
static void appendGroups(std::vector<const OskiParameter *> &rows, std::initializer_list<ParameterGroupId> groups)
{
    std::set<std::string_view> names;
    for (const OskiParameter *row : rows)
        names.insert(row->info.name);
    for (const auto group : groups)
        for (const OskiParameter &row : getParameterGroup(group))
            if (names.insert(row.info.name).second)
                rows.push_back(&row);
}

TargetInfoV8ABase::Texts TargetInfoV8ABase::getTexts() const
{
    const std::string name = getBaseName();
    std::string words = name;
    std::ranges::replace(words, '_', ' ');
    return {"Cluster_" + name, words + " Cluster JX model", name, words + " JX model"};
}

std::uint32_t TargetInfoV8ABase::matchName(const std::string &modelName) const
{
    const std::string baseName = getBaseName();
    if (modelName == baseName)
        return getDefaultCores();
    for (std::uint32_t size = 1; size <= getCoreRange().maximum; ++size)
        if (hasSize(size) && modelName == baseName + "x" + std::to_string(size))
            return size;
    return 0;
}

OskiParameter TargetInfoV8ABase::describeCoreCount() const
{
    const CoreRange range = getCoreRange();
    return {"NUM_CORES", zorvane::ParameterType::Integer, "Number of cores per cluster", false, range.minimum, range.maximum, range.byDefault, ""};
}

void TargetInfoV8ABase::completeParameters(ParameterCompletion &completion, const std::string &modelName) const
{
    using enum ParameterGroupId;
    const std::uint32_t coresOfName = matchName(modelName);
    if (!isBaseName(modelName))
        completion.parameters.set("NUM_CORES", coresOfName);
    completion.add("", describeCoreCount().info);
    for (const auto group : {RasAndAborts, CoreArchitecture, L3MpamPortions, L3MpamBwAllocation, L3MpamMonitors, Multiprocessor, ClusterCommon,
                             PyxenCluster, PyxenInterconnect, PyxenMinimal, Version9, UnlistedCluster})
        completion.add("", getParameterGroup(group));
    if (getProfile())
        completion.add("", getParameterGroup(ClusterRevision));
    if (!hasSharedUnit())
        completion.add("", getParameterGroup(L2Cache));

    // A host may give values to cores that the name promises but the number leaves out.
    const std::uint32_t cores = std::max(coresOfName, completion.parameters.getUint32("NUM_CORES"));
    for (std::uint32_t core = 0; core < cores; ++core) {
        const std::string name = "cpu" + std::to_string(core);
        for (const auto group : {CoreAArch64Options, CoreCommon, UnlistedCore})
            completion.add(name, getParameterGroup(group));
        if (hasSharedUnit())
            completion.add(name, getParameterGroup(L2Cache));
        completion.allow(name, getParameterGroup(CoreIdentification));
    }
}

void TargetInfoV8ABase::getParameters(TargetInfoEntries &entries, const std::string &modelName, std::uint32_t coreCount) const
{
    const OskiParameter numCores = describeCoreCount();
    using enum ParameterGroupId;
    const Texts texts = getTexts();
    const ComponentDescription cluster{texts.clusterName.c_str(), "", texts.clusterDescription.c_str(), "Cluster"};
    const ComponentDescription core{texts.coreName.c_str(), "core", texts.coreDescription.c_str(), "Core", true};

    std::vector<const OskiParameter *> clusterRows;
    if (isBaseName(modelName))
        clusterRows.push_back(&numCores);
    appendGroups(clusterRows, {RasAndAborts, CoreArchitecture});
    if (!hasSharedUnit())
        appendGroups(clusterRows, {L2Cache, L3MpamPortions, L3MpamBwAllocation, L3MpamMonitors});
    appendGroups(clusterRows, {Multiprocessor, ClusterCommon});
    if (getProfile())
        appendGroups(clusterRows, {ClusterRevision, PyxenCluster});
    const OskiParameter lockStep("enable_lock_step", zorvane::ParameterType::Bool, "Enable Lock Step Mode", false, 0, 1, 0, "");
    if (getProfile() && getProfile()->findRow(lockStep.info.name, ""))
        clusterRows.push_back(&lockStep);
    if (hasVersion9Parameters())
        appendGroups(clusterRows, {Version9});
    entries.push_back(std::make_unique<TargetInfoEntry>(cluster, "", clusterRows, getProfile()));

    std::vector<const OskiParameter *> coreRows;
    if (hasSharedUnit())
        appendGroups(coreRows, {L2Cache});
    appendGroups(coreRows, {CoreAArch64Options, CoreCommon});
    for (std::uint32_t i = 0; i < coreCount; ++i)
        entries.push_back(std::make_unique<TargetInfoEntry>(core, "cpu" + std::to_string(i), coreRows, getProfile()));

    addCacheEntries(entries, coreCount);
    addInstructionTlbEntries(entries, coreCount);
    addDataTlbEntries(entries, coreCount);
}

std::unique_ptr<kq::Component> TargetInfoV8ABase::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    parameters.set("cpu_type", getBaseName());
    if (hasSharedUnit()) {
        parameters.set("memory.force_l2_per_core", true);
        parameters.set("dxm_kind", "B");
        parameters.set("has_per_core_clocks", true);
    }
    return std::make_unique<QorRuvelCluster>(instanceName, context, parameters, makeCore);
}
