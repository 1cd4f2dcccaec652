/*
 * Calculates comparisons, maximum, minimum, estimates and Newton steps on raw bits, with the modes
 * read from the context at each call. NaNs, infinities and zeros are sorted out first, with
 * denormals taken as zero where the modes ask for it; only then are finite numbers unpacked,
 * calculated and packed again. A result is returned even if an exception was raised, so callers
 * must ask the context for a trap before they write it.
 */
#include "FloatingPoint/FloatingPointOperations.h"

#include "FloatingPoint/Operands.h"
#include "FloatingPoint/OperationsInMode.h"
#include "FloatingPoint/Round.h"

// The operations that look up the core's modes when they are executed. The class Arithmetic has the others, with an instance for each
// combination of rounding mode and flushing.

template <class Format>
static typename Format::Value packedExactly(const FloatingPointContext &context, Real x)
{
    // Estimates have at most 9 significant bits, or 13 if extended, so the rounding mode doesn't
    // matter. The exceptions of round() are dropped, since the estimates raise their own.
    return round<Format>(x, Rounding::TowardsZero, TinyResult::Kept, context).value;
}

// The standard modes of AArch32 vectors flush to zero. Half precision always follows FZ16.
template <class Format>
bool FloatingPointOperations<Format>::flushMode(bool fpscrControlled) const
{
    return Format::isHalf ? context.FZ16 : context.FZ || !fpscrControlled;
}

template <class Format>
void FloatingPointOperations<Format>::raise(std::uint32_t exceptions, bool trapAllowed)
{
    if (exceptions)
        context.raiseException(exceptions, trapAllowed);
}

template <class Format>
void FloatingPointOperations<Format>::flush(Value &a, Value &b, bool fpscrControlled)
{
    raise(flushInputs<Format>(context, flushMode(fpscrControlled), a, b), fpscrControlled);
}

// --- Comparisons and NaNs

template <class Format>
auto FloatingPointOperations<Format>::compareEqual(Value a, Value b) -> Value
{
    flush(a, b, true);
    if (const Value nan = firstNaN<Format>({a, b})) {
        raise(Format::isSignalingNaN(nan) ? InvalidOperation : 0);
        return 0;
    }
    return isEqual<Format>(a, b) ? ~Value{0} : 0;
}

// Unlike compareEqual(), this treats quiet NaNs as invalid operands, too. The 2 for unordered
// makes both greater() and greaterOrEqual() false.
template <class Format>
std::int32_t FloatingPointOperations<Format>::relation(Value a, Value b, bool fpscrControlled)
{
    flush(a, b, fpscrControlled);
    if (firstNaN<Format>({a, b})) {
        raise(InvalidOperation);
        return 2;
    }
    return isEqual<Format>(a, b) ? 0 : isLess<Format>(a, b) ? -1 : 1;
}

template <class Format>
auto FloatingPointOperations<Format>::processNaN(Value a, bool fpscrControlled, bool signal) -> Value
{
    raise(signal && Format::isSignalingNaN(a) ? InvalidOperation : 0);
    return quieted<Format>(context, a, context.DN || !fpscrControlled);
}

// --- Maximum and minimum

template <class Format>
auto FloatingPointOperations<Format>::extremeOfNumbers(Value a, Value b, bool greatest, bool alternate, bool fpscrControlled) -> Value
{
    if (alternate && Format::isZero(a | b))
        return b;
    // -0 is less than +0 here.
    const bool aIsLess = isLess<Format>(a, b) || (Format::isZero(a | b) && Format::isNegative(a) && !Format::isNegative(b));
    // For the maximum of -0 and +0, a counts as less, which equals greatest, so b = +0 is the
    // result; with the operands swapped, a = +0 is.
    const Value result = a != b && aIsLess != greatest ? a : b;
    if (Format::isInfinity(result))
        return result;
    const bool flushed = context.FZ && !alternate && !Format::isHalf;
    const Rounded<Format> packed = round<Format>(unpack<Format>(result), context.RMode,
                                                 flushed ? TinyResult::Flushed : TinyResult::Kept, context);
    raise(packed.exceptions, fpscrControlled);
    return packed.value;
}

