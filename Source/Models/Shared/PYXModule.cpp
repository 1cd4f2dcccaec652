// The unit between the cores of a cluster and its bus. It has the level 3 cache, and ports for devices that share memory with the cores,
// with an exclusive monitor at each.

#include "Models/Shared/PYXModule.h"

#include "Bus/QXBusExclusiveMonitor.h"
#include "Cache/Cache.h"
#include "Cache/Turn.h"
#include "Framework/PChannel.h"
#include "Framework/ParameterMap.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Framework/Version.h"
#include "Models/Configuration/Caches.h"
#include "Models/Shared/SystemCoherency.h"
#include "Registry/TargetInfoPeripheral.h"

#include <deque>
#include <utility>

namespace dxm {

namespace {

constexpr const char *endsOnOwnStore = "exclusive_monitor_clear_on_store_from_same_master", *endsOnOwnAtomic = "exclusive_monitor_clear_on_atomic_from_same_master",
                     *endsWithStore = "exclusive_monitor_clear_on_strex_success", *endsOnMismatch = "exclusive_monitor_clear_on_strex_address_mismatch";

bool isOnOrAbsent(const kq::ParameterMap &parameters, const char *name)
{
    return !parameters.contains(name) || parameters.isOn(name);
}

kq::ParameterMap describeMonitor(const kq::ParameterMap &parameters)
{
    const auto flag = [](bool isOn) { return isOn ? "1" : "0"; };
    return {{"enable_component", "1"}, {"number_of_monitors", "48"}, {"log2_granule_size", "6"}, {"shareability_domain", "3"}, {"monitor_access_level", "0"},
            {"match_secure_state", "1"}, {"match_access_width", "0"}, {"apply_access_width_criteria_to_non_excl_stores", "1"},
            {"clear_on_strex_address_mismatch", flag(isOnOrAbsent(parameters, endsOnMismatch))}, {"monitor_non_excl_stores", flag(parameters.isOn(endsOnOwnStore))},
            {endsOnOwnAtomic, flag(isOnOrAbsent(parameters, endsOnOwnAtomic))}};
}

}

PYXModule::PYXModule(const std::string &instanceName, kq::SimulationContext *context, cache::Turn &turn, std::uint32_t cores,
                     const kq::ParameterMap &parameters)
    : Component(instanceName, context)
    , cores(cores)
    , corePorts(std::make_unique<qx::Bus[]>(2 * cores + 2))
    , targets(2 * cores + 2)
    , nowhere(colonQualifiedName("nowhere"), context, 0, {})
    , traces("PYX", quorinVersion)
{
    registerOskiInterface("", &traces);
    control.populateOskiMap.addBehaviour<&PYXModule::populateOskiMap>(this);
    for (const char *const name : {"acp_monitor", "virtio_monitor"}) {
        monitors.push_back(new qx::QXBusExclusiveMonitor(colonQualifiedName(name), context, describeMonitor(parameters)));
        addChild(monitors.back());
        monitors.back()->watchOthers();
    }
    if (parameters.contains("l3cache-size")) {
        const CacheDescriptor level3 = describeLevel3(parameters);
        constexpr const char *parameter = "squash_iside_innerWTouterWT_to_non_cacheable";
        const std::uint32_t ofInstructions = parameters.isOn(parameter) ? ((1u << cores) - 1) << cores : 0;
        cache = new cache::Cache(colonQualifiedName("l3_cache"), context, turn,
                                 {.geometry = level3.geometry(), .upstreamPorts = 2 * cores + 2, .portsWithoutWriteThrough = ofInstructions,
                                  .portsOfDevices = std::uint64_t{3} << 2 * cores,
                                  .rulesOfDevices = {.isKeptAfterStore = !isOnOrAbsent(parameters, endsWithStore), .isKeptAfterMismatch = !isOnOrAbsent(parameters, endsOnMismatch),
                                                     .endsOnOwnStore = parameters.isOn(endsOnOwnStore), .endsOnOwnAtomic = isOnOrAbsent(parameters, endsOnOwnAtomic)},
                                  .latencies = level3.latencies, .isModelled = false});
        addChild(cache);
        kq::connectPorts(cache->findPort("downstream"), busMaster);
    }
    for (std::uint32_t port = 0; port < 2 * cores; ++port)
        publishPeerPortIndexed("qxbus_l3_s", corePorts[port], port);
    publishPeerPort("acp_s", corePorts[2 * cores]);
    publishPeerPort("virtio_s", corePorts[2 * cores + 1]);
    for (std::uint32_t port = 0; port < monitors.size(); ++port)
        kq::connectPorts(corePorts[2 * cores + port], monitors[port]->findPort("qxbus_s"));
    publishPeerPort("qxbus_m", busMaster);
    for (std::uint32_t port = 0; port < targets.size(); ++port)
        lead(port, busMaster);
    if (modelsDataCaches(parameters))
        modelCaches();
}

void PYXModule::lead(std::uint32_t port, kq::Port &target)
{
    kq::Port &way = isOfDevices(port) ? monitors[port - 2 * cores]->findPort("qxbus_m") : corePorts[port];
    if (targets[port])
        way.disconnectFrom(*targets[port]);
    targets[port] = &target;
    kq::connectPorts(way, target);
    if (isOfDevices(port))
        monitors[port - 2 * cores]->wayChanged();
}

kq::Port &PYXModule::wayFrom(std::uint32_t port)
{
    return isOfDevices(port) && refusals ? nowhere.findPort("qxbus_s") : isCacheModelled ? cache->findPort("upstream", port) : busMaster;
}

void PYXModule::modelCaches()
{
    cache->model();
    isCacheModelled = true;
    for (qx::QXBusExclusiveMonitor *const monitor : monitors)
        monitor->leaveCachedMemory();
    for (std::uint32_t port = 0; port < targets.size(); ++port)
        lead(port, wayFrom(port));
}

void PYXModule::refuseDevices(Refusal reason, bool holds)
{
    const std::uint8_t before = std::exchange(refusals, holds ? refusals | reason : refusals & ~reason);
    if (!before == !refusals)
        return;
    for (std::uint32_t port = 2 * cores; port < targets.size(); ++port)
        lead(port, wayFrom(port));
}

void PYXModule::placeLevel2(cache::Cache &level2, std::uint32_t first, std::uint32_t count)
{
    for (std::uint32_t core = 0; core < count; ++core) {
        lead(first + core, level2.findPort("upstream", core));
        lead(cores + first + core, level2.findPort("upstream", count + core));
    }
    kq::connectPorts(level2.findPort("downstream"), cache->findPort("upstream", first));
}

} // namespace dxm

