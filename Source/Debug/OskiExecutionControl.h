#pragma once

#include "Debug/Oski.h"
#include "Framework/Port.h"

#include <string>

namespace kq {

// A piece of work that must happen where the simulation runs.
class Runnable {
public:
    virtual ~Runnable() = default;
    virtual void run() = 0;
};

// The host controls a simulation's execution. Its component (SimulationContext::getHostComponent) publishes a port of this
// protocol as "oskiExec"; the debug interface of each component connects itself to it.
class OskiExecutionControlProtocolPlexor : public Port {
public:
    using Status = zorvane::OskiReturn_t;

    OskiExecutionControlProtocolPlexor();

    // These return at once; the host tells of the change when it has happened.
    SlaveConnector<Status()> run;
    SlaveConnector<Status(std::uint64_t)> stepCycle;
    SlaveConnector<Status()> stop;
    SlaveConnector<Status(std::uint32_t)> reset; // a level
    SlaveConnector<std::string(const std::string &)> getSystemProperty;
    SlaveConnector<Status(zorvane::Oski *, zorvane::OskiTargetInfo_t *)> getTargetInfo;
    SlaveConnector<std::uint32_t()> getExecMode; // an OskiMode
    // Returns when the work is done.
    SlaveConnector<Status(Runnable *)> runRunnable;
    SlaveConnector<bool()> getProxyingOK; // runRunnable can be used

    // What the host tells.
    MasterConnector<void()> callbackModeChangeRun;
    MasterConnector<void()> callbackModeChangeStop;
    MasterConnector<void(std::uint32_t)> callbackReset;
    MasterConnector<void()> callbackKillInterface;
    MasterConnector<void(const std::string &)> callbackMessage;
};

// The host's port "simExec": the simulation as a whole.
class SimExecutionControlProtocolPlexor : public Port {
public:
    SimExecutionControlProtocolPlexor();

    SlaveConnector<void()> stop;
    SlaveConnector<void()> simShutdown;
};

} // namespace kq
