#pragma once

#include "Framework/FrequencySource.h"
#include "Framework/TraceSource.h"

namespace kq {

// A clock made of another one and a ratio. Without a source it stands still and has no valid frequency.
class FrequencyMultiplier final : public FrequencySourceWithObservers, public v1_scheduler::FrequencyObserver {
public:
    FrequencyMultiplier(std::string name, SchedulerInterfaceForComponents *scheduler);
    ~FrequencyMultiplier() override;

    void setInput(v1_scheduler::FrequencySource *newInput);
    void setRatio(double newRatio);

    const char *getName() override { return name.c_str(); }
    double getFrequencyHz() override { return outputHz; }
    double getValidFrequencyHz() override { return valid ? outputHz : -1.0; }
    const char *getPathName() override;

    void frequencyChanged(v1_scheduler::FrequencySource *) override;
    void frequencySourceGone(v1_scheduler::FrequencySource *) override;

    // Fires at every change of the input or the ratio, and when somebody starts to listen.
    class Trace : public trace_source_t<std::uint64_t, std::uint64_t, std::uint64_t, bool> {
    public:
        explicit Trace(FrequencyMultiplier &multiplier);

    private:
        void activationChanged(bool active) override;

        FrequencyMultiplier &multiplier;
    } trace;

    void fireTrace();
    void endTrace() { traceEnded = true; }

private:
    const std::string name;
    std::string pathName; // what getPathName() returned last
    SchedulerInterfaceForComponents *const scheduler;
    v1_scheduler::FrequencySource *input = nullptr;
    double ratio = 1;
    double inputHz = 0, outputHz = 0;
    bool valid = false;
    bool traceEnded = false;
};

} // namespace kq
