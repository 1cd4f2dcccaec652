#pragma once

#include "Core/Interrupts/Interrupt.h"

#include <functional>
#include <vector>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// What software configures of an interrupt, and how far it is.
struct DistributorInterrupt {
    bool isImplemented = true;
    bool isLocked = false; // software can't change its group, and only others' rights while it is of group 0
    bool isGroup1 = false;
    bool isSecureGroup1 = false; // instead of group 0
    bool isEnabled = false;
    bool isActive = false;
    bool isNonMaskable = false;
    bool isEdgeTriggered = false;
    bool goesToOne = false; // of several cores; means something to software of version 2 only
    bool isLatched = false; // made pending until somebody takes it
    bool line = false;
    bool isHeldByMessage = false; // level-sensitive, as the line
    std::uint8_t priority = 0;
    std::uint8_t nonSecureAccess = 0; // what Non-secure software may do with an interrupt that isn't its own
    std::uint8_t prohibitedClasses = 0; // of cores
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
    // Those sent by software of version 2 are pending while there is a sender.
    void setSenders(std::uint8_t value)
    {
        if (!senders != !value)
            isLatched = value != 0;
        senders = value;
    }
    bool isFixed() const { return isLocked && !isGroup1 && !isSecureGroup1; }
    bool isPending() const { return isLatched || (!isEdgeTriggered && (line || isHeldByMessage)); }
    bool isReady() const { return isPending() && isEnabled && !isActive; } // for a core
    Group group(bool hasSecureGroup1) const { return isGroup1 ? Group::NonSecureOne : isSecureGroup1 && hasSecureGroup1 ? Group::SecureOne : Group::Zero; }
    // Those of group 0 can always be masked, whatever software has asked for before.
    Priority priorityIn(Group group) const { return {priority, isNonMaskable && group != Group::Zero}; }
};

// What registers have for each interrupt, some bits of a word.
enum class InterruptField : std::uint8_t {
    Group1, SecureGroup1, Enable, Disable, SetPending, ClearPending, SetActive, ClearActive, Priority, Kind, NonSecureAccess, NonMaskable, Targets, Classes,
    SetSenders, ClearSenders,
};
constexpr unsigned bitsOf(InterruptField field)
{
    using enum InterruptField;
    return field == Kind || field == NonSecureAccess || field == Classes ? 2 : field == Priority || field == Targets || field >= SetSenders ? 8 : 1;
}
// As in the names of their registers
constexpr const char *nameOf(InterruptField field)
{
    constexpr const char *names[] = {"IGROUPR", "IGRPMODR", "ISENABLER", "ICENABLER", "ISPENDR", "ICPENDR", "ISACTIVER", "ICACTIVER", "IPRIORITYR", "ICFGR", "NSACR", "INMIR",
                                     "ITARGETSR", "ICLAR", "SPENDSGIR", "CPENDSGIR"};
    return names[static_cast<unsigned>(field)];
}
// One register sets them, and one clears them.
constexpr bool onlyOnesCount(InterruptField field)
{
    return (field >= InterruptField::Enable && field <= InterruptField::ClearActive) || field >= InterruptField::SetSenders;
}

// Which interrupts an access reaches.
struct InterruptView {
    bool nonSecure = false;
    // Private interrupts are in the distributor's registers while their group is routed as in version 2, otherwise in those
    // of the redistributor.
    bool hasGroup1 = true, hasOthers = true;

    bool shows(const DistributorInterrupt &interrupt) const { return interrupt.isGroup1 ? hasGroup1 : hasOthers; }
};

// Interrupts with numbers that follow each other, and the registers that hold a field for each.
class DistributorInterruptSet {
public:
    // Called after a write, for each interrupt that it names.
    using Changed = std::function<void(std::uint32_t id)>;

    DistributorInterruptSet(std::uint32_t first, std::uint32_t count, std::uint8_t implementedPriority, Changed changed);

    // The kinds are those of 16 interrupts, two bits each, for all that follow each other.
    void reset(std::uint32_t kinds);
    void setKinds(std::uint32_t firstId, std::uint32_t kinds);
    void serialize(const char *name, cp::SerializationInterface &serializer);

    DistributorInterrupt &operator[](std::uint32_t id) { return interrupts[id - first]; }
    const DistributorInterrupt &operator[](std::uint32_t id) const { return interrupts[id - first]; }
    bool contains(std::uint32_t id) const { return id - first < interrupts.size(); }
    std::uint32_t begin() const { return first; }
    std::uint32_t end() const { return first + static_cast<std::uint32_t>(interrupts.size()); }

    // Registers have 32 bits, and the lowest field belongs to the interrupt firstId.
    bool isReadable(InterruptField field, std::uint32_t id, const InterruptView &view) const;
    bool isAnyShown(InterruptField field, std::uint32_t firstId, const InterruptView &view) const;
    std::uint32_t read(InterruptField field, std::uint32_t firstId, const InterruptView &view) const;
    // Fields outside the written bits stay as they are.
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
