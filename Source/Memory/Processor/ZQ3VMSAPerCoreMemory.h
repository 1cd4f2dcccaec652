#pragma once

#include "Memory/VMSA/TLBInvalidateData.h"
#include "Memory/VMSA/VMSA.h"

class InnerShareableDomain;
class Korvex3ProcessorMemory;
class QXBus2WalkTransactionGenerator;

// What lies between the memory system of one core and the paths of its processor: the joins of its ports, and the
// maintenance that concerns other cores.
class ZQ3VMSAPerCoreMemory final : private BroadcastTlbMaintenance {
public:
    ZQ3VMSAPerCoreMemory(Korvex3ProcessorMemory &owner, std::uint32_t core, const std::string &instanceName,
                         const CoreMemoryConfiguration &configuration, const CoreCacheConfiguration &caches,
                         const CoreFeatures &features);

    VMSA &getVmsa() { return vmsa; }

private:
    void broadcastTlbInvalidate(const TLBInvalidateData &data) override;

    InnerShareableDomain &domain;
    QXBus2WalkTransactionGenerator *const walker; // belongs to the memory system
    VMSA vmsa;
};
