#include "Framework/ClockDivider.h"

#include "Framework/Version.h"

#include <ostream>

namespace kq {

using v1_scheduler::FrequencySource;

ClockRateControl::ClockRateControl()
{
    registerBehaviour("set", set);
    registerBehaviour("set64", set64);
}

ClockDivider::ClockDivider(const std::string &instanceName, SimulationContext *context, std::uint64_t mul, std::uint64_t div)
    : ComponentWithSchedulerAccess(instanceName, context),
      rateTrace("rate", "Notify when the rate of a ClockDivider has been changed.",
          {{"current_time_in_simulator_ticks", "The current time in simulator ticks (and not clock ticks)."},
           {"mul", "Frequency Multiplier"},
           {"div", "Frequency Divider"}}),
      multiplier(getHierarchicalName(), getScheduler()),
      clkOut(multiplier, getScheduler())
{
    traceRegistry.setComponentInfo(getHierarchicalName(), "ClockDivider", quorinVersion);
    traceRegistry.addTraceSource(&rateTrace);
    traceRegistry.addTraceSource(&multiplier.trace);
    registerOskiInterface("", &traceRegistry);

    publishPeerPort("clk_in", clkIn);
    publishPeerPort("clk_out", clkOut);
    publishPeerPort("rate", rate);
    clkIn.setClock.addBehaviour<&FrequencyMultiplier::setInput>(&multiplier);
    clkOut.getClock.addBehaviour<&ClockDivider::getOutputClock>(this);
    rate.set.addBehaviour<&ClockDivider::setRate32>(this);
    rate.set64.addBehaviour<&ClockDivider::setRate>(this);
    control.reset.addBehaviour<&ClockDivider::reset>(this);
    control.terminate.addBehaviour<&ClockDivider::terminate>(this);
    control.populateOskiMap.addBehaviour<&ClockDivider::populateOskiMap>(this);

    setRate(mul, div);
}

void ClockDivider::setRate(std::uint64_t mul, std::uint64_t div)
{
    if (div == 0) {
        const std::string name = getHierarchicalName();
        if (mul == 0)
            messagef(Warning, "%s: ClockDivider::setRate(mul=0, div=0): mul=0 and div=0 is undefined and is not supported. Generating 0 Hz clock.\n", name.c_str());
        else
            messagef(Warning, "%s: ClockDivider::setRate(mul=%llu, div=0): div=0 implies inifinite frequency which is not supported. Generating 0 Hz clock.\n",
                     name.c_str(), static_cast<unsigned long long>(mul));
        mul = 0;
        div = 1;
    }
    if (!traceEnded && rateTrace.isActive())
        rateTrace.fire(getScheduler() ? getScheduler()->currentTimeTicks() : 0, mul, div);
    multiplier.setRatio(static_cast<double>(mul) / static_cast<double>(div));
}

FrequencySource *ClockDivider::getOutputClock()
{
    if (!(multiplier.getFrequencyHz() > 0))
        multiplier.setInput(clkIn.getClock());
    if (multiplier.getFrequencyHz() < 0)
        stream(Warning) << "Clock port " << clkIn.getHierarchicalName() << " is connected to a clock signal of frequency "
                        << multiplier.getFrequencyHz() << " less than 0Hz" << std::endl;
    return &multiplier;
}

void ClockDivider::reset(int)
{
    clkOut.reset();
    multiplier.fireTrace();
}

void ClockDivider::terminate()
{
    traceEnded = true;
    multiplier.endTrace();
}

} // namespace kq
