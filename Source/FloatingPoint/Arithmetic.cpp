/*
 * Calculates the floating-point operations of an emulated Arm core with integers, in half, single
 * and double precision. An operation typically flushes denormal operands as the modes ask, sorts
 * out NaNs, infinities and zeros, unpacks the rest into Real, calculates, rounds, and ends in
 * finish(), which hands the exceptions to the shared context. add, mul and mulAdd first try a
 * short path for normal numbers and leave the rest to addAny, mulAny and mulAddAny. sumOf,
 * productOf, quotientOf and fusedOf return exceptions instead of raising them, so callers can add
 * to them or drop them. Flushing precedes the tests for zero because it makes zeros.
 */
#include "FloatingPoint/Arithmetic.h"

#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/Operands.h"
#include "FloatingPoint/Tables.h"

#include <bit>

namespace {

// The alias is transparent to template deduction, so the helpers find Format from *this through
// its base class, and don't depend on FZ or the rounding mode.
template <class Format>
using Instance = const FloatingPointOperations<Format> &;

template <class Format>
typename Format::Value finish(Instance<Format> instance, Rounded<Format> result)
{
    // Most results raise nothing and skip the call. Its second argument tells the context whether
    // the operation is a scalar one.
    if (result.exceptions)
        instance.context.raiseException(result.exceptions, !instance.isVector);
    return result.value;
}

// Ends an operation that has replaced denormal operands by 0 before: raises the exceptions of that, too.
template <class Format>
typename Format::Value finish(Instance<Format> instance, std::uint32_t flushExceptions, Rounded<Format> result)
{
    // Merging first means that one call reports the exceptions of the operands and of the result
    // together.
    result.exceptions |= flushExceptions;
    return finish(instance, result);
}

// Kept out of line so that finishNormal(), which is inlined into each short path, stays small.
template <class Format>
[[gnu::noinline]] typename Format::Value raiseInexact(Instance<Format> instance, typename Format::Value result)
{
    instance.context.raiseException(Inexact, !instance.isVector);
    return result;
}

// The usual end of an operation: raises Inexact if anybody would notice. The host can't predict whether a result is inexact, but mostly the
// flag is set already. Both are tested by one branch, which is rarely taken.
template <class Format>
[[gnu::always_inline]] inline typename Format::Value finishNormal(Instance<Format> instance, RoundedNormal<Format> result)
{
    const FloatingPointContext &context = instance.context;
    // An exception counts as known if its flag is set in either of these two places.
    const std::uint32_t known = context.core.fpscrStatus | context.core.fpCumulative;
    // Nonzero if Inexact isn't flagged yet, if any trap is enabled, or if either byte of
    // tellsEachFlag is set; the cast tests both bytes at once.
    const std::uint32_t news = (~known & Inexact & FloatingPointState::exceptionFlags) | context.trapEnables | std::bit_cast<std::uint16_t>(context.tellsEachFlag);
    // The single & is deliberate: && could add a second branch, on the unpredictable inexact bit.
    if (result.inexact & (news != 0)) [[unlikely]]
        return raiseInexact(instance, result.value);
    return result.value;
}

template <class Format>
Rounded<Format> invalid(Instance<Format> instance)
{
    return {defaultNaN<Format>(instance.context), InvalidOperation};
}

// The chosen NaN gives the result, but all operands decide about the exception. With alternate
// handling, a quiet a and a signalling b return a and still give InvalidOperation.
template <class Format, class Value, std::size_t count>
Rounded<Format> propagate(Instance<Format> instance, Value chosen, const Value (&operands)[count])
{
    const bool signaling = Format::isSignalingNaN(firstNaN<Format>(operands));
    return {quieted<Format>(instance.context, chosen, instance.hasDefaultNaN), signaling ? InvalidOperation : 0u};
}

// The NaN that an operation on two operands returns. With alternate handling (FPCR.AH), that is the first one; otherwise, a signalling one
// is preferred.
template <class Format, class Value>
Rounded<Format> propagateOfTwo(Instance<Format> instance, Value a, Value b)
{
    // If a is a number, firstNaN() finds b, so the special case is needed just when a is a NaN.
    const bool firstWins = instance.context.AH && Format::isNaN(a);
    return propagate(instance, firstWins ? a : firstNaN<Format>({a, b}), {a, b});
}

template <class Format, class Value>
Value signOfProduct(Value a, Value b)
{
    return Format::sign(a ^ b);
}

// A magnitude without its sign, so that callers can apply their own limits for signed, unsigned
// and wrapping results.
struct WholeNumber {
    std::uint64_t magnitude;
    bool inexact;
    bool tooLarge; // 2^64 or more; the magnitude has only the lower 64 bits
};

// Converts x * 2^fractionBits to an integer without its sign.
template <class Format>
[[gnu::always_inline]] inline WholeNumber toInteger(Real x, unsigned fractionBits, Rounding rounding)
{
    // The significand has its leading bit at bit 63, so this is the shift that moves the units to
    // bit 0. For 1.0 it is 63, which leaves 1; with 8 fraction bits it is 55, which leaves 256.
    const int distance = 63 + Format::bias - x.exponent - static_cast<int>(fractionBits);
    if (distance > 0) {
        // The distance can exceed 63: it is 65 for 0.25. A plain shift by that much would be
        // undefined.
        const RoundedInteger integer = shiftRightFarRounded(x.significand, distance, x.sign, rounding);
        return {integer.magnitude, integer.inexact, false};
    }
    // At distance 0 the number still fits exactly; below that it is 2^64 or more. From -64 on, the
    // lower 64 bits are all 0, and the shift would be undefined. toInt32JS() needs these lower
    // bits even for numbers that are too large.
    return {distance > -64 ? x.significand << -distance : 0, false, distance < 0};
}

// Replaces a denormal operand by 0 if the modes say so, and returns the exceptions. Conversions to integers raise none for an operand that
// stays denormal.
template <class Format, class Value>
std::uint32_t flushConverted(const FloatingPointContext &context, bool FZ, Value &a)
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a);
    // a may have been replaced just before, so this test finds operands that the modes left
    // denormal.
    return Format::isDenormal(a) ? 0 : exceptions;
}

} // namespace

