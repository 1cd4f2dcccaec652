#pragma once

#include "VGIC/GICReporter.h"
#include "VGIC/GICVirtualInterface.h"
#include "VGIC/Style.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace cp {
class SerializationInterface;
}

// The interrupt controller that the cores of a cluster share, as versions 1 and 2 of the GIC architecture describe it: a
// distributor, and for each core an interface through which it acknowledges and ends interrupts. An interrupt is shared,
// or private to each core, or sent from one core to others by software. With version 2 the guests of hypervisors have
// interfaces, too.
class GIC {
public:
    static constexpr unsigned maxCores = 8, privateInterrupts = 32, softwareInterrupts = 16;
    enum PrivateInterrupt : unsigned { PerformanceMonitor = 23, Maintenance = 25, HypTimer = 26, VirtualTimer = 27, HypVirtualTimer = 28, SecureTimer = 29, NonSecureTimer = 30 };

    // The signals that a core gets. Drive is called when one of them changes.
    struct Outputs {
        bool irq = false, fiq = false;
        bool wakeIrq = false, wakeFiq = false; // an interrupt is pending for the core, even if its interface is disabled
        bool virtualIrq = false, virtualFiq = false;
        bool maintenance = false; // a private interrupt: the hypervisor's list registers need attention

        bool operator==(const Outputs &) const = default;
    };
    using Drive = std::function<void(unsigned core, const Outputs &outputs)>;

    // Throws if the style doesn't allow that many cores or interrupts. The reporter may be null.
    GIC(const GICStyle &style, Drive drive, GICReporter *reporter = nullptr);

    void reset();
    // Restoring drives no output.
    void serialize(cp::SerializationInterface &serializer);

    const GICStyle &getStyle() const { return style; }
    const Outputs &getOutputs(unsigned core) const { return interfaces[core].outputs; }

    // --- Inputs
    void setSharedInput(unsigned id, bool level);
    void setPrivateInput(unsigned core, unsigned id, bool level);
    // A core's legacy inputs. They are passed on to the core while its interface doesn't use the same output.
    void setBypassIrq(unsigned core, bool level);
    void setBypassFiq(unsigned core, bool level);
    // The input "cfgsdisable": while it is set, software can't reconfigure the lockable Secure interrupts.
    void setLocked(bool level) { isLocked = level; }
    bool isConfigurationLocked() const { return isLocked; }
    // While the controller is held in reset, changes of other inputs are only remembered.
    void setResetInput(bool level);
    bool isHeldInReset() const { return isInReset; }

    // --- Registers
    // The frames of registers. Each core has its own of every frame.
    enum class Frame : std::uint8_t { Interface, Distributor, Hypervisor, Guest };
    struct Access {
        unsigned core = 0;
        bool nonSecure = false;
        bool isDebugger = false; // reading has no side effects
    };
    // Accesses have 1, 2 or 4 bytes. False: the bus reports an error.
    bool read(Frame frame, unsigned offset, unsigned bytes, std::uint32_t &value, const Access &access);
    bool write(Frame frame, unsigned offset, unsigned bytes, std::uint32_t value, const Access &access);

private:
    static constexpr unsigned none = 1023, otherGroup = 1022;

    struct Interrupt {
        bool line = false;         // the input's level
        bool noticedLevel = false; // the level that makes it pending: mostly the line's, but unchanged in reset, and begin() can end it
        bool latched = false;
        bool isEdge = false;
        bool enabled = false;
        bool active = false;
        bool group1 = false;
        std::uint8_t priority = 0;
        std::uint8_t targets = 0;
        std::uint8_t sources = 0; // cores that have sent it. It begins once for each of them, the lowest first.

        bool isPending() const { return latched || sources || (noticedLevel && !isEdge); }
        void begin(bool endsLevel) // GICStyle::acknowledgeEndsLevel
        {
            active = true;
            noticedLevel &= latched || !endsLevel;
            latched = false;
            sources &= sources - 1;
        }
        void end()
        {
            if (active)
                noticedLevel = line;
            active = false;
        }
    };

    // Version 1: an interrupt that a core has acknowledged and not ended yet
    struct Started {
        unsigned id;
        std::uint8_t priority;
        bool group1;
    };

