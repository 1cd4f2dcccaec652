#include "FloatingPoint/FloatingPointContext.h"

#include "FloatingPoint/Operands.h"
#include "FloatingPoint/Round.h"

namespace {

// Converts the bits of a number from one format to another. The exceptions are returned, not raised.
template <class To, class From>
Rounded<To> convertPattern(const FloatingPointContext &context, typename From::Value a, Rounding rounding, TinyResult tinyResult)
{
    using Value = typename To::Value;
    const Value sign = From::isNegative(a) ? To::signBit : 0;
    if constexpr (hasInfinity<From>) {
        if (From::isNaN(a)) {
            const std::uint32_t exceptions = From::isSignalingNaN(a) || !hasInfinity<To> ? InvalidOperation : 0;
            if (!hasInfinity<To>)
                return {sign, exceptions};
            constexpr int lost = From::fractionBits - To::fractionBits;
            const std::uint64_t fraction = lost > 0 ? From::fraction(a) >> std::max(lost, 0) : std::uint64_t{From::fraction(a)} << std::max(-lost, 0);
            return {quieted<To>(context, static_cast<Value>(sign | To::infinity | fraction), context.DN), exceptions};
        }
        if (From::isInfinity(a)) {
            if (!hasInfinity<To>)
                return roundOverflow<To>(From::isNegative(a), rounding);
            return {static_cast<Value>(sign | To::infinity), 0};
        }
    }
    Real x = unpack<From>(a);
    x.exponent += To::bias - From::bias;
    Rounded<To> result = round<To>(x, rounding, tinyResult, context);
    // Rounding to odd has two users, which differ on overflow: arithmetic on BFloat16 gives infinity, as round() does, but conversions
    // (FCVTXN) give the largest finite number.
    if (hasInfinity<To> && rounding == Rounding::ToOdd && To::isInfinity(result.value))
        --result.value;
    return result;
}

template <class To, class From>
typename To::Value convert(FloatingPointContext &context, typename From::Value a, Rounding rounding)
{
    // FZ16 has no effect on conversions.
    const std::uint32_t flushExceptions = From::isHalf ? 0 : flushInputs<From>(context, context.FZ, a);
    const TinyResult tinyResult = context.FZ && !To::isHalf ? TinyResult::Flushed : TinyResult::Kept;
    const Rounded<To> result = convertPattern<To, From>(context, a, rounding, tinyResult);
    if (const std::uint32_t exceptions = flushExceptions | result.exceptions)
        context.raiseException(exceptions, true);
    return result.value;
}

// AHP selects the alternative format of half precision, which has no infinities and NaNs. It has no effect with ieeeHalf, for
// instructions that widen half precision to calculate with it.
template <class From>
std::uint16_t convertToHalf(FloatingPointContext &context, typename From::Value a, Rounding rounding, bool ieeeHalf)
{
    return context.AHP && !ieeeHalf ? convert<AlternativeHalf, From>(context, a, rounding) : convert<HalfPrecision, From>(context, a, rounding);
}

template <class To>
typename To::Value convertFromHalf(FloatingPointContext &context, std::uint16_t a, bool ieeeHalf)
{
    return context.AHP && !ieeeHalf ? convert<To, AlternativeHalf>(context, a, Rounding::TiesToEven) : convert<To, HalfPrecision>(context, a, Rounding::TiesToEven);
}

} // namespace

std::uint64_t FloatingPointContext::convertF32ToF64(std::uint32_t a)
{
    return convert<DoublePrecision, SinglePrecision>(*this, a, Rounding::TiesToEven);
}

std::uint64_t FloatingPointContext::convertF16ToF64(std::uint16_t a, bool ieeeHalf)
{
    return convertFromHalf<DoublePrecision>(*this, a, ieeeHalf);
}

std::uint32_t FloatingPointContext::convertF16ToF32(std::uint16_t a, bool ieeeHalf)
{
    return convertFromHalf<SinglePrecision>(*this, a, ieeeHalf);
}

std::uint32_t FloatingPointContext::convertF64ToF32(std::uint64_t a, Rounding rounding)
{
    return convert<SinglePrecision, DoublePrecision>(*this, a, rounding);
}

std::uint16_t FloatingPointContext::convertF64ToF16(std::uint64_t a, Rounding rounding, bool ieeeHalf)
{
    return convertToHalf<DoublePrecision>(*this, a, rounding, ieeeHalf);
}

std::uint16_t FloatingPointContext::convertF32ToF16(std::uint32_t a, Rounding rounding, bool ieeeHalf)
{
    return convertToHalf<SinglePrecision>(*this, a, rounding, ieeeHalf);
}

std::uint16_t FloatingPointContext::convertF32ToBF16(std::uint32_t a, Rounding rounding)
{
    if (!AH)
        return convert<BFloat16, SinglePrecision>(*this, a, rounding);
    // With alternate handling, the conversion rounds to nearest, flushes denormal operands and results, and raises no exception.
    flushDenormals<SinglePrecision>(a);
    std::uint16_t result = convertPattern<BFloat16, SinglePrecision>(*this, a, Rounding::TiesToEven, TinyResult::Kept).value;
    flushDenormals<BFloat16>(result);
    return result;
}
