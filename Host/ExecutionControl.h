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

// Runs a simulation as debuggers want it. They find the ports of this component through the simulation context, and call
// them on threads of their own.
class ExecutionControl : public kq::Component {
public:
    explicit ExecutionControl(Simulation &simulation);
    ~ExecutionControl() override;

    // What the platform knows of its model. Each may be missing.
    // Resets the model.
    std::function<void(int level)> resetModel;
    // Has it wait for no input any more. Called on any thread.
    std::function<void()> interruptModel;
    // Whether a debugger keeps the model from running, by other means than stopping the simulation.
    std::function<bool()> isModelDisabled;

    // Calls proceed(), which runs the platform until something ends it. After a break that a debugger has asked for, and
    // that isn't the end of the program, it waits until the debugger lets the simulation go on, and calls it again.
    Scheduler::End run(const std::function<Scheduler::End()> &proceed, const std::function<bool()> &isOver);
    // The model waits for something: meanwhile debuggers get what they ask for, and find the simulation stopped if they want that.
    void serveWaitingModel();
    // Ends that for good.
    void shutDown();
    // Tells debuggers that the model is about to go.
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
    // Tells whoever has let the simulation go, or stopped it, when it stops.
    zorvane::OskiReturn_t expectStop(std::unique_lock<std::mutex> guard);
    // Does work in a turn of this thread, or in that of the thread that has the simulation.
    template <class Work>
    void doInTurn(const Work &work);
    bool isHere() const { return thread == std::this_thread::get_id(); }
    bool isFree() const { return thread == std::thread::id(); }

    // The scheduler calls it where the simulation runs.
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

    std::mutex lock; // not held while debuggers are called, who may ask back
    std::condition_variable changed;
    // The thread that has the simulation: it alone touches it and calls debuggers. It is the one that runs it or, between runs, one
    // with a job.
    std::thread::id thread;
    bool isRunWanted = false; // and comes before further jobs
    bool isHeld = false;      // by a debugger
    bool isAwaited = false;   // that the simulation stops: somebody has let it go or stopped it since that was told
    bool isRunning = false;
    bool hasEnded = false;    // the last run has ended: whoever wants to go on is told at once that the simulation stops
    bool isShutDown = false;
    std::vector<Job *> jobs;
    Callback callback{*this};
};

} // namespace host
