#pragma once

#include <cstdint>
#include <span>
#include <vector>

// The bits that a word must have to match.
struct WordPattern {
    std::uint32_t value;
    std::uint32_t fixedMask;

    bool matches(std::uint32_t word) const { return ((word ^ value) & fixedMask) == 0; }
};

// Finds the patterns that match a word by testing at most 32 of its bits.
class WordTree {
public:
    WordTree() = default;
    explicit WordTree(std::vector<WordPattern> patterns);

    // Calls visit with the index of each matching pattern, in their order, until it returns true.
    template <class Visitor> void visitMatches(std::uint32_t word, Visitor visit) const
    {
        if (nodes.empty())
            return;
        const Node *node = &nodes[0];
        while (node->testMask)
            node = &nodes[word & node->testMask ? node->whenSet : node->whenClear];
        for (std::uint32_t index = node->first; index < node->end; index++)
            if (patterns[leafPatterns[index]].matches(word) && visit(leafPatterns[index]))
                return;
    }

private:
    struct Node {
        std::uint32_t testMask = 0;
        std::uint32_t whenSet = 0, whenClear = 0;
        std::uint32_t first = 0, end = 0;
    };

    std::uint32_t build(std::span<const std::uint32_t> members);

    std::vector<WordPattern> patterns;
    std::vector<std::uint32_t> leafPatterns;
    std::vector<Node> nodes;
};
