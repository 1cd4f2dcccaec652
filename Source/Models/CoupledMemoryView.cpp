#include "Models/CoupledMemoryView.h"

#include "Framework/Component.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"
#include "Memory/PMSA/TightlyCoupledMemories.h"
#include "Registry/SubUnitEntries.h"

CoupledMemoryView::CoupledMemoryView(kq::Component &cluster, const std::string &name, TightlyCoupledMemories &memories, std::size_t memory)
    : trace(name, quorinVersion)
    , debugInterface(cluster.getHierarchicalName() + "." + name, cluster.getSimulationContext() ? cluster.getSimulationContext()->getHostComponent() : nullptr, trace)
    , checkpoint(debugInterface, memories.contents(memory))
{
    debugInterface.describe({coupledMemoryDescription, "", {}});
    debugInterface.registerInterface("CheckpointInterface0", 0, &checkpoint);
    cluster.registerOskiInterface(name.c_str(), &debugInterface);
}
