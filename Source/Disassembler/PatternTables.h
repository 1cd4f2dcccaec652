#pragma once

#include "Codec/WordTree.h"
#include "Disassembler/Pattern.h"

#include <cstdint>
#include <deque>
#include <string>

// Groups of instructions with tables of their own.
enum class PatternGroup : std::uint8_t { Application, Microcontroller, A64, GenericCoprocessor, CustomDatapath };

// The patterns of one instruction set.
class PatternTree {
public:
    PatternTree() = default;
    explicit PatternTree(std::vector<Pattern> patterns);

    // Calls visit with each pattern that matches the word, in their order of precedence, until it returns true.
    template <class Visitor> void visitCandidates(std::uint32_t word, Visitor visit) const
    {
        tree.visitMatches(word, [&](std::uint32_t index) { return visit(patterns[index]); });
    }

private:
    std::vector<Pattern> patterns;
    WordTree tree;
};

// The patterns of one group, for each instruction set. An instruction set without patterns has an empty tree, in which no word is found.
struct PatternTables {
    explicit PatternTables(PatternGroup group);

    // The patterns of an instruction that version 8.1 of the M profile adds (Ovalin); null if the word is none. Patterns in t32Extension
    // go first: it has those whose text differs from the one in Ovalin.inc.
    const PatternTree *findOvalin(std::uint32_t word) const;

    PatternTree t16, t32, t32Extension, kestrix, a32, a64; // kestrix: only the 16-bit instructions that T32 lacks

private:
    std::vector<PatternTree> ovalin; // by encoding
    std::deque<std::string> texts;   // the patterns refer to these
};
