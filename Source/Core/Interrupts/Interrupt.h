#pragma once

#include <cstdint>

namespace GICv3 {

// An interrupt's number tells what it is: one that software sends, one of a core, one that all cores share, or a message
// of a device (an LPI). Of the numbers between, none stands for no interrupt at all.
enum InterruptId : std::uint32_t {
    firstPrivate = 16,
    firstShared = 32,
    endOfShared = 1020,
    otherGroup0 = 1020, // what EL3 reads for an interrupt that a lower level is to handle
    otherGroup1 = 1021,
    none = 1023,
    firstMessage = 8192,
};

constexpr bool isSpecial(std::uint32_t id) { return id >= endOfShared && id <= none; }
constexpr bool isShared(std::uint32_t id) { return id >= firstShared && id < endOfShared; }

enum class Group : std::uint8_t { Zero, SecureOne, NonSecureOne };
inline constexpr unsigned groupCount = 3;

// For each group, whether something is on or allowed.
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

// An interrupt as a CPU interface is offered it.
struct Interrupt {
    std::uint32_t id = none;
    Group group = Group::Zero;
    std::uint8_t priority = idlePriority; // 0 is the highest

    bool operator==(const Interrupt &) const = default;
};

}
