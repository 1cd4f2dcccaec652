#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>

// A job for a worker thread.
class WorkerAction {
public:
    virtual ~WorkerAction() = default;
    virtual void Execute() = 0;

    bool isDone() const { return done; }

private:
    friend class WorkerThread;
    std::atomic<bool> done{false};
};

// A thread that does jobs one at a time, in the order in which they were posted. Whoever waits for a job can give up, so that a host call
// that never returns doesn't hold up the simulation.
class WorkerThread {
public:
    enum class Wait { GoOn, Stop, GiveUp }; // Stop and GiveUp end the wait; waitFor returns true for Stop

    explicit WorkerThread(std::string name);
    // Drops the jobs that have not begun. Ends the thread, or leaves it behind if it is in the middle of a job, which may never end.
    ~WorkerThread();

    // While a job is waited for, the function is asked at this interval whether to go on.
    void setPoller(std::chrono::milliseconds interval, std::function<Wait()> poller);

    // Starts the thread, which begins with the posted jobs. If it runs already, only withdraws a stop request.
    void start();
    // Ends all waits, and the thread after its current job.
    void requestStop();
    void post(std::shared_ptr<WorkerAction> action);
    // Returns whether a stop was requested, even if the job is done. After GiveUp, it may not be done: ask its isDone().
    bool waitFor(const WorkerAction &action);

private:
    struct State;

    static void run(std::shared_ptr<State> state);

    const std::string name;
    const std::shared_ptr<State> state; // shared with the thread, which may outlive this object
    std::chrono::milliseconds pollInterval{0};
    std::function<Wait()> poller;
};
