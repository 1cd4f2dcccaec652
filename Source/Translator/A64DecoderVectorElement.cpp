/*
 * Turns the by-element, copy, permute, extract, table and constant encodings into operations for
 * the emitter. A decoder ends either in replaceWithUndefined(), for an encoding that doesn't exist
 * or needs a feature the core lacks, or in checkVectorAccess() followed by one emitted operation.
 * Products by element look up a row in byElement, whose group decides the valid sizes, and meet in
 * queueVectorByElement(), which separates the register number from the index. Modified immediates
 * and shifts become operations with two sources, the second of which is a constant.
 */
#include "Translator/A64Decoder.h"

#include "Translator/ModifiedImmediate.h"
#include "Translator/VectorEncodings.h"

#include <bit>

// Decodes the A64 vector instructions that take one element of a source, move elements, or have a constant operand.

using Op = OpEmitter;
using namespace vectors;

namespace {

// Settles which values of the size field exist, which feature they need and what form the operands
// get. An empty row has None, for which decodeVectorByElement() queues nothing.
enum class Group : std::uint8_t { None, Integer, Long, Float, HalfToSingle, Complex, RoundingDoubling, Dot };

struct ElementRow {
    VectorTwoSource operation = Move;
    VectorElement element = Any;
    Group group = Group::None;
    bool hasScalarForm = false;
};

// Operations between a vector and one element of another, by opcode and U. decodeMixedProductByElement() has those of opcode 15 without U.
constexpr ElementRow byElement[][2] = {
    {{MultiplyAdd, Float, Group::HalfToSingle}, {MultiplyAdd, Any, Group::Integer}},
    {{MultiplyAdd, Float, Group::Float, true}, {ComplexMultiplyAdd0, Float, Group::Complex}},
    {{MultiplyAdd, Sign, Group::Long}, {MultiplyAdd, Any, Group::Long}},
    {{DoublingMultiplyAdd, Sign, Group::Long, true}, {ComplexMultiplyAdd90, Float, Group::Complex}},
    {{MultiplySubtract, Float, Group::HalfToSingle}, {MultiplySubtract, Any, Group::Integer}},
    {{MultiplySubtract, Float, Group::Float, true}, {ComplexMultiplyAdd180, Float, Group::Complex}},
    {{MultiplySubtract, Sign, Group::Long}, {MultiplySubtract, Any, Group::Long}},
    {{DoublingMultiplySubtract, Sign, Group::Long, true}, {ComplexMultiplyAdd270, Float, Group::Complex}},
    {{Multiply, Any, Group::Integer}, {MultiplyAdd, Float, Group::HalfToSingle}},
    {{Multiply, Float, Group::Float, true}, {MultiplyExtended, Float, Group::Float, true}},
    {{Multiply, Sign, Group::Long}, {Multiply, Any, Group::Long}},
    {{DoublingMultiply, Sign, Group::Long, true}, {}},
    {{DoublingMultiplyHigh, Sign, Group::Integer, true}, {MultiplySubtract, Float, Group::HalfToSingle}},
    {{RoundingDoublingMultiplyHigh, Sign, Group::Integer, true},
     {RoundingDoublingMultiplyAddHigh, Sign, Group::RoundingDoubling, true}},
    {{DotProduct, Sign, Group::Dot}, {DotProduct, Any, Group::Dot}},
    {{}, {RoundingDoublingMultiplySubtractHigh, Sign, Group::RoundingDoubling, true}},
};

}

// --- Operations with one element of the second source

// The bits H:L:M hold the element's number. Wider elements need fewer of them, and the rest belongs to the number of the register.
void A64Decoder::queueVectorByElement(VectorTwoSource operation, const VectorForm &form, std::uint32_t elementSize)
{
    // With H = 1, L = 0 and M = 1, hlm is 5. An elementSize of 1 uses all three bits and gives
    // element 5, 2 uses H:L and gives 5 >> 1 = 2, and 3 uses H alone and gives 1.
    const std::uint32_t hlm = bits(11, 11) << 2 | bits(21, 20);
    // For 16-bit elements M is part of the index, so that only v0 to v15 can be named.
    const Reg rm{guest::v0 + (elementSize == 1 ? bits(19, 16) : bits(20, 16))};
    MergeRegister merge = MergeRegister::None;
    if (isScalar() && form.element == Float && features.hasV87FpEnhancements)
        merge = operation == MultiplyAdd || operation == MultiplySubtract ? MergeRegister::Destination : MergeRegister::FirstSource;
    checkVectorAccess();
    emit<&Op::vectorTwoSourceByElement>(operation, form, vd(), vn(), rm, hlm >> (elementSize - 1), merge);
}

