#pragma once

#include "Translator/TranslationHolder.h"

enum class InstructionSet : std::uint32_t;

// Where the direct branches in a page of guest code lead within the page. Data that looks like a branch counts, too: needless entries do no
// harm.
struct PageBranches {
    std::bitset<TranslationHolder::units> targets;
    std::bitset<TranslationHolder::units> loops; // instructions that a branch back repeats, without calls in between
};
PageBranches findBranches(InstructionSet, const std::uint8_t *page);
// The most instructions that translated code can execute from the address on before it checks the time, as it does when it leaves the page
// or branches back. All ones if some of them were never fetched, since they may have changed.
std::uint64_t findLongestWay(InstructionSet, const TranslationHolder::GuestCode &page, std::uint64_t address);
// Whether a word of A64 or A32 is an exclusive access
constexpr bool isExclusiveAccess64(std::uint32_t word)
{
    return (word & 0x3F800000) == 0x08000000;
}
constexpr bool isExclusiveAccess32(std::uint32_t word)
{
    return (word & 0x0F800EF0) == 0x01800E90;
}
// Whether a page may have exclusive accesses. For T32, other instructions that begin alike count, too.
bool hasExclusiveAccesses(InstructionSet, const std::uint8_t *page);
// The distance from a branch to its target. Of A32, only direct branches may be given; in the other sets, the distance is 0 for branches to
// registers and for other instructions. T32 words have the first halfword in the lower bits.
std::int64_t branchDistance(InstructionSet, std::uint32_t word);
// Of A64: B.cond, CBZ, TBZ and their opposites
constexpr bool isConditionalBranch(std::uint32_t word)
{
    return word >> 24 == 0x54 || (word >> 26 & 31) == 0b01101;
}
