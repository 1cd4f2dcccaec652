#pragma once

#include "Core/Component/CoreScheduler.h"

enum class InstructionSet : std::uint32_t;

// Finds instructions whose time matters to other components, or that show how far these have come: barriers, waits and accesses to timer
// registers. T32 words have the first halfword on top.
TimedInstruction findTimedInstruction(InstructionSet instructionSet, std::uint32_t word);
// The same for an instruction in memory
TimedInstruction findTimedInstructionAt(InstructionSet instructionSet, const std::uint8_t *place);
