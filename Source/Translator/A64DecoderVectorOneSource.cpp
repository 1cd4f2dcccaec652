/*
 * Decodes vector instructions with one source and queues them once the encoding is known to exist.
 * decodeVectorTwoRegisters() handles the integer opcodes and passes the rest to
 * decodeVectorFloatOneSource(), which decodeVectorTwoRegistersHalf() also enters, with the size
 * for half precision. Small tables map opcode, U and in part bit 23 to an operation, and an empty
 * entry means that the encoding is UNDEFINED. Plain operations go through queueVectorOneSource(),
 * while conversions emit operations of their own. The reductions borrow the operations with two
 * sources and apply them between the elements of one register.
 */
#include "Translator/A64Decoder.h"

#include <optional>

// Decodes the A64 vector instructions with one source, and those that reduce a vector to one element.

using Op = OpEmitter;
using enum VectorOneSource;

namespace {

// Any: unsigned integers, or those whose sign makes no difference
constexpr VectorElement Any = VectorElement::Integer, Sign = VectorElement::SignedInteger, Float = VectorElement::Float;

using Row = std::optional<VectorOneSource>;

// By opcode and U, from opcode 7.
constexpr Row integerOperations[][2] = {
    {SaturatingAbsolute, SaturatingNegate}, {IsPositive, IsPositiveOrZero}, {IsZero, IsNegativeOrZero}, {IsNegative, {}},
    {Absolute, Negate},
};

// By opcode and U, from opcode 12.
constexpr Row floatOperations[][2] = {{IsPositive, IsPositiveOrZero}, {IsZero, IsNegativeOrZero}, {IsNegative, {}}, {Absolute, Negate}};

// By opcode, U and bit 23, from opcode 24.
constexpr Row floatRoundings[][2][2] = {
    {{RoundToNearestEven, RoundUp}, {RoundToNearestAway, {}}},
    {{RoundDown, RoundTowardsZero}, {RoundExact, RoundCurrentMode}},
};

}

void A64Decoder::queueVectorOneSource(VectorOneSource operation, const VectorForm &form)
{
    // The integer estimates of opcode 28 use two of the same operations, so the element type has
    // to be tested too. They never merge.
    const bool estimates = form.element == Float
        && (operation == ReciprocalEstimate || operation == ReciprocalExponent || operation == ReciprocalSquareRootEstimate);
    checkVectorAccess(estimates && isScalar());
    emit<&Op::vectorOneSource>(operation, form, vd(), vn(), estimates && mayMergeScalar());
}

// For conversions and estimates: whether software can ask (by FPCR.NEP) that a scalar result leaves the bits above it in the destination
// register unchanged.
bool A64Decoder::mayMergeScalar() const
{
    return isScalar() && features.hasV87FpEnhancements;
}

