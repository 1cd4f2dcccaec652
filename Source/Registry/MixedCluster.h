#pragma once

#include "Models/Cluster.h"
#include "Registry/CpuProfile.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <span>
#include <vector>

// A cluster with several kinds of cores and one shared unit. Each kind is a subcluster, whose parameters begin with "subcluster0." and so
// on. Cores are numbered across all subclusters.
class MixedCluster final : public TargetInfoRegistryObject {
public:
    struct Subcluster {
        const char *model = nullptr;
        std::uint32_t cores = 0;
        // The range, if users can choose the number of cores
        std::uint32_t fewest = 1, most = 0;
    };
    struct Facts {
        const char *name;
        Subcluster subclusters[4];
        std::span<const ParameterOverride> rows = {}; // parameters that differ from those of the first model

        bool isChosen() const { return subclusters[0].most != 0; }
    };

    MixedCluster(Cluster::CoreFactory makeCore, const Facts &facts) : makeCore(makeCore), facts(facts) {}

    std::string getBaseName() const override { return facts.name; }
    const char *getFamily() const override { return "A profile, with cores of several kinds"; }
    std::uint32_t matchName(const std::string &modelName) const override;
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    ModelParts getBuiltParts(const std::string &modelName, std::uint32_t coreCount, const kq::ParameterMap &parameters) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    static const TargetInfoRegistryObject &modelOf(const Subcluster &subcluster);
    std::span<const Subcluster> subclusters() const;
    static bool canLockStep(const Subcluster &subcluster); // pairs of cores can work in lock step

    // The number of cores of each kind, from a host's parameters or the complete ones of a component.
    std::vector<std::uint32_t> countCores(const kq::ParameterMap &parameters) const;
    ModelParts makeParts(std::span<const std::uint32_t> coresOfEach) const;

    const Cluster::CoreFactory makeCore;
    const Facts facts;
};

// In the order in which users see them.
const std::vector<const TargetInfoRegistryObject *> &getMixedClusters();
