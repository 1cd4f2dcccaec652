#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

// Moves the item that was used last to the front. Copies bytes, which takes a third of the time that moving one item after the other does.
// So items may own something, but mustn't know where they are.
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
