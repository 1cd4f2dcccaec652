#pragma once

#include "Core/State/CoreState.h"
#include "FloatingPoint/FloatingPointFormat.h"
#include "FloatingPoint/FormatOperations.h"

// What the routines of floating-point instructions compute with: the operations of one format, in the modes that the
// core's control register asks for.
template <class Format>
struct FpUnit : FormatOperations<typename Format::Value> {
    using Value = typename Format::Value;

    explicit FpUnit(CoreState &core)
        : FormatOperations<Value>{*core.fpContext->currentScalar}
        , context(*core.fpContext)
    {
    }

    // Alternate handling leaves the sign of a NaN alone.
    Value absolute(Value a) const { return context.AH && Format::isNaN(a) ? a : Format::magnitude(a); }
    Value negated(Value a) const { return context.AH && Format::isNaN(a) ? a : Format::negated(a); }

    // Masks: all ones where it is true.
    Value greater(Value a, Value b) { return this->relation(a, b) == 1 ? static_cast<Value>(~Value{0}) : 0; }
    Value greaterOrEqual(Value a, Value b)
    {
        const std::int32_t relation = this->relation(a, b);
        return relation == 0 || relation == 1 ? static_cast<Value>(~Value{0}) : 0;
    }

    // Some results are rounded to nearest while alternate handling is on.
    FormatOperations<Value> roundingAlternately() const { return {context.AH ? context.scalarWith(Rounding::TiesToEven) : *context.currentScalar}; }

    FloatingPointContext &context;
};
