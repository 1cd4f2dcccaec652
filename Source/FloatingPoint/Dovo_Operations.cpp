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
    } \
    std::int32_t Dovo_Operations::compare3Way##Format(Value a, Value b, bool fpscrControlled) \
    { \
        return context.general->compareRelation##Format(a, b, fpscrControlled); \
    }

FORWARD(F64, std::uint64_t)
FORWARD(F32, std::uint32_t)
FORWARD(F16, std::uint16_t)

std::uint16_t Dovo_Operations::toHalfStandard(std::uint32_t a)
{
    context.trapEnables = 0;
    context.RMode = Rounding::TiesToEven;
    context.DN = context.FZ = true;
    context.FZ16 = false;
    context.selectImplementation();
    return context.general->convertF32ToF16(a, context.RMode, false);
}
