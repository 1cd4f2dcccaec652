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
    {"CNTHVSIRQ", 19}, {"CNTHPSIRQ", 20}, {"pmuirq", 23}, {"vcpumntirq", 25}, {"CNTHPIRQ", 26},
    {"CNTVIRQ", 27}, {"CNTHVIRQ", 28}, {"CNTPSIRQ", 29}, {"CNTPNSIRQ", 30},
};

kq::ParameterMap describe(const std::vector<Core *> &cores)
{
    std::string affinities;
    for (Core *const core : cores) {
        const std::uint64_t mpidr = core->getState().asCoreStateRuvel()->mpidr;
        const auto affinity = static_cast<std::uint32_t>((mpidr & 0xFFFFFF) | (mpidr >> 32 & 0xFF) << 24);
        affinities += (affinities.empty() ? "" : ",") + GICv3::affinityText(affinity);
    }
    const std::string model = "GICv3IRI";
    return completeParameters(*TargetInfoRegistry::findByName(model), model,
                              {{"CPU-affinities", affinities},
                               {"A3-affinity-supported", "1"},
                               {"ITS-count", "1"},
                               {"has-two-security-states", cores.front()->getState().features.hasEL3 ? "1" : "0"}});
}

} // namespace

InterruptController::InterruptController(kq::SimulationContext *context, kq::Component &model, const std::vector<Core *> &cores)
    : controller("gic", context, describe(cores))
    , mapper("gic_mapper", context, 2, {})
{
    kq::connectPorts(mapper.findPort("control"), mapperControl);
    mapperControl.remap.addBehaviour<&InterruptController::route>(this);
    kq::connectPorts(mapper.findPort("qxbus_m", toRegisters), controller.findPort("qxbus_s"));
    for (std::uint32_t core = 0; core < cores.size(); ++core) {
        kq::connectPorts(controller.findPort("redistributor_m", core), model.findPort("gicv3_redistributor_s", core));
        for (const auto &[output, interrupt] : privateInterrupts)
            kq::connectPorts(model.findPort(output, core), controller.findPort("ppi_in_" + std::to_string(core), interrupt - 16));
    }
}

std::uint32_t InterruptController::route(qx::RemapRequest &request)
{
    if (controller.hasRegisterAt(request.address))
        return toRegisters;
    request.allowDirectAccess = true;
    return toBus;
}

} // namespace host
