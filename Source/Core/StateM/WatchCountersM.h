#pragma once

#include "Bus/RegisterFrame.h"
#include "Core/Timer/CounterComponent.h"

#include <array>
#include <cstdint>
#include <string>

class CoreStateM;

// What the watchpoint unit (DWT) of an M-profile core counts: cycles, and in five counters of 8 bits where they go. The latter
// are estimates. Comparators can wait for a number of cycles.
class WatchCountersM {
public:
    WatchCountersM(CoreStateM &core, const std::string &instanceName, kq::SimulationContext *context);

    void connectClock(kq::ClockSignal &clock) { this->clock.connectClock(clock); }
    void reset();
    void serialize(cp::SerializationInterface &serializer);

    // The core has changed its security state, or what it lets others see.
    void updateCounting();
    // A comparator that waits for cycles has changed.
    void updateComparators();
    void exceptionTaken() { count(Exceptions, 1); }
    void sleepBegins() { sleptSince = now(); }
    void sleepEnds() { count(Sleep, now() - sleptSince); }
    void warnOfConflict(bool areOfMonitors); // while a counter is read
    bool tracesExceptions() const { return control & TraceExceptions; }

    // --- Registers
    std::uint64_t readControl() const; // DWT_CTRL
    void writeControl(std::uint64_t value);
    std::uint64_t readCycles();
    void writeCycles(std::uint64_t value);
    std::uint64_t readProfile(const qx::RegisterAccess &access);
    void writeProfile(std::uint64_t value, const qx::RegisterAccess &access);

private:
    enum Profile : unsigned { Instructions, Exceptions, Sleep, Accesses, Folded, ProfileCount }; // in the order of their registers
    enum Control : std::uint32_t { CountCycles = 1 << 0, TraceExceptions = 1 << 16, CountFirst = 1 << 17, NotWhenSecure = 1 << 23 };
    static constexpr std::uint32_t perCount = 8; // in which the profile is kept

    std::uint64_t now();
    bool counts(Profile counter) const;
    void count(Profile counter, std::uint64_t amount);
    void advanceProfile();
    void onClock();

    CoreStateM &core;
    CounterComponent clock;
    std::uint32_t control = 0;
    bool isCounting = false;
    std::uint32_t offset = 0; // between the register and the clock, or the register itself while it stands still
    std::uint32_t lastLook = 0; // comparators have been served up to this number of cycles
    std::array<std::uint64_t, ProfileCount> profile{};
    std::uint64_t instructionsSeen = 0, sleptSince = 0;
};
