#pragma once

#include "Framework/ClockOutput.h"
#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/FrequencySource.h"

namespace kq {

// Drives a reference clock of 1 Hz on "clk_out".
class MasterClock : public ComponentWithSchedulerAccess {
public:
    MasterClock(const std::string &instanceName, SimulationContext *context);

private:
    void reset(int) { output.reset(); }

    FrequencyConstant1Hz source;
    ClockOutput output;
};

} // namespace kq
