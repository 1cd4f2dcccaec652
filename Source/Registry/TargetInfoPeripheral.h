#pragma once

#include "Registry/TargetInfoRegistryObject.h"

#include <span>

struct ParameterRow;

// A unit that platforms use outside of clusters.
class TargetInfoPeripheral final : public TargetInfoRegistryObject {
public:
    struct Facts {
        const char *name;
        const char *description;
        std::span<const ParameterRow> parameters;
        std::span<const ParameterRow> unlisted; // accepted, but not listed
        std::unique_ptr<kq::Component> (*create)(kq::SimulationContext *context, const std::string &instanceName, const kq::ParameterMap &parameters);
        const char *type = "Peripheral";
        const char *version = nullptr; // null: the library's version
    };
    explicit TargetInfoPeripheral(const Facts &facts)
        : facts(facts)
    {
    }

    std::string getBaseName() const override { return facts.name; }
    std::uint32_t matchName(const std::string &modelName) const override { return modelName == facts.name; }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    const Facts facts;
};

// Units for debug tools; Debug/External/ defines them.
std::span<const TargetInfoPeripheral> getDebugUnits();
// Units between bus masters and memory; Debug/BusUnits.cpp defines them.
std::span<const TargetInfoPeripheral> getBusUnits();
// Registry/Clocks.cpp and Power/PPUv1Factory.cpp define these.
std::span<const TargetInfoPeripheral> getClocks();
std::span<const TargetInfoPeripheral> getPowerUnits();
// Units that clusters share; Models/Shared/PYXModule.cpp defines them.
std::span<const TargetInfoPeripheral> getSharedUnits();
// Units of interrupt controllers; GIC/ defines them.
std::span<const TargetInfoPeripheral> getInterruptUnits();
