#pragma once

#include "Core/CoreUnit.h"
#include "Framework/ClockTimer.h"

#include <array>
#include <cstdint>
#include <string>

class CoreState;

// Delays events, wake-ups by interrupts, and imprecise aborts, so that they reach the core some cycles after their cause.
class DelayedCauses final : public CoreUnit {
public:
    enum Cause : std::uint32_t { Event, Wakeup, Abort };

    DelayedCauses(CoreState &core, const std::string &instanceName, kq::SimulationContext *context);

    // Does nothing while another cause of the same kind is being delayed.
    void delay(Cause cause, std::uint32_t cycles);
    // Ends the delay of an abort, as software waits for it.
    void bringAbort();

    void reset(bool powerOn) override;
    void connect(kq::ClockSignal &clock) override;
    void serialize(cp::SerializationInterface &serializer) override;

private:
    template <void (CoreState::*arrive)()>
    std::uint32_t timerFired();

    CoreState &core;
    std::array<kq::ClockTimer, 3> timers;
};
