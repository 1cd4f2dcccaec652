#include "Memory/Processor/ZQ3VMSAPerCoreMemory.h"

#include "Features/CoreFeatures.h"
#include "Memory/Processor/InnerShareableDomain.h"
#include "Memory/Processor/Korvex3ProcessorMemory.h"
#include "Memory/VMSA/QXBus2WalkTransactionGenerator.h"

ZQ3VMSAPerCoreMemory::ZQ3VMSAPerCoreMemory(Korvex3ProcessorMemory &owner, std::uint32_t core,
                                           const std::string &instanceName,
                                           const CoreMemoryConfiguration &configuration,
                                           const CoreCacheConfiguration &caches, const CoreFeatures &features)
    : domain(owner.getDomain())
    , walker(new QXBus2WalkTransactionGenerator(features.busMasterId()))
    , vmsa(instanceName, features, caches, configuration, std::unique_ptr<VMSAWalkTransactionGenerator>(walker))
{
    vmsa.setBroadcastPartner(this);
    vmsa.getExclusiveMonitor().setGlobalMonitor(&domain);
    domain.join(vmsa);
    vmsa.getBusPort(true)->connectTo(owner.getCoreDSidePort(core));
    vmsa.getBusPort(false)->connectTo(owner.getCoreISidePort(core));
    walker->getPort().connectTo(owner.getCoreDSidePort(core));
}

void ZQ3VMSAPerCoreMemory::broadcastTlbInvalidate(const TLBInvalidateData &data)
{
    domain.broadcastTlbInvalidate(vmsa, data);
}
