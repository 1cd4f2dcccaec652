#pragma once

#include "Disassembler/Pattern.h"

#include <span>

// The patterns of one instruction set, found by testing at most 32 bits of a word.
class PatternTree {
public:
    PatternTree() = default;
    explicit PatternTree(std::vector<Pattern> patterns);

    // The patterns that may match the word, in their order of precedence. Each has still to be compared with it.
    template <class Visitor> void visitCandidates(std::uint32_t word, Visitor visit) const
    {
        if (nodes.empty())
            return;
        const Node *node = &nodes[0];
        while (node->testMask)
            node = &nodes[word & node->testMask ? node->whenSet : node->whenClear];
        for (std::uint32_t index = node->first; index < node->end; index++)
            if (patterns[leafPatterns[index]].matches(word) && visit(patterns[leafPatterns[index]]))
                return;
    }

private:
    struct Node {
        std::uint32_t testMask = 0;
        std::uint32_t whenSet = 0, whenClear = 0;
        std::uint32_t first = 0, end = 0;
    };

    std::uint32_t build(std::span<const std::uint32_t> members);

    std::vector<Pattern> patterns;
    std::vector<std::uint32_t> leafPatterns;
    std::vector<Node> nodes;
};
