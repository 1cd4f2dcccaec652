#include "Framework/ClockOutput.h"

#include "Framework/FrequencySource.h"

namespace kq {

ClockOutput::ClockOutput(v1_scheduler::FrequencySource &source, SchedulerInterfaceForComponents *scheduler)
    : source(source), scheduler(scheduler)
{
    rateInHz.addBehaviour<&ClockOutput::rate>(this);
    currentTicks.addBehaviour<&ClockOutput::ticks>(this);
    portConnectionChanging.addBehaviour<&ClockOutput::withdraw>(this);
    portConnectionChanged.addBehaviour<&ClockOutput::handOver>(this);
}

ClockOutput::~ClockOutput()
{
    portConnectionChanged.removeBehaviour<&ClockOutput::handOver>(this);
    disconnectAll();
}

double ClockOutput::rate()
{
    return source.getFrequencyHz();
}

std::uint64_t ClockOutput::ticks()
{
    return scheduler ? simulatorTicksToClockTicks(scheduler->currentTimeTicks(), source.getFrequencyHz(), *scheduler) : 0;
}

void ClockOutput::withdraw()
{
    setClock(nullptr);
}

void ClockOutput::handOver()
{
    setClock(&source);
}

void ClockOutput::reset()
{
    withdraw();
    handOver();
}

} // namespace kq
