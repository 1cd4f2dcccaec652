/*
 * Executes a guest's vector instructions on floating-point numbers with the host's AVX2, FMA and
 * F16C instructions, for operands whose results the host is sure to get right.
 * findFasterFloatRoutine chooses a routine by comparing the address of the general one and by the
 * element size, and gives a null pointer where there is none. The routines share one path: load
 * the operands as full registers, test their patterns, calculate behind a barrier, test the
 * results where needed, and store them with finish. Until finish they only read from the core, so
 * that isUnfinished can hand the untouched instruction to the general routine. The format types
 * hide that halves are calculated as eight singles in 32 bytes, while singles and doubles are used
 * as they are.
 */
#include "CodeGen/VectorRegisters.h"

#include "FloatingPoint/Rounding.h"

#include <array>
#include <bit>
#include <cstdint>
#include <immintrin.h>
#include <utility>

// Fast routines for vectors of floating-point numbers that are zeros or normal ones, and stay so: for them the host's arithmetic is right
// whenever the guest rounds to nearest, and raises the same flags. All others are left to the general routines.

#pragma GCC target("avx2,fma,f16c")

namespace {

using enum VectorTwoSource;

// isUnfinished: what a routine returns if it has changed nothing, and the general one must execute the instruction
constexpr std::uint32_t flushHalfToZero = 1u << 19, isUnfinished = 1;

template <class Element, unsigned bytes = bytesOfRegister>
using Vector [[gnu::vector_size(bytes)]] = Element;

// Adds, and rounds inexact sums to odd: rounding them once more, to half as many bits, then gives the same as rounding once.
template <class Integers, class Numbers>
Numbers addToOdd(Numbers a, Numbers b)
{
    // The sum is rounded to nearest, and "lost" is then exactly what that rounding dropped: ofB is
    // the part of b that arrived in the sum, and what a and b miss of their parts is added up.
    // This holds only while the host rounds to nearest and nothing overflows, and the compiler
    // must not simplify the expression as if it were algebra.
    const Numbers sum = a + b, ofB = sum - a, lost = (a - (sum - ofB)) + (b - ofB);
    // Exact sums stay as they are. Inexact ones with a last bit of one are odd already, so that
    // only the even ones have to move to their neighbour on the other side of the exact value.
    const Integers pattern = Integers(sum), isEven = (lost != 0) & ((pattern & 1) == 0);
    // A pattern counts up with the magnitude, whatever the sign is. If the lost part has the sign
    // of the sum, the magnitude is too small and the pattern grows by one; if the signs differ,
    // the comparison gives -1, and "| 1" leaves it so.
    const Integers step = ((Integers(lost) ^ pattern) < 0) | 1; // -1 where the sum is too large
    return Numbers(pattern + (isEven & step));
}

// --- The formats: their patterns, and the numbers that the host calculates with

// A format that the host has itself, in vectors of 16 bytes.
template <class ValueOf, class IntegerOf, class NumberOf, unsigned bitsOfFraction>
struct HostFormat {
    using Value = ValueOf;
    using Integer = IntegerOf;
    using Number = NumberOf;
    static constexpr unsigned fractionBits = bitsOfFraction, bytes = 16;
    // For singles this is 0x01000000, twice the pattern 0x00800000. The range checks work with
    // doubled patterns, as doubling pushes the sign out.
    static constexpr Value smallestTwice = Value{2} << fractionBits; // the smallest normal pattern, twice
    using Numbers [[gnu::vector_size(16)]] = Number;
    using Integers [[gnu::vector_size(16)]] = Integer;

    // The bits are only seen as another type: nothing is converted and no flag is raised, unlike
    // with Halves.
    static Numbers fromPatterns(RegisterHalves patterns) { return Numbers(patterns); }
    static RegisterHalves toPatterns(Numbers numbers) { return RegisterHalves(numbers); }
    static RegisterHalves toElements(Integers integers) { return RegisterHalves(integers); }
};

struct Singles : HostFormat<std::uint32_t, std::int32_t, float, 23> {
    // The product isn't rounded before the sum, as the guest's multiply-add instructions require.
    static Numbers multiplyAdd(Numbers n, Numbers m, Numbers added) { return _mm_fmadd_ps(n, m, added); }
    static Numbers squareRoot(Numbers n) { return _mm_sqrt_ps(n); }
    // The mode is a template argument because the instruction takes it as an immediate. It may
    // include _MM_FROUND_NO_EXC, which keeps the inexact flag from being raised.
    template <int mode>
    static Numbers round(Numbers n) { return _mm_round_ps(n, mode); }
};

struct Doubles : HostFormat<std::uint64_t, std::int64_t, double, 52> {
    static Numbers multiplyAdd(Numbers n, Numbers m, Numbers added) { return _mm_fmadd_pd(n, m, added); }
    static Numbers squareRoot(Numbers n) { return _mm_sqrt_pd(n); }
    template <int mode>
    static Numbers round(Numbers n) { return _mm_round_pd(n, mode); }
};

// The host calculates with singles, which have more than twice as many bits: to round their results once more does no harm.
struct Halves {
    using Value = std::uint16_t;
    using Integer = std::int32_t;
    using Number = float;
    // Eight halves of a 16-byte register become eight singles in 32 bytes. The fraction bits are
    // those of the pattern in the register, not those of the singles used for calculating.
    static constexpr unsigned fractionBits = 10, bytes = 32;
    static constexpr Value smallestTwice = Value{2} << fractionBits;
    using Numbers [[gnu::vector_size(32)]] = float;
    using Integers [[gnu::vector_size(32)]] = std::int32_t;

