#include "Core/Component/OverflowWaiter.h"

#include "Core/Component/CoreScheduler.h"

OverflowWaiter::OverflowWaiter(const std::string &timerName, kq::SimulationContext *context) : overflowTimer(timerName, context)
{
    overflowTimer.timerCallback.signal.addBehaviour<&OverflowWaiter::onTimer>(this);
}

void OverflowWaiter::connectTo(CoreScheduler &scheduler)
{
    kq::connectPorts(scheduler.getClock().getOutput(), overflowTimer.findPort("clk_in"));
    scheduler.setOverflowWaiter(*this);
}

void OverflowWaiter::setTimer()
{
    if (const std::uint64_t delay = waitForOverflow())
        overflowTimer.set(delay);
    else if (overflowTimer.isSet())
        overflowTimer.cancel();
}

void OverflowWaiter::coreWokeUp()
{
    if (!overflowTimer.isSet())
        setTimer();
}
