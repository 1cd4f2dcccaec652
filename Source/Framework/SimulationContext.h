#pragma once

namespace zorvane {
class CAInterface;
}

namespace kq {

// What the host hands to every component.
class SimulationContext {
public:
    virtual ~SimulationContext() = default;

    // The registry of the simulation's services; it offers "kq.ComponentRegistry".
    virtual zorvane::CAInterface *getInterfaceRegistry() = 0;
};

} // namespace kq
