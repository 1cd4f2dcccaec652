#pragma once

#include "Core/SystemRegisters/AccessControl.h"
#include "Framework/ClockTimer.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>

class CoreStateRuvel;

// The performance monitors of a 64-bit core: counters of events that a program chooses, and one of cycles, of which
// each instruction takes one. What instructions are counted by is the core's own count of them, so that counting costs
// nothing while they run.
class QorRuvelPMU {
public:
    static constexpr std::uint32_t maxEventCounters = 31;

    enum Event : std::uint32_t {
        SoftwareIncrement = 0x00,
        InstructionRetired = 0x08,
        ExceptionTaken = 0x09,
        ExceptionReturn = 0x0A,
        CpuCycles = 0x11,
        Chain = 0x1E, // an odd counter: overflows of the one below
    };

    QorRuvelPMU(CoreStateRuvel &core, const std::string &instanceName, kq::SimulationContext *context);
    QorRuvelPMU(const QorRuvelPMU &) = delete;
    QorRuvelPMU &operator=(const QorRuvelPMU &) = delete;

    void connectClock(kq::ClockSignal &clock);
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The core's level, security state or controls changed.
    void stateChanged()
    {
        if (enabled)
            updateCounters();
    }
    void countEvent(Event event)
    {
        if (enabled)
            addToAll(event, 1);
    }

    // --- Registers. Sets of counters have a bit for each event counter, and bit 31 for that of cycles.
    std::uint64_t readPMCR();
    void writePMCR(std::uint64_t value);
    std::uint32_t readCountEnable() { return enabled; }
    void writeCountEnableSet(std::uint64_t set);
    void writeCountEnableClear(std::uint64_t set);
    std::uint32_t readInterruptEnable() { return interruptsEnabled; }
    void writeInterruptEnableSet(std::uint64_t set);
    void writeInterruptEnableClear(std::uint64_t set);
    std::uint32_t readOverflowStatus();
    void writeOverflowSet(std::uint64_t set);
    void writeOverflowClear(std::uint64_t set);
    void writeSoftwareIncrement(std::uint64_t set);
    std::uint64_t readCounter(std::uint32_t index);
    void writeCounter(std::uint64_t value, std::uint32_t index);
    std::uint32_t readEventType(std::uint32_t index) { return counters[index].type; }
    void writeEventType(std::uint64_t value, std::uint32_t index);
    // Of the counter that PMSELR names.
    std::uint64_t readSelectedCounter() { return readCounter(selected); }
    void writeSelectedCounter(std::uint64_t value) { writeCounter(value, selected); }
    std::uint32_t readSelectedType() { return readEventType(selected); }
    void writeSelectedType(std::uint64_t value) { writeEventType(value, selected); }
    std::uint32_t getSelection() const { return selected; }
    void setSelection(std::uint64_t value) { selected = value & 31; }
    std::uint32_t userPermissions = 0; // PMUSERENR

    // What EL0 needs in PMUSERENR for most registers, for the cycles, for software increments, for the event counters
    // and for choosing one.
    using Rule = std::unique_ptr<SystemRegisterAccessControl>;
    const Rule userAccess, userCycleAccess, userIncrementAccess, userCounterAccess, userSelectionAccess;

    kq::Signal interrupt;

private:
    static constexpr std::uint32_t cycles = 31;

    struct Counter {
        std::uint64_t value = 0;
        std::uint32_t type = 0; // the event, and the levels at which it counts
        bool isCounting = false;
    };

    std::uint32_t allCounters() const;
    Event eventOf(std::uint32_t index) const;
    bool countsInstructions(std::uint32_t index) const;
    unsigned widthOf(std::uint32_t index) const;
    bool isAllowed(std::uint32_t index) const;
    void add(std::uint32_t index, std::uint64_t amount);
    void addToAll(Event event, std::uint64_t amount);
    // Counts the instructions since the last call.
    void advance();
    void updateCounters();
    void updateInterrupt();
    std::uint64_t instructionsToInterrupt() const;
    std::uint64_t onTimer();

    CoreStateRuvel &core;
    // Counters overflow unseen until somebody looks, but an interrupt must come in time.
    kq::ClockTimer64 overflowTimer;
    std::array<Counter, maxEventCounters + 1> counters;
    std::uint64_t instructionsCounted = 0;
    std::uint32_t control = 0;
    std::uint32_t enabled = 0;
    std::uint32_t interruptsEnabled = 0;
    std::uint32_t overflowed = 0;
    std::uint32_t selected = 0;
};
