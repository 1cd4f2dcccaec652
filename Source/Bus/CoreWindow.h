#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <string>

namespace qx {

// On the way between a core and its bus: pages of the core's own, which others don't see. Whose they are answers
// `control` about each page and `device` about the registers.
class CoreWindow {
public:
    static constexpr std::uint32_t bus = 0, registers = 1; // where an access can go

    CoreWindow(const std::string &name, kq::SimulationContext *context, std::uint64_t size, unsigned log2MaxAccess = 2);

    QXBusMapperControl control;
    Device device; // addresses count from the page that `control` has chosen

    // What the core is connected to, and what is connected to its bus instead.
    kq::Port &coreSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &busSide() { return mapper.findPort("qxbus_m", bus); }
    // Another way to the registers alone.
    kq::Port &registerSide() { return slave.findPort("qxbus_s"); }

private:
    QXBusMapper mapper;
    BusSlave slave;
};

}
