#include "Models/Shared/ClusterPower.h"

#include "Cache/Cache.h"
#include "Cache/Turn.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ParameterMap.h"
#include "Framework/SerializationInterface.h"
#include "Models/Cluster.h"
#include "Models/Products/ProductRegisters.h"
#include "Models/Shared/CacheFlushUnit.h"
#include "Models/Shared/PYXModule.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <utility>

namespace {

constexpr std::uint32_t offersToGoOff = 1u << 0, wantsPower = 1u << 8, modeShift = 16, modeBits = 0xFFu << modeShift;
constexpr std::uint32_t allWays = 16;
constexpr cache::Cache::Maintenance flush{.cleans = true, .invalidates = true};

std::string nameOf(std::span<const kq::EnumName> names, std::uint32_t value)
{
    const auto found = std::ranges::find(names, value, &kq::EnumName::value);
    return found == names.end() ? "<unknown>" : found->name;
}

std::string powerName(std::uint32_t mode)
{
    return nameOf(PowerChannel::powerNames, mode);
}

std::string modeName(std::uint32_t mode)
{
    return nameOf(PowerChannel::operatingNames, mode);
}

}

// The operating modes of one generation of the shared unit, and the registers that control them.
struct ClusterPower::Design {
    struct Mode {
        std::int32_t ways = -1;  // how many ways of the cache have power; -1: there is no such mode
        std::uint32_t next = 0;  // the modes that may follow, a bit for each
    };
    const char *name, *powerControl, *powerDown; // the latter two are registers
    std::array<Mode, 8> modes;
    std::uint32_t lastMode;
    std::uint32_t (*wantedMode)(std::uint64_t powerControl); // the mode that software asks for, as the power channel reports it
    bool asksAfterReset; // reports the register's mode after a reset; otherwise only once software has written it

    static const Design mesko, lirra;
};

const ClusterPower::Design ClusterPower::Design::mesko{
    "Mesko", "CLUSTERPWRCTLR_EL1", "CLUSTERPWRDN_EL1",
    {{{0, 0b00010}, {4, 0b00101}, {8, 0b01010}, {12, 0b10100}, {16, 0b01000}}}, 4,
    [](std::uint64_t control) { const std::uint32_t mode = control >> 4 & 15; return mode < 8 ? 1u << mode : 0; }, false,
};
const ClusterPower::Design ClusterPower::Design::lirra{
    "Lirra", "IMP_CLUSTERPWRCTLR_EL1", "IMP_CLUSTERPWRDN_EL1",
    {{{0, 0b00010010}, {8, 0b00101001}, {}, {16, 0b10000010}, {0, 0b00100001}, {8, 0b10010010}, {}, {16, 0b00001000}}}, 7,
    [](std::uint64_t control) -> std::uint32_t { return (control >> 12 & 7 ? 3 : control >> 4 & 3) + (control >> 6 & 1) * 4; }, true,
};

static cache::Cache *withLines(cache::Cache *cache)
{
    return cache && cache->getConfiguration().geometry.sets ? cache : nullptr;
}

ClusterPower::ClusterPower(Cluster &cluster)
    : cluster(cluster)
    , unit(cluster.getSharedUnit())
    , level3(withLines(unit.getCache()))
    , cores(cluster.getMembers())
    , design(cluster.getUnitTraces() ? Design::lirra : Design::mesko)
    , defaultMode(cluster.getParameters().findNumber("default_opmode", 0u))
    , startsOn(cluster.getParameters().isOn("pchannel_treat_simreset_as_poreset"))
    , isDiagnosed(cluster.getParameters().isOn("diagnostics"))
    , coreSpeaksForCluster(cores.size() == 1 && cluster.getParameters().isOn("has_minimal_pyx") && cluster.getParameters().getUint32("l3cache-size") == 0)
    , operatingMode(defaultMode)
{
    if (level3) {
        flushUnit = new CacheFlushUnit(unit.colonQualifiedName("l3_flusher"), unit.getSimulationContext(), cluster.getDomain().getTurn(),
                                       [this] { level3->maintainAll(flush, cache::Cache::everySpace); });
        unit.addChild(flushUnit);
        flushUnit->enable.drive(true);
    }
    port.prequest.addBehaviour<&ClusterPower::onRequest>(this);
    for (const ClusterCore &core : cores) {
        core.power.wakeCluster = [this] { return wake(); };
        if (core.registers)
            core.registers->serve(design.powerControl, {.read = nullptr, .written = [this](std::uint64_t, CoreStateRuvel &) {
                                                            followSoftware();
                                                            report();
                                                        }});
    }
    unit.getTraces().addTraceSource(&powerChanged);
    unit.getTraces().addTraceSource(&operatingModeChanged);
    cluster.publishPeerPort("sci_m", coherency);
    if (!cluster.getParameters().isOn("has_internal_ppu_support"))
        cluster.publishPeerPort("pchannel_cluster", port);
    note("\nDefault operating mode: " + modeName(defaultMode));
}

