#pragma once

#include "Framework/CAInterfaceRegistry.h"

namespace kq {

class ComponentRegistry;
class SimulationContext;

// A registry that all its users in one simulation share under its name. The first one creates it, the last one destroys it.
class SharedInterfaceRegistry {
public:
    SharedInterfaceRegistry(SimulationContext *context, const char *name);
    ~SharedInterfaceRegistry();
    SharedInterfaceRegistry(const SharedInterfaceRegistry &) = delete;
    SharedInterfaceRegistry &operator=(const SharedInterfaceRegistry &) = delete;

    zorvane::CAInterfaceRegistry *operator->() const { return registry; }
    // False when the simulation has no component registry.
    explicit operator bool() const { return registry; }

private:
    ComponentRegistry *const components;
    zorvane::CAInterfaceRegistry *registry = nullptr;
};

} // namespace kq
