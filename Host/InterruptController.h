#pragma once

#include "Bus/QXBusMapper.h"
#include "GIC/GICv3IRI.h"

#include <vector>

class Core;

namespace host {

// The platform's part of an interrupt controller whose CPU interfaces lie in the cores (GICDISABLE=0): its registers are
// on the way between the model and the rest of the bus, and the units of each core have their usual private interrupts.
class InterruptController {
public:
    // After the first reset, when the cores know their affinities.
    InterruptController(kq::SimulationContext *context, kq::Component &model, const std::vector<Core *> &cores);

    // What the model's bus is connected to, and what leads on from there.
    kq::Port &modelSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &busSide() { return mapper.findPort("qxbus_m", toBus); }
    // Where the controller reads its tables
    kq::Port &memorySide() { return controller.findPort("qxbus_m"); }
    GICv3::GICv3IRI &getComponent() { return controller; }

private:
    enum : std::uint32_t { toBus, toRegisters };

    std::uint32_t route(qx::RemapRequest &request);

    GICv3::GICv3IRI controller;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl mapperControl;
};

} // namespace host
