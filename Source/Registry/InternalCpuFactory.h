#pragma once

#include "Registry/TargetInfo.h"

namespace kq {
class Component;
class ParameterMap;
class SimulationContext;
} // namespace kq

// Describes a model and makes components of it. The host deletes it.
class InternalCpuFactory {
public:
    enum Status : std::uint32_t { Success = 0, Failure = 12 };

    virtual ~InternalCpuFactory() = default;

    // The parts of the model, itself first; null behind the last. Their records are made when they are asked for, and stay for good.
    virtual std::uint32_t getParameterCount() const = 0;
    virtual const TargetInfoEntry *getParameter(std::uint32_t index) const = 0;

    // The component belongs to the caller. The parameters of a part carry its instance name and a full stop.
    // Success can come without a component, which then stays as it was, and with a text in place of an error: where there is
    // no such model, and where a parameter only asks for a list.
    virtual std::uint32_t instantiate(kq::Component **component, kq::SimulationContext *context, const std::string &instanceName,
                                      const kq::ParameterMap &parameters, std::string *error) = 0;

    // The same parts in short, for a host that starts models often.
    virtual const ModelParts &getParts() const = 0;
    // Those of a component that is made with the parameters: clusters of several kinds of core number them as they are built.
    virtual ModelParts getBuiltParts(const kq::ParameterMap &parameters) const = 0;
};

extern "C" {
// A name that no model has gives a factory without parts, which makes nothing.
std::uint32_t makeCpuFactory(const char *modelName, InternalCpuFactory **factory, std::string *error);
}