// --- Requests

ClusterPower::Answer ClusterPower::onRequest(std::uint32_t request)
{
    const std::uint32_t wanted = request & 15, mode = request >> 4 & 15;
    note("setPowerState(): req_power_mode: " + powerName(wanted) + ", req_opmode: " + modeName(mode));
    note("setPowerState(): cur_power_mode: " + powerName(powerMode) + ", cur_opmode: " + modeName(operatingMode));
    if (wanted == Off)
        return switchOff();
    if (wanted == On)
        return powerMode == On ? changeMode(mode) : switchOn(mode);
    return deny("PREQ to an unhandled power mode: " + powerName(wanted) + ", only ON & OFF are supported");
}

// The controller can switch the cluster off once for each time that the cluster has offered it.
ClusterPower::Answer ClusterPower::switchOff()
{
    if (!std::exchange(hasOffered, false))
        return deny("PREQ to OFF without hint in PACTIVE, will DENY");
    if (isAnyCoreOn() || powerMode == Off)
        return deny("PREQ to OFF but either a CPU came online or cluster is already OFF");
    powerChanged.fire(powerMode, Off, active);
    tell(SystemCoherency::Action::Leave);
    powerMode = Off;
    setSwitchedOff(true);
    if (level3) // devices may have filled the cache since the last core was switched off
        cluster.getDomain().getTurn().doWhenFree([this] { level3->maintainAll(flush, cache::Cache::everySpace); });
    return kq::PChannel::Accept;
}

ClusterPower::Answer ClusterPower::switchOn(std::uint32_t mode)
{
    powerChanged.fire(powerMode, On, active);
    cluster.resetSharedRegisters();
    followReset();
    tell(SystemCoherency::Action::Join);
    powerMode = On;
    setSwitchedOff(false);
    operatingMode = mode;
    powerWays();
    active = (active & ~offersToGoOff) | wantsPower;
    report();
    return kq::PChannel::Accept;
}

void ClusterPower::setSwitchedOff(bool isOff)
{
    isSwitchedOff = isOff;
    unit.refuseDevices(dxm::PYXModule::SwitchedOff, isOff);
}

ClusterPower::Answer ClusterPower::changeMode(std::uint32_t mode)
{
    if (mode == operatingMode)
        return kq::PChannel::Accept;
    if (isDiagnosed && mode != static_cast<std::uint32_t>(std::bit_width((active & modeBits) >> modeShift)))
        unit.message("Operating mode requested is diffrent from the one presented in DEVPACTIVE", kq::Component::Warning);
    const bool isKnown = operatingMode < design.modes.size() && design.modes[operatingMode].ways >= 0;
    if (!isKnown)
        warnOfMode();
    if (!isKnown || !(design.modes[operatingMode].next >> mode & 1)) {
        unit.message("Operating mode requested does NOT obey the rule of incremental transition", kq::Component::Warning);
        return kq::PChannel::Deny;
    }
    operatingModeChanged.fire(operatingMode, mode, active);
    operatingMode = mode;
    powerWays();
    return kq::PChannel::Accept;
}

void ClusterPower::warnOfMode() const
{
    unit.message(std::string(design.name) + " only handle OPMODE_0 to " + modeName(design.lastMode) + ", ignoring " + modeName(operatingMode),
                 kq::Component::Warning);
}

// Ways without power lose their lines, and get no new ones.
void ClusterPower::powerWays()
{
    const std::int32_t ways = operatingMode < design.modes.size() ? design.modes[operatingMode].ways : -1;
    if (ways < 0)
        return warnOfMode();
    static constexpr const char *portions[] = {"SFONLY_ON", "ONE_FOURTH_ON", "HALF_ON", "THREE_FOURTH_ON", "FULL_ON"};
    note("powerdown_cache_portion: op_mode" + modeName(operatingMode));
    note(std::string("powerdown_cache_portion: cache_portion_on: ") + portions[ways / 4]);
    const std::uint32_t lockedWays = ~((1u << ways) - 1), last = allWays - 1;
    const bool isFull = ways == allWays;
    note("powerdown_cache_portion: lock_way_start: " + std::to_string(isFull ? 0 : ways) + ", lock_way_end: " + std::to_string(isFull ? 0 : last));
    char mask[16];
    std::snprintf(mask, sizeof mask, "%x", lockedWays);
    note(std::string("powerdown_cache_portion: lock_ways_mask : 0x") + mask);
    if (!level3)
        return;
    cluster.getDomain().getTurn().doWhenFree([this, ways, lockedWays] {
        for (std::uint32_t set = 0; set < level3->getLines().getGeometry().sets; ++set)
            for (std::uint32_t way = ways; way < allWays; ++way)
                level3->maintainSetWay(flush, set, way, cache::Cache::everySpace);
        level3->getLines().lockWays(lockedWays);
    });
}

