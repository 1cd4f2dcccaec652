#pragma once

#include "Framework/Component.h"

#include <cstdint>

class Cluster;
namespace kq {
class ParameterMap;
}

// The interrupt controller that clusters of real-time cores can bring. Its registers lie beside those of other private units;
// its inputs are ports of the cluster, and one more core can be connected from outside.
class RealTimeInterrupts {
public:
    static bool isWanted(const kq::ParameterMap &parameters);

    // Publishes the ports at the cluster, whose own the controller is connected to.
    explicit RealTimeInterrupts(Cluster &cluster);

    // Where some cores work in lock step with others, only these can be given the registers, and all follow the first core.
    static bool hasReachableRegisters(const kq::ParameterMap &parameters, std::uint32_t cores);
    kq::Port &registers() { return controller.findPort("qxbus_s"); }

private:
    void publishInputs(kq::Component &cluster, std::uint32_t core);

    kq::Component &controller; // a child of the cluster
};
