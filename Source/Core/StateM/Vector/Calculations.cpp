/*
 * Carries out integer and bitwise operations on vector registers and offers them as a table that
 * pairs encodings with functions. The functions take register numbers and, where it matters, the
 * element size from the instruction, copy the operands into local lanes, fill a separate or copied
 * result and write it once, so a destination may also be a source. Most formulas are small lambdas
 * passed as template arguments to shared loops, so a similar instruction needs just a lambda and a
 * row. State beyond the registers is the carry in FPSCR, which links the words of long additions,
 * and the note that an active element saturated.
 */
#include "Core/StateM/Vector/Arithmetic.h"

#include <bit>

// Calculations with each element of a vector, and with the bits of whole vectors. The functions return a VectorUnit::Stop.

namespace {

// --- Two operands. Results are calculated with 64 bits. What doesn't fit the element is cut off, or saturates.

template <Second second, Sign sign, auto calculation>
std::uint32_t calculate(VectorExecution &execution)
{
    // The size field selects the element type, and the lambda is compiled for each type it can be
    // called with. Plain addition and subtraction use Sign::Never, since the low bits that are
    // kept are the same for signed and unsigned elements.
    return withSign<sign>(execution, execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        Lanes<Element> result;
        // The cast keeps the low bits: with unsigned bytes, 3 - 5 is -2 in 64 bits and becomes
        // 254.
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(calculation(Wide{a[i]}, Wide{b[i]}));
        execution.write(execution.d(), result);
    });
}

// Differs from calculate() in clamping instead of cutting off. With unsigned bytes, 200 + 100
// gives 255 and 3 - 5 gives 0. Inactive elements are calculated too, but must not note a
// saturation, hence the isActive() argument.
template <Second second, Sign sign, auto calculation>
std::uint32_t calculateSaturating(VectorExecution &execution)
{
    return withSign<sign>(execution, execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = readSecond<second, Element>(execution);
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = saturate<Element>(execution, execution.isActive<Element>(i), calculation(Wide{a[i]}, Wide{b[i]}));
        execution.write(execution.d(), result);
    });
}

constexpr auto add = [](Wide a, Wide b) { return a + b; };
constexpr auto subtract = [](Wide a, Wide b) { return a - b; };
// Compares before subtracting, so the result is never negative. For signed bytes -128 and 127 it
// is 255, which is stored as the bits 0xFF.
constexpr auto difference = [](Wide a, Wide b) { return a < b ? b - a : a - b; };
constexpr auto halvedSum = [](Wide a, Wide b) { return (a + b) >> 1; };
// The shift rounds towards minus infinity, unlike a division by 2: 3 - 4 gives -1, not 0. It needs
// the sign of the 64-bit difference, so the halving must come before the cast to the element.
constexpr auto halvedDifference = [](Wide a, Wide b) { return (a - b) >> 1; };
// The added 1 rounds halves up: 1 and 2 give 2 here, but 1 in halvedSum.
constexpr auto roundedMean = [](Wide a, Wide b) { return (a + b + 1) >> 1; };
constexpr auto greater = [](Wide a, Wide b) { return a < b ? b : a; };
constexpr auto lesser = [](Wide a, Wide b) { return b < a ? b : a; };

// --- One operand

template <auto calculation>
std::uint32_t calculateOne(VectorExecution &execution)
{
    // The element is passed on in its own type, not as Wide, because leadingZeros and
    // leadingSignBits count within the width of their argument. The lambdas that take a Wide
    // convert it themselves.
    return withSigned(execution.bits(19, 18), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.m());
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(calculation(a[i]));
        execution.write(execution.d(), result);
    });
}

// Saturates only for the lowest value of a type, whose negation doesn't fit: the byte -128 becomes
// 127 here, but stays -128 in calculateOne().
template <auto calculation>
std::uint32_t calculateOneSaturating(VectorExecution &execution)
{
    return withSigned(execution.bits(19, 18), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.m());
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = saturate<Element>(execution, execution.isActive<Element>(i), calculation(Wide{a[i]}));
        execution.write(execution.d(), result);
    });
}

constexpr auto magnitude = [](Wide a) { return a < 0 ? -a : a; };
constexpr auto negative = [](Wide a) { return -a; };
// std::countl_zero accepts only unsigned types. A zero element gives its full width, such as 8 for
// a byte.
constexpr auto leadingZeros = [](auto a) { return std::countl_zero(static_cast<std::make_unsigned_t<decltype(a)>>(a)); };
constexpr auto leadingSignBits = [](auto a) {
    using Unsigned = std::make_unsigned_t<decltype(a)>;
    // Bits that equal their upper neighbour become 0 in the exclusive or. The top bit is always 0,
    // as the shift copies the sign, and the 1 taken off keeps it from being counted. The byte 0xF0
    // gives 0x08, so 4 - 1 = 3; 0 and -1 give 7.
    return std::countl_zero(static_cast<Unsigned>(a ^ (a >> 1))) - 1;
};

