#pragma once

#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <vector>

namespace kq {
class Component;
class PChannel;
}
class Cluster;

// The power policy units of a cluster: its own, then one for each core. The parameters are the cluster's; those that begin
// with "ppu_cluster." or, for example, "ppu0." are for one of them.
class PowerUnits {
public:
    // The units switch the cluster by this channel. They also switch its cores, unless the platform has units of its own for that.
    PowerUnits(Cluster &cluster, kq::PChannel &ofCluster);

    const std::vector<kq::Component *> &list() const { return units; }

private:
    void onPowerDown(std::uint32_t core, kq::Signal::State level);

    Cluster &cluster;
    std::vector<kq::Component *> units; // its children
    kq::Signal reset;                   // "cluster_nReset"
    std::array<kq::Signal, 16> powerDowns;
};