// --- Comparisons

template <class Format, bool FZ>
void Unrounded<Format, FZ>::compareWith(Value a, Value b, bool quietNaNsSignal)
{
    // The values are the bits N, Z, C and V from 8 down to 1: Equal sets Z and C, Unordered sets C
    // and V.
    enum : std::uint32_t { Less = 8, Equal = 6, Greater = 2, Unordered = 3 };

    std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b);
    // For NaNs this gives a meaningless value, which the next test replaces.
    std::uint32_t nzcv = isEqual<Format>(a, b) ? Equal : isLess<Format>(a, b) ? Less : Greater;
    // A NaN has nonzero bits, so 0 can stand for "none found".
    if (const Value nan = firstNaN<Format>({a, b})) {
        nzcv = Unordered;
        if (quietNaNsSignal || Format::isSignalingNaN(nan))
            exceptions |= InvalidOperation;
    }
    finish(*this, {0, exceptions});
    // The exceptions are raised and committed before the flags are written: a comparison that
    // traps must leave NZCV as it was.
    context.commitExceptionFlags();
    if (!context.trapTaken())
        context.setCoreNZCV(nzcv);
}

template <class Format, bool FZ>
void Unrounded<Format, FZ>::compare(Value a, Value b)
{
    // A quiet NaN just gives Unordered here; a signalling one also raises InvalidOperation.
    compareWith(a, b, false);
}

template <class Format, bool FZ>
void Unrounded<Format, FZ>::compareSignaling(Value a, Value b)
{
    // Any NaN raises InvalidOperation here, a quiet one too.
    compareWith(a, b, true);
}

// --- Integral values

template <class Format, bool FZ>
auto Unrounded<Format, FZ>::roundToIntegral(Value a, Rounding rounding, bool suppressInexact) -> Value
{
    if (Format::isNaN(a))
        return finish(*this, propagate(*this, a, {a}));
    const std::uint32_t exceptions = flushConverted<Format>(context, FZ, a);
    // From this exponent on, no bit of the fraction is worth less than 1, so the number is
    // integral already: in single precision from 2^23 = 8388608. Infinity has a larger exponent
    // and also returns here. Zeros keep their sign.
    if (Format::isZero(a) || Format::exponent(a) >= Format::bias + Format::fractionBits)
        return finish(*this, {a, exceptions});

    const Real x = unpack<Format>(a);
    const WholeNumber integer = toInteger<Format>(x, 0, rounding);
    // The exponent says that bit 63 of the magnitude is worth 2^63, so the integer keeps its
    // value. The sign comes from x, because the magnitude has lost it.
    const Real result = normalized(x.sign, Format::bias + 63, integer.magnitude);
    // The integer fits the precision, so this rounding only packs it and its mode doesn't matter.
    // Inexact comes from the conversion to an integer above.
    return finish(*this,
                  {round<Format>(result, Rounding::TowardsZero, TinyResult::Kept, context).value,
                   integer.inexact && !suppressInexact ? Inexact : 0u});
}

