#pragma once

#include "Framework/ComponentRegistry.h"
#include "Framework/SimulationContext.h"
#include "Host/Scheduler.h"

namespace host {

// What every component is handed: the registry of shared objects, with the scheduler in it.
class Simulation : public kq::SimulationContext {
public:
    Simulation() { components.registerComponent("scheduler", &scheduler); }
    zorvane::CAInterface *getInterfaceRegistry() override { return &components; }
    kq::Component *getHostComponent() override { return hostComponent; }

    // Runs the platform for a time.
    void pass(double seconds)
    {
        scheduler.run(scheduler.currentTimeTicks() + static_cast<std::uint64_t>(seconds / scheduler.secondsPerTick()));
    }

    kq::SimpleComponentRegistry components;
    Scheduler scheduler;
    kq::Component *hostComponent = nullptr;
};

} // namespace host
