/*
 * Computes maxima, comparisons, estimates, Newton steps and format conversions on raw bit
 * patterns, reading the modes from the context at each call. The public functions for the three
 * formats are generated from GeneralOperations.inc, and each builds a short-lived General that
 * does the work. There, operands are typically flushed first, then NaNs are sorted out, and only
 * then are numbers handled, because the later helpers expect no NaN. Conversions go through
 * convertPattern instead. Exceptions from both paths end in raiseException, which hands them to
 * the core.
 */
#include "FloatingPoint/GeneralOperations.h"

#include "Core/State/FloatingPointState.h"
#include "FloatingPoint/Arithmetic.h"

namespace {

// The operations of GeneralOperations.inc for one format.
template <class Format> class General {
public:
    using Value = typename Format::Value;

    explicit General(FloatingPointContext &context)
        : context(context)
    {
    }

    Value max(Value a, Value b, unsigned kind, bool fpscrControlled)
    {
        return extreme(a, b, kind, fpscrControlled, true);
    }
    Value min(Value a, Value b, unsigned kind, bool fpscrControlled)
    {
        return extreme(a, b, kind, fpscrControlled, false);
    }

    Value compareEqual(Value a, Value b, bool fpscrControlled);
    std::int32_t compareRelation(Value a, Value b, bool fpscrControlled);
    bool isUnordered(Value a, Value b);

    Value recipEstimate(Value a, bool fpscrControlled);
    Value rsqrtEstimate(Value a, bool fpscrControlled);
    Value recipExponent(Value a);

    Value recipStep(Value a, Value b) { return step(a, b, false); }
    Value rsqrtStep(Value a, Value b) { return step(a, b, true); }

    Value processNaN(Value a, bool fpscrControlled, bool signal);
    // At least one operand must be a NaN. Otherwise firstNaN gives 0, and that would still be
    // turned into a NaN pattern.
    Value processNaNs(Value a, Value b, bool fpscrControlled)
    {
        return processNaN(firstNaN<Format>({a, b}), fpscrControlled, true);
    }

private:
    // Standard modes flush, but half precision always follows the context.
    bool flushMode(bool fpscrControlled) const
    {
        return Format::isHalf ? context.FZ16 : context.FZ || !fpscrControlled;
    }
    // Changes the operands in place, so it has to run before they are compared or unpacked.
    void flush(Value &a, Value &b, bool fpscrControlled);
    // For the estimates and the exponent of the reciprocal: true if the operand now counts as 0.
    bool flushEstimated(Value a, bool fpscrControlled);
    void raise(std::uint32_t exceptions, bool trapAllowed = true);

    Value extreme(Value a, Value b, unsigned kind, bool fpscrControlled, bool greatest);
    Value extremeOfNumbers(Value a, Value b, unsigned kind, bool fpscrControlled, bool greatest);
    Value step(Value a, Value b, bool ofSquareRoot);
    // The estimates have so few significant bits that they fit the format, even as denormals where
    // those are kept. So the direction of rounding doesn't matter and the exceptions are dropped.
    Value packedExactly(Real x) { return round<Format>(x, Rounding::TowardsZero, TinyResult::Kept, context).value; }

    FloatingPointContext &context;
};

template <class Format> void General<Format>::raise(std::uint32_t exceptions, bool trapAllowed)
{
    if (exceptions)
        context.general->raiseException(exceptions, trapAllowed);
}

template <class Format> void General<Format>::flush(Value &a, Value &b, bool fpscrControlled)
{
    // With the standard modes a flushed operand sets its flag but can't trap.
    raise(flushInputs<Format>(context, flushMode(fpscrControlled), a, b), fpscrControlled);
}

// --- Comparisons and NaNs

template <class Format> auto General<Format>::compareEqual(Value a, Value b, bool fpscrControlled) -> Value
{
    flush(a, b, fpscrControlled);
    // No NaN has the pattern 0, so 0 can mean that there is none. A quiet NaN just compares as
    // unequal, and only a signalling one raises an exception.
    if (const Value nan = firstNaN<Format>({a, b})) {
        raise(Format::isSignalingNaN(nan) ? InvalidOperation : 0);
        return 0;
    }
    return isEqual<Format>(a, b) ? ~Value{0} : 0;
}

template <class Format> std::int32_t General<Format>::compareRelation(Value a, Value b, bool fpscrControlled)
{
    flush(a, b, fpscrControlled);
    // Unlike compareEqual, an ordered comparison is invalid for quiet NaNs too. 2 means unordered.
    if (firstNaN<Format>({a, b})) {
        raise(InvalidOperation);
        return 2;
    }
    return isEqual<Format>(a, b) ? 0 : isLess<Format>(a, b) ? -1 : 1;
}

template <class Format> bool General<Format>::isUnordered(Value a, Value b)
{
    flush(a, b, true);
    const Value nan = firstNaN<Format>({a, b});
    // nan may be 0 here, which isn't a signalling NaN and so raises nothing.
    raise(Format::isSignalingNaN(nan) ? InvalidOperation : 0);
    return nan != 0;
}

// With signal false the NaN is still quieted, but nothing is raised: the estimates and
// recipExponent use that for alternate handling. The standard modes always give the default NaN.
template <class Format> auto General<Format>::processNaN(Value a, bool fpscrControlled, bool signal) -> Value
{
    raise(signal && Format::isSignalingNaN(a) ? InvalidOperation : 0);
    return quieted<Format>(context, a, context.DN || !fpscrControlled);
}

// --- Maximum and minimum

template <class Format>
auto General<Format>::extremeOfNumbers(Value a, Value b, unsigned kind, bool fpscrControlled, bool greatest) -> Value
{
    const bool alternate = context.AH && kind != 2;
    // The OR of both patterns is a zero only if both operands are zeros. Alternate handling then
    // takes the second one, whatever the signs.
    if (alternate && Format::isZero(a | b))
        return b;
    // -0 is less than +0 here.
    const bool aIsLess
        = isLess<Format>(a, b) || (Format::isZero(a | b) && Format::isNegative(a) && !Format::isNegative(b));
    // a is taken if it is the greater one for a maximum, or the lesser one for a minimum. For
    // max(+0, -0) aIsLess is false and greatest is true, so +0 wins; for max(-0, +0) both are
    // true, and b is +0 again.
    const Value result = a != b && aIsLess != greatest ? a : b;
    // unpack takes finite numbers only.
    if (Format::isInfinity(result))
        return result;
    // Without AH, FZ has already flushed denormal operands. So this matters for kind 2 with AH
    // set, where flushInputs leaves them alone unless FIZ is set and a denormal can get this far.
    const bool flushed = context.FZ && !alternate && !Format::isHalf;
    const Rounded<Format> packed = round<Format>(unpack<Format>(result), context.RMode,
                                                 flushed ? TinyResult::Flushed : TinyResult::Kept, context);
    raise(packed.exceptions, fpscrControlled);
    return packed.value;
}

template <class Format>
auto General<Format>::extreme(Value a, Value b, unsigned kind, bool fpscrControlled, bool greatest) -> Value
{
    // Has to come before the numbers are compared, since a flushed denormal counts as a zero of
    // its sign.
    flush(a, b, fpscrControlled);
    const Value nan = firstNaN<Format>({a, b});
    if (!nan)
        return extremeOfNumbers(a, b, kind, fpscrControlled, greatest);

    const bool several = Format::isNaN(a) && Format::isNaN(b);
    const bool signaling = Format::isSignalingNaN(nan);
    if (kind == 2 && !several && !signaling) {
        // The number wins over the infinity that stands for the NaN.
        const Value infinity = greatest ? Format::negated(Format::infinity) : Format::infinity;
        // Neither operand is a NaN now, so this recurses only once. For a maximum of a quiet NaN
        // and 5, -infinity is compared with 5, and 5 is the result.
        return Format::isNaN(a) ? extreme(infinity, b, kind, fpscrControlled, greatest) : extreme(a, infinity, kind, fpscrControlled, greatest);
    }
    // Any NaN, even a quiet one, is invalid here, and b is returned as it is, whether it is the
    // NaN or the number.
    if (kind == 1 && context.AH) {
        raise(InvalidOperation, fpscrControlled);
        return b;
    }
    raise(signaling ? InvalidOperation : 0, fpscrControlled);
    // Kind 0 never passes on the payload of an operand. If one is passed on, two NaNs with AH set
    // give a, even if only b is signalling.
    const bool asDefaultNaN = kind == 0 || context.DN || (kind == 2 && !fpscrControlled);
    return quieted<Format>(context, several && context.AH ? a : nan, asDefaultNaN);
}

// --- Estimates

template <class Format> bool General<Format>::flushEstimated(Value a, bool fpscrControlled)
{
    // Besides the answer, this may raise InputDenormal, so it should be called just once per
    // operation.
    if (!Format::isDenormal(a))
        return Format::isZero(a);
    const bool alternate = fpscrControlled && context.AH;
    const bool byMode = flushMode(fpscrControlled);
    if (byMode && !alternate && !Format::isHalf)
        raise(InputDenormal, fpscrControlled);
    // Half precision follows FZ16 alone. For the other formats AH or FIZ also make a denormal
    // count as 0, but without the exception that FZ raises above.
    return byMode || (fpscrControlled && !Format::isHalf && (context.AH || context.FIZ));
}

// The estimates have 8 bits after the point. With alternate handling single precision has 12 if the core can do that.
template <class Format> auto General<Format>::recipEstimate(Value a, bool fpscrControlled) -> Value
{
    const bool alternate = fpscrControlled && context.AH;
    const Value sign = Format::sign(a);
    if (Format::isNaN(a))
        return processNaN(a, fpscrControlled, !alternate);
    if (Format::isInfinity(a))
        return sign;
    // Has to come before the number is unpacked: a zero has no leading 1, and middle would be
    // meaningless.
    if (flushEstimated(a, fpscrControlled)) {
        raise(alternate ? 0 : DivideByZero);
        return sign | Format::infinity;
    }

    const Real x = unpack<Format>(a);
    // The result has the exponent 2 * bias - 1 - x.exponent. For half precision with bias 15, an
    // operand exponent of -1 gives 30, still finite, but -2 would give 31, which belongs to
    // infinity. Only very small denormals get here.
    if (x.exponent < -1) { // the reciprocal is too large
        const auto result
            = roundOverflow<Format>(x.sign, alternate || !fpscrControlled ? Rounding::TiesToEven : context.RMode);
        raise(alternate ? 0 : result.exceptions);
        return result.value;
    }
    // The same formula gives 0 or less for the largest operands, for half precision from the
    // exponent 29 on.
    const bool resultIsDenormal = x.exponent >= Format::largestExponent - 1;
    if (resultIsDenormal && (alternate || flushMode(fpscrControlled))) {
        raise(alternate ? 0 : FlushedBeforeRounding);
        return sign;
    }

    const bool extended = alternate && context.hasExtendedRecpEstimate && std::is_same_v<Format, SinglePrecision>;
    const int indexBits = extended ? 11 : 8;
    // Keeps the leading 1 and indexBits bits below it, and appends a 1 to get the middle of the
    // interval.
    const std::uint64_t middle = x.significand >> (63 - indexBits) << 1 | 1; // of the numbers with the same index
    // Divides with one bit more than needed, then rounds to nearest. For 1.0 middle is 513, the
    // quotient 1022 and the estimate 511; with the exponent bias - 1 that is 511/512.
    const std::uint64_t estimate = ((std::uint64_t{1} << (extended ? 26 : 19)) / middle + 1) / 2;
    return packedExactly(normalized(x.sign, 2 * Format::bias - 1 - x.exponent, estimate << (extended ? 51 : 55)));
}

template <class Format> auto General<Format>::rsqrtEstimate(Value a, bool fpscrControlled) -> Value
{
    const bool alternate = fpscrControlled && context.AH;
    if (Format::isNaN(a))
        return processNaN(a, fpscrControlled, !alternate);
    // Has to come before the test of the sign: -0 gives -infinity and DivideByZero, while other
    // negative numbers, -infinity among them, are invalid.
    if (flushEstimated(a, fpscrControlled)) {
        raise(alternate ? 0 : DivideByZero);
        return Format::sign(a) | Format::infinity;
    }
    if (Format::isNegative(a)) {
        raise(alternate ? 0 : InvalidOperation);
        return defaultNaN<Format>(context);
    }
    if (Format::isInfinity(a))
        return 0;

    const Real x = unpack<Format>(a);
    const bool extended = alternate && context.hasExtendedRecpEstimate && std::is_same_v<Format, SinglePrecision>;
    const int indexBits = extended ? 10 : 7;
    // The root needs an even power of 2. The bias is odd, so an odd stored exponent is an even
    // power; otherwise the significand is doubled and the halved exponent below makes up for it.
    const std::uint64_t middle = (x.significand >> (63 - indexBits) << 1 | 1) << (x.exponent & 1 ? 0 : 1);
    const std::uint64_t square = (std::uint64_t{1} << (extended ? 39 : 28)) / middle;
    std::uint64_t root = 0;
    // Finds the integer root of square from the top bit down, keeping each bit with which the root
    // squared doesn't exceed square. For 1.0 middle is 257, square 1044495 and root 1022, as 1023
    // * 1023 is 1046529.
    for (std::uint64_t digit = extended ? 1 << 13 : 1 << 9; digit; digit >>= 1) {
        if ((root | digit) * (root | digit) <= square)
            root |= digit;
    }
    const std::uint64_t estimate = (root + 1) / 2;
    // The estimate fills the word from its top bit, so normalized doesn't shift. For half
    // precision 4.0 has the exponent 17, and (45 - 1 - 17) / 2 is 13: 511/256 * 2^-2, just below
    // 0.5.
    return packedExactly(normalized(0, (3 * Format::bias - 1 - x.exponent) / 2, estimate << (extended ? 51 : 55)));
}

template <class Format> auto General<Format>::recipExponent(Value a) -> Value
{
    const Value sign = Format::sign(a);
    if (Format::isNaN(a))
        return processNaN(a, true, !context.AH);
    if (Format::isInfinity(a))
        return sign;
    // Denormals get the same result as zeros even if no mode flushes them. flushEstimated is asked
    // first because it may raise InputDenormal.
    if (flushEstimated(a, true) || Format::isDenormal(a))
        return sign | (Format::infinity - Format::implicitBit);
    // Inverts the exponent, and clears the fraction. In half precision 1.0 is 0x3C00, which gives
    // 0x4000 or 2.0.
    return sign | (~a & Format::infinity);
}

// --- Steps of Newton's iteration, in the arithmetic for vectors

template <class Format> auto General<Format>::step(Value a, Value b, bool ofSquareRoot) -> Value
{
    // Single and double precision always flush here, whatever FZ says; half precision follows
    // FZ16.
    const bool flushed = !Format::isHalf || context.FZ16;
    if (flushed) {
        if (!Format::isHalf && (Format::isDenormal(a) || Format::isDenormal(b)))
            raise(InputDenormal, false);
        flushDenormals<Format>(a, b);
    }
    if (Format::isNaN(a) || Format::isNaN(b))
        return processNaNs(a, b, false);
    // Multiplying these would be invalid. Instead the product counts as 0, which leaves 2, or 3 /
    // 2 for the square root, and nothing is raised. Operands are flushed by now, so infinity times
    // a flushed denormal is included.
    if (isInfinityTimesZero<Format>(a, b))
        return ofSquareRoot ? Format::oneAndAHalf : Format::two;

    // The parameter only carries the type of the arithmetic, which fixes flushing and rounding to
    // nearest when compiled. The product is rounded before the subtraction, so this isn't a fused
    // operation: 2 - a * b, or (3 - a * b) / 2.
    const auto compute = [&]<class Vector>(Vector) {
        const FloatingPointOperations &instance = *context.currentAdvSimd;
        const Value difference
            = Vector::sub(instance, ofSquareRoot ? Format::three : Format::two, Vector::mul(instance, a, b));
        return ofSquareRoot ? Vector::div(instance, difference, Format::two) : difference;
    };
    return flushed ? compute(Arithmetic<Format, true, Rounding::TiesToEven>())
                   : compute(Arithmetic<Format, false, Rounding::TiesToEven>());
}

// --- Between formats

template <class To, class From>
Rounded<To> convertPattern(const FloatingPointContext &context, typename From::Value a, Rounding rounding,
                           TinyResult tinyResult)
{
    using Value = typename To::Value;
    const Value sign = From::isNegative(a) ? To::signBit : 0;
    if constexpr (hasInfinity<From>) {
        if (From::isNaN(a)) {
            // A target without infinities has no NaNs either: a NaN becomes a zero of its sign,
            // and that is invalid even for a quiet one.
            const std::uint32_t exceptions = From::isSignalingNaN(a) || !hasInfinity<To> ? InvalidOperation : 0;
            if (!hasInfinity<To>)
                return {sign, exceptions};
            // The payload stays aligned to the top of the fraction. From single to half precision
            // 13 bits are lost: 0x7FC02000 becomes 0x7E01. Both shifts are compiled for every pair
            // of formats, so std::max keeps the unused count from being negative.
            constexpr int lost = From::fractionBits - To::fractionBits;
            const std::uint64_t fraction = lost > 0 ? From::fraction(a) >> std::max(lost, 0)
                                                    : std::uint64_t{From::fraction(a)} << std::max(-lost, 0);
            // The quiet bit also keeps a NaN whose remaining payload is 0 from turning into
            // infinity.
            return {quieted<To>(context, static_cast<Value>(sign | To::infinity | fraction), context.DN), exceptions};
        }
        if (From::isInfinity(a)) {
            if (!hasInfinity<To>)
                return roundOverflow<To>(From::isNegative(a), rounding);
            return {static_cast<Value>(sign | To::infinity), 0};
        }
    }
    Real x = unpack<From>(a);
    // Moves the exponent to the target's bias: 1.0 in single precision has 127, and 127 + 15 - 127
    // is 15 in half precision. The exponent of a zero is so low that it stays below all others.
    x.exponent += To::bias - From::bias;
    Rounded<To> result = round<To>(x, rounding, tinyResult, context);
    // Arithmetic on brain floats rounds to odd too, and overflows to infinity.
    if (hasInfinity<To> && rounding == Rounding::ToOdd && To::isInfinity(result.value))
        --result.value; // the largest finite number
    return result;
}

template <class To, class From>
typename To::Value convert(FloatingPointContext &context, typename From::Value a, Rounding rounding)
{
    // FZ16 doesn't apply to conversions.
    const std::uint32_t flushExceptions = From::isHalf ? 0 : flushInputs<From>(context, context.FZ, a);
    const TinyResult tinyResult = context.FZ && !To::isHalf ? TinyResult::Flushed : TinyResult::Kept;
    // Uses a as flushInputs left it, so the order matters.
    const Rounded<To> result = convertPattern<To, From>(context, a, rounding, tinyResult);
    if (const std::uint32_t exceptions = flushExceptions | result.exceptions)
        context.general->raiseException(exceptions, true);
    return result.value;
}

template <class From>
std::uint16_t convertToHalf(FloatingPointContext &context, typename From::Value a, Rounding rounding, bool ieeeHalf)
{
    return context.AHP && !ieeeHalf ? convert<AlternativeHalf, From>(context, a, rounding)
                                    : convert<HalfPrecision, From>(context, a, rounding);
}

template <class To> typename To::Value convertFromHalf(FloatingPointContext &context, std::uint16_t a, bool ieeeHalf)
{
    // Each half-precision number fits the wider formats exactly, so the rounding given here has no
    // effect.
    return context.AHP && !ieeeHalf ? convert<To, AlternativeHalf>(context, a, Rounding::TiesToEven)
                                    : convert<To, HalfPrecision>(context, a, Rounding::TiesToEven);
}

} // namespace

