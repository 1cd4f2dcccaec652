#pragma once

#include "Framework/ClockSignal.h"
#include "Framework/ComponentWithSchedulerAccess.h"
#include "Framework/SerializationInterface.h"

namespace kq {

namespace v1_scheduler {
class SchedulerTimer;
}

// Asks the timer's owner, when the time is up, for the ticks to the next call; 0 stops the timer.
template<class Ticks>
class BasicTimerCallbackPort : public Port {
public:
    BasicTimerCallbackPort();

    PeerConnector<Ticks()> signal;
};

template<class Ticks>
class BasicTimerControl : public Port {
public:
    BasicTimerControl();

    PeerConnector<void()> cancel;
    PeerConnector<void(Ticks)> set;
    PeerConnector<bool()> isSet;
    PeerConnector<Ticks()> remaining;
};

// Counts ticks of its input clock on a timer of the scheduler. While the clock is stopped, the ticks that are left wait; a change of the
// frequency doesn't change their number.
class ClockTimerBase : public ComponentWithSchedulerAccess, public cp::Serializable {
public:
    ~ClockTimerBase() override;

    void cancel();
    bool isSet();
    std::uint64_t remaining();

    void serialize(const char *name, cp::SerializationInterface *serializer) override;

protected:
    ClockTimerBase(const std::string &instanceName, SimulationContext *context);

    void start(std::uint64_t ticks);
    // Calls the owner, who returns the ticks to the next call.
    virtual std::uint64_t callUserCallback() = 0;

private:
    class Events;

    void setInputClock(v1_scheduler::FrequencySource *newSource);
    std::uint64_t takeChunk(std::uint64_t ticks);
    std::uint64_t timerFired();
    void frequencyChanged();
    void clockGone();

    SchedulerInterfaceForComponents &scheduler;
    const std::unique_ptr<Events> events;
    const std::unique_ptr<v1_scheduler::SchedulerTimer> hostTimer;
    v1_scheduler::FrequencySource *source = nullptr;
    double cachedHz = 0;             // the frequency when the scheduler's timer was set
    std::uint64_t carryTicks = 0;    // to be counted after the scheduler's timer has fired
    std::uint64_t pendingTicks = 0;  // to be counted when the clock runs again
    bool pending = false;
    ClockSignal clkIn;
};

// Published ports: "clk_in", "timer_callback", "timer_control".
template<class Ticks>
class BasicClockTimer : public ClockTimerBase {
public:
    BasicClockTimer(const std::string &instanceName, SimulationContext *context);

    void set(Ticks ticks) { start(ticks); }

    BasicTimerCallbackPort<Ticks> timerCallback;

private:
    std::uint64_t callUserCallback() override { return timerCallback.signal(); }
    Ticks remainingTicks() { return static_cast<Ticks>(remaining()); }

    BasicTimerControl<Ticks> timerControl;
};

using TimerCallbackPort = BasicTimerCallbackPort<std::uint32_t>;
using TimerCallback64Port = BasicTimerCallbackPort<std::uint64_t>;
using TimerControl = BasicTimerControl<std::uint32_t>;
using TimerControl64 = BasicTimerControl<std::uint64_t>;
using ClockTimer = BasicClockTimer<std::uint32_t>;
using ClockTimer64 = BasicClockTimer<std::uint64_t>;

extern template class BasicClockTimer<std::uint32_t>;
extern template class BasicClockTimer<std::uint64_t>;

} // namespace kq
