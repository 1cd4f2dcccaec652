#pragma once

#include "Debug/OskiBase.h"
#include "Framework/ComponentTrace.h"

#include <memory>

class ProcessorComponent;
class ProcessorParameters;
namespace cache {
class Cache;
}

// What debuggers and plug-ins find of a cluster beside its cores.
class QorRuvelMPClusterOski final : public kq::OskiBase {
public:
    QorRuvelMPClusterOski(ProcessorComponent &cluster, kq::ComponentTrace &trace);
    ~QorRuvelMPClusterOski() override;

    void setTargetName(const char *name);
    // Null unless its state is modelled.
    void setLevel3(cache::Cache *cache) { level3 = cache; }

    zorvane::CAInterface *ObtainInterface(const char *name, std::uint32_t revision, std::uint32_t *found) override;
    Status OskiGetTargetInfo(zorvane::OskiTargetInfo_t *info) override;

private:
    ProcessorComponent &cluster;
    cache::Cache *level3 = nullptr;
    std::unique_ptr<ProcessorParameters> parameters; // from the first debugger on
};
