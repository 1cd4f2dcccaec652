#pragma once

#include "Framework/ComponentRegistry.h"
#include "Framework/SimulationContext.h"
#include "Host/Scheduler.h"

// A simulation with a scheduler and nothing else.
struct Simulation : kq::SimulationContext {
    Simulation() { components.registerComponent("scheduler", &scheduler); }
    zorvane::CAInterface *getInterfaceRegistry() override { return &components; }

    // Runs the platform for a time.
    void pass(double seconds) { scheduler.run(scheduler.currentTimeTicks() + static_cast<std::uint64_t>(seconds / scheduler.secondsPerTick())); }

    kq::SimpleComponentRegistry components;
    host::Scheduler scheduler;
};
