/*
 * Turns each instruction into one queued operation, or into an undefined one if the encoding is
 * reserved, a feature is absent or a register of a wide operand is odd. Constants and constant
 * shifts go out as operations with two sources, the second being an immediate. The rest is first
 * split by bits 17 and 16 into four groups, each of which decodes its own opcode and size.
 * Reserved cases must be rejected before anything is emitted, and operations that use bit 6 as
 * part of the opcode need their own test of the registers, as that bit then doesn't give the
 * length of the vector.
 */
#include "Translator/AArch32Decoder.h"

#include "Translator/ModifiedImmediate.h"
#include "Translator/VectorEncodings.h"

#include <bit>

// Decodes the Advanced SIMD instructions that have one source register or a constant, and those for AES and SHA encoded among them.

using namespace vectors;
using enum VectorOneSource;

namespace {

using Row = std::optional<VectorOneSource>;

// By the lowest bits of the opcode
constexpr VectorOneSource integerOperations[] = {CountLeadingSigns, CountLeadingZeros, CountOnes, Not};
// Indexed by bits 9 to 7. The gap at 5 is where the integer form encodes a hash instruction, which
// is decoded before the lookup; for floating point it is undefined.
constexpr Row comparisonsWithZero[] = {IsPositive, IsPositiveOrZero, IsZero, IsNegativeOrZero, IsNegative, {}, Absolute, Negate};
// Indexed by the opcode less 8. The gaps are opcodes 12 and 14, the conversions of precision,
// which have a case of their own.
constexpr Row floatRoundings[] = {RoundToNearestEven, RoundExact, RoundToNearestAway, RoundTowardsZero, {}, RoundDown, {}, RoundUp};

}

// --- Constants

void AArch32Decoder::decodeOneRegisterAndModifiedImmediate()
{
    const std::uint32_t cmode = bits(11, 8), imm8 = bits(24, 24) << 7 | bits(18, 16) << 4 | bits(3, 0);
    const bool op = bit(5);
    if (isMispaired({dd()}) || (cmode == 15 && op))
        return replaceWithUndefined();
    const std::uint32_t shift = cmode >> 1;
    // Shifts 0 and 4 leave the byte in its lowest place and 7 doesn't shift it, so zero is an
    // ordinary constant there. In the other forms it is only reported, and decoding goes on.
    if (imm8 == 0 && shift != 0 && shift != 4 && shift != 7)
        report(Unpredictable::ZeroConstant);
    std::uint64_t value = decodeModifiedImmediate(op, cmode, imm8, false);
    VectorTwoSource operation = VectorTwoSource::Move;
    // Below 12, an odd cmode combines the constant with the old value of the destination. AndNot
    // takes the constant as it is, and only a move gets it inverted. With cmode 14, op selects
    // another expansion of imm8 instead, so the value must stay as decoded.
    if (cmode < 12 && (cmode & 1))
        operation = op ? VectorTwoSource::AndNot : VectorTwoSource::Or;
    else if (cmode < 14 && op)
        value = ~value;
    emit<&Op::vectorTwoSourceImmediate>(operation, vectorForm(Any, 2), dd(), dd(), value);
}

// --- Shifts by a constant, and conversions of fixed-point numbers

void AArch32Decoder::decodeTwoRegistersAndShift()
{
    const std::uint32_t opcode = bits(11, 8), encoded = bits(7, 7) << 6 | bits(21, 16);
    const bool u = bit(24), second = bit(6);
    // The highest set bit gives the size: 8 to 15 means bytes, 16 to 31 halfwords, 32 to 63 words,
    // and 64 upwards doublewords. Values below 8 must not get here, since the size would wrap
    // below zero.
    const auto size = static_cast<std::uint32_t>(std::bit_width(encoded)) - 4, width = 8u << size;
    if (opcode >= 12)
        return decodeVectorFixedPoint();

    // For shifts that change the width of elements, bit Q belongs to the opcode.
    const bool changesWidth = opcode >= 8;
    const ShiftRow row = !changesWidth ? shiftRow(2 * opcode, u) : opcode == 10 && second ? ShiftRow{} : shiftRow(2 * opcode + second, u);
    // If the width changes, only the wide side fills a pair of registers: the source when
    // narrowing, the destination when widening.
    const bool isMisplaced = row.shape == VectorShape::Narrow ? isOdd(dm()) : row.shape == VectorShape::Long ? isOdd(dd()) : isMispaired({dd(), dm()});
    if (row.direction == ShiftRow::None || (changesWidth && size == 3) || isMisplaced)
        return replaceWithUndefined();
    // Right shifts become negative amounts. For bytes, an encoded 13 is 13 - 16 = -3, a shift to
    // the right by 3, or 13 - 8 = 5 to the left. So right shifts reach from 1 to the full width,
    // left ones from 0 to the width less 1.
    const std::int64_t amount = std::int64_t{encoded} - (row.direction == ShiftRow::Right ? 2 * width : width);
    emit<&Op::vectorTwoSourceImmediate>(row.operation, vectorForm(row.element, size, row.shape), dd(), dm(),
                                        inEachElement(static_cast<std::uint64_t>(amount), size));
}

