/*
 * Gives cores and devices their way to the cluster's bus and answers accesses to a few cluster
 * registers. The constructor settles the wiring once: with a modelled cache, each port gets its
 * own upstream port and the cache's downstream port leads to the bus, otherwise all ports lead
 * straight there. Register accesses carry the core's number and work on power state, which
 * simulationReset() sets back in part.
 */
#include "Models/Shared/PYXv1Module.h"

#include "Cache/Cache.h"
#include "Framework/ParameterMap.h"
#include "Models/Configuration/Caches.h"

namespace dxm {

// The revision goes into the upper four bits and the patch level into the lower: 2 and 1 give
// 0x21.
PYXv1Module::PYXv1Module(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores,
                         const kq::ParameterMap &parameters)
    : PYXBase(instanceName, context)
    , corePorts(std::make_unique<qx::Bus[]>(2 * cores))
    , revision(static_cast<std::uint8_t>((parameters.getUint32("cluster_revision_number") & 15) << 4
                                         | (parameters.getUint32("cluster_patch_level") & 15)))
{
    // This has to come before the ports are connected, as `connect` picks the target by whether
    // `cache` is null.
    if (parameters.getBool("dcache-state_modelled")) {
        const CacheDescriptor level3 = describeLevel3(parameters);
        cache = new cache::Cache(colonQualifiedName("l3_cache"), context, turn,
                                 {.geometry = level3.geometry(), .upstreamPorts = 2 * cores + 2, .latencies = level3.latencies});
        addChild(cache);
        kq::connectPorts(cache->findPort("downstream"), busMaster);
    }
    const auto connect = [this](qx::Bus &port, std::uint32_t number) { kq::connectPorts(port, cache ? cache->findPort("upstream", number) : busMaster); };
    for (std::uint32_t port = 0; port < 2 * cores; ++port) {
        connect(corePorts[port], port);
        publishPeerPortIndexed("qxbus_l3_s", corePorts[port], port);
    }
    // Devices follow the cores' ports: with 4 cores they are upstream numbers 8 and 9.
    connect(acceleratorPort, 2 * cores);
    connect(devicePort, 2 * cores + 1);
    publishPeerPort("acp_s", acceleratorPort);
    publishPeerPort("virtio_s", devicePort);
}

void PYXv1Module::simulationReset()
{
    corePower[0] = corePower[1] = 0;
    // The lower four bits survive: 0x03 becomes 0xF3.
    clusterPower |= 0xF0;
}

std::uint64_t PYXv1Module::readClusterRegister(std::uint16_t selector, std::uint32_t core)
{
    switch (selector & 0xFF) {
    case Revision: return revision;
    case CorePower: return (corePower[1] >> core % 32 & 1) << 1 | (corePower[0] >> core % 32 & 1);
    case ClusterPower: return clusterPower;
    default:
        message("Unexpected read access to cluster system register.", Error);
        return 0;
    }
}

void PYXv1Module::writeClusterRegister(std::uint16_t selector, std::uint64_t value, std::uint32_t core)
{
    switch (selector & 0xFF) {
    case Revision:
        break;
    case CorePower:
        // Only the calling core's bit changes in each entry. If core 3 writes 2, bit 3 is cleared
        // in entry 0 and set in entry 1.
        for (unsigned bit = 0; bit < 2; ++bit)
            corePower[bit] = (corePower[bit] & ~(1u << core % 32)) | static_cast<std::uint32_t>(value >> bit & 1) << core % 32;
        break;
    case ClusterPower:
        // Bit 3 is dropped, so 0xFF reads back as 0xF7.
        clusterPower = value & 0xF7;
        break;
    default:
        message("Unexpected write access to cluster system register.", Error);
    }
}

} // namespace dxm
