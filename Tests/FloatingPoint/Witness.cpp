// Calculates right results for tests of floating point. Single and double precision are computed by the host, half precision in numbers
// of 113 bits; then the architecture's own rules are applied.

#include "Witness.h"

#include <bit>
#include <cmath>
#include <immintrin.h>

namespace {

// UFC and IDC depend on the modes, so they are added in applyFlush and applyRules. The
// computations before them report just the other four.
enum : std::uint32_t { IOC = 1, DZC = 2, OFC = 4, UFC = 8, IXC = 16, IDC = 128 };

// What IEEE 754 says about an operation without NaNs among its operands.
struct Computed {
    // Right-aligned in 64 bits, with the sign at the format's own sign bit.
    std::uint64_t pattern;
    std::uint32_t flags;
    // Both kinds are kept because AH decides which one counts: without it tininess is judged
    // before rounding, with it after.
    bool tinyBeforeRounding;
    bool tinyAfterRounding;
};

// Float is also __float128, for half precision. Sums and products are exact there: a product is a
// multiple of 2^-48 below 2^32, so even with an addend it needs about 81 of the 113 bits.
template <class Float> Float compute(Operation operation, Float a, Float b, Float c)
{
    switch (operation) {
    case Operation::Add: return a + b;
    case Operation::Sub: return a - b;
    case Operation::Mul: return a * b;
    case Operation::Div: return a / b;
    // The SSE instructions take the rounding mode from MXCSR and set its flags, which onHost
    // relies on.
    case Operation::Sqrt:
        if constexpr (std::is_same_v<Float, float>)
            return _mm_cvtss_f32(_mm_sqrt_ss(_mm_set_ss(a)));
        else // double is precise enough here: the root of a half-precision number is never near the middle between two such numbers
            return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(static_cast<double>(a))));
    // std::fma rounds once. A separate product and sum would round twice in single and double
    // precision, but in 113 bits nothing is lost.
    case Operation::MulAdd:
        if constexpr (sizeof(Float) <= 8)
            return std::fma(a, b, c);
        else
            return a * b + c;
    }
    return 0;
}

constexpr unsigned hostRounding(Rounding rounding)
{
    switch (rounding) {
    case Rounding::TowardsPlus: return _MM_ROUND_UP;
    case Rounding::TowardsMinus: return _MM_ROUND_DOWN;
    case Rounding::TowardsZero: return _MM_ROUND_TOWARD_ZERO;
    // MXCSR has just four rounding modes, so each mode not named above is computed as nearest with
    // ties to even.
    default:
        return _MM_ROUND_NEAREST;
    }
}

// Computes on the host with this rounding mode, and returns the flags that the host raises.
template <class Float>
Float onHost(unsigned rounding, unsigned &flags, Operation operation, std::array<Float, 3> operands)
{
    // volatile keeps the compiler from computing the result in advance or moving the operation
    // across the writes to MXCSR.
    volatile Float a = operands[0], b = operands[1], c = operands[2];
    const unsigned saved = _mm_getcsr();
    // Writes the whole register: exceptions are masked, flags of earlier operations are cleared,
    // and the host's own flushing of denormals is off.
    _mm_setcsr(_MM_MASK_MASK | rounding);
    volatile Float result = compute<Float>(operation, a, b, c);
    // Has to be read before the old value is restored, which overwrites the flags.
    flags = _mm_getcsr() & _MM_EXCEPT_MASK;
    _mm_setcsr(saved);
    return result;
}

// For operands that aren't NaNs. They can be infinite.
template <class Format>
Computed computeFinite(Operation operation, Rounding rounding, std::array<typename Format::Value, 3> operands)
{
    using Float = std::conditional_t<sizeof(typename Format::Value) == 8, double, float>;
    std::array<Float, 3> values;
    for (int i = 0; i < 3; ++i)
        values[i] = std::bit_cast<Float>(operands[i]);
    unsigned flags, truncatedFlags;
    const Float result = onHost(hostRounding(rounding), flags, operation, values);
    // Truncation never increases a magnitude, so this second result is below the smallest normal
    // number exactly if the unrounded one is. The result above may already have been rounded up to
    // it.
    const Float truncated = onHost(_MM_ROUND_TOWARD_ZERO, truncatedFlags, operation, values);

    const Float smallestNormal = std::bit_cast<Float>(Format::implicitBit);
    const bool inexact = flags & _MM_EXCEPT_INEXACT;
    // An exact zero isn't tiny, but a zero that is inexact is. For tininess after rounding the
    // host's underflow flag is needed as well: (1 - 2^-24) * 2^-126 gives the smallest normal
    // number in single precision, but with an unlimited exponent it would have stayed below, and
    // x86 reports that. An exact denormal raises no such flag and is found by the comparison.
    return {
        std::bit_cast<typename Format::Value>(result),
        (flags & _MM_EXCEPT_INVALID ? IOC : 0u) | (flags & _MM_EXCEPT_DIV_ZERO ? DZC : 0u)
            | (flags & _MM_EXCEPT_OVERFLOW ? OFC : 0u) | (inexact ? IXC : 0u),
        std::fabs(truncated) < smallestNormal && (truncated != 0 || inexact),
        (std::fabs(result) < smallestNormal && (result != 0 || inexact)) || flags & _MM_EXCEPT_UNDERFLOW,
    };
}

