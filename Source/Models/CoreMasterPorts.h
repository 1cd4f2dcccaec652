#pragma once

#include "Bus/QXBusMapperControl.h"
#include "Models/ClusterUnit.h"

#include <cstdint>

class Cluster;
namespace kq {
class Component;
}

// Gives each core a master port of its own, which some clusters have. Its accesses leave there, or by the common port if the platform has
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
