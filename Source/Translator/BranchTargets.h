#pragma once

#include "Translator/TranslationHolder.h"

enum class InstructionSet : std::uint32_t;

// What the direct branches in a page of guest code do, as far as they lead to the same page. Data that looks like a branch
// counts too: a block more does no harm.
struct PageBranches {
    std::bitset<TranslationHolder::units> targets;
    std::bitset<TranslationHolder::units> loops; // instructions that a branch back repeats, without calls in between
};
PageBranches findBranches(InstructionSet, const std::uint8_t *page);
// How many instructions translated code executes from the address on, at most, until it looks at the time: it does where it leaves the
// page, or goes back. All ones when some haven't been fetched: they may have changed.
std::uint64_t findLongestWay(InstructionSet, const TranslationHolder::GuestCode &page, std::uint64_t address);
// Of A64 and A32
constexpr bool isExclusiveAccess64(std::uint32_t word)
{
    return (word & 0x3F800000) == 0x08000000;
}
constexpr bool isExclusiveAccess32(std::uint32_t word)
{
    return (word & 0x0F800EF0) == 0x01800E90;
}
// Maybe: other T32 instructions begin alike.
bool hasExclusiveAccesses(InstructionSet, const std::uint8_t *page);
// From the instruction itself to where it branches; 0 when it doesn't, or to a register. Of T32 instructions the first halfword
// is the lower one.
std::int64_t branchDistance(InstructionSet, std::uint32_t word);
// Of A64: B.cond, CBZ, TBZ and their opposites
constexpr bool isConditionalBranch(std::uint32_t word)
{
    return word >> 24 == 0x54 || (word >> 26 & 31) == 0b01101;
}
