#pragma once

#include "Registry/TargetInfoRegistryObject.h"

#include <span>

struct ParameterRow;

// An interrupt controller outside of clusters: the general models, and products made from them. A name that ends with "_Filter" gives a
// controller that passes on accesses that aren't for its registers.
class TargetInfoGICv3IRI final : public TargetInfoRegistryObject {
public:
    struct Facts {
        const char *name;
        const char *description;
        bool isVersion4 = false; // has the parameters of version 4
        const CpuProfile *profile = nullptr;
        std::span<const ParameterRow> ownParameters = {};
        // Translates the product's parameters to those of the general model
        kq::ParameterMap (*translate)(const kq::ParameterMap &parameters, const std::string &name) = nullptr;
        bool hasClusterPorts = false; // the name can end with "_ClusterPorts": cores are then connected cluster by cluster
    };
    explicit TargetInfoGICv3IRI(const Facts &facts)
        : facts(facts)
    {
    }

    std::string getBaseName() const override { return facts.name; }
    std::uint32_t matchName(const std::string &modelName) const override;
    const CpuProfile *getProfile() const override { return facts.profile; }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    const Facts facts;
};

std::span<const TargetInfoGICv3IRI> getInterruptControllers();

// All parameters of a controller, and those of a translation service (ITS), for models of single units, such as an ITS alone.
std::span<const ParameterRow> getControllerParameters();
std::span<const ParameterRow> getTranslationServiceParameters();
kq::ParameterMap withControllerDefaults(const kq::ParameterMap &given);
// The parameters that clusters of real-time cores offer for the controller inside them. Their names begin with "gic_iri."
std::span<const ParameterRow> getEmbeddedControllerParameters();
