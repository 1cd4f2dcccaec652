#pragma once

#include "Registry/TargetInfoRegistryObject.h"

// The interrupt controller that platforms put beside their clusters.
class TargetInfoGICv3IRI final : public TargetInfoRegistryObject {
public:
    std::string getBaseName() const override { return "GICv3IRI"; }
    std::uint32_t matchName(const std::string &modelName) const override { return modelName == getBaseName(); }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;
};
