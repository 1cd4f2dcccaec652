#pragma once

#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

namespace Icodec {

// 0, or which field of the record holds what means nothing. Whether an instruction set has such an instruction is for
// the encoders to say.
Result validate(const GenericInstruction &record);

} // namespace Icodec
