#pragma once

namespace zorvane {
class CAInterface;
}

namespace kq {

class Component;

// What the host hands to every component.
class SimulationContext {
public:
    virtual ~SimulationContext() = default;

    // The registry of the simulation's services; it offers "kq.ComponentRegistry".
    virtual zorvane::CAInterface *getInterfaceRegistry() = 0;
    // The component whose ports "oskiExec" and "simExec" lead debuggers to the control of the simulation; null when the
    // host has none.
    virtual Component *getHostComponent() { return nullptr; }
};

} // namespace kq