void A64Decoder::decodeVectorByElement()
{
    const std::uint32_t opcode = bits(15, 12), size = bits(23, 22);
    const bool u = bit(29), quad = bit(30), l = bit(21);
    const ElementRow &row = byElement[opcode][u];
    // This has to come before the branch for opcode 15: its row without U is empty, so that scalar
    // encodings of it are rejected here.
    if (isScalar() && !row.hasScalarForm)
        return replaceWithUndefined();
    if (opcode == 15 && !u)
        return decodeMixedProductByElement();

    switch (row.group) {
    case Group::None:
        break;
    case Group::RoundingDoubling:
        if (!features.hasRoundingDoublingMultiplyAccumulate)
            break;
        [[fallthrough]];
    case Group::Integer: case Group::Long:
        if (size != 1 && size != 2)
            break;
        return queueVectorByElement(row.operation,
            vectorForm(row.element, size, row.group == Group::Long ? VectorShape::Long : VectorShape::Same), size);
    case Group::Dot:
        if (!features.hasDotProduct || size != 2)
            break;
        return queueVectorByElement(row.operation, vectorForm(row.element, 2), 2);
    case Group::HalfToSingle:
        if (!features.hasFp16Fmlal || size != 2)
            break;
        // The size field is 2, but the elements have 16 bits: passing 1 keeps all three bits of
        // the index. quad sets the number of results, 4 or 2, while U selects the upper half of
        // the first source.
        return queueVectorByElement(row.operation, {Float, 1, quad ? 4u : 2u, VectorShape::Long, !quad, u}, 1);
    case Group::Float: {
        if (size == 1 || (size == 0 && !features.hasFp16) || (size == 3 && l) || isVectorOfOne(size))
            break;
        const std::uint32_t elementSize = size == 0 ? 1 : size;
        return queueVectorByElement(row.operation, vectorForm(Float, elementSize), elementSize);
    }
    case Group::Complex: { // elementSize is one larger: the element is a pair of numbers
        // The index counts pairs. 128 bits hold four pairs of half precision, numbered by H:L, but
        // 64 bits hold only two, so H must be 0. Pairs of single precision need 128 bits, where H
        // picks one of two and L must be 0.
        const bool exists = size == 1 ? features.hasFp16 && (quad || !bit(11)) : size == 2 && quad && !l;
        if (!exists || !features.hasComplexNumber)
            break;
        // For half precision this passes 2, so that M stays in the register number, which can then
        // be up to 31.
        return queueVectorByElement(row.operation, vectorForm(Float, size), size + 1);
    }
    }
    replaceWithUndefined();
}

void A64Decoder::decodeMixedProductByElement()
{
    const std::uint32_t size = bits(23, 22);
    const bool quad = bit(30);
    if (!bit(22)) {
        if (!features.hasInt8MatrixMultiply)
            return replaceWithUndefined();
        return queueVectorByElement(MixedSignDotProduct, vectorForm(size == 0 ? Sign : Any, 2), 2);
    }
    if (!features.hasBf16)
        return replaceWithUndefined();
    if (size == 1)
        return queueVectorByElement(BFloat16DotProduct, vectorForm(Float, 2), 2);
    // Bit 30 isn't the length of the vector here. It chooses between odd and even elements, and
    // there are four 32-bit results either way.
    queueVectorByElement(quad ? BFloat16MultiplyAddOdd : BFloat16MultiplyAddEven, {Float, 2, 4}, 1);
}

// --- Moves of elements

void A64Decoder::decodeVectorCopy()
{
    const std::uint32_t imm5 = bits(20, 16), imm4 = bits(14, 11);
    const bool quad = bit(30), betweenVectors = bit(29);
    if ((imm5 & 15) == 0)
        return replaceWithUndefined();
    // imm5 = 0b01010 has its lowest set bit at position 1: the elements have 16 bits, and the
    // index is 10 >> 2 = 2.
    const auto size = static_cast<std::uint32_t>(std::countr_zero(imm5));
    const std::uint32_t index = imm5 >> (size + 1);

    if (isScalar()) {
        if (betweenVectors || imm4 != 0)
            return replaceWithUndefined();
        checkVectorAccess();
        return emit<&Op::vectorElementToRegister>(vd(), vn(), size, false, index);
    }
    if (betweenVectors) {
        if (!quad)
            return replaceWithUndefined();
        checkVectorAccess();
        // imm5 numbers the element of the destination, imm4 that of the source. With size 1 the
        // lowest bit of imm4 is dropped, so 6 means element 3.
        return emit<&Op::vectorInsertElement>(vd(), vn(), size, index, imm4 >> size);
    }
    switch (imm4) {
    case 0: case 1:
        if (isVectorOfOne(size))
            break;
        checkVectorAccess();
        if (imm4 == 0)
            return emit<&Op::vectorDuplicateElement>(quad, vd(), vn(), size, index);
        return emit<&Op::vectorDuplicateElement>(quad, vd(), rn(), size, 0u);
    case 3:
        if (!quad)
            break;
        checkVectorAccess();
        return emit<&Op::vectorInsertElement>(vd(), rn(), size, index, 0u);
    case 5:
        // The sign is extended, so the element must be narrower than the general register: at most
        // 32 bits with quad, 16 without.
        if (size > (quad ? 2 : 1))
            break;
        checkVectorAccess(index == 0);
        if (quad)
            return emit<&Op::vectorElementToRegister>(rd(), vn(), size, true, index);
        return emit<&Op::vectorElementToGeneral>(rd(), vn(), size, index);
    case 7:
        if ((size == 3) != quad)
            break;
        checkVectorAccess(index == 0);
        return emit<&Op::vectorElementToRegister>(rd(), vn(), size, false, index);
    }
    replaceWithUndefined();
}