namespace {

struct OwnTurn {
    explicit OwnTurn(kq::SimulationContext *context) : turn(context) {}
    cache::Turn turn;
};

// The shared unit as a component of its own, for platforms that connect cores to it from outside. It passes on the accesses of eight cores,
// with two ports for each, and of devices. The ports that are published here only exist so that platforms can connect them.
class LoneUnit final : OwnTurn, public dxm::PYXModule {
public:
    static constexpr std::uint32_t cores = 8, mostCores = 16, mostInputs = 26, peripheralRanges = 4;
    LoneUnit(const std::string &instanceName, kq::SimulationContext *context)
        : OwnTurn(context)
        , PYXModule(instanceName, context, turn, cores, kq::ParameterMap{{"dcache-state_modelled", "0"}})
    {
        for (const char *const name : {"reset", "broadcastinner", "broadcastouter", "broadcastcachemain", "broadcastpersist", "broadcastatomic", "defaultmp_port", "imprecise_error",
                                       "mpam_err_irq_s", "mpam_err_irq_ns", "ram_clear_on_reset_disable", "l3flush_req", "l3flush_done", "l3flush_successful", "l3flush_enable",
                                       "ppu_cluster_wakerequest", "ppu_cluster_irq", "cluster_nReset", "config_standalone_s"})
            publishPeerPort(name, signals.emplace_back());
        for (const char *const name : {"ppu_core_powerdown", "ppu_core_wakerequest", "ppu_core_irq"})
            publishArray(name, signals, 0, mostCores);
        publishPeerPort("qxbus_periph_m", buses.emplace_back());
        publishPeerPort("utility_bus", buses.emplace_back());
        publishArray("qxbus_core_m", buses, 0, mostCores);
        publishArray("qxbus_l3_s", buses, 2 * cores, mostInputs);
        publishArray("astartmp_port", addresses, 0, peripheralRanges);
        publishArray("aendmp_port", addresses, 0, peripheralRanges);
        publishPeerPort("pchannel_cluster", powerChannel);
        publishPeerPort("sci_m", coherency);
        for (const char *const name : {"debug_ram", "ta_latency", "cluster_sys_reg_access_channel"})
            publishPeerPort(name, others.emplace_back());
    }

private:
    template <class Port>
    void publishArray(const char *name, std::deque<Port> &ports, std::uint32_t first, std::uint32_t end)
    {
        for (std::uint32_t index = first; index < end; ++index)
            publishPeerPortIndexed(name, ports.emplace_back(), index);
    }

    std::deque<kq::Signal> signals;
    std::deque<qx::Bus> buses;
    std::deque<kq::ValuePort64> addresses;
    kq::PChannel powerChannel;
    qx::SystemCoherencyInterfacePort coherency;
    std::deque<kq::Port> others;
};

}

std::span<const TargetInfoPeripheral> getSharedUnits()
{
    static const TargetInfoPeripheral unit({"Lirra", "Lirra Pyxen Shared Unit", {}, {}, [](kq::SimulationContext *context, const std::string &name, const kq::ParameterMap &) -> std::unique_ptr<kq::Component> {
        return std::make_unique<LoneUnit>(name, context);
    }});
    return {&unit, 1};
}
