#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

// Instructions as words and as records, for the instruction set of the context. Both ways move the context's IT state
// on. T32 words have the first halfword in bits 31-16.
namespace Icodec {

// Every word gives a record; one that means nothing gives the category Undefined.
void decode(CodecContext &context, GenericInstruction &record, std::uint32_t word);

// The record is completed with what the word says besides. An error leaves a permanently undefined word.
Result encode(CodecContext &context, GenericInstruction &record, std::uint32_t &word);

} // namespace Icodec
