#pragma once

#include "Registry/TargetInfo.h"

#include <memory>

namespace kq {

class Component;
class ParameterMap;
class SimulationContext;

// Makes library components of one kind, such as clocks, from parameters as a host reads them from its configuration.
class ComponentFactory {
public:
    virtual ~ComponentFactory() = default;

    // What the host can tell its user about the component and its parameters; null behind the last.
    const TargetInfoEntry *getDescription(std::uint32_t index) const;
    // The component itself has an empty name. Null when there is none of that name.
    const TargetInfoEntry *findDescription(const std::string &name) const;

    virtual std::unique_ptr<Component> create(const std::string &instanceName, SimulationContext *context,
                                              const ParameterMap &parameters) const = 0;

protected:
    std::vector<TargetInfoEntry> descriptions;
};

std::unique_ptr<ComponentFactory> makeMasterClockFactory();
// Takes the parameters "mul" and "div".
std::unique_ptr<ComponentFactory> makeClockDividerFactory();
std::unique_ptr<ComponentFactory> makeClockTimerFactory();

} // namespace kq
