#pragma once

#include "Framework/ClockSignal.h"

namespace kq {

class SchedulerInterfaceForComponents;

// The driving side of a clock line: hands over its frequency source whenever the connection changes, and answers for it.
// Its owner binds getClock.
class ClockOutput : public ClockSignal {
public:
    ClockOutput(v1_scheduler::FrequencySource &source, SchedulerInterfaceForComponents *scheduler);
    ~ClockOutput() override;

    // Hands the source over anew.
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
