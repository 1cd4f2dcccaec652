#include "Debug/External/DebugBus.h"

DebugBus::Side::Side(const std::string &name, kq::SimulationContext *context)
    : slave(name, context, 0, 3)
{
    kq::connectPorts(slave.findPort("device"), device);
}

DebugBus::DebugBus(const std::string &name, kq::SimulationContext *context)
    : sides{{name + ".debugger", context}, {name + ".system", context}}
{
    for (const std::uint32_t requester : {DebugWindow::ExternalDebugger, DebugWindow::System}) {
        qx::Device &device = sides[requester].device;
        device.read.addOwnedBehaviour<&DebugBus::read>(this, requester);
        device.debugRead.addOwnedBehaviour<&DebugBus::debugRead>(this, requester);
        device.write.addOwnedBehaviour<&DebugBus::write>(this, requester);
        device.debugWrite.addOwnedBehaviour<&DebugBus::write>(this, requester);
    }
}
