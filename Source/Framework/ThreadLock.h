#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace kq {

class SimulationContext;
namespace v1_scheduler {
class ThreadSignal;
}

// A lock for work during which other simulation threads may run, as memory lets them. Those that come meanwhile wait for it, and get it in their
// order. Who finds it free has it at once, though others may be about to go on.
class ThreadLock {
public:
    explicit ThreadLock(SimulationContext *context);
    ~ThreadLock();
    ThreadLock(const ThreadLock &) = delete;
    ThreadLock &operator=(const ThreadLock &) = delete;

    bool isFree() const { return !isTaken; }
    // Does the work at once or, if the lock is taken, directly after it has been given back.
    void doWhenFree(std::function<void()> work)
    {
        if (isTaken)
            waiting.push_back(std::move(work));
        else
            work();
    }

    // Has the lock while it exists. The lock is null if none is needed, or a caller has it already.
    class Holder {
    public:
        explicit Holder(ThreadLock *lock) : lock(lock) { if (lock) lock->take(); }
        ~Holder() { if (lock) lock->give(); }
        Holder(const Holder &) = delete;
        Holder &operator=(const Holder &) = delete;

    private:
        ThreadLock *lock;
    };

private:
    void take()
    {
        if (isTaken)
            wait();
        isTaken = true;
    }
    void wait();
    void give()
    {
        isTaken = false;
        ++timesReturned;
        if (!queue.empty() || !waiting.empty())
            tellWaiting();
    }
    void tellWaiting();

    SimulationContext *const context;
    std::vector<v1_scheduler::ThreadSignal *> queue; // of the threads that wait
    std::uint64_t timesReturned = 0;
    bool isTaken = false;
    std::vector<std::function<void()>> waiting;
};

} // namespace kq
