#pragma once

#include "Bus/Bus.h"
#include "Framework/Component.h"
#include "Framework/Signal.h"

#include <string>
#include <vector>

class CPUBridgeInterfaceBase;
class ClusterConfiguration;
class ProcessorCore;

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
// cluster's bus, and holds the cluster's registers and power state.
class PYXBase : public kq::Component {
public:
    PYXBase(const std::string &instanceName, kq::Component &parent);

    // Called once, right after construction, with the cluster's parameters.
    virtual void configure(const kq::ParameterMap &parameters, ClusterConfiguration &cluster,
                           const std::vector<ProcessorCore *> &cores);
    virtual void simulationReset() = 0;

    virtual std::uint64_t readClusterRegister(std::uint16_t selector, std::uint32_t core) = 0;
    virtual void writeClusterRegister(std::uint16_t selector, std::uint64_t value, std::uint32_t core) = 0;

    virtual CPUBridgeInterfaceBase *getCPUBridgeInterface() { return nullptr; }

    // --- Ports, published under the names in quotes ------------------------------------------------

    qx::Bus acpIn;                          // "acp_s"
    qx::Bus virtioIn;                       // "virtio_s"
    qx::Bus busOut;                         // "qxbus_m", towards memory
    kq::Signal reset;
    kq::Signal broadcastInner;              // "broadcastinner" ...
    kq::Signal broadcastOuter;
    kq::Signal broadcastCacheMaintenance;   // "broadcastcachemain"
    kq::Signal broadcastPersist;
    kq::Signal broadcastAtomic;
    PYXRegAccessChannel registerChannel;    // "cluster_sys_reg_access_channel"

protected:
    // Which of the unit's options are on, from the parameters named alike.
    struct Broadcast {
        bool inner = false;
        bool outer = false;
        bool cacheMaintenance = false;
        bool persist = false;
        bool atomic = false;
        bool innerIsOuter = false;
    };

    std::uint32_t unitKind = 0;             // the letter of "dxm_kind" as a number, 0 for A
    std::uint32_t busType = 0;
    Broadcast broadcast;
    ClusterConfiguration *cluster = nullptr;
    const std::vector<ProcessorCore *> *cores = nullptr;
};

std::string unitKindLetter(std::uint8_t index);
std::int32_t unitKindIndex(const std::string &letter);

} // namespace dxm
