#pragma once

#include "Codec/GenericInstruction.h"

namespace Icodec {

// How the sizes of a vector instruction's registers relate to the record's: the destination of Long is twice as large
// and that of Narrow half, Wide has a first source as large as its destination, and QuadSingleQuad is what SHA1C has.
enum class OperandShape : std::uint8_t { Same, Long, Narrow, Wide, QuadSingleQuad };
OperandShape operandShape(const GenericInstruction &record);

// What kind of register the destination (0) or a source (1, 2) is: from 0 for a byte to 4 for a quadword.
unsigned operandSort(const GenericInstruction &record, unsigned operand);

// Code of the element type ("gdt_S8" is 0) of the destination (0) or a source (1, 2).
unsigned operandDataType(const GenericInstruction &record, unsigned operand);

} // namespace Icodec
