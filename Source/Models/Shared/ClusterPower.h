#pragma once

#include "Core/Component/PowerChannel.h"
#include "Framework/PChannel.h"
#include "Models/ClusterUnit.h"
#include "Models/Shared/SystemCoherency.h"

#include <cstdint>
#include <string>
#include <vector>

class CacheFlushUnit;
class Cluster;
struct ClusterCore;
namespace cache {
class Cache;
}
namespace dxm {
class PYXModule;
}

// Lets a power controller switch a cluster off and on, and the ways of its level 3 cache in portions. The cluster offers on its power
// channel to be switched off when its cores are off, software doesn't object, and the cache has been written back.
class ClusterPower final : public ClusterUnit {
public:
    explicit ClusterPower(Cluster &cluster);

    kq::PChannel port; // "pchannel_cluster", unless the cluster has a controller of its own

    void reset() override;
    void clusterResetChanged(bool isHeld) override;
    void coreSwitched(bool isOn) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    enum PowerMode : std::uint32_t { Off = 0, On = 8 };
    using Answer = kq::PChannel::presp_t;
    struct Design;

    Answer onRequest(std::uint32_t request);
    Answer switchOff();
    Answer switchOn(std::uint32_t mode);
    Answer changeMode(std::uint32_t mode);
    void setSwitchedOff(bool isOff);
    void followSoftware();
    void followReset();
    void powerWays();
    void warnOfMode() const;

    // Asks the controller for power, as a core wants to run. False if the cluster still has none.
    bool wake();
    bool suppliesCores() const { return !isInReset && !isSwitchedOff; }
    bool isAnyCoreOn() const;
    bool doesSoftwareObject() const;
    void report();
    void tell(SystemCoherency::Action action);
    void note(const std::string &text) const;
    Answer deny(const std::string &reason) const;

    Cluster &cluster;
    dxm::PYXModule &unit; // messages are printed in its name
    cache::Cache *const level3; // null without lines
    CacheFlushUnit *flushUnit = nullptr; // a child of the unit, with the cache
    const std::vector<ClusterCore> &cores;
    const Design &design;
    const std::uint32_t defaultMode;
    const bool startsOn, isDiagnosed, coreSpeaksForCluster;

    qx::SystemCoherencyInterfacePort coherency; // "sci_m"
    std::uint32_t powerMode = Off, operatingMode;
    std::uint32_t active = 0; // as reported: a bit for each power mode, and from bit 16 on the operating mode that software wants
    bool hasOffered = false, isInReset = false, isSwitchedOff = false;
    PowerChannel::PowerTransitions powerChanged;
    PowerChannel::OperatingModeTransitions operatingModeChanged;
};
