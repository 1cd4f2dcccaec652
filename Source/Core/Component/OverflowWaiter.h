#pragma once

// The performance monitors of a core, while overflows of their counters have an effect. CoreScheduler::endTurnAfterInstructions() ends the
// core's turn at the earliest instruction at which a counter can overflow.
class OverflowWaiter {
public:
    // The core has come to that instruction. If no counter has overflowed, the monitors put the end of the turn off: events may be rarer than
    // instructions.
    virtual void overflowIsPossible() = 0;

    // The core goes on after a sleep, in which the monitors may have stopped waiting.
    virtual void coreWokeUp() = 0;

protected:
    ~OverflowWaiter() = default;
};
