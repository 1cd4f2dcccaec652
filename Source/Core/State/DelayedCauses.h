#pragma once

#include "Core/CoreUnit.h"
#include "Framework/ClockTimer.h"

#include <array>
#include <cstdint>
#include <string>

class CoreState;

// Lets events, interrupts and late aborts reach the core some cycles after their cause.
class DelayedCauses final : public CoreUnit {
public:
    enum Cause : std::uint32_t { Event, Wakeup, Abort };

    DelayedCauses(CoreState &core, const std::string &instanceName, kq::SimulationContext *context);

    // Another of the same kind that is still on its way makes it unnecessary.
    void delay(Cause cause, std::uint32_t cycles);
    // Software waits for an abort that is on its way.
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
