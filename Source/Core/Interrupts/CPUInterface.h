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

// What control registers say, but for those that also hold states.
struct InterfaceSettings {
    enum EOIMode : std::uint8_t { DeactivatesToo, DropsPriorityOnly };
    // What Secure and Non-secure software each have for themselves.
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
    bool routingModifier = false; // EL3 leaves interrupts to the others
    bool priorityHint = false;    // the redistributor is told the priority mask
    // ICC_SRE_EL3 and ICC_SRE_EL2
    bool systemRegistersEL3 = false, systemRegistersEL2 = false;
    bool trapsToEL3 = false, trapsToEL2 = false;
};

// Stands between a core and its redistributor: it holds the interrupt that the redistributor offers, tells the core when
// that may interrupt what it does, and serves the registers through which the core takes and ends interrupts and sends them
// to others: system registers (ICC), or for software of version 2 some pages in memory (GICC).
class CPUInterface final : public CoreUnit, private InterfaceSettings {
public:
    // The parameters are those of the cluster that begin with "gicv3" and "gicv4".
    CPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core);

    // What control registers say about ends of interrupts stays, unless the power was off.
    void reset(bool isPowerOn) override;
    // The same unheard by others
    void forget();
    // What registers were written for happens now at the latest.
    void contextChanged() override
    {
        if (delaysEffects)
            applyWritten();
    }
    void defineRegisters(const RegisterUnits &units) override;
    void publishTraceSources(kq::ComponentTrace &registry) override;
    void serialize(cp::SerializationInterface &serializer) override;
    // The core's exception level or security state is another one, or where it takes interrupts.
    void coreChanged()
    {
        const bool isSilent = !irq && !fiq && !nonMaskableIrq && !nonMaskableFiq;
        if (pending.id != none || !isSilent || irqBypass.isSet() || fiqBypass.isSet()) // which is rare
            update();
        guest.coreChanged();
    }

    // Tells the user what software does wrong.
    std::function<void(const std::string &text)> warn = [](const std::string &) {};

    // Keeps Secure configuration, for software of version 2 (CFGSDISABLE).
    void setLocked(bool locked);

    Comms redistributor;    // "redistributor_s"
    kq::Signal maintenance;          // "vcpumntirq"
    kq::Signal legacyIrq, legacyFiq; // "legacy_irq" and "legacy_fiq": inputs that pass by and don't reach the core
    // A line from outside that reaches the core while software hasn't switched on what would use the same input.
    void setBypass(CoreSignal signal, bool level);

    // --- Registers of the current security state, those of both groups by the group's number
    // Reading takes the interrupt, unless a debugger reads.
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

    // --- The same in memory, for software of version 2: its own registers (GICC), a hypervisor's (GICH), a guest's (GICV)
    enum class Page { Own, Hypervisor, Guest };
    struct PageAccess {
        std::uint32_t offset;
        unsigned bytes;
        bool isWrite;
        std::uint64_t value; // written, or read
    };
    // False if the bus refuses it.
    bool accessPage(Page page, PageAccess &access, const qx::RegisterAccess &accessor);
    // None where software must use system registers instead
    void forEachRegister(Page page, const std::function<void(const qx::FrameRegister &)> &visit) const;

    // --- Control registers, whose writes can wait for a barrier (has_delayed_sysreg): until then, software finds what the register
    // will say, and nothing else changes. They take effect in this order.
    enum class Setting : std::uint8_t {
        ICH_VMCR, ICH_HCR, ICV_BPR0, ICV_BPR1, ICV_IGRPEN0, ICV_IGRPEN1, ICV_CTLR,
        ICC_BPR0, ICC_BPR1, ICC_IGRPEN0, ICC_IGRPEN1, ICC_IGRPEN1_EL3, ICC_CTLR_EL1, ICC_CTLR_EL3,
        ICC_SRE_EL3, ICC_SRE_EL2, ICC_SRE_EL1, // each allows the next
    };
    static constexpr unsigned settingCount = static_cast<unsigned>(Setting::ICC_SRE_EL1) + 1;
    // The switches of the levels don't wait for longer than until somebody looks at them.
    std::uint32_t readSetting(Setting setting, bool isDebugger);
    void writeSetting(Setting setting, std::uint32_t value);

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
    void deactivateForGuest(std::uint32_t id) { deactivate(id, deactivationRights(true), {isNonSecureBank()}); }
    InterfaceTraces traces;
    struct RegisterValue {
        std::string name;
        std::uint64_t value;
        bool isLong = false;
    };
    // Trace tools hear of the registers that have another value when it is gone, but for those that software has written itself.
    // One within another does nothing.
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
    // The register that software has written, "ICH_LR" and 3 for instance
    void wrote(const char *name, unsigned number, const char *end = "")
    {
        if (isWatched)
            ownWrites.push_back(name + std::to_string(number) + end);
    }
    // Drives an input of the core if the line has changed.
    void drive(CoreSignal signal, bool &line, bool level);
    // What a register write has changed there, for the core or for the redistributor
    enum Effect : unsigned { Signals = 1, Enables = 2, GuestSignals = 4, GuestEnables = 8 };
    void causeEffects(unsigned effects);
    // The core tells interrupts that can't be masked from others.
    bool seesNonMaskable() const;
    void sendGuestEnables();
    // Of the interrupt that the redistributor has given to the guest itself
    void answerForGuest(bool isTaken, std::uint32_t id);
    bool hasNoSecurity() const { return distributorHasNoSecurity; }
    // What numbers have bits for, of one that software writes
    std::uint32_t fitId(std::uint32_t id, bool isLong, const char *reg) const;

    const bool hasNonMaskable, extendedRange;
    const bool ignoresOutOfOrder, idleIsLowest; // ends of interrupts; running priority
    const std::uint32_t identification;         // GICC_IIDR
    const bool isVersion2;                      // there is nothing but the pages in memory
    const bool ignoresUnexpectedDeactivation;   // where an end already deactivates
    const unsigned priorityBits, lowestBinaryPoint;
    const bool isHiddenWithoutSecureDebug; // in Debug state
    const bool injectsVirtual;                  // the redistributor gives interrupts to guests
    const bool delaysEffects;
    VirtualCPUInterface guest;
    const CPUInterfaceAccessControls access;

