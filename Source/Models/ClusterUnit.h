#pragma once

#include <cstdint>
#include <string_view>

namespace cp {
class SerializationInterface;
}
namespace kq {
class ClockSignal;
}

// A part of a cluster that only some clusters have: debug logic, monitors, power control, further buses. Its constructor gets the cluster,
// publishes the unit's ports there, and inserts the unit into the ways to memory (BusWay). The cluster owns its units and tells them of
// events, in the order in which they were added.
class ClusterUnit {
public:
    ClusterUnit() = default;
    ClusterUnit(const ClusterUnit &) = delete;
    ClusterUnit &operator=(const ClusterUnit &) = delete;
    virtual ~ClusterUnit() = default;

    // The whole simulation is reset. The cores have been already.
    virtual void reset() {}
    virtual void serialize(cp::SerializationInterface &) {}

    // --- Events that few units need
    virtual void interconnect(kq::ClockSignal &) {} // the platform has connected its ports; the clock is the cores'
    virtual void peripheralBaseChanged(std::uint64_t) {}
    virtual void coreResetChanged(std::uint32_t /* core */, bool /* isHeld */) {}
    virtual void resetInputChanged(std::uint32_t /* core */) {} // an input that the core reads when it is reset
    virtual void coreSwitched(bool /* isOn */) {}
    virtual void clusterResetChanged(bool /* isHeld */) {}
    virtual void registersReset() {} // the registers that cores share are reset
    virtual void cachesModelled() {} // the state of more caches is modelled from now on
    // Sets an option that can change while the cluster runs; false for names that aren't the unit's.
    virtual bool setOption(std::string_view /* name */, const char * /* value */) { return false; }
};
