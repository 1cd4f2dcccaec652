#pragma once

#include "Bus/CoreWindow.h"
#include "Bus/MasterNumber.h"
#include "Framework/ClockSignal.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Models/Pravo32/GlobalTimer.h"
#include "Models/Pravo32/PeripheralClock.h"
#include "Models/Pravo32/Pravo32Traits.h"
#include "Models/Pravo32/PrivateTimer.h"
#include "Models/Pravo32/SnoopControlUnit.h"

#include <array>
#include <memory>
#include <vector>

class VGIC_Component;

// The units that cores without generic timers find at the cluster's peripheral base: the snoop control unit, the interrupt controller, a
// timer and a watchdog for each core, and a timer for all. Their ports are published on the cluster.
class PrivatePeripherals {
public:
    static constexpr std::uint32_t maxCores = 4;

    PrivatePeripherals(kq::Component &cluster, const kq::ParameterMap &parameters, Products model, const SnoopControlUnit::Kind &kind, qx::Bus &mainBus,
                       std::vector<CoreStateRuvel *> cores, VGIC_Component &controller);

    qx::CoreWindow &window(unsigned core) { return *windows[core]; }
    // Makes a window for other masters. One with a core's master number sees that core's units, any other one the first core's.
    qx::CoreWindow &addForOthers() { return add(byMaster); }
    SnoopControlUnit &getSnoopControl() { return snoopControl; }

    void interconnect(kq::ClockSignal &coreClock);
    void reset();
    // Called for each peripheral base that the platform sets: the units appear there, too, and stay at the earlier ones.
    void addPlace(std::uint64_t base);
    void serialize(cp::SerializationInterface &serializer);

private:
    static constexpr std::uint32_t size = 0x2000, byMaster = ~0u;

    // The owner of a window is the number of a core, or byMaster: then the master of each access decides whose units it reaches.
    qx::CoreWindow &add(std::uint32_t owner);
    std::uint32_t coreOf(std::uint32_t owner, const qx::MemoryAttributes *attributes) const
    {
        return owner == byMaster ? qx::findCoreOfMaster(attributes, static_cast<std::uint32_t>(privateTimers.size())) : owner;
    }

    void announceNewPlaces();
    void connectTimers();
    void publishPorts(kq::Component &cluster);
    void updateTimers();
    std::uint32_t route(qx::RemapRequest &request);
    qx::Tx_Result read(std::uint32_t owner, qx::ReadTransaction transaction) { return read(owner, transaction, false); }
    qx::Tx_Result debugRead(std::uint32_t owner, qx::ReadTransaction transaction) { return read(owner, transaction, true); }
    qx::Tx_Result read(std::uint32_t owner, const qx::ReadTransaction &transaction, bool isDebugger);
    qx::Tx_Result write(std::uint32_t owner, qx::WriteTransaction transaction);
    // Calls act with the registers of the unit at an offset, and returns its result. The interrupt controller isn't reached this way.
    template <class Act> bool withFrame(std::uint32_t core, std::uint32_t offset, const Act &act);

    void onPeripheralReset(kq::Signal::State level);
    void onSnoopControlReset(kq::Signal::State level);
    void onWatchdogReset(std::uint32_t core, kq::Signal::State level);
    void onFilterEnable(kq::Signal::State level) { snoopControl.filtersAtReset = level == kq::Signal::Set; }
    void onFilterStart(std::uint32_t window, std::uint32_t address) { snoopControl.windowsAtReset[window].start = address; }
    void onFilterEnd(std::uint32_t window, std::uint32_t address) { snoopControl.windowsAtReset[window].end = address; }
    void onPowerStatus(std::uint32_t core, std::uint32_t status) { snoopControl.setPowerStatusAtReset(core, status); }

    qx::Bus filteredBus, peripheralBus, fastBuses[maxCores]; // "qxbus_m1", "qxbus_mp", "qxbus_mfp0" and so on
    kq::Component &cluster;
    const Products model;
    VGIC_Component &controller;
    PeripheralClock clock;
    SnoopControlUnit snoopControl;
    GlobalTimer globalTimer;
    std::vector<std::unique_ptr<PrivateTimer>> privateTimers;
    std::vector<std::uint64_t> bases;
    const bool areReachable; // whether the cores see the units
    const bool failsBetweenUnits;
    std::vector<std::unique_ptr<qx::CoreWindow>> windows;

    kq::ClockSignal clockIn;                                      // "periphclk_in"; else the timers have the cores' clock
    kq::Signal peripheralReset, snoopControlReset, filterEnable;  // "periphreset", "scureset", "filteren"
    // "filterstart" and "filterend"; "mfilterstart", "pfilterstart", "fpfilterstart0" and their like of the R profile
    std::array<kq::ValuePort, SnoopControlUnit::windowCount> filterStarts, filterEnds;
    std::array<kq::Signal, maxCores> resetRequests, timerResets;  // of the watchdogs: "wdresetreq", "wdreset"
    std::array<kq::ValuePort, maxCores> powerInputs, powerOutputs; // "pwrctli", "pwrctlo"
};
