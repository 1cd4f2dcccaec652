#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/Component/OverflowWaiter.h"
#include "Core/State/EventCounts.h"

#include <array>
#include <cstdint>
#include <string>

class CoreStateM;
enum class OvalinEncoding : std::uint8_t;
class CoupledMemoryGate;
struct PerformanceEvent;

// The performance monitors of an M-profile core: 16-bit counters of events that software selects, and one of cycles. They are calculated
// from what the core counts anyway (EventCounts). A counter that overflows can halt the core, or cause the DebugMonitor exception.
class PerformanceUnitM final : OverflowWaiter {
public:
    static constexpr std::uint32_t mostCounters = 31;

    PerformanceUnitM(CoreStateM &core, std::uint32_t counterCount, const std::string &instanceName, kq::SimulationContext *context);

    void connectClock();
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The core's security state has changed, or who may observe it.
    void updateCounters();
    bool isEnabled() const { return control & Enable; }

    // The events that a vector instruction causes
    static EventSet eventsOf(OvalinEncoding encoding, std::uint32_t word);

    // --- Registers. Sets of counters have a bit for each event counter, and bit 31 for that of cycles.
    using Access = qx::RegisterAccess;
    std::uint32_t getCounterCount() const { return counterCount; }
    std::uint64_t readCounter(const Access &access);
    void writeCounter(std::uint64_t value, const Access &access) { setValue(access.index, value); }
    std::uint64_t readCycles() { return valueOf(cycles); }
    void writeCycles(std::uint64_t value) { setValue(cycles, value); }
    std::uint64_t readType(const Access &access) const { return counters[access.index].type; }
    void writeType(std::uint64_t value, const Access &access);
    std::uint64_t readEnabled() const { return enabled; }
    void enable(std::uint64_t set) { changeSet(enabled, enabled | set); }
    void disable(std::uint64_t set) { changeSet(enabled, enabled & ~set); }
    std::uint64_t readInterrupts() const { return interrupts; }
    void enableInterrupts(std::uint64_t set) { changeSet(interrupts, interrupts | set); }
    void disableInterrupts(std::uint64_t set) { changeSet(interrupts, interrupts & ~set); }
    std::uint64_t readOverflows();
    void setOverflows(std::uint64_t set);
    void clearOverflows(std::uint64_t set);
    void increment(std::uint64_t set);
    std::uint64_t readControl() const { return control; }
    void writeControl(std::uint64_t value);

private:
    enum Control : std::uint32_t {
        Enable = 1 << 0, ResetEvents = 1 << 1, ResetCycles = 1 << 2, NoSecureCycles = 1 << 5, FreezeOnOverflow = 1 << 9, TraceOnOverflow = 1 << 11
    };
    static constexpr std::uint32_t cycles = 31;

    struct Counter {
        std::uint32_t value = 0, type = 0;
        const PerformanceEvent *event = nullptr;
        std::uint64_t seen = 0; // the event's count at the last update
        bool isCounting = false;
    };

    void changeSet(std::uint32_t &set, std::uint64_t value);
    void chooseEvent(std::uint32_t index);
    bool isAllowed(std::uint32_t index) const;
    CoupledMemoryGate *memoryOf(const PerformanceEvent &event) const;
    std::uint64_t happened(const Counter &counter) const;
    std::uint32_t valueOf(std::uint32_t index);
    void setValue(std::uint32_t index, std::uint64_t value);
    void add(std::uint32_t index, std::uint64_t amount);
    void advance();
    bool isCountedElsewhere(const PerformanceEvent &event) const;
    std::uint64_t eventsLeft(std::uint32_t index) const;
    std::uint64_t instructionsToLook() const;
    std::uint64_t onTimer() override;
    std::uint64_t waitForOverflow() override;
    void overflowIsPossible() override;

    CoreStateM &core;
    const std::uint32_t counterCount, allCounters;
    std::array<Counter, mostCounters + 1> counters;
    std::uint32_t control = 0, enabled = 0, interrupts = 0, overflowed = 0;
    bool isFrozen = false;
    std::uint32_t passedTraceSteps = 0; // which of the first counters have counted another 256 events, a bit for each
};