    // Each half is exactly a single, so nothing is rounded here. Denormal halves become normal
    // singles.
    static Numbers fromPatterns(RegisterHalves patterns) { return _mm256_cvtph_ps(__m128i(patterns)); }
    // This is the second rounding, from the single to the half, and it raises flags like a
    // calculation. The direction is fixed here and doesn't follow the host's current mode.
    static RegisterHalves toPatterns(Numbers numbers) { return RegisterHalves(_mm256_cvtps_ph(numbers, _MM_FROUND_TO_NEAREST_INT)); }
    static RegisterHalves toElements(Integers integers)
    {
        // Packing works within each 16-byte lane, which gives the 8-byte parts A A B B. The
        // permutation by 8 takes parts 0 and 2, so that A B are in the lower half. Values must fit
        // into 16 signed bits, or they are saturated; masks of 0 and -1 do.
        const __m256i packed = _mm256_packs_epi32(__m256i(integers), __m256i(integers));
        return RegisterHalves(_mm256_castsi256_si128(_mm256_permute4x64_epi64(packed, 8)));
    }
    // Rounding to a single and then to a half only goes wrong if the first rounding has made the sum exactly the middle between two halves.
    // Sums that look like this are calculated once more, and rounded to odd.
    static Numbers multiplyAdd(Numbers n, Numbers m, Numbers added)
    {
        // A single has 23 bits of fraction and a half 10, so the conversion drops 13 bits: 0x1FFF
        // covers them, and 0x1000 alone is the middle.
        constexpr std::int32_t lostBits = 0x1FFF, middle = 0x1000;
        const Numbers sum = _mm256_fmadd_ps(n, m, added);
        const __m256i isMiddle = __m256i((Integers(sum) & lostBits) == middle);
        // The product of two halves has at most 22 significant bits and is exact as a single, so
        // only the addition rounds. Example: a sum slightly above 1 + 2^-11 is rounded to
        // 0x3F801000, which the conversion would round to even, to 1. Rounded to odd it is
        // 0x3F801001, and becomes 1 + 2^-10, as it must. Recalculating the other elements along
        // with it does no harm.
        return _mm256_testz_si256(isMiddle, isMiddle) ? sum : addToOdd<Integers>(n * m, added);
    }
    static Numbers squareRoot(Numbers n) { return _mm256_sqrt_ps(n); }
    template <int mode>
    static Numbers round(Numbers n) { return _mm256_round_ps(n, mode); }
};

template <class Format>
auto all(typename Format::Number number)
{
    typename Format::Numbers numbers;
    for (unsigned i = 0; i < Format::bytes / sizeof number; ++i)
        numbers[i] = number;
    return numbers;
}

// Puts the biased exponent directly into a pattern with an empty fraction: for singles, 60 gives
// 187 << 23, or 0x5D800000. There is no check, so the exponent must be that of a normal number:
// -126 to 127 for singles and halves, -1022 to 1023 for doubles.
template <class Format>
auto powerOfTwo(int exponent)
{
    return all<Format>(std::bit_cast<typename Format::Number>(static_cast<typename Format::Integer>(
        std::is_same_v<Format, Doubles> ? std::uint64_t(exponent + 1023) << 52 : std::uint64_t(exponent + 127) << 23)));
}

// The pattern of -0.0 has just the sign bit set, so this keeps the sign bits and clears the rest.
template <class Format>
auto signsOf(typename Format::Numbers n)
{
    using Integers = typename Format::Integers;
    return Integers(n) & Integers(all<Format>(-0.0));
}

// Clears the sign by an exclusive or with itself. As it works on bits, it raises no flags, and
// turns -0 into +0.
template <class Format>
auto magnitudes(typename Format::Numbers n)
{
    using Integers = typename Format::Integers;
    return typename Format::Numbers(Integers(n) ^ signsOf<Format>(n));
}

// --- With which numbers the host calculates like the guest

bool areAllOnes(RegisterHalves mask) { return _mm_test_all_ones(__m128i(mask)); }

// Masks of halves are 32 bytes wide as they belong to singles, the others 16; each size needs its
// own test instruction.
template <class Integers>
bool areOnes(Integers mask)
{
    if constexpr (sizeof mask == 32)
        return _mm256_testc_si256(__m256i(mask), _mm256_set1_epi32(-1));
    else
        return areAllOnes(RegisterHalves(mask));
}

// Whether numbers are in a range, from "first" up to but without "last". Their patterns are doubled, which drops the sign.
template <class Value, unsigned bytes = bytesOfRegister>
auto areWithin(Vector<Value, bytes> twice, Value first, Value last)
{
    using Signed = std::make_signed_t<Value>;
    // The host compares integers only as signed ones. Adding the bias moves "first" to the lowest
    // signed value, and sums wrap around, so that one comparison checks both ends.
    constexpr Value top = Value{1} << (8 * sizeof(Value) - 1);
    // Example for singles from 0x01000000 up to 0xFF000000: the bias is 0x7F000000 and the limit
    // 0x7E000000. The first pattern becomes 0x80000000, which is the least; 0xFF000000 becomes the
    // limit itself and is refused; 0 becomes 0x7F000000, above the limit, and is refused as well.
    const Value bias = top - first, limit = last + bias;
    return Vector<Signed, bytes>(Vector<Signed, bytes>(twice + bias) < static_cast<Signed>(limit));
}

// Ones for numbers that are zero or normal. Halves may also be denormal: the host calculates with singles, as which they are normal.
template <class Format>
RegisterHalves isOrdinary(RegisterHalves patterns)
{
    using Value = typename Format::Value;
    if constexpr (std::is_same_v<Format, Halves>) {
        // Infinities and NaNs have all of these bits set. No other half has.
        constexpr Value exponent = 0x7C00;
        return RegisterHalves((Vector<Value>(patterns) & exponent) != exponent);
    } else {
        const auto twice = Vector<Value>(patterns) << 1;
        // The negated bound is the doubled pattern of infinity, 0xFF000000 for singles, so
        // infinities and NaNs are outside. Denormals are below the range, and so is zero, which is
        // why it has a test of its own.
        return RegisterHalves(areWithin<Value>(twice, Format::smallestTwice, -Format::smallestTwice)) | RegisterHalves(twice == 0);
    }
}

// The masks are joined first, so that one test covers the operands. It looks at the whole
// register, which is right because short vectors are repeated in it.
template <class Format, class... Patterns>
bool areOrdinary(Patterns... patterns) { return areAllOnes((isOrdinary<Format>(patterns) & ...)); }

// Whether all results are certainly the guest's. The smallest normal number isn't, as it may have been rounded up from a tiny one, and
// zeros only are where "mayBeZero" has ones.
template <class Format>
bool areOrdinaryResults(typename Format::Numbers results, typename Format::Integers mayBeZero)
{
    constexpr bool ofHalves = std::is_same_v<Format, Halves>; // results are singles here: none is so small that it becomes zero
    using Value = std::conditional_t<ofHalves, std::uint32_t, typename Format::Value>;
    // For halves this is twice 0x38800001, the next single above 2^-14, the smallest normal half.
    // For singles it is 0x02000000, which stands for 2^-125: the whole lowest exponent is left to
    // the general routine.
    constexpr Value smallest = ofHalves ? Value{0x71000002} : Value{4} << Format::fractionBits;
    // For halves the end is twice the pattern of 65504, the greatest half, so a result that passes
    // can't be rounded up to infinity. For the others it is the doubled pattern of infinity.
    constexpr Value tooLarge = ofHalves ? Value{0x8EFFC000} : -(Value{2} << Format::fractionBits);
    const auto twice = Vector<Value, Format::bytes>(results) << 1;
    using Integers = typename Format::Integers;
    // Zeros lie outside the range, and are accepted separately. Singles and doubles have a zero
    // refused where mayBeZero doesn't allow it, even if it is exact: that costs time, but not
    // correctness.
    return areOnes(Integers(areWithin<Value, Format::bytes>(twice, smallest, tooLarge)) | (Integers(twice == 0) & (ofHalves ? ~Integers{} : mayBeZero)));
}

// The compiler doesn't know that calculations raise flags. This keeps it from making them before the operands are checked.
RegisterHalves checked(RegisterHalves patterns)
{
    // The empty statement claims to change the register, so the compiler must take the value as a
    // new one. Whatever is calculated from it then stays behind the branch that leads here.
    asm volatile("" : "+x"(patterns));
    return patterns;
}

// For halves, the conversion to singles comes after the barrier, too.
template <class Format>
auto checkedNumbers(RegisterHalves patterns) { return Format::fromPatterns(checked(patterns)); }

// Whether the guest's inexact flag is set already
bool isInexact(const CoreState &core)
{
    // The same flag is bit 4 of the guest's status and bit 5 of the host's. This looks only at the
    // two words in the core, not at the host's register.
    constexpr std::uint32_t ofGuest = 1u << 4, ofHost = 1u << 5;
    return core.fpscrStatus & ofGuest || core.hostStatus & ofHost;
}

// The host's modes, and the flags that calculations have raised
std::uint32_t readHostStatus()
{
    std::uint32_t status;
    // Being volatile, this reads the register anew on each call, and keeps its order among the
    // other volatile statements, such as those in checked. Ordinary calculations can still move
    // across it.
    asm volatile("vstmxcsr %0" : "=m"(status));
    return status;
}

// --- Operands. The host always calculates with whole registers: short vectors are repeated, so that nothing beside them raises flags.

RegisterHalves repeated(const std::byte *from, unsigned bytes)
{
    switch (bytes) {
    case bytesOfRegister: return loadAs<RegisterHalves>(from);
    // Adding a single number to a vector of zeros puts it into all elements. These are integers,
    // so no flags are raised.
    case 8: return RegisterHalves{} + loadAs<std::uint64_t>(from);
    case 4: return RegisterHalves(Vector<std::uint32_t>{} + loadAs<std::uint32_t>(from));
    // Two bytes: a single half or BFloat16.
    default: return RegisterHalves(Vector<std::uint16_t>{} + loadAs<std::uint16_t>(from));
    }
}

template <class Format>
unsigned bytesOf(const VectorOperands &operands) { return operands.count * sizeof(typename Format::Value); }

template <class Format>
RegisterHalves loadSource(CoreState &core, const VectorOperands &operands, unsigned place)
{
    return repeated(vectorAt(core, place), bytesOf<Format>(operands));
}

// This and the tests below compare numbers of the enumeration, and so depend on the order in which
// it declares its operations.
constexpr bool isComplex(VectorTwoSource operation) { return operation >= ComplexMultiplyAdd0 && operation <= ComplexAdd270; }

template <class Format, VectorTwoSource operation>
RegisterHalves loadSecond(CoreState &core, const VectorOperands &operands)
{
    if (operands.second != VectorOperands::Element)
        return loadSource<Format>(core, operands, operands.m);
    // The index of a complex element counts pairs. With singles, index 1 starts at byte 8 and
    // takes 8 bytes; for other operations it starts at byte 4 and takes 4.
    constexpr unsigned bytes = sizeof(typename Format::Value) * (isComplex(operation) ? 2 : 1);
    return repeated(vectorAt(core, operands.m) + static_cast<unsigned>(operands.index) * bytes, bytes);
}

// The last step of a routine that succeeds. It is where the core's registers are written, so the
// checks must be done before it is called; 0 tells that the instruction has been executed.
template <class Format>
std::uint32_t finish(CoreState &core, const VectorOperands &operands, RegisterHalves result, unsigned bytes)
{
    storeResult(core, operands, result, bytes);
    return 0;
}

// --- Two sources

template <class Format, VectorTwoSource operation>
auto calculate(typename Format::Numbers d, typename Format::Numbers n, typename Format::Numbers m)
{
    using Numbers = typename Format::Numbers;
    using Integers = typename Format::Integers;
    // Comparisons give masks as integers, the other operations numbers. Only the two operations
    // that multiply and accumulate read d.
    if constexpr (operation == Add) return n + m;
    if constexpr (operation == Subtract) return n - m;
    if constexpr (operation == Multiply || operation == MultiplyExtended) return n * m;
    if constexpr (operation == Divide) return n / m;
    if constexpr (operation == MultiplyAdd) return Format::multiplyAdd(n, m, d);
    // Negating a factor is exact, so d - n * m is still rounded just once.
    if constexpr (operation == MultiplySubtract) return Format::multiplyAdd(-n, m, d);
    if constexpr (operation == AbsoluteDifference) return magnitudes<Format>(n - m);
    if constexpr (operation == Equal) return Integers(n == m);
    if constexpr (operation == Greater) return Integers(n > m);
    if constexpr (operation == GreaterOrEqual) return Integers(n >= m);
    if constexpr (operation == AbsoluteGreater) return Integers(magnitudes<Format>(n) > magnitudes<Format>(m));
    if constexpr (operation == AbsoluteGreaterOrEqual) return Integers(magnitudes<Format>(n) >= magnitudes<Format>(m));
    // Of two zeros, the sign decides.
    if constexpr (operation == Maximum || operation == MaximumNumber) return Numbers(n > m ? Integers(n) : m > n ? Integers(m) : Integers(n) & Integers(m));
    // Numbers that are equal have the same pattern, which both "and" and "or" leave alone, except
    // for zeros of different signs. There "or" keeps the sign and gives -0 as the minimum, while
    // "and" above drops it and gives +0 as the maximum.
    if constexpr (operation == Minimum || operation == MinimumNumber) return Numbers(n < m ? Integers(n) : m < n ? Integers(m) : Integers(n) | Integers(m));
    if constexpr (operation == ReciprocalStep) return Format::multiplyAdd(-n, m, all<Format>(2));
    // Halving only lowers the exponent here, so (3 - n * m) / 2 is rounded once, by the
    // multiply-add.
    if constexpr (operation == ReciprocalSquareRootStep) return Format::multiplyAdd(-n, m, all<Format>(3)) * all<Format>(0.5);
}

// Calculates with complex numbers: pairs of a real and an imaginary part.
template <class Format, VectorTwoSource operation>
auto calculateComplex(typename Format::Numbers d, typename Format::Numbers n, typename Format::Numbers m, typename Format::Integers &mayBeZero)
{
    using Integers = typename Format::Integers;
    using Numbers = typename Format::Numbers;
    constexpr unsigned lanes = Format::bytes / sizeof(typename Format::Number);
    // Lets each element take one part of its own pair: bit 0 of "bits" chooses for the real place,
    // bit 1 for the imaginary one. 0b01 exchanges the parts, 0b00 takes the real part twice, and
    // 0b11 the imaginary part twice.
    const auto shuffled = []<std::size_t... i>(Numbers a, unsigned bits, std::index_sequence<i...>) {
        return Numbers(__builtin_shuffle(Integers(a), Integers{static_cast<typename Format::Integer>((i & ~std::size_t{1}) + (bits >> i % 2 & 1))...}));
    };
    const auto parts = std::make_index_sequence<lanes>{};
    const auto withSigns = [](Numbers a, bool real, bool imaginary) {
        Numbers signs{};
        for (unsigned i = 0; i < lanes; ++i)
            signs[i] = (i % 2 ? imaginary : real) ? -0.0f : 0.0f;
        // An exclusive or with -0 changes a sign without a calculation, and with +0 changes
        // nothing.
        return Numbers(Integers(a) ^ Integers(signs));
    };
    const Numbers exchanged = shuffled(m, 0b01, parts);
    if constexpr (operation == ComplexAdd90 || operation == ComplexAdd270) {
        // A turn by 90 degrees makes a + bi into -b + ai, and one by 270 degrees into b - ai. So
        // the parts are exchanged, and one of them is negated.
        const Numbers added = withSigns(exchanged, operation == ComplexAdd90, operation == ComplexAdd270);
        // A sum is truly zero only where its two summands cancel. The caller can't tell that from
        // n and m, as the summands come from different places of a pair.
        mayBeZero = Integers(n == -added);
        return n + added;
    }
    constexpr bool isTurned = operation == ComplexMultiplyAdd90 || operation == ComplexMultiplyAdd270, isNegated = operation == ComplexMultiplyAdd180;
    const Numbers factor = shuffled(n, isTurned ? 0b11 : 0b00, parts);
    // One instruction adds half of a complex product; the turns by 0 and 90 degrees together give
    // a full one. For (1 + 2i) * (3 + 4i) and d = 0, the first adds 1 * (3, 4), and the second 2 *
    // (-4, 3), which makes (-5, 10).
    const Numbers other = isTurned ? withSigns(exchanged, operation == ComplexMultiplyAdd90, operation == ComplexMultiplyAdd270) : withSigns(m, isNegated, isNegated);
    // With a zero factor the result is d itself, which may be zero. A zero that comes from
    // cancelling is refused and left to the general routine.
    mayBeZero = Integers(factor == 0) | Integers(other == 0);
    return Format::multiplyAdd(factor, other, d);
}

constexpr bool isComparison(VectorTwoSource operation) { return operation >= Equal && operation <= AbsoluteGreaterOrEqual; }
constexpr bool isExtreme(VectorTwoSource operation) { return operation >= Maximum && operation <= MinimumNumber; }
constexpr bool isStep(VectorTwoSource operation) { return operation == ReciprocalStep || operation == ReciprocalSquareRootStep; }
// Whether d is an operand, which must be loaded and checked as well.
constexpr bool accumulates(VectorTwoSource operation)
{
    return operation == MultiplyAdd || operation == MultiplySubtract || (operation >= ComplexMultiplyAdd0 && operation <= ComplexMultiplyAdd270);
}
// Whether results can be too small for a normal number, and be rounded
constexpr bool mayUnderflow(VectorTwoSource operation)
{
    // Sums and differences aren't among these: if one of two normal numbers is too small to be
    // normal, it is still exact.
    return accumulates(operation) || operation == Multiply || operation == MultiplyExtended || operation == Divide;
}

// Whether products are certainly finite. Needed where they are only intermediate results, which nothing else checks.
template <class Format>
bool areSmall(RegisterHalves n, RegisterHalves m)
{
    using Integers = typename Format::Integers;
    // Factors below 2^60 keep the product below 2^120, and singles reach nearly 2^128. Halves need
    // no test, as they are below 2^16, and their products are calculated as singles.
    const auto limit = powerOfTwo<Format>(60);
    return std::is_same_v<Format, Halves>
        || areOnes(Integers(magnitudes<Format>(Format::fromPatterns(n)) < limit) & Integers(magnitudes<Format>(Format::fromPatterns(m)) < limit));
}

// Puts the first elements of all pairs into n, and the second ones into m.
template <class Format>
void takePairs(RegisterHalves &n, RegisterHalves &m, unsigned bytes)
{
    using Elements = Vector<typename Format::Value>;
    constexpr unsigned lanes = bytesOfRegister / sizeof(typename Format::Value);
    // The shuffle sees a and b as one row of elements and takes every second one. With singles, n
    // = (1, 2, 3, 4) and m = (5, 6, 7, 8) become n = (1, 3, 5, 7) and m = (2, 4, 6, 8).
    const auto take = []<std::size_t... i>(RegisterHalves a, RegisterHalves b, unsigned which, std::index_sequence<i...>) {
        return RegisterHalves(__builtin_shuffle(Elements(a), Elements(b), Elements{static_cast<typename Format::Value>(2 * i + which)...}));
    };
    const auto parts = std::make_index_sequence<lanes>{};
    // Vectors of 8 bytes are repeated in their registers, so both are first put side by side. (1,
    // 2) and (5, 6) then give n = (1, 5, 1, 5) and m = (2, 6, 2, 6), which are repeated again, as
    // the later checks expect. The copies are also needed because n is overwritten before m is
    // made.
    const RegisterHalves both = {n[0], m[0]}, a = bytes == 8 ? both : n, b = bytes == 8 ? both : m;
    n = take(a, b, 0, parts);
    m = take(a, b, 1, parts);
}

template <class Format, VectorTwoSource operation>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeTwoSource(CoreState *core, VectorOperands operands)
{
    using Integers = typename Format::Integers;
    // Differs from the operation for those that work on pairs. After takePairs has rearranged the
    // operands, these are calculated like the operation for single elements.
    constexpr VectorTwoSource ofEach = withinPairs(operation);
    const unsigned bytes = bytesOf<Format>(operands);
    RegisterHalves n = loadSource<Format>(*core, operands, operands.n), m = loadSecond<Format, operation>(*core, operands);
    if constexpr (ofEach != operation)
        takePairs<Format>(n, m, bytes);
    const RegisterHalves d = accumulates(operation) ? loadSource<Format>(*core, operands, operands.d) : RegisterHalves{};
    // With this flag, halves are left to the general routine altogether. For singles and doubles,
    // findTwoSource has taken care of flushing before.
    const bool areFlushed = std::is_same_v<Format, Halves> && core->fpscrControl & flushHalfToZero;
    if (!areFlushed && (accumulates(operation) ? areOrdinary<Format>(n, m, d) : areOrdinary<Format>(n, m)) && (!isStep(operation) || areSmall<Format>(n, m))) {
        const auto numbers = [](RegisterHalves patterns) { return checkedNumbers<Format>(patterns); };
        // Masks can't be out of range, so comparisons are stored without a check of the results.
        if constexpr (isComparison(operation)) {
            return finish<Format>(*core, operands, Format::toElements(calculate<Format, operation>(numbers(d), numbers(n), numbers(m))), bytes);
        } else {
            // Where a result may really be zero. Other zeros are tiny results that the host has flushed.
            Integers mayBeZero = mayUnderflow(operation) ? Integers(numbers(n) == 0) | Integers(numbers(m) == 0)
                : ofEach == Add ? Integers(numbers(n) == -numbers(m)) : isStep(operation) ? ~Integers{} : Integers(numbers(n) == numbers(m));
            // calculateComplex replaces mayBeZero, because its elements aren't made from the n and
            // m at the same place. So the lambda must have run before mayBeZero is used below.
            const auto results = [&] {
                if constexpr (isComplex(operation))
                    return calculateComplex<Format, operation>(numbers(d), numbers(n), numbers(m), mayBeZero);
                else
                    return calculate<Format, ofEach>(numbers(d), numbers(n), numbers(m));
            }();
            // An extreme is one of the operands, which have been found ordinary. The check of
            // results would needlessly refuse some of them, such as denormal halves or 65504.
            if (isExtreme(ofEach) || areOrdinaryResults<Format>(results, mayBeZero))
                return finish<Format>(*core, operands, Format::toPatterns(results), bytes);
        }
    }
    return isUnfinished;
}

// Short vectors are repeated: that changes neither the greatest nor the least element.
template <class Format, VectorTwoSource operation>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeAcrossLanes(CoreState *core, VectorOperands operands)
{
    using Integers = typename Format::Integers;
    constexpr unsigned lanes = Format::bytes / sizeof(typename Format::Number);
    const RegisterHalves n = loadSource<Format>(*core, operands, operands.n);
    const bool areFlushed = std::is_same_v<Format, Halves> && core->fpscrControl & flushHalfToZero;
    if (!areFlushed && areOrdinary<Format>(n)) {
        // Exchanges elements whose places differ in one bit: with a distance of 1, places 0 and 1,
        // 2 and 3, and so on.
        const auto shuffled = []<std::size_t... i>(typename Format::Numbers a, unsigned distance, std::index_sequence<i...>) {
            return typename Format::Numbers(__builtin_shuffle(Integers(a), Integers{static_cast<typename Format::Integer>(i ^ distance)...}));
        };
        const auto parts = std::make_index_sequence<lanes>{};
        const auto numbers = checkedNumbers<Format>(n), neighbours = shuffled(numbers, 1, parts);
        auto result = calculate<Format, operation>(numbers, numbers, neighbours);
        // Doubles the number of elements that each place has seen: eight halves need the distances
        // 1, 2 and 4. A sum is that of one pair, and is complete after the first step.
        for (unsigned distance = 2; distance < lanes && operation != Add; distance *= 2)
            result = calculate<Format, operation>(result, result, shuffled(result, distance, parts));
        // Only the first element is stored; the others hold copies or unneeded results.
        if (operation != Add || areOrdinaryResults<Format>(result, Integers(numbers == -neighbours)))
            return finish<Format>(*core, operands, Format::toPatterns(result), sizeof(typename Format::Value));
    }
    return isUnfinished;
}

// --- One source

constexpr int withoutFlags = _MM_FROUND_NO_EXC;

// The host has no instruction that rounds like this.
template <class Format, int flags>
auto roundToNearestAway(typename Format::Numbers n)
{
    using Numbers = typename Format::Numbers;
    using Integers = typename Format::Integers;
    // The one step here that can raise the inexact flag, and only if "flags" allows it: the
    // calculations below are exact.
    const Numbers whole = Format::template round<_MM_FROUND_TO_ZERO | flags>(n);
    // The fraction is compared, rather than adding 0.5 before cutting it off: 0.5 - 2^-25 plus 0.5
    // would be rounded to 1 as a single, and give 1 instead of 0. Example: -2.5 has the whole part
    // -2 and the fraction -0.5, so -1 is added, which gives -3. For -0.3, -0 is added, and the
    // result is -0.
    const Integers isUp = Integers(magnitudes<Format>(n - whole) >= all<Format>(0.5)), signs = signsOf<Format>(n);
    return Numbers(Integers(whole + Numbers((Integers(all<Format>(1)) & isUp) | signs)) | signs);
}

template <class Format, int flags = 0>
auto rounded(typename Format::Numbers n, Rounding rounding)
{
    switch (rounding) {
    case Rounding::TowardsPlus: return Format::template round<_MM_FROUND_TO_POS_INF | flags>(n);
    case Rounding::TowardsMinus: return Format::template round<_MM_FROUND_TO_NEG_INF | flags>(n);
    case Rounding::TowardsZero: return Format::template round<_MM_FROUND_TO_ZERO | flags>(n);
    case Rounding::TiesAway: return roundToNearestAway<Format, flags>(n);
    default: return Format::template round<_MM_FROUND_TO_NEAREST_INT | flags>(n);
    }
}

// Fractions of estimated reciprocals, by the upper 8 bits of a number's fraction
constexpr auto reciprocals = [] {
    std::array<std::int32_t, 256> table{};
    // 2 * (256 + i) + 1 is the middle of the numbers that share these 8 bits, and the quotient is
    // rounded to 9 bits. For i = 0, 524288 / 513 is 1022, which makes 511; for i = 255 it is 512,
    // which makes 256. The upper bit is always one and isn't stored, so the table has 255 and 0
    // there.
    for (std::uint32_t i = 0; i < table.size(); ++i)
        table[i] = ((1 << 19) / static_cast<std::int32_t>(2 * (256 + i) + 1) + 1) / 2 & 0xFF;
    return table;
}();

// The same for reciprocals of square roots: from place 256 on for even exponents, and from 128 on, by only 7 bits, for odd ones
constexpr auto reciprocalSquareRoots = [] {
    std::array<std::int32_t, 512> table{};
    // Places below 128 stay zero, as estimate doesn't use them. From 256 on, "i | 1" gives two
    // neighbouring places the same value.
    for (std::uint32_t i = 128; i < table.size(); ++i) {
        const std::uint64_t a = i < 256 ? 2 * i + 1 : 2 * (i | 1);
        std::uint64_t b = 512;
        // Finds the greatest b for which a * b * b is below 2^28, in integers, so that the table
        // is exact. For i = 256, a is 514 and b ends at 722: 361 remains after halving, and 105 is
        // stored. For i = 128, a is 257, b is 1022, and 255 is stored.
        while (a * (b + 1) * (b + 1) < 1u << 28)
            ++b;
        table[i] = static_cast<std::int32_t>((b + 1) / 2 & 0xFF);
    }
    return table;
}();

// The numbers at these places of the table
template <class Format>
RegisterHalves lookUp(const std::int32_t *table, __m128i places)
{
    // The places must be within the table, as nothing here checks them. They are as wide as the
    // format's elements, so halves are widened for the gathering and packed again; the factor 4 is
    // the size of an entry.
    if constexpr (std::is_same_v<Format, Halves>)
        return Halves::toElements(Halves::Integers(_mm256_i32gather_epi32(table, _mm256_cvtepu16_epi32(places), 4)));
    else if constexpr (std::is_same_v<Format, Singles>)
        return RegisterHalves(_mm_i32gather_epi32(table, places, 4));
    else
        return RegisterHalves(_mm_cvtepu32_epi64(_mm_i64gather_epi32(table, places, 4)));
}

// Estimates reciprocals, or those of square roots. False unless the numbers and their estimates are normal. Calculates with exponents and
// fractions as patterns have them.
template <class Format, bool ofRoot>
bool estimate(RegisterHalves patterns, RegisterHalves &estimates)
{
    using Value = typename Format::Value;
    using Values = Vector<Value>;
    constexpr unsigned fractionBits = Format::fractionBits, indexBits = 8;
    // The exponent of infinities and NaNs, 31 for halves and 255 for singles, and from it the
    // bias, 15 and 127.
    constexpr Value infinite = (Value{1} << (8 * sizeof(Value) - 1 - fractionBits)) - 1, bias = infinite / 2;
    const Values n = Values(patterns), sign = n >> (8 * sizeof(Value) - 1), exponent = n >> fractionBits & infinite, fraction = n >> (fractionBits - indexBits) & 0xFF;
    // For reciprocals, the exponent must be below "infinite - 2", or the new one would be less
    // than 1: for singles, 252 becomes 253 - 252 = 1. Roots can't leave the range, but need
    // numbers that are positive and finite.
    const Values isNormal = Values(exponent != 0) & (ofRoot ? Values(exponent != infinite) & Values(sign == 0) : Values(exponent < static_cast<Value>(infinite - 2)));
    if (!areAllOnes(RegisterHalves(isNormal)))
        return false;
    // For 1.0 as a single, the exponent 127 becomes 126, both as 253 - 127 and, for roots, as (380
    // - 127) >> 1. With the table's fraction of 255 the estimate is a little less than 1.
    const Values isOdd = Values((exponent & 1) != 0), newExponent = ofRoot ? (static_cast<Value>(3 * bias - 1) - exponent) >> 1 : static_cast<Value>(2 * bias - 1) - exponent;
    // Both places are calculated, and the mask picks one: 128 to 255 for odd exponents, 256 to 511
    // for even ones.
    const Values index = ofRoot ? (isOdd & (128 + (fraction >> 1))) | (~isOdd & (256 + fraction)) : fraction;
    const auto newFraction = Values(lookUp<Format>(ofRoot ? reciprocalSquareRoots.data() : reciprocals.data(), __m128i(index)));
    // The estimate has 8 bits of fraction, and zeros below them. It is made of integers alone, so
    // it raises no flags and needs no barrier.
    estimates = RegisterHalves(sign << (8 * sizeof(Value) - 1) | newExponent << fractionBits | newFraction << (fractionBits - indexBits));
    return true;
}

template <class Format, VectorOneSource operation>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeOneSource(CoreState *core, VectorOperands operands)
{
    using enum VectorOneSource;
    using Value = typename Format::Value;
    using Integers = typename Format::Integers;
    const unsigned bytes = bytesOf<Format>(operands);
    const RegisterHalves n = loadSource<Format>(*core, operands, operands.n);
    const auto signs = Vector<Value>{} + (Value{1} << (8 * sizeof(Value) - 1));
    const bool areFlushed = std::is_same_v<Format, Halves> && core->fpscrControl & flushHalfToZero;
    // Changing the sign bit is right for every pattern, NaNs and denormals included. So Absolute
    // and Negate come before the checks and can't fail.
    if constexpr (operation == Absolute)
        return finish<Format>(*core, operands, RegisterHalves(Vector<Value>(n) & ~signs), bytes);
    if constexpr (operation == Negate)
        return finish<Format>(*core, operands, RegisterHalves(Vector<Value>(n) ^ signs), bytes);
    if constexpr (operation == ReciprocalEstimate || operation == ReciprocalSquareRootEstimate) {
        RegisterHalves estimates;
        if (!areFlushed && estimate<Format, operation == ReciprocalSquareRootEstimate>(n, estimates))
            return finish<Format>(*core, operands, estimates, bytes);
    } else if (!areFlushed && areOrdinary<Format>(n)) {
        const auto numbers = checkedNumbers<Format>(n);
        // Ordered like the operations from RoundToNearestEven to RoundCurrentMode, which index it.
        // The last one is TiesToEven since these routines are for a guest that rounds to nearest.
        constexpr Rounding roundings[] = {Rounding::TiesToEven, Rounding::TiesAway, Rounding::TowardsPlus, Rounding::TowardsMinus,
                                          Rounding::TiesToEven, Rounding::TowardsZero, Rounding::TiesToEven};
        const auto finishComparison = [&](Integers found) { return finish<Format>(*core, operands, Format::toElements(found), bytes); };
        const auto finishNumbers = [&](typename Format::Numbers results) { return finish<Format>(*core, operands, Format::toPatterns(results), bytes); };
        if constexpr (operation == IsNegativeOrZero) return finishComparison(Integers(numbers <= 0));
        if constexpr (operation == IsNegative) return finishComparison(Integers(numbers < 0));
        if constexpr (operation == IsZero) return finishComparison(Integers(numbers == 0));
        if constexpr (operation == IsPositiveOrZero) return finishComparison(Integers(numbers >= 0));
        if constexpr (operation == IsPositive) return finishComparison(Integers(numbers > 0));
        // RoundExact is the one that tells of inexact results; the others have the flag
        // suppressed.
        if constexpr (operation >= RoundToNearestEven && operation <= RoundCurrentMode)
            return finishNumbers(rounded<Format, operation == RoundExact ? 0 : withoutFlags>(numbers, roundings[static_cast<int>(operation) - static_cast<int>(RoundToNearestEven)]));
        if constexpr (operation == SquareRoot)
            if (areOnes(Integers(numbers >= 0)))
                return finishNumbers(Format::squareRoot(numbers));
    }
    return isUnfinished;
}

// --- Conversions to and from integers and fixed-point numbers of the same size. The operands' "index" is the number of fraction bits.

template <class Format>
RegisterHalves toIntegers(typename Format::Numbers whole, bool areSigned)
{
    if constexpr (std::is_same_v<Format, Doubles>) {
        // Converted one by one, as AVX2 has no instruction for vectors of 64-bit integers. The
        // numbers are whole already and, like singles, below the limit of signed integers, so
        // areSigned makes no difference.
        return RegisterHalves(Vector<std::int64_t>{static_cast<std::int64_t>(whole[0]), static_cast<std::int64_t>(whole[1])});
    } else if constexpr (std::is_same_v<Format, Singles>) {
        return RegisterHalves(_mm_cvttps_epi32(whole));
    } else {
        const __m256i integers = _mm256_cvttps_epi32(whole);
        // Unsigned results reach beyond 32767, where the signed packing would saturate them.
        const __m256i packed = areSigned ? _mm256_packs_epi32(integers, integers) : _mm256_packus_epi32(integers, integers);
        return RegisterHalves(_mm256_castsi256_si128(_mm256_permute4x64_epi64(packed, 8)));
    }
}

// Whether a number fits is checked before it is rounded: near the limit, numbers have no fraction.
template <class Format>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeToFixed(CoreState *core, VectorOperands operands)
{
    using Integers = typename Format::Integers;
    constexpr int width = 8 * sizeof(typename Format::Value);
    constexpr bool areHalves = std::is_same_v<Format, Halves>;
    const RegisterHalves n = loadSource<Format>(*core, operands, operands.n);
    const bool areFlushed = areHalves && core->fpscrControl & flushHalfToZero;
    if (!areFlushed && areOrdinary<Format>(n)) {
        const auto numbers = checkedNumbers<Format>(n);
        // Singles and doubles are converted as signed integers even if the result is unsigned, so
        // numbers from 2^31 or 2^63 on are refused. Unsigned halves may use all 16 bits. With
        // singles and 8 fraction bits the limit is 2^23, which the scaling makes 2^31.
        const auto fits = Integers(magnitudes<Format>(numbers) < powerOfTwo<Format>(width - (operands.isSigned() || !areHalves) - operands.index));
        if (areOnes(operands.isSigned() ? fits : fits & Integers(numbers >= 0))) {
            // Scaling by a power of two is exact here, so only the rounding can raise the inexact
            // flag. The numbers go through the barrier again, to keep this behind the check that
            // they fit.
            const auto whole = rounded<Format>(checkedNumbers<Format>(n) * powerOfTwo<Format>(operands.index), operands.rounding(Rounding::TowardsZero));
            return finish<Format>(*core, operands, toIntegers<Format>(whole, operands.isSigned()), bytesOf<Format>(operands));
        }
    }
    return isUnfinished;
}

template <class Format>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeFromFixed(CoreState *core, VectorOperands operands)
{
    using Numbers = typename Format::Numbers;
    const RegisterHalves n = loadSource<Format>(*core, operands, operands.n);
    const bool areFlushed = std::is_same_v<Format, Halves> && core->fpscrControl & flushHalfToZero;
    const auto convert = [&](RegisterHalves integers) -> Numbers {
        if constexpr (std::is_same_v<Format, Doubles>)
            return __builtin_convertvector(Vector<std::int64_t>(integers), Numbers);
        else if constexpr (std::is_same_v<Format, Singles>)
            return _mm_cvtepi32_ps(__m128i(integers));
        else
            return _mm256_cvtepi32_ps(operands.isSigned() ? _mm256_cvtepi16_epi32(__m128i(integers)) : _mm256_cvtepu16_epi32(__m128i(integers)));
    };
    // Singles and doubles are converted from signed integers. An unsigned one with a clear top bit
    // has the same value as a signed one, and others are refused. Halves are widened to 32 bits
    // first, where both kinds fit.
    const bool fits = std::is_same_v<Format, Halves> || operands.isSigned() || areAllOnes(RegisterHalves(Vector<std::make_signed_t<typename Format::Value>>(n) >= 0));
    if (!areFlushed && fits) {
        // The conversion is the only step that rounds singles and doubles; scaling changes just
        // the exponent, as long as the result stays normal.
        const Numbers results = convert(checked(n)) * powerOfTwo<Format>(-operands.index);
        // A zero is accepted anywhere, as it comes from the integer zero.
        if (areOrdinaryResults<Format>(results, ~typename Format::Integers{}))
            return finish<Format>(*core, operands, Format::toPatterns(results), bytesOf<Format>(operands));
    }
    return isUnfinished;
}

template <class Format>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL executeRoundBounded(CoreState *core, VectorOperands operands)
{
    const RegisterHalves n = loadSource<Format>(*core, operands, operands.n);
    const auto numbers = Format::fromPatterns(n);
    // The bound leaves room for rounding up: with an index of 32, numbers below 2^30 become at
    // most 2^30, far from 2^31.
    if (areOrdinary<Format>(n) && areOnes(typename Format::Integers(magnitudes<Format>(numbers) < powerOfTwo<Format>(operands.index - 2))))
        return finish<Format>(*core, operands, Format::toPatterns(rounded<Format>(checkedNumbers<Format>(n), operands.rounding(Rounding::TiesToEven))), bytesOf<Format>(operands));
    return isUnfinished;
}

// Converts numbers to twice their size.
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL widen(CoreState *core, VectorOperands operands)
{
    // The size is the logarithm of an element's bytes: 1 for halves, 2 for singles. These are the
    // bytes of the source; the result has twice as many.
    const unsigned bytes = operands.count << operands.size;
    const RegisterHalves n = repeated(vectorAt(*core, operands.n) + (operands.upperHalf ? bytesOfRegister / 2 : 0), bytes);
    if (!(operands.size == 1 ? areOrdinary<Halves>(n) : areOrdinary<Singles>(n)))
        return isUnfinished;
    // Widening is exact, so the results need no check.
    return finish<Singles>(*core, operands, operands.size == 1 ? RegisterHalves(_mm_cvtph_ps(__m128i(n))) : RegisterHalves(_mm_cvtps_pd(__m128(n))), 2 * bytes);
}

// Converts numbers to half their size. Only for zeros, and numbers that are normal in that size, too.
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL narrow(CoreState *core, VectorOperands operands)
{
    const unsigned bytes = operands.count << operands.size;
    const RegisterHalves n = repeated(vectorAt(*core, operands.n), 2 * bytes);
    const auto singles = Vector<std::uint32_t>(n) << 1;
    const auto doubles = Vector<std::uint64_t>(n) << 1;
    // One step of a double's exponent in a doubled pattern. Multiplied by a biased exponent, it
    // gives the doubled pattern of a power of two.
    constexpr std::uint64_t exponent = std::uint64_t{1} << 53, bias = 1023;
    // Singles must be at least 2^-14 and below 65504, doubles at least 2^-125 and below 2^127, so
    // that rounding can't lead to infinity. The lower ends are included, unlike in
    // areOrdinaryResults: these numbers are exact, and haven't been rounded up from anything.
    const RegisterHalves fits = operands.size == 1 ? RegisterHalves(areWithin<std::uint32_t>(singles, 0x71000000, 0x8EFFC000)) | RegisterHalves(singles == 0)
                                                   : RegisterHalves(areWithin<std::uint64_t>(doubles, (bias - 125) * exponent, (bias + 127) * exponent)) | RegisterHalves(doubles == 0);
    if (!areAllOnes(fits))
        return isUnfinished;
    const RegisterHalves numbers = checked(n);
    return finish<Singles>(*core, operands, operands.size == 1 ? RegisterHalves(_mm_cvtps_ph(__m128(numbers), _MM_FROUND_TO_NEAREST_INT)) : RegisterHalves(_mm_cvtpd_ps(__m128d(numbers))), bytes);
}

// Rounds to the nearest BFloat16. Only used while the inexact flag is set already: the general routine can set it.
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL convertToBFloats(CoreState *core, VectorOperands operands)
{
    // Stands for 0x7F7F8000, the middle between the greatest BFloat16 and infinity. From there on,
    // numbers would be rounded to infinity.
    constexpr std::uint32_t tooLarge = 0xFEFF0000; // a pattern, doubled to drop the sign
    const auto patterns = Vector<std::uint32_t>(loadSource<Singles>(*core, operands, operands.n));
    const RegisterHalves fits = RegisterHalves(areWithin<std::uint32_t>(patterns << 1, Singles::smallestTwice, tooLarge)) | RegisterHalves(patterns << 1 == 0);
    if (!areAllOnes(fits) || !isInexact(*core))
        return isUnfinished;
    // Rounds with integers: the last bit that stays is added to just less than a half, so that
    // ties go to even. 0x3F808000 becomes 0x3F80, and 0x3F818000 becomes 0x3F82.
    const auto rounded = (patterns + 0x7FFF + (patterns >> 16 & 1)) >> 16;
    // Must be the unsigned packing: patterns of negative numbers are above 0x7FFF and would be
    // saturated by the signed one.
    const __m128i packed = _mm_packus_epi32(__m128i(rounded), __m128i(rounded));
    return finish<Halves>(*core, operands, RegisterHalves(packed), bytesOf<Halves>(operands));
}

// --- Singles from products of halves, or of BFloat16 numbers, which are the upper halves of singles

RegisterHalves isNoDenormalHalf(RegisterHalves patterns)
{
    // Twice 0x03FF, the pattern of the greatest denormal half.
    constexpr std::uint16_t lastTwice = 0x7FE;
    const Vector<std::uint16_t> twice = Vector<std::uint16_t>(patterns) << 1;
    return RegisterHalves(twice > lastTwice) | RegisterHalves(twice == 0);
}

// Multiplies halves and adds the products to singles, or subtracts them. Halves are exact as
// singles, and so are their products, so the multiply-add rounds only the final sum.
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL multiplyHalves(CoreState *core, VectorOperands operands)
{
    // The sources are half as long as the result, and either the first or the second group of that
    // length is used.
    const unsigned bytes = 2 * operands.count, firstByte = operands.upperHalf ? bytes : 0;
    const bool byElement = operands.second == VectorOperands::Element;
    const RegisterHalves d = repeated(vectorAt(*core, operands.d), 2 * bytes), n = repeated(vectorAt(*core, operands.n) + firstByte, bytes);
    const RegisterHalves m = repeated(vectorAt(*core, operands.m) + (byElement ? 2 * static_cast<unsigned>(operands.index) : firstByte), byElement ? 2 : bytes);
    constexpr std::uint32_t flushesHalves = 1 << 19;
    // Flushing affects only denormal halves. Without them, the instruction can go on here even if
    // the flag is set.
    if (core->fpscrControl & flushesHalves && !areAllOnes(isNoDenormalHalf(n) & isNoDenormalHalf(m)))
        return isUnfinished;
    if (areAllOnes(isOrdinary<Halves>(n) & isOrdinary<Halves>(m) & isOrdinary<Singles>(d))) {
        // One operand behind the barrier is enough to hold back the multiply-add, which needs
        // both.
        const Singles::Numbers first = _mm_cvtph_ps(__m128i(n)), second = checkedNumbers<Singles>(RegisterHalves(_mm_cvtph_ps(__m128i(m))));
        const bool subtracts = static_cast<VectorTwoSource>(operands.operation) == MultiplySubtract;
        const Singles::Numbers results = Singles::multiplyAdd(subtracts ? -first : first, second, Singles::fromPatterns(d));
        // A product of halves is zero or at least 2^-48, so no tiny sum can have been flushed, and
        // a zero is accepted anywhere.
        if (areOrdinaryResults<Singles>(results, ~Singles::Integers{}))
            return finish<Singles>(*core, operands, Singles::toPatterns(results), 2 * bytes);
    }
    return isUnfinished;
}

// The lower 16 bits of the single become zero, so the number is exact.
Singles::Numbers lowerBFloats(RegisterHalves pairs) { return Singles::Numbers(Vector<std::uint32_t>(pairs) << 16); }
Singles::Numbers upperBFloats(RegisterHalves pairs) { return Singles::Numbers(Vector<std::uint32_t>(pairs) & 0xFFFF0000); }

template <VectorTwoSource operation>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL multiplyBFloats(CoreState *core, VectorOperands operands)
{
    const bool byElement = operands.second == VectorOperands::Element;
    const RegisterHalves d = repeated(vectorAt(*core, operands.d), bytesOfRegister), n = repeated(vectorAt(*core, operands.n), bytesOfRegister);
    const RegisterHalves m = repeated(vectorAt(*core, operands.m) + (byElement ? 2 * static_cast<unsigned>(operands.index) : 0), byElement ? 2 : bytesOfRegister);
    // Each single of the result uses one number of a pair: the upper one for the odd form, the
    // lower one for the even form. With a repeated element both are the same.
    const auto part = [](RegisterHalves pairs) { return operation == BFloat16MultiplyAddOdd ? upperBFloats(pairs) : lowerBFloats(pairs); };
    const Singles::Numbers first = part(n), second = part(m);
    if (areOrdinary<Singles>(RegisterHalves(first), RegisterHalves(second), d)) {
        const Singles::Numbers results = Singles::multiplyAdd(first, second, checkedNumbers<Singles>(d));
        // Products can be tiny here, unlike those of halves, so a zero is only accepted where a
        // factor is zero.
        if (areOrdinaryResults<Singles>(results, Singles::Integers(first == 0) | Singles::Integers(second == 0)))
            return finish<Singles>(*core, operands, Singles::toPatterns(results), bytesOfRegister);
    }
    return isUnfinished;
}

// These instructions round sums to odd, and raise no flags. Products are exact as singles, and most sums as doubles.
template <bool ofMatrices>
[[gnu::flatten]] std::uint32_t QUORIN_HOST_CALL addBFloatProducts(CoreState *core, VectorOperands operands)
{
    using Wide = Vector<double, 32>;
    using WideIntegers = Vector<std::int64_t, 32>;
    constexpr std::uint32_t extended = 1u << 13;
    const unsigned bytes = bytesOf<Singles>(operands);
    const bool byElement = operands.second == VectorOperands::Element;
    const RegisterHalves d = repeated(vectorAt(*core, operands.d), bytes), n = repeated(vectorAt(*core, operands.n), bytes);
    const RegisterHalves m = repeated(vectorAt(*core, operands.m) + (byElement ? 4 * static_cast<unsigned>(operands.index) : 0), byElement ? 4 : bytes);
    // Whether all numbers are zero or lie between 2^-exponent and 2^exponent, so that no product and no sum of products leaves the range of
    // singles
    const auto areModerate = [](Singles::Numbers a, int exponent) {
        const auto twice = Vector<std::uint32_t>(a) << 1;
        // The doubled pattern of 2^e: the exponent starts at bit 24 instead of 23.
        const auto power = [](int e) { return static_cast<std::uint32_t>(127 + e) << 24; };
        return areAllOnes(RegisterHalves(areWithin<std::uint32_t>(twice, power(-exponent), power(exponent))) | RegisterHalves(twice == 0));
    };
    // Products are then between 2^-80 and 2^80, like d. Their last bits, and those of d, are worth
    // at least 2^-103, so a sum that isn't zero is normal, too. So inexact is the only flag that
    // the calculations can raise.
    constexpr int most = 40;
    if (!(core->fpcrExtension & extended) && areModerate(Singles::fromPatterns(d), 2 * most) && areModerate(lowerBFloats(n), most)
        && areModerate(upperBFloats(n), most) && areModerate(lowerBFloats(m), most) && areModerate(upperBFloats(m), most)) {
        // If the inexact flag is set already, raising it again changes nothing. Otherwise the
        // host's status is read now, and restored after the calculations.
        const bool tellsNobody = isInexact(*core);
        const std::uint32_t before = tellsNobody ? 0 : readHostStatus();
        const auto toSingles = [](Wide sum) -> Singles::Numbers {
            constexpr std::int64_t lostBits = (std::int64_t{1} << 29) - 1;
            // A double has 29 more bits of fraction than a single. If one of them is set, they are
            // cut off and the last bit that stays becomes one: this is rounding to odd, and makes
            // the conversion below exact.
            const WideIntegers pattern = WideIntegers(sum), last = WideIntegers((pattern & lostBits) != 0) & (lostBits + 1);
            return _mm256_cvtpd_ps(__m256d((pattern & ~lostBits) | last));
        };
        const auto add = [&](Singles::Numbers first, Singles::Numbers second) {
            const Wide a = _mm256_cvtps_pd(first), b = _mm256_cvtps_pd(second), sum = a + b;
            // Taking the larger summand from the sum is exact, so the sum is exact if the other
            // one remains. Both are tried, as either may be the larger. Rounding to odd twice,
            // first to a double and then to a single, gives the same as once.
            return toSingles(areOnes(WideIntegers(sum - a == b) & WideIntegers(sum - b == a)) ? sum : addToOdd<WideIntegers>(a, b));
        };
        const auto addProducts = [&](Singles::Numbers sum, RegisterHalves a, RegisterHalves b) {
            const Singles::Numbers lower = checkedNumbers<Singles>(RegisterHalves(lowerBFloats(a))), upper = checkedNumbers<Singles>(RegisterHalves(upperBFloats(a)));
            // The factors have 8 significant bits, so the products are exact. The two products are
            // added before the sum so far: each addition rounds, so this order is part of the
            // result.
            return add(sum, add(lower * lowerBFloats(b), upper * upperBFloats(b)));
        };
        Singles::Numbers sums = checkedNumbers<Singles>(d);
        if constexpr (ofMatrices) {
            // Each element of n and m is a pair, and two pairs are a row. These shuffles take
            // pairs 0, 0, 2, 2 of n and 0, 2, 0, 2 of m, and those below 1, 1, 3, 3 and 1, 3, 1,
            // 3. So element 1 of the result is n0 * m2 + n1 * m3: the first row of n with the
            // second one of m.
            sums = addProducts(sums, RegisterHalves(_mm_shuffle_epi32(__m128i(n), 0b10100000)), RegisterHalves(_mm_shuffle_epi32(__m128i(m), 0b10001000)));
            sums = addProducts(sums, RegisterHalves(_mm_shuffle_epi32(__m128i(n), 0b11110101)), RegisterHalves(_mm_shuffle_epi32(__m128i(m), 0b11011101)));
        } else {
            sums = addProducts(sums, n, m);
        }
        // The barrier forces the results to be finished before the status is read below; otherwise
        // their flags might be raised after it has been restored.
        const RegisterHalves results = checked(Singles::toPatterns(sums));
        if (!tellsNobody && readHostStatus() != before)
            asm volatile("vldmxcsr %0" : : "m"(before));
        return finish<Singles>(*core, operands, results, bytes);
    }
    return isUnfinished;
}

// --- The choice of a routine

template <class Format>
VectorRoutine findTwoSource(VectorTwoSource wanted, bool flushes)
{
    // The operation is known only at run time, but the routines are templates. This goes through
    // the numbers at compile time and keeps the routine whose number is the wanted one; without a
    // match, the pointer stays null.
    const auto find = [&]<std::size_t... i>(std::index_sequence<i...>) {
        VectorRoutine found = nullptr;
        const auto tryOne = [&]<std::size_t number>() {
            constexpr auto operation = static_cast<VectorTwoSource>(number);
            constexpr VectorTwoSource ofEach = withinPairs(operation);
            constexpr bool isSum = ofEach == Add || operation == Subtract || operation == AbsoluteDifference;
            // Leaves out operations that calculate and calculateComplex have no case for, so that
            // no routine is made for them.
            if constexpr (isSum || isExtreme(ofEach) || isComparison(operation) || isStep(operation) || isComplex(operation) || mayUnderflow(operation))
                if (operation == wanted && !(flushes && mayUnderflow(operation)))
                    found = executeTwoSource<Format, operation>;
        };
        (tryOne.template operator()<i>(), ...);
        return found;
    };
    return find(std::make_index_sequence<static_cast<std::size_t>(ComplexAdd270) + 1>{});
}

template <class Format>
VectorRoutine findOneSource(VectorOneSource wanted)
{
    using enum VectorOneSource;
    const auto find = [&]<std::size_t... i>(std::index_sequence<i...>) {
        VectorRoutine found = nullptr;
        const auto tryOne = [&]<std::size_t number>() {
            constexpr auto operation = static_cast<VectorOneSource>(number);
            // Estimates, roundings, comparisons and roots are covered; operations declared before
            // Absolute have no case in executeOneSource, and give a null pointer.
            if constexpr (operation >= Absolute && operation != ReciprocalExponent)
                if (operation == wanted)
                    found = executeOneSource<Format, operation>;
        };
        (tryOne.template operator()<i>(), ...);
        return found;
    };
    return find(std::make_index_sequence<static_cast<std::size_t>(SquareRoot) + 1>{});
}

template <class Format>
VectorRoutine findAcrossLanes(VectorTwoSource operation)
{
    switch (operation) {
    case Add: return executeAcrossLanes<Format, Add>;
    // The two kinds differ only in how they treat NaNs, which aren't ordinary and don't get this
    // far.
    case Maximum: case MaximumNumber: return executeAcrossLanes<Format, Maximum>;
    case Minimum: case MinimumNumber: return executeAcrossLanes<Format, Minimum>;
    default: return nullptr;
    }
}

template <class Format>
VectorRoutine find(VectorRoutine general, const VectorOperands &operands, bool flushes)
{
    using namespace vector;
    // Only meaningful for the general routines of two sources or across lanes; for the others it
    // isn't used.
    const auto operation = static_cast<VectorTwoSource>(operands.operation);
    if (general == floatTwoSource)
        return findTwoSource<Format>(operation, flushes);
    if (general == floatOneSource)
        return findOneSource<Format>(static_cast<VectorOneSource>(operands.operation));
    if (general == floatAcrossLanes)
        return findAcrossLanes<Format>(operation);
    if (general == floatToFixed)
        return executeToFixed<Format>;
    if (general == fixedToFloat)
        return executeFromFixed<Format>;
    // Halves have no fast routine for this, and get a null pointer.
    if constexpr (!std::is_same_v<Format, Halves>)
        if (general == roundBounded)
            return executeRoundBounded<Format>;
    return nullptr;
}

}

