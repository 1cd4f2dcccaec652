#pragma once

#include "Models/QorSarnv7M.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <span>
#include <vector>

// The M-profile cores: each a model of its own, with the parameters that it has.
class TargetInfoPravoM final : public TargetInfoRegistryObject {
public:
    // A bit for each model, for the tables that say which parameters a model has.
    enum Model : std::uint32_t {
        Odmar = 0x2, Opsel = 0x4, Orvik = 0x8, Oskel = 0x10, Pelko = 0x40, Ovrat = 0x80, Padwin = 0x100, Prusk = 0x200, Puvel = 0x400,
        Pindro = 0x800, Plovo = 0x1000, Lobrin = 0x2000, Sarnv8M = 0x20000,
    };

    struct Facts {
        Model model;
        const char *name;
        const char *description;
        std::uint32_t fewestInterrupts, mostInterrupts, defaultInterrupts;
        std::uint32_t architectureVersion;
        std::uint32_t cpuid;
    };

    TargetInfoPravoM(const Facts &facts, QorSarnv7M::CoreFactory makeCore)
        : facts(facts)
        , makeCore(makeCore)
    {
    }

    std::string getBaseName() const override { return facts.name; }
    std::uint32_t matchName(const std::string &modelName) const override { return modelName == facts.name; }
    ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const override;
    void completeParameters(ParameterCompletion &completion, const std::string &modelName) const override;
    std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const override;

private:
    MProfileFeatures readFeatures(const kq::ParameterMap &parameters) const;
    DebugUnitM::Configuration readDebug(const kq::ParameterMap &parameters) const;
    void readVersion7(const kq::ParameterMap &parameters, MProfileFeatures &features) const;
    void readVersion8(const kq::ParameterMap &parameters, MProfileFeatures &features) const;
    void readVersion8_1(const kq::ParameterMap &parameters, MProfileFeatures &features) const;
    bool isBaseline(const kq::ParameterMap &parameters) const;
    MProfileVariant readVariant(const kq::ParameterMap &parameters) const;

    const Facts facts;
    const QorSarnv7M::CoreFactory makeCore;
};

std::span<const TargetInfoRegistryObject *const> getMProfileModels();
