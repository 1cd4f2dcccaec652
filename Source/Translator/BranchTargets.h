#pragma once

#include "Translator/TranslationHolder.h"

enum class InstructionSet : std::uint32_t;

// Where the direct branches in a page of guest code lead, as far as that is in the same page. Data that looks like a branch
// counts too: a block more does no harm.
std::bitset<TranslationHolder::units> findBranchTargets(InstructionSet, const std::uint8_t *page);
// From the instruction itself to where it branches; 0 when it doesn't, or to a register. Of T32 instructions the first halfword
// is the lower one.
std::int64_t branchDistance(InstructionSet, std::uint32_t word);
