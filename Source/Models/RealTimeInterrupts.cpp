// Connects the interrupt controller inside a cluster of R-profile cores with the cores and with the platform.

#include "Models/RealTimeInterrupts.h"

#include "Core/Interrupts/Affinity.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"
#include "Models/Cluster.h"
#include "Registry/TargetInfoGICv3IRI.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <iterator>
#include <ranges>
#include <string_view>

namespace {

// Outputs of each core, and the private interrupts that they drive: input 0 is interrupt 16
constexpr struct {
    const char *output;
    std::uint32_t input;
} ownInterrupts[] = {
    {"commirq", 6}, {"pmuirq", 7}, {"ctidbgirq", 8}, {"vcpumntirq", 9}, {"CNTHPIRQ", 10}, {"CNTVIRQ", 11}, {"CNTPNSIRQ", 14},
};
// Private interrupts that the platform drives, in the order of the inputs of the port "extppi_in"
constexpr std::uint32_t externalInterrupts[] = {0, 1, 2, 3, 4, 5, 12, 13, 15};
constexpr std::uint32_t privateInterrupts = 16, sharedInterrupts = 988; // inputs; "num_spi" says how many shared interrupts there are

// Parameters that place the controller's registers. The controller itself doesn't know them.
constexpr std::string_view placement[] = {"reg-offset", "periph-size", "redistributor-offset", "redistributor-size"};

kq::ParameterMap describe(const kq::ParameterMap &cluster, std::uint32_t cores, std::uint32_t affinity)
{
    const kq::ParameterMap given = cluster.subset("gic_iri");
    kq::ParameterMap own;
    for (const auto &[name, value] : given)
        if (std::ranges::find(placement, std::string_view(name)) == std::end(placement))
            own.setFrom(name, given, name);
    std::string affinities, addresses;
    for (std::uint32_t core = 0; core < cores; ++core) {
        const std::string separator = core ? "," : "", text = GICv3::affinityText(affinity + core);
        char address[16];
        std::snprintf(address, sizeof address, "=0x%x", given.getUint32("redistributor-offset") + core * given.getUint32("redistributor-size"));
        affinities += separator + text;
        addresses += separator + text + address;
    }
    own.set("CPU-affinities", affinities);
    own.set("reg-base", 0u);
    own.set("reg-base-per-redistributor", addresses);
    own.set("irouter-default-mask", GICv3::affinityText((1u << std::bit_width(cores - 1)) - 1));
    own.set("irouter-default-reset", GICv3::affinityText(affinity));
    own.set("SPI-count", cluster.getUint32("num_spi"));
    for (const char *const absent : {"outer-cacheability-support", "direct-lpi-support"})
        own.set(absent, false);
    return own;
}

// One connection for each core, and one for a core outside the cluster if there is a port for it
std::uint32_t countLinks(const kq::ParameterMap &cluster, std::uint32_t cores)
{
    return cores + cluster.getBool("has_export_m_port");
}

kq::Component &make(Cluster &cluster)
{
    const std::string model = "GICv3IRI";
    const auto affinity = static_cast<std::uint32_t>(cluster.getMembers().front().features.affinityValue(true, false) & 0xFFFF00); // MPIDR shows it only after a reset
    kq::ParameterMap own = withControllerDefaults(describe(cluster.getParameters(), countLinks(cluster.getParameters(), cluster.getNumCores()), affinity));
    own.set("cpu_type", model);
    kq::Component *const controller = TargetInfoRegistry::findByName(model)->create(cluster.getSimulationContext(), cluster.colonQualifiedName("gic_iri"), own).release();
    cluster.addChild(controller);
    return *controller;
}

}

bool RealTimeInterrupts::isWanted(const kq::ParameterMap &parameters)
{
    return parameters.isOn("has_internal_gic_iri") && !parameters.getBool("has_aarch64");
}

bool RealTimeInterrupts::hasReachableRegisters(const kq::ParameterMap &parameters, std::uint32_t cores)
{
    const auto isInLockStep = [&](std::uint32_t core) { return parameters.getBool("cpu" + std::to_string(core) + ".is-dcls-core"); };
    return isInLockStep(0) || std::ranges::none_of(std::views::iota(0u, cores), isInLockStep);
}

RealTimeInterrupts::RealTimeInterrupts(Cluster &cluster)
    : controller(make(cluster))
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    const std::uint32_t cores = cluster.getNumCores();
    kq::connectPorts(cluster.findPort("topreset"), controller.findPort("reset"));
    for (std::uint32_t number = 0; number < sharedInterrupts; ++number)
        cluster.publishPeerPortIndexed("spi_in", controller.findPort("spi_in", number), number);
    for (std::uint32_t core = 0; core < cores; ++core) {
        kq::connectPorts(controller.findPort("redistributor_m", core), cluster.findPort("gicv3_redistributor_s", core));
        // Cores that the input "clusterid" has renumbered aren't what the controller expects. No platform can change that, so it needn't warn.
        cluster.getMembers()[core].ports.redistributor.getAffinity.disconnectAll();
        cluster.publishPeerPortIndexed("gic_iri_wake_request", controller.findPort("wake_request", core), core);
        publishInputs(cluster, core);
    }
    if (countLinks(parameters, cores) > cores)
        cluster.publishPeerPort(cluster.nameOfPort("export_m"), controller.findPort("redistributor_m", cores));
}

void RealTimeInterrupts::publishInputs(kq::Component &cluster, std::uint32_t core)
{
    const std::string number = std::to_string(core), inputs = "ppi_in_" + number;
    for (std::uint32_t input = 0; input < privateInterrupts; ++input)
        cluster.publishPeerPortIndexed(inputs, controller.findPort(inputs, input), input);
    for (std::uint32_t input = 0; input < std::size(externalInterrupts); ++input)
        cluster.publishPeerPortIndexed("extppi_in_" + number, controller.findPort(inputs, externalInterrupts[input]), input);
    for (const auto &[output, input] : ownInterrupts)
        kq::connectPorts(cluster.findPort(output, core), controller.findPort(inputs, input));
}
