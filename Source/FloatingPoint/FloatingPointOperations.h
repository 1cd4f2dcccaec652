#pragma once

#include "FloatingPoint/FloatingPointContext.h"
#include "FloatingPoint/FloatingPointFormat.h"

#include <type_traits>

// Floating-point arithmetic on numbers of one format, given as raw bits. Results and exception flags are exactly those of the
// architecture.
//
// Exceptions are raised in the context. After the operations, callers ask the context whether one of them traps, and write the result
// only if none does.
template <class Format>
class FloatingPointOperations {
public:
    using Value = typename Format::Value;
    using Integer = std::make_signed_t<Value>;

    FloatingPointOperations(FloatingPointContext &context, bool hasDefaultNaN, bool isVector)
        : context(context)
        , hasDefaultNaN(hasDefaultNaN)
        , isVector(isVector)
    {
    }
    FloatingPointOperations(const FloatingPointOperations &) = delete;
    FloatingPointOperations &operator=(const FloatingPointOperations &) = delete;
    virtual ~FloatingPointOperations() = default;

    // --- Arithmetic, rounded once
    virtual Value add(Value a, Value b) = 0;
    virtual Value sub(Value a, Value b) = 0;
    virtual Value mul(Value a, Value b) = 0;
    virtual Value div(Value a, Value b) = 0;
    virtual Value sqrt(Value a) = 0;
    virtual Value mulAdd(Value a, Value b, Value addend) = 0;
    virtual Value mulX(Value a, Value b) = 0; // like mul, but infinity times zero is 2
    virtual Value scale(Value a, std::int64_t n) = 0; // a * 2^n

    // --- Fused steps of Newton's iteration: 2 - a * b and (3 - a * b) / 2
    // With alternate handling, these raise no exceptions.
    virtual Value recipStepFusedAlt(Value a, Value b) = 0;
    virtual Value rsqrtStepFusedAlt(Value a, Value b) = 0;
    // mulAdd for BFloat16 instructions, which raise no exceptions with alternate handling
    virtual Value mulAddAlt(Value a, Value b, Value addend) = 0;

    // --- For products of BFloat16 numbers. None of these raises exceptions. The sum is a0 * b0 + a1 * b1, rounded once if fused.
    virtual Value addQuiet(Value a, Value b) = 0;
    virtual Value mulQuiet(Value a, Value b) = 0;
    virtual Value sumOfProducts(Value a0, Value a1, Value b0, Value b1, bool fused) = 0;

    // --- Comparisons that write the core's N, Z, C and V flags, unless an exception traps. For compareSignaling, quiet NaNs are invalid
    // operands, too.
    virtual void compare(Value a, Value b) = 0;
    virtual void compareSignaling(Value a, Value b) = 0;

    // --- Rounding to integral values in the same format. If the bounded result doesn't fit a signed integer of 32 or 64 bits, it is the
    // most negative one.
    virtual Value roundToIntegral(Value a, Rounding rounding, bool suppressInexact) = 0;
    virtual Value roundToIntegralBounded(Value a, Rounding rounding, unsigned width) = 0;

    // --- Exponents, and instructions that help to compute exponential and trigonometric functions
    virtual Integer logb(Value a) = 0;
    virtual Value expAccel(Value a) = 0;
    virtual Value trigStartMul(Value a, Value b) = 0;
    virtual Value trigSelect(Value a, Value b) = 0;
    virtual Value trigMulAdd(unsigned index, Value a, Value b) = 0;

    // --- Conversions to and from integers and fixed point. Results that don't fit become the nearest limit. toInt32JS wraps around
    // instead, and sets the core's Z flag if the conversion was exact.
    virtual std::int32_t toInt32JS(Value a) = 0;
    virtual std::int64_t toFixedS64(Value a, unsigned fractionBits) = 0;
    virtual std::uint64_t toFixedU64(Value a, unsigned fractionBits) = 0;
    virtual std::int32_t toFixedS32(Value a, unsigned fractionBits) = 0;
    virtual std::uint32_t toFixedU32(Value a, unsigned fractionBits) = 0;
    virtual std::int16_t toFixedS16(Value a, unsigned fractionBits) = 0;
    virtual std::uint16_t toFixedU16(Value a, unsigned fractionBits) = 0;
    virtual Value fromFixed(std::int64_t value, unsigned fractionBits) = 0;
    virtual Value fromFixed(std::uint64_t value, unsigned fractionBits) = 0;
    virtual Value fromFixed(std::int32_t value, unsigned fractionBits) = 0;
    virtual Value fromFixed(std::uint32_t value, unsigned fractionBits) = 0;

    // --- The following operations are the same in all instances: they read the core's modes. If fpscrControlled is false, they have the
    // standard modes of AArch32 vectors instead: default NaN, flush to zero, round to nearest.

    Value max(Value a, Value b) { return extreme(a, b, true, false, true); }
    Value min(Value a, Value b) { return extreme(a, b, false, false, true); }
    // A number is preferred to a quiet NaN.
    Value maxNumber(Value a, Value b, bool fpscrControlled = true) { return extreme(a, b, true, true, fpscrControlled); }
    Value minNumber(Value a, Value b, bool fpscrControlled = true) { return extreme(a, b, false, true, fpscrControlled); }

    // 0 for equal, -1 for less, 1 for greater and 2 for unordered
    std::int32_t relation(Value a, Value b, bool fpscrControlled = true);
    // Masks: all ones if the condition is true, otherwise 0.
    Value compareEqual(Value a, Value b);
    Value greater(Value a, Value b) { return relation(a, b) == 1 ? static_cast<Value>(~Value{0}) : 0; }
    Value greaterOrEqual(Value a, Value b)
    {
        const std::int32_t relation = this->relation(a, b);
        return relation == 0 || relation == 1 ? static_cast<Value>(~Value{0}) : 0;
    }

    // With alternate handling, the sign of a NaN doesn't change.
    Value absolute(Value a) const { return context.AH && Format::isNaN(a) ? a : Format::magnitude(a); }
    Value negated(Value a) const { return context.AH && Format::isNaN(a) ? a : Format::negated(a); }

    // Estimates of the reciprocal and of the reciprocal square root, and the exponent of the reciprocal
    Value recipEstimate(Value a);
    Value rsqrtEstimate(Value a);
    Value recipExponent(Value a);
    // Steps of Newton's iteration that round after each operation, always in the standard modes
    Value recipStep(Value a, Value b) { return step(a, b, false); }
    Value rsqrtStep(Value a, Value b) { return step(a, b, true); }

    FloatingPointContext &context;
    const bool hasDefaultNaN; // every NaN result is the default NaN
    const bool isVector; // exceptions set flags, but never trap

private:
    bool flushMode(bool fpscrControlled) const;
    void flush(Value &a, Value &b, bool fpscrControlled);
    bool flushEstimated(Value a);
    void raise(std::uint32_t exceptions, bool trapAllowed = true);
    Value processNaN(Value a, bool fpscrControlled, bool signal);
    Value extreme(Value a, Value b, bool greatest, bool numberWins, bool fpscrControlled);
    Value extremeOfNumbers(Value a, Value b, bool greatest, bool alternate, bool fpscrControlled);
    Value step(Value a, Value b, bool ofSquareRoot);
};

extern template class FloatingPointOperations<DoublePrecision>;
extern template class FloatingPointOperations<SinglePrecision>;
extern template class FloatingPointOperations<HalfPrecision>;
