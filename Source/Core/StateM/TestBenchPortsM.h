#pragma once

#include "Framework/Signal.h"
#include "Framework/ValuePort.h"

#include <cstdint>

class CoreStateM;

// What hosts that validate an M-profile core find at it beyond the ports of products.
class TestBenchPortsM {
public:
    explicit TestBenchPortsM(CoreStateM &core);

    // An error: its address, its record from bit 32 on, its type from bit 40 on, and bit 48 for one that no access is to hear of.
    kq::ValuePort64 error;
    kq::StateSignal failedAccess; // once after an error that software can recover from
    kq::ValuePort impreciseAbort;
    kq::ValueStatePort programCounter;
    kq::Signal wakeUpEnable; // without it, the core sleeps on
    kq::Signal monitorsEnable; // is only traced
    struct Word {
        Word() { port.getValue.addBehaviour<&Word::read>(this); }
        std::uint32_t read() { return value; }

        std::uint32_t value = 0;
        kq::ValueStatePort port;
    };
    Word configuration, memoryConfiguration, coupledMemories; // what the core was made with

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
