#pragma once

#include "Registry/TargetInfoRegistryObject.h"

// An old core that hosts can list, but not create.
class DescribedModel final : public TargetInfoRegistryObject {
public:
    struct Unit {
        const char *name;
        const ComponentDescription *component;
    };
    struct Facts {
        const char *name, *description;
        std::span<const char *const> without;
        std::span<const ParameterRow> more;
        std::span<const Unit> units;
    };
    explicit DescribedModel(const Facts &facts)
        : facts(facts)
    {
    }

    std::string getBaseName() const override { return facts.name; }
    std::uint32_t matchName(const std::string &modelName) const override { return modelName == facts.name; }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    const Facts facts;
};

std::span<const DescribedModel> getDescribedModels();
