#pragma once

#include <cstdint>
#include <optional>

// An A64 instruction that sets all condition flags from two values as they are: SUBS or ANDS, which are CMP and TST without a result.
struct A64Comparison {
    bool isLogical;
    unsigned width; // in bytes
    std::uint32_t first, second, result; // registers; 31 for no result
    std::optional<std::uint64_t> constant; // in place of the second

    bool replacesFirst() const { return result == first; }
};
// Nothing for others, and for those whose values can't be found again behind them
std::optional<A64Comparison> findComparison(std::uint32_t instruction);
