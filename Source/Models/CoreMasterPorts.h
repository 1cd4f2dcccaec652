#pragma once

#include "Bus/QXBusMapperControl.h"

#include <cstdint>
#include <vector>

namespace kq {
class Component;
}

// Some clusters have a master port for each core. What a core asks for leaves there, or by the common port where the platform has
// connected nothing.
class CoreMasterPorts {
public:
    // Publishes the ports at the cluster. Masters are the cores' numbers on the bus.
    CoreMasterPorts(kq::Component &cluster, std::vector<std::uint32_t> masters);

    kq::Port &coreSide();
    kq::Port &commonPort();

private:
    std::uint32_t route(qx::RemapRequest &request);

    const std::vector<std::uint32_t> masters;
    kq::Component *const mapper; // a child of the cluster
    qx::QXBusMapperControl control;
};