// Rounds an exact number to the format: searches the two neighbours among all numbers of the format, and compares their distances.
template <class Format> Computed roundBySearch(__float128 exact, Rounding rounding)
{
    using Value = typename Format::Value;
    // Only a division tells -0 from 0: 1 / -0 is negative.
    const bool negative = exact < 0 || (exact == 0 && 1 / exact < 0);
    const __float128 magnitude = negative ? -exact : exact;
    const std::uint64_t sign = negative ? Format::signBit : 0;

    // Patterns without sign are ordered like their values, so they can be searched as integers.
    // The value of below is at most the magnitude and above is beyond it. middle never reaches
    // infinity, so valueOf gets finite patterns here.
    std::uint64_t below = 0, above = Format::infinity;
    while (above - below > 1) {
        const std::uint64_t middle = (below + above) / 2;
        (valueOf<Format>(static_cast<Value>(middle)) <= magnitude ? below : above) = middle;
    }
    const __float128 lower = valueOf<Format>(static_cast<Value>(below));
    // An exact result, zero included, needs no rounding and raises nothing.
    if (lower == magnitude)
        return {sign | below, 0, false, false};
    // If the number is above the largest of the format, the upper neighbour is the one that would follow if the exponent had no limit.
    const __float128 distance = above == Format::infinity ? lower - valueOf<Format>(static_cast<Value>(below - 1))
                                                          : valueOf<Format>(static_cast<Value>(above)) - lower;
    // The position between the neighbours, from 0 to 1, or 1 and more beyond the format's range.
    // For 65520 in half precision lower is 65504 and distance 32, so part is 0.5; below (0x7BFF)
    // is odd, and the tie goes up to infinity.
    const __float128 part = (magnitude - lower) / distance;
    bool up = false;
    switch (rounding) {
    case Rounding::TiesToEven: up = part > 0.5 || (part == 0.5 && below & 1); break;
    case Rounding::TiesAway: up = part >= 0.5; break;
    case Rounding::TowardsPlus: up = !negative; break;
    case Rounding::TowardsMinus: up = negative; break;
    case Rounding::TowardsZero: break;
    // Goes up from an even pattern to the odd one above. The largest number is odd and would stay,
    // so part >= 1 is what sends an overflow to infinity.
    case Rounding::ToOdd: up = !(below & 1) || part >= 1; break;
    }
    // Rounding towards zero gives the largest number rather than infinity, but part >= 1 still
    // counts it as an overflow.
    const bool overflow = part >= 1 || (up && above == Format::infinity);
    return {sign | (up ? above : below), IXC | (overflow ? OFC : 0u), false, false};
}

template <class Format> Computed roundExact(__float128 exact, Rounding rounding)
{
    Computed result = roundBySearch<Format>(exact, rounding);
    const __float128 magnitude = exact < 0 ? -exact : exact;
    const __float128 smallestNormal = valueOf<Format>(Format::implicitBit);
    // Zero is excluded: it is exact, not tiny.
    result.tinyBeforeRounding = magnitude != 0 && magnitude < smallestNormal;
    // Whether the result is tiny after rounding is decided as if the exponent had no lower limit. So a multiple in the normal range is
    // rounded.
    if (result.tinyBeforeRounding) {
        // Sixteen times the number has the same digits, but from half the smallest normal number
        // on it is rounded with full precision. In half precision to nearest, 2^-14 - 2^-25 rounds
        // to 2^-14, yet its multiple fits exactly and stays below 2^-10, so it is tiny. 2^-14 -
        // 2^-26 has a multiple that rounds to 2^-10, so it isn't.
        const std::uint64_t multiple = roundBySearch<Format>(exact * 16, rounding).pattern;
        result.tinyAfterRounding = magnitude < smallestNormal / 2
                                   || valueOf<Format>(Format::magnitude(static_cast<typename Format::Value>(multiple)))
                                          < 16 * smallestNormal;
    }
    return result;
}

