/*
 * Publishes ports that the cluster does not have yet: first the general ones, then, if core 0 is a
 * Version 8-R core, interrupt and bus ports for eight cores. The objects behind them belong to
 * this unit.
 */
#include "Models/UnusedPorts.h"

#include "Models/Cluster.h"

#include <string>

UnusedPorts::UnusedPorts(Cluster &cluster)
{
    // An object is created only if its name is free. A deque does not move its elements when it
    // grows at the end, so ports published earlier stay valid.
    const auto publish = [&](auto &ports, std::initializer_list<std::string> names) {
        for (const std::string &name : names)
            if (!cluster.findPortIfExists(cluster.nameOfPort(name)))
                cluster.publishPeerPort(cluster.nameOfPort(name), ports.emplace_back());
    };
    // Each index is checked by itself. The default count is maxCores, whatever number of cores
    // this cluster has.
    const auto complete = [&](auto &ports, std::initializer_list<std::string> names, std::uint32_t count = ClusterConfiguration::maxCores) {
        for (const std::string &name : names)
            for (std::uint32_t index = 0; index < count; ++index)
                publish(ports, {kq::indexedName(cluster.nameOfPort(name), index)});
    };
    publish(clocks, {"periphclk_in"});
    publish(powerChannels, {"pchannel_cluster"});
    publish(signals, {"filteren", "clusterpmuirq"});
    publish(values, {"iminln", "filterstart", "filterend", "cache_validation_control"});
    complete(signals, {"cfgnmfi", "trickbox_step", "set_exc", "livelock"});
    if (cluster.getUnitTraces())
        complete(signals, {"ppu_core_wakerequest", "ppu_core_irq"});
    if (!cluster.findPortIfExists("qxbus_periph_m"))
        peripheralPort.publish(cluster, cluster.getUnitTraces());
    if (!cluster.getCoreFeatures(0).isVersion8R)
        return;

    constexpr std::uint32_t realTimeCores = 8, sharedInterrupts = 988, privateInterrupts = 16, externalPrivateInterrupts = 9;
    complete(signals, {"spi_in"}, sharedInterrupts);
    complete(signals, {"gic_iri_wake_request"}, realTimeCores);
    complete(buses, {"qxbus_core_m"}, realTimeCores);
    // The core is part of the name and the interrupt is the index: ppi_in_3 has indices 0 to 15,
    // and extppi_in_3 has 0 to 8.
    for (std::uint32_t core = 0; core < realTimeCores; ++core) {
        complete(signals, {"ppi_in_" + std::to_string(core)}, privateInterrupts);
        complete(signals, {"extppi_in_" + std::to_string(core)}, externalPrivateInterrupts);
    }
    publish(interruptPorts, {"export_m"});
}