// The bound is 2^(width - 1). NaNs, infinities and results outside the range of a signed integer
// of that width become the lowest integer, -2^(width - 1), with InvalidOperation.
template <class Format, bool FZ>
auto Unrounded<Format, FZ>::roundToIntegralBounded(Value a, Rounding rounding, unsigned width) -> Value
{
    // Half precision has no number as large as the limit: only infinity exceeds it.
    const Value bound = Format::isHalf ? Format::infinity : static_cast<Value>(Value(Format::bias + width - 1) << Format::fractionBits);
    const auto lowest = static_cast<Value>(Format::signBit | bound);

    const std::uint32_t exceptions = flushConverted<Format>(context, FZ, a);
    if (Format::isZero(a))
        return finish(*this, {a, exceptions});
    if (Format::isNaN(a) || Format::isInfinity(a))
        return finish(*this, {lowest, InvalidOperation});
    // Inexact is suppressed because the result may still be out of range, which has to raise
    // InvalidOperation alone.
    const Value result = roundToIntegral(a, rounding, true);
    // The range isn't symmetric: for a width of 32, -2^31 is a proper result, while +2^31 is
    // replaced by it.
    if (Format::magnitude(result) >= bound && result != lowest)
        return finish(*this, {lowest, InvalidOperation});
    // a isn't zero here, so comparing the bits is enough to see whether rounding changed the
    // number.
    return finish(*this, {result, result != a ? Inexact : 0u});
}

// Converts as JavaScript does: cuts off the fraction and wraps modulo 2^32 instead of saturating.
// NZCV tells whether the integer equals the operand.
template <class Format, bool FZ>
std::int32_t Unrounded<Format, FZ>::toInt32JS(Value a)
{
    const Value operand = a;
    std::uint32_t exceptions = flushConverted<Format>(context, FZ, a);
    // Remembered apart from the exceptions, since a replaced operand makes the conversion inexact
    // for NZCV whatever flushing reports.
    const bool flushed = a != operand;
    std::uint32_t result = 0;
    if (Format::isNaN(a) || Format::isInfinity(a)) {
        exceptions = InvalidOperation;
    } else {
        const Real x = unpack<Format>(a);
        const WholeNumber integer = toInteger<Format>(x, 0, Rounding::TowardsZero);
        // Negating without a sign and dropping the upper half gives the remainder modulo 2^32:
        // 2^32 + 5 becomes 5, and -1 becomes 0xFFFFFFFF.
        result = static_cast<std::uint32_t>(x.sign ? -integer.magnitude : integer.magnitude);
        // The limit is 0x7FFFFFFF for positive and 0x80000000 for negative numbers. tooLarge has
        // to be tested too, since 2^64 leaves a magnitude of 0. The wrapped result is kept in
        // either case.
        if (integer.tooLarge || integer.magnitude > 0x7FFFFFFFu + Format::isNegative(a))
            exceptions = InvalidOperation;
        else if (integer.inexact)
            exceptions = Inexact;
    }
    finish(*this, {0, exceptions});
    // -0 isn't exact, because the integer 0 loses its sign.
    const bool exact = !exceptions && !flushed && a != Format::signBit;
    // Z alone, bit 4, stands for an exact conversion. With a core exception pending, the flags
    // stay as they are.
    if (!context.coreExceptionPending())
        context.setCoreNZCV(exact ? 4 : 0);
    return static_cast<std::int32_t>(result);
}

// --- Exponents and accelerators

