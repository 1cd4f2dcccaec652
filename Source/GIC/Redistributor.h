#pragma once

#include "Core/Interrupts/Comms.h"
#include "Framework/Signal.h"
#include "GIC/DistributorInterruptSet.h"
#include "GIC/LPITableHandler.h"
#include "GIC/PendingInterruptTrackingSystem.h"

#include <array>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

class Distributor;

// The part of the interrupt controller that serves one core: it has the core's private interrupts, keeps whatever waits for
// the core, and speaks with the core's CPU interface.
class Redistributor : private PendingInterruptTrackingSystem::Owner {
public:
    static constexpr unsigned privateInputs = 16; // interrupts 16 to 31
    static constexpr unsigned frameSize = 0x20000;

    // Affinities are four bytes, the lowest level in the lowest one. The number is that of GICR_TYPER.
    Redistributor(Distributor &distributor, std::uint32_t affinity, std::uint32_t number, std::uint8_t implementedPriority);
    Redistributor(const Redistributor &) = delete;
    Redistributor &operator=(const Redistributor &) = delete;

    void reset();
    void serialize(cp::SerializationInterface &serializer);
    // No other one's frame follows.
    void setLast(bool last) { isLast = last; }
    std::uint32_t getAffinity() const { return affinity; }

    Comms comms;            // to the CPU interface
    kq::Signal wakeRequest; // while an interrupt waits for a core that sleeps
    std::array<kq::Signal, privateInputs> inputs;

    // --- Registers, in words
    std::uint32_t read(unsigned offset, bool nonSecure) const;
    void write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure);

    // --- For the distributor
    using Type = PendingInterruptTrackingSystem::Type;
    void offer(Type type, const Interrupt &interrupt);
    void withdraw(std::uint32_t id) { waiting.remove(id); }
    bool isAsleep() const { return power != Awake; }
    GroupFlags groupsOfCPU() const { return enabledByCPU; }
    // Its control register has changed.
    void settingsChanged();
    // A core has written one of the registers for software-generated interrupts.
    void receiveSGI(std::uint32_t id, unsigned reg, bool nonSecure);

    // --- For the translation of devices' messages
    void setMessage(std::uint32_t id, bool pending);
    // Software has changed its properties in memory.
    void messageChanged(std::uint32_t id);
    void allMessagesChanged();
    void moveMessage(std::uint32_t id, Redistributor &to);
    void moveAllMessages(Redistributor &to);

private:
    enum PowerState { Awake, FallingAsleep, Asleep, WakingUp };

    void receive(std::uint8_t length, const std::uint8_t *bytes);
    void handleActivate(const Command &activate);
    void handleDeactivate(const Command &deactivate);
    void handleGenerateSGI(const Command &request);
    void handleUpstreamWrite(const Command &write);
    void handleSettingsAcknowledge(const Command &acknowledge);

    void sendSet(const Interrupt &interrupt) override;
    void sendClear(std::uint32_t id) override;
    void returnToDistributor(std::uint32_t id) override;
    bool isLinkBusy() const override { return settingsSent || power != Awake; }
    GroupFlags enabledGroups() const override;

    void writeForMessages(unsigned offset, std::uint32_t value, bool isDirect);
    void setInput(std::uint32_t input, kq::Signal::State level);
    void interruptChanged(std::uint32_t id);
    void writeWaker(std::uint32_t value);
    std::uint32_t readWaker() const;
    bool isProcessorAsleep() const { return power == FallingAsleep || power == Asleep; }
    void setProcessorSleep(bool sleep);
    void setSleep(bool sleep);
    void sendSettings();
    void updateWakeRequest();

    Distributor &distributor;
    const std::uint32_t affinity, number;
    const std::uint8_t implementedPriority;
    bool isLast = false;

    DistributorInterruptSet interrupts;
    LPITableHandler messages;
    PendingInterruptTrackingSystem waiting;
    GroupFlags enabledByCPU;

    PowerState power = Asleep; // of the core and its link
    bool sleeps = false;       // itself: messages wait in their table
    bool settingsSent = false, settingsNeeded = false;
    bool hadSecurity = true;
    bool wakeRequested = false;
    unsigned idLength = 0; // as agreed with the CPU interface
};

}
