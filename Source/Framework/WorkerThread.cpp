// A host thread for jobs that may never end, such as reading the console for a semihosting call: whoever waits for one can give up.

#include "Framework/WorkerThread.h"

#include <condition_variable>
#include <cstdio>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>

#include <pthread.h>

struct WorkerThread::State {
    std::mutex lock;
    std::condition_variable workReady;    // for the worker
    std::condition_variable stateChanged; // for those who wait for a job
    std::deque<std::shared_ptr<WorkerAction>> queue;
    std::thread thread;
    bool running = false;
    bool stopRequested = false;
    bool busy = false;
};

WorkerThread::WorkerThread(std::string name) : name(std::move(name)), state(std::make_shared<State>()) {}

WorkerThread::~WorkerThread()
{
    requestStop();
    std::unique_lock guard(state->lock);
    state->queue.clear();
    if (!state->thread.joinable())
        return;
    if (state->busy) {
        state->thread.detach();
        return;
    }
    guard.unlock();
    state->thread.join();
}

void WorkerThread::setPoller(std::chrono::milliseconds interval, std::function<Wait()> newPoller)
{
    pollInterval = interval;
    poller = std::move(newPoller);
}

void WorkerThread::start()
{
    std::lock_guard guard(state->lock);
    state->stopRequested = false;
    if (!state->running) {
        state->running = true;
        if (state->thread.joinable())
            state->thread.join();
        state->thread = std::thread(run, state);
        pthread_setname_np(state->thread.native_handle(), name.substr(0, 15).c_str());
    }
    state->stateChanged.notify_all();
}

void WorkerThread::requestStop()
{
    std::lock_guard guard(state->lock);
    state->stopRequested = true;
    state->stateChanged.notify_all();
    state->workReady.notify_all();
}

void WorkerThread::post(std::shared_ptr<WorkerAction> action)
{
    std::lock_guard guard(state->lock);
    state->queue.push_back(std::move(action));
    state->workReady.notify_one();
}

// Waits until the job is done, a stop is requested, or the poller ends the wait.
bool WorkerThread::waitFor(const WorkerAction &action)
{
    std::unique_lock guard(state->lock);
    Wait answer = Wait::GoOn;
    while (!action.done && !state->stopRequested && answer == Wait::GoOn) {
        if (!poller) {
            state->stateChanged.wait(guard);
        } else if (state->stateChanged.wait_for(guard, pollInterval) == std::cv_status::timeout) {
            guard.unlock();
            answer = poller();
            guard.lock();
        }
    }
    return state->stopRequested || answer == Wait::Stop;
}

void WorkerThread::run(std::shared_ptr<State> state)
{
    std::unique_lock guard(state->lock);
    while (true) {
        state->workReady.wait(guard, [&] { return state->stopRequested || !state->queue.empty(); });
        if (state->stopRequested)
            break;
        auto action = std::move(state->queue.front());
        state->queue.pop_front();
        state->busy = true;
        guard.unlock();
        try {
            action->Execute();
        } catch (const std::exception &error) {
            std::fprintf(stderr, "WorkerThreadImpl Execute() threw: %s\n", error.what());
        }
        guard.lock();
        // A job that threw is over too: nobody should wait for it any longer.
        action->done = true;
        state->busy = false;
        state->stateChanged.notify_all();
    }
    state->running = false;
    state->stateChanged.notify_all();
}
