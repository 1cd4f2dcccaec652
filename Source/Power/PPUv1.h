#pragma once

#include "Bus/BusSlave.h"
#include "Bus/RegisterFrame.h"
#include "Debug/Checkpoint/CheckpointVector.h"
#include "Debug/Checkpoint/SavedParameters.h"
#include "Debug/OskiBase.h"
#include "Framework/AsyncSignal.h"
#include "Framework/ComponentTrace.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/TraceSource.h"
#include "Framework/ValuePort.h"
#include "Power/FrameTraces.h"

#include <array>
#include <memory>
#include <optional>

// Numbered as for software and power channels. Up to On, a higher mode keeps more of the device powered.
enum class PowerMode : std::uint8_t {
    Off, OffEmulated, MemoryRetention, MemoryRetentionEmulated, LogicRetention, FullRetention, MemoryOff, FunctionalRetention,
    On, WarmReset, DebugRecovery,
};

// The power policy unit of a device, a core or a cluster. Software writes the power and operating mode that the device is to have (a static
// policy), or the lowest ones that it may change to when it reports less activity (a dynamic policy). The unit asks the device to accept
// each transition, and reports the result by registers, an interrupt and wires. Ports:
//     qxbus_s       registers
//     devpactive    to the device's power channel
//     wakerequest   wakes the device up
//     irq
//     powerdown     asserted while the device is off
//     ppuhwstat     the power mode, a bit for each
//     reset_in
class PPUv1 final : public kq::Component, private cp::Serializable {
public:
    // Needs all parameters that the factory lists.
    PPUv1(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);
    ~PPUv1() override;

private:
    // A power and an operating mode
    struct Modes {
        PowerMode power = PowerMode::Off;
        std::uint8_t operating = 0;

        std::uint32_t word() const { return operating << 4 | static_cast<std::uint32_t>(power); }
        bool operator==(const Modes &) const = default;
    };
    // PPU_PWPR, the modes that software asks for, and PPU_PWSR, the current ones
    struct Policy : Modes {
        bool isPowerDynamic = false, isLocked = false, isOperatingDynamic = false;

        static Policy of(std::uint32_t word);
        std::uint32_t word() const;
    };
    enum Interrupt : std::uint32_t {
        StaticTransition = 1 << 0, // the transition to a static policy has ended; the next two say how
        StaticAccepted = 1 << 1,
        StaticDenied = 1 << 2,
        EmulatedAccepted = 1 << 3,
        EmulatedDenied = 1 << 4,
        LockedOff = 1 << 5,
        Additional = 1 << 7, // an AdditionalInterrupt is pending
    };
    enum AdditionalInterrupt : std::uint32_t {
        UnsupportedPolicy = 1 << 0,
        DynamicAccepted = 1 << 1,
        DynamicDenied = 1 << 2,
        StaticPowerPolicy = 1 << 3,
        StaticOperatingPolicy = 1 << 4,
    };
    // What traces report. DisabledOnce: software has unlocked the device until it is off again. Woken: a wake request has come.
    enum class Transition : std::uint32_t { Started, Pending, Resumed, Accepted, Denied, Unsupported, Ignored };
    enum class Lock : std::uint32_t { Enabled, Disabled, DisabledOnce, Active };
    enum class Activity : std::uint32_t { Received, Sent, Woken };
    // Registers that keep what software writes. Only Unlock has an effect, too: transitions take no time, and the device goes to emulated
    // modes when the policy or the device itself asks for them, whatever Emulation says.
    enum Stored { Emulation, Unlock, PowerControl, PowerTest, FunctionalRatio, FullRatio, MemoryRatio, EntryDelay0, EntryDelay1, DeviceDelay0, DeviceDelay1, storedCount };

    void reset();
    void onReset(kq::Signal::State level);
    void serialize(const char *name, cp::SerializationInterface *serializer) override;

    // --- Registers
    static std::span<const qx::FrameRow<PPUv1>> registerRows();
    template <Stored reg> static constexpr qx::FrameRow<PPUv1> storedRegister(std::uint32_t offset, const char *name, std::uint32_t mask);
    qx::Tx_Result read(qx::ReadTransaction transaction);
    qx::Tx_Result write(qx::WriteTransaction transaction);
    std::uint8_t readIdentification(const qx::RegisterAccess &access) const;
    std::uint32_t readActivity() const;
    void writePolicy(std::uint32_t value);
    void unlock(std::uint32_t value);
    void clearInterrupts(std::uint32_t ones);
    void clearAdditionalInterrupts(std::uint32_t ones);
    void writePowerEdges(std::uint32_t value);

