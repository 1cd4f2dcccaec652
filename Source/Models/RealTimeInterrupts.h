#pragma once

#include "Framework/Component.h"

#include <cstdint>

class Cluster;
namespace kq {
class ParameterMap;
}

// The interrupt controller that clusters of real-time cores can contain. Its registers lie beside those of other private units. Its inputs
// are ports of the cluster, and one core outside the cluster can be connected as well.
class RealTimeInterrupts {
public:
    static bool isWanted(const kq::ParameterMap &parameters);

    // Publishes the controller's ports at the cluster, and connects it to the cores.
    explicit RealTimeInterrupts(Cluster &cluster);

    // Whether the cores can reach the controller's registers. None can if some cores work in lock step, but the first doesn't.
    static bool hasReachableRegisters(const kq::ParameterMap &parameters, std::uint32_t cores);
    kq::Port &registers() { return controller.findPort("qxbus_s"); }

private:
    void publishInputs(kq::Component &cluster, std::uint32_t core);

    kq::Component &controller; // a child of the cluster
};
