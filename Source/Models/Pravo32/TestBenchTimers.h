#pragma once

#include "Models/Pravo32/PeripheralAlarms.h"

#include <cstdint>
#include <vector>

class CoreStateRuvel;
class SysCoproc;
namespace kq {
class ClockSignal;
class Component;
}

// Two timers of each core with which software on a test bench interrupts itself. Words that it writes to TPIDRURW start and stop them.
class TestBenchTimers {
public:
    TestBenchTimers(kq::Component &cluster, std::vector<CoreStateRuvel *> cores);

    // From now on, what software writes to the core's register is a command.
    void listenTo(SysCoproc &registers, std::uint32_t core);
    void interconnect(kq::ClockSignal &coreClock) { alarms.connect(coreClock); }
    void command(std::uint32_t core, std::uint32_t word);
    void serialize(cp::SerializationInterface &serializer);

private:
    const std::vector<CoreStateRuvel *> cores;
    PeripheralAlarms alarms; // for each core one of IRQ and one of FIQ
};
