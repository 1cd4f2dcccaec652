#pragma once

#include <cstdint>

class TranslationHolder;

// Most comparisons of A64 are there for the branch behind them alone: before anybody sees the condition flags, others replace them.
// To calculate and store these takes longer than to compare. So they are only stored behind the branch, on the way where they are
// wanted; where a fault could show them at most, the comparison's name is enough (see CoreRegisters::IsComparison).

enum class FlagsNeed {
    None,
    Name,
    EqualFlags, // as always behind equal numbers
    Flags,
};

struct NamedComparison {
    std::uint32_t name = 0; // the value for hostFlags; 0 when its flags are stored at once
    FlagsNeed taken{}, skipped{}; // what the ways of the branch need
};

// Of the instruction at the address. Between instructions, blocks look at the time where one ends at a multiple of the interval.
NamedComparison nameComparison(TranslationHolder &, std::uint64_t address, std::uint64_t checkInterval);
