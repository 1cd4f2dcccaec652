#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// Keeps the slots of a TLB in lists, so that a search only reads entries that have something in common. Each slot is in one list at most.
class SlotLists {
public:
    static constexpr std::uint32_t end = ~std::uint32_t{0};

    explicit SlotLists(std::size_t count) : lists(count) {}

    std::uint32_t sizeOf(std::size_t list) const { return lists[list].size; }
    void add(std::size_t list, std::uint32_t slot)
    {
        std::uint32_t &first = lists[list].first;
        if (links.size() <= slot)
            links.resize(slot + 1);
        links[slot] = {end, first};
        if (first != end)
            links[first].before = slot;
        first = slot;
        ++lists[list].size;
    }
    void remove(std::size_t list, std::uint32_t slot)
    {
        const auto [before, next] = links[slot];
        (before == end ? lists[list].first : links[before].next) = next;
        if (next != end)
            links[next].before = before;
        --lists[list].size;
    }
    // Each slot may be removed when it is visited.
    template <typename Visit> void forEach(std::size_t list, Visit &&visit) const
    {
        for (std::uint32_t slot = lists[list].first, next; slot != end; slot = next) {
            next = links[slot].next;
            visit(slot);
        }
    }

private:
    struct List {
        std::uint32_t first = end, size = 0;
    };
    struct Links {
        std::uint32_t before, next;
    };
    std::vector<List> lists;
    std::vector<Links> links; // of each slot
};
