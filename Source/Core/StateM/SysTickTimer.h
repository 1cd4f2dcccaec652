#pragma once

#include "Core/Timer/CounterComponent.h"

#include <cstdint>
#include <string>

class CoreStateM;

// The system tick timer of an M-profile core. It counts down, on the core's clock or one of the platform, starts again at the reload value,
// and can raise its exception whenever it reaches 0.
class SysTickTimer {
public:
    SysTickTimer(CoreStateM &core, std::uint32_t exception, const std::string &instanceName, kq::SimulationContext *context);

    void connectClocks(kq::ClockSignal &core, kq::ClockSignal &reference);
    void reset();
    // Stops the timer while a debugger has halted the core.
    void pause(bool on);

    // Catches up with the clock.
    void update() { catchUp(true); }
    // The same, right after the timer's exception has stopped being pending. If the count has reached 0 again since it became pending, that
    // doesn't raise another one.
    void exceptionCleared() { catchUp(false); }

    // SYST_CSR, SYST_RVR, SYST_CVR and SYST_CALIB. Reading SYST_CSR clears a flag, unless a debugger reads.
    std::uint32_t readControl(bool isDebugger);
    void writeControl(std::uint32_t value);
    std::uint32_t readReload() const { return reload; }
    void writeReload(std::uint32_t value);
    std::uint32_t readCurrent();
    void writeCurrent();
    std::uint32_t readCalibration() const { return calibration; }
    void setCalibration(std::uint32_t inputs);

    void serialize(cp::SerializationInterface &serializer);

    SysTickTimer *other = nullptr; // that of the other security state, if each has its own

private:
    enum Control : std::uint32_t { Enable = 1, TickInterrupt = 2, CoreClock = 4, CountFlag = 1 << 16 };

    CounterComponent &source() { return control & CoreClock ? coreCounter : referenceCounter; }
    std::uint64_t now(CounterComponent &counter);
    void clockIsThere(); // at a count that awaitNext() has asked for
    bool catchUp(bool canRaise); // whether it has called awaitNext()
    void awaitNext();
    bool isAwaited() const; // whether the timer will raise its exception
    std::uint64_t timeToException();
    void start();
    void stop();

    CoreStateM &core;
    const std::uint32_t exception;
    CounterComponent coreCounter, referenceCounter;
    kq::ClockSignal *referenceClock = nullptr;
    std::uint32_t control = 0;
    std::uint32_t reload = 0;
    std::uint32_t calibration = 0;
    std::uint32_t held = 0;      // the current value while the timer stands still
    bool running = false, paused = false;
    std::uint64_t zeroCount = 0; // the clock's count at which the timer reaches 0
    std::uint64_t period = 0;    // the clock's counts from the timer's last 0 to the next one; 0 if it started from another value
};
