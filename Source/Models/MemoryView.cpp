#include "Models/MemoryView.h"

#include "Bus/FastRAM.h"
#include "Framework/Component.h"
#include "Framework/SimulationContext.h"
#include "Framework/Version.h"

MemoryView::MemoryView(kq::Component &model, const std::string &name, qx::BusSlaveControl &contents, const ComponentDescription &description)
    : trace(name, quorinVersion)
    , debugInterface(model.getHierarchicalName() + "." + name, model.getSimulationContext() ? model.getSimulationContext()->getHostComponent() : nullptr, trace)
    , checkpoint(debugInterface, contents)
{
    debugInterface.describe({description, "", {}});
    debugInterface.registerInterface("CheckpointInterface0", 0, &checkpoint);
    model.registerOskiInterface(name.c_str(), &debugInterface);
}

std::unique_ptr<MemoryView> MemoryView::ofSharedMemory(kq::Component &model)
{
    const ComponentDescription description{"CommonRAM", "", "Memory that models share", "Other"};
    const std::shared_ptr<qx::FastRAM> memory = qx::FastRAM::get();
    qx::BusSlaveControl *const contents = memory ? memory->getContents() : nullptr;
    return contents ? std::make_unique<MemoryView>(model, "fastram", *contents, description) : nullptr;
}