private:
    // The redistributor takes one message of some kinds at a time.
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
    // What the redistributor still has to answer, and what waits for that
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
    // What software here calls group 0 or 1.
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
    // Who ends or deactivates an interrupt. In memory, an interrupt's number comes with that of its sender.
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
    void switchesChanged();
    void update();

    // --- GICC: who accesses it decides, whatever the core does
    // Sees Non-secure interrupts alone.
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
    // Which levels have no other registers than system registers, so that their switches are fixed.
    const bool hasFixedSwitches, hasFixedGuestSwitch;
    const bool neverTrapsToEL3, neverTrapsToEL2; // the levels below may always see the switches
    const bool switchesOnce;                     // ICC_SRE_EL3.SRE stays set
    const unsigned pagesInUse;                   // of levels that use system registers: 0 work, 1 are refused, 2 do nothing
    const bool hasBypass, hasFixedFiqEnable, hasFixedSecurity;
    const bool hasFixedPriorityHint, fixedPriorityHint, tellsChangesOnly, returnsMasked;
    const bool deactivatesAny;
    const bool checksNumber, checksSender; // of interrupts that software ends
    const bool tellsGuestEnables;
    const std::uint8_t implementedPriority;

    Interrupt pending;       // what the redistributor offers
    ActivePriorities active;
    std::uint8_t priorityMask = 0;
    bool fiqEnabled = false;      // GICC_CTLR.FIQEn
    bool acknowledgesAll = false; // GICC_CTLR.AckCtl
    bool isLocked = false;

    Bypass irqBypass, fiqBypass;
    bool irq = false, fiq = false, nonMaskableIrq = false, nonMaskableFiq = false;

    std::vector<LateWrite> written;               // by setting
    std::vector<std::uint64_t> waitingInterrupts; // commands that send them
    std::optional<Writer> lateWriter;             // whose write takes effect now
    unsigned *collectedEffects = nullptr;         // of several writes

    AccessMonitor accesses;
    qx::RegisterFrame<CPUInterface> registers;
    bool isWatched = false;
    std::vector<std::string> ownWrites; // while it is

    // --- Of the link
    bool distributorHasNoSecurity = false, redistributorHasRange = false;
    unsigned idLength = 0, virtualIdLength = 0; // as agreed
    Queue deactivations, softwareInterrupts, writes;
    std::optional<std::uint8_t> toldPriorityMask; // while the redistributor hasn't acknowledged it
    bool quiescing = false;
};

}
