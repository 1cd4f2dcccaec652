#pragma once

#include <cstdint>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// The ranges of interrupt numbers. They distinguish interrupts that software sends, private ones of a core, shared ones, and messages of
// devices (LPIs). Some numbers have a special meaning: none stands for no interrupt.
enum InterruptId : std::uint32_t {
    firstPrivate = 16,
    firstShared = 32,
    endOfShared = 1020,
    otherGroup0 = 1020, // what EL3 reads for an interrupt that a lower level is to handle
    otherGroup1 = 1021,
    nonMaskable = 1022, // a non-maskable interrupt, whose number is in another register
    none = 1023,
    firstExtendedPrivate = 1056,
    endOfExtendedPrivate = 1120,
    firstExtendedShared = 4096,
    endOfExtendedShared = 5120,
    firstMessage = 8192,
};

constexpr bool isSpecial(std::uint32_t id) { return id >= endOfShared && id <= none; }
constexpr bool isShared(std::uint32_t id)
{
    return (id >= firstShared && id < endOfShared) || (id >= firstExtendedShared && id < endOfExtendedShared);
}

enum class Group : std::uint8_t { Zero, SecureOne, NonSecureOne };
inline constexpr unsigned groupCount = 3;

// A flag for each group of interrupts.
struct GroupFlags {
    bool group0 = false, secureGroup1 = false, nonSecureGroup1 = false;

    constexpr bool operator[](Group group) const
    {
        return group == Group::Zero ? group0 : group == Group::SecureOne ? secureGroup1 : nonSecureGroup1;
    }
    constexpr bool &operator[](Group group)
    {
        return group == Group::Zero ? group0 : group == Group::SecureOne ? secureGroup1 : nonSecureGroup1;
    }
    constexpr bool any() const { return group0 || secureGroup1 || nonSecureGroup1; }
    bool operator==(const GroupFlags &) const = default;
};

inline constexpr std::uint8_t idlePriority = 0xFF; // the lowest

// Non-maskable interrupts come before all others in their half of the priorities. The lower half is for Non-secure interrupts.
struct Priority {
    std::uint8_t value = idlePriority; // 0 is the highest
    bool isNonMaskable = false;

    constexpr bool operator<(const Priority &other) const { return rank() < other.rank(); }
    bool operator==(const Priority &) const = default;

private:
    constexpr unsigned rank() const { return (value & 0x80) << 2 | !isNonMaskable << 8 | value; }
};

// An interrupt that the redistributor offers to a CPU interface.
struct Interrupt {
    std::uint32_t id = none;
    Group group = Group::Zero;
    Priority priority = {};

    bool operator==(const Interrupt &) const = default;
};

// Saves or restores an interrupt's fields, in the object that the caller has begun.
void serializeInterrupt(cp::SerializationInterface &serializer, Interrupt &interrupt);
void serializeGroups(cp::SerializationInterface &serializer, const char *name, GroupFlags &flags);

}
