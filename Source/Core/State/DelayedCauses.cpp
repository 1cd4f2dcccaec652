/*
 * Holds causes back on three clock timers and then passes them to the core. The constructor binds
 * one CoreState method to each timer; delay() starts a timer, and timerFired() calls its method
 * when it expires. bringAbort() delivers a waiting abort early, while reset() drops whatever still
 * waits.
 */
#include "Core/State/DelayedCauses.h"

#include "Core/State/CoreState.h"
#include "Framework/SerializationInterface.h"

// The timers are created in the order of Cause, which indexes the array.
DelayedCauses::DelayedCauses(CoreState &core, const std::string &instanceName, kq::SimulationContext *context)
    : core(core)
    , timers{kq::ClockTimer(instanceName + ".delayed_event", context), kq::ClockTimer(instanceName + ".delayed_wakeup", context),
             kq::ClockTimer(instanceName + ".delayed_abort", context)}
{
    timers[Event].timerCallback.signal.addBehaviour<&DelayedCauses::timerFired<&CoreState::takeEvent>>(this);
    timers[Wakeup].timerCallback.signal.addBehaviour<&DelayedCauses::timerFired<&CoreState::takeWakeup>>(this);
    timers[Abort].timerCallback.signal.addBehaviour<&DelayedCauses::timerFired<&CoreState::signalAsyncAbort>>(this);
}

template <void (CoreState::*arrive)()>
std::uint32_t DelayedCauses::timerFired()
{
    (core.*arrive)();
    return 0;
}

void DelayedCauses::delay(Cause cause, std::uint32_t cycles)
{
    // A running timer keeps its deadline, so two causes of one kind can merge into a single
    // arrival.
    if (!timers[cause].isSet())
        timers[cause].set(cycles);
}

void DelayedCauses::bringAbort()
{
    if (!timers[Abort].isSet())
        return;
    // Cancelled first, or the timer would deliver the same abort again.
    timers[Abort].cancel();
    core.signalAsyncAbort();
}

void DelayedCauses::reset(bool)
{
    for (kq::ClockTimer &timer : timers)
        timer.cancel();
}

void DelayedCauses::connect(kq::ClockSignal &clock)
{
    for (kq::ClockTimer &timer : timers)
        kq::connectPorts(clock, timer.findPort("clk_in"));
}

void DelayedCauses::serialize(cp::SerializationInterface &serializer)
{
    serializer.start_object("delayed_causes");
    timers[Event].serialize("event", &serializer);
    timers[Wakeup].serialize("wakeup", &serializer);
    timers[Abort].serialize("abort", &serializer);
    serializer.end_object("delayed_causes");
}