    // --- Transitions
    void applyPolicy();
    void evaluatePolicy();
    void changeDynamically(Modes wanted);
    bool request(Modes wanted); // false: the device has refused
    void drivePowerDown(PowerMode before);
    void reportAccepted(Modes from, Modes to);
    void reportDenied(Modes from, Modes to);
    bool mayGoDown() const;
    PowerMode dynamicPowerMode() const;
    std::uint8_t dynamicOperatingMode() const;
    // Whether the device is locked in an off mode, until software unlocks it.
    bool locksAt(PowerMode reached, PowerMode from, PowerMode to) const;
    void lock();

    // --- Activity that the device reports, and wake requests
    void onDeviceActive(std::uint32_t word);
    void onWakeRequest(kq::Signal::State level);
    void handleActivity(std::uint32_t word);
    void reportEdges(std::uint32_t before, std::uint32_t after);
    void updateLater();
    void onDelayedWake();
    void reportStatus();
    bool isOff() const { return status.power <= PowerMode::OffEmulated; }
    std::uint32_t wakeBits() const;

    // --- Interrupts; software can mask some
    void raise(Interrupt interrupt);
    void raise(AdditionalInterrupt interrupt);
    void updateInterrupt();
    void traceRegisters(const char *cause);

    const kq::ParameterMap parameters;
    const bool isForCore, deviceStartsItself, hasLock; // deviceStartsItself: after a reset, the core is on without being asked
    // Whether the interrupt LockedOff only means that the device is locked, as from revision D on. Otherwise it also means that the device
    // has gone down to the mode of a dynamic policy.
    const bool reportsOnlyLocks;
    const std::uint32_t identification0, identification1, implementer;
    const std::uint32_t staticModes, dynamicModes; // supported modes, a bit for each

    Policy policy, status;
    // Whether the policy in force is dynamic. The registers can tell otherwise: PPU_PWPR has what software wrote last, which may still
    // wait, and PPU_PWSR shows a static policy after a reset, until software writes one.
    bool isPowerDynamic = false, isOperatingDynamic = false;
    bool isPending = false; // a static policy waits until the device reports less activity
    bool isLockEngaged = false, wasLocked = false;
    std::uint32_t interruptMask = 0, additionalMask = 0, interrupts = 0, additionalInterrupts = 0;
    std::uint32_t powerEdges = 0, operatingEdges = 0; // edges of the device's inputs that cause interrupts, two bits for each input
    std::array<std::uint32_t, storedCount> stored{};

    std::uint32_t deviceActive = 1; // as the device reports it: power modes from bit 0 on, operating modes from bit 16 on
    std::uint32_t active = 1;       // the same, combined with wake requests
    bool isRequesting = false, hasReportedMeanwhile = false; // the device is answering a request; its activity has changed since
    std::optional<bool> isWoken; // the level of "wakerequest", once it has been driven
    bool isWakeDelayed = false; // "delayedWake" will wake the core when the current call has returned, or is doing so
    // The last value of "ppuhwstat". A reset sets it to a mode that no reset leads to, so that the port is driven again.
    PowerMode reportedStatus = PowerMode::OffEmulated;

    qx::BusSlave slave;
    qx::Device device;
    kq::PChannel channel;
    kq::Signal wakeInput, resetInput, interruptOutput, powerDownOutput;
    kq::ValuePort statusOutput;
    kq::AsyncSignal delayedWake, statusUpdate;

    static const kq::EnumName transitionNames[], lockNames[], activityNames[];
    trace_source_t<Transition> transitionTrace;
    trace_source_t<Lock> lockTrace;
    trace_source_t<Activity, std::uint32_t> activityTrace;
    trace_source_t<std::uint32_t, std::uint32_t> wakeFailureTrace;
    trace_source_t<trace_fixed_length_string<30>, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t> registersTrace;
    trace_source_t<trace_fixed_length_string<60>> wakeTrace;
    FrameTraces accessTraces;
    qx::RegisterFrame<PPUv1> frame;

    kq::ComponentTrace traces;
    struct View; // the unit as debuggers see it
    const std::unique_ptr<View> view;
    SavedParameters savedParameters{parameters};
    std::unique_ptr<CheckpointVector> checkpoint;
};
