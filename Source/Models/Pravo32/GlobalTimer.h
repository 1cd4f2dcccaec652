#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/SerializationInterface.h"

#include <cstdint>
#include <functional>
#include <vector>

class PeripheralClock;

// Counts up for all cores of a cluster, and compares the count with a value that each of them chooses.
class GlobalTimer {
public:
    // holdsInterrupts: an interrupt stays asserted until software clears the status. Otherwise it is a pulse.
    GlobalTimer(PeripheralClock &clock, unsigned cores, bool holdsInterrupts);

    void reset();
    void update(); // lets comparators match that are due; called when the clock wakes the timers
    void serialize(cp::SerializationInterface &serializer);

    std::function<void(unsigned core, bool level)> onInterrupt;
    std::vector<bool> isOpenToNonSecure; // by core

    qx::RegisterFrame<GlobalTimer> registers;

    // --- What the registers do. The requester is the number of the core. Writing a low half clears the high one.
    std::uint64_t readLow(const qx::RegisterAccess &access) { return updateAndCount(access.requester) & 0xFFFFFFFF; }
    std::uint64_t readHigh(const qx::RegisterAccess &access) { return updateAndCount(access.requester) >> 32; }
    void writeLow(std::uint64_t value, const qx::RegisterAccess &access) { setCount(access.requester, value); }
    void writeHigh(std::uint64_t value, const qx::RegisterAccess &access);
    std::uint64_t readControl(const qx::RegisterAccess &access) { return prescaler << 8 | comparators[access.requester].control | isEnabled; }
    void writeControl(std::uint64_t value, const qx::RegisterAccess &access);
    std::uint64_t readStatus(const qx::RegisterAccess &access);
    void writeStatus(std::uint64_t value, const qx::RegisterAccess &access);
    std::uint64_t readComparatorLow(const qx::RegisterAccess &access) { return comparators[access.requester].value & 0xFFFFFFFF; }
    std::uint64_t readComparatorHigh(const qx::RegisterAccess &access) { return comparators[access.requester].value >> 32; }
    void writeComparatorLow(std::uint64_t value, const qx::RegisterAccess &access) { setComparator(access.requester, value); }
    void writeComparatorHigh(std::uint64_t value, const qx::RegisterAccess &access);
    std::uint64_t readIncrement(const qx::RegisterAccess &access) { return comparators[access.requester].increment; }
    void writeIncrement(std::uint64_t value, const qx::RegisterAccess &access) { comparators[access.requester].increment = static_cast<std::uint32_t>(value); }

private:
    enum Control : std::uint32_t { Enable = 1, ComparatorEnable = 2, InterruptEnable = 4, AutoIncrement = 8 };

    struct Comparator {
        std::uint32_t control = 0, increment = 0;
        std::uint64_t value = 0;
        bool hasMatched = false;   // shown by the status register
        bool hasFired = false;     // has matched without auto-increment: rests until software writes GT_TCR or GT_COMP
    };

    std::uint64_t updateAndCount(unsigned core);
    std::uint64_t count(unsigned core); // at this core's simulated time, but never less than another core has seen
    void setCount(unsigned core, std::uint64_t value);
    void setComparator(unsigned core, std::uint64_t value);
    // Has the clock call back when the core's comparator matches.
    void schedule(unsigned core);

    PeripheralClock &clock;
    const bool holdsInterrupts;
    std::vector<Comparator> comparators;
    bool isEnabled = false;
    std::uint32_t prescaler = 0;
    std::uint64_t countAtStart = 0, start = 0; // the timer's count when it was started or written, and the clock's count then
};