// VMAXA and VMINA: compare the destination's unsigned elements with the absolute values of the other vector's.
template <auto choice>
std::uint32_t chooseMagnitude(VectorExecution &execution)
{
    return withUnsigned(execution.bits(19, 18), [&](auto element) {
        using Element = decltype(element);
        // Read as signed to find the absolute value, while the result is unsigned, so that 128
        // from the byte -128 fits.
        const auto other = execution.read<std::make_signed_t<Element>>(execution.m());
        auto result = execution.read<Element>(execution.d());
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = static_cast<Element>(choice(Wide{result[i]}, magnitude(other[i])));
        execution.write(execution.d(), result);
    });
}

// --- Complex numbers: even elements are the real parts, odd ones the imaginary parts. Before the addition, the second operand is turned by
// 90 or 270 degrees.

template <bool halves>
std::uint32_t addTurned(VectorExecution &execution)
{
    return withSigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.n()), b = execution.read<Element>(execution.m());
        const bool isThreeQuarters = execution.bit(12);
        Lanes<Element> result;
        for (std::size_t i = 0; i < result.size(); ++i) {
            // The index i ^ 1 is the other half of the same complex number. For 90 degrees, the
            // real part is a[0] - b[1] and the imaginary part a[1] + b[0]; for 270 degrees, the
            // signs swap. The partner of a 32-bit element belongs to another beat, so the rows use
            // beatByBeat.
            const Wide other = b[i ^ 1], sum = i % 2 == isThreeQuarters ? a[i] - other : a[i] + other;
            result[i] = static_cast<Element>(halves ? sum >> 1 : sum);
        }
        execution.write(execution.d(), result);
    });
}

// --- Numbers of 128 bits. The carry between their words is in FPSCR.

template <bool subtracts>
std::uint32_t addWithCarry(VectorExecution &execution)
{
    // The carry's place among the NZCV bits. Writing this value or 0 also clears the other three.
    // A subtraction begins with the carry set, because a - b is a + ~b + 1.
    constexpr std::uint32_t carryFlag = 2;
    if (execution.bit(12) && execution.beat == 0)
        execution.core.writeFpscrNzcv(subtracts ? carryFlag : 0);
    const auto a = execution.read<std::uint32_t>(execution.n()), b = execution.read<std::uint32_t>(execution.m());
    Lanes<std::uint32_t> result{};
    std::uint64_t carry = execution.core.readFpscrNzcv() >> 1 & 1;
    bool isCounted = false;
    // Handles only the current beats, one word each. Later beats take up the carry from FPSCR,
    // which is why the initial carry is set at beat 0 alone.
    for (unsigned i = execution.beat; i < execution.end; ++i) {
        // The 64-bit carry makes the sum 64 bits wide, so bit 32 holds the carry out. For 5 - 3, 5
        // + 1 + 0xFFFFFFFC leaves 2 with a carry; 3 - 5 leaves none, which means a borrow.
        const std::uint64_t sum = a[i] + carry + (subtracts ? ~b[i] : b[i]);
        result[i] = static_cast<std::uint32_t>(sum);
        // An inactive word passes the incoming carry on unchanged to the next one.
        if (execution.isActive<std::uint32_t>(i)) {
            carry = sum >> 32;
            isCounted = true;
        }
    }
    // Without an active word, this leaves the flags alone, including N, Z and V.
    if (isCounted)
        execution.core.writeFpscrNzcv(carry ? carryFlag : 0);
    execution.write(execution.d(), result);
    return VectorUnit::Finished;
}

// --- Bits

template <auto calculation>
std::uint32_t combine(VectorExecution &execution)
{
    // Bits don't depend on their neighbours, so no element size is decoded and two 64-bit halves
    // do.
    const auto a = execution.read<std::uint64_t>(execution.n()), b = execution.read<std::uint64_t>(execution.m());
    execution.write(execution.d(), Lanes<std::uint64_t>{calculation(a[0], b[0]), calculation(a[1], b[1])});
    return VectorUnit::Finished;
}

std::uint32_t invert(VectorExecution &execution)
{
    const auto a = execution.read<std::uint64_t>(execution.m());
    execution.write(execution.d(), Lanes<std::uint64_t>{~a[0], ~a[1]});
    return VectorUnit::Finished;
}

using Words = std::uint64_t; // half a vector
constexpr auto bitAnd = [](Words a, Words b) { return a & b; };
constexpr auto bitOr = [](Words a, Words b) { return a | b; };
constexpr auto bitXor = [](Words a, Words b) { return a ^ b; };
constexpr auto bitClear = [](Words a, Words b) { return a & ~b; };
constexpr auto bitOrNot = [](Words a, Words b) { return a | ~b; };

// VBRSR: reverses the order of the lower bits of each element, and clears the others. A general register says how many these are.
std::uint32_t reverseBits(VectorExecution &execution)
{
    return withUnsigned(execution.bits(21, 20), [&](auto element) {
        using Element = decltype(element);
        constexpr unsigned width = sizeof(Element) * 8;
        const auto a = execution.read<Element>(execution.n());
        // Limiting the count to the width keeps the shifts below in range. A count of 0 leaves
        // each element 0.
        const unsigned count = std::min(execution.scalar<std::uint32_t>() & 0xFF, width);
        Lanes<Element> result{};
        // Bit 0 moves to count - 1, and so on: with a count of 3, 0b110 becomes 0b011.
        for (std::size_t i = 0; i < result.size(); ++i)
            for (unsigned bit = 0; bit < count; ++bit)
                result[i] = static_cast<Element>(result[i] | (a[i] >> bit & 1u) << (count - 1 - bit));
        execution.write(execution.d(), result);
    });
}

