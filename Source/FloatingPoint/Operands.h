#pragma once

#include "FloatingPoint/Exceptions.h"
#include "FloatingPoint/FloatingPointContext.h"
#include "FloatingPoint/FloatingPointFormat.h"

// How denormal and NaN operands are treated before the actual operation.

template <class Format, class... Values> constexpr void flushDenormals(Values &...operands)
{
    ((operands = Format::isDenormal(operands) ? Format::sign(operands) : operands), ...);
}

// Flushes denormal operands to zero if the modes say so, and returns the exception. FZ is the flush mode of the format: half precision
// has one of its own, and raises no exception.
template <class Format, class... Values>
std::uint32_t flushInputs(const FloatingPointContext &context, bool FZ, Values &...operands)
{
    if (!(Format::isDenormal(operands) || ...))
        return 0;
    if (context.AH) {
        if (Format::isHalf ? context.FZ16 : context.FIZ)
            flushDenormals<Format>(operands...);
        else if (!Format::isHalf && !(Format::isNaN(operands) || ...))
            return InputDenormal;
        return 0;
    }
    if (FZ || (context.FIZ && !Format::isHalf))
        flushDenormals<Format>(operands...);
    return FZ && !Format::isHalf ? InputDenormal : 0;
}

template <class Format> typename Format::Value defaultNaN(const FloatingPointContext &context)
{
    return Format::defaultNaN | (context.AH ? Format::signBit : 0);
}

// The result for a NaN operand.
template <class Format>
typename Format::Value quieted(const FloatingPointContext &context, typename Format::Value nan, bool asDefaultNaN)
{
    return asDefaultNaN ? defaultNaN<Format>(context) : nan | Format::quietBit;
}

// The NaN that becomes the result: the first signalling one, or else the first quiet one. 0 if there is none.
template <class Format, class Value, std::size_t count> constexpr Value firstNaN(const Value (&operands)[count])
{
    for (const Value operand : operands) {
        if (Format::isSignalingNaN(operand))
            return operand;
    }
    for (const Value operand : operands) {
        if (Format::isNaN(operand))
            return operand;
    }
    return 0;
}

// Zeros of either sign are equal. No operand is a NaN.
template <class Format, class Value> constexpr bool isEqual(Value a, Value b)
{
    return a == b || Format::isZero(a | b);
}

template <class Format, class Value> constexpr bool isLess(Value a, Value b)
{
    if (Format::isNegative(a) != Format::isNegative(b))
        return Format::isNegative(a) && !Format::isZero(a | b);
    return Format::isNegative(a) ? a > b : a < b;
}

template <class Format, class Value> constexpr bool isInfinityTimesZero(Value a, Value b)
{
    return (Format::isInfinity(a) && Format::isZero(b)) || (Format::isZero(a) && Format::isInfinity(b));
}
