#pragma once

#include "Registry/ImplementationProfile.h"
#include "Registry/TargetInfoV8ABase.h"

// The architecture's own model: parameters choose the features that it implements. Every name for it gives the same model.
class TargetInfoSarn final : public TargetInfoV8ABase {
public:
    // The model can take the choices of products of this generation.
    TargetInfoSarn(Cluster::CoreFactory makeCore, ProductGeneration generation) : TargetInfoV8ABase(makeCore), generation(generation) {}

    std::string getBaseName() const override;
    const char *getFamily() const override { return "the architecture itself"; }
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;

private:
    Texts getTexts() const override;
    bool hasSize(std::uint32_t cores) const override { return generation == ProductGeneration::Version8 && cores <= 4; }
    std::uint32_t getDefaultCores() const override { return 8; }
    bool isBaseName(const std::string &) const override { return true; }
    bool hasVersion9Parameters() const override { return generation == ProductGeneration::Version9; }

    const ProductGeneration generation;
};

// The architecture's own model of the R profile, version 8.
class TargetInfoSarnR final : public TargetInfoV8ABase {
public:
    explicit TargetInfoSarnR(Cluster::CoreFactory makeCore) : TargetInfoV8ABase(makeCore) {}

    std::string getBaseName() const override;
    const char *getFamily() const override { return "the architecture itself"; }

private:
    Texts getTexts() const override { return {"Cluster_QORSarnv8-R_MP", "QORSarnv8-R Cluster JX model", "QORSarnv8-R_MP", "QORSarnv8-R MP JX model"}; }
    bool hasSize(std::uint32_t) const override { return false; }
    std::uint32_t getDefaultCores() const override { return 4; }
    bool isBaseName(const std::string &) const override { return true; }
    bool isRProfile() const override { return true; }
};
