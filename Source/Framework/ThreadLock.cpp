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
    while (isTaken) {
        SchedulerInterfaceForComponents *const scheduler = getSchedulerInterface(context, "ThreadLock", "lock");
        if (!scheduler)
            break;
        if (!returned)
            returned.reset(scheduler->createThreadSignal("lock"));
        const std::uint64_t before = timesReturned;
        scheduler->wait(returned.get());
        if (timesReturned == before) // nobody has given it back: the thread is to end
            break;
    }
}

void ThreadLock::tellWaiting()
{
    if (!waiting.empty())
        for (const auto &work : std::exchange(waiting, {}))
            work();
    if (returned)
        returned->notify();
}

} // namespace kq
