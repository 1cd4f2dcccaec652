/*
 * Builds a binary decision tree that narrows down which patterns a word can match by testing one
 * bit per node. build() calls itself for both values of the chosen bit and ends in leaves, which
 * are ranges of pattern indices in leafPatterns. A pattern that leaves the tested bit open goes to
 * both sides, so it can be in several leaves.
 */
#include "Codec/WordTree.h"

#include <algorithm>
#include <numeric>

WordTree::WordTree(std::vector<WordPattern> all)
    : patterns(std::move(all))
{
    std::vector<std::uint32_t> members(patterns.size());
    std::iota(members.begin(), members.end(), 0);
    if (!members.empty())
        build(members);
}

std::uint32_t WordTree::build(std::span<const std::uint32_t> members)
{
    constexpr std::size_t leafSize = 8;
    const auto canMatch = [this](std::uint32_t member, std::uint32_t bit, bool set) {
        const WordPattern &pattern = patterns[member];
        return !(pattern.fixedMask & bit) || ((pattern.value & bit) != 0) == set;
    };

    // The best bit to test is the one whose larger branch has the fewest patterns.
    std::uint32_t best = 0;
    // A bit is only chosen if both sides get smaller than the whole list, which makes the
    // recursion end. If 4 of 10 patterns need a bit set, 4 need it clear and 2 leave it open, the
    // cost is 6. If no bit helps, the leaf holds more than leafSize patterns.
    std::size_t lowestCost = members.size();
    if (members.size() > leafSize) {
        for (unsigned position = 0; position < 32; position++) {
            std::size_t count[2] = {};
            for (std::uint32_t member : members)
                for (bool set : {false, true})
                    count[set] += canMatch(member, 1u << position, set);
            if (std::max(count[0], count[1]) < lowestCost) {
                lowestCost = std::max(count[0], count[1]);
                best = 1u << position;
            }
        }
    }

    const std::uint32_t index = nodes.size();
    nodes.emplace_back();
    if (!best) {
        nodes[index].first = leafPatterns.size();
        leafPatterns.insert(leafPatterns.end(), members.begin(), members.end());
        nodes[index].end = leafPatterns.size();
        return index;
    }
    nodes[index].testMask = best;
    for (bool set : {true, false}) {
        std::vector<std::uint32_t> side;
        std::copy_if(members.begin(), members.end(), std::back_inserter(side),
                     [&](std::uint32_t member) { return canMatch(member, best, set); });
        // The recursive call appends to nodes, so the child is finished before this node is
        // accessed again by its index.
        const std::uint32_t child = build(side);
        (set ? nodes[index].whenSet : nodes[index].whenClear) = child;
    }
    return index;
}
