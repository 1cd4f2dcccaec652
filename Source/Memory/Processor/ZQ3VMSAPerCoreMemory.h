#pragma once

#include "Memory/VMSA/TLBInvalidateData.h"
#include "Memory/VMSA/VMSA.h"

#include <memory>
#include <vector>

namespace cache {
class Cache;
}
namespace qx {
class FastRAMSwitch;
}
class InnerShareableDomain;
class Korvex3ProcessorMemory;
class QXBus2WalkTransactionGenerator;

// What lies between the memory system of one core and the paths of its processor: the caches that others don't share, and
// the maintenance that concerns other cores.
class ZQ3VMSAPerCoreMemory final : private BroadcastTlbMaintenance {
public:
    ZQ3VMSAPerCoreMemory(Korvex3ProcessorMemory &owner, std::uint32_t core, const std::string &instanceName,
                         const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches,
                         const CoreFeatures &features,
                         const ZQ3VMSAPerCoreMemory *firstThread); // of the same core, whose caches it shares; null for itself

    ~ZQ3VMSAPerCoreMemory();

    VMSA &getVmsa() { return vmsa; }
    cache::Cache *getLevel1(bool isData) const { return isData ? own.data : own.instructions; }

private:
    // Or to the memory that models share, for what lies there
    void connect(qx::Bus &master, kq::Port &way);
    void addCaches(Korvex3ProcessorMemory &owner, const CoreCacheConfiguration &caches, std::uint32_t core);
    // What the cache does for this core
    void countWork(cache::Cache *cache, CountedEvent refill);
    void broadcastTlbInvalidate(const TLBInvalidateData &data) override;
    void broadcastUse(const AttributeConflicts::Use &use) override;

    InnerShareableDomain &domain;
    std::vector<std::unique_ptr<qx::FastRAMSwitch>> switches;
    QXBus2WalkTransactionGenerator *const walker; // belongs to the memory system
    VMSA vmsa;
    struct {
        cache::Cache *data = nullptr, *instructions = nullptr, *level2 = nullptr;
    } own; // whose state is modelled; children of the processor
};
