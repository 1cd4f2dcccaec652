#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

namespace qx {

// A sparse array with an entry for each page, by the page's number. Entries of neighbouring pages form a group, which never moves.
template <class Entry, std::size_t pagesInGroup>
class PageGroups {
public:
    // Null when no page of the same group has been used.
    Entry *find(std::uint64_t number)
    {
        Group *const group = findGroup(number / pagesInGroup);
        return group ? &(*group)[number % pagesInGroup] : nullptr;
    }
    Entry &operator[](std::uint64_t number)
    {
        if (Entry *const known = find(number))
            return *known;
        std::unique_ptr<Group> &group = groups[number / pagesInGroup];
        group = std::make_unique<Group>();
        return (*group)[number % pagesInGroup];
    }
    // Visits the entries from the first number to the last, with unused ones in groups that exist. The callback may use other entries.
    template <class Visit> void forRange(std::uint64_t first, std::uint64_t last, Visit &&visit)
    {
        for (auto group = groups.lower_bound(first / pagesInGroup); group != groups.end() && group->first <= last / pagesInGroup; ++group) {
            const std::uint64_t start = group->first * pagesInGroup;
            for (std::uint64_t number = std::max(first, start); number <= std::min(last, start + pagesInGroup - 1); ++number)
                visit((*group->second)[number - start]);
        }
    }
    template <class Visit> void forEach(Visit &&visit) { forRange(0, ~std::uint64_t{0} >> 12, visit); }

private:
    using Group = std::array<Entry, pagesInGroup>;
    Group *findGroup(std::uint64_t number)
    {
        Recent &known = recent[number % recent.size()];
        if (known.number != number) {
            const auto found = groups.find(number);
            if (found == groups.end())
                return nullptr;
            known = {number, found->second.get()};
        }
        return known.group;
    }

    std::map<std::uint64_t, std::unique_ptr<Group>> groups;
    struct Recent {
        std::uint64_t number = ~std::uint64_t{0};
        Group *group = nullptr;
    };
    std::array<Recent, 64> recent; // the groups found last, to save a search
};

} // namespace qx