// --- What the cluster tells the power controller

bool ClusterPower::isAnyCoreOn() const
{
    return std::ranges::any_of(cores, [](const ClusterCore &core) { return !core.power.isOff() && !core.state.isHeldInPowerOnReset(); });
}

bool ClusterPower::doesSoftwareObject() const
{
    return std::ranges::any_of(cores, [this](const ClusterCore &core) { return core.registers && core.registers->readByName(design.powerDown) & 1; });
}

void ClusterPower::coreSwitched(bool isOn)
{
    if (coreSpeaksForCluster)
        tell(isOn ? SystemCoherency::Action::Join : SystemCoherency::Action::Leave);
    if (isOn || isAnyCoreOn() || doesSoftwareObject())
        return;
    if (flushUnit) {
        flushUnit->request.drive(true);
        flushUnit->request.drive(false);
    }
    if (port.pactive.isUnconnected())
        return;
    hasOffered = true;
    active = (active & ~wantsPower) | offersToGoOff;
    report();
    note("l3FlushDone(): sent pactive: " + std::to_string(active));
}

bool ClusterPower::wake()
{
    if (!suppliesCores()) {
        active = (active & ~offersToGoOff) | wantsPower;
        report();
    }
    return suppliesCores();
}

void ClusterPower::followSoftware()
{
    const ProductRegisters *const registers = cores.front().registers;
    active = (active & ~modeBits) | (registers ? design.wantedMode(registers->readByName(design.powerControl)) << modeShift : 0);
}

void ClusterPower::followReset()
{
    active &= ~modeBits;
    if (design.asksAfterReset)
        followSoftware();
}

void ClusterPower::report()
{
    if (!port.pactive.isUnconnected())
        port.pactive(active);
}

void ClusterPower::tell(SystemCoherency::Action action)
{
    if (!coherency.doDownstreamAction.isUnconnected())
        coherency.doDownstreamAction({.action = action});
}

// --- Resets

void ClusterPower::reset()
{
    followReset();
    operatingMode = defaultMode;
    powerMode = startsOn ? On : Off;
    setSwitchedOff(false);
    note("simulationReset(): power mode: " + powerName(powerMode) + ", operating mode: " + modeName(operatingMode));
}

void ClusterPower::clusterResetChanged(bool isHeld)
{
    const bool wasInReset = std::exchange(isInReset, isHeld);
    if (isInReset == wasInReset)
        return report(); // no change, but a controller that has just switched the cluster on needs the report
    if (isInReset) {
        operatingMode = defaultMode;
        followReset();
        if (powerMode == On)
            tell(SystemCoherency::Action::Leave);
        powerMode = Off;
    } else {
        if (std::exchange(powerMode, On) == On)
            powerWays(); // the controller may have chosen another operating mode during the reset
        setSwitchedOff(false);
        active |= wantsPower;
        report();
    }
    note("resetChanged(): power mode: " + powerName(powerMode) + ", operating mode: " + modeName(operatingMode));
}

// --- Others

void ClusterPower::note(const std::string &text) const
{
    if (isDiagnosed)
        unit.message(text, kq::Component::Debug);
}

ClusterPower::Answer ClusterPower::deny(const std::string &reason) const
{
    note(reason);
    return kq::PChannel::Deny;
}

void ClusterPower::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("cluster_power");
    serializer.field("power_mode", &powerMode);
    serializer.field("operating_mode", &operatingMode);
    serializer.field("active", &active);
    serializer.field("has_offered", &hasOffered);
    serializer.field("is_in_reset", &isInReset);
    if (serializer.has("is_switched_off"))
        cp::fieldBy(serializer, "is_switched_off", isSwitchedOff, [this](bool isOff) { setSwitchedOff(isOff); });
    serializer.end_object("cluster_power");
}