void A64Decoder::decodeVectorTwoRegisters()
{
    const std::uint32_t opcode = bits(16, 12), size = bits(23, 22);
    const bool u = bit(29), quad = bit(30), second = bit(23);
    const VectorElement element = u ? Any : Sign;
    const auto queueIf = [&](bool exists, VectorOneSource operation, const VectorForm &form) {
        if (!exists)
            return replaceWithUndefined();
        queueVectorOneSource(operation, form);
    };

    // A break doesn't reject the instruction: it goes on to decodeVectorFloatOneSource(), which
    // makes the opcodes it doesn't know UNDEFINED. An opcode that only exists for integers must
    // therefore not get a case there.
    switch (opcode) {
    case 0: case 1: { // reverse the elements within containers of 8, 4 or 2 bytes
        // This is the log2 of the container's bytes: 3 for opcode 0, 2 with U, and 1 for opcode 1.
        // Opcode 1 with U gives 0, for which no element is small enough, so that it is rejected.
        const std::uint32_t containerSize = 3 - (2 * opcode + u);
        if (isScalar() || size >= containerSize)
            break;
        checkVectorAccess();
        return emit<&Op::vectorReverseElements>(vectorForm(Any, size), vd(), vn(), 1u << containerSize);
    }
    // Each pair makes one result of twice the width, so 16 bytes give 8 results. quad is the
    // length of the source here and doesn't select its upper half.
    case 2: case 6:
        return queueIf(!isScalar() && size < 3, opcode == 2 ? AddPairs : AccumulatePairs,
            {element, size, (quad ? 8u : 4u) >> size, VectorShape::Long, !quad});
    case 3:
        if (isVectorOfOne(size))
            break;
        checkVectorAccess();
        return emit<&Op::vectorSaturatingAccumulate>(vectorForm(element, size), vd(), vn());
    case 4:
        return queueIf(!isScalar() && size < 3, u ? CountLeadingZeros : CountLeadingSigns, vectorForm(Any, size));
    case 5:
        // size tells operations apart here instead of giving the width: Not has 0 and ReverseBits
        // 1, but both work on bytes.
        return queueIf(!isScalar() && size <= u, !u ? CountOnes : size == 0 ? Not : ReverseBits, vectorForm(Any, 0));
    case 7: case 8: case 9: case 10: case 11: {
        const Row operation = integerOperations[opcode - 7][u];
        // Of the scalar forms, only those of opcode 7 exist for each size; the others need 64-bit
        // elements.
        if (!operation || isVectorOfOne(size) || (isScalar() && opcode != 7 && size != 3))
            break;
        return queueVectorOneSource(*operation, vectorForm(Sign, size));
    }
    case 18:
        return queueIf(size < 3 && (u || !isScalar()), u ? SaturatingNarrowToUnsigned : Narrow,
            vectorForm(u ? Sign : Any, size, VectorShape::Narrow));
    case 19:
        return queueIf(size < 3 && u && !isScalar(), ShiftLeftByWidth, vectorForm(Any, size, VectorShape::Long));
    case 20:
        return queueIf(size < 3, SaturatingNarrow, vectorForm(element, size, VectorShape::Narrow));
    case 22: case 23:
        return decodeVectorPrecisionConversion();
    case 28:
        if (second)
            return queueIf(!isScalar() && size == 2, u ? ReciprocalSquareRootEstimate : ReciprocalEstimate, vectorForm(Any, 2));
        break;
    case 30: case 31:
        // Opcode 31 with bit 23 set is a square root or a reciprocal exponent, which
        // decodeVectorFloatOneSource() handles. Past the next test bit 23 is clear, so size is 0
        // or 1, and 2 + size means single or double precision.
        if (second && opcode == 31)
            break;
        if (second || isScalar() || !features.hasFrint || isVectorOfOne(2 + size))
            return replaceWithUndefined();
        checkVectorAccess();
        return emit<&Op::vectorRoundToIntegralBounded>(vectorForm(Float, 2 + size), vd(), vn(), opcode == 30 ? 32u : 64u, u);
    }
    decodeVectorFloatOneSource(2 + (size & 1));
}

void A64Decoder::decodeVectorTwoRegistersHalf()
{
    if (!features.hasFp16)
        return replaceWithUndefined();
    decodeVectorFloatOneSource(1);
}

// Calculations with floating-point numbers of any format. size: 1 for half precision, 2 for single, 3 for double
void A64Decoder::decodeVectorFloatOneSource(std::uint32_t size)
{
    const std::uint32_t opcode = bits(16, 12);
    const bool u = bit(29), second = bit(23);
    const VectorForm form = vectorForm(Float, size);
    if (isVectorOfOne(size))
        return replaceWithUndefined();

    Row operation;
    switch (opcode) {
    case 12: case 13: case 14: case 15:
        if (second && !(isScalar() && opcode == 15))
            operation = floatOperations[opcode - 12][u];
        break;
    case 24: case 25:
        if (!isScalar())
            operation = floatRoundings[opcode - 24][u][second];
        break;
    case 26: case 27: case 28: {
        if (opcode == 28 && second)
            break;
        // The values are 0 for nearest even, 1 for up, 2 for down and 3 for towards zero. Opcode
        // 27 with bit 23 set gives 2 * 1 + 1 = 3.
        const std::uint32_t rounding = opcode == 28 ? nearestAway : 2 * (opcode - 26) + second;
        checkVectorAccess();
        return emit<&Op::vectorFpToFixed>(form, vd(), vn(), u, rounding, 0u, mayMergeScalar());
    }
    case 29:
        if (second) {
            operation = u ? ReciprocalSquareRootEstimate : ReciprocalEstimate;
            break;
        }
        checkVectorAccess();
        return emit<&Op::vectorFixedToFp>(form, vd(), vn(), u, 0u, mayMergeScalar());
    case 31:
        // With U this is a vector operation, without it a scalar one; the other two combinations
        // don't exist.
        if (second && u != isScalar())
            operation = isScalar() ? ReciprocalExponent : SquareRoot;
        break;
    }
    if (!operation)
        return replaceWithUndefined();
    queueVectorOneSource(*operation, form);
}

