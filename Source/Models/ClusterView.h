#pragma once

#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"

#include <cstdint>
#include <memory>
#include <string>

class ProcessorComponent;
class ProcessorParameters;
namespace cache {
class Cache;
}

// The debug interface of a cluster, beside those of its cores, or of one group of equal cores where a cluster has several.
class ClusterView final : public kq::OskiBase {
public:
    struct Group {
        std::string name; // empty for the whole cluster
        std::uint32_t first, count;
    };
    ClusterView(ProcessorComponent &cluster, kq::ComponentTrace &trace, Group group = {"", 0, ~0u});
    ~ClusterView() override;

    void setTargetName(const char *name);
    // Null unless the cache's state is modelled.
    void setLevel3(cache::Cache *cache) { level3 = cache; }

    zorvane::CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    Status OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info) override;

private:
    ProcessorComponent &cluster;
    const Group group;
    cache::Cache *level3 = nullptr;
    std::unique_ptr<ProcessorParameters> parameters; // made when the first debugger asks for them
};
