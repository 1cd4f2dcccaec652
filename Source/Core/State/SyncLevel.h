#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <utility>

// How often a core can be stopped with its exact state. Finer levels make it slower. Each user requests the level that it needs, and
// releases it later; the finest one counts.
class SyncLevel {
public:
    enum Level : std::uint32_t {
        Off,              // only at the end of a turn
        ExactState,       // the same, but the state is also exact whenever the model calls other code
        EachAccess,       // also after each load or store
        EachInstruction,
        Count
    };

    explicit SyncLevel(std::function<void()> changed) : changed(std::move(changed)) {}

    // Levels that don't exist are ignored.
    void addUser(std::uint32_t level) { change(level, 1); }
    void removeUser(std::uint32_t level) { change(level, -1); }
    // The level that always holds, as configured by the user.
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