// Conversion between formats, the smaller of which has 16 or 32 bits.
void A64Decoder::decodeVectorPrecisionConversion()
{
    const std::uint32_t size = 1 + bits(22, 22);
    const bool widens = bit(12), u = bit(29), toBFloat16 = bit(23);
    // Rounding to odd is the only one of these with a scalar form, and it only goes from double to
    // single precision. It keeps a second narrowing afterwards from rounding twice.
    const bool exists = widens ? !isScalar() && !u && !toBFloat16
        : toBFloat16 ? !isScalar() && !u && size == 1 && features.hasBf16
        : u ? size == 2 // rounds to odd
        : !isScalar();
    if (!exists)
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorFpConvertPrecision>(vectorForm(Float, size, widens ? VectorShape::Long : VectorShape::Narrow), vd(), vn(),
        u, toBFloat16, mayMergeScalar());
}

void A64Decoder::decodeVectorAcrossLanes()
{
    using enum VectorTwoSource;
    const std::uint32_t opcode = bits(16, 12), size = bits(23, 22);
    const bool u = bit(29), quad = bit(30);
    const auto queue = [&](VectorTwoSource operation, VectorElement element, std::uint32_t elementSize,
                           VectorShape shape = VectorShape::Same) {
        const VectorForm form{element, elementSize, (quad ? 16u : 8u) >> elementSize, shape, true};
        // Neither 64-bit elements nor a pair of 32-bit ones can be reduced here, so a form that is
        // used has 4 to 16 elements.
        if (elementSize == 3 || (elementSize == 2 && !quad))
            return replaceWithUndefined();
        checkVectorAccess();
        emit<&Op::vectorAcrossLanes>(operation, form, vd(), vn());
    };
    switch (opcode) {
    case 3: return queue(Add, u ? Any : Sign, size, VectorShape::Long);
    case 10: return queue(Maximum, u ? Any : Sign, size);
    case 26: return queue(Minimum, u ? Any : Sign, size);
    case 27:
        if (!u)
            return queue(Add, Any, size);
        break;
    case 12: case 15:
        // U chooses the format here, not the sign: 1 + u is 1 for half precision and 2 for single.
        if (bit(22) || (!u && !features.hasFp16))
            break;
        if (opcode == 12)
            return queue(bit(23) ? MinimumNumber : MaximumNumber, Float, 1 + u);
        return queue(bit(23) ? Minimum : Maximum, Float, 1 + u);
    }
    replaceWithUndefined();
}

// Combines the two elements of a register into one.
void A64Decoder::decodeScalarPairwise()
{
    using enum VectorTwoSource;
    const std::uint32_t opcode = bits(16, 12), size = bits(23, 22);
    const bool u = bit(29), second = bit(23);
    const auto queue = [&](VectorTwoSource operation, VectorElement element, std::uint32_t elementSize) {
        checkVectorAccess();
        emit<&Op::vectorPairwiseScalar>(operation, VectorForm{element, elementSize, 2, VectorShape::Same, true}, vd(), vn());
    };
    // This has to precede the next test, which would reject it: U is clear, and a size of 3 has
    // bit 22 set.
    if (opcode == 27 && !u && size == 3)
        return queue(Add, Any, 3);
    if (!u && (bit(22) || !features.hasFp16))
        return replaceWithUndefined();
    const std::uint32_t floatSize = u ? 2 + (size & 1) : 1;
    switch (opcode) {
    case 12: return queue(second ? MinimumNumber : MaximumNumber, Float, floatSize);
    case 13:
        if (!second)
            return queue(Add, Float, floatSize);
        break;
    case 15: return queue(second ? Minimum : Maximum, Float, floatSize);
    }
    replaceWithUndefined();
}
