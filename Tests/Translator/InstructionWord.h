#pragma once

#include "Translator/DecodedInst.h"

#include <bit>

// Sets the word of an instruction. T32 instructions are written as in manuals: one halfword, or a word with the first halfword on top.
inline void setWord(DecodedInst &instruction, InstructionSet instructionSet, std::uint32_t word)
{
    const bool isT32 = instructionSet == InstructionSet::T32;
    instruction.size = isT32 && word >> 16 == 0 ? 2 : 4;
    instruction.opcode = isT32 && instruction.size == 4 ? std::rotl(word, 16) : word;
}
