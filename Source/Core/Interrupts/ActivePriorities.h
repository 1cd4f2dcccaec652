#pragma once

#include "Core/Interrupts/Interrupt.h"

#include <array>

namespace cp {
class SerializationInterface;
}

namespace GICv3 {

// The preemption levels at which a core handles interrupts, a bit for each: the registers that software saves and restores
// when it switches between guests are all there is.
class ActivePriorities {
public:
    // Levels are what remains of a priority without its lowest bits.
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
    // The highest of them.
    std::uint8_t running() const;
    void activate(Group group, Priority priority);
    enum class Dropped { Nothing, Highest, Lower };
    // Ends the highest. If that is of a group that isn't allowed to, ends the highest one that is, or nothing.
    Dropped drop(GroupFlags allowed, bool onlyHighest = true);
    void drop(Group group, std::uint8_t priority);
    bool isNonMaskable(Group group) const { return nonMaskable[group]; }

    // 32 levels, from 32 times the index on; those that Non-secure software sees of its own start in the middle.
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
    GroupFlags nonMaskable; // the highest of the group is such an interrupt
};

}