// Half precision isn't computed in the host's float: the result is found exactly, or in 113 bits,
// and then rounded once by search.
template <>
Computed computeFinite<HalfPrecision>(Operation operation, Rounding rounding, std::array<std::uint16_t, 3> operands)
{
    std::array<__float128, 3> values;
    for (int i = 0; i < 3; ++i)
        values[i] = valueOf<HalfPrecision>(operands[i]);
    unsigned flags;
    // The mode matters here for the sign of an exact zero: x - x is -0 when rounding down and +0
    // otherwise. The rounding to the format comes later.
    const __float128 exact
        = onHost(rounding == Rounding::TowardsMinus ? _MM_ROUND_DOWN : _MM_ROUND_NEAREST, flags, operation, values);
    // True just for a NaN. No operand is one, so the operation itself was invalid.
    if (exact != exact)
        return {HalfPrecision::defaultNaN, IOC, false, false};
    // Finite results stay far below this limit: the largest quotient, 65504 / 2^-24, is about
    // 1.1e12.
    if (exact > 1e30 || exact < -1e30) { // infinite
        // Infinity divided by zero is an exact infinity and raises nothing. 0 / 0 was a NaN and
        // has returned above.
        const bool fromZero = operation == Operation::Div && HalfPrecision::isZero(operands[1])
                              && !HalfPrecision::isInfinity(operands[0]);
        return {static_cast<std::uint64_t>(exact < 0 ? 0xFC00 : 0x7C00), fromZero ? DZC : 0u, false, false};
    }
    return roundExact<HalfPrecision>(exact, rounding);
}

// Replaces a tiny result by zero if the modes say so, and sets the underflow flag.
template <class Format> WitnessResult applyFlush(const Computed &computed, const FpModes &modes)
{
    const bool tiny = modes.AH ? computed.tinyAfterRounding : computed.tinyBeforeRounding;
    // Flushing keeps the sign. Without AH it reports underflow but drops inexact; with AH it
    // reports both.
    if (tiny && modes.flush)
        return {computed.pattern & Format::signBit, (computed.flags & ~IXC) | UFC | (modes.AH ? IXC : 0u)};
    // An exact denormal raises no underflow.
    return {computed.pattern, computed.flags | (tiny && computed.flags & IXC ? UFC : 0u)};
}

template <class Format> bool isInvalidProduct(typename Format::Value a, typename Format::Value b)
{
    return (Format::isInfinity(a) && Format::isZero(b)) || (Format::isZero(a) && Format::isInfinity(b));
}

// The order of the steps matters: denormals are counted before they are flushed, flushing comes
// before the test for an invalid product, and NaNs are settled before anything is computed.
template <class Format>
WitnessResult applyRules(Operation operation, const FpModes &modes, std::array<typename Format::Value, 3> operands)
{
    using Value = typename Format::Value;
    // The array has three places whatever the operation, so the unused ones mustn't count as NaNs
    // or denormals.
    const int count = operation == Operation::MulAdd ? 3 : operation == Operation::Sqrt ? 1 : 2;
    const Value defaultNaN = Format::defaultNaN | (modes.AH ? Format::signBit : 0);
    std::uint32_t flags = 0;

    int nans = 0, denormals = 0;
    bool signaling = false;
    for (int i = 0; i < count; ++i) {
        nans += Format::isNaN(operands[i]);
        signaling |= Format::isSignalingNaN(operands[i]);
        denormals += Format::isDenormal(operands[i]);
    }

    // With AH, FIZ (FZ16 for half precision) decides whether denormal operands count as 0. Without AH, FZ does so, too.
    const bool flushInputs = Format::isHalf ? modes.flush : modes.FIZ || (modes.flush && !modes.AH);
    // Without AH the flag says that an operand was flushed by FZ. With AH it says that a denormal
    // was used as it is, and a NaN among the operands suppresses it.
    if (denormals && !Format::isHalf && (modes.AH ? !modes.FIZ && !nans : modes.flush))
        flags |= IDC;
    // A denormal becomes a zero of its sign. Thus a flushed denormal times infinity is an invalid
    // product.
    if (flushInputs) {
        for (Value &operand : operands)
            operand = Format::isDenormal(operand) ? Format::sign(operand) : operand;
    }
    const auto [a, b, c] = operands;

    if (nans) {
        if (signaling)
            flags |= IOC;
        else if (operation == Operation::MulAdd && isInvalidProduct<Format>(a, b) && !modes.AH)
            return {defaultNaN, flags | IOC};
        // Comes after the flags are set: DN replaces the NaN but still reports a signalling one.
        if (modes.DN)
            return {defaultNaN, flags};
        std::array<Value, 3> order = {a, b, 0};
        if (count == 1)
            order = {a, 0, 0};
        // Without AH the addend is looked at before the factors. With AH and several NaNs the
        // operands count in their own order.
        if (count == 3)
            order = modes.AH && nans > 1 ? std::array{a, b, c} : std::array{c, a, b};
        for (const Value operand : order) {
            // A signalling NaN goes before quiet ones, except with AH and several NaNs, where the
            // first one is taken. For 0x7FC00001 and 0x7F800002 the result is 0x7FC00002 without
            // AH and 0x7FC00001 with it.
            if (Format::isNaN(operand) && (Format::isSignalingNaN(operand) || !signaling || (modes.AH && nans > 1)))
                return {static_cast<Value>(operand | Format::quietBit), flags};
        }
    }

    const Computed computed = computeFinite<Format>(operation, modes.rounding, {a, b, c});
    // The host's pattern is replaced, because the default NaN of x86 is negative whatever the
    // modes are.
    if (computed.flags & IOC)
        return {defaultNaN, flags | IOC};
    const WitnessResult result = applyFlush<Format>(computed, modes);
    return {result.pattern, result.flags | flags};
}

} // namespace

