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

// As software and power channels number them; a higher one keeps more of the device alive, up to On.
enum class PowerMode : std::uint8_t {
    Off, OffEmulated, MemoryRetention, MemoryRetentionEmulated, LogicRetention, FullRetention, MemoryOff, FunctionalRetention,
    On, WarmReset, DebugRecovery,
};

// The power policy unit of a device, a core or a cluster. Software writes which power and operating mode the device shall have,
// or the lowest ones that it may choose itself by what it reports as active. The unit asks the device for each transition,
// and reports by registers, an interrupt and wires. Ports:
//     qxbus_s       registers
//     devpactive    to the device's power channel
//     wakerequest   wakes the device up
//     irq
//     powerdown     asserted while the device is off
//     ppuhwstat     the power mode, a bit for each
//     reset_in
class PPUv1 final : public kq::Component, private cp::Serializable {
public:
    // The parameters are those that the factory lists, each with a value.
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
    // PPU_PWPR, what software wants, and PPU_PWSR, how it is
    struct Policy : Modes {
        bool isPowerDynamic = false, isLocked = false, isOperatingDynamic = false;

        static Policy of(std::uint32_t word);
        std::uint32_t word() const;
    };
    enum Interrupt : std::uint32_t {
        StaticTransition = 1 << 0,
        StaticAccepted = 1 << 1,
        StaticDenied = 1 << 2,
        EmulatedAccepted = 1 << 3,
        EmulatedDenied = 1 << 4,
        LockedOff = 1 << 5,
        Additional = 1 << 7, // one of the following
    };
    enum AdditionalInterrupt : std::uint32_t {
        UnsupportedPolicy = 1 << 0,
        DynamicAccepted = 1 << 1,
        DynamicDenied = 1 << 2,
        StaticPowerPolicy = 1 << 3,
        StaticOperatingPolicy = 1 << 4,
    };
    enum class Transition : std::uint32_t { Started, Pending, Resumed, Accepted, Denied, Unsupported, Ignored };
    enum class Lock : std::uint32_t { Enabled, Disabled, DisabledOnce, Active };
    enum class Activity : std::uint32_t { Received, Sent, Woken };
    // Registers that only keep what software writes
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
    bool request(Modes wanted); // false: the device refuses
    void drivePowerDown(PowerMode before);
    void reportAccepted(Modes from, Modes to);
    void reportDenied(Modes from, Modes to);
    bool mayGoDown() const;
    PowerMode dynamicPowerMode() const;
    std::uint8_t dynamicOperatingMode() const;
    // Whether the device gets stuck in the mode it is off in, until software unlocks it.
    bool locksAt(PowerMode reached, PowerMode from, PowerMode to) const;
    void lock();

    // --- What the device reports, and whoever wakes it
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
    const bool isForCore, deviceStartsItself, hasLock, hasLatestLockInterrupt;
    const std::uint32_t identification0, identification1, implementer;
    const std::uint32_t staticModes, dynamicModes; // that are supported, a bit for each

    Policy policy, status;
    bool isPowerDynamic = false, isOperatingDynamic = false; // in force
    bool isPending = false;                                  // the policy waits until the device needs less
    bool isLockEngaged = false, wasLocked = false;
    std::uint32_t interruptMask = 0, additionalMask = 0, interrupts = 0, additionalInterrupts = 0;
    std::uint32_t powerEdges = 0, operatingEdges = 0; // that interrupt, two bits for each input
    std::array<std::uint32_t, storedCount> stored{};

    std::uint32_t deviceActive = 1; // as the device says; power modes from bit 0, operating inputs from bit 16
    std::uint32_t active = 1;       // the same, with wake requests
    bool isRequesting = false, hasReportedMeanwhile = false;
    std::optional<bool> isWoken;
    bool isWakeDelayed = false;
    PowerMode reportedStatus = PowerMode::OffEmulated; // not reported yet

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
    struct View;
    const std::unique_ptr<View> view;
    SavedParameters savedParameters{parameters};
    std::unique_ptr<CheckpointVector> checkpoint;
};