    struct Interface {
        std::array<Interrupt, privateInterrupts> interrupts;
        std::uint32_t control = 0; // GICC_CTLR, as Secure software sees it
        std::uint8_t priorityMask = 0;
        unsigned heldBack = none; // the interrupt of a disabled group that the last warning was about
        std::array<std::uint8_t, 2> binaryPoint{}; // of groups 0 and 1
        // For groups 0 and 1, the priorities of active interrupts, a bit for each
        std::array<std::uint32_t, 2> activePriorities{};
        std::vector<Started> started; // version 1 only, the latest one last
        std::array<std::uint8_t, softwareInterrupts> activeSources{};
        bool bypassIrq = false, bypassFiq = false;
        std::uint32_t waiting = 0; // private interrupts that are enabled, pending and not active
        Outputs outputs;
    };

    // The interrupt that a core would take next, even if it isn't signalled to the core.
    struct Candidate {
        unsigned id = none;
        unsigned priority = 0x100;
        bool group1 = false;
    };

    // A write to a register: the mask has the bits of the written bytes
    struct Written {
        std::uint32_t value, mask;
        std::uint32_t over(std::uint32_t old) const { return (old & ~mask) | (value & mask); }
    };
    struct Block;
    static const Block distributorBlocks[];

    const Interrupt &interruptOf(unsigned core, unsigned id) const { return id < privateInterrupts ? interfaces[core].interrupts[id] : shared[id - privateInterrupts]; }
    Interrupt &interruptOf(unsigned core, unsigned id) { return const_cast<Interrupt &>(std::as_const(*this).interruptOf(core, id)); }
    bool exists(unsigned id) const;
    bool hasGroups() const { return style.hasSecurity || style.isVersion2; }
    bool isVisible(const Interrupt &interrupt, bool nonSecure) const { return !nonSecure || interrupt.group1; }

    // --- Priorities
    unsigned priorityShift() const { return 8 - style.priorityBits; }
    std::uint8_t implementedPriority() const { return static_cast<std::uint8_t>(0xFF << priorityShift()); }
    unsigned smallestBinaryPoint() const { return priorityShift() - 1; }
    std::uint32_t allLevels() const { return ~std::uint32_t{0} >> (32 - (1u << style.priorityBits)); }
    unsigned nonSecureLevels() const { return 1u << (style.priorityBits - 1); } // the less important half; also the number of its first level

    // --- Which interrupt a core takes
    void setInput(Interrupt &interrupt, bool level);
    void noteWaiting(unsigned word); // the 32 interrupts from 32 * word on have changed; 0: private ones, of any core
    Candidate findBest(unsigned core) const;
    Candidate findCandidate(unsigned core) const; // none if the best one's group is disabled
    void warnOfDisabledGroup(unsigned core);
    unsigned runningPriority(const Interface &interface) const;
    bool isSignalled(const Interface &interface, const Candidate &candidate) const;
    bool passesIrq(const Interface &interface) const;
    bool passesFiq(const Interface &interface) const;
    void noteGuestOutputs(unsigned core);
    void update(unsigned core);
    void updateAll();

    bool isAccepted(Frame frame, unsigned offset, unsigned bytes) const;
    void traceGuestAccess(Frame frame, const char *what, unsigned offset, std::uint32_t value, unsigned core) const;

