#include "Cache/Turn.h"

#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/Scheduler.h"

#include <utility>

namespace cache {

Turn::Turn(kq::SimulationContext *context)
    : context(context)
{
}

Turn::~Turn() = default;

void Turn::take()
{
    while (isTaken) {
        kq::SchedulerInterfaceForComponents *const scheduler = kq::getSchedulerInterface(context, "Turn", "cache");
        if (!scheduler)
            break;
        if (!returned)
            returned.reset(scheduler->createThreadSignal("cache turn"));
        const std::uint64_t before = timesReturned;
        scheduler->wait(returned.get());
        if (timesReturned == before) // nobody has: the thread is to end
            break;
    }
    isTaken = true;
}

void Turn::give()
{
    isTaken = false;
    ++timesReturned;
    if (returned)
        returned->notify();
}

}
