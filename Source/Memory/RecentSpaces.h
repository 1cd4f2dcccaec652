#pragma once

#include "Memory/MoveToFront.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

// What the list of a core's recently used address spaces, the last one first, notes for each of them.
struct RecentSpace {
    bool isEmptied = false; // all its translations have ended: unless it comes back, the next new one takes its place
    bool isNew = true;      // hasn't been used again yet
};

// The space that a new one replaces; the end while there is room. The one in front is still needed. If the least recently used space always
// went, a core that takes turns between more spaces than there is room for would never find one again. So new ones mostly replace each
// other, and now and then the oldest one, which may have ended.
template <class Spaces, class UseOf>
auto findReplaced(Spaces &spaces, std::size_t room, unsigned &replaced, const UseOf &useOf)
{
    constexpr unsigned oldOnesTurn = 16;
    const auto others = spaces.begin() + !spaces.empty();
    const auto emptied = std::find_if(others, spaces.end(), [&](const auto &space) { return useOf(space).isEmptied; });
    if (emptied != spaces.end() || spaces.size() < room)
        return emptied;
    const auto last = std::prev(spaces.end());
    if (++replaced % oldOnesTurn == 0)
        return last;
    return std::find_if(others, last, [&](const auto &space) { return useOf(space).isNew; });
}
