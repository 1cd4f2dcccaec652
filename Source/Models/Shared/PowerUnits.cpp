/*
 * Builds a power policy unit for the cluster and one for each core, fills in their parameters and
 * publishes their wake requests and interrupts as ports of the cluster. If the cluster's internal
 * support for them is on, it also connects the units to the common reset, the power channels and
 * the resets they control. A core's unit then acts through its power-down signal, which holds that
 * core in its power-on reset or releases it.
 */
#include "Models/Shared/PowerUnits.h"

#include "Models/Cluster.h"
#include "Power/PPUv1Factory.h"

namespace {

// A parameter with its text for the cluster's unit and for a core's. A pointer to one of the two
// last members selects the column.
struct Value {
    const char *parameter, *ofCluster, *ofCores;
};

// Default parameters of the cluster's unit, and of those of the cores. For power modes, 1 means that software can choose the mode, and 2
// that the unit may also choose it by itself.
constexpr Value values[] = {
    {"is_core_ppu", "0", "1"},
    {"mem_ret", "2", "0"},
    {"full_ret", "0", "2"},
    {"func_ret", "2", "2"},
    {"dynamic_on", "1", "1"},
    {"dynamic_off", "1", "1"},
    {"use_active_signal", "1", "1"},
    {"num_opmode_cfg", "7", "0"},
    {"op_active_cfg", "1", "0"},
    {"revision", "r2p1", "r2p1"},
};
// Registers after a reset, whatever parameters say
constexpr Value registers[] = {
    {"device_starts_itself", "1", "1"},
    {"ppu_pwcr_reset_value", "0x0707FE01", "0x0007A201"},
    {"ppu_imr_reset_value", "0x3A", "0x3A"},
    {"ppu_aimr_reset_value", "0x1E", "0x6"},
    {"ppu_idr0_reset_value", "0x18F78F70", "0x1C37C300"},
    {"ppu_idr1_reset_value", "0x1706", "0x6"},
    {"ppu_iidr_reset_value", "0x0B61143B", "0x0B61143B"},
};

}

// The cluster's unit has to be made first: the utility bus finds the unit of core n at position n
// + 1 of the list.
PowerUnits::PowerUnits(Cluster &cluster, kq::PChannel &ofCluster)
    : cluster(cluster)
{
    const kq::ParameterMap &parameters = cluster.getParameters();
    // Parameters given for a unit win over the table of defaults, but the table of registers
    // overwrites whatever was given. With "ppu0.full_ret" set to 0, core 0 keeps 0 and not the
    // default 2, whereas a "ppu0.ppu_imr_reset_value" is replaced.
    const auto make = [&](const std::string &prefix, const std::string &name, const char *Value::*column) -> kq::Component & {
        kq::ParameterMap own = parameters.subset(prefix);
        for (const Value &row : values)
            if (!own.contains(row.parameter))
                own.set(row.parameter, std::string(row.*column));
        for (const Value &row : registers)
            own.set(row.parameter, std::string(row.*column));
        if (!own.contains("default_power_state_on"))
            own.set("default_power_state_on", std::string(parameters.isOn("core_power_on_by_default") ? "1" : "0"));
        // The list keeps plain pointers, since release() gives up the ownership and the cluster
        // gets the unit as its child.
        units.push_back(makePowerPolicyUnit(cluster.colonQualifiedName("PPU_" + name), cluster.getSimulationContext(), own).release());
        cluster.addChild(units.back());
        return *units.back();
    };
    // Without this support the units and their published ports still exist, but nothing connects
    // them to the cluster's power and resets.
    const bool areUsed = parameters.isOn("has_internal_ppu_support");
    const auto connect = [&](kq::Component &unit, kq::Port &channel, kq::Port &powerDown) {
        if (!areUsed)
            return;
        kq::connectPorts(reset, unit.findPort("reset_in"));
        kq::connectPorts(unit.findPort("devpactive"), channel);
        kq::connectPorts(unit.findPort("powerdown"), powerDown);
    };
    kq::Component &own = make("ppu_cluster", "cluster", &Value::ofCluster);
    cluster.publishPeerPort("ppu_cluster_wakerequest", own.findPort("wakerequest"));
    cluster.publishPeerPort("ppu_cluster_irq", own.findPort("irq"));
    cluster.publishPeerPort("cluster_nReset", reset);
    connect(own, ofCluster, cluster.findPort(cluster.nameOfPort("l2reset")));
    // There are 16 power-down signals, so a cluster must not have more cores than that.
    for (std::uint32_t core = 0; core < cluster.getNumCores(); ++core) {
        kq::Component &unit = make("ppu" + std::to_string(core), "core" + std::to_string(core), &Value::ofCores);
        cluster.publishPeerPortIndexed("ppu_core_wakerequest", unit.findPort("wakerequest"), core);
        cluster.publishPeerPortIndexed("ppu_core_irq", unit.findPort("irq"), core);
        connect(unit, cluster.findPort(cluster.nameOfPort("pchannel_core"), core), powerDowns[core]);
        powerDowns[core].setValue.addOwnedBehaviour<&PowerUnits::onPowerDown>(this, core);
    }
}

// Any level other than Set ends the hold that this unit has on the core.
void PowerUnits::onPowerDown(std::uint32_t core, kq::Signal::State level)
{
    cluster.holdInPowerOnReset(core, Cluster::PowerUnit, level == kq::Signal::Set);
}
