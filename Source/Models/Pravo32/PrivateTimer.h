#pragma once

#include "Bus/RegisterFrame.h"
#include "Framework/SerializationInterface.h"

#include <cstdint>
#include <functional>

class PeripheralClock;

// The timer and the watchdog that a core has for itself: two counters that count down, and do something at 0.
class PrivateTimer {
public:
    enum Unit : unsigned { Timer, Watchdog, UnitCount };

    PrivateTimer(PeripheralClock &clock, unsigned core);

    void reset();
    void reset(Unit unit);
    // Catches up with the clock.
    void update();
    void serialize(cp::SerializationInterface &serializer);

    std::function<void(Unit unit, bool level)> onInterrupt;
    // Called when the watchdog expires.
    std::function<void()> onResetRequest;
    bool isOpenToNonSecure = false;

    qx::RegisterFrame<PrivateTimer> registers;

    // --- What the registers do
    template <Unit unit> std::uint64_t readLoad() { return counters[unit].load; }
    template <Unit unit> void writeLoad(std::uint64_t value) { writeLoad(unit, static_cast<std::uint32_t>(value)); }
    template <Unit unit> std::uint64_t readCount() { return count(unit); }
    template <Unit unit> void writeCount(std::uint64_t value) { start(unit, static_cast<std::uint32_t>(value)); }
    template <Unit unit> std::uint64_t readControl() { return counters[unit].control; }
    template <Unit unit> void writeControl(std::uint64_t value) { writeControl(unit, static_cast<std::uint32_t>(value)); }
    template <Unit unit> std::uint64_t readStatus() { return hasExpired(unit); }
    template <Unit unit> void writeStatus(std::uint64_t value) { clearStatus(unit, value & 1); }
    std::uint64_t readResetStatus();
    void writeResetStatus(std::uint64_t value);
    void writeDisable(std::uint64_t value);

private:
    enum Control : std::uint32_t { Enable = 1, AutoReload = 2, InterruptEnable = 4, WatchdogMode = 8 };

    struct Counter {
        std::uint32_t load = 0, control = 0;
        bool isWatchdog = false; // until it is reset, or software writes two certain words in a row
        bool isCounting = false, hasExpired = false;
        std::uint32_t held = 0;       // the count while it stands still
        std::uint64_t zero = 0;       // the clock's count at which this counter reaches 0
        std::uint64_t period() const { return (control >> 8 & 0xFF) + 1; }
    };

    std::uint32_t count(Unit unit);
    void start(Unit unit, std::uint32_t from);
    void writeLoad(Unit unit, std::uint32_t value);
    void writeControl(Unit unit, std::uint32_t value);
    bool hasExpired(Unit unit);
    void clearStatus(Unit unit, bool isCleared);
    void expire(Unit unit, std::uint64_t now);

    PeripheralClock &clock;
    const unsigned core;
    Counter counters[UnitCount];
    bool hasRequestedReset = false;
    std::uint32_t lastDisableWord = 0;
};
