#pragma once

#include "Registry/TargetInfo.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace kq {
class Component;
class ParameterMap;
class SimulationContext;
} // namespace kq

class CpuProfile;
class ParameterCompletion;

// Describes a model that the library can build. Models.cpp lists them all.
class TargetInfoRegistryObject {
public:
    virtual ~TargetInfoRegistryObject() = default;

    virtual std::string getBaseName() const = 0;
    // What it is one of, for people who look for a model.
    virtual const char *getFamily() const { return "unit"; }
    // The number of cores that the name stands for, 0 when it isn't this model's.
    virtual std::uint32_t matchName(const std::string &modelName) const = 0;
    // What relates the public parameters to those of the component; null when they are the same.
    virtual const CpuProfile *getProfile() const { return nullptr; }

    // 0 or 1 for cores without threads.
    virtual std::uint32_t getThreadsPerCore() const { return 0; }

    // The model itself comes first.
    virtual ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const = 0;
    // Those of a component that is made with the parameters, where these say which cores there are.
    virtual ModelParts getBuiltParts(const std::string &modelName, std::uint32_t coreCount, const kq::ParameterMap &) const { return getParts(modelName, coreCount); }
    // Goes through all parameters that the model and its parts read, offered or not: unless it says otherwise, those that it
    // offers.
    virtual void completeParameters(ParameterCompletion &completion, const std::string &modelName) const;
    // Gives a core's parameters the names under which the model offers them, too.
    void addOfferedNames(kq::ParameterMap &parameters) const;
    // Throws when the model can't be built from the parameters, which are complete and to which it may add its own.
    virtual std::unique_ptr<kq::Component> create(kq::SimulationContext *context, const std::string &instanceName, kq::ParameterMap &parameters) const = 0;
};

// The cores of the M profile, which Models/PravoM/ defines.
std::span<const TargetInfoRegistryObject *const> getMProfileModels();

namespace TargetInfoRegistry {

// The first model that accepts the name, or null.
const TargetInfoRegistryObject *findByName(const std::string &modelName);
// The base names of all processors.
std::vector<std::string> listNames();

} // namespace TargetInfoRegistry
