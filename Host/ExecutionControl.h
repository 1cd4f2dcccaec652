#pragma once

#include "Debug/OskiExecutionControl.h"
#include "Framework/Component.h"
#include "Host/Simulation.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace host {

// Lets debuggers run, stop and reset a simulation. They find the ports of this component through the simulation context, and call them on
// threads of their own.
class ExecutionControl : public kq::Component {
public:
    explicit ExecutionControl(Simulation &simulation);
    ~ExecutionControl() override;

    // Functions that the platform provides for its model; each can be missing. The first one resets it.
    std::function<void(int level)> resetModel;
    // Ends the model's wait for input. Called on any thread.
    std::function<void()> interruptModel;
    // Whether a debugger keeps the model from running, by other means than stopping the simulation.
    std::function<bool()> isModelDisabled;

    // Calls proceed(), which runs the platform until something ends it. After a break that a debugger has asked for, and
    // that isn't the end of the program, it waits until the debugger lets the simulation go on, and calls it again.
    Scheduler::End run(const std::function<Scheduler::End()> &proceed, const std::function<bool()> &isOver);
    // Called regularly while the model waits for input: serves debuggers' requests, and stops the simulation if they want that.
    void serveWaitingModel();
    // Ends run() for good. Called on any thread.
    void shutDown();
    // Tells debuggers that the model is about to be deleted.
    void withdraw();

private:
    struct Job {
        kq::Runnable *work;
        bool isDone = false;
    };
    class Turn;

    zorvane::OskiReturn_t letRun();
    zorvane::OskiReturn_t stop();
    void stopSimulation() { stop(); }
    zorvane::OskiReturn_t reset(std::uint32_t level);
    std::uint32_t getMode();
    zorvane::OskiReturn_t runRunnable(kq::Runnable *work);
    bool isProxyingOK();
    // Has debuggers notified when the simulation stops. Called when one of them has let it run or stopped it.
    zorvane::OskiReturn_t announceNextStop(std::unique_lock<std::mutex> guard);
    // Does the work on this thread if no other controls the simulation, else on that one.
    template <class Work>
    void doInTurn(const Work &work);
    bool isHere() const { return thread == std::this_thread::get_id(); }
    bool isFree() const { return thread == std::thread::id(); }

    // The scheduler calls this on the thread that runs the simulation.
    class Callback final : public kq::v1_scheduler::SchedulerCallback {
    public:
        explicit Callback(ExecutionControl &control) : control(control) {}
        const char *getName() override { return "debugger"; }
        void run() override { control.serveJobs(); }

    private:
        ExecutionControl &control;
    };
    void serveJobs();
    void waitWhileHeld();
    void waitForDebugger();

    Simulation &simulation;
    kq::OskiExecutionControlProtocolPlexor execution;
    kq::SimExecutionControlProtocolPlexor wholeSimulation;

    std::mutex lock; // not held while debuggers are called, as they can call back
    std::condition_variable changed;
    // The thread that controls the simulation: it alone accesses the simulation and calls debuggers. It either runs the simulation or,
    // between runs, does a job.
    std::thread::id thread;
    bool isRunWanted = false; // run() waits for control, and gets it before further jobs
    bool isHeld = false;      // a debugger has stopped the simulation
    bool isAwaited = false;   // a debugger has let the simulation run, or stopped it, and is still to be notified that it has stopped
    bool isRunning = false;   // what debuggers are told: false between runs, and while one of them holds the simulation
    bool hasEnded = false;    // the last run has ended: a debugger that lets the simulation run is notified at once that it stops
    bool isShutDown = false;
    std::vector<Job *> jobs;
    Callback callback{*this};
};

} // namespace host
