/*
 * Passes maximum and minimum of raw 64-bit, 32-bit and 16-bit values on to the context's general
 * operations, with operands, kind and fpscrControlled unchanged; nothing is calculated here.
 */
#include "FloatingPoint/Dovo_Operations.h"

#include "FloatingPoint/Dovo_Context.h"

#define FORWARD(Format, Value) \
    Value Dovo_Operations::max##Format(Value a, Value b, unsigned kind, bool fpscrControlled) \
    { \
        return context.general->max##Format(a, b, kind, fpscrControlled); \
    } \
    Value Dovo_Operations::min##Format(Value a, Value b, unsigned kind, bool fpscrControlled) \
    { \
        return context.general->min##Format(a, b, kind, fpscrControlled); \
    }

FORWARD(F64, std::uint64_t)
FORWARD(F32, std::uint32_t)
FORWARD(F16, std::uint16_t)
