#pragma once

#include "Bus/Bus.h"
#include "Bus/BusSlave.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"

#include <string>

namespace qx {

// Registers in memory that only one core sees: sits between the core and its bus. The unit that owns the registers answers `control`, which
// asks for each page where its accesses go, and `device`, which gets the accesses to the registers.
class CoreWindow {
public:
    static constexpr std::uint32_t bus = 0, registers = 1; // the answers of `control`: where accesses go

    CoreWindow(const std::string &name, kq::SimulationContext *context, std::uint64_t size, unsigned log2MaxAccess = 2);

    QXBusMapperControl control;
    Device device; // addresses count from the page that `control` has chosen

    // The ports for the core, and for the bus that the core would otherwise be connected to.
    kq::Port &coreSide() { return mapper.findPort("qxbus_s"); }
    kq::Port &busSide() { return mapper.findPort("qxbus_m", bus); }
    // Leads to the registers alone, for others than the core.
    kq::Port &registerSide() { return slave.findPort("qxbus_s"); }

private:
    QXBusMapper mapper;
    BusSlave slave;
};

}
