#pragma once

#include "Framework/ParameterMap.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <memory>
#include <string>
#include <vector>

class ProcessorComponent;
class ProcessorCore;
namespace cache {
class Cache;
}

// The parameters of one core, or those that the cores of a cluster share, for debuggers. What can change does so on every core,
// or in the cache that all share.
class ProcessorParameters final : public kq::ComponentRuntimeParameters {
public:
    // The part is "cpu0" and so on, or empty for the cluster itself. Null when its model doesn't describe it.
    static std::unique_ptr<ProcessorParameters> create(ProcessorComponent &owner, const std::string &part, std::vector<ProcessorCore *> cores,
                                                       cache::Cache *level3, kq::ParameterMap values, kq::Port &debugPort);

    const zorvane::OskiTargetInfo_t targetInfo;

private:
    ProcessorParameters(ProcessorComponent &owner, const ModelPart &part, std::vector<ProcessorCore *> cores, cache::Cache *level3,
                        const kq::ParameterMap &values, kq::Port &debugPort);

    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    bool switchCaches(bool ofInstructions, bool isOn);
    std::uint32_t indexOf(const ProcessorCore &core) const; // among those of the owner

    ProcessorComponent &owner;
    const std::vector<ProcessorCore *> cores;
    cache::Cache *const level3; // null unless its state is modelled
    kq::ParameterMap unused;    // what has no effect here keeps its value nevertheless
};
