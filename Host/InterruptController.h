#pragma once

#include "Framework/Component.h"
#include "Host/TableMemory.h"

#include <memory>
#include <vector>

class Core;

namespace host {

// The platform's part of an interrupt controller whose CPU interfaces lie in the cores (GICDISABLE=0): its registers are
// on the way between the model and the rest of the bus, and the units of each core have their usual private interrupts.
class InterruptController {
public:
    // To be created after the first reset, when the cores know their affinities.
    InterruptController(kq::SimulationContext *context, kq::Component &model, const std::vector<Core *> &cores);

    // What the model's bus is connected to, and what leads on from there.
    kq::Port &modelSide() { return controller->findPort("qxbus_s"); }
    kq::Port &busSide() { return controller->findPort("qxbus_filtermiss_m"); }
    // Where the controller reads its tables
    kq::Port &memorySide() { return tables->memory; }
    kq::Component &getComponent() { return *controller; }

private:
    std::unique_ptr<kq::Component> controller;
    std::unique_ptr<TableMemory> tables;
};

} // namespace host
