#include "Framework/ThreadLock.h"

#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/Scheduler.h"

namespace kq {

ThreadLock::ThreadLock(SimulationContext *context)
    : context(context)
{
}

ThreadLock::~ThreadLock() = default;

void ThreadLock::wait()
{
    SchedulerInterfaceForComponents *const scheduler = getSchedulerInterface(context, "ThreadLock", "lock");
    if (!scheduler)
        return;
    const std::unique_ptr<v1_scheduler::ThreadSignal> returned(scheduler->createThreadSignal("lock"));
    queue.push_back(returned.get());
    while (isTaken) {
        const std::uint64_t before = timesReturned;
        scheduler->wait(returned.get());
        if (timesReturned == before) // nobody has given it back: the thread is to end
            break;
    }
    std::erase(queue, returned.get());
}

void ThreadLock::tellWaiting()
{
    for (const auto &work : std::exchange(waiting, {}))
        work();
    if (!queue.empty())
        queue.front()->notify();
}

} // namespace kq
