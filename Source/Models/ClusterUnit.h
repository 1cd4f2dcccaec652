#pragma once

#include <cstdint>
#include <string_view>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ClockSignal;
}

// A part of a cluster that only some have: debug logic, monitors, power control, further buses. Its constructor gets the cluster,
// publishes its ports there, and takes its place on the ways to memory (BusWay). The cluster owns its units and tells them what
// happens to it, in the order in which they were added.
class ClusterUnit {
public:
    ClusterUnit() = default;
    ClusterUnit(const ClusterUnit &) = delete;
    ClusterUnit &operator=(const ClusterUnit &) = delete;
    virtual ~ClusterUnit() = default;

    // With the whole simulation, after the cores.
    virtual void reset() {}
    virtual void serialize(cp::SerializationInterface &) {}

    // --- Other events, which few wait for
    virtual void interconnect(kq::ClockSignal &) {} // of the cores
    virtual void peripheralBaseChanged(std::uint64_t) {}
    virtual void coreResetChanged(std::uint32_t /* core */, bool /* isHeld */) {}
    virtual void resetInputChanged(std::uint32_t /* core */) {} // one of those that say how the core is after a reset
    virtual void coreSwitched(bool /* isOn */) {}
    virtual void clusterResetChanged(bool /* isHeld */) {}
    virtual void registersReset() {} // those that cores share
    virtual void cachesModelled() {} // from now on
    // What can be changed while the cluster runs; false for names that aren't the unit's.
    virtual bool setOption(std::string_view /* name */, const char * /* value */) { return false; }
};
