#pragma once

#include "Framework/Signal.h"
#include "Models/Pravo32/PeripheralAlarms.h"

#include <array>
#include <cstdint>

class CoreStateRuvel;
class SysCoproc;
namespace kq {
class ClockSignal;
class Component;
}

// The performance monitor of Qualdo, which counts nothing but cycles. While it is disabled, its counters are timers with which software
// tests the platform: each asserts an output when it ends. The reset request lasts a cycle; software ends the interrupts by the control
// register.
class QualdoMonitor {
public:
    QualdoMonitor(kq::Component &cluster, CoreStateRuvel &core, SysCoproc &registers);

    void interconnect(kq::ClockSignal &coreClock) { alarms.connect(coreClock); }
    void serialize(cp::SerializationInterface &serializer);

    enum Counter : unsigned { Cycles, First, Second, CounterCount };
    template <Counter counter> std::uint32_t read();
    template <Counter counter> void write(std::uint32_t value);
    std::uint32_t readControl() { return control; }
    void writeControl(std::uint32_t value);
    // A bit for each counter
    void start(unsigned set);
    void stop(unsigned set);

    bool isOn() const { return control & 1; }
    std::uint32_t isOpenToUsers = 0;

private:
    struct Count {
        std::uint32_t held = 0;
        bool isRunning = false;
        std::uint64_t zero = 0; // the clock's count when the counter was 0
    };

    unsigned shift() const { return control & 8 ? 6 : 0; }
    void runFrom(Counter counter, std::uint32_t value);
    void ended(unsigned alarm);

    static constexpr unsigned endOfReset = CounterCount; // an alarm that ends the reset request after a cycle
    PeripheralAlarms alarms; // one for each counter, and endOfReset
    std::uint32_t control = 0;
    std::uint64_t firstCycle = 0; // where the cycle counter began, while the monitor is enabled
    std::array<Count, CounterCount> counts;
    std::array<kq::Signal, CounterCount> outputs; // "val_reset", "val_irq", "val_fiq"
};
