/*
 * Sends a core's accesses through a bus mapper whose output 0 is the common port and whose outputs
 * 1 to 8 belong to the cores, so that core 2 leaves by output 3.
 */
#include "Models/CoreMasterPorts.h"

#include "Bus/Bus.h"
#include "Bus/MasterNumber.h"
#include "Bus/QXBusMapper.h"
#include "Models/Cluster.h"

#include <algorithm>

static constexpr std::uint32_t maxCores = 8, common = 0, first = 1; // outputs of the mapper

CoreMasterPorts::CoreMasterPorts(Cluster &cluster)
    : cores(std::min<std::uint32_t>(cluster.getMembers().size(), maxCores))
    , mapper(new qx::QXBusMapper(cluster.colonQualifiedName("core_master_mapper"), cluster.getSimulationContext(), first + maxCores, {}))
{
    cluster.addChild(mapper);
    kq::connectPorts(mapper->findPort("control"), control);
    control.remap.addBehaviour<&CoreMasterPorts::route>(this);
    for (std::uint32_t core = 0; core < maxCores; ++core) {
        kq::Port &port = mapper->findPort("qxbus_m", first + core);
        cluster.publishPeerPortIndexed("qxbus_core_m", port, core);
        cluster.getDomain().addMasterPort(static_cast<qx::Bus &>(port));
    }
    cluster.toMemory.insert(mapper->findPort("qxbus_s"), mapper->findPort("qxbus_m", common));
}

std::uint32_t CoreMasterPorts::route(qx::RemapRequest &request)
{
    request.allowDirectAccess = true;
    const std::uint32_t core = qx::getCoreOfMaster(request.attributes.masterId);
    // Masters beyond the counted cores, such as core 8 and up, share the common port.
    if (core >= cores)
        return common;
    // Looked up on each request, so the choice follows the port's present connection.
    return static_cast<qx::Bus &>(mapper->findPort("qxbus_m", first + core)).read.isUnconnected() ? common : first + core;
}
