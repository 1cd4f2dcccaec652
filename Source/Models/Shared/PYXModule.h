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

    // Where all cores meet when the state of caches is modelled. It has lines when there is a level 3 cache. Null for a unit by itself.
    cache::Cache *getCache() { return cache; }
    void modelCaches();
    // While there is a reason, those at "acp_s" and "virtio_s" are refused.
    enum Refusal : std::uint8_t { SwitchedOff = 1, InReset = 2 };
    void refuseDevices(Refusal reason, bool holds);
    bool isInReset() const { return refusals & InReset; }
    // What some of the cores share on their way here. They are numbered from the first one on.
    void placeLevel2(cache::Cache &level2, std::uint32_t first, std::uint32_t count);
    // What trace tools hear of the unit.
    kq::ComponentTrace &getTraces() { return traces; }

    // Towards memory; published as "qxbus_m".
    qx::Bus busMaster;

private:
    bool isOfDevices(std::uint32_t port) const { return port >= 2 * cores; }
    // The port leads there, and no longer elsewhere.
    void lead(std::uint32_t port, kq::Port &target);
    // To memory
    kq::Port &wayFrom(std::uint32_t port);

    const std::uint32_t cores;
    std::unique_ptr<qx::Bus[]> corePorts; // "qxbus_l3_s", and those of devices
    std::vector<kq::Port *> targets;      // of these
    std::vector<qx::QXBusExclusiveMonitor *> monitors; // of devices, which have none; children
    cache::Cache *cache = nullptr;        // a child
    bool isCacheModelled = false;
    std::uint8_t refusals = 0;
    qx::QXBusMapper nowhere;              // refuses all
    kq::ComponentTrace traces;
};

} // namespace dxm
