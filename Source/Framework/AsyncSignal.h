#pragma once

#include "Framework/ComponentWithSchedulerAccess.h"

namespace kq {

// A behaviour without arguments, for requests and the callbacks that answer them.
class AsyncPort : public Port {
public:
    AsyncPort();

    // Does nothing while nobody has bound it.
    PeerConnector<void()> signal;
};

// Turns a request, from any thread, into a later call in simulation context. Published ports: "async_control" takes
// requests, "async_callback" makes the calls.
class AsyncSignal : public ComponentWithSchedulerAccess {
public:
    AsyncSignal(const std::string &instanceName, SimulationContext *context);
    ~AsyncSignal() override;

    void signal();

    AsyncPort callback;

private:
    class Event;

    SchedulerInterfaceForComponents &scheduler;
    const std::unique_ptr<Event> event;
    AsyncPort requests;
};

} // namespace kq
