#pragma once

#include "Codec/LineWriter.h"

namespace Icodec {

// Mnemonic and operands of an A64 instruction.
void printA64Form(LineWriter &line);

} // namespace Icodec
