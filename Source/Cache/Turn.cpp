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
        scheduler->wait(returned.get());
    }
    isTaken = true;
}

void Turn::give()
{
    isTaken = false;
    if (returned)
        returned->notify();
}

}
