#pragma once

#include "Framework/PChannel.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>

class CoreStateM;
namespace cp {
class SerializationInterface;
}

// What an M-profile core has for units outside that let it sleep deeply. A wake-up controller (WIC) learns what the core waits for
// and watches it in its place; a power controller may switch the core off meanwhile.
class PowerInterfaceM {
public:
    static constexpr std::uint32_t fixedLines = 3, mostLines = fixedLines + 496; // events, NMI and debug requests, then interrupts

    // The lines are those that the controller has; none without one.
    PowerInterfaceM(CoreStateM &core, std::uint32_t lineCount);

    struct {
        std::array<kq::Signal, mostLines> lines; // "wicsense"
        kq::Signal enable, enabled;              // "wicenreq", "wicenack"
        kq::PChannel power, quiescence;          // "prequest", "qrequest"
        // For test benches: the core sleeps for the controller, which is to wake it for interrupts, debug requests, NMI or events.
        kq::Signal sleeps, masksInterrupts, masksMonitor, masksNmi, masksEvent;
    } ports;

    void reset();
    void deepSleepBegins(bool forEvent);
    void sleepEnds();
    bool isOff() const { return off; }
    // In which a power controller may leave the core and its debug unit while it sleeps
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
    std::uint32_t powerState = Off; // as the channel last had it
};
