#pragma once

#include "FloatingPoint/Rounding.h"

#include <cstdint>

class FloatingPointContext;

// Operations that look up the core's modes each time, listed in GeneralOperations.inc, conversions between formats,
// and the place where every operation of the unit raises its exceptions.
//
// fpscrControlled: true follows the modes of the context, false the standard ones (default NaN, flush to zero, to
// nearest) that vectors of AArch32 use.
class GeneralOperations {
public:
    explicit GeneralOperations(FloatingPointContext &context) : context(context) {}

#define VALUE std::uint64_t
#define OPERATION(Result, name, parameters, ...) Result name##F64 parameters;
#include "FloatingPoint/GeneralOperations.inc"
#define VALUE std::uint32_t
#define OPERATION(Result, name, parameters, ...) Result name##F32 parameters;
#include "FloatingPoint/GeneralOperations.inc"
#define VALUE std::uint16_t
#define OPERATION(Result, name, parameters, ...) Result name##F16 parameters;
#include "FloatingPoint/GeneralOperations.inc"

    // --- Between formats. ieeeHalf: half precision has infinities and NaNs, whatever AHP says.
    std::uint64_t convertF32ToF64(std::uint32_t a);
    std::uint64_t convertF16ToF64(std::uint16_t a, bool ieeeHalf);
    std::uint32_t convertF16ToF32(std::uint16_t a, bool ieeeHalf);
    std::uint32_t convertF64ToF32(std::uint64_t a, Rounding rounding);
    std::uint16_t convertF64ToF16(std::uint64_t a, Rounding rounding, bool ieeeHalf);
    std::uint16_t convertF32ToF16(std::uint32_t a, Rounding rounding, bool ieeeHalf);
    std::uint16_t convertF32ToBF16(std::uint32_t a, Rounding rounding);

    // --- Exceptions: each flag at its place in FPSCR and, if it may trap, its trap enable 8 bits above
    void raiseException(std::uint32_t mask, bool trapAllowed);
    // Flags that never trap and that alternate handling doesn't change.
    void addCumulativeFlags(std::uint32_t flags);

private:
    FloatingPointContext &context;
};
