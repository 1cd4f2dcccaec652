#pragma once

#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

namespace Icodec {

// Returns 0, or the error for a field of the record whose value has no meaning. This doesn't tell whether an instruction set has the
// instruction; encoders do.
Result validate(const GenericInstruction &record);

} // namespace Icodec
