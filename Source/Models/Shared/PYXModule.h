#pragma once

#include "Bus/Bus.h"
#include "Bus/QXBusMapper.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"

#include <memory>
#include <string>
#include <vector>

namespace cache {
class Cache;
class Turn;
}
namespace kq {
class ParameterMap;
}
namespace qx {
class QXBusExclusiveMonitor;
}

namespace dxm {

// The unit that the cores of a 64-bit cluster share: it stands between their memory systems and the cluster's bus. Unless the
// state of caches is modelled, it passes the cores' accesses on as they are.
//
// Each core has two of the ports "qxbus_l3_s": number n and, for instructions, n + cores. Devices that share memory with them
// have "acp_s" and "virtio_s". The turn is that of the cores' caches.
class PYXModule : public kq::Component {
public:
    PYXModule(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores, const kq::ParameterMap &parameters);

    // The cache in which all cores meet when the state of caches is modelled. It only holds lines if there is a level 3 cache. Null for a
    // unit without a cluster.
    cache::Cache *getCache() { return cache; }
    void modelCaches();
    // Refuses the accesses of devices at "acp_s" and "virtio_s" while at least one reason holds.
    enum Refusal : std::uint8_t { SwitchedOff = 1, InReset = 2 };
    void refuseDevices(Refusal reason, bool holds);
    bool isInReset() const { return refusals & InReset; }
    // Inserts a level 2 cache that some of the cores share: `count` cores, from number `first` on.
    void placeLevel2(cache::Cache &level2, std::uint32_t first, std::uint32_t count);
    // What trace tools hear of the unit.
    kq::ComponentTrace &getTraces() { return traces; }

    // Towards memory; published as "qxbus_m".
    qx::Bus busMaster;

private:
    bool isOfDevices(std::uint32_t port) const { return port >= 2 * cores; }
    // Connects the port to a new target, and disconnects it from the old one.
    void lead(std::uint32_t port, kq::Port &target);
    // The way from a port to memory
    kq::Port &wayFrom(std::uint32_t port);

    const std::uint32_t cores;
    std::unique_ptr<qx::Bus[]> corePorts; // "qxbus_l3_s", and those of devices
    std::vector<kq::Port *> targets;      // where each of these ports leads
    std::vector<qx::QXBusExclusiveMonitor *> monitors; // exclusive monitors for devices, which have none themselves; children
    cache::Cache *cache = nullptr;        // a child
    bool isCacheModelled = false;
    std::uint8_t refusals = 0;
    qx::QXBusMapper nowhere;              // refuses all accesses
    kq::ComponentTrace traces;
};

} // namespace dxm
