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

// Describes a kind of model that the library can create. Models.cpp lists them all.
class TargetInfoRegistryObject {
public:
    virtual ~TargetInfoRegistryObject() = default;

    virtual std::string getBaseName() const = 0;
    // A heading for lists of models.
    virtual const char *getFamily() const { return "unit"; }
    // The number of cores that the name asks for; 0 if the name isn't one of this model.
    virtual std::uint32_t matchName(const std::string &modelName) const = 0;
    // Translates the parameters for users to those of the component; null if they are the same.
    virtual const CpuProfile *getProfile() const { return nullptr; }

    // 0 or 1 for cores without threads.
    virtual std::uint32_t getThreadsPerCore() const { return 0; }

    // Returns the model itself, then its parts.
    virtual ModelParts getParts(const std::string &modelName, std::uint32_t coreCount) const = 0;
    // The parts of a component with these parameters, if they choose the cores.
    virtual ModelParts getBuiltParts(const std::string &modelName, std::uint32_t coreCount, const kq::ParameterMap &) const { return getParts(modelName, coreCount); }
    // Adds all parameters that the model and its parts read to the completion, even those that users don't see. By default, these are the
    // parameters in getParts().
    virtual void completeParameters(ParameterCompletion &completion, const std::string &modelName) const;
    // Adds a core's parameters a second time, by the names that the model offers.
    void addOfferedNames(kq::ParameterMap &parameters) const;
    // Creates a component from complete parameters, to which it may add its own. Throws if that is impossible.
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
