#pragma once

#include "Codec/CodecContext.h"
#include "Codec/GenericInstruction.h"
#include "Codec/Result.h"

#include <cstdint>

// The registers that A64 reads by MRS and writes by MSR.
namespace Icodec {

enum class RegisterKind : std::uint8_t { Special, System, Debug, Trace };

// Bits 19-0 are the encoding, a hexadecimal digit each for op0, op1, CRn, CRm and op2. Above are the states that have
// the register (26-20) and what it needs besides (43-28). Records hold the whole entry.
struct SystemRegister {
    std::uint64_t entry;
    const char *name;
};

// Null where the context has no such register, or none for this direction.
const SystemRegister *findSystemRegister(const CodecContext &context, RegisterKind kind, std::uint32_t encoding, bool isRead);

// For the immediate of a record; a text that says so for one that is no entry.
const char *systemRegisterName(RegisterKind kind, std::uint64_t entry);

// A move of a system register that the context has names it; decoders know the encoding only.
void nameSystemRegister(const CodecContext &context, GenericInstruction &record);

// The other way, for encoders.
Result unnameSystemRegister(const CodecContext &context, GenericInstruction &record);

} // namespace Icodec