void AArch32Decoder::decodeVectorFixedPoint()
{
    const std::uint32_t imm6 = bits(21, 16), fractionBits = 64 - imm6;
    const bool isHalf = !bit(9), toFixed = bit(8), isUnsigned = bit(24);
    const std::uint32_t size = isHalf ? 1 : 2;
    // The fraction can't have more bits than the element: words need an imm6 of at least 32,
    // halfwords of at least 48. An imm6 of 63 means one bit.
    if (bit(7) || fractionBits > 8u << size || (isHalf && !features.hasFp16) || isMispaired({dd(), dm()}))
        return replaceWithUndefined();
    if (toFixed)
        return emit<&Op::vectorFpToFixed>(vectorForm(Float, size), dd(), dm(), isUnsigned, towardsZero, fractionBits, false);
    emit<&Op::vectorFixedToFp>(vectorForm(Float, size), dd(), dm(), isUnsigned, fractionBits, false);
}

// --- One source

void AArch32Decoder::queueVectorOneSource(VectorOneSource operation, const VectorForm &form)
{
    emit<&Op::vectorOneSource>(operation, form, dd(), dm(), false);
}

void AArch32Decoder::decodeTwoRegistersMiscellaneous()
{
    switch (bits(17, 16)) {
    case 0: return decodeVectorIntegerOneSource();
    case 1: return decodeVectorComparisonWithZero();
    case 2: return decodeVectorRearrangement();
    default: return decodeVectorConversion();
    }
}

void AArch32Decoder::decodeVectorIntegerOneSource()
{
    const std::uint32_t opcode = bits(10, 7), size = bits(19, 18);
    const bool second = bit(7);
    // The lowest bit of the opcode marks the unsigned variant of the pairwise additions.
    const VectorElement element = second ? Any : Sign;
    const auto queueIf = [&](bool exists, VectorOneSource operation, const VectorForm &form) {
        if (!exists)
            return replaceWithUndefined();
        queueVectorOneSource(operation, form);
    };
    // Bit 6 selects the operation here, giving numbers 4 to 7 together with bit 7. The vectors are
    // always 128 bits long, so both registers must be even, and this comes before the test that
    // suits the other opcodes.
    if (opcode == 6 || opcode == 7) {
        if (size != 0 || !features.hasAes || state.cryptographyDisabled || isOdd(dd()) || isOdd(dm()))
            return replaceWithUndefined();
        checkNotInItBlock();
        return emit<&Op::cryptoOneSource>(4 + bits(7, 6), dd(), dm());
    }
    if (isMispaired({dd(), dm()}))
        return replaceWithUndefined();
    switch (opcode) {
    case 0: case 1: case 2: { // reverse the elements within containers of 8, 4 or 2 bytes
        // As a power of two: opcode 1 gives 2, a container of 4 bytes, in which bytes and
        // halfwords can be reversed, but not words.
        const std::uint32_t containerSize = 3 - opcode;
        if (size >= containerSize)
            break;
        return emit<&Op::vectorReverseElements>(vectorForm(Any, size), dd(), dm(), 1u << containerSize);
    }
    case 4: case 5: case 12: case 13:
        // The count is that of the results, which are half as many and twice as wide: 16 bytes
        // give 8 >> 0 = 8 sums of 16 bits.
        return queueIf(size < 3, opcode < 8 ? AddPairs : AccumulatePairs,
                       {element, size, (bit(6) ? 8u : 4u) >> size, VectorShape::Long});
    case 8: case 9: case 10: case 11:
        // Counting set bits and inverting exist for bytes only.
        return queueIf(opcode < 10 ? size < 3 : size == 0, integerOperations[opcode - 8], vectorForm(Any, size));
    case 14: case 15:
        return queueIf(size < 3, second ? SaturatingNegate : SaturatingAbsolute, vectorForm(Sign, size));
    }
    replaceWithUndefined();
}

// The size that instructions with one source give for floating-point elements; 0 for none.
std::uint32_t AArch32Decoder::floatSizeField() const
{
    const std::uint32_t size = bits(19, 18);
    return size == 2 || (size == 1 && hasFormat(FpFormat::Half)) ? size : 0;
}

// Comparisons with zero, absolute values and negated ones
void AArch32Decoder::decodeVectorComparisonWithZero()
{
    const std::uint32_t opcode = bits(9, 7), size = bits(19, 18);
    const bool isFloat = bit(10);
    // Has to precede the lookup, whose entry 5 is empty. Bit 6 must be set, although the operation
    // isn't one on whole vectors.
    if (opcode == 5 && !isFloat) {
        if (!bit(6) || size != 2 || !features.hasSha1 || state.cryptographyDisabled || isOdd(dd()) || isOdd(dm()))
            return replaceWithUndefined();
        checkNotInItBlock();
        return emit<&Op::cryptoOneSourceAlt>(0u, dd(), dm());
    }
    const Row operation = comparisonsWithZero[opcode];
    if (!operation || isMispaired({dd(), dm()}) || (isFloat ? floatSizeField() == 0 : size == 3))
        return replaceWithUndefined();
    if (isFloat && size == 1)
        checkNotInItBlock();
    queueVectorOneSource(*operation, vectorForm(isFloat ? Float : Sign, size));
}

