#pragma once

#include "Core/Timer/CounterComponent.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class CoreStateRuvel;

// The clock of a cluster's private timers, as each core sees it: it goes on while the core runs its turn.
class PeripheralClock {
public:
    PeripheralClock(const std::string &name, kq::SimulationContext *context, std::vector<CoreStateRuvel *> cores);

    void connect(kq::ClockSignal &clock) { counter.connectClock(clock); }
    // Nobody sees less than another core saw before.
    std::uint64_t now(unsigned core);
    // For timers that only this core has
    std::uint64_t ownNow(unsigned core) const;
    // Calls the timers back, and lets the core's turn end in time. Who waits for a later count asks again then.
    void wakeAt(unsigned core, std::uint64_t count);
    std::function<void()> onWake;

    void serialize(cp::SerializationInterface &serializer);

private:
    void wake() { onWake(); }

    CounterComponent counter;
    const std::vector<CoreStateRuvel *> cores;
    std::vector<std::uint64_t> next; // when each core's turn is to end
};
