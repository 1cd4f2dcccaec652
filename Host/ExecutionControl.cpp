#include "Host/ExecutionControl.h"

#include <algorithm>
#include <utility>

using namespace zorvane;

namespace host {

ExecutionControl::ExecutionControl(Simulation &simulation)
    : Component("host", &simulation)
    , simulation(simulation)
{
    execution.run.addBehaviour<&ExecutionControl::letRun>(this);
    execution.stop.addBehaviour<&ExecutionControl::stop>(this);
    execution.reset.addBehaviour<&ExecutionControl::reset>(this);
    execution.getExecMode.addBehaviour<&ExecutionControl::getMode>(this);
    execution.runRunnable.addBehaviour<&ExecutionControl::runRunnable>(this);
    execution.getProxyingOK.addBehaviour<&ExecutionControl::isProxyingOK>(this);
    wholeSimulation.stop.addBehaviour<&ExecutionControl::stopSimulation>(this);
    wholeSimulation.simShutdown.addBehaviour<&ExecutionControl::shutDown>(this);
    publishPeerPort("oskiExec", execution);
    publishPeerPort("simExec", wholeSimulation);
    simulation.hostComponent = this;
}

ExecutionControl::~ExecutionControl()
{
    simulation.scheduler.withdrawAsyncCallback(&callback);
    simulation.hostComponent = nullptr;
}

// Debuggers have these called on threads of their own. Connectors look whom they reach when they are first asked: here.
static void prepareCallbacks(kq::OskiExecutionControlProtocolPlexor &execution)
{
    execution.callbackModeChangeRun.isUnconnected();
    execution.callbackModeChangeStop.isUnconnected();
    execution.callbackReset.isUnconnected();
}

Scheduler::End ExecutionControl::run(const std::function<Scheduler::End()> &proceed, const std::function<bool()> &isOver)
{
    {
        const std::lock_guard guard(lock);
        prepareCallbacks(execution);
        thread = std::this_thread::get_id();
        isRunning = true;
        hasEnded = false;
    }
    Scheduler::End end;
    for (;;) {
        waitWhileHeld();
        end = proceed();
        if (end == Scheduler::End::Idle && !isShutDown && isModelDisabled()) {
            waitForDebugger();
            continue;
        }
        if ((end != Scheduler::End::Break && end != Scheduler::End::Stopped) || isShutDown || isOver())
            break;
        // Also where somebody has stopped the simulation at the same moment
        if (kq::v1_scheduler::SchedulerRunnable *const broken = simulation.scheduler.broken()) {
            broken->clearBreak();
            const std::lock_guard guard(lock);
            isHeld = true;
        }
    }
    std::unique_lock guard(lock);
    serveJobs();
    isRunning = false;
    thread = {};
    hasEnded = true;
    guard.unlock();
    execution.callbackModeChangeStop(); // debuggers may wait for it
    return end;
}

void ExecutionControl::waitWhileHeld()
{
    std::unique_lock guard(lock);
    if (!isHeld)
        return;
    isAwaited = true;
    while (isHeld && !isShutDown) {
        // Whoever stops the simulation waits to be told, also when it was let go just before that.
        if (std::exchange(isAwaited, false)) {
            isRunning = false;
            guard.unlock();
            execution.callbackModeChangeStop();
        } else {
            changed.wait(guard, [this] { return isAwaited || isShutDown || !jobs.empty(); });
            guard.unlock();
            serveJobs();
        }
        guard.lock();
    }
    isRunning = true;
    guard.unlock();
    execution.callbackModeChangeRun();
}

// Until it asks for anything.
void ExecutionControl::waitForDebugger()
{
    {
        std::unique_lock guard(lock);
        changed.wait(guard, [this] { return isHeld || isShutDown || !jobs.empty(); });
    }
    serveJobs();
}

OskiReturn_t ExecutionControl::letRun()
{
    std::unique_lock guard(lock);
    isHeld = false;
    isAwaited = true;
    isRunning = thread != std::thread::id();
    changed.notify_all();
    if (!hasEnded)
        return OskiStatusOk;
    guard.unlock();
    execution.callbackModeChangeStop();
    return OskiStatusOk;
}

OskiReturn_t ExecutionControl::stop()
{
    std::unique_lock guard(lock);
    isHeld = true;
    simulation.scheduler.stop();
    if (thread == std::this_thread::get_id())
        return OskiStatusOk;
    // Perhaps it has just stopped by itself.
    isAwaited = true;
    changed.notify_all();
    if (!hasEnded)
        return OskiStatusOk;
    guard.unlock();
    execution.callbackModeChangeStop();
    return OskiStatusOk;
}

void ExecutionControl::shutDown()
{
    const std::lock_guard guard(lock);
    isShutDown = true;
    if (interruptModel)
        interruptModel();
    simulation.scheduler.stop();
    changed.notify_all();
}

std::uint32_t ExecutionControl::getMode()
{
    const std::lock_guard guard(lock);
    return isRunning ? OskiRun : OskiStop;
}

OskiReturn_t ExecutionControl::reset(std::uint32_t level)
{
    struct Reset : kq::Runnable {
        Reset(ExecutionControl &control, int level) : control(control), level(level) {}
        void run() override { control.resetModel(level); }
        ExecutionControl &control;
        int level;
    } work(*this, static_cast<int>(level));
    runRunnable(&work);
    {
        const std::lock_guard guard(lock);
        prepareCallbacks(execution);
    }
    execution.callbackReset(level);
    return OskiStatusOk;
}

// Not for calls that come from the simulation itself.
bool ExecutionControl::isProxyingOK()
{
    const std::lock_guard guard(lock);
    return thread != std::this_thread::get_id();
}

OskiReturn_t ExecutionControl::runRunnable(kq::Runnable *work)
{
    std::unique_lock guard(lock);
    if (thread == std::thread::id()) {
        work->run(); // no run begins before the lock is free
        return OskiStatusOk;
    }
    if (thread == std::this_thread::get_id()) {
        guard.unlock();
        work->run();
        return OskiStatusOk;
    }
    Job job{work};
    jobs.push_back(&job);
    simulation.scheduler.postAsyncCallback(&callback);
    changed.notify_all();
    changed.wait(guard, [&] { return job.isDone; });
    return OskiStatusOk;
}

void ExecutionControl::serveJobs()
{
    std::unique_lock guard(lock);
    for (Job *job : std::exchange(jobs, {})) {
        guard.unlock();
        job->work->run();
        guard.lock();
        job->isDone = true;
    }
    changed.notify_all();
}

} // namespace host
