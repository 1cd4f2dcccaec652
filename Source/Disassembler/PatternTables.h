#pragma once

#include "Codec/WordTree.h"
#include "Disassembler/Pattern.h"

#include <cstdint>
#include <deque>
#include <string>

// Sets of instructions that are disassembled together.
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

// What one group has for each instruction set; where it has nothing, no word is decoded.
struct PatternTables {
    explicit PatternTables(PatternGroup group);

    // Of an instruction that version 8.1 of the M profile adds, or null. Those that name addresses are in t32Extension.
    const PatternTree *findOvalin(std::uint32_t word) const;

    PatternTree t16, t32, t32Extension, kestrix, a32, a64;

private:
    std::vector<PatternTree> ovalin; // by encoding
    std::deque<std::string> texts;   // that they refer to
};