template <class Format, bool FZ>
auto Unrounded<Format, FZ>::logb(Value a) -> Integer
{
    // A denormal operand that is flushed here counts as zero below: it returns the lowest integer
    // and adds InvalidOperation to the exceptions of flushing.
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a);
    if (Format::isNaN(a) || Format::isZero(a)) {
        finish(*this, {0, exceptions | InvalidOperation});
        return std::numeric_limits<Integer>::min();
    }
    // Infinity raises nothing, so finish() isn't needed.
    if (Format::isInfinity(a))
        return std::numeric_limits<Integer>::max();
    finish(*this, {0, exceptions});
    // Removing the bias gives the power of 2: 3 for 8.0 and -1 for 0.5.
    return static_cast<Integer>(unpack<Format>(a).exponent - Format::bias);
}

template <class Format, bool FZ>
auto Unrounded<Format, FZ>::expAccel(Value a) -> Value
{
    // The operand is a bit pattern, not a number: its low bits select a table entry and the bits
    // above become the exponent. With 5 index bits, half precision uses every second of the 64
    // entries.
    constexpr int indexBits = Format::isHalf ? 5 : 6;
    constexpr int lost = DoublePrecision::fractionBits - Format::fractionBits;
    const std::uint64_t fraction = exponentialFractions[(a & ((1 << indexBits) - 1)) << (6 - indexBits)];
    // The casts drop the bits that don't fit; magnitude() below then clears the one that lands on
    // the sign. In single precision, bits 6 to 13 of the operand remain.
    const auto exponent = static_cast<Value>(static_cast<Value>(a >> indexBits) << Format::fractionBits);
    // The table's fractions have double precision. Adding half of the last kept place rounds to
    // nearest: single precision adds 2^28 and drops 29 bits. Double precision drops none and adds
    // 0.
    return Format::magnitude(exponent) | static_cast<Value>((fraction + (std::uint64_t{1} << lost) / 2) >> lost);
}

template <class Format, bool FZ>
auto Unrounded<Format, FZ>::trigSelect(Value a, Value b) -> Value
{
    // Bit 1 of b negates the result and bit 0 selects 1.0 in place of a, so b = 3 gives -1.0.
    const Value sign = b & 2 ? Format::signBit : 0;
    if (b & 1)
        return Format::one | sign;
    // With alternate handling, a NaN keeps its sign.
    return context.AH && Format::isNaN(a) ? a : a ^ sign;
}

