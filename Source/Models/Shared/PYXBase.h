#pragma once

#include "Bus/Bus.h"
#include "Framework/Component.h"

#include <memory>
#include <string>

namespace cache {
class Cache;
class Turn;
}
namespace kq {
class ParameterMap;
}

namespace dxm {

// How cores reach the registers of their cluster. The shared unit serves the port; the selector names
// the register, the core index is that of the accessing core in its cluster.
class PYXRegAccessChannel : public kq::Port {
public:
    PYXRegAccessChannel();

    kq::SlaveConnector<std::uint64_t(std::uint16_t selector, std::uint32_t core)> readClusterRegister;
    kq::SlaveConnector<void(std::uint16_t selector, std::uint64_t value, std::uint32_t core)> writeClusterRegister;
};

// The unit that the cores of a 64-bit cluster share: it stands between their memory systems and the
// cluster's bus, and holds the cluster's registers.
class PYXBase : public kq::Component {
public:
    PYXBase(const std::string &instanceName, kq::SimulationContext *context);

    virtual void simulationReset() = 0;
    // Where all cores meet when the state of caches is modelled; else null. It has lines when there is a level 3 cache.
    virtual cache::Cache *getCache() = 0;

    virtual std::uint64_t readClusterRegister(std::uint16_t selector, std::uint32_t core) = 0;
    virtual void writeClusterRegister(std::uint16_t selector, std::uint64_t value, std::uint32_t core) = 0;

    // Towards memory; published as "qxbus_m".
    qx::Bus busMaster;
    // Published as "cluster_sys_reg_access_channel".
    PYXRegAccessChannel registerChannel;
};

// The unit that the parameter "dxm_kind" asks for, "A" when absent. Throws when there is none of that
// kind. Each core gets two of the unit's ports "qxbus_l3_s": number n and, for instructions, n + cores. Devices that share
// memory with them have "acp_s" and "virtio_s". The turn is that of the cores' caches.
std::unique_ptr<PYXBase> createPYXModule(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores,
                                         const kq::ParameterMap &parameters);

} // namespace dxm
