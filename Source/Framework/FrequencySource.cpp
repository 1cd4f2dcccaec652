#include "Framework/FrequencySource.h"

namespace kq {

using v1_scheduler::FrequencyObserver;

FrequencySourceWithObservers::~FrequencySourceWithObservers()
{
    destroying = true;
    observers.forEach([this](FrequencyObserver *observer) { observer->frequencySourceGone(this); });
}

void FrequencySourceWithObservers::addObserver(FrequencyObserver *observer)
{
    if (observer && !destroying && !observers.find([observer](FrequencyObserver *present) { return present == observer; }))
        observers.append(observer);
}

void FrequencySourceWithObservers::notifyObservers()
{
    observers.forEach([this](FrequencyObserver *observer) { observer->frequencyChanged(this); });
}

static std::uint64_t roundedTicks(double ticks)
{
    constexpr double limit = 18446744073709551616.0; // 2^64
    return ticks + 0.5 >= limit ? UINT64_MAX : static_cast<std::uint64_t>(ticks + 0.5);
}

std::uint64_t clockTicksToSimulatorTicks(std::uint64_t ticks, v1_scheduler::FrequencySource &source, SchedulerInterfaceForComponents &scheduler)
{
    const double hz = source.getFrequencyHz(), secondsPerTick = scheduler.secondsPerTick();
    return hz == 0 || secondsPerTick == 0 ? 0 : roundedTicks(static_cast<double>(ticks) / hz / secondsPerTick);
}

std::uint64_t simulatorTicksToClockTicks(std::uint64_t ticks, double hz, SchedulerInterfaceForComponents &scheduler)
{
    return roundedTicks(scheduler.secondsPerTick() * static_cast<double>(ticks) * hz);
}

} // namespace kq
