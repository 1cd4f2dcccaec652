#pragma once

#include "Translator/TranslationHolder.h"

enum class InstructionSet : std::uint32_t;

// Where the direct branches in a page of guest code lead, as far as that is in the same page. Data that looks like a branch
// counts too: a block more does no harm.
std::bitset<TranslationHolder::units> findBranchTargets(InstructionSet, const std::uint8_t *page);
