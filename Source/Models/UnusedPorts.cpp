#include "Models/UnusedPorts.h"

#include "Features/ClusterConfiguration.h"
#include "Framework/Component.h"
#include "Registry/CpuProfile.h"

static constexpr const char
    *signalsOfCores[] = {"cfgnmfi", "trickbox_step", "set_exc", "livelock"},
    *valuesOfCores[] = {"ext_abt"},
    *signalsOfCluster[] = {"filteren"},
    *valuesOfCluster[] = {"ext_abt_addr", "iminln", "filterstart", "filterend", "cache_validation_control"},
    *addressesOfCluster[] = {"ext_abt_addr64"};

UnusedPorts::UnusedPorts(kq::Component &cluster, const CpuProfile *profile)
{
    const auto nameOf = [&](const char *name) { return profile ? profile->findPortAlias(name) : name; };
    const auto publish = [&](const auto &names, auto &ports) {
        for (const char *name : names)
            cluster.publishPeerPort(nameOf(name), ports.emplace_back());
    };
    const auto publishForCores = [&](const auto &names, auto &ports) {
        for (const char *name : names)
            for (std::uint32_t core = 0; core < ClusterConfiguration::maxCores; ++core)
                cluster.publishPeerPortIndexed(nameOf(name), ports.emplace_back(), core);
    };
    cluster.publishPeerPort("periphclk_in", peripheralClock);
    publish(signalsOfCluster, signals);
    publish(valuesOfCluster, values);
    publish(addressesOfCluster, addresses);
    publishForCores(signalsOfCores, signals);
    publishForCores(valuesOfCores, values);
}

void UnusedPorts::publishOfMissingUnits(kq::Component &cluster)
{
    const auto publish = [&](const char *name, kq::Port &port) {
        if (!cluster.findPortIfExists(name))
            cluster.publishPeerPort(name, port);
    };
    publish("pchannel_cluster", powerChannel);
    publish("clusterpmuirq", signals.emplace_back());
}

void UnusedPorts::publishOfMissingCores(kq::Component &cluster, std::initializer_list<const char *> names, std::uint32_t cores)
{
    for (const char *name : names)
        for (std::uint32_t core = cores; core < ClusterConfiguration::maxCores; ++core)
            cluster.publishPeerPortIndexed(name, signals.emplace_back(), core);
}
