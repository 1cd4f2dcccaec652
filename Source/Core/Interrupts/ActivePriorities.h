#pragma once

#include "Core/Interrupts/Interrupt.h"

#include <array>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// The preemption levels at which a core handles interrupts, as a bit for each. There is no other state, since software saves and restores
// only these registers when it switches between guests.
class ActivePriorities {
public:
    // A level is a priority without its lowest bits, which don't count for preemption.
    explicit ActivePriorities(unsigned ignoredBits)
        : ignoredBits(ignoredBits)
    {
    }

    void reset()
    {
        active = {};
        nonMaskable = {};
    }
    void serialize(const char *name, cp::SerializationInterface &serializer);

    bool isIdle() const { return running() == idlePriority; }
    // The highest active priority.
    std::uint8_t running() const;
    void activate(Group group, Priority priority);
    enum class Dropped { Nothing, Highest, Lower };
    // Ends the highest active priority. If software may not end one of that group, ends the highest one that it may end, or with
    // onlyHighest nothing.
    Dropped drop(GroupFlags allowed, bool onlyHighest = true);
    void drop(Group group, std::uint8_t priority);
    bool isNonMaskable(Group group) const { return nonMaskable[group]; }

    // A register with 32 levels, from 32 times the index on. With fromMiddle, levels count from the middle, where those of Non-secure
    // software begin.
    std::uint32_t read(Group group, unsigned index, bool fromMiddle = false) const;
    void write(std::uint32_t value, Group group, unsigned index, bool fromMiddle = false);

    unsigned levels() const { return 256 >> ignoredBits; }
    unsigned registers() const { return levels() > 32 ? levels() / 32 : 1; }

private:
    static constexpr unsigned maxLevels = 128;
    using Levels = std::array<std::uint64_t, maxLevels / 64>;

    // The first active level of a group, or levels().
    unsigned firstOf(const Levels &words) const;
    unsigned firstOf(Group group) const { return firstOf(active[static_cast<unsigned>(group)]); }

    const unsigned ignoredBits;
    std::array<Levels, groupCount> active{};
    GroupFlags nonMaskable; // whether the highest active interrupt of each group can't be masked
};

}
