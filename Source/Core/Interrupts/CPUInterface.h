#pragma once

#include "Core/Interrupts/ActivePriorities.h"
#include "Core/Interrupts/CPUInterfaceAccessControls.h"
#include "Core/Interrupts/Comms.h"
#include "Core/Interrupts/VirtualCPUInterface.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <deque>

class CoreStateRuvel;
enum class CoreSignal : std::uint32_t;
namespace kq {
class ParameterMap;
}

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// Stands between a core and its redistributor: it holds the interrupt that the redistributor offers, tells the core when
// that may interrupt what it does, and serves the system registers (ICC) through which the core takes and ends interrupts
// and sends them to others.
class CPUInterface {
public:
    // The parameters are those of the cluster that begin with "gicv3".
    CPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core);
    CPUInterface(const CPUInterface &) = delete;
    CPUInterface &operator=(const CPUInterface &) = delete;

    void reset();
    void serialize(const char *name, cp::SerializationInterface &serializer);
    // The core's exception level or security state is another one, or where it takes interrupts.
    void coreChanged() { update(); }

    Comms redistributor;    // "redistributor_s"
    kq::Signal maintenance; // "vcpumntirq"
    // Lines that reach the core while software hasn't switched the interface on.
    void setBypassIrq(bool level);
    void setBypassFiq(bool level);

    // --- Registers of the current security state, those of both groups by the group's number
    std::uint32_t readICC_IAR(unsigned group);
    std::uint32_t peekICC_IAR(unsigned group) const;
    std::uint32_t readICC_HPPIR(unsigned group) const { return group ? viewOfGroup1() : viewOfGroup0(); }
    void writeICC_EOIR(std::uint32_t id, unsigned group);
    void writeICC_DIR(std::uint32_t id);
    std::uint32_t readICC_RPR() const;
    std::uint32_t readICC_PMR() const;
    void writeICC_PMR(std::uint32_t value);
    std::uint32_t readICC_BPR(unsigned group) const;
    void writeICC_BPR(std::uint32_t value, unsigned group);
    std::uint32_t readICC_IGRPEN(unsigned group) const;
    void writeICC_IGRPEN(std::uint32_t value, unsigned group);
    std::uint32_t readICC_APR(unsigned group, unsigned index) const;
    void writeICC_APR(std::uint32_t value, unsigned group, unsigned index);
    std::uint32_t readICC_CTLR_EL1() const;
    void writeICC_CTLR_EL1(std::uint32_t value);
    using SGIRegister = Command::SGIRegister;
    using enum Command::SGIRegister;
    void writeICC_SGIR(std::uint64_t value, SGIRegister reg);

    // --- Registers of EL3, and the switches of each level
    std::uint32_t readICC_CTLR_EL3() const;
    void writeICC_CTLR_EL3(std::uint32_t value);
    std::uint32_t readICC_IGRPEN1_EL3() const { return enabled.nonSecureGroup1 | enabled.secureGroup1 << 1; }
    void writeICC_IGRPEN1_EL3(std::uint32_t value);
    std::uint32_t readICC_SRE_EL1() const;
    void writeICC_SRE_EL1(std::uint32_t value);
    std::uint32_t readICC_SRE_EL2() const;
    void writeICC_SRE_EL2(std::uint32_t value);
    std::uint32_t readICC_SRE_EL3() const;
    void writeICC_SRE_EL3(std::uint32_t value);

    // --- What decides about accesses
    // At EL1 the register is the guest's, not the core's own.
    bool isVirtualGroup0Access() const;
    bool isVirtualGroup1Access() const;
    bool isVirtualAccess() const { return isVirtualGroup0Access() || isVirtualGroup1Access(); }
    // Software of a level has switched to system registers.
    bool usesSystemRegisters(unsigned level, bool nonSecure) const;
    bool isAtEL3() const; // in AArch32 only in Monitor mode
    // Which copy of a banked register is accessed; EL3 chooses.
    bool isNonSecureBank() const;
    bool isSREOfEL1Trapped(bool nonSecure) const;
    bool isSRETrappedToEL3() const;
    // EL3 takes the interrupts itself.
    bool isGroup0RoutedToEL3() const;
    bool isGroup1RoutedToEL3() const;

    bool hasAffinity3() const { return affinity3; }
    bool hasRangeSelector() const { return rangeSelector; } // software can send interrupts to more than 16 cores of a cluster
    unsigned activePriorityRegisters() const { return active.registers(); }
    // --- For the guest's interface
    // Of an interrupt that a guest has handled.
    void deactivateForGuest(std::uint32_t id) { deactivate(id, deactivationRights(true)); }
    // Drives an input of the core if the line has changed.
    void drive(CoreSignal signal, bool &line, bool level);

    VirtualCPUInterface guest;
    const CPUInterfaceAccessControls access;

