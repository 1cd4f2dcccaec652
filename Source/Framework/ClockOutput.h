#pragma once

#include "Framework/ClockSignal.h"

namespace kq {

class SchedulerInterfaceForComponents;

// The driving side of a clock line. It passes its frequency source to the clocked side whenever the connection changes, and answers
// questions about its rate and ticks. The owner binds getClock.
class ClockOutput : public ClockSignal {
public:
    ClockOutput(v1_scheduler::FrequencySource &source, SchedulerInterfaceForComponents *scheduler);
    ~ClockOutput() override;

    // Passes the source to the clocked side once more.
    void reset();

private:
    double rate();
    std::uint64_t ticks();
    void withdraw();
    void handOver();

    v1_scheduler::FrequencySource &source;
    SchedulerInterfaceForComponents *const scheduler;
};

} // namespace kq
