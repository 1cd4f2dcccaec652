// Describes the interrupt controllers that are models of their own. Other models with such a controller inside take its parameters from
// here.

#include "Registry/TargetInfoGICv3IRI.h"

#include "GIC/GICv3IRI.h"
#include "GIC/ProductParameters.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ParameterRow.h"
#include "Registry/Products/Row.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <string_view>
#include <vector>

// The products' own parameters. The models themselves are listed in getInterruptControllers().
namespace products {
namespace {

#include "Registry/Products/InterruptControllers.inc"

}
} // namespace products

namespace {

struct ControllerParameter {
    constexpr ControllerParameter(const ParameterRow &row, bool isVersion4 = false)
        : row(row)
        , isVersion4(isVersion4)
    {
    }
    ParameterRow row;
    bool isVersion4;
};
constexpr ControllerParameter newer(const ParameterRow &row) { return {row, true}; }

constexpr ControllerParameter controllerParameters[] = {
#include "Registry/ParameterGroups/InterruptController.inc"
};

// Parameters that products set, and users don't see
constexpr ParameterRow unlisted[] = {
    text("device", "", "The product, or nothing."),
    number("chip-select-affinity-level", 3, 2, 3, "The level of affinity that tells chips apart."),
    flag("has-cluster-ports", false, "Cores are connected cluster by cluster."),
    flag("cpu_active_supported", false, "Inputs say which cores are active."),
};

// Accepted without its default: if the platform doesn't set it, the size depends on the controller's version.
constexpr ParameterRow translationServiceSize[] = {
    number("its-address-map-size", 0x20000, 0x20000, -1, "Bytes from one translation service's registers to the next one's."),
};

// Endings of model names. With the first one, the controller passes on accesses that aren't for its registers; with the second one, cores
// are connected cluster by cluster.
const std::string filterSuffix = "_Filter", clusterPortsSuffix = "_ClusterPorts";

}

std::uint32_t TargetInfoGICv3IRI::matchName(const std::string &modelName) const
{
    const std::string base = facts.name;
    return modelName == base || modelName == base + filterSuffix || (facts.hasClusterPorts && modelName == base + clusterPortsSuffix);
}

// The controller is the only part, with the parameters that users see.
ModelParts TargetInfoGICv3IRI::getParts(const std::string &, std::uint32_t) const
{
    std::vector<ParameterRow> offered;
    const auto offer = [&](ParameterRow row) {
        if (!facts.profile || facts.profile->publish(row, ""))
            offered.push_back(row);
    };
    for (const auto &[row, isVersion4] : controllerParameters)
        if (!isVersion4 || facts.isVersion4)
            offer(row);
    for (const ParameterRow &row : facts.ownParameters)
        offer(row);
    return {{{facts.name, "", facts.description, "Peripheral"}, "", std::move(offered)}};
}

void TargetInfoGICv3IRI::completeParameters(ParameterCompletion &completion, const std::string &) const
{
    for (const auto &[row, isVersion4] : controllerParameters)
        completion.add("", row);
    completion.add("", facts.ownParameters);
    completion.add("", unlisted);
    completion.allow("", translationServiceSize);
}

std::unique_ptr<kq::Component> TargetInfoGICv3IRI::create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const
{
    const std::string modelName = parameters.getString("cpu_type");
    const kq::ParameterMap given = parameters;
    if (facts.translate)
        parameters = facts.translate(parameters, facts.name);
    parameters.set("has-cluster-ports", modelName.ends_with(clusterPortsSuffix));
    auto controller = std::make_unique<GICv3::GICv3IRI>(instanceName, context, parameters, modelName.ends_with(filterSuffix));
    controller->describeAs(getParts(modelName, 0).front(), given);
    return controller;
}

std::span<const TargetInfoGICv3IRI> getInterruptControllers()
{
    using namespace products;
    static const CpuProfile every("", nullptr, orbRows), newer("", &every, newerOrbRows);
    static const CpuProfile brisa("OrbBrisa", &every, orbBrisaRows), cinder("OrbCinder", &newer, orbCinderRows), daro("OrbDaro", &newer, orbCinderRows),
        ember("OrbEmber", &newer, orbEmberRows);
    constexpr auto translateBrisa = [](const kq::ParameterMap &parameters, const std::string &) { return GICv3::translateOrbBrisa(parameters); };
    static const TargetInfoGICv3IRI controllers[] = {
        TargetInfoGICv3IRI({"GICv3IRI", "GICv3 Interrupt Redistribution Infrastucture component"}),
        TargetInfoGICv3IRI({"OrbBrisa", "OrbBrisa", false, &brisa, orbBrisaParameters, translateBrisa, true}),
        TargetInfoGICv3IRI({"OrbCinder", "OrbCinder", false, &cinder, orbCinderParameters, GICv3::translateOrb}),
        TargetInfoGICv3IRI({"OrbDaro", "OrbDaro", false, &daro, orbCinderParameters, GICv3::translateOrb}),
        TargetInfoGICv3IRI({"GIC_IRI", "GIC Interrupt Redistribution Infrastucture component", true}),
        TargetInfoGICv3IRI({"OrbEmber", "OrbEmber", true, &ember, orbEmberParameters, GICv3::translateOrb}),
    };
    return controllers;
}

std::span<const ParameterRow> getControllerParameters()
{
    static const auto all = [] {
        std::vector<ParameterRow> rows;
        for (const auto &[row, isVersion4] : controllerParameters)
            rows.push_back(row);
        rows.insert(rows.end(), std::begin(unlisted), std::end(unlisted));
        return rows;
    }();
    return all;
}

std::span<const ParameterRow> getTranslationServiceParameters()
{
    static const auto own = [] {
        constexpr std::string_view names[] = {"GITS_PIDR", "supports-shareability", "ITS-vmovp-bit", "ITS-device-bits", "ITS-entry-size", "ITS-hardware-collection-count", "ITS-MOVALL-update-collections",
                                              "ITS-use-physical-target-addresses", "ITS-threaded-command-queue", "ITS-TRANSLATE64R", "ITS-BASER-force-page-alignement"};
        std::vector<ParameterRow> rows;
        std::ranges::copy_if(getControllerParameters(), std::back_inserter(rows), [&](const ParameterRow &row) {
            const std::string_view name = row.name;
            return std::ranges::find(names, name) != std::end(names) || (name.starts_with("GITS_BASER") && !name.ends_with("-indirect-RAZ"));
        });
        return rows;
    }();
    return own;
}

kq::ParameterMap withControllerDefaults(const kq::ParameterMap &given)
{
    ParameterCompletion completion("", given, nullptr);
    completion.add("", getControllerParameters());
    return completion.parameters;
}

std::span<const ParameterRow> getEmbeddedControllerParameters()
{
    static std::deque<std::string> names;
    static const auto all = [] {
        const CpuProfile offers("", nullptr, products::embeddedControllerRows);
        std::vector<ParameterRow> rows;
        const auto add = [&rows](ParameterRow row) {
            row.name = names.emplace_back(std::string("gic_iri.") + row.name).c_str();
            rows.push_back(row);
        };
        for (auto [row, isVersion4] : controllerParameters)
            if (!isVersion4 && offers.publish(row, ""))
                add(row);
        for (const ParameterRow &row : products::embeddedControllerParameters)
            add(row);
        return rows;
    }();
    return all;
}