private:
    // The redistributor takes one message of some kinds at a time.
    struct Queue {
        std::deque<Command> waiting;
        bool isBusy = false;
    };
    enum EOIMode : std::uint8_t { DeactivatesToo, DropsPriorityOnly };
    // What Secure and Non-secure software each have for themselves.
    struct Bank {
        EOIMode endMode = DeactivatesToo;
        bool commonBinaryPoint = false;
        std::uint32_t binaryPoint1 = 0;
        bool usesSystemRegisters = false; // ICC_SRE_EL1
    };

    void receive(std::uint8_t length, const std::uint8_t *bytes);
    void offer(const Command &set);
    void applySettings(const Command &write);
    void send(const Command &command);
    void submit(Queue &queue, const Command &command);
    void acknowledged(Queue *queue);
    void finishQuiescing();
    void sendEnables();
    void release();

    bool isNonSecure() const { return !isAtEL3() && isNonSecureBank(); }
    bool hasSecurity() const;
    bool hasSecureGroup1() const;
    // What software here calls group 0 or 1.
    Group groupOf(unsigned number) const;
    bool seesNonSecurePriorities() const { return isNonSecure() && isGroup0RoutedToEL3(); }
    bool signalsFiqs() const;
    std::uint8_t seenPriority(std::uint8_t priority) const;
    const Bank &bank() const { return banks[isNonSecureBank()]; }
    Bank &bank() { return banks[isNonSecureBank()]; }
    EOIMode endMode() const { return isAtEL3() ? endModeEL3 : bank().endMode; }

    bool isSignalled(const Interrupt &interrupt) const;
    unsigned preemptionLevel(unsigned priority, Group group) const;
    bool isSignalledAsFiq(Group group) const;
    std::uint32_t viewOfGroup0() const;
    std::uint32_t viewOfGroup1() const;
    GroupFlags deactivationRights(bool forGuest) const;
    void deactivate(std::uint32_t id, GroupFlags rights);
    std::uint32_t switches() const { return fiqBypassDisabled << 1 | irqBypassDisabled << 2; }
    void setBypasses(std::uint32_t value);
    void enablesChanged();
    void update();

    CoreStateRuvel &core;
    const bool affinity3, rangeSelector, longIds;
    // There are only system registers, and the levels below may always see the switches.
    const bool hasFixedSwitches, neverTrapsToEL3, neverTrapsToEL2;
    const unsigned priorityBits, lowestBinaryPoint;
    const std::uint8_t implementedPriority;

    Interrupt pending;       // what the redistributor offers
    ActivePriorities active;
    GroupFlags enabled;
    std::uint8_t priorityMask = 0;
    std::uint32_t binaryPoint0 = 0;
    std::array<Bank, 2> banks; // Secure and Non-secure
    EOIMode endModeEL3 = DeactivatesToo;
    bool routingModifier = false; // EL3 leaves interrupts to the others
    // ICC_SRE_EL3 and ICC_SRE_EL2
    bool systemRegistersEL3 = false, systemRegistersEL2 = false;
    bool trapsToEL3 = false, trapsToEL2 = false;
    bool irqBypassDisabled = false, fiqBypassDisabled = false;

    bool bypassIrq = false, bypassFiq = false;
    bool irq = false, fiq = false;

    // --- Of the link
    bool distributorHasNoSecurity = false;
    unsigned idLength = 0; // as agreed
    Queue deactivations, softwareInterrupts, writes;
    unsigned expectedAcknowledgements = 0;
    bool quiescing = false;
};

}
