#include "Models/UnusedPorts.h"

#include "Models/QorRuvelCluster.h"

#include <string>

static constexpr const char
    *signalsOfCores[] = {"cfgnmfi", "trickbox_step", "set_exc", "livelock"},
    *valuesOfCores[] = {"ext_abt"},
    *signalsOfCluster[] = {"filteren"},
    *valuesOfCluster[] = {"ext_abt_addr", "iminln", "filterstart", "filterend", "cache_validation_control"},
    *addressesOfCluster[] = {"ext_abt_addr64"};

UnusedPorts::UnusedPorts(QorRuvelCluster &cluster)
{
    const auto publish = [&](const auto &names, auto &ports) {
        for (const char *name : names)
            cluster.publishPeerPort(cluster.nameOfPort(name), ports.emplace_back());
    };
    const auto publishForCores = [&](const auto &names, auto &ports) {
        for (const char *name : names)
            for (std::uint32_t core = 0; core < ClusterConfiguration::maxCores; ++core)
                cluster.publishPeerPortIndexed(cluster.nameOfPort(name), ports.emplace_back(), core);
    };
    cluster.publishPeerPort("periphclk_in", peripheralClock);
    publish(signalsOfCluster, signals);
    publish(valuesOfCluster, values);
    publish(addressesOfCluster, addresses);
    publishForCores(signalsOfCores, signals);
    publishForCores(valuesOfCores, values);
}

void UnusedPorts::publishOfMissingUnits(QorRuvelCluster &cluster)
{
    const auto publish = [&](const char *name, kq::Port &port) {
        if (!cluster.findPortIfExists(name))
            cluster.publishPeerPort(name, port);
    };
    publish("pchannel_cluster", powerChannel);
    publish("clusterpmuirq", signals.emplace_back());
    if (!cluster.findPortIfExists("qxbus_periph_m"))
        peripheralPort.publish(cluster, cluster.getUnitTraces());
    if (cluster.getCoreFeatures(0).isVersion8R)
        publishOfRealTimeUnits(cluster);
}

void UnusedPorts::publishOfMissingCores(kq::Component &cluster, std::initializer_list<const char *> names, std::uint32_t cores)
{
    for (const char *name : names)
        for (std::uint32_t core = cores; core < ClusterConfiguration::maxCores; ++core)
            cluster.publishPeerPortIndexed(name, signals.emplace_back(), core);
}

void UnusedPorts::publishOfRealTimeUnits(QorRuvelCluster &cluster)
{
    constexpr std::uint32_t cores = 8, sharedInterrupts = 988, privateInterrupts = 16, externalPrivateInterrupts = 9;
    const auto complete = [&](const std::string &name, std::uint32_t count, auto &ports) {
        for (std::uint32_t index = 0; index < count; ++index)
            if (!cluster.findPortIfExists(name, index))
                cluster.publishPeerPortIndexed(name, ports.emplace_back(), index);
    };
    complete("spi_in", sharedInterrupts, signals);
    complete("gic_iri_wake_request", cores, signals);
    complete("qxbus_core_m", cores, buses);
    for (std::uint32_t core = 0; core < cores; ++core) {
        complete("ppi_in_" + std::to_string(core), privateInterrupts, signals);
        complete("extppi_in_" + std::to_string(core), externalPrivateInterrupts, signals);
    }
    if (const std::string name = cluster.nameOfPort("export_m"); !cluster.findPortIfExists(name))
        cluster.publishPeerPort(name, exportedInterrupts);
}
