#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

// The codecs of A32 and T32. Codec.h has what all instruction sets have in common.
namespace Icodec {

// An UNDEFINED word gives a record of the category Undefined. T32 words have the first halfword in bits 31-16.
void decodeA32(const CodecContext &context, GenericInstruction &record, std::uint32_t word);
void decodeT32(const CodecContext &context, GenericInstruction &record, std::uint32_t word);

// An error leaves the permanently undefined word of the instruction set.
Result encodeA32(const CodecContext &context, GenericInstruction &record, std::uint32_t &word);
Result encodeT32(const CodecContext &context, GenericInstruction &record, std::uint32_t &word);

} // namespace Icodec
