#pragma once

#include "Framework/Signal.h"

#include <array>
#include <cstdint>

class PerformanceMonitors;
namespace cp {
class SerializationInterface;
}

// Outputs for overflows of performance counters. Software chooses a set of counters for each: a bit for each event counter, and bit 31 for
// the cycle counter. When a counter overflows that is in any set, or whose interrupt is enabled, the outputs with it in their set are
// asserted, and the others released. Clearing all these overflows releases all outputs.
class OverflowOutputs {
public:
    explicit OverflowOutputs(PerformanceMonitors &monitor);

    // DebugRequest has a set, but no output: the set only has counters watched.
    enum Output : unsigned { Irq, Fiq, Reset, DebugRequest };
    std::uint32_t getSet(Output output) const { return sets[output]; }
    void changeSet(Output output, std::uint32_t counters, bool isAdding);

    void serialize(cp::SerializationInterface &serializer);

    std::array<kq::Signal, DebugRequest> ports; // "val_irq", "val_fiq", "val_reset"

private:
    void overflowed(std::uint32_t counter);
    void allSeen();
    std::uint32_t allCounters() const;

    PerformanceMonitors &monitor;
    std::array<std::uint32_t, DebugRequest + 1> sets{};
};