template <class Format>
auto FloatingPointOperations<Format>::extreme(Value a, Value b, bool greatest, bool numberWins, bool fpscrControlled) -> Value
{
    flush(a, b, fpscrControlled);
    const Value nan = firstNaN<Format>({a, b});
    if (!nan)
        return extremeOfNumbers(a, b, greatest, context.AH && !numberWins, fpscrControlled);

    const bool several = Format::isNaN(a) && Format::isNaN(b);
    const bool signaling = Format::isSignalingNaN(nan);
    if (numberWins && !several && !signaling) {
        // The quiet NaN is replaced by the infinity that loses against every number.
        const Value infinity = greatest ? Format::negated(Format::infinity) : Format::infinity;
        // For the greatest of a quiet NaN and 5, this compares -infinity with 5 and returns 5. The
        // recursion ends there, because no operand is a NaN any more.
        return Format::isNaN(a) ? extreme(infinity, b, greatest, true, fpscrControlled) : extreme(a, infinity, greatest, true, fpscrControlled);
    }
    // Here the order of operands matters: max(NaN, 1) is 1, but max(1, NaN) is the NaN, with its
    // bits unchanged.
    if (!numberWins && context.AH) {
        raise(InvalidOperation, fpscrControlled);
        return b;
    }
    raise(signaling ? InvalidOperation : 0, fpscrControlled);
    return quieted<Format>(context, several && context.AH ? a : nan, context.DN || !fpscrControlled);
}

// --- Estimates

// Whether an estimate takes the operand as 0.
template <class Format>
bool FloatingPointOperations<Format>::flushEstimated(Value a)
{
    if (!Format::isDenormal(a))
        return Format::isZero(a);
    const bool alternate = context.AH;
    const bool byMode = flushMode(true);
    if (byMode && !alternate && !Format::isHalf)
        raise(InputDenormal);
    // Half precision depends on FZ16 alone. For the other formats, AH or FIZ is enough, and
    // without FZ they flush without InputDenormal.
    return byMode || (!Format::isHalf && (context.AH || context.FIZ));
}

// Estimates have 8 fraction bits. With alternate handling, those of single precision have 12 on cores with the extended estimate.
template <class Format>
auto FloatingPointOperations<Format>::recipEstimate(Value a) -> Value
{
    const bool alternate = context.AH;
    const Value sign = Format::sign(a);
    if (Format::isNaN(a))
        return processNaN(a, true, !alternate);
    if (Format::isInfinity(a))
        return sign;
    if (flushEstimated(a)) {
        raise(alternate ? 0 : DivideByZero);
        return sign | Format::infinity;
    }

    const Real x = unpack<Format>(a);
    // Exponents include the bias, and those of denormals go below 1. The result's exponent is 2 *
    // bias - 1 - x.exponent: in single precision, -1 gives 254, the largest of finite numbers, and
    // -2 would give 255.
    if (x.exponent < -1) { // the reciprocal overflows
        const auto result = roundOverflow<Format>(x.sign, alternate ? Rounding::TiesToEven : context.RMode);
        raise(alternate ? 0 : result.exceptions);
        return result.value;
    }
    // In single precision, an exponent of 253 gives 2 * 127 - 1 - 253 = 0, the first that is too
    // small for a normal number.
    const bool resultIsDenormal = x.exponent >= Format::largestExponent - 1;
    if (resultIsDenormal && (alternate || flushMode(true))) {
        raise(alternate ? 0 : FlushedBeforeRounding);
        return sign;
    }

    const bool extended = alternate && context.hasExtendedRecpEstimate && std::is_same_v<Format, SinglePrecision>;
    const int indexBits = extended ? 11 : 8;
    // For 1.0, the significand is 1 << 63 and middle is 256 * 2 + 1 = 513. Then 2^19 / 513 = 1022,
    // and the estimate is 1023 / 2 = 511, which stands for 511/512. It lies between 256 and 511,
    // so the shift by 55 puts its leading bit at bit 63.
    const std::uint64_t middle = x.significand >> (63 - indexBits) << 1 | 1; // the middle of all significands that get the same estimate
    const std::uint64_t estimate = ((std::uint64_t{1} << (extended ? 26 : 19)) / middle + 1) / 2;
    return packedExactly<Format>(context, normalized(x.sign, 2 * Format::bias - 1 - x.exponent, estimate << (extended ? 51 : 55)));
}

