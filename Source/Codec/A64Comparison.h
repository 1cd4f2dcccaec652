#pragma once

#include <cstdint>
#include <optional>

// An A64 instruction that sets all condition flags from two plain values: SUBS or ANDS, or without a result CMP or TST.
struct A64Comparison {
    bool isLogical;
    unsigned width; // in bytes
    std::uint32_t first, second, result; // register numbers; as a result, 31 means none
    std::optional<std::uint64_t> constant; // replaces the second register

    bool replacesFirst() const { return result == first; }
};
// Nothing for other instructions, and for those whose flags can't be computed again from the registers afterwards
std::optional<A64Comparison> findComparison(std::uint32_t instruction);
