#pragma once

#include <algorithm>
#include <utility>

// What was used last comes first. std::rotate would swap all that are before it, which takes three times as long where these own something.
template <class Items, class Item>
void moveToFront(Items &items, Item item)
{
    auto used = std::move(*item);
    std::move_backward(items.begin(), item, item + 1);
    items.front() = std::move(used);
}