// VREV: reverses the order of the elements within each part of the vector that has this many bytes.
template <unsigned partBytes>
std::uint32_t reverseElements(VectorExecution &execution)
{
    return withUnsigned(execution.bits(19, 18), [&](auto element) {
        using Element = decltype(element);
        const auto a = execution.read<Element>(execution.m());
        Lanes<Element> result;
        // At least 1, since the lambda is also compiled for elements larger than the part, where
        // the division gives 0 and the mask below would have all bits set.
        constexpr std::size_t perPart = std::max<std::size_t>(partBytes / sizeof(Element), 1);
        // As perPart is a power of two, this flips the position within the part: with 8 bytes per
        // part, byte 2 comes from byte 5.
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = a[i ^ (perPart - 1)];
        execution.write(execution.d(), result);
    });
}

// An instruction needs beatByBeat if its beats read elements of other beats.
constexpr OvalinRow rows[] = {
    {OvalinEncoding::VADD_T1, calculate<Second::Vector, Sign::Never, add>},
    {OvalinEncoding::VADD_T2, calculate<Second::Scalar, Sign::Never, add>},
    {OvalinEncoding::VSUB_T1, calculate<Second::Vector, Sign::Never, subtract>},
    {OvalinEncoding::VSUB_T2, calculate<Second::Scalar, Sign::Never, subtract>},
    {OvalinEncoding::VHADD_T1, calculate<Second::Vector, Sign::ByBit28, halvedSum>},
    {OvalinEncoding::VHADD_T2, calculate<Second::Scalar, Sign::ByBit28, halvedSum>},
    {OvalinEncoding::VHSUB_T1, calculate<Second::Vector, Sign::ByBit28, halvedDifference>},
    {OvalinEncoding::VHSUB_T2, calculate<Second::Scalar, Sign::ByBit28, halvedDifference>},
    {OvalinEncoding::VRHADD_T1, calculate<Second::Vector, Sign::ByBit28, roundedMean>},
    {OvalinEncoding::VABD_T1, calculate<Second::Vector, Sign::ByBit28, difference>},
    {OvalinEncoding::VMAX_v_T1, calculate<Second::Vector, Sign::ByBit28, greater>},
    {OvalinEncoding::VMIN_v_T1, calculate<Second::Vector, Sign::ByBit28, lesser>},
    {OvalinEncoding::VQADD_T1, calculateSaturating<Second::Vector, Sign::ByBit28, add>},
    {OvalinEncoding::VQADD_T2, calculateSaturating<Second::Scalar, Sign::ByBit28, add>},
    {OvalinEncoding::VQSUB_T1, calculateSaturating<Second::Vector, Sign::ByBit28, subtract>},
    {OvalinEncoding::VQSUB_T2, calculateSaturating<Second::Scalar, Sign::ByBit28, subtract>},
    {OvalinEncoding::VABS_T1, calculateOne<magnitude>},
    {OvalinEncoding::VNEG_T1, calculateOne<negative>},
    {OvalinEncoding::VCLZ_T1, calculateOne<leadingZeros>},
    {OvalinEncoding::VCLS_T1, calculateOne<leadingSignBits>},
    {OvalinEncoding::VQABS_T1, calculateOneSaturating<magnitude>},
    {OvalinEncoding::VQNEG_T1, calculateOneSaturating<negative>},
    {OvalinEncoding::VMAX_v_T2, chooseMagnitude<greater>},
    {OvalinEncoding::VMIN_v_T2, chooseMagnitude<lesser>},
    {OvalinEncoding::VCADD_T1, beatByBeat<addTurned<false>>},
    {OvalinEncoding::VHCADD_T1, beatByBeat<addTurned<true>>},
    {OvalinEncoding::VADC_T1, addWithCarry<false>},
    {OvalinEncoding::VSBC_T1, addWithCarry<true>},
    {OvalinEncoding::VAND_T1, combine<bitAnd>},
    {OvalinEncoding::VORR_T1, combine<bitOr>},
    {OvalinEncoding::VEOR_T1, combine<bitXor>},
    {OvalinEncoding::VBIC_r_T1, combine<bitClear>},
    {OvalinEncoding::VORN_T1, combine<bitOrNot>},
    {OvalinEncoding::VMVN_r_T1, invert},
    {OvalinEncoding::VBRSR_T1, reverseBits},
    {OvalinEncoding::VREV16_T1, reverseElements<2>},
    {OvalinEncoding::VREV32_T1, reverseElements<4>},
    {OvalinEncoding::VREV64_T1, beatByBeat<reverseElements<8>>},
};

}

// The table has static storage, so the span stays valid for the whole run.
std::span<const OvalinRow> vectorCalculations() { return rows; }
