#pragma once

#include "Platform/HostCall.h"
#include "Translator/Reg.h"

#include <cstdint>

class CoreState;

// Operands of an instruction, packed into one host register. Vector registers are given by their places (see CoreRegisters::vectorPlace),
// general ones by their numbers; number 31 is the zero register.
struct FpOperands {
    std::uint8_t d = 0, n = 0, m = 0, a = 0;
    std::uint8_t merged = 0;                 // the register that gives the result's upper part, see writeScalarResult
    std::uint8_t rounding = 0;               // the instruction's own rounding mode, or fpscrRounding
    std::uint8_t fractionBits = 0;
    std::uint8_t integerBits = 0;
};

// Executes an instruction. A result other than 0 means that a floating-point exception traps, and that nothing was written.
using FpRoutine = std::uint32_t(QUORIN_HOST_CALL *)(CoreState *, FpOperands);

struct FpRoutines {
    FpRoutine half, single, wide;

    FpRoutine operator[](FpFormat format) const
    {
        return format == FpFormat::Half ? half : format == FpFormat::Single ? single : wide;
    }
};

// The routines that execute scalar floating-point instructions as the guest does, for each row of FloatingPointOperations.inc.
namespace fp {

#define ONE_SOURCE(name, host, result) extern const FpRoutines name;
#define TWO_SOURCES ONE_SOURCE
#define EXTREME ONE_SOURCE
#define THREE_SOURCES ONE_SOURCE
#define ROUTINE(name, result) extern const FpRoutines name;
#define COMPARISON ROUTINE
#define CONVERSION(name, From, To, result) extern const FpRoutine name;
#define TO_INTEGER(name, Integer) extern const FpRoutines to##name;
#define FROM_INTEGER(name, Integer) extern const FpRoutines from##name;
#include "CodeGen/FloatingPointOperations.inc"
extern const FpRoutine toJavaScriptS32;

// --- AArch32
extern const FpRoutine halfConversions[]; // by FpHalfConversion; integerBits: how many bits lie below the number of half precision in its register
// Convert a register in place, by size (16 or 32 bits) and whether the fixed-point number has a sign.
extern const FpRoutines toFixedInPlace[2][2], fromFixedInPlace[2][2];

}