// --- Addition, multiplication and division

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::sumOf(Value a, Value b, TinyResult tinyResult) -> Result
{
    if (Format::isNaN(a) || Format::isNaN(b))
        return propagateOfTwo(*this, a, b);
    // Infinities differ in nothing but the sign, so a != b means that they are opposite.
    if (Format::isInfinity(a) && Format::isInfinity(b) && a != b)
        return invalid(*this);
    if (Format::isInfinity(a) || Format::isInfinity(b))
        return {Format::isInfinity(a) ? a : b, 0};
    // Zeros need no case of their own. The sign of an exact zero depends on the rounding mode: 1 -
    // 1 is -0 when rounding towards minus infinity.
    const Real total = sum(term<std::uint64_t>(unpack<Format>(a)), term<std::uint64_t>(unpack<Format>(b)), rounding);
    return round<Format>(total, rounding, tinyResult, context);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::productOf(Value a, Value b, TinyResult tinyResult) -> Result
{
    const Value sign = signOfProduct<Format>(a, b);
    if (Format::isNaN(a) || Format::isNaN(b))
        return propagateOfTwo(*this, a, b);
    // Has to come before the test for a single infinity, which would return infinity for this
    // product.
    if (isInfinityTimesZero<Format>(a, b))
        return invalid(*this);
    if (Format::isInfinity(a) || Format::isInfinity(b))
        return {static_cast<Value>(Format::infinity | sign), 0};
    if (Format::isZero(a) || Format::isZero(b))
        return {sign, 0};
    return round<Format>(product<Format>(unpack<Format>(a), unpack<Format>(b)), rounding, tinyResult, context);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::quotientOf(Value a, Value b) -> Result
{
    const Value sign = signOfProduct<Format>(a, b);
    const auto infinity = static_cast<Value>(Format::infinity | sign);
    if (Format::isNaN(a) || Format::isNaN(b))
        return propagateOfTwo(*this, a, b);
    if ((Format::isInfinity(a) && Format::isInfinity(b)) || (Format::isZero(a) && Format::isZero(b)))
        return invalid(*this);
    if (Format::isInfinity(a))
        return {infinity, 0};
    if (Format::isZero(a) || Format::isInfinity(b))
        return {sign, 0};
    // a is finite and not zero here: 0 / 0 was invalid, and infinity / 0 has returned infinity
    // without DivideByZero.
    if (Format::isZero(b))
        return {infinity, DivideByZero};
    return round<Format>(quotient<Format>(unpack<Format>(a), unpack<Format>(b)), rounding, flushed, context);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::add(Value a, Value b) -> Value
{
    // Normal operands are neither flushed nor special. A result that isn't normal is dropped
    // before anything is raised, and addAny() calculates it again.
    if (Format::isNormal(a) && Format::isNormal(b)) [[likely]] {
        // Swaps the operands without a branch, since the host can't predict which one is larger.
        const Value exchange = (a ^ b) & -static_cast<Value>(Format::magnitude(a) < Format::magnitude(b));
        // exchange is either 0 or a ^ b, so the XOR yields either the operand itself or the other
        // one. sumOfOrdered() gets the larger magnitude first.
        const auto larger = term<std::uint64_t>(unpackNormal<Format>(a ^ exchange));
        const auto smaller = term<std::uint64_t>(unpackNormal<Format>(b ^ exchange));
        const auto result = roundNormal<Format>(sumOfOrdered(larger, smaller, rounding), rounding);
        if (result.isNormal) [[likely]]
            return finishNormal(*this, result);
    }
    return addAny(a, b);
}

template <class Format, bool FZ, Rounding rounding>
[[gnu::noinline]] auto Arithmetic<Format, FZ, rounding>::addAny(Value a, Value b) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b);
    return finish(*this, exceptions, sumOf(a, b, flushed));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::sub(Value a, Value b) -> Value
{
    // A NaN isn't negated, since its sign would show in the result.
    return add(a, Format::isNaN(b) ? b : Format::negated(b));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::mul(Value a, Value b) -> Value
{
    if (Format::isNormal(a) && Format::isNormal(b)) [[likely]] {
        const auto result = roundNormal<Format>(product<Format>(unpackNormal<Format>(a), unpackNormal<Format>(b)), rounding);
        // Normal factors can have a product that isn't: in single precision, 2^-100 squared is far
        // below the smallest normal number.
        if (result.isNormal) [[likely]]
            return finishNormal(*this, result);
    }
    return mulAny(a, b);
}

template <class Format, bool FZ, Rounding rounding>
[[gnu::noinline]] auto Arithmetic<Format, FZ, rounding>::mulAny(Value a, Value b) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b);
    return finish(*this, exceptions, productOf(a, b, flushed));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::mulX(Value a, Value b) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b);
    // Unlike mul(), this turns infinity times zero into 2 with the sign of the product, so the
    // case must be caught before productOf() calls it invalid.
    if (isInfinityTimesZero<Format>(a, b))
        return finish(*this, {static_cast<Value>(Format::two | signOfProduct<Format>(a, b)), exceptions});
    return finish(*this, exceptions, productOf(a, b, flushed));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::div(Value a, Value b) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b);
    return finish(*this, exceptions, quotientOf(a, b));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::sqrt(Value a) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a);
    if (Format::isNaN(a))
        return finish(*this, propagate(*this, a, {a}));
    // Tested before the sign, so that the root of -0 is -0. Minus infinity doesn't match here and
    // ends up invalid below.
    if (Format::isZero(a) || a == Format::infinity)
        return finish(*this, {a, exceptions});
    if (Format::isNegative(a))
        return finish(*this, exceptions, invalid(*this));
    return finish(*this, exceptions, round<Format>(squareRoot<Format>(unpack<Format>(a)), rounding, flushed, context));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::scale(Value a, std::int64_t n) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a);
    if (Format::isNaN(a))
        return finish(*this, propagate(*this, a, {a}));
    if (Format::isZero(a) || Format::isInfinity(a))
        return finish(*this, {a, exceptions});
    // 4 * 1023 = 4092 exceeds the whole span of exponents even in double precision, from -1074 to
    // 1023. Clamping n to it still overflows or underflows as n would, and keeps the addition to
    // the int in range.
    constexpr std::int64_t beyondAnyExponent = 4 * DoublePrecision::bias;
    Real x = unpack<Format>(a);
    x.exponent += static_cast<int>(std::clamp(n, -beyondAnyExponent, beyondAnyExponent));
    return finish(*this, exceptions, round<Format>(x, rounding, flushed, context));
}

