#pragma once

#include "Core/Component/CoreScheduler.h"

enum class InstructionSet : std::uint32_t;

// What others must see at the right time, or what sees how far they have come: barriers, waits and accesses to timer registers. The word
// is the instruction as manuals write it.
TimedInstruction findTimedInstruction(InstructionSet instructionSet, std::uint32_t word);
// The same for one as it lies in memory
TimedInstruction findTimedInstructionAt(InstructionSet instructionSet, const std::uint8_t *place);
