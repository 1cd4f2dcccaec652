#include "GIC/GICv3IRI.h"

// The names under which platforms find the ports of each product. There are ports for as many cores and interrupts as a product
// can have. Those of missing cores lead nowhere, inputs of missing interrupts only to trace tools.

namespace GICv3 {

namespace {

constexpr std::uint32_t coresOfACluster = 8, clusters = 32;

kq::Port &portOrNone(kq::Port *port) { return port ? *port : kq::NullPort::instance(); }

}

void GICv3IRI::publishProductPorts(const std::string &device)
{
    const auto &cores = distributor.getRedistributors();
    const bool isBrisa = device == "OrbBrisa", isCinder = device == "OrbCinder" || device == "OrbDaro", isPlain = device.empty();
    const auto sharedPorts = [&](const std::string &name, std::uint32_t firstId, std::uint32_t count) {
        for (std::uint32_t input = 0; input < count; ++input) {
            kq::Signal &signal = *sharedInputs.emplace_back(std::make_unique<kq::Signal>());
            signal.setValue.addOwnedBehaviour<&GICv3IRI::setSharedInput>(this, firstId + input);
            publishPeerPortIndexed(name, signal, input);
        }
    };
    // The same port of each core
    const auto corePorts = [&](const std::string &name, auto portOf) {
        for (std::uint32_t core = 0; core < maxCores; ++core)
            publishPeerPortIndexed(name, portOrNone(core < cores.size() ? portOf(*cores[core]) : nullptr), core);
    };
    const auto comms = [this](Redistributor &core) -> kq::Port * { return &linkOf(core); };
    const auto wakeRequest = [](Redistributor &core) -> kq::Port * { return &core.wakeRequest; };
    const auto activity = [](Redistributor &core) -> kq::Port * { return &core.activity; };

    if (faultManagement) {
        publishPeerPort("apb_bus", faultManagement->findPort("APB_port"));
        publishPeerPort("fmu_fault_int", faultManagement->findPort("fmu_fault_int"));
        publishPeerPort("fmu_error_int", faultManagement->findPort("fmu_error_int"));
    }
    for (std::size_t i = 0; i < consolidators.size(); ++i)
        for (std::uint32_t input = 0; input < Consolidator::maxInputs; ++input)
            publishPeerPortIndexed("wire_to_msi_in_" + std::to_string(i), consolidators[i]->getInputs()[input], input);
    if (isPlain || isBrisa)
        publishPeerPort("cfgsdisable", lockInput);
    sharedPorts("spi_in", firstShared, isPlain || isBrisa ? endOfShared - firstShared : 960);
    if (isBrisa)
        return publishClusterPorts();
    if (!isPlain)
        corePorts("cpu_active_s", activity);
    corePorts("wake_request", wakeRequest);
    corePorts("redistributor_m", comms);
    if (!isCinder)
        sharedPorts("extended_spi_in", firstExtendedShared, endOfExtendedShared - firstExtendedShared);
    for (std::uint32_t core = 0; core < maxCores; ++core) {
        Redistributor *const own = core < cores.size() ? cores[core].get() : nullptr;
        const std::string number = std::to_string(core);
        for (std::uint32_t input = 0; input < Redistributor::privateInputs; ++input)
            publishPeerPortIndexed("ppi_in_" + number, portOrNone(own ? &own->inputs[input] : nullptr), input);
        for (std::uint32_t input = 0; input < Redistributor::extendedInputs && !isCinder; ++input)
            publishPeerPortIndexed("extended_ppi_in_" + number,
                                   portOrNone(own && input < configuration.extendedPrivateInterrupts ? &own->extendedInputPorts[input] : nullptr), input);
    }
    if (!isPlain) {
        publishPeerPort("chip_id", chipId);
        chipId.setValue.addBehaviour<&GICv3IRI::setChipId>(this);
    }
}

// OrbBrisa names ports by the core's cluster and its number there.
void GICv3IRI::publishClusterPorts()
{
    const bool hasLinksByCluster = parameters.getBool("has-cluster-ports");
    const auto &cores = distributor.getRedistributors();
    if (!hasLinksByCluster)
        for (std::uint32_t core = 0; core < maxCores; ++core)
            publishPeerPortIndexed("redistributor_m", portOrNone(core < cores.size() ? &linkOf(*cores[core]) : nullptr), core);
    std::uint32_t next = 0;
    for (std::uint32_t cluster = 0; cluster < clusters; ++cluster) {
        const std::string number = std::to_string(cluster);
        const std::uint32_t present = cluster < parameters.getUint32("num_clusters") ? parameters.getUint32("cpus_per_cluster_" + number) : 0;
        for (std::uint32_t place = 0; place < coresOfACluster; ++place) {
            Redistributor *const core = place < present && next < cores.size() ? cores[next++].get() : nullptr;
            const auto publish = [&](const std::string &name, auto Redistributor::*port) {
                publishPeerPortIndexed(name + number, portOrNone(core ? &(core->*port) : nullptr), place);
            };
            for (std::uint32_t input = 0; input < Redistributor::privateInputs; ++input)
                publishPeerPortIndexed("ppi" + std::to_string(firstPrivate + input) + "_in_" + number, portOrNone(core ? &core->inputs[input] : nullptr), place);
            publish("cpu_active_", &Redistributor::activity);
            publish("wake_request_", &Redistributor::wakeRequest);
            if (hasLinksByCluster)
                publishPeerPortIndexed("redistributor_" + number, portOrNone(core ? &linkOf(*core) : nullptr), place);
        }
    }
}

void GICv3IRI::setChipId(std::uint32_t number)
{
    if (ChipLink *const link = distributor.getLink())
        link->setNumber(number & 15);
    else
        message("Chip_ID port written when multichip operation is not enabled. Ignored.", Warning);
}

}
