#pragma once

#include "Core/Timer/CounterComponent.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class CoreStateRuvel;

// The clock of a cluster's private timers. Each core sees it at its own simulated time, which advances during the core's turn.
class PeripheralClock {
public:
    PeripheralClock(const std::string &name, kq::SimulationContext *context, std::vector<CoreStateRuvel *> cores);

    void connect(kq::ClockSignal &clock) { counter.connectClock(clock); }
    // For what cores share: never less than another core has seen before.
    std::uint64_t now(unsigned core);
    // For timers that only this core has: its own time
    std::uint64_t ownNow(unsigned core) const;
    // Calls onWake at this count, and ends the core's turn in time for it. Only the earliest count is remembered: timers that wait for
    // later ones ask again in onWake.
    void wakeAt(unsigned core, std::uint64_t count);
    std::function<void()> onWake;

    void serialize(cp::SerializationInterface &serializer);

private:
    void wake() { onWake(); }

    CounterComponent counter;
    const std::vector<CoreStateRuvel *> cores;
    std::vector<std::uint64_t> next; // when each core's turn is to end
};
