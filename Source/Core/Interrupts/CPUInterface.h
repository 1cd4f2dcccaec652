#pragma once

#include "Core/CoreUnit.h"
#include "Core/Interrupts/AccessMonitor.h"
#include "Core/Interrupts/ActivePriorities.h"
#include "Core/Interrupts/CPUInterfaceAccessControls.h"
#include "Core/Interrupts/Comms.h"
#include "Core/Interrupts/InterfaceTraces.h"
#include "Core/Interrupts/VirtualCPUInterface.h"
#include "Framework/Signal.h"

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

class CoreStateRuvel;
enum class CoreSignal : std::uint32_t;
namespace kq {
class ParameterMap;
}

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// The control registers' settings, except for fields that also hold state.
struct InterfaceSettings {
    enum EOIMode : std::uint8_t { DeactivatesToo, DropsPriorityOnly };
    // Settings with a copy for Secure and for Non-secure software.
    struct Bank {
        EOIMode endMode = DeactivatesToo;
        bool commonBinaryPoint = false;
        std::uint32_t binaryPoint1 = 0;
        bool usesSystemRegisters = false; // ICC_SRE_EL1
    };

    void serialize(cp::SerializationInterface &serializer);

    GroupFlags enabled;
    std::uint32_t binaryPoint0 = 0;
    std::array<Bank, 2> banks; // Secure and Non-secure
    EOIMode endModeEL3 = DeactivatesToo;
    bool routingModifier = false; // EL3 leaves interrupts to lower levels
    bool priorityHint = false;    // the redistributor is told the priority mask, and only offers what passes it
    // ICC_SRE_EL3 and ICC_SRE_EL2
    bool systemRegistersEL3 = false, systemRegistersEL2 = false;
    bool trapsToEL3 = false, trapsToEL2 = false;
};

