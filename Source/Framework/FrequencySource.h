#pragma once

#include "Framework/IterationSafeList.h"
#include "Framework/Scheduler.h"

#include <string>

namespace kq {

// A clock that tells its observers when its frequency changes.
class FrequencySourceWithObservers : public v1_scheduler::FrequencySource {
public:
    ~FrequencySourceWithObservers() override;

    // An observer is told once, however often it was added. It may add and remove observers while it is told.
    void addObserver(v1_scheduler::FrequencyObserver *observer) override;
    void removeObserver(v1_scheduler::FrequencyObserver *observer) override { observers.remove(observer); }

    double getValidFrequencyHz() override { return getFrequencyHz(); }
    const char *getPathName() override { return ""; }

protected:
    void notifyObservers();

private:
    IterationSafeList<v1_scheduler::FrequencyObserver, 4> observers;
    bool destroying = false;
};

class FrequencyConstant1Hz final : public FrequencySourceWithObservers {
public:
    explicit FrequencyConstant1Hz(std::string name) : name(std::move(name)) {}

    const char *getName() override { return name.c_str(); }
    const char *getPathName() override { return name.c_str(); }
    double getFrequencyHz() override { return 1; }

private:
    const std::string name;
};

// Both round to the nearest; a clock that stands still has no ticks.
std::uint64_t clockTicksToSimulatorTicks(std::uint64_t ticks, v1_scheduler::FrequencySource &source, SchedulerInterfaceForComponents &scheduler);
std::uint64_t simulatorTicksToClockTicks(std::uint64_t ticks, double hz, SchedulerInterfaceForComponents &scheduler);

} // namespace kq
