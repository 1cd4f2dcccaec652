#pragma once

#include "Memory/MoveToFront.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

// Address spaces that a core keeps something of: the last few, those used last first.
struct RecentSpace {
    bool isEmptied = false; // all its translations have ended: unless it comes back, the next new one takes its place
    bool isNew = true;      // it hasn't come back yet
};

// What a new one takes the place of; the end while there is room. The one in front is still needed.
// Where more take turns than there is room for, none would be left when it comes back if those used longest ago always went. So new ones
// mostly push each other out, and now and then an old one, which may have ended.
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
