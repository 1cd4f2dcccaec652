#pragma once

#include "Framework/PChannel.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>

class CoreStateM;
namespace cp {
class SerializationInterface;
}

// The ports by which an M-profile core sleeps deeply. An external wake-up controller (WIC) is told what the core waits for, and watches for
// that instead of the core, which a power controller can switch off meanwhile.
class PowerInterfaceM {
public:
    static constexpr std::uint32_t fixedLines = 3, mostLines = fixedLines + 496; // events, NMI and debug requests, then interrupts

    // lineCount: the lines of the wake-up controller; 0 without one.
    PowerInterfaceM(CoreStateM &core, std::uint32_t lineCount);

    struct {
        std::array<kq::Signal, mostLines> lines; // "wicsense"
        kq::Signal enable, enabled;              // "wicenreq", "wicenack"
        kq::PChannel power, quiescence;          // "prequest", "qrequest"
        // For test benches: whether the controller has to wake the core, and for which of interrupts, debug requests, NMI and events.
        kq::Signal sleeps, masksInterrupts, masksMonitor, masksNmi, masksEvent;
    } ports;

    void reset();
    void deepSleepBegins(bool forEvent);
    void sleepEnds();
    bool isOff() const { return off; }
    // The lowest power states into which a power controller may put the core and its debug unit while it sleeps
    std::array<std::uint32_t, 2> lowestStates{};

    void serialize(cp::SerializationInterface &serializer);

private:
    enum PowerState : std::uint32_t { Off = 0, On = 8 };

    void onEnable(kq::Signal::State level);
    kq::PChannel::presp_t onRequest(std::uint32_t state);
    kq::PChannel::presp_t onQuiescence(std::uint32_t) { return kq::PChannel::Accept; }

    CoreStateM &core;
    void driveMasks(bool interrupts, bool monitor, bool others, bool event);

    const std::uint32_t lineCount;
    bool isEnabled = true, areLinesDriven = false, sleepsForInterrupt = false, off = false;
    std::uint32_t powerState = Off; // the last state that was set by the channel
};
