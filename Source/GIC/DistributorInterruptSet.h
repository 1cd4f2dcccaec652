#pragma once

#include "Core/Interrupts/Interrupt.h"

#include <functional>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// The configuration and state of one interrupt.
struct DistributorInterrupt {
    bool isImplemented = true;
    bool isLocked = false; // by an input signal: software can't change its group and, while that is group 0, nothing but nonSecureAccess
    bool isGroup1 = false;
    bool isSecureGroup1 = false; // Secure group 1 instead of group 0
    bool isEnabled = false;
    bool isActive = false;
    bool isNonMaskable = false;
    bool isEdgeTriggered = false;
    bool goesToOne = false; // one of several target cores handles it; only software of version 2 uses this
    bool isLatched = false; // pending until a core activates it
    bool line = false;
    bool isHeldByMessage = false; // a message has set it, and holds it pending as a level of the line does
    std::uint8_t priority = 0;
    std::uint8_t nonSecureAccess = 0; // GICD_NSACR: what Non-secure software may do with a Secure interrupt
    std::uint8_t prohibitedClasses = 0; // classes of cores that don't get it (GICD_ICLAR)
    std::uint8_t targets = 0, senders = 0; // cores as software of version 2 numbers them, a bit for each

    void setLine(bool level)
    {
        isLatched |= isEdgeTriggered && level && !line;
        line = level;
    }
    void setEdgeTriggered(bool value)
    {
        isEdgeTriggered = value;
        isHeldByMessage = false;
    }
    // An interrupt that software of version 2 sends is pending as long as it has a sender.
    void setSenders(std::uint8_t value)
    {
        if (!senders != !value)
            isLatched = value != 0;
        senders = value;
    }
    void clearLatch()
    {
        isLatched = false;
        senders = 0;
    }
    bool isFixed() const { return isLocked && !isGroup1; } // software can only change nonSecureAccess
    bool isPending() const { return isLatched || (!isEdgeTriggered && (line || isHeldByMessage)); }
    bool isReady() const { return isPending() && isEnabled && !isActive; } // can be offered to a core
    Group group(bool hasSecureGroup1) const { return isGroup1 ? Group::NonSecureOne : isSecureGroup1 && hasSecureGroup1 ? Group::SecureOne : Group::Zero; }
    // Interrupts of group 0 can always be masked, even if their non-maskable bit is set.
    Priority priorityIn(Group group) const { return {priority, isNonMaskable && group != Group::Zero}; }
};

// The registers that have a field for each interrupt.
enum class InterruptField : std::uint8_t {
    Group1, SecureGroup1, Enable, Disable, SetPending, ClearPending, SetActive, ClearActive, Priority, Kind, NonSecureAccess, NonMaskable, Targets, Classes,
    SetSenders, ClearSenders,
};
constexpr unsigned bitsOf(InterruptField field)
{
    using enum InterruptField;
    return field == Kind || field == NonSecureAccess || field == Classes ? 2 : field == Priority || field == Targets || field >= SetSenders ? 8 : 1;
}
// The register's name without its prefix
constexpr const char *nameOf(InterruptField field)
{
    constexpr const char *names[] = {"IGROUPR", "IGRPMODR", "ISENABLER", "ICENABLER", "ISPENDR", "ICPENDR", "ISACTIVER", "ICACTIVER", "IPRIORITYR", "ICFGR", "NSACR", "INMIR",
                                     "ITARGETSR", "ICLAR", "SPENDSGIR", "CPENDSGIR"};
    return names[static_cast<unsigned>(field)];
}
// Whether writing 1 sets or clears a bit, and writing 0 does nothing.
constexpr bool onlyOnesCount(InterruptField field)
{
    return (field >= InterruptField::Enable && field <= InterruptField::ClearActive) || field >= InterruptField::SetSenders;
}

// Which interrupts an access can see.
struct InterruptView {
    bool nonSecure = false;
    // Private interrupts whose group is routed by affinity are in the redistributor's registers, the others in those of the
    // distributor.
    bool hasGroup1 = true, hasOthers = true; // whether the accessed registers have those of Non-secure group 1, and the others

    bool shows(const DistributorInterrupt &interrupt) const { return interrupt.isGroup1 ? hasGroup1 : hasOthers; }
};

// A range of interrupts, and the registers that have a field for each of them.
class DistributorInterruptSet {
public:
    // Called after a write, for each interrupt that it may have changed.
    using Changed = std::function<void(std::uint32_t id)>;

    DistributorInterruptSet(std::uint32_t first, std::uint32_t count, std::uint8_t implementedPriority, Changed changed);

    // The kinds (GICD_ICFGR) of 16 interrupts, two bits for each, are repeated for all of the range.
    void reset(std::uint32_t kinds);
    void setKinds(std::uint32_t firstId, std::uint32_t kinds);
    void serialize(const char *name, cp::SerializationInterface &serializer);

    DistributorInterrupt &operator[](std::uint32_t id) { return interrupts[id - first]; }
    const DistributorInterrupt &operator[](std::uint32_t id) const { return interrupts[id - first]; }
    bool contains(std::uint32_t id) const { return id - first < interrupts.size(); }
    std::uint32_t begin() const { return first; }
    std::uint32_t end() const { return first + static_cast<std::uint32_t>(interrupts.size()); }

    // Registers have 32 bits; the lowest field is that of firstId. isReadable() is about one field, isAnyShown() about a register.
    bool isReadable(InterruptField field, std::uint32_t id, const InterruptView &view) const;
    bool isAnyShown(InterruptField field, std::uint32_t firstId, const InterruptView &view) const;
    std::uint32_t read(InterruptField field, std::uint32_t firstId, const InterruptView &view) const;
    // Only fields within the written bits change.
    void write(InterruptField field, std::uint32_t firstId, std::uint32_t value, const InterruptView &view, std::uint32_t bits);

private:
    struct Access;
    static const Access accesses[];

    const std::uint32_t first;
    const std::uint8_t implementedPriority;
    const Changed changed;
    std::vector<DistributorInterrupt> interrupts;
};

}
