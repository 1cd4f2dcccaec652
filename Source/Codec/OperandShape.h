#pragma once

#include "Codec/GenericInstruction.h"

namespace Icodec {

// How a vector instruction's registers differ from the size in the record. The destination of Long is twice as large, that of Narrow half
// as large. Wide is like Long, but so is the first source. QuadSingleQuad is for SHA1C, whose first source has 32 bits and the others 128.
enum class OperandShape : std::uint8_t { Same, Long, Narrow, Wide, QuadSingleQuad };
OperandShape operandShape(const GenericInstruction &record);

// The "sort" of the destination (0) or a source (1, 2), as in GenericInstruction::sort(): the size of its register, from 0 for a byte to 4
// for a quadword.
unsigned operandSort(const GenericInstruction &record, unsigned operand);

// Code of the element type ("gdt_S8" is 0) of the destination (0) or a source (1, 2).
unsigned operandDataType(const GenericInstruction &record, unsigned operand);

} // namespace Icodec
