#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

// The codec of A64. Codec.h has what all instruction sets have in common. In records, register 31 is the zero register, 32 SP and 33 the
// PC.
namespace Icodec {

// An UNDEFINED word gives a record of the category Undefined.
void decodeA64(const CodecContext &context, GenericInstruction &record, std::uint32_t word);

// An error leaves 0, which is permanently undefined.
Result encodeA64(const CodecContext &context, GenericInstruction &record, std::uint32_t &word);

} // namespace Icodec
