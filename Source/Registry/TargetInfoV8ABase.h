#pragma once

#include "Models/Cluster.h"
#include "Registry/SubUnitEntries.h"
#include "Registry/TargetInfoRegistryObject.h"

// What the models of 64-bit A-profile clusters have in common. A model is offered under its base name, with a parameter
// for the number of cores, and in fixed sizes: the base name, "x" and the number.
class TargetInfoV8ABase : public TargetInfoRegistryObject {
public:
    std::uint32_t matchName(const std::string &modelName) const override;
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

    virtual bool hasTransportNodes() const { return false; } // in the unit that its cores share

protected:
    explicit TargetInfoV8ABase(Cluster::CoreFactory makeCore) : makeCore(makeCore) {}

    // What hosts show of the cluster and of each core.
    struct Texts {
        std::string clusterName, clusterDescription, coreName, coreDescription;
    };
    virtual Texts getTexts() const;

    // The fixed sizes, how many cores the base name alone stands for, and what the parameter can be.
    virtual bool hasSize(std::uint32_t cores) const = 0;
    virtual std::uint32_t getDefaultCores() const = 0;
    struct CoreRange {
        std::uint32_t minimum, maximum, byDefault;
    };
    virtual CoreRange getCoreRange() const { return {0, 8, 1}; }
    // Cores that a unit joins have their level 2 caches for themselves.
    virtual bool hasSharedUnit() const { return false; }
    virtual std::span<const char *const> getMissingParameters() const { return {}; } // of the cluster, that its profile would offer
    virtual bool hasVersion9Parameters() const { return false; }
    virtual bool hasClassicParameters() const { return false; }
    virtual bool isRProfile() const { return false; }
    virtual std::uint8_t getSubUnits() const { return Caches | SeparateTlbs; }
    // Whether the parameter decides on the number of cores, and not the name.
    virtual bool isBaseName(const std::string &modelName) const { return modelName == getBaseName(); }

private:
    ParameterRow describeCoreCount() const;
    void completeCoreR(ParameterCompletion &completion, const std::string &core) const;
    void completeRProfile(kq::ParameterMap &parameters, std::uint32_t cores) const;

    const Cluster::CoreFactory makeCore;
};
