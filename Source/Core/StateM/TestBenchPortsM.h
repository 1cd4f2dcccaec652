#pragma once

#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

#include <cstdint>

class CoreStateM;

// Ports that test benches use to validate an M-profile core, besides those of products.
class TestBenchPortsM {
public:
    explicit TestBenchPortsM(CoreStateM &core);

    // Injects an error. The value has its address, its record from bit 32 on, its type from bit 40 on, and bit 48 if no access is to fail
    // because of it.
    kq::ValuePort64 error;
    kq::StateSignal failedAccess; // asserted once after an error from which software can recover
    kq::ValuePort impreciseAbort;
    kq::ValueStatePort programCounter;
    kq::Signal wakeUpEnable; // while it is released, nothing wakes the core
    kq::Signal monitorsEnable; // only traced
    struct Word {
        Word() { port.getValue.addBehaviour<&Word::read>(this); }
        std::uint32_t read() { return value; }

        std::uint32_t value = 0;
        kq::ValueStatePort port;
    };
    Word configuration, memoryConfiguration, coupledMemories; // how the core is configured

private:
    void onError(std::uint64_t word);
    void onImpreciseAbort(std::uint32_t);
    kq::Signal::State takeFailedAccess();
    std::uint32_t readProgramCounter();
    void onMonitorsEnable(kq::Signal::State level);
    void onWakeUpEnable(kq::Signal::State level);

    CoreStateM &core;
    bool hasFailedAccess = false;
};
