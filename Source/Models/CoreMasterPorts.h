#pragma once

#include "Bus/QXBusMapperControl.h"
#include "Models/ClusterUnit.h"

#include <cstdint>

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

    const std::uint32_t cores;
    kq::Component *const mapper; // a child of the cluster
    qx::QXBusMapperControl control;
};
