#pragma once

#include "Core/CoreUnit.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <functional>

class CoreStateRuvel;

// Lets a power controller switch a core off and on. Software must have allowed that and wait for an interrupt; the core
// says on the channel whether it may go off. Threads of one core have a common controller, which names those that shall run.
class PowerChannel final : public CoreUnit {
public:
    // Of several threads, only the first one starts by itself, if that is wanted.
    PowerChannel(CoreStateRuvel &state, bool startsFirstThreadOnly);

    kq::PChannel port;

    // The core has been switched off or on.
    std::function<void(bool isOn)> onSwitched = [](bool) {};
    // A core can only go on while its cluster has power, which it may get for that.
    std::function<bool()> wakeCluster = [] { return true; };

    // Without asking software, whose state is lost: a core that is switched on begins with a reset.
    void setPower(bool isOn);
    bool isOff() const;
    // By setPower(), and not by the controller since then
    bool isForcedOff() const { return isForced && isOff(); }

    // By a reset of the simulation, whatever the core was about
    void started();

    // By the product's power control register, until the next reset
    void allowPowerDown(bool isAllowed) { isPowerDownAllowed = isAllowed; }

    // CoreUnit
    void reset(bool powerOn) override;
    void connect(kq::ClockSignal &clock) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // What trace tools hear of power modes and operating modes; clusters tell the same.
    using Names = std::span<const kq::EnumName>;
    static const Names powerNames, operatingNames;
    struct Transitions : trace_source_t<std::uint32_t, std::uint32_t, std::uint32_t> {
        Transitions(const char *name, const char *description, const char *before, const char *after, Names names);
    };
    struct PowerTransitions : Transitions {
        PowerTransitions();
    };
    struct OperatingModeTransitions : Transitions {
        OperatingModeTransitions();
    };

private:
    enum PowerMode : std::uint32_t { Off = 0, On = 8 };
    enum ThreadMode : std::uint32_t { ThreadOn = 1, ThreadOff = 2 };
    using Answer = kq::PChannel::presp_t;

    Answer onRequest(std::uint32_t request);
    Answer switchOff();
    Answer switchOn(bool isThreadWanted, std::uint32_t operatingMode);
    Answer deny(std::uint32_t wanted, const char *reason);
    void shutDown();
    void setThreadMode(ThreadMode mode);
    void holdInReset(bool isHeld);
    void onWait(kq::Signal::State level);
    void report(PowerMode wanted);

    CoreStateRuvel &state;
    const bool isThread, startsOff;

    PowerMode powerMode = Off;
    ThreadMode threadMode = ThreadOn;
    std::uint32_t reported = 0; // on the channel, a bit for each power mode
    bool isPowerDownAllowed = false, isSwitchingOn = false, isForced = false;
    kq::Signal waits;

    struct Refusals : trace_source_t<std::uint32_t, std::uint32_t, std::uint32_t, trace_fixed_length_string<128>> {
        Refusals(const char *name, const char *description, const char *before, const char *after, Names names);
    };
    PowerTransitions powerChanged;
    OperatingModeTransitions operatingModeChanged;
    Transitions threadChanged;
    Refusals powerDenied, operatingModeDenied;
};
