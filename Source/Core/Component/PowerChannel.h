#pragma once

#include "Core/CoreUnit.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"

#include <functional>

class CoreStateRuvel;

// Lets a power controller switch a core off and on. The core can only be switched off when software has allowed that and waits for an
// interrupt, which the core reports on the channel. Threads of one core share a controller, which selects the threads that run; a thread
// can also be switched off while it is held in reset.
class PowerChannel final : public CoreUnit {
public:
    // With startsFirstThreadOnly, all threads of a core but the first one stay off until the power controller starts them.
    PowerChannel(CoreStateRuvel &state, bool startsFirstThreadOnly);

    kq::PChannel port;

    // The core has been switched off or on.
    std::function<void(bool isOn)> onSwitched = [](bool) {};
    // Gives the core's cluster power, without which the core can't be switched on. False if that isn't possible.
    std::function<bool()> wakeCluster = [] { return true; };

    // Switches the core without asking software, as debuggers can (see DebugPower). The core's state is lost: switched on
    // again, it begins with a reset.
    void setPower(bool isOn);
    bool isOff() const;
    // Whether setPower() has switched the core off, and nothing has switched it on since.
    bool isForcedOff() const { return isForced && isOff(); }

    // Called after a reset of the simulation, while reset() belongs to each reset of the core: tells the power controller that the core no
    // longer wants to be switched off.
    void started();

    // Set by the product's power control register; cleared by a reset.
    void allowPowerDown(bool isAllowed) { isPowerDownAllowed = isAllowed; }

    // CoreUnit
    void reset(bool powerOn) override;
    void connect(kq::ClockSignal &clock) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;

    // Trace events of power modes and operating modes, which clusters use, too.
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
    void holdInPowerOnReset(bool isHeld);
    void onWait(kq::Signal::State level);
    void report(PowerMode wanted);

    CoreStateRuvel &state;
    const bool isThread, startsOff;

    PowerMode powerMode = Off;
    ThreadMode threadMode = ThreadOn;
    std::uint32_t reported = 0; // on the channel, a bit for each power mode
    bool isPowerDownAllowed = false, isSwitchingOn = false, isForced = false;
    kq::Signal waits; // set while the core waits for an interrupt (WFI)

    struct Refusals : trace_source_t<std::uint32_t, std::uint32_t, std::uint32_t, trace_fixed_length_string<128>> {
        Refusals(const char *name, const char *description, const char *before, const char *after, Names names);
    };
    PowerTransitions powerChanged;
    OperatingModeTransitions operatingModeChanged;
    Transitions threadChanged;
    Refusals powerDenied, operatingModeDenied;
};
