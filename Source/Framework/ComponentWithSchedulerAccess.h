#pragma once

#include "Framework/Component.h"

namespace kq {

class SchedulerInterfaceForComponents;

// The simulation's scheduler. If there is none, returns null, and reports that with the names of the caller and the instance.
SchedulerInterfaceForComponents *getSchedulerInterface(SimulationContext *context, const char *caller, const std::string &instance);

// A component that needs timers, threads or the time.
class ComponentWithSchedulerAccess : public Component {
public:
    ComponentWithSchedulerAccess(const std::string &instanceName, SimulationContext *context);

    // Null when the simulation offers none.
    SchedulerInterfaceForComponents *getScheduler() const { return scheduler; }

protected:
    // For components that can't do without: throws when the simulation offers none.
    SchedulerInterfaceForComponents &requireScheduler() const;

private:
    SchedulerInterfaceForComponents *const scheduler;
};

} // namespace kq
