#pragma once

#include "Debug/Oski.h"
#include "Framework/Port.h"

#include <string>

namespace kq {

// Work that must be done on the simulation's thread.
class Runnable {
public:
    virtual ~Runnable() = default;
    virtual void run() = 0;
};

// By this port protocol, the host lets debug interfaces control a simulation's execution. Its component
// (SimulationContext::getHostComponent) has the port "oskiExec"; the debug interface of each component connects itself to it.
class OskiExecutionControlProtocolPlexor : public Port {
public:
    using Status = zorvane::OskiReturn_t;

    OskiExecutionControlProtocolPlexor();

    // These return at once; the host calls the functions below when the change has happened.
    SlaveConnector<Status()> run;
    SlaveConnector<Status(std::uint64_t)> stepCycle;
    SlaveConnector<Status()> stop;
    SlaveConnector<Status(std::uint32_t)> reset; // the argument is a reset level
    SlaveConnector<std::string(const std::string &)> getSystemProperty;
    SlaveConnector<Status(zorvane::Oski *, zorvane::OskiTargetInfo_t *)> getTargetInfo;
    SlaveConnector<std::uint32_t()> getExecMode; // returns an OskiMode
    // Returns when the work is done.
    SlaveConnector<Status(Runnable *)> runRunnable;
    SlaveConnector<bool()> getProxyingOK; // whether runRunnable can be used

    // Called by the host.
    MasterConnector<void()> callbackModeChangeRun;
    MasterConnector<void()> callbackModeChangeStop;
    MasterConnector<void(std::uint32_t)> callbackReset;
    MasterConnector<void()> callbackKillInterface;
    MasterConnector<void(const std::string &)> callbackMessage;
};

// The protocol of the host's port "simExec", for the simulation as a whole.
class SimExecutionControlProtocolPlexor : public Port {
public:
    SimExecutionControlProtocolPlexor();

    SlaveConnector<void()> stop;
    SlaveConnector<void()> simShutdown;
};

} // namespace kq
