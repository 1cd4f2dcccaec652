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
    bool isGroup1 = false;
    bool isSecureGroup1 = false; // instead of group 0
    bool isEnabled = false;
    bool isActive = false;
    bool isEdgeTriggered = false;
    bool isLatched = false;    // made pending until somebody takes it
    bool line = false;
    bool isHeldByMessage = false; // level-sensitive, as the line
    std::uint8_t priority = 0;
    std::uint8_t nonSecureAccess = 0; // what Non-secure software may do with an interrupt that isn't its own

    void setLine(bool level)
    {
        isLatched |= isEdgeTriggered && level && !line;
        line = level;
    }
    bool isPending() const { return isLatched || (!isEdgeTriggered && (line || isHeldByMessage)); }
    bool isReady() const { return isPending() && isEnabled && !isActive; } // for a core
    Group group(bool hasSecurity) const { return isGroup1 ? Group::NonSecureOne : isSecureGroup1 && hasSecurity ? Group::SecureOne : Group::Zero; }
};

// Interrupts with numbers that follow each other, and the registers that hold a field for each. They lie at the same
// offsets for those that cores share and for those of one core.
class DistributorInterruptSet {
public:
    // Called after a write, for each interrupt that it names.
    using Changed = std::function<void(std::uint32_t id)>;

    DistributorInterruptSet(std::uint32_t first, std::uint32_t count, std::uint8_t implementedPriority, Changed changed);

    void reset();
    void serialize(const char *name, cp::SerializationInterface &serializer);

    DistributorInterrupt &operator[](std::uint32_t id) { return interrupts[id - first]; }
    const DistributorInterrupt &operator[](std::uint32_t id) const { return interrupts[id - first]; }
    bool contains(std::uint32_t id) const { return id - first < interrupts.size(); }
    std::uint32_t begin() const { return first; }
    std::uint32_t end() const { return first + static_cast<std::uint32_t>(interrupts.size()); }

    // Words are read, and up to four bytes written. With one security state all accesses are Secure.
    static constexpr bool hasRegister(unsigned offset) { return offset >= 0x80 && offset < 0xF00; }
    std::uint32_t read(unsigned offset, bool nonSecure) const;
    void write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure);

private:
    std::uint8_t readByte(unsigned offset, bool nonSecure) const;
    void writeByte(unsigned offset, std::uint8_t value, bool nonSecure);

    struct Family;
    static const Family *familyAt(unsigned offset);

    const std::uint32_t first;
    const std::uint8_t implementedPriority;
    const Changed changed;
    std::vector<DistributorInterrupt> interrupts;
};

}
