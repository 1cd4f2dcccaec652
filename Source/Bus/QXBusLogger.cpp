#include "Bus/QXBusLogger.h"

namespace qx {

QXBusLogger::QXBusLogger(const std::string &instanceName, kq::SimulationContext *context) : Component(instanceName, context)
{
    auto *mapper = new QXBusMapper(colonQualifiedName("mapper"), context, 1, {});
    addChild(mapper);
    mapper->findPort("control").connectTo(control);
    slavePort.connectTo(mapper->findPort("qxbus_s"));
    mapper->findPort("qxbus_m").connectTo(masterPort);
    control.remap.addBehaviour<[](QXBusLogger *, RemapRequest &request) {
        request.noPageTranslation = true;
        request.allowDirectAccess = true;
        return std::uint32_t{0};
    }>(this);
    publishPeerPort("qxbus_s", slavePort);
    publishPeerPort("qxbus_m", masterPort);
}

} // namespace qx
