#pragma once

#include "Framework/ClockOutput.h"
#include "Framework/ComponentTrace.h"
#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/FrequencyMultiplier.h"

namespace kq {

// Sets the ratio of a clock divider.
class ClockRateControl : public Port {
public:
    ClockRateControl();

    // Multiplier and divisor.
    PeerConnector<void(std::uint32_t, std::uint32_t)> set;
    PeerConnector<void(std::uint64_t, std::uint64_t)> set64;
};

// Drives on "clk_out" the clock of "clk_in" times mul / div. The port "rate" changes the ratio.
class ClockDivider : public ComponentWithSchedulerAccess {
public:
    ClockDivider(const std::string &instanceName, SimulationContext *context, std::uint64_t mul = 1, std::uint64_t div = 1);

    // Dividing by 0 stops the clock, with a warning.
    void setRate(std::uint64_t mul, std::uint64_t div);
    // Asks the other side of "clk_in" for a clock if none has been handed over.
    v1_scheduler::FrequencySource *getOutputClock();

private:
    void setRate32(std::uint32_t mul, std::uint32_t div) { setRate(mul, div); }
    void reset(int);
    void terminate();

    trace_source_t<std::uint64_t, std::uint64_t, std::uint64_t> rateTrace;
    bool traceEnded = false;
    FrequencyMultiplier multiplier;
    ComponentTrace traceRegistry;
    ClockSignal clkIn;
    ClockOutput clkOut;
    ClockRateControl rate;
};

} // namespace kq
