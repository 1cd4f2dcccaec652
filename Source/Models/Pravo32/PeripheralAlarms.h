#pragma once

#include "Models/Pravo32/PeripheralClock.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// One-shot timers of each core, with a callback at their end.
class PeripheralAlarms {
public:
    PeripheralAlarms(const std::string &name, kq::SimulationContext *context, std::vector<CoreStateRuvel *> cores, unsigned countOfEach);

    void connect(kq::ClockSignal &source) { clock.connect(source); }
    std::uint64_t now(unsigned core) { return clock.now(core); }
    void set(unsigned core, unsigned alarm, std::uint64_t end);
    void cancel(unsigned core, unsigned alarm) { endOf(core, alarm) = 0; }
    std::function<void(unsigned core, unsigned alarm)> onEnd;

    // 0 while it isn't set
    std::uint64_t &endOf(unsigned core, unsigned alarm) { return ends[core * countOfEach + alarm]; }
    // Saves the clock alone. The owner saves the alarms' ends, in fields of its own.
    void serializeClock(cp::SerializationInterface &serializer) { clock.serialize(serializer); }

private:
    void update();

    PeripheralClock clock;
    const unsigned countOfEach;
    std::vector<std::uint64_t> ends;
};