// The GIC's CPU interface, between a core and its redistributor. It holds the interrupt that the redistributor offers, and signals it to
// the core when it may preempt what the core handles. It has the registers by which software takes, ends and sends interrupts: system
// registers (ICC) or, for software that only knows version 2 of the GIC, pages of memory (GICC).
class CPUInterface final : public CoreUnit, private InterfaceSettings {
public:
    // The parameters are those of the cluster that begin with "gicv3" and "gicv4".
    CPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core);

    // The settings for how interrupts are ended survive a warm reset.
    void reset(bool isPowerOn) override;
    // Resets the state without telling trace tools or the redistributor.
    void forget();
    // At a context synchronisation, delayed register writes take effect at the latest.
    void contextChanged() override
    {
        if (delaysEffects)
            applyWritten();
    }
    void defineRegisters(const RegisterUnits &units) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;
    // The core's exception level or security state has changed, or the routing of its interrupts.
    void coreChanged()
    {
        const bool isSilent = !irq && !fiq && !nonMaskableIrq && !nonMaskableFiq;
        if (pending.id != none || !isSilent || irqBypass.isSet() || fiqBypass.isSet()) // which is rare
            update();
        guest.coreChanged();
    }

    // Receives warnings about mistakes of the guest's software.
    std::function<void(const std::string &text)> warn = [](const std::string &) {};

    // Locks the Secure configuration against software of version 2 (CFGSDISABLE).
    void setLocked(bool locked);

    Comms redistributor;    // "redistributor_s"
    kq::Signal maintenance;          // "vcpumntirq"
    kq::Signal legacyIrq, legacyFiq; // "legacy_irq" and "legacy_fiq": outputs of version 2 for bypass inputs that don't reach the core
    // An interrupt input that bypasses the interface, and reaches the core until software enables interrupts that use the same line.
    void setBypass(CoreSignal signal, bool level);

    // --- Registers of the current security state. Those that both groups have are selected by the group's number. Reading ICC_IAR takes
    // the interrupt, unless a debugger reads.
    std::uint32_t readICC_IAR(unsigned group, bool takes);
    std::uint32_t readICC_NMIAR1(bool takes);
    std::uint32_t readICC_HPPIR(unsigned group) const { return group ? viewOfGroup1() : viewOfGroup0(); }
    void writeICC_EOIR(std::uint32_t id, unsigned group);
    void writeICC_DIR(std::uint32_t id);
    std::uint64_t readICC_RPR() const;
    std::uint32_t readICC_PMR() const { return seenPriority(priorityMask, seesNonSecurePriorities()); }
    void writeICC_PMR(std::uint32_t value) { setPriorityMask(value, seesNonSecurePriorities(), "ICC_PMR_EL1"); }
    std::uint32_t readICC_BPR(unsigned group) const;
    void writeICC_BPR(std::uint32_t value, unsigned group);
    std::uint32_t readICC_IGRPEN(unsigned group) const;
    void writeICC_IGRPEN(std::uint32_t value, unsigned group);
    std::uint64_t readICC_APR(unsigned group, unsigned index) const;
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

    // --- The same registers in memory, for software of version 2: the core's own (GICC), a hypervisor's (GICH) and a guest's (GICV)
    enum class Page { Own, Hypervisor, Guest };
    struct PageAccess {
        std::uint32_t offset;
        unsigned bytes;
        bool isWrite;
        std::uint64_t value; // the value to write, or the one read
    };
    // False if the access fails on the bus.
    bool accessPage(Page page, PageAccess &access, const qx::RegisterAccess &accessor);
    // Visits none if software has to use system registers instead.
    void forEachRegister(Page page, const std::function<void(const qx::FrameRegister &)> &visit) const;

    // --- Control registers, whose writes can wait for a barrier (has_delayed_sysreg). Until then, reads already give the new value, but
    // nothing else changes. Writes take effect in this order.
    enum class Setting : std::uint8_t {
        ICH_VMCR, ICH_HCR, ICV_BPR0, ICV_BPR1, ICV_IGRPEN0, ICV_IGRPEN1, ICV_CTLR,
        ICC_BPR0, ICC_BPR1, ICC_IGRPEN0, ICC_IGRPEN1, ICC_IGRPEN1_EL3, ICC_CTLR_EL1, ICC_CTLR_EL3,
        ICC_SRE_EL3, ICC_SRE_EL2, ICC_SRE_EL1, // each permits the use of the next
    };
    static constexpr unsigned settingCount = static_cast<unsigned>(Setting::ICC_SRE_EL1) + 1;
    // Delayed writes of ICC_SRE take effect at the latest when software reads the register.
    std::uint32_t readSetting(Setting setting, bool isDebugger);
    void writeSetting(Setting setting, std::uint32_t value);

    // --- Conditions for accesses to registers
    // Whether the registers of a group mean the guest's virtual interface at the moment, not the core's own.
    bool isVirtualGroup0Access() const;
    bool isVirtualGroup1Access() const;
    bool isVirtualAccess() const { return isVirtualGroup0Access() || isVirtualGroup1Access(); }
    // Whether software of an exception level uses system registers, not those in memory.
    bool usesSystemRegisters(unsigned level, bool nonSecure) const;
    bool isAtEL3() const; // AArch32: only Monitor mode counts as EL3
    // Which copy of a banked register is accessed. EL3 selects it by SCR_EL3.NS.
    bool isNonSecureBank() const;
    bool isSREOfEL1Trapped(bool nonSecure) const;
    bool isSRETrappedToEL3() const;
    // Whether EL3 takes the interrupts of a group itself.
    bool isGroup0RoutedToEL3() const;
    bool isGroup1RoutedToEL3() const;

    bool hasAffinity3() const { return affinity3; }
    bool hasRangeSelector() const { return rangeSelector; } // software can send interrupts to more than 16 cores of a cluster
    unsigned activePriorityRegisters() const { return active.registers(); }
    // --- For the guest's virtual interface
    // Deactivates the physical interrupt behind one that a guest has handled.
    void deactivateForGuest(std::uint32_t id) { deactivate(id, deactivationRights(true), {isNonSecureBank()}); }
    InterfaceTraces traces;
    struct RegisterValue {
        std::string name;
        std::uint64_t value;
        bool isLong = false;
    };
    // When this object is destroyed, trace tools are told of all registers that have changed in its lifetime, except those that software
    // has written. A watch within another one does nothing.
    class UpdateWatch {
    public:
        explicit UpdateWatch(CPUInterface &interface);
        ~UpdateWatch();
        UpdateWatch(const UpdateWatch &) = delete;
        UpdateWatch &operator=(const UpdateWatch &) = delete;

    private:
        CPUInterface &interface;
        const bool watches;
        std::vector<RegisterValue> before;
    };
    // Notes a register that software has written: "ICH_LR" and 3, for example
    void wrote(const char *name, unsigned number, const char *end = "")
    {
        if (isWatched)
            ownWrites.push_back(name + std::to_string(number) + end);
    }
    // Drives an input of the core if the line has changed.
    void drive(CoreSignal signal, bool &line, bool level);
    // What has to be updated after a register write: the signals to the core, or what the redistributor knows of enabled groups
    enum Effect : unsigned { Signals = 1, Enables = 2, GuestSignals = 4, GuestEnables = 8 };
    void causeEffects(unsigned effects);
    // Whether the core distinguishes non-maskable interrupts.
    bool seesNonMaskable() const;
    void sendGuestEnables();
    // Answers for a virtual interrupt that the redistributor has given directly to the guest: taken, or given back
    void answerForGuest(bool isTaken, std::uint32_t id);
    bool hasNoSecurity() const { return distributorHasNoSecurity; }
    // Cuts an interrupt number that software writes to the implemented bits.
    std::uint32_t fitId(std::uint32_t id, bool isLong, const char *reg) const;

    const bool hasNonMaskable, extendedRange;
    const bool ignoresOutOfOrder, idleReadsAsFF; // ends of any but the highest active interrupt; GICC_RPR is 0xFF while idle
    const std::uint32_t identification;          // GICC_IIDR
    const bool isVersion2;                       // there are no system registers, only pages in memory
    const bool ignoresUnexpectedDeactivation;    // ignores commands to deactivate an interrupt while its end already does that
    const unsigned priorityBits, lowestBinaryPoint;
    const bool isHiddenWithoutSecureDebug; // in Debug state without Secure debug, hides registers of interrupts that EL3 takes
    const bool injectsVirtual;                  // the redistributor can give interrupts directly to guests
    const bool delaysEffects;
    VirtualCPUInterface guest;
    const CPUInterfaceAccessControls access;