// Elements that change places, registers or width, and floating-point numbers that are rounded
void AArch32Decoder::decodeVectorRearrangement()
{
    const std::uint32_t opcode = bits(10, 7), size = bits(19, 18);
    const bool quad = bit(6);
    const auto permuteIf = [&](bool exists, VectorPermutation permutation) {
        if (!exists || isMispaired({dd(), dm()}))
            return replaceWithUndefined();
        emit<&Op::vectorPermuteBoth>(permutation, vectorForm(Any, size), dd(), dm());
    };
    // Bit 6 belongs to the opcode, and size is that of the narrow results, so 3 would need sources
    // of 128 bits.
    const auto narrowIf = [&](bool exists, VectorOneSource operation, VectorElement element) {
        if (!exists || size == 3 || isOdd(dm()))
            return replaceWithUndefined();
        queueVectorOneSource(operation, vectorForm(element, size, VectorShape::Narrow));
    };
    switch (opcode) {
    case 0: return permuteIf(size == 0, VectorPermutation::Swap);
    case 1: return permuteIf(size < 3, VectorPermutation::Transpose);
    // In 64 bits there are just two words, for which unzipping and zipping would equal the
    // transposition.
    case 2: return permuteIf(size < (quad ? 3u : 2u), VectorPermutation::Unzip);
    case 3: return permuteIf(size < (quad ? 3u : 2u), VectorPermutation::Zip);
    case 4: return narrowIf(true, quad ? SaturatingNarrowToUnsigned : Narrow, quad ? Sign : Any);
    case 5: return narrowIf(true, SaturatingNarrow, quad ? Any : Sign);
    // Shifts by the full width of the element, one more than the constant shifts to the left can
    // encode.
    case 6:
        if (quad || size == 3 || isOdd(dd()))
            break;
        return queueVectorOneSource(ShiftLeftByWidth, vectorForm(Any, size, VectorShape::Long));
    case 7:
        if (size != 2 || !(quad ? features.hasSha256 : features.hasSha1) || state.cryptographyDisabled || isOdd(dd()) || isOdd(dm()))
            break;
        checkNotInItBlock();
        return emit<&Op::cryptoOneSourceAlt>(quad ? 2u : 1u, dd(), dm());
    case 12: case 14: {
        // When narrowing, bit 6 chooses the format of the result; when widening, it must be clear.
        const bool widens = opcode == 14, toBFloat16 = quad;
        const bool exists = toBFloat16 ? !widens && features.hasAArch32Bf16 : features.hasSimdHalfPrecision();
        if (size != 1 || !exists || isOdd(widens ? dd() : dm()))
            break;
        return emit<&Op::vectorFpConvertPrecision>(vectorForm(Float, 1, widens ? VectorShape::Long : VectorShape::Narrow), dd(), dm(),
                                                   false, toBFloat16, false);
    }
    // Opcodes 0 to 7 all have cases above, so the index can't fall below zero.
    default: {
        const Row rounding = floatRoundings[opcode - 8];
        if (!rounding || !features.hasSimdDirectedRounding || floatSizeField() == 0 || isMispaired({dd(), dm()}))
            break;
        checkNotInItBlock();
        return queueVectorOneSource(*rounding, vectorForm(Float, size));
    }
    }
    replaceWithUndefined();
}

// Conversions between floating point and integers, and estimates of reciprocals
void AArch32Decoder::decodeVectorConversion()
{
    const std::uint32_t opcode = bits(10, 7), size = bits(19, 18);
    const bool second = bit(7);
    if (isMispaired({dd(), dm()}))
        return replaceWithUndefined();
    // These estimates work on integers, so they must be taken out before the size is tested as one
    // of floating point.
    if (opcode == 8 || opcode == 9) {
        if (size != 2)
            return replaceWithUndefined();
        return queueVectorOneSource(second ? ReciprocalSquareRootEstimate : ReciprocalEstimate, vectorForm(Any, 2));
    }
    if (floatSizeField() == 0 || (opcode < 8 && !features.hasSimdDirectedRounding))
        return replaceWithUndefined();
    const VectorForm form = vectorForm(Float, size);
    if (size == 1 || opcode < 8)
        checkNotInItBlock();
    // Bits 9 and 8 name the rounding and bit 7 makes the result unsigned: opcode 5 is rounding 2,
    // unsigned. No fraction bits means plain integers.
    if (opcode < 8)
        return emit<&Op::vectorFpToFixed>(form, dd(), dm(), second, namedRoundings[bits(9, 8)], 0u, false);
    if (opcode < 12)
        return queueVectorOneSource(second ? ReciprocalSquareRootEstimate : ReciprocalEstimate, form);
    if (opcode < 14)
        return emit<&Op::vectorFixedToFp>(form, dd(), dm(), second, 0u, false);
    emit<&Op::vectorFpToFixed>(form, dd(), dm(), second, towardsZero, 0u, false);
}
