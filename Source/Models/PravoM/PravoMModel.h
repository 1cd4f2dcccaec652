#pragma once

#include "Models/PravoM/ModelRecord.h"
#include "Registry/TargetInfoRegistryObject.h"

// An M-profile core as the registry offers it.
class PravoMModel final : public TargetInfoRegistryObject {
public:
    PravoMModel(const ModelRecord &record, const char *family) : record(record), family(family) {}

    std::string getBaseName() const override { return record.name; }
    const char *getFamily() const override { return family; }
    std::uint32_t matchName(const std::string &modelName) const override { return modelName == record.name; }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    const ModelRecord &record;
    const char *const family;
};