VectorRoutine vector::findFasterFloatRoutine(VectorRoutine general, const VectorOperands &operands, bool flushes)
{
    // Asked once, at the first call. The routines are compiled for these instructions, so none may
    // be handed out on a host without them.
    static const bool canCalculate = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("f16c");
    if (!canCalculate)
        return nullptr;
    if (general == floatTwoSource) {
        // Here a long shape means that halves are multiplied and added to singles, whatever the
        // operation is; multiplyHalves looks at it itself.
        if (operands.getShape() == VectorShape::Long)
            return multiplyHalves;
        switch (static_cast<VectorTwoSource>(operands.operation)) {
        case BFloat16DotProduct: return addBFloatProducts<false>;
        case BFloat16MatrixMultiply: return addBFloatProducts<true>;
        // A multiply-add can have a tiny result, so it is refused if the guest flushes. The two
        // above needn't be, because addBFloatProducts accepts only numbers of moderate size.
        case BFloat16MultiplyAddEven: return flushes ? nullptr : multiplyBFloats<BFloat16MultiplyAddEven>;
        case BFloat16MultiplyAddOdd: return flushes ? nullptr : multiplyBFloats<BFloat16MultiplyAddOdd>;
        default: break;
        }
    }
    if (general == convertToBFloat16)
        return convertToBFloats;
    // The host can't round to odd, so that conversion stays with the general routine.
    if (general == convertPrecision)
        return operands.rounding(Rounding::TiesToEven) == Rounding::ToOdd ? nullptr : operands.getShape() == VectorShape::Long ? widen : narrow;
    switch (operands.size) {
    // Halves don't depend on "flushes": their routines look at their own flag in the core when
    // they are executed.
    case 1: return find<Halves>(general, operands, false);
    case 2: return find<Singles>(general, operands, flushes);
    default: return find<Doubles>(general, operands, flushes);
    }
}
