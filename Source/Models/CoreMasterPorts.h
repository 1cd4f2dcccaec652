#pragma once

#include "Bus/QXBusMapperControl.h"
#include "Models/ClusterUnit.h"

#include <cstdint>
#include <vector>

class Cluster;
namespace kq {
class Component;
}

// Some clusters have a master port for each core. What a core asks for leaves there, or by the common port where the platform has
// connected nothing.
class CoreMasterPorts final : public ClusterUnit {
public:
    explicit CoreMasterPorts(Cluster &cluster);

private:
    std::uint32_t route(qx::RemapRequest &request);

    std::vector<std::uint32_t> masters; // the cores' numbers on the bus
    kq::Component *const mapper; // a child of the cluster
    qx::QXBusMapperControl control;
};