// The factors are doubles, which end at 2^1023, while __float128 reaches much further. Steps of
// 1000 keep each factor a normal double, so the scaling is exact: 2^-1074 is applied as 2^-1000
// and 2^-74.
__float128 timesPowerOfTwo(__float128 value, int exponent)
{
    for (; exponent > 1000; exponent -= 1000)
        value *= std::ldexp(1.0, 1000);
    for (; exponent < -1000; exponent += 1000)
        value *= std::ldexp(1.0, -1000);
    return value * std::ldexp(1.0, exponent);
}

// Exact for each format, as a mantissa of 53 bits fits a double. The sign is multiplied in, so
// that -0 stays -0.
template <class Format> __float128 valueOf(typename Format::Value pattern)
{
    const double sign = Format::isNegative(pattern) ? -1 : 1;
    if (Format::isNaN(pattern))
        return std::nan("");
    if (Format::isInfinity(pattern))
        return sign * HUGE_VAL;
    const int exponent = Format::exponent(pattern);
    const double mantissa
        = static_cast<double>(Format::fraction(pattern)) + (exponent ? static_cast<double>(Format::implicitBit) : 0);
    // Denormals have exponent 0 but the scale of exponent 1, and no implicit bit. In half
    // precision 0x0001 is 1 * 2^(1 - 15 - 10) = 2^-24, and 0x3C00 is 1024 * 2^-10 = 1.
    return timesPowerOfTwo(sign * mantissa, std::max(exponent, 1) - Format::bias - Format::fractionBits);
}

// For results that the caller has computed exactly. Of the modes just rounding, flush and AH
// matter; the rules for operands aren't applied.
template <class Format> WitnessResult roundAsWitness(__float128 exact, const FpModes &modes)
{
    return applyFlush<Format>(roundExact<Format>(exact, modes.rounding), modes);
}

WitnessInteger integerAsWitness(__float128 exact, Rounding rounding)
{
    // Converting a number that __int128 can't hold is undefined, so magnitudes are cut to 2^100.
    // That is still beyond 64 bits, so the caller can see that it doesn't fit.
    const __float128 limit = timesPowerOfTwo(1, 100);
    const bool negative = exact < 0;
    const __float128 magnitude = std::min(negative ? -exact : exact, limit);
    auto integer = static_cast<__int128>(magnitude);
    const __float128 part = magnitude - integer;
    // Rounds the magnitude, so the two directed modes depend on the sign. -2.5 gives -2 with ties
    // to even, -3 with ties away or towards minus, and -2 towards plus.
    if (part != 0) {
        const bool away
            = rounding == Rounding::TowardsPlus ? !negative : rounding == Rounding::TowardsMinus && negative;
        const bool nearer = part > 0.5 || (part == 0.5 && (rounding == Rounding::TiesAway || integer & 1));
        integer += away || (nearer && (rounding == Rounding::TiesToEven || rounding == Rounding::TiesAway));
    }
    return {negative ? -integer : integer, part != 0};
}

template <class Format>
WitnessResult witness(Operation operation, const FpModes &modes, std::array<typename Format::Value, 3> operands)
{
    WitnessResult result = applyRules<Format>(operation, modes, operands);
    // With alternate handling (AH), an invalid operation or a division by zero suppresses the flag for denormal operands.
    if (modes.AH && result.flags & (IOC | DZC))
        result.flags &= ~IDC;
    return result;
}

// The templates are defined in this file, so the formats that tests use have to be instantiated
// here. BFloat16 gets rounding and values below, but no operations.
template WitnessResult witness<DoublePrecision>(Operation, const FpModes &, std::array<std::uint64_t, 3>);
template WitnessResult witness<SinglePrecision>(Operation, const FpModes &, std::array<std::uint32_t, 3>);
template WitnessResult witness<HalfPrecision>(Operation, const FpModes &, std::array<std::uint16_t, 3>);
#define FORMAT(Format) \
    template WitnessResult roundAsWitness<Format>(__float128, const FpModes &); \
    template __float128 valueOf<Format>(Format::Value);
FORMAT(DoublePrecision)
FORMAT(SinglePrecision)
FORMAT(HalfPrecision)
FORMAT(BFloat16)
