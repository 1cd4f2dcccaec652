// Carries out the requests of debuggers, which come on threads of their own. During a run, the thread that runs the simulation does their
// work; between runs, the debugger's own thread does it.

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

// Has the connectors find their peers now, which they do at first use: debuggers have them called on threads of their own later.
static void prepareCallbacks(kq::OskiExecutionControlProtocolPlexor &execution)
{
    execution.callbackModeChangeRun.isUnconnected();
    execution.callbackModeChangeStop.isUnconnected();
    execution.callbackReset.isUnconnected();
}

// Gives this thread control of the simulation while the object exists. Constructed with the lock held.
class ExecutionControl::Turn {
public:
    explicit Turn(ExecutionControl &control)
        : control(control)
        , outer(std::exchange(control.thread, std::this_thread::get_id()))
    {
    }
    ~Turn()
    {
        const std::lock_guard guard(control.lock);
        control.thread = outer;
        control.isRunning &= outer != std::thread::id();
        control.changed.notify_all();
    }

private:
    ExecutionControl &control;
    const std::thread::id outer;
};

Scheduler::End ExecutionControl::run(const std::function<Scheduler::End()> &proceed, const std::function<bool()> &isOver)
{
    std::unique_lock guard(lock);
    isRunWanted = true;
    changed.wait(guard, [this] { return isHere() || isFree(); });
    isRunWanted = false;
    const Turn turn(*this);
    prepareCallbacks(execution);
    isRunning = true;
    hasEnded = false;
    guard.unlock();
    Scheduler::End end;
    for (;;) {
        waitWhileHeld();
        end = proceed();
        if (end == Scheduler::End::Idle && !isShutDown && isModelDisabled && isModelDisabled()) {
            waitForDebugger();
            continue;
        }
        if ((end != Scheduler::End::Break && end != Scheduler::End::Stopped) || isShutDown || isOver())
            break;
        // Also if the simulation was stopped at the same moment
        if (kq::v1_scheduler::SchedulerRunnable *const broken = simulation.scheduler.broken()) {
            broken->clearBreak();
            guard.lock();
            isHeld = true;
            guard.unlock();
        }
    }
    guard.lock();
    isRunning = false;
    hasEnded = true;
    guard.unlock();
    execution.callbackModeChangeStop(); // some debuggers wait for this notification
    return end;
}

void ExecutionControl::waitWhileHeld()
{
    std::unique_lock guard(lock);
    if (!isHeld)
        return;
    isAwaited = true;
    while (isHeld && !isShutDown) {
        // Each request to stop is answered by this notification, even if a request to run has come just before, and this loop hasn't ended
        // in between.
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

void ExecutionControl::serveWaitingModel()
{
    serveJobs();
    waitWhileHeld();
}

// Waits until a debugger requests something. Called when the simulation has nothing to do, as a debugger keeps the model from running.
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
    isRunning = !isFree();
    return announceNextStop(std::move(guard));
}

// Doesn't wait until the simulation has stopped: debuggers are notified of that.
OskiReturn_t ExecutionControl::stop()
{
    std::unique_lock guard(lock);
    isHeld = true;
    simulation.scheduler.stop();
    return announceNextStop(std::move(guard));
}

OskiReturn_t ExecutionControl::announceNextStop(std::unique_lock<std::mutex> guard)
{
    if (isHere())
        return OskiStatusOk; // called from a notification: the next one follows when that has returned
    // The simulation may just have stopped by itself.
    isAwaited = true;
    changed.notify_all();
    const bool isLate = hasEnded;
    guard.unlock();
    if (isLate)
        doInTurn([this] {
            if (hasEnded) // still
                execution.callbackModeChangeStop();
        });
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

void ExecutionControl::withdraw()
{
    if (!execution.callbackKillInterface.isUnconnected())
        execution.callbackKillInterface();
}

std::uint32_t ExecutionControl::getMode()
{
    const std::lock_guard guard(lock);
    return isRunning ? OskiRun : OskiStop;
}

OskiReturn_t ExecutionControl::reset(std::uint32_t level)
{
    if (!resetModel)
        return OskiStatusUnsupported;
    doInTurn([&] {
        resetModel(static_cast<int>(level));
        prepareCallbacks(execution);
        execution.callbackReset(level);
    });
    return OskiStatusOk;
}

template <class Work>
void ExecutionControl::doInTurn(const Work &work)
{
    struct Call : kq::Runnable {
        explicit Call(const Work &work) : work(work) {}
        void run() override { work(); }
        const Work &work;
    } call(work);
    runRunnable(&call);
}

// False for calls that come from the simulation itself.
bool ExecutionControl::isProxyingOK()
{
    const std::lock_guard guard(lock);
    return !isHere();
}

OskiReturn_t ExecutionControl::runRunnable(kq::Runnable *work)
{
    std::unique_lock guard(lock);
    const auto mayBegin = [this] { return isHere() || (isFree() && !isRunWanted); };
    if (!mayBegin()) {
        Job job{work};
        jobs.push_back(&job);
        simulation.scheduler.postAsyncCallback(&callback);
        changed.notify_all();
        changed.wait(guard, [&] { return job.isDone || mayBegin(); });
        if (job.isDone)
            return OskiStatusOk;
        std::erase(jobs, &job);
    }
    const Turn turn(*this);
    guard.unlock();
    work->run();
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