template <class Format>
auto FloatingPointOperations<Format>::rsqrtEstimate(Value a) -> Value
{
    const bool alternate = context.AH;
    if (Format::isNaN(a))
        return processNaN(a, true, !alternate);
    if (flushEstimated(a)) {
        raise(alternate ? 0 : DivideByZero);
        return Format::sign(a) | Format::infinity;
    }
    // This has to follow the test for zero, as -0 gives -infinity, and precede the one for
    // infinity, as -infinity is invalid.
    if (Format::isNegative(a)) {
        raise(alternate ? 0 : InvalidOperation);
        return defaultNaN<Format>(context);
    }
    if (Format::isInfinity(a))
        return 0;

    const Real x = unpack<Format>(a);
    const bool extended = alternate && context.hasExtendedRecpEstimate && std::is_same_v<Format, SinglePrecision>;
    const int indexBits = extended ? 10 : 7;
    // Halving the exponent needs an even power of two. The bias is odd, so an even x.exponent
    // means an odd power, and the significand is doubled to make up for it. For 1.0, middle is
    // 257, square 1044495, root 1022 and the estimate 511, again 511/512.
    const std::uint64_t middle = (x.significand >> (63 - indexBits) << 1 | 1) << (x.exponent & 1 ? 0 : 1);
    const std::uint64_t square = (std::uint64_t{1} << (extended ? 39 : 28)) / middle;
    std::uint64_t root = 0;
    // Finds the largest root whose square doesn't exceed square, one bit at a time from the top.
    // The first digit suffices because square is below 2^20, or 2^28 if extended.
    for (std::uint64_t digit = extended ? 1 << 13 : 1 << 9; digit; digit >>= 1) {
        if ((root | digit) * (root | digit) <= square)
            root |= digit;
    }
    const std::uint64_t estimate = (root + 1) / 2;
    return packedExactly<Format>(context, normalized(0, (3 * Format::bias - 1 - x.exponent) / 2, estimate << (extended ? 51 : 55)));
}

template <class Format>
auto FloatingPointOperations<Format>::recipExponent(Value a) -> Value
{
    const Value sign = Format::sign(a);
    if (Format::isNaN(a))
        return processNaN(a, true, !context.AH);
    if (Format::isInfinity(a))
        return sign;
    // Denormals get the largest finite exponent even if they aren't flushed, but flushEstimated()
    // must run first for its exception.
    if (flushEstimated(a) || Format::isDenormal(a))
        return sign | (Format::infinity - Format::implicitBit);
    // Inverts the exponent and clears the fraction: 1.0 in single precision, 0x3F800000, becomes
    // 0x40000000.
    return sign | (~a & Format::infinity);
}

// --- Steps of Newton's iteration, in the standard modes of AArch32 vectors, whatever modes software has set

template <class Format>
auto FloatingPointOperations<Format>::step(Value a, Value b, bool ofSquareRoot) -> Value
{
    if (!Format::isHalf || context.FZ16) {
        if (!Format::isHalf && (Format::isDenormal(a) || Format::isDenormal(b)))
            raise(InputDenormal, false);
        flushDenormals<Format>(a, b);
    }
    if (Format::isNaN(a) || Format::isNaN(b))
        return processNaN(firstNaN<Format>({a, b}), false, true);
    // Comes after flushing, so that infinity times a flushed denormal counts, too. The product is
    // taken as 0, which gives 2 - 0 or (3 - 0) / 2.
    if (isInfinityTimesZero<Format>(a, b))
        return ofSquareRoot ? Format::oneAndAHalf : Format::two;

    FloatingPointOperations &vector = context.currentAdvSimd->template of<Format>();
    const Value difference = vector.sub(ofSquareRoot ? Format::three : Format::two, vector.mul(a, b));
    return ofSquareRoot ? vector.div(difference, Format::two) : difference;
}

// The header declares these instances extern, so the members defined here must be instantiated
// here for other sources to link.
template class FloatingPointOperations<DoublePrecision>;
template class FloatingPointOperations<SinglePrecision>;
template class FloatingPointOperations<HalfPrecision>;
