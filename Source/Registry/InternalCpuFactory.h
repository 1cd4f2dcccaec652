#pragma once

#include "Registry/TargetInfo.h"

namespace kq {
class Component;
class ParameterMap;
class SimulationContext;
} // namespace kq

// Describes a model and creates components of it. The host has to delete it.
class InternalCpuFactory {
public:
    enum Status : std::uint32_t { Success = 0, Failure = 12 };

    virtual ~InternalCpuFactory() = default;

    // The parts of the model, beginning with the model itself; null after the last one. The returned records are never deleted.
    virtual std::uint32_t getParameterCount() const = 0;
    virtual const TargetInfoEntry *getParameter(std::uint32_t index) const = 0;

    // Creates a component, which belongs to the caller. Parameters of a part have its instance name and a full stop in front. If there is
    // no such model, or a parameter asks for a list, this succeeds without a component: *component isn't changed, and "error" gets a text.
    virtual std::uint32_t instantiate(kq::Component **component, kq::SimulationContext *context, const std::string &instanceName,
                                      const kq::ParameterMap &parameters, std::string *error) = 0;

    // The parts that getParameter() describes, without the fixed layout for hosts, which takes time to fill in.
    virtual const ModelParts &getParts() const = 0;
    // The parts of a component with these parameters. They differ from getParts() if parameters choose the kinds and numbers of cores.
    virtual ModelParts getBuiltParts(const kq::ParameterMap &parameters) const = 0;
};

extern "C" {
// If there is no such model, the factory has no parts and creates no component.
std::uint32_t makeCpuFactory(const char *modelName, InternalCpuFactory **factory, std::string *error);
}
