#pragma once

#include "Core/Component/PowerChannel.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Models/ClusterUnit.h"
#include "Models/Shared/SystemCoherency.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class CacheFlushUnit;
class CoreStateRuvel;
class ProductRegisters;
namespace cache {
class Cache;
}
namespace kq {
class Component;
class ParameterMap;
}

// Lets a power controller switch a cluster off and on, and the ways of its level 3 cache in portions. The cluster says on
// the channel when it may go off: its cores are, software doesn't object, and the cache has been written back.
class ClusterPower final : public ClusterUnit {
public:
    struct Core {
        CoreStateRuvel &state;
        const PowerChannel &power;
        ProductRegisters *registers; // null when the core has none
    };
    // Messages are the unit's. The cache may be null.
    ClusterPower(kq::Component &unit, const kq::ParameterMap &parameters, cache::Cache *level3, std::vector<Core> cores);

    kq::PChannel port;                            // "pchannel_cluster"
    qx::SystemCoherencyInterfacePort coherency;   // "sci_m"

    // The cluster begins anew: its registers, too.
    std::function<void()> onReset = [] {};
    // Without power it refuses them.
    std::function<void(bool areAdmitted)> onDevicesAdmitted = [](bool) {};

    void publishTraceSources(kq::ComponentTrace &registry);
    void reset() override;
    // CLUSTERPWRCTLR has been written.
    void heedSoftware();
    void onResetInput(kq::Signal::State level);
    void onCoreSwitched(bool isOn);
    // For a core that is to go on. The cluster stays off when its controller won't have it choose for itself.
    bool wake();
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
    void powerWays();
    void warnOfMode() const;

    bool suppliesCores() const { return !isInReset && !isSwitchedOff; }
    bool isAnyCoreOn() const;
    bool doesSoftwareObject() const;
    void report();
    void tell(SystemCoherency::Action action);
    void note(const std::string &text) const;
    Answer deny(const std::string &reason) const;

    kq::Component &unit;
    cache::Cache *const level3;
    CacheFlushUnit *flushUnit = nullptr; // a child of the unit, with the cache
    const std::vector<Core> cores;
    const Design &design;
    const std::uint32_t defaultMode;
    const bool startsOn, isDiagnosed, coreSpeaksForCluster;

    std::uint32_t powerMode = Off, operatingMode;
    std::uint32_t active = 0; // as reported: a bit for each power mode, and from bit 16 on the operating mode that software wants
    bool hasOffered = false, isInReset = false, isSwitchedOff = false;
    PowerChannel::PowerTransitions powerChanged;
    PowerChannel::OperatingModeTransitions operatingModeChanged;
};
