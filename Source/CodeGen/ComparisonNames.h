#pragma once

#include "Codec/A64Comparison.h"

#include <cstdint>

class TranslationHolder;

// Most comparisons of A64 only serve the next few instructions, up to a branch: other instructions replace the condition flags before
// anything else reads them. Storing the flags costs more than comparing a second time. So they are stored after the branch, on the path
// that needs them. Where only an exception handler could see them, the comparison's name is stored instead, from which they can be computed
// (see CoreRegisters::NamesComparison).

enum class FlagsNeed {
    None,
    Name,
    EqualFlags, // the flags of equal operands, which are always the same
    Flags,
};

struct NamedComparison {
    std::uint32_t instruction = 0; // the comparison; 0 when its flags are stored at once
    bool isLogical = false;        // ANDS or TST, else SUBS or CMP
    std::uint64_t lastAsked = 0;   // address of the last instruction that depends on the comparison
    // An instruction asks for the flags after a load or store. A tool may be told of that and write a register: then the flags are stored
    // in place of the name.
    bool isAskedLate = false;
    FlagsNeed atOnce{};            // what must be stored right after the comparison: nothing or the name
    FlagsNeed taken{}, skipped{};  // what must be stored on the two paths of the branch, if there is one at lastAsked
    bool isJump = false;           // the next instruction is a branch ahead in the page, on whose path nothing must be stored
};

// Finds out what must be stored for the comparison at the address. Blocks can be interrupted between instructions at multiples of
// checkInterval.
NamedComparison nameComparison(TranslationHolder &, std::uint64_t address, std::uint64_t checkInterval);