private:
    // Of some kinds of message, the redistributor takes one at a time: the others wait here.
    struct Queue {
        std::deque<Command> waiting;
        bool isBusy = false;
    };
    struct Writer {
        bool isAtEL3 = false, isNonSecure = false;
    };
    struct LateWrite {
        Setting setting{};
        std::uint32_t value = 0, readBack = 0;
        Writer writer;
    };
    struct SettingRow {
        const char *name;
        std::uint32_t (*read)(CPUInterface &);
        void (*write)(CPUInterface &, std::uint32_t);
        bool isBanked = false; // there is a copy for each security state
    };
    struct Bypass {
        bool line = false, nonMaskableLine = false;
        bool isLegacyOutput = false;
        bool isDisabled = false;                // ICC_SRE
        std::array<bool, 2> isDisabledFor{};    // GICC_CTLR, by group

        bool isSet() const { return line || nonMaskableLine; }
    };

    static std::span<const qx::FrameRow<CPUInterface>> registerRows();
    static const SettingRow &rowOf(Setting setting);

    void introduce();
    std::vector<RegisterValue> registerValues();
    void tellOfReset();
    void tellOfUpdate(const RegisterValue &value) const;
    void tellOfLegacy(Bypass &bypass, bool level, bool isFiq);
    void receive(std::uint8_t length, const std::uint8_t *bytes);
    void offer(const Command &set);
    void applySettings(const Command &write);
    void send(const Command &command);
    void submit(Queue &queue, const Command &command);
    void acknowledged(Queue *queue);
    void finishQuiescing();
    // The messages that the redistributor hasn't answered yet, and those that wait for that
    void serializeUnanswered(cp::SerializationInterface &serializer);
    void sendEnables();
    void release();
    void carryOut(unsigned effects);
    void applyWritten();
    void apply(std::span<const LateWrite> writes);
    std::vector<LateWrite>::iterator findWritten(Setting setting);
    std::uint32_t valueAfter(const LateWrite &write);

    bool isNonSecure() const { return !isAtEL3() && isNonSecureBank(); }
    bool hasSecurity() const;
    bool hasSecureGroup1() const;
    // The group that software of the current security state calls group 0 or 1.
    Group groupOf(unsigned number) const;
    bool seesNonSecurePriorities() const { return isNonSecure() && isGroup0RoutedToEL3(); }
    bool signalsFiqs() const;
    static std::uint8_t seenPriority(std::uint8_t priority, bool fromNonSecure);
    void setPriorityMask(std::uint32_t value, bool fromNonSecure, const char *reg);
    const Bank &bank() const { return banks[isNonSecureBank()]; }
    Bank &bank() { return banks[isNonSecureBank()]; }
    EOIMode endMode() const { return isAtEL3() ? endModeEL3 : bank().endMode; }

    bool isSignalled(const Interrupt &interrupt) const;
    unsigned preemptionLevel(unsigned priority, Group group) const;
    bool isSignalledAsFiq(Group group) const;
    std::uint32_t viewOfGroup0() const;
    std::uint32_t viewOfGroup1() const;
    std::uint32_t acknowledge(std::uint32_t view, bool takes);
    // Who ends or deactivates an interrupt. In the registers in memory, an interrupt's number also contains its sender.
    struct Accessor {
        bool isNonSecure, isPage = false;
        unsigned senderOf(std::uint32_t id) const { return isPage && id < firstMessage ? id >> 10 & 7 : 0; }
        std::uint32_t withoutSender(std::uint32_t id) const { return id & ~(senderOf(id) << 10); }
    };
    void end(std::uint32_t id, GroupFlags ended, EOIMode mode, GroupFlags rights, Accessor by);
    ActivePriorities::Dropped dropPriority(std::uint32_t id, GroupFlags ended, Accessor by);
    void deactivateById(std::uint32_t id, EOIMode mode, GroupFlags rights, Accessor by);
    GroupFlags deactivationRights(bool forGuest) const;
    void deactivate(std::uint32_t id, GroupFlags rights, Accessor by);
    void submitDeactivation(std::uint32_t id, GroupFlags rights);
    void writePriorities(std::uint32_t value, Group group, unsigned index, bool fromMiddle, bool isNonSecureRegister);
    std::uint32_t commonControl() const;
    std::uint32_t switches() const { return fiqBypass.isDisabled << 1 | irqBypass.isDisabled << 2; }
    void setBypassSwitches(std::uint32_t value);
    void setPriorityHint(std::uint32_t control);
    void systemRegisterEnablesChanged();
    void update();

    // --- GICC: the rights depend on the access, not on the core's state
    // Whether the access only reaches Non-secure interrupts.
    bool isRestricted(const qx::RegisterAccess &accessor) const { return accessor.security == nonSecure && !distributorHasNoSecurity; }
    bool seesHalf(const qx::RegisterAccess &accessor) const { return accessor.security == nonSecure && hasSecurity(); }
    std::uint32_t readControl(const qx::RegisterAccess &accessor) const;
    void writeControl(std::uint32_t value, const qx::RegisterAccess &accessor);
    std::uint32_t readBinaryPoint(const qx::RegisterAccess &accessor) const;
    void writeBinaryPoint(std::uint32_t value, const qx::RegisterAccess &accessor);
    void writeAliasedBinaryPoint(std::uint32_t value);
    std::uint32_t viewOfPage(bool isRestricted) const;
    std::uint32_t acknowledgeFromPage(bool isRestricted, bool takes);
    std::uint32_t readRunningPriority(const qx::RegisterAccess &accessor) const;
    void endFromPage(std::uint32_t id, const qx::RegisterAccess &accessor, bool isAlias);
    void deactivateFromPage(std::uint32_t id, const qx::RegisterAccess &accessor);
    GroupFlags pageRights(const qx::RegisterAccess &accessor) const { return {!isRestricted(accessor), !isRestricted(accessor), true}; }

    CoreStateRuvel &core;
    const bool affinity3, rangeSelector, longIds, reportsErrors;
    // Exception levels that only have system registers, so that ICC_SRE is fixed there.
    const bool hasFixedSwitches, hasFixedGuestSwitch;
    const bool neverTrapsToEL3, neverTrapsToEL2; // lower levels can always access ICC_SRE
    const bool switchesOnce;                     // ICC_SRE_EL3.SRE can't be cleared again
    const unsigned pagesInUse;                   // accesses in memory by levels that use system registers: 0 work, 1 are refused, 2 have no effect
    const bool hasBypass, hasFixedFiqEnable, hasFixedSecurity;
    const bool hasFixedPriorityHint, fixedPriorityHint, tellsChangesOnly, returnsMasked;
    const bool deactivatesAny;
    const bool checksNumber, checksSender; // what has to match when software ends an interrupt
    const bool tellsGuestEnables;
    const std::uint8_t implementedPriority;

    Interrupt pending;       // the one that the redistributor offers
    ActivePriorities active;
    std::uint8_t priorityMask = 0;
    bool fiqEnabled = false;      // GICC_CTLR.FIQEn
    bool acknowledgesAll = false; // GICC_CTLR.AckCtl
    bool isLocked = false;

    Bypass irqBypass, fiqBypass;
    bool irq = false, fiq = false, nonMaskableIrq = false, nonMaskableFiq = false;

    std::vector<LateWrite> written;               // delayed writes, in the order of Setting
    std::vector<std::uint64_t> waitingInterrupts; // commands for software-generated interrupts that aren't sent yet
    std::optional<Writer> lateWriter;             // who made the delayed write that takes effect now
    unsigned *collectedEffects = nullptr;         // collects the effects of several writes, which are then carried out once

    AccessMonitor accesses;
    qx::RegisterFrame<CPUInterface> registers;
    bool isWatched = false;
    std::vector<std::string> ownWrites; // registers that software has written since the watch began

    // --- What the redistributor and this interface have agreed on
    bool distributorHasNoSecurity = false, redistributorHasRange = false;
    unsigned idLength = 0, virtualIdLength = 0; // how long interrupt numbers are in messages
    Queue deactivations, softwareInterrupts, writes;
    std::optional<std::uint8_t> toldPriorityMask; // the mask that was sent last, until the redistributor acknowledges it
    bool quiescing = false;
};

}