// --- Fused multiply-add

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::fusedOf(Value a, Value b, Value addend, bool halve, TinyResult tinyResult) -> Result
{
    if (const Value nan = firstNaN<Format>({addend, a, b})) {
        const bool alternate = context.AH;
        // If a factor were a NaN, this wouldn't be infinity times zero, so the NaN is the quiet
        // addend. The invalid product then wins over it, except with alternate handling.
        if (!alternate && !Format::isSignalingNaN(nan) && isInfinityTimesZero<Format>(a, b))
            return invalid(*this);
        // With alternate handling, a NaN among the factors is preferred to that of the addend.
        const bool several = Format::isNaN(a) + Format::isNaN(b) + Format::isNaN(addend) > 1;
        // With at least two NaNs among three operands, b must be one if a isn't.
        const Value chosen = !alternate || !several ? nan : Format::isNaN(a) ? a : b;
        return propagate(*this, chosen, {addend, a, b});
    }
    if (isInfinityTimesZero<Format>(a, b))
        return invalid(*this);
    if (Format::isInfinity(a) || Format::isInfinity(b)) {
        const auto infinity = static_cast<Value>(Format::infinity | signOfProduct<Format>(a, b));
        // An infinite product and the opposite infinity as addend have no sum.
        return addend == Format::negated(infinity) ? invalid(*this) : Result{infinity, 0};
    }
    if (Format::isInfinity(addend))
        return {addend, 0};
    const Term<WordOfProduct<Format>> addendTerm = term<WordOfProduct<Format>>(unpack<Format>(addend));
    const bool isZero = Format::isZero(a) || Format::isZero(b);
    // The product is kept in full, so that the sum is rounded just once. A zero product still
    // takes part with its sign, which matters if the addend is zero as well.
    const auto productTerm = isZero ? term<WordOfProduct<Format>>(Real::zero(Format::signMask(a ^ b))) : exactProduct<Format>(unpack<Format>(a), unpack<Format>(b));
    Real result = sum(productTerm, addendTerm, rounding);
    // Subtracting 1 from the exponent halves the exact sum before it is rounded.
    result.exponent -= halve;
    return round<Format>(result, rounding, tinyResult, context);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::mulAdd(Value a, Value b, Value addend) -> Value
{
    if (Format::isNormal(a) && Format::isNormal(b) && Format::isNormal(addend)) [[likely]] {
        const auto productTerm = exactProduct<Format>(unpackNormal<Format>(a), unpackNormal<Format>(b));
        const Real total = sum(productTerm, term<WordOfProduct<Format>>(unpackNormal<Format>(addend)), rounding);
        const auto result = roundNormal<Format>(total, rounding);
        if (result.isNormal) [[likely]]
            return finishNormal(*this, result);
    }
    return mulAddAny(a, b, addend);
}

template <class Format, bool FZ, Rounding rounding>
[[gnu::noinline]] auto Arithmetic<Format, FZ, rounding>::mulAddAny(Value a, Value b, Value addend) -> Value
{
    const std::uint32_t exceptions = flushInputs<Format>(context, FZ, a, b, addend);
    return finish(*this, exceptions, fusedOf(a, b, addend, false, flushed));
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::mulAddAlt(Value a, Value b, Value addend) -> Value
{
    if (!context.AH)
        return mulAdd(a, b, addend);
    // With alternate handling, denormals are replaced whatever FZ says, and the exceptions of
    // flushing and of the operation are dropped.
    flushDenormals<Format>(a, b, addend);
    return fusedOf(a, b, addend, false, TinyResult::FlushedAfterRounding).value;
}

// --- Steps of Newton's iteration

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::stepAlt(Value a, Value b, Value minuend, bool halve) -> Value
{
    const bool alternate = context.altHandlingCoreQuery();
    // fusedOf() adds the product, so negating a gives minuend - a * b. With context.AH, a NaN
    // keeps its sign.
    if (!(context.AH && Format::isNaN(a)))
        a = Format::negated(a);
    std::uint32_t exceptions = 0;
    // Without alternate handling, flushing follows the modes and its exceptions are kept.
    // Otherwise operands are flushed silently, in half precision only with FZ.
    if (!alternate)
        exceptions = flushInputs<Format>(context, FZ, a, b);
    else if (FZ || !Format::isHalf)
        flushDenormals<Format>(a, b);

    // Infinity times zero counts as a product of 0 here, which leaves the minuend: 2, or 3 / 2 =
    // 1.5 when halved. fusedOf() would call it invalid, so it is caught first.
    Result result;
    if (Format::isNaN(a) || Format::isNaN(b))
        result = propagateOfTwo(*this, a, b);
    else if (isInfinityTimesZero<Format>(a, b))
        result = {halve ? Format::oneAndAHalf : Format::two, 0};
    else
        result = fusedOf(a, b, minuend, halve, flushed);
    return alternate ? result.value : finish(*this, exceptions, result);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::recipStepFusedAlt(Value a, Value b) -> Value
{
    // The factor 2 - a * b improves an estimate x of 1 / d, as x * (2 - d * x).
    return stepAlt(a, b, Format::two, false);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::rsqrtStepFusedAlt(Value a, Value b) -> Value
{
    // The factor (3 - a * b) / 2 is the matching step for a reciprocal square root.
    return stepAlt(a, b, Format::three, true);
}

// --- For BFloat16 products

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::addQuiet(Value a, Value b) -> Value
{
    // Without EBF, denormals are always flushed; with it, only if FIZ is set, or FZ without AH.
    // sumOfProducts() uses the latter rule for its fused form.
    if (!(context.EBF && !context.FIZ && (context.AH || !FZ)))
        flushDenormals<Format>(a, b);
    // No payload of an operand survives: any NaN gives the default one. Exceptions are dropped as
    // well.
    if (Format::isNaN(a) || Format::isNaN(b))
        return defaultNaN<Format>(context);
    return sumOf(a, b, FZ ? TinyResult::FlushedAsBFloat16 : TinyResult::Kept).value;
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::mulQuiet(Value a, Value b) -> Value
{
    flushDenormals<Format>(a, b);
    if (Format::isNaN(a) || Format::isNaN(b))
        return defaultNaN<Format>(context);
    // Here, a tiny result is judged before rounding, unlike in addQuiet().
    return productOf(a, b, FZ ? TinyResult::FlushedBeforeRounding : TinyResult::Kept).value;
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::sumOfProducts(Value a0, Value a1, Value b0, Value b1, bool fused) -> Value
{
    const Value operands[] = {a0, a1, b0, b1};
    if (fused && (context.FIZ || (FZ && !context.AH)))
        flushDenormals<Format>(a0, a1, b0, b1);
    // Unlike addQuiet(), this can return the NaN of an operand, quieted.
    if (const Value nan = firstNaN<Format>({a0, a1, b0, b1}))
        return quieted<Format>(context, nan, this->hasDefaultNaN);

    const Value sign0 = signOfProduct<Format>(a0, b0);
    const Value sign1 = signOfProduct<Format>(a1, b1);
    const bool infinite0 = Format::isInfinity(a0) || Format::isInfinity(b0);
    const bool infinite1 = Format::isInfinity(a1) || Format::isInfinity(b1);
    if (isInfinityTimesZero<Format>(a0, b0) || isInfinityTimesZero<Format>(a1, b1)
        || (infinite0 && infinite1 && sign0 != sign1))
        return defaultNaN<Format>(context);
    // If both products are infinite, their signs agree by now, so either sign will do.
    if (infinite0 || infinite1)
        return Format::infinity | (infinite0 ? sign0 : sign1);

    const bool zero0 = Format::isZero(a0) || Format::isZero(b0);
    const bool zero1 = Format::isZero(a1) || Format::isZero(b1);
    // Zeros of opposite signs go on to the sum, where the rounding mode decides the sign.
    if (zero0 && zero1 && sign0 == sign1)
        return sign0;
    // The form that isn't fused rounds each product and then the sum, and mul() and add() raise
    // their own exceptions. Elements 0 and 2 are the first pair of factors.
    if (!fused)
        return add(mul(operands[0], operands[2]), mul(operands[1], operands[3]));

    // Products are cut to the format's precision. In single precision, products of BFloat16 numbers are exact.
    const auto truncatedProduct = [](Value a, Value b, bool isZero) {
        if (isZero)
            return Real::zero(Format::signMask(a ^ b));
        Real result = product<Format>(unpack<Format>(a), unpack<Format>(b));
        // Keeps the upper bits of the significand, 24 in single precision. Two factors with 8
        // significant bits each need at most 16, so nothing is lost for them.
        result.significand &= ~std::uint64_t{0} << (64 - Format::precision);
        return result;
    };
    const auto product0 = term<std::uint64_t>(truncatedProduct(a0, b0, zero0));
    const auto product1 = term<std::uint64_t>(truncatedProduct(a1, b1, zero1));
    const Real total = sum(product0, product1, rounding);
    return round<Format>(total, rounding, FZ ? TinyResult::FlushedAsBFloat16 : TinyResult::Kept, context).value;
}

// --- Trigonometric accelerators

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::trigStartMul(Value a, Value b) -> Value
{
    const Value square = mul(a, a);
    // A NaN returns before bit 0 of b is used as the sign.
    if (Format::isNaN(square))
        return square;
    return Format::magnitude(square) | (b & 1 ? Format::signBit : 0);
}

template <class Format, bool FZ, Rounding rounding>
auto Arithmetic<Format, FZ, rounding>::trigMulAdd(unsigned index, Value a, Value b) -> Value
{
    // The sign of b selects the second half of the table, so it has to be read before it is
    // removed below: index 2 with a negative b takes entry 10.
    const Value coefficient = trigonometricCoefficients<Format>[index % 8 + (Format::isNegative(b) ? 8 : 0)];
    if (!(context.AH && Format::isNaN(b)))
        b = Format::magnitude(b);
    return mulAdd(a, b, coefficient);
}

// --- Fixed point

template <class Format, bool FZ, Rounding rounding>
template <class Type>
Type Arithmetic<Format, FZ, rounding>::toFixed(Value a, unsigned fractionBits)
{
    using Limits = std::numeric_limits<Type>;

    const auto signal = [&](std::uint32_t exceptions) { finish(*this, {0, exceptions}); };
    const std::uint32_t exceptions = flushConverted<Format>(context, FZ, a);
    if (Format::isNaN(a)) {
        signal(InvalidOperation);
        return 0;
    }
    const Type nearestLimit = Format::isNegative(a) ? Limits::min() : Limits::max();
    // A signed type reaches one further below zero: 2^31 for a negative 32-bit result, but 2^31 -
    // 1 for a positive one.
    const auto largestMagnitude = static_cast<std::uint64_t>(Limits::max()) + (Limits::is_signed && Format::isNegative(a));
    const WholeNumber integer = toInteger<Format>(unpack<Format>(a), fractionBits, rounding);
    // A negative number that rounds to 0 is fine for an unsigned type: -0.5 cut towards zero gives
    // 0 and Inexact, while -1 is out of range.
    const bool negativeUnsigned = !Limits::is_signed && Format::isNegative(a) && integer.magnitude;
    if (Format::isInfinity(a) || integer.tooLarge || integer.magnitude > largestMagnitude || negativeUnsigned) {
        signal(InvalidOperation);
        return nearestLimit;
    }
    // exceptions matters only for a flushed operand, which is an exact zero by now.
    signal(integer.inexact ? Inexact : exceptions);
    return static_cast<Type>(Format::isNegative(a) ? -integer.magnitude : integer.magnitude);
}

template <class Format, bool FZ, Rounding rounding>
template <class Type>
auto Arithmetic<Format, FZ, rounding>::fromInteger(Type value, unsigned fractionBits) -> Value
{
    const bool negative = value < 0;
    // Negated without a sign, because the lowest integer has no positive counterpart in its own
    // type.
    const auto magnitude = negative ? -static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
    // The sign is a mask of all ones or zeros. Lowering the exponent divides by 2^fractionBits, so
    // 256 with 8 fraction bits becomes 1.0.
    const Real x = normalized(-std::int64_t{negative}, Format::bias + 63 - static_cast<int>(fractionBits), magnitude);
    return finish(*this, round<Format>(x, rounding, flushed, context));
}

// The bodies of the templates are in this source file, so they are instantiated here for each
// format. Another format needs its own line.
ARITHMETIC_OF_FORMAT(template, DoublePrecision)
ARITHMETIC_OF_FORMAT(template, SinglePrecision)
ARITHMETIC_OF_FORMAT(template, HalfPrecision)
