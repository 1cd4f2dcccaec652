#pragma once

#include "FloatingPoint/Operands.h"
#include "FloatingPoint/Round.h"

#include <limits>

// The operations of FloatingPointOperations for one format, written once for all of them. The modes are constants: an operation
// on normal numbers tests none of them. What else differs between instances matters to NaNs and exceptions only.
//
// Unrounded holds what doesn't round to the instance's rounding mode.
template <class Format, bool FZ> class Unrounded {
public:
    using Value = typename Format::Value;
    using Integer = std::make_signed_t<Value>;
    using Instance = const FloatingPointOperations &;

    static void compare(Instance instance, Value a, Value b);
    static void compareSignaling(Instance instance, Value a, Value b);

    static Value roundToIntegral(Instance instance, Value a, Rounding rounding, bool suppressInexact);
    static Value roundToIntegralBounded(Instance instance, Value a, Rounding rounding, unsigned width);
    static std::int32_t toInt32JS(Instance instance, Value a, unsigned fractionBits);

    static Integer logb(Instance instance, Value a);
    static Value expAccel(Instance instance, Value a);
    static Value trigSelect(Instance instance, Value a, Value b);

private:
    static void compareWith(Instance instance, Value a, Value b, bool quietNaNsSignal);
};

template <class Format, bool FZ, Rounding rounding> class Arithmetic : public Unrounded<Format, FZ> {
public:
    using typename Unrounded<Format, FZ>::Value;
    using typename Unrounded<Format, FZ>::Instance;

    static Value add(Instance instance, Value a, Value b);
    static Value sub(Instance instance, Value a, Value b);
    static Value mul(Instance instance, Value a, Value b);
    static Value div(Instance instance, Value a, Value b);
    static Value sqrt(Instance instance, Value a);
    static Value mulAdd(Instance instance, Value a, Value b, Value addend);
    static Value mulX(Instance instance, Value a, Value b);
    static Value scale(Instance instance, Value a, std::int64_t n);

    static Value mulAddAlt(Instance instance, Value a, Value b, Value addend);
    static Value recipStepFusedAlt(Instance instance, Value a, Value b);
    static Value rsqrtStepFusedAlt(Instance instance, Value a, Value b);

    static Value addQuiet(Instance instance, Value a, Value b);
    static Value mulQuiet(Instance instance, Value a, Value b);
    static Value sumOfProducts(Instance instance, Value a0, Value a1, Value b0, Value b1, bool fused);

    static Value trigStartMul(Instance instance, Value a, Value b);
    static Value trigMulAdd(Instance instance, unsigned index, Value a, Value b);

#define OPERATION(...)
#define TO_FIXED(Type, name) static Type toFixed##name(Instance instance, Value a, unsigned fractionBits);
#define FROM_FIXED(Type, name, integer) static Value fixed##name(Instance instance, Type value, unsigned fractionBits);
#include "FloatingPoint/Operations.inc"

private:
    using Result = Rounded<Format>;
    static constexpr TinyResult flushed = FZ ? TinyResult::Flushed : TinyResult::Kept;

    // What add(), mul() and mulAdd() leave when an operand or the result is not a normal number.
    static Value addAny(Instance instance, Value a, Value b);
    static Value mulAny(Instance instance, Value a, Value b);
    static Value mulAddAny(Instance instance, Value a, Value b, Value addend);

    // Operands whose denormals have been flushed as the operation wants it.
    static Result sumOf(Instance instance, Value a, Value b, TinyResult tinyResult);
    static Result productOf(Instance instance, Value a, Value b, TinyResult tinyResult);
    static Result quotientOf(Instance instance, Value a, Value b);
    static Result fusedOf(Instance instance, Value a, Value b, Value addend, bool halve, TinyResult tinyResult);

    static Value stepAlt(Instance instance, Value a, Value b, Value minuend, bool halve);

    template <class Type> static Type toFixed(Instance instance, Value a, unsigned fractionBits);
    template <class Type> static Value fromFixed(Instance instance, Type value, unsigned fractionBits);
};

// Instantiated in one source file for each format.
#define ARITHMETIC_OF_FORMAT(prefix, Format) \
    prefix class Arithmetic<Format, false, Rounding::TiesToEven>; \
    prefix class Arithmetic<Format, false, Rounding::TowardsPlus>; \
    prefix class Arithmetic<Format, false, Rounding::TowardsMinus>; \
    prefix class Arithmetic<Format, false, Rounding::TowardsZero>; \
    prefix class Arithmetic<Format, false, Rounding::TiesAway>; \
    prefix class Arithmetic<Format, true, Rounding::TiesToEven>; \
    prefix class Arithmetic<Format, true, Rounding::TowardsPlus>; \
    prefix class Arithmetic<Format, true, Rounding::TowardsMinus>; \
    prefix class Arithmetic<Format, true, Rounding::TowardsZero>; \
    prefix class Arithmetic<Format, true, Rounding::TiesAway>; \
    prefix class Arithmetic<Format, true, Rounding::ToOdd>; \
    prefix class Unrounded<Format, false>; \
    prefix class Unrounded<Format, true>;

ARITHMETIC_OF_FORMAT(extern template, DoublePrecision)
ARITHMETIC_OF_FORMAT(extern template, SinglePrecision)
ARITHMETIC_OF_FORMAT(extern template, HalfPrecision)
