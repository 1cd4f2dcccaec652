#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

namespace cp {
class SerializationInterface;
}

// The interrupt controller that the cores of a cluster share, as version 2 of the GIC architecture describes it: a
// distributor, and for each core an interface through which it acknowledges and ends interrupts. An interrupt is shared,
// or private to each core, or sent from one core to others by software.
class GIC {
public:
    static constexpr unsigned maxCores = 8, privateInterrupts = 32, softwareInterrupts = 16;
    enum PrivateInterrupt : unsigned { PerformanceMonitor = 23, Maintenance = 25, HypTimer = 26, VirtualTimer = 27, HypVirtualTimer = 28, SecureTimer = 29, NonSecureTimer = 30, LegacyIrq = 31, LegacyFiq = 28 };

    // The levels of a core's IRQ and FIQ lines; called when one changes.
    using Drive = std::function<void(unsigned core, bool irq, bool fiq)>;

    // Without security every access sees everything.
    GIC(unsigned cores, unsigned interrupts, bool hasSecurity, Drive drive);

    void reset();
    // The registers and inputs of one core, then those that all share. No line is driven.
    void serializeCore(unsigned core, cp::SerializationInterface &serializer);
    void serializeShared(cp::SerializationInterface &serializer);

    // --- Inputs
    void setSharedInput(unsigned id, bool level);
    void setPrivateInput(unsigned core, unsigned id, bool level);
    // Lines that reach the core while its interface doesn't use the same output.
    void setBypassIrq(unsigned core, bool level);
    void setBypassFiq(unsigned core, bool level);

    // --- Registers, as a core sees them in its security state
    std::uint8_t readDistributor(unsigned offset, unsigned core, bool nonSecure) const;
    void writeDistributor(unsigned offset, std::uint8_t value, unsigned core, bool nonSecure);
    // Refuses Group 0 to Non-secure software, and to the guests of hypervisors.
    void deactivate(unsigned id, unsigned core, bool nonSecure);
    // GICD_SGIR, which only makes sense as a whole
    void sendSoftwareInterrupt(std::uint32_t value, unsigned core, bool nonSecure);
    // Acknowledging is a read; a debugger only looks.
    std::uint32_t readInterface(unsigned offset, unsigned core, bool nonSecure, bool isDebugger);
    void writeInterface(unsigned offset, std::uint32_t value, unsigned core, bool nonSecure);

    static constexpr unsigned softwareInterruptOffset = 0xF00, deactivateOffset = 0x1000;

private:
    static constexpr unsigned none = 1023, otherGroup = 1022;

    struct Interrupt {
        bool level = false; // of the line
        bool latched = false;
        bool isEdge = false;
        bool enabled = false;
        bool active = false;
        bool group1 = false;
        std::uint8_t priority = 0;
        std::uint8_t targets = 0;
        std::uint8_t sources = 0; // cores that have sent it

        bool isPending() const { return latched || sources || (level && !isEdge); }
    };

    struct Interface {
        std::array<Interrupt, privateInterrupts> interrupts;
        std::uint32_t control = 0;
        std::uint8_t priorityMask = 0;
        std::array<std::uint8_t, 2> binaryPoint{}; // of groups 0 and 1
        // Priorities of the interrupts that the core is at, a bit for each, by group
        std::array<std::uint32_t, 2> activePriorities{};
        bool bypassIrq = false, bypassFiq = false;
        bool irq = false, fiq = false;
    };

    // The interrupt that a core would take next, whether it is told or not.
    struct Candidate {
        unsigned id = none;
        unsigned priority = 0x100;
        bool group1 = false;
    };

    const Interrupt &interruptOf(unsigned core, unsigned id) const { return id < privateInterrupts ? interfaces[core].interrupts[id] : shared[id - privateInterrupts]; }
    Interrupt &interruptOf(unsigned core, unsigned id) { return const_cast<Interrupt &>(std::as_const(*this).interruptOf(core, id)); }
    bool isVisible(const Interrupt &interrupt, bool nonSecure) const { return !nonSecure || interrupt.group1; }
    template <class Visit>
    void forEachBit(unsigned offset, unsigned core, bool nonSecure, const Visit &visit) const;
    std::uint32_t identification(unsigned offset) const;

    Candidate findCandidate(unsigned core) const;
    unsigned runningPriority(const Interface &interface) const;
    bool isSignalled(const Interface &interface, const Candidate &candidate) const;
    unsigned acknowledged(unsigned core, bool nonSecure) const;
    std::uint32_t acknowledge(unsigned core, bool nonSecure, bool isDebugger);
    void endInterrupt(std::uint32_t value, unsigned core, bool nonSecure, bool aliased);
    bool passesIrq(const Interface &interface) const;
    bool passesFiq(const Interface &interface) const;
    void update(unsigned core);
    void updateAll();

    const bool hasSecurity;
    const Drive drive;
    std::vector<Interface> interfaces;
    std::vector<Interrupt> shared;
    std::uint8_t enabledGroups = 0; // GICD_CTLR
};
