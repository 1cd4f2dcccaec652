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

// The parameters of one core, or those that the cores of a cluster share, for debuggers. A change at run time applies to each of these
// cores, or to the cache that they share.
class ProcessorParameters final : public kq::ComponentRuntimeParameters {
public:
    // The part is "cpu0" and so on, or empty for the cluster itself. Null when the model doesn't describe that part.
    static std::unique_ptr<ProcessorParameters> create(ProcessorComponent &owner, const std::string &part, std::vector<ProcessorCore *> cores,
                                                       cache::Cache *level3, kq::ParameterMap values, kq::Port &debugPort);

    const zorvane::OskiTargetInfo_t targetInfo;

private:
    ProcessorParameters(ProcessorComponent &owner, const ModelPart &part, std::vector<ProcessorCore *> cores, cache::Cache *level3,
                        const kq::ParameterMap &values, kq::Port &debugPort);

    bool getRuntimeValue(const std::string &name, std::int64_t &number, std::string &text) override;
    bool setRuntimeValue(const std::string &name, std::int64_t number, const std::string &text) override;

    bool switchCacheModelling(bool ofInstructions, bool isOn);
    std::uint32_t indexOf(const ProcessorCore &core) const; // in the owner's list of cores

    ProcessorComponent &owner;
    const std::vector<ProcessorCore *> cores;
    cache::Cache *const level3; // null unless its state is modelled
    kq::ParameterMap unused;    // parameters without effect here, which still keep the value that a debugger sets
};
