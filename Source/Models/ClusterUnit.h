#pragma once

#include <cstdint>

namespace cp {
class SerializationInterface;
}

// A part of a cluster that only some have and that has a state of its own: debug logic, monitors, power control, further buses.
// The cluster owns its units and tells them what happens to it, in the order in which they were added.
class ClusterUnit {
public:
    ClusterUnit() = default;
    ClusterUnit(const ClusterUnit &) = delete;
    ClusterUnit &operator=(const ClusterUnit &) = delete;
    virtual ~ClusterUnit() = default;

    // With the whole simulation, after the cores.
    virtual void reset() = 0;
    virtual void serialize(cp::SerializationInterface &serializer) = 0;

    // --- Other events, which few wait for
    virtual void peripheralBaseChanged(std::uint64_t) {}
    virtual void coreResetChanged(std::uint32_t /* core */, bool /* isHeld */) {}
    virtual void cachesModelled() {} // from now on
};
