#pragma once

#include "Codec/A64Comparison.h"

#include <cstdint>

class TranslationHolder;

// Most comparisons of A64 are there for the next instructions alone, up to a branch: before anybody else sees the condition flags, others replace
// them. To calculate and store these takes longer than to compare, even twice. So they are only stored behind the branch, on the way where they are
// wanted; where a fault could show them at most, the comparison's name is enough (see CoreRegisters::NamesComparison).

enum class FlagsNeed {
    None,
    Name,
    EqualFlags, // as always behind equal numbers
    Flags,
};

struct NamedComparison {
    std::uint32_t instruction = 0; // none when its flags are stored at once
    bool isLogical = false;        // else a difference
    std::uint64_t lastAsked = 0;   // the instruction that is the last one to depend on the comparison
    bool isAskedLate = false;      // behind an access, of which tools may be told: when they write a register, flags take the name's place
    FlagsNeed atOnce{};            // what is needed before the next instruction: none or the name
    FlagsNeed taken{}, skipped{};  // what the ways of the branch need, if that is the last one
    bool isJump = false;           // the next instruction is the branch, and leads ahead in the page without more ado
};

// Of the instruction at the address. Between instructions, blocks look at the time where one ends at a multiple of the interval.
NamedComparison nameComparison(TranslationHolder &, std::uint64_t address, std::uint64_t checkInterval);