// GeneralOperations.inc has to undefine both macros, since they are defined anew for each format.
#define VALUE std::uint64_t
#define OPERATION(Result, name, parameters, ...) \
    Result GeneralOperations::name##F64 parameters \
    { \
        return General<DoublePrecision>(context).name(__VA_ARGS__); \
    }
#include "FloatingPoint/GeneralOperations.inc"
#define VALUE std::uint32_t
#define OPERATION(Result, name, parameters, ...) \
    Result GeneralOperations::name##F32 parameters \
    { \
        return General<SinglePrecision>(context).name(__VA_ARGS__); \
    }
#include "FloatingPoint/GeneralOperations.inc"
#define VALUE std::uint16_t
#define OPERATION(Result, name, parameters, ...) \
    Result GeneralOperations::name##F16 parameters \
    { \
        return General<HalfPrecision>(context).name(__VA_ARGS__); \
    }
#include "FloatingPoint/GeneralOperations.inc"

std::uint64_t GeneralOperations::convertF32ToF64(std::uint32_t a)
{
    return convert<DoublePrecision, SinglePrecision>(context, a, Rounding::TiesToEven);
}

std::uint64_t GeneralOperations::convertF16ToF64(std::uint16_t a, bool ieeeHalf)
{
    return convertFromHalf<DoublePrecision>(context, a, ieeeHalf);
}

