// A clock that is made from another one: its frequency is multiplied by a ratio.

#include "Framework/FrequencyMultiplier.h"

namespace kq {

using v1_scheduler::FrequencySource;

FrequencyMultiplier::Trace::Trace(FrequencyMultiplier &multiplier)
    : trace_source_t("frequency", "Notify when changes of frequency occur.",
          {{"current_time_in_simulator_ticks", "The current time in simulator ticks (and not clock ticks)."},
           {"input_frequency_Hz", "The input frequency for this clock source (truncated to an integer)."},
           {"output_frequency_Hz", "The output frequency of this clock source (truncated to an integer)."},
           {"known_invalid_frequency", "The input frequency was known to be invalid and so the output frequency is too.\n"
                                       "Not all frequency sources will provide information on the validity of the\n"
                                       "frequency it advertises."}}),
      multiplier(multiplier)
{
}

void FrequencyMultiplier::Trace::activationChanged(bool active)
{
    if (active)
        multiplier.fireTrace();
}

FrequencyMultiplier::FrequencyMultiplier(std::string name, SchedulerInterfaceForComponents *scheduler)
    : trace(*this), name(std::move(name)), scheduler(scheduler)
{
}

FrequencyMultiplier::~FrequencyMultiplier()
{
    if (input)
        input->removeObserver(this);
}

void FrequencyMultiplier::setInput(FrequencySource *newInput)
{
    if (input)
        input->removeObserver(this);
    input = newInput;
    if (input)
        input->addObserver(this);
    frequencyChanged(input);
}

void FrequencyMultiplier::setRatio(double newRatio)
{
    if (newRatio == ratio)
        return;
    ratio = newRatio;
    frequencyChanged(input);
}

const char *FrequencyMultiplier::getPathName()
{
    pathName = (input ? input->getPathName() : "<unconnected>") + ("/" + name);
    return pathName.c_str();
}

void FrequencyMultiplier::frequencyChanged(FrequencySource *)
{
    const double oldHz = outputHz;
    const bool wasValid = valid;
    inputHz = input ? input->getValidFrequencyHz() : -1;
    valid = inputHz != -1;
    if (!valid)
        inputHz = 0;
    outputHz = inputHz * ratio;
    if (outputHz != oldHz || valid != wasValid)
        notifyObservers();
    fireTrace();
}

void FrequencyMultiplier::frequencySourceGone(FrequencySource *)
{
    input = nullptr;
    frequencyChanged(nullptr);
}

void FrequencyMultiplier::fireTrace()
{
    if (input && !traceEnded && trace.isActive())
        trace.fire(scheduler ? scheduler->currentTimeTicks() : 0, static_cast<std::uint64_t>(inputHz), static_cast<std::uint64_t>(outputHz), !valid);
}

} // namespace kq
