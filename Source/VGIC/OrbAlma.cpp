/*
 * Sets up a controller with fixed identification values, and gives its signals the names under
 * which a platform connects them. The constructor publishes the ports, joins the named inputs to
 * private interrupts and reads each interface's cluster and core numbers. Only at initialization
 * does checkConfiguration check these and have configure map the master numbers to the
 * controller's interfaces, with claim watching for duplicates.
 */
#include "VGIC/OrbAlma.h"

namespace {

// Works on its own copy, so the caller's parameters stay as they are. Values given for these names
// are overwritten.
kq::ParameterMap withFixedValues(kq::ParameterMap parameters)
{
    parameters.set("core-impl-id", 0x0202143B);
    parameters.set("dist-impl-id", 0x0200143B);
    parameters.set("implement-ppi-spi-regs", true);
    parameters.set("enabled", true);
    return parameters;
}

}

OrbAlma::OrbAlma(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters)
    : v7_VGIC(instanceName, "OrbAlma", context, {parameters.getUint32("NUM_SPIS") + GIC::privateInterrupts, 4, parameters.getUint32("NUM_CPUS"), 11}, withFixedValues(parameters))
    , sharedInterrupts(parameters.getUint32("NUM_SPIS"))
{
    Ports &own = getPorts();
    const auto publishAll = [this](const char *name, auto &signals) {
        for (std::uint32_t index = 0; index < signals.size(); ++index)
            publishPeerPortIndexed(name, signals[index], index);
    };
    // The order must match that of publishedOutputs, since the same index is used for both.
    constexpr const char *outputs[outputCount] = {"irqcpu", "fiqcpu", "irqout", "fiqout", "virqcpu", "vfiqcpu"};
    publishAll("irqs", own.shared);
    for (unsigned output = 0; output < outputCount; ++output)
        publishAll(outputs[output], publishedOutputs[output]);

    // Inputs with names, and the private interrupts that they drive, counted from interrupt 16
    const struct {
        const char *name;
        Signals &signals;
        unsigned input;
    } inputs[] = {
        {"legacyirq", own.irqIn, 15},           {"legacyfiq", own.fiqIn, 12},         {"cntpnsirq", timerInputs[0], 14},
        {"cntpsirq", timerInputs[1], 13},       {"cntvirq", timerInputs[2], 11},      {"cnthpirq", timerInputs[3], 10},
    };
    // Adding 16 to an input gives its interrupt number: legacyirq drives 31 and cnthpirq drives
    // 26, at each place.
    for (const auto &[name, signals, input] : inputs) {
        publishAll(name, signals);
        for (std::uint32_t place = 0; place < places; ++place)
            kq::connectPorts(signals[place], privateInputPorts[place][input]);
    }

    // Read for all places, though checkConfiguration uses only as many as the controller has
    // cores.
    for (std::uint32_t number = 0; number < places; ++number) {
        const std::string start = "interface" + std::to_string(number) + '.';
        interfaces[number] = {parameters.getUint32(start + "cluster_id"), parameters.getUint32(start + "core_id"), parameters.getUint32(start + "inout_port_number_to_use")};
    }
    control.init.addBehaviour<&OrbAlma::checkConfiguration>(this);
}

void OrbAlma::checkConfiguration()
{
    if (sharedInterrupts % 32)
        message("*** ERROR: OrbAlma instance " + getName() + " was configured with " + std::to_string(sharedInterrupts)
                    + " SPIs (Shared Peripheral Interrupts).  However, this number must be 0 or a multiple of 32\n\n", Fatal);
    for (std::uint32_t number = 0; number < getController().getStyle().cores; ++number)
        configure(number, interfaces[number]);
}

// A core's master number holds its cluster and its number there, in one of two formats. The older one has room for four cores.
void OrbAlma::configure(std::uint32_t number, const Interface &interface)
{
    // This bit tells the formats apart and is part of both masks, so a number of one format can't
    // match an entry of the other. Cluster 1, core 2 has the keys 6 and 0x4012.
    constexpr std::uint32_t newForm = 1 << 14;
    if (interface.coreId < 4) {
        // Only four bits of the cluster fit here: clusters 1 and 17 get the same key for the same
        // core, while their keys in the newer format differ.
        const std::uint32_t key = (interface.clusterId & 15) << 2 | interface.coreId;
        claim(key, number, interface);
        mapMaster(key, newForm | 0x3F, number, 0, interface.place);
    }
    const std::uint32_t key = newForm | (interface.clusterId & 0xFF) << 4 | (interface.coreId & 15);
    claim(key, number, interface);
    mapMaster(key, newForm | 0xFFF, number | furtherMatch, 0, interface.place);
}

// One map serves both formats, because bit 14 keeps their keys distinct; the two keys of a single
// interface therefore never clash with each other.
void OrbAlma::claim(std::uint32_t key, std::uint32_t number, const Interface &interface)
{
    if (const auto owner = owners.find(key); owner != owners.end())
        message("*** ERROR: OrbAlma instance " + getName() + " : The parameters for interface " + std::to_string(number) + " has CLUSTERID "
                    + std::to_string(interface.clusterId) + " and core number " + std::to_string(interface.coreId) + " but interface " + std::to_string(owner->second)
                    + " is declared identically!\n", Fatal);
    owners[key] = number;
}
