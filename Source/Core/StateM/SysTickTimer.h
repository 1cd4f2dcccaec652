#pragma once

#include "Core/Timer/CounterComponent.h"

#include <cstdint>
#include <string>

class CoreStateM;

// The system tick timer of an M-profile core: it counts down, on the clock of the core or on one of the platform's, begins
// again at the reload value, and can raise its exception each time it gets to 0.
class SysTickTimer {
public:
    SysTickTimer(CoreStateM &core, std::uint32_t exception, const std::string &instanceName, kq::SimulationContext *context);

    void connectClocks(kq::ClockSignal &core, kq::ClockSignal &reference);
    void reset();
    // While a debugger has halted the core
    void pause(bool on);

    // Catches up with the clock.
    void update() { catchUp(true); }
    // The same when the timer's exception isn't pending any more: each time that the count got to 0 meanwhile was part of that one.
    void exceptionCleared() { catchUp(false); }

    // SYST_CSR, SYST_RVR, SYST_CVR and SYST_CALIB. Reading the first one clears a flag, but not for a debugger.
    std::uint32_t readControl(bool isDebugger);
    void writeControl(std::uint32_t value);
    std::uint32_t readReload() const { return reload; }
    void writeReload(std::uint32_t value);
    std::uint32_t readCurrent();
    void writeCurrent();
    std::uint32_t readCalibration() const { return calibration; }
    void setCalibration(std::uint32_t inputs);

    void serialize(cp::SerializationInterface &serializer);

private:
    enum Control : std::uint32_t { Enable = 1, TickInterrupt = 2, CoreClock = 4, CountFlag = 1 << 16 };

    CounterComponent &source() { return control & CoreClock ? coreCounter : referenceCounter; }
    std::uint64_t now(CounterComponent &counter);
    void catchUp(bool canRaise);
    void start();
    void stop();

    CoreStateM &core;
    const std::uint32_t exception;
    CounterComponent coreCounter, referenceCounter;
    std::uint32_t control = 0;
    std::uint32_t reload = 0;
    std::uint32_t calibration = 0;
    std::uint32_t held = 0;      // the current value while it doesn't count
    bool running = false, paused = false;
    std::uint64_t zeroCount = 0; // of the clock, when the current value gets to 0
    std::uint64_t period = 0;    // since it was 0 before, unless it began with another value
};
