#include "Core/Component/ProcessorParameters.h"

#include "Cache/Cache.h"
#include "Cache/LatencyNames.h"
#include "Core/Component/CacheSwitch.h"
#include "Core/Component/ProcessorCore.h"
#include "Features/CoreCacheConfiguration.h"
#include "Registry/ProcessorComponent.h"

#include <algorithm>
#include <optional>
#include <string>

// The parameters of a processor that debuggers read and change while it runs: settings of its cores, latencies of caches, and whether the
// state of caches is modelled, which can be switched on but not off again.

static std::uint64_t cache::Latencies::*findLevel3Latency(std::string_view name)
{
    constexpr std::string_view prefix = "l3cache-";
    return name.starts_with(prefix) ? cache::findLatency(name.substr(prefix.size())) : nullptr;
}

// The configured latency of one core's cache, whether or not the cache is modelled yet.
static std::uint64_t *findConfiguredLatency(CoreCacheConfiguration &caches, std::string_view name)
{
    const std::size_t dash = std::min(name.find('-'), name.size() - 1);
    const std::string_view prefix = name.substr(0, dash);
    const auto latency = cache::findLatency(name.substr(dash + 1));
    CacheDescriptor *const cache = prefix == "icache" || prefix == "l1_icache"     ? &caches.instructionCaches[0]
                                   : prefix == "dcache" || prefix == "l1_dcache"   ? &caches.dataCaches[0]
                                   : prefix == "l2cache" || prefix == "l2_cache" ? &caches.dataCaches[1]
                                                                                   : nullptr;
    return cache && latency ? &(cache->latencies.*latency) : nullptr;
}

// For a parameter that has caches modelled: true if these are instruction caches, false for data caches. Nothing for other parameters.
static std::optional<bool> findCacheSwitch(std::string_view name)
{
    if (!name.ends_with("cache-state_modelled"))
        return {};
    return name.starts_with("icache") || name.starts_with("l1_icache");
}

// Adds the parameters' values by the names that debuggers know. In a cluster of several kinds of core, parameters that all of them share
// are among those of the first kind.
static void addOfferedNames(kq::ParameterMap &values, const TargetInfoRegistryObject &model)
{
    for (const auto &[name, value] : values.subset("subcluster0"))
        if (!values.contains(name))
            values.set(name, value);
    model.addOfferedNames(values);
}

std::unique_ptr<ProcessorParameters> ProcessorParameters::create(ProcessorComponent &owner, const std::string &part, std::vector<ProcessorCore *> cores,
                                                                 cache::Cache *level3, kq::ParameterMap values, kq::Port &debugPort)
{
    const std::string &modelName = owner.getClusterConfiguration().modelName;
    const TargetInfoRegistryObject *const model = TargetInfoRegistry::findByName(modelName);
    if (!model)
        return nullptr;
    const kq::ParameterMap &all = owner.getClusterConfiguration().parameters;
    const ModelParts parts = model->getBuiltParts(modelName, std::max(model->matchName(modelName), owner.getNumCores()), all);
    auto own = std::ranges::find(parts, part, &ModelPart::instanceName);
    const bool isWithoutCluster = !parts.empty() && parts.front().component.type == std::string_view("Core");
    if (own == parts.end() && isWithoutCluster)
        own = parts.begin();
    if (own == parts.end())
        return nullptr;
    if (isWithoutCluster) // there is no cluster: its parameters belong to the core
        for (const auto &[name, value] : all)
            if (!values.contains(name))
                values.set(name, value);
    addOfferedNames(values, *model);
    for (std::uint32_t kind = 0; kind < owner.getNumSubclusters(); ++kind)
        if (const auto *const ofKind = TargetInfoRegistry::findByName(all.valueOrEmpty("subcluster" + std::to_string(kind) + ".cpu_type")))
            ofKind->addOfferedNames(values);
    for (const ParameterRow &row : own->parameters)
        if (!values.contains(row.name))
            values.set(row.name, all.contains(row.name) ? all.valueOrEmpty(row.name) : row.type == zorvane::ParameterType::String ? row.defaultString : std::to_string(row.defaultValue));
    return std::unique_ptr<ProcessorParameters>(new ProcessorParameters(owner, *own, std::move(cores), level3, values, debugPort));
}

ProcessorParameters::ProcessorParameters(ProcessorComponent &owner, const ModelPart &part, std::vector<ProcessorCore *> cores, cache::Cache *level3,
                                         const kq::ParameterMap &values, kq::Port &debugPort)
    : ComponentRuntimeParameters(part.parameters, values, debugPort, owner)
    , targetInfo(part.makeTargetInfo())
    , owner(owner)
    , cores(std::move(cores))
    , level3(level3)
    , unused(values)
{
}

bool ProcessorParameters::getRuntimeValue(const std::string &name, std::int64_t &number, std::string &)
{
    const CoreCacheConfiguration &caches = owner.getCoreCaches(0);
    if (const auto ofInstructions = findCacheSwitch(name))
        number = *ofInstructions ? caches.modelsInstructionCaches : caches.modelsDataCaches;
    else if (const auto latency = findLevel3Latency(name); latency && level3)
        number = static_cast<std::int64_t>(level3->getLatencies().*latency);
    else if (const auto value = cores.front()->getRuntimeParameter(name))
        number = static_cast<std::int64_t>(*value);
    else if (const std::uint64_t *const configured = findConfiguredLatency(owner.getCoreCaches(indexOf(*cores.front())), name))
        number = static_cast<std::int64_t>(*configured);
    else if (unused.contains(name))
        number = unused.getInt64(name);
    else
        return false;
    return true;
}

bool ProcessorParameters::setRuntimeValue(const std::string &name, std::int64_t number, const std::string &)
{
    const std::uint64_t value = static_cast<std::uint64_t>(number);
    if (const auto ofInstructions = findCacheSwitch(name))
        return switchCacheModelling(*ofInstructions, value != 0);
    if (const auto latency = findLevel3Latency(name); latency && level3) {
        level3->setLatency(latency, value);
        return true;
    }
    bool isKnown = false;
    for (ProcessorCore *const core : cores) {
        isKnown |= core->setRuntimeParameter(name, value);
        if (std::uint64_t *const latency = findConfiguredLatency(owner.getCoreCaches(indexOf(*core)), name)) {
            *latency = value;
            isKnown = true;
        }
    }
    if (isKnown)
        return true;
    if (!unused.contains(name))
        return false;
    unused.set(name, value);
    return true;
}

std::uint32_t ProcessorParameters::indexOf(const ProcessorCore &core) const
{
    const auto &all = owner.getCores();
    return static_cast<std::uint32_t>(std::ranges::find(all, &core, &std::unique_ptr<ProcessorCore>::get) - all.begin());
}

bool ProcessorParameters::switchCacheModelling(bool ofInstructions, bool isOn)
{
    const CoreCacheConfiguration &caches = owner.getCoreCaches(0);
    const bool wasOn = ofInstructions ? caches.modelsInstructionCaches : caches.modelsDataCaches;
    if (isOn == wasOn)
        return true;
    auto *const processor = dynamic_cast<CacheSwitch *>(&owner);
    if (isOn && processor)
        processor->modelCaches(!ofInstructions, ofInstructions);
    else if (!isOn)
        owner.message("setCacheStateModelled() behaviour ignored. Cache state modelling can only be switched from off to on at runtime", kq::Component::Warning);
    return isOn && processor;
}
