#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

#include <cstdint>

// The registers that MRS and MSR access in A64.
namespace Icodec {

enum class RegisterKind : std::uint8_t { Special, System, Debug, Trace };

// The register's name. "entry" is the immediate of a record; if it isn't valid, the text says so.
const char *systemRegisterName(RegisterKind kind, std::uint64_t entry);

// Decoders leave a register's encoding in the record of a move. This replaces it by the entry, if the context has the register.
void nameSystemRegister(const CodecContext &context, GenericInstruction &record);

// The opposite of nameSystemRegister, for encoders.
Result unnameSystemRegister(const CodecContext &context, GenericInstruction &record);

} // namespace Icodec
