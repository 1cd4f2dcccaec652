#include "Models/Shared/PYXModule.h"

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

namespace dxm {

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
    if (parameters.contains("l3cache-size")) {
        const CacheDescriptor level3 = describeLevel3(parameters);
        constexpr const char *parameter = "squash_iside_innerWTouterWT_to_non_cacheable";
        const std::uint32_t ofInstructions = parameters.isOn(parameter) ? ((1u << cores) - 1) << cores : 0;
        cache = new cache::Cache(colonQualifiedName("l3_cache"), context, turn,
                                 {.geometry = level3.geometry(), .upstreamPorts = 2 * cores + 2, .portsWithoutWriteThrough = ofInstructions,
                                  .portsOfDevices = std::uint64_t{3} << 2 * cores, .latencies = level3.latencies, .isModelled = false});
        addChild(cache);
        kq::connectPorts(cache->findPort("downstream"), busMaster);
    }
    for (std::uint32_t port = 0; port < 2 * cores; ++port)
        publishPeerPortIndexed("qxbus_l3_s", corePorts[port], port);
    publishPeerPort("acp_s", corePorts[2 * cores]);
    publishPeerPort("virtio_s", corePorts[2 * cores + 1]);
    publishPeerPort("qxbus_m", busMaster);
    for (std::uint32_t port = 0; port < targets.size(); ++port)
        lead(port, busMaster);
    if (modelsDataCaches(parameters))
        modelCaches();
}

void PYXModule::lead(std::uint32_t port, kq::Port &target)
{
    if (targets[port])
        corePorts[port].disconnectFrom(*targets[port]);
    targets[port] = &target;
    kq::connectPorts(corePorts[port], target);
}

kq::Port &PYXModule::wayFrom(std::uint32_t port)
{
    const bool isOfDevices = port >= 2 * cores;
    return isOfDevices && !admitsDevices ? nowhere.findPort("qxbus_s") : isCacheModelled ? cache->findPort("upstream", port) : busMaster;
}

void PYXModule::modelCaches()
{
    cache->model();
    isCacheModelled = true;
    for (std::uint32_t port = 0; port < targets.size(); ++port)
        lead(port, wayFrom(port));
}

void PYXModule::admitDevices(bool areAdmitted)
{
    admitsDevices = areAdmitted;
    for (std::uint32_t port = 2 * cores; port < targets.size(); ++port) {
        lead(port, wayFrom(port));
        if (!corePorts[port].busMapChanged.isUnbound())
            corePorts[port].busMapChanged(0, ~std::uint64_t{0});
    }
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

// For platforms that have their cores join it from outside. It passes accesses on; what else they connect for a unit within a
// cluster stays quiet.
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
