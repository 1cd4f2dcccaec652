/*
 * Puts a bus slave behind a published port and sets it up, through its control port, as readable
 * and writable memory filled with a pattern.
 */
#include "Bus/CommonRAM.h"

namespace qx {

CommonRAM::CommonRAM(const std::string &instanceName, kq::SimulationContext *context, std::uint64_t requestedSize)
    : Component(instanceName, context), size(requestedSize & ~std::uint64_t{0xfff})
{
    publishPeerPort("qxbus_s", bus);
    if (size == 0)
        return;
    auto *memory = new BusSlave(colonQualifiedName("memory_slave"), context, size, 3);
    addChild(memory);
    bus.connectTo(memory->findPort("qxbus_s"));
    // Has to come before the calls below, which reach the slave through this connection.
    memoryControl.connectTo(memory->findPort("control"));
    memoryControl.setFillPattern(0xdfdfdfcf, 0xcfdfdfdf);
    memoryControl.setAccess(0, size, accessType::ReadWrite, accessMode::Memory);
}

} // namespace qx
