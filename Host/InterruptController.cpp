#include "Host/InterruptController.h"

#include "Core/Component/Core.h"
#include "Core/Interrupts/Affinity.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/TargetInfoRegistryObject.h"

namespace host {

namespace {

// Outputs of each core, and the private interrupts that software expects there
constexpr struct {
    const char *output;
    unsigned interrupt;
} privateInterrupts[] = {
    {"trbirq", 18}, {"CNTHVSIRQ", 19}, {"CNTHPSIRQ", 20}, {"pmbirq", 21}, {"commirq", 22}, {"pmuirq", 23}, {"ctidbgirq", 24},
    {"vcpumntirq", 25}, {"CNTHPIRQ", 26}, {"CNTVIRQ", 27}, {"CNTHVIRQ", 28}, {"CNTPSIRQ", 29}, {"CNTPNSIRQ", 30},
};

kq::ParameterMap describe(const std::vector<Core *> &cores)
{
    std::string affinities;
    for (Core *const core : cores)
        affinities += (affinities.empty() ? "" : ",") + GICv3::affinityText(GICv3::affinityOf(core->getState().asCoreStateRuvel()->mpidr));
    return {{"CPU-affinities", affinities},
            {"A3-affinity-supported", "1"},
            {"ITS-count", "1"},
            {"GITS_BASER0-type", "1"}, // devices
            {"GITS_BASER1-type", "4"}, // collections
            {"has-two-security-states", cores.front()->getState().features.hasEL3 ? "1" : "0"},
            {"has_nmi", cores.front()->getState().features.hasNmi ? "1" : "0"}};
}

} // namespace

InterruptController::InterruptController(kq::SimulationContext *context, kq::Component &model, const std::vector<Core *> &cores)
{
    const std::string name = "GICv3IRI_Filter";
    const TargetInfoRegistryObject &type = *TargetInfoRegistry::findByName(name);
    kq::ParameterMap parameters = completeParameters(type, name, describe(cores));
    controller = type.create(context, "gic", parameters);
    tables = std::make_unique<TableMemory>(context, controller->findPort("qxbus_m"), model.findPort("qxbus_m0"));
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        kq::connectPorts(controller->findPort("redistributor_m", core), model.findPort("gicv3_redistributor_s", core));
        for (const auto &[output, interrupt] : privateInterrupts)
            kq::connectPorts(model.findPort(output, core), controller->findPort("ppi_in_" + std::to_string(core), interrupt - 16));
    }
}

} // namespace host
