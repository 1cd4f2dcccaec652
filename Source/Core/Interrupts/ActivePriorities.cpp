#include "Core/Interrupts/ActivePriorities.h"

#include <bit>
#include <utility>

namespace GICv3 {

namespace {

constexpr Group groups[] = {Group::Zero, Group::SecureOne, Group::NonSecureOne};

}

unsigned ActivePriorities::firstOf(const Levels &words) const
{
    return words[0] ? std::countr_zero(words[0]) : words[1] ? 64 + std::countr_zero(words[1]) : levels();
}

std::uint8_t ActivePriorities::running() const
{
    Levels all{};
    for (const Levels &words : active)
        all = {all[0] | words[0], all[1] | words[1]};
    const unsigned first = firstOf(all);
    return first == levels() ? idlePriority : static_cast<std::uint8_t>(first << ignoredBits);
}

void ActivePriorities::activate(Group group, Priority priority)
{
    const unsigned level = priority.value >> ignoredBits;
    active[static_cast<unsigned>(group)][level / 64] |= 1ull << level % 64;
    nonMaskable[group] = priority.isNonMaskable;
}

ActivePriorities::Dropped ActivePriorities::drop(GroupFlags allowed, bool onlyHighest)
{
    const auto highestOf = [this](GroupFlags candidates) {
        Group owner = Group::Zero;
        unsigned first = levels();
        for (Group group : groups)
            if (candidates[group] && firstOf(group) < first) {
                first = firstOf(group);
                owner = group;
            }
        return std::pair(first, owner);
    };
    const auto highest = highestOf({true, true, true});
    const auto [first, owner] = onlyHighest && !allowed[highest.second] ? std::pair(levels(), Group::Zero) : highestOf(allowed);
    if (first == levels())
        return Dropped::Nothing;
    drop(owner, static_cast<std::uint8_t>(first << ignoredBits));
    return first == highest.first ? Dropped::Highest : Dropped::Lower;
}

void ActivePriorities::drop(Group group, std::uint8_t priority)
{
    const unsigned level = priority >> ignoredBits;
    nonMaskable[group] = nonMaskable[group] && firstOf(group) != level;
    active[static_cast<unsigned>(group)][level / 64] &= ~(1ull << level % 64);
}

std::uint32_t ActivePriorities::read(Group group, unsigned index, bool fromMiddle) const
{
    const unsigned start = 32 * index + (fromMiddle ? levels() / 2 : 0);
    return start < levels() ? static_cast<std::uint32_t>(active[static_cast<unsigned>(group)][start / 64] >> start % 64) : 0;
}

void ActivePriorities::write(std::uint32_t value, Group group, unsigned index, bool fromMiddle)
{
    const unsigned start = 32 * index + (fromMiddle ? levels() / 2 : 0);
    if (start >= levels())
        return;
    const std::uint32_t present = levels() - start >= 32 ? ~0u : (1u << (levels() - start)) - 1;
    const unsigned first = firstOf(group);
    std::uint64_t &word = active[static_cast<unsigned>(group)][start / 64];
    word = (word & ~(std::uint64_t{present} << start % 64)) | std::uint64_t{value & present} << start % 64;
    nonMaskable[group] = nonMaskable[group] && firstOf(group) == first;
}

}
