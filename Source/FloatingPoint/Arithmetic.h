#pragma once

#include "FloatingPoint/FloatingPointOperations.h"
#include "FloatingPoint/Round.h"

#include <limits>

// Computes the FloatingPointOperations, in one template for all formats. Modes that normal numbers depend on are template parameters,
// so that operations needn't test them; the other modes only matter to NaNs and exceptions.
//
// Unrounded has the operations that don't depend on the rounding mode of the instance: they don't round, or get the mode as an argument.
template <class Format, bool FZ>
class Unrounded : public FloatingPointOperations<Format> {
public:
    using typename FloatingPointOperations<Format>::Value;
    using typename FloatingPointOperations<Format>::Integer;
    using FloatingPointOperations<Format>::FloatingPointOperations;
    using FloatingPointOperations<Format>::context;

    void compare(Value a, Value b) override;
    void compareSignaling(Value a, Value b) override;

    Value roundToIntegral(Value a, Rounding rounding, bool suppressInexact) override;
    Value roundToIntegralBounded(Value a, Rounding rounding, unsigned width) override;
    std::int32_t toInt32JS(Value a) override;

    Integer logb(Value a) override;
    Value expAccel(Value a) override;
    Value trigSelect(Value a, Value b) override;

private:
    void compareWith(Value a, Value b, bool quietNaNsSignal);
};

template <class Format, bool FZ, Rounding rounding>
class Arithmetic final : public Unrounded<Format, FZ> {
public:
    using typename Unrounded<Format, FZ>::Value;
    using Unrounded<Format, FZ>::Unrounded;
    using Unrounded<Format, FZ>::context;

    Value add(Value a, Value b) override;
    Value sub(Value a, Value b) override;
    Value mul(Value a, Value b) override;
    Value div(Value a, Value b) override;
    Value sqrt(Value a) override;
    Value mulAdd(Value a, Value b, Value addend) override;
    Value mulX(Value a, Value b) override;
    Value scale(Value a, std::int64_t n) override;

    Value mulAddAlt(Value a, Value b, Value addend) override;
    Value recipStepFusedAlt(Value a, Value b) override;
    Value rsqrtStepFusedAlt(Value a, Value b) override;

    Value addQuiet(Value a, Value b) override;
    Value mulQuiet(Value a, Value b) override;
    Value sumOfProducts(Value a0, Value a1, Value b0, Value b1, bool fused) override;

    Value trigStartMul(Value a, Value b) override;
    Value trigMulAdd(unsigned index, Value a, Value b) override;

    std::int64_t toFixedS64(Value a, unsigned fractionBits) override { return toFixed<std::int64_t>(a, fractionBits); }
    std::uint64_t toFixedU64(Value a, unsigned fractionBits) override { return toFixed<std::uint64_t>(a, fractionBits); }
    std::int32_t toFixedS32(Value a, unsigned fractionBits) override { return toFixed<std::int32_t>(a, fractionBits); }
    std::uint32_t toFixedU32(Value a, unsigned fractionBits) override { return toFixed<std::uint32_t>(a, fractionBits); }
    std::int16_t toFixedS16(Value a, unsigned fractionBits) override { return toFixed<std::int16_t>(a, fractionBits); }
    std::uint16_t toFixedU16(Value a, unsigned fractionBits) override { return toFixed<std::uint16_t>(a, fractionBits); }
    Value fromFixed(std::int64_t value, unsigned fractionBits) override { return fromInteger(value, fractionBits); }
    Value fromFixed(std::uint64_t value, unsigned fractionBits) override { return fromInteger(value, fractionBits); }
    Value fromFixed(std::int32_t value, unsigned fractionBits) override { return fromInteger(value, fractionBits); }
    Value fromFixed(std::uint32_t value, unsigned fractionBits) override { return fromInteger(value, fractionBits); }

private:
    using Result = Rounded<Format>;
    static constexpr TinyResult flushed = FZ ? TinyResult::Flushed : TinyResult::Kept;

    // The rare cases of add(), mul() and mulAdd(): an operand or the result isn't a normal number.
    Value addAny(Value a, Value b);
    Value mulAny(Value a, Value b);
    Value mulAddAny(Value a, Value b, Value addend);

    // Compute a result and its exceptions from operands whose denormals have already been flushed to zero, if the mode says so.
    Result sumOf(Value a, Value b, TinyResult tinyResult);
    Result productOf(Value a, Value b, TinyResult tinyResult);
    Result quotientOf(Value a, Value b);
    Result fusedOf(Value a, Value b, Value addend, bool halve, TinyResult tinyResult);

    Value stepAlt(Value a, Value b, Value minuend, bool halve);

    template <class Type>
    Type toFixed(Value a, unsigned fractionBits);
    template <class Type>
    Value fromInteger(Type value, unsigned fractionBits);
};

// All instances for a format; FloatingPointContext chooses among them. Rounding to odd is only for BFloat16 arithmetic, which also flushes
// denormals whenever it rounds so. Arithmetic.cpp instantiates them, and no other file does.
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
