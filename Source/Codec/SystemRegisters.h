#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

#include <cstdint>

// The registers that A64 reads by MRS and writes by MSR.
namespace Icodec {

enum class RegisterKind : std::uint8_t { Special, System, Debug, Trace };

// For the immediate of a record; a text that says so for one that is no entry.
const char *systemRegisterName(RegisterKind kind, std::uint64_t entry);

// A move of a system register that the context has names it; decoders know the encoding only.
void nameSystemRegister(const CodecContext &context, GenericInstruction &record);

// The other way, for encoders.
Result unnameSystemRegister(const CodecContext &context, GenericInstruction &record);

} // namespace Icodec