std::uint32_t GeneralOperations::convertF16ToF32(std::uint16_t a, bool ieeeHalf)
{
    return convertFromHalf<SinglePrecision>(context, a, ieeeHalf);
}

std::uint32_t GeneralOperations::convertF64ToF32(std::uint64_t a, Rounding rounding)
{
    return convert<SinglePrecision, DoublePrecision>(context, a, rounding);
}

std::uint16_t GeneralOperations::convertF64ToF16(std::uint64_t a, Rounding rounding, bool ieeeHalf)
{
    return convertToHalf<DoublePrecision>(context, a, rounding, ieeeHalf);
}

std::uint16_t GeneralOperations::convertF32ToF16(std::uint32_t a, Rounding rounding, bool ieeeHalf)
{
    return convertToHalf<SinglePrecision>(context, a, rounding, ieeeHalf);
}

std::uint16_t GeneralOperations::convertF32ToBF16(std::uint32_t a, Rounding rounding)
{
    // With AH set the rounding argument is ignored.
    if (!context.AH)
        return convert<BFloat16, SinglePrecision>(context, a, rounding);
    // Alternate handling rounds to nearest, flushes on both sides, and reports nothing.
    flushDenormals<SinglePrecision>(a);
    // Tiny results are kept at first and flushed after rounding, so a number that rounds up to the
    // smallest normal one survives.
    std::uint16_t result
        = convertPattern<BFloat16, SinglePrecision>(context, a, Rounding::TiesToEven, TinyResult::Kept).value;
    flushDenormals<BFloat16>(result);
    return result;
}

// Flags outside exceptionFlags don't reach the core as flags; they only steer trapping and the
// deferred underflow.
void GeneralOperations::raiseException(std::uint32_t mask, bool trapAllowed)
{
    // The shift binds first: it puts the trap enables 8 bits up, where the mask tells which
    // exceptions may trap. With bit 0 of trapEnables set, a mask of 0x101 passes 0x100 as traps,
    // and without it 0.
    context.core.accumulateFpExceptions(mask & FloatingPointState::exceptionFlags,
                                        trapAllowed ? mask & context.trapEnables << 8 : 0);
    if (mask & UnderflowDespiteTrap)
        addCumulativeFlags(Underflow & FloatingPointState::exceptionFlags);
}

void GeneralOperations::addCumulativeFlags(std::uint32_t flags)
{
    // Flags are only added here, so raising one twice changes nothing.
    context.core.fpDeferred |= flags;
}
