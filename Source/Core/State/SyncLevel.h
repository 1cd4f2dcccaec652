#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <utility>

// How often a core can be stopped, and shows all of its state: the finer, the slower. Each user asks for the level that it
// needs, and gives it back; the finest counts.
class SyncLevel {
public:
    enum Level : std::uint32_t {
        Off,              // at the end of a turn
        ExactState,       // the same, but the state is right whenever the model calls somebody
        EachAccess,       // also behind each load or store
        EachInstruction,
        Count
    };

    explicit SyncLevel(std::function<void()> changed) : changed(std::move(changed)) {}

    // Levels that don't exist have no users.
    void addUser(std::uint32_t level) { change(level, 1); }
    void removeUser(std::uint32_t level) { change(level, -1); }
    // What the user of the simulation wants in any case.
    void setMinimum(std::uint32_t level)
    {
        level = std::min<std::uint32_t>(level, EachInstruction);
        if (level == minimum)
            return;
        addUser(level);
        removeUser(std::exchange(minimum, level));
    }

    std::uint32_t get() const { return current; }
    std::uint32_t getMinimum() const { return minimum; }
    const std::array<std::uint64_t, Count> &getUsers() const { return users; }

private:
    void change(std::uint32_t level, int difference)
    {
        if (level >= Count || (difference < 0 && users[level] == 0))
            return;
        users[level] += static_cast<std::uint64_t>(difference);
        std::uint32_t highest = EachInstruction;
        while (highest > Off && users[highest] == 0)
            --highest;
        if (std::exchange(current, highest) != highest)
            changed();
    }

    const std::function<void()> changed;
    std::array<std::uint64_t, Count> users{};
    std::uint32_t current = Off, minimum = Off;
};
