#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/Timer/CounterComponent.h"

#include <array>
#include <cstdint>
#include <string>

class CoreStateM;

// The counters of an M-profile core's watchpoint unit (DWT): one of cycles, and five of 8 bits that say what the cycles were used for. The
// time of sleep is measured, the rest are estimates. Overflows aren't traced. Comparators can wait for a number of cycles.
class WatchCountersM {
public:
    WatchCountersM(CoreStateM &core, const std::string &instanceName, kq::SimulationContext *context);

    void connectClock(kq::ClockSignal &clock) { this->clock.connectClock(clock); }
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The core's security state has changed, or who may observe it, or a debugger has halted it or has it go on.
    void updateCounting();
    // Reports the comparators whose value the cycle count has reached since the last call. To be called before a comparator changes, so that
    // its new value is only compared with cycles still to come.
    void compareCycles();
    // A comparator that compares the cycle count has changed.
    void updateComparators();
    void spentOnExceptions(std::uint64_t cycles) { count(Exceptions, cycles); }
    void sleepBegins() { sleptSince = now(); }
    void sleepEnds() { count(Sleep, now() - sleptSince); }
    // Called when a counter is read: one of these, or one of the performance monitors. Software that uses both gets wrong counts.
    void warnOfConflict(bool areOfMonitors);
    bool tracesExceptions() const { return control & TraceExceptions; }

    // --- Registers
    std::uint64_t readControl() const; // DWT_CTRL
    void writeControl(std::uint64_t value);
    std::uint64_t readCycles();
    void writeCycles(std::uint64_t value);
    std::uint64_t readProfile(const qx::RegisterAccess &access);
    void writeProfile(std::uint64_t value, const qx::RegisterAccess &access);

private:
    enum Profile : unsigned { Instructions, Exceptions, Sleep, Accesses, Folded, ProfileCount }; // CPICNT, EXCCNT, SLEEPCNT, LSUCNT, FOLDCNT
    // CountFirst enables the first counter of Profile, and the bits after it the others.
    enum Control : std::uint32_t { CountCycles = 1 << 0, TraceExceptions = 1 << 16, CountFirst = 1 << 17, NotWhenSecure = 1 << 23 };
    static constexpr std::uint32_t perCount = 8; // units of `profile` for each count

    std::uint64_t now();
    std::uint32_t countedCycles() { return static_cast<std::uint32_t>((isCounting ? now() : 0) + offset); }
    bool counts(Profile counter) const;
    void count(Profile counter, std::uint64_t amount);
    void advanceProfile();
    void onClock();

    CoreStateM &core;
    CounterComponent clock;
    std::uint32_t control = 0;
    bool isCounting = false;
    std::uint32_t offset = 0; // the register's distance from the clock's count, or its value while it stands still
    std::uint32_t lastLook = 0; // the cycle count up to which comparators have been checked
    std::array<std::uint64_t, ProfileCount> profile{};
    std::uint64_t instructionsSeen = 0, sleptSince = 0;
};