    // --- The distributor's registers. "number" counts the registers of the same name, "width" is the bits for each interrupt.
    const Block *findBlock(unsigned offset, bool isWrite, const Access &access) const;
    std::uint32_t readDistributor(unsigned offset, const Access &access) const;
    void writeDistributor(unsigned offset, Written written, const Access &access);
    template <class Matches>
    std::uint32_t fieldsWhere(unsigned number, unsigned width, unsigned core, const Matches &matches) const;
    std::uint32_t existing(unsigned number, unsigned width) const; // a mask of the interrupts that exist
    std::uint32_t open(unsigned number, unsigned width, const Access &access) const; // ... that the access may see
    std::uint32_t unlocked(unsigned number, unsigned width) const; // ... that "cfgsdisable" doesn't lock
    static std::uint32_t ofSoftware(unsigned number) { return number ? 0 : 0xFFFF; } // ... that software sends
    std::uint32_t overUnlocked(const char *name, unsigned number, unsigned width, std::uint32_t old, Written written, const Access &access) const;
    std::uint32_t effective(const char *name, unsigned number, Written written, const Access &access) const;
    template <class Change>
    void changeEach(unsigned number, std::uint32_t bits, unsigned core, const Change &change);
    template <bool Interrupt::*field>
    std::uint32_t readBits(unsigned number, const Access &access) const;
    std::uint32_t readControl(unsigned, const Access &access) const { return access.nonSecure ? enabledGroups >> 1 : style.isVersion2 ? enabledGroups : enabledGroups & 1; }
    std::uint32_t readType(unsigned, const Access &) const;
    std::uint32_t readImplementer(unsigned, const Access &) const { return style.distributorId; }
    std::uint32_t readGroups(unsigned number, const Access &access) const;
    std::uint32_t readPending(unsigned number, const Access &access) const;
    std::uint32_t readPriorities(unsigned number, const Access &access) const;
    std::uint32_t readTargets(unsigned number, const Access &access) const;
    std::uint32_t readConfiguration(unsigned number, const Access &access) const;
    std::uint32_t readInputs(unsigned number, const Access &access) const;
    std::uint32_t readAccessControl(unsigned number, const Access &access) const;
    std::uint32_t readSenders(unsigned number, const Access &access) const;
    std::uint32_t readIdentification(unsigned number, const Access &) const;
    void writeControl(unsigned number, Written written, const Access &access);
    void writeGroups(unsigned number, Written written, const Access &access);
    void enable(unsigned number, Written written, const Access &access);
    void disable(unsigned number, Written written, const Access &access);
    void setPending(unsigned number, Written written, const Access &access);
    void clearPending(unsigned number, Written written, const Access &access);
    void setActive(unsigned number, Written written, const Access &access);
    void clearActive(unsigned number, Written written, const Access &access);
    void writePriorities(unsigned number, Written written, const Access &access);
    void writeTargets(unsigned number, Written written, const Access &access);
    void writeConfiguration(unsigned number, Written written, const Access &access);
    void writeAccessControl(unsigned number, Written written, const Access &access);
    void send(unsigned number, Written written, const Access &access);
    void addSenders(unsigned number, Written written, const Access &access);
    void removeSenders(unsigned number, Written written, const Access &access);
    std::uint32_t visibleSenders(unsigned number, const Access &access) const;
    void setSenders(unsigned number, std::uint32_t word, unsigned core);

    // --- The registers of a core's interface
    std::uint32_t readInterface(unsigned offset, const Access &access);
    void writeInterface(unsigned offset, Written written, const Access &access);
    static const char *nameInterfaceRegister(unsigned offset);
    void writeInterfaceControl(std::uint32_t value, const Access &access);
    unsigned highestPendingFor(unsigned core, bool nonSecure) const;
    std::uint32_t withSender(unsigned id, unsigned core) const;
    std::uint32_t acknowledge(const Access &access, bool aliased);
    void start(unsigned core, unsigned id);
    void endInterrupt(std::uint32_t value, const Access &access, bool aliased);
    void endFirstVersion(std::uint32_t value, const Access &access);
    void deactivate(unsigned id, unsigned core);
    void deactivateExplicitly(std::uint32_t value, const Access &access);
    GICVirtualInterface::Deactivated deactivateForGuest(unsigned id, unsigned core);

    void serializeCore(unsigned core, cp::SerializationInterface &serializer);
    void serializeShared(cp::SerializationInterface &serializer);
    static void serializeLine(Interrupt &interrupt, cp::SerializationInterface &serializer);
    static void serializeStarted(std::vector<Started> &started, cp::SerializationInterface &serializer);

    const GICStyle style;
    const Drive drive;
    const GICMessages messages;
    std::vector<Interface> interfaces;
    std::vector<std::unique_ptr<GICVirtualInterface>> guests; // one for each core, with version 2 only
    std::vector<Interrupt> shared;
    std::vector<std::uint32_t> waiting; // shared interrupts that are enabled, pending and not active, a bit for each
    std::uint8_t enabledGroups = 0;     // GICD_CTLR
    bool isLocked = false, isInReset = false;
};
