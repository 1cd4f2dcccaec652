#pragma once

#include "Models/Cluster.h"
#include "Registry/SubUnitEntries.h"
#include "Registry/TargetInfoRegistryObject.h"

// The base of all models of A- and R-profile clusters. The base name gives a model with a parameter for the number of cores. The base name,
// "x" and a number give a cluster of fixed size.
class TargetInfoV8ABase : public TargetInfoRegistryObject {
public:
    std::uint32_t matchName(const std::string &modelName) const override;
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

    virtual bool hasTransportNodes() const { return false; } // in the cluster's shared unit

protected:
    explicit TargetInfoV8ABase(Cluster::CoreFactory makeCore) : makeCore(makeCore) {}

    // Names and descriptions that hosts show for the cluster and for each core.
    struct Texts {
        std::string clusterName, clusterDescription, coreName, coreDescription;
    };
    virtual Texts getTexts() const;

    // Which fixed sizes exist, the number of cores for the base name, and the range of the parameter.
    virtual bool hasSize(std::uint32_t cores) const = 0;
    virtual std::uint32_t getDefaultCores() const = 0;
    struct CoreRange {
        std::uint32_t minimum, maximum, byDefault;
    };
    virtual CoreRange getCoreRange() const { return {0, 8, 1}; }
    // Whether a shared unit connects the cores. Each core then has its own level 2 cache.
    virtual bool hasSharedUnit() const { return false; }
    virtual std::span<const char *const> getMissingParameters() const { return {}; } // cluster parameters that the profile offers, but that the model lacks
    virtual bool hasVersion9Parameters() const { return false; }
    virtual bool hasClassicParameters() const { return false; }
    virtual bool isRProfile() const { return false; }
    virtual std::uint8_t getSubUnits() const { return Caches | SeparateTlbs; }
    // Whether a parameter chooses the number of cores, and not the name.
    virtual bool isBaseName(const std::string &modelName) const { return modelName == getBaseName(); }

private:
    ParameterRow describeCoreCount() const;
    void completeCoreR(ParameterCompletion &completion, const std::string &core) const;
    void completeRProfile(kq::ParameterMap &parameters, std::uint32_t cores) const;

    const Cluster::CoreFactory makeCore;
};