void A64Decoder::decodeVectorPermute()
{
    const std::uint32_t size = bits(23, 22), kind = bits(13, 12);
    // Kinds 1 to 3 become the values 0 to 2 of VectorPermutation, whose order must therefore
    // follow the encoding.
    if (kind == 0 || isVectorOfOne(size))
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorPermute>(static_cast<VectorPermutation>(kind - 1), vectorForm(Any, size), vd(), vn(), vm(), bit(14));
}

void A64Decoder::decodeVectorExtract()
{
    const std::uint32_t firstByte = bits(14, 11);
    const bool quad = bit(30);
    if (bits(23, 22) != 0 || (!quad && firstByte >= 8))
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorExtract>(quad, vd(), vn(), vm(), firstByte);
}

void A64Decoder::decodeVectorTableLookup()
{
    if (bits(23, 22) != 0)
        return replaceWithUndefined();
    checkVectorAccess();
    emit<&Op::vectorTableLookup>(vectorForm(Any, 0), vd(), vn(), bits(14, 13) + 1, vm(), !bit(12));
}

// --- Constants

void A64Decoder::decodeVectorModifiedImmediate()
{
    const std::uint32_t cmode = bits(15, 12), imm8 = bits(18, 16) << 5 | bits(9, 5);
    const bool op = bit(29), isHalf = bit(11);
    if (isHalf && (cmode != 15 || op || !features.hasFp16))
        return replaceWithUndefined();
    if (cmode == 15 && op && !bit(30))
        return replaceWithUndefined();
    std::uint64_t value = decodeModifiedImmediate(op, cmode, imm8, isHalf);
    VectorTwoSource operation = Move;
    // Odd values below 12 combine the constant with the destination, which is why vd() is also
    // passed as the first source. AndNot inverts the constant itself, so it must not be inverted
    // here as well. With cmode 14 and 15, op selects another kind of constant, and no inversion
    // takes place.
    if (cmode < 12 && (cmode & 1))
        operation = op ? AndNot : Or;
    else if (cmode < 14 && op)
        value = ~value;
    checkVectorAccess();
    // The constant fills 64 bits, so that the size of the elements makes no difference.
    emit<&Op::vectorTwoSourceImmediate>(operation, vectorForm(Any, 2), vd(), vd(), value);
}

void A64Decoder::decodeVectorShiftByImmediate()
{
    // The highest bit that is set tells the size of the elements, the bits below it the distance.
    const std::uint32_t opcode = bits(15, 11), encoded = bits(22, 16);
    const bool u = bit(29);
    if (encoded < 8)
        return replaceWithUndefined();
    // For encoded = 20, bit_width is 5, which gives size 1 and width 16. encoded lies between
    // width and 2 * width - 1.
    const auto size = static_cast<std::uint32_t>(std::bit_width(encoded)) - 4, width = 8u << size;

    if (opcode == 28 || opcode == 31) {
        if (size == 0 || (size == 1 && !features.hasFp16) || isVectorOfOne(size))
            return replaceWithUndefined();
        const std::uint32_t fractionBits = 2 * width - encoded;
        checkVectorAccess();
        if (opcode == 28)
            return emit<&Op::vectorFixedToFp>(vectorForm(Float, size), vd(), vn(), u, fractionBits, mayMergeScalar());
        return emit<&Op::vectorFpToFixed>(vectorForm(Float, size), vd(), vn(), u, towardsZero, fractionBits, mayMergeScalar());
    }

    const ShiftRow row = shiftRow(opcode, u);
    const bool exists = row.direction != ShiftRow::None && (row.shape == VectorShape::Same || size < 3) && !isVectorOfOne(size)
        && (!isScalar() || row.scalarForm == ShiftRow::AnySize || (row.scalarForm == ShiftRow::Only64Bits && size == 3));
    if (!exists)
        return replaceWithUndefined();
    // Shifts to the right get negative amounts: with encoded = 20 and width 16, the amount is 4 to
    // the left or 20 - 32 = -12 to the right. Signed 64-bit arithmetic is needed, as the
    // difference would wrap around in 32 unsigned bits.
    const std::int64_t amount = std::int64_t{encoded} - (row.direction == ShiftRow::Right ? 2 * width : width);
    checkVectorAccess();
    emit<&Op::vectorTwoSourceImmediate>(row.operation, vectorForm(row.element, size, row.shape), vd(), vn(),
        inEachElement(static_cast<std::uint64_t>(amount), size));
}
