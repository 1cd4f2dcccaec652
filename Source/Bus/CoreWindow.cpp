/*
 * Wires a mapper to a bus slave, so that accesses which `control` assigns to the registers arrive
 * at `device`.
 */
#include "Bus/CoreWindow.h"

#include "Framework/ParameterMap.h"

namespace qx {

CoreWindow::CoreWindow(const std::string &name, kq::SimulationContext *context, std::uint64_t size, unsigned log2MaxAccess)
    : mapper(name + ".mapper", context, 2, {})
    , slave(name + ".bus_slave", context, size, log2MaxAccess)
{
    kq::connectPorts(mapper.findPort("control"), control);
    kq::connectPorts(mapper.findPort("qxbus_m", registers), slave.findPort("qxbus_s"));
    kq::connectPorts(slave.findPort("device"), device);
}

}
