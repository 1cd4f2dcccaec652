#include "Core/Component/ProcessorParameters.h"

#include "Cache/Cache.h"
#include "Cache/LatencyNames.h"
#include "Core/Component/ProcessorCore.h"
#include "Registry/ProcessorComponent.h"

#include <algorithm>

static std::uint64_t cache::Latencies::*findLevel3Latency(std::string_view name)
{
    constexpr std::string_view prefix = "l3cache-";
    return name.starts_with(prefix) ? cache::findLatency(name.substr(prefix.size())) : nullptr;
}

std::unique_ptr<ProcessorParameters> ProcessorParameters::create(ProcessorComponent &owner, const std::string &part, std::vector<ProcessorCore *> cores,
                                                                 cache::Cache *level3, kq::ParameterMap values, kq::Port &debugPort)
{
    const std::string &modelName = owner.getClusterConfiguration().modelName;
    const TargetInfoRegistryObject *const model = TargetInfoRegistry::findByName(modelName);
    if (!model)
        return nullptr;
    const ModelParts parts = model->getParts(modelName, std::max(model->matchName(modelName), owner.getNumCores()));
    auto own = std::ranges::find(parts, part, &ModelPart::instanceName);
    if (own == parts.end() && parts.size() == 1) // a core without a cluster
        own = parts.begin();
    if (own == parts.end())
        return nullptr;
    model->addOfferedNames(values);
    return std::unique_ptr<ProcessorParameters>(new ProcessorParameters(owner, *own, std::move(cores), level3, values, debugPort));
}

ProcessorParameters::ProcessorParameters(ProcessorComponent &owner, const ModelPart &part, std::vector<ProcessorCore *> cores, cache::Cache *level3,
                                         const kq::ParameterMap &values, kq::Port &debugPort)
    : ComponentRuntimeParameters(part.parameters, values, debugPort, owner)
    , targetInfo(part.makeTargetInfo())
    , cores(std::move(cores))
    , level3(level3)
    , unused(values)
{
}

bool ProcessorParameters::getRuntimeValue(const std::string &name, std::int64_t &number, std::string &)
{
    if (const auto latency = findLevel3Latency(name); latency && level3)
        number = static_cast<std::int64_t>(level3->getLatencies().*latency);
    else if (const auto value = cores.front()->getRuntimeParameter(name))
        number = static_cast<std::int64_t>(*value);
    else if (unused.contains(name))
        number = unused.getInt64(name);
    else
        return false;
    return true;
}

bool ProcessorParameters::setRuntimeValue(const std::string &name, std::int64_t number, const std::string &)
{
    const std::uint64_t value = static_cast<std::uint64_t>(number);
    if (const auto latency = findLevel3Latency(name); latency && level3) {
        level3->setLatency(latency, value);
        return true;
    }
    bool isKnown = false;
    for (ProcessorCore *const core : cores)
        isKnown |= core->setRuntimeParameter(name, value);
    if (isKnown)
        return true;
    // Caches are there from the beginning or not at all.
    if (name.ends_with("-state_modelled") || !unused.contains(name))
        return unused.contains(name) && unused.getInt64(name) == number;
    unused.set(name, value);
    return true;
}
