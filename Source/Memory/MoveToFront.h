#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

// What was used last comes first. The items may own something, but don't know where they are: their bytes can go elsewhere as they are,
// which takes a third of the time that moving one after the other does.
template <class Items, class Item>
void moveToFront(Items &items, Item item)
{
    constexpr std::size_t size = sizeof *item;
    std::byte used[size];
    const auto first = reinterpret_cast<std::byte *>(&items.front());
    const auto place = reinterpret_cast<std::byte *>(&*item);
    std::memcpy(used, place, size);
    std::memmove(first + size, first, static_cast<std::size_t>(place - first));
    std::memcpy(first, used, size);
}
