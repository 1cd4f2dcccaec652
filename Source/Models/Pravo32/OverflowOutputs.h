#pragma once

#include "Framework/Signal.h"

#include <array>
#include <cstdint>

class PerformanceMonitors;
namespace cp {
class SerializationInterface;
}

// Outputs that tell which performance counter has overflowed last: each is asserted when that counter is in its set. They
// need no interrupt enabled. Sets have a bit for each event counter, and bit 31 for that of cycles.
class OverflowOutputs {
public:
    explicit OverflowOutputs(PerformanceMonitors &monitor);

    // Requests to the core's debug logic have a set, too, which only makes counters be watched.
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
