/*
 * Builds the path from two entrances to the debug units. A mapper stamps each request with the
 * user flags of its entrance, the logger passes it on to the slave, and the device behind that
 * looks up the window for the address. The flags tell the window who is asking.
 */
#include "Debug/External/DebugBus.h"

#include "Debug/BusUnits.h"

static qx::QXBusLogger &addLogger(kq::Component &cluster, const char *name)
{
    auto *const logger = new LoggerComponent(cluster.colonQualifiedName(name), cluster.getSimulationContext());
    cluster.addChild(logger);
    return *logger;
}

DebugBus::Entrance::Entrance(const std::string &name, std::uint32_t userFlags, qx::QXBusLogger &logger)
    : userFlags(userFlags)
    , mapper(name, logger.getSimulationContext(), 1, {})
{
    control.remap.addBehaviour<&Entrance::mark>(this);
    kq::connectPorts(mapper.findPort("control"), control);
    // Both entrances join at the logger, behind their mappers, so it sees requests with the flags
    // already set.
    kq::connectPorts(mapper.findPort("qxbus_m"), logger.findPort("qxbus_s"));
}

std::uint32_t DebugBus::Entrance::mark(qx::RemapRequest &request)
{
    request.attributes.userWord = userFlags;
    return 0;
}

// The entrances must be in the order of DebugWindow::Requester, which port() uses as the index.
DebugBus::DebugBus(kq::Component &cluster, const char *name)
    : logger(addLogger(cluster, name))
    , slave(logger.getHierarchicalName() + ".slave", cluster.getSimulationContext(), 0, 3)
    , entrances{{logger.getHierarchicalName() + ".debugger", 1, logger}, {logger.getHierarchicalName() + ".system", 0, logger}}
{
    kq::connectPorts(logger.findPort("qxbus_m"), slave.findPort("qxbus_s"));
    kq::connectPorts(slave.findPort("device"), device);
    device.read.addBehaviour<&DebugBus::read>(this);
    device.debugRead.addBehaviour<&DebugBus::debugRead>(this);
    device.write.addBehaviour<&DebugBus::write>(this);
    device.debugWrite.addBehaviour<&DebugBus::write>(this);
}
