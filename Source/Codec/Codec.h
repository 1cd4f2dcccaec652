#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

// Converts instructions between words and records, for the instruction set of the context. Both directions update the context's IT
// state. T32 words have the first halfword in bits 31-16.
namespace Icodec {

// Every word gives a record. For UNDEFINED words, its category is Undefined.
void decode(CodecContext &context, GenericInstruction &record, std::uint32_t word);

// encode() also fills in what the record left open. On an error, the word is a permanently undefined one.
Result encode(CodecContext &context, GenericInstruction &record, std::uint32_t &word);

} // namespace Icodec
