#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <utility>

// Work that waits for the next synchronisation point, where it runs in ascending order of its keys and,
// within a key, as it was posted. A queue in immediate mode runs everything at once.
class PostponedCalls {
public:
    explicit PostponedCalls(bool immediate = true)
        : immediate(immediate)
    {
    }

    template <class Call>
    void post(std::uint32_t key, Call &&call)
    {
        if (immediate)
            call();
        else
            calls.emplace(std::pair(key, nextSequence++), std::forward<Call>(call));
    }

    // Calls posted meanwhile run too when their turn hasn't passed, else they are dropped with the queue.
    void run()
    {
        if (calls.empty())
            return;
        for (const auto &entry : calls)
            entry.second();
        calls.clear();
        nextSequence = 0;
    }

    bool empty() const { return calls.empty(); }

private:
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::function<void()>> calls;
    std::uint32_t nextSequence = 0;
    bool immediate;
};
