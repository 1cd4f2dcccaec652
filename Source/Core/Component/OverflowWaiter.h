#pragma once

#include "Framework/ClockTimer.h"

#include <cstdint>
#include <string>

class CoreScheduler;

// Base of a core's performance monitors, by which overflows take effect at the right instruction.
// CoreScheduler::endTurnAfterInstructions() ends the core's turn at the earliest instruction at which a counter can overflow. A timer calls
// the monitors then, since the platform only sees time pass between turns.
class OverflowWaiter {
public:
    // The core has come to that instruction. If no counter has overflowed, the monitors put the end of the turn off: events may be rarer than
    // instructions.
    virtual void overflowIsPossible() = 0;

    // The core goes on after a sleep, in which the monitors may have stopped waiting.
    void coreWokeUp();

protected:
    OverflowWaiter(const std::string &timerName, kq::SimulationContext *context);
    ~OverflowWaiter() = default;

    void connectTo(CoreScheduler &scheduler);
    void setTimer(); // to be called when an overflow may come at another time than before

    // Chooses the end of the turn. Returns the cycles until an overflow is possible, or 0 if none has an effect.
    virtual std::uint64_t waitForOverflow() = 0;
    // Called by the timer, and returns the cycles until its next call, or 0 for none.
    virtual std::uint64_t onTimer() = 0;

    kq::ClockTimer64 overflowTimer;
};
