/*
 * Walks down the opcode bits of an instruction word and turns them into an operation, a VectorForm
 * and registers for an Op. decodeAdvancedSimdDataProcessing checks access once before it branches,
 * so the functions below it don't. Most three-register groups look up their operation in a table
 * by opcode, then reject what size, register pairs or core features rule out. isMispaired and
 * vectorForm take bit 6 for Q; groups in which that bit means something else must work out pairs
 * and counts themselves.
 */
#include "Translator/AArch32Decoder.h"

#include "Translator/VectorEncodings.h"

#include <algorithm>

// Finds out to which group an Advanced SIMD instruction belongs, and decodes the groups with three registers. An operand is a D register
// or, if bit Q is set, a pair of them that begins with an even one.

using namespace vectors;
using enum VectorTwoSource;

namespace {

// Operations on floating-point numbers: by opcode from 25 on, U, and the upper bit of the size. The lower bit of the size chooses half
// precision. MultiplyAdd is fused here (VFMA); the operations that also round the product (VMLA) are called TwiceRounded.
constexpr FloatRow floatThreeSame[][2][2] = {
    {{MultiplyAdd, MultiplySubtract}, {}},
    {{Add, Subtract}, {AddPairwise, AbsoluteDifference}},
    {{TwiceRoundedMultiplyAdd, TwiceRoundedMultiplySubtract}, {Multiply, {}}},
    {{Equal, {}}, {GreaterOrEqual, Greater}},
    {{}, {AbsoluteGreaterOrEqual, AbsoluteGreater}},
    {{Maximum, Minimum}, {MaximumPairwise, MinimumPairwise}},
    {{TwiceRoundedReciprocalStep, TwiceRoundedReciprocalSquareRootStep}, {MaximumNumber, MinimumNumber}},
};

// Tells decodeTwoRegistersAndScalar how to read the rest of the word. For Long and SaturatingLong,
// bit 24 is U and the result has elements of twice the size; for the others it is Q. Float takes
// its size through decodeFloatSize, and RoundingDoubling needs a core feature of its own.
enum class Scalar : std::uint8_t { Integer, Float, Long, SaturatingLong, Saturating, RoundingDoubling };
struct ScalarRow {
    VectorTwoSource operation;
    Scalar kind;
};
// Bits 11 to 8 are the index, without a range check, so there must be 16 rows in the order of the
// encoding: opcode 11 is DoublingMultiply with a long result.
constexpr ScalarRow byScalar[] = {
    {MultiplyAdd, Scalar::Integer}, {TwiceRoundedMultiplyAdd, Scalar::Float},
    {MultiplyAdd, Scalar::Long}, {DoublingMultiplyAdd, Scalar::SaturatingLong},
    {MultiplySubtract, Scalar::Integer}, {TwiceRoundedMultiplySubtract, Scalar::Float},
    {MultiplySubtract, Scalar::Long}, {DoublingMultiplySubtract, Scalar::SaturatingLong},
    {Multiply, Scalar::Integer}, {Multiply, Scalar::Float},
    {Multiply, Scalar::Long}, {DoublingMultiply, Scalar::SaturatingLong},
    {DoublingMultiplyHigh, Scalar::Saturating}, {RoundingDoublingMultiplyHigh, Scalar::Saturating},
    {RoundingDoublingMultiplyAddHigh, Scalar::RoundingDoubling}, {RoundingDoublingMultiplySubtractHigh, Scalar::RoundingDoubling},
};

}

// The size is a power of two, with 0 for bytes. For Same and size 1, Q gives 16 >> 1 = 8 elements,
// otherwise 4. Other shapes count the narrow elements in one D register, whatever bit 6 says.
VectorForm AArch32Decoder::vectorForm(VectorElement element, std::uint32_t size, VectorShape shape) const
{
    return {element, size, (shape == VectorShape::Same && bit(6) ? 16u : 8u) >> size, shape};
}

// Whether Q asks for pairs of registers that don't begin with an even one.
bool AArch32Decoder::isMispaired(std::initializer_list<Reg> registers) const
{
    return bit(6) && std::ranges::any_of(registers, isOdd);
}

void AArch32Decoder::decodeAdvancedSimdDataProcessing()
{
    if (features.advancedSimdVersion == 0)
        return replaceWithUndefined();
    checkExtensionAccess(vectorAccess);
    if (!bit(23))
        return decodeThreeRegistersSameLength();
    // Bits 21 to 19 are the top of the field that gives a shift its element size. With these and
    // bit 7 clear there is no size, and the encoding belongs to the immediates.
    if (bit(4))
        return bits(21, 19) == 0 && !bit(7) ? decodeOneRegisterAndModifiedImmediate() : decodeTwoRegistersAndShift();
    // The two groups here never see size 3. The tests below divide up what has it, and each relies
    // on those before it.
    if (bits(21, 20) != 3)
        return bit(6) ? decodeTwoRegistersAndScalar() : decodeThreeRegistersDifferentLengths();
    if (!bit(24))
        return decodeVectorExtract();
    if (!bit(11))
        return decodeTwoRegistersMiscellaneous();
    if (!bit(10))
        return decodeVectorTableLookup();
    if (bits(9, 7) != 0)
        return replaceWithUndefined();
    decodeVectorDuplicate();
}

// --- Three registers

void AArch32Decoder::queueVectorTwoSource(VectorTwoSource operation, const VectorForm &form, Reg d, Reg n, Reg m)
{
    emit<&Op::vectorTwoSource>(operation, form, d, n, m, MergeRegister::None);
}

void AArch32Decoder::decodeThreeRegistersSameLength()
{
    // Bit 4 becomes the lowest bit of the opcode: 1011 with bit 4 set is 23, and 1100 with it
    // clear is 24.
    const std::uint32_t opcode = bits(11, 8) << 1 | bits(4, 4), size = bits(21, 20);
    const bool u = bit(24), quad = bit(6);
    if (isMispaired({dd(), dn(), dm()}))
        return replaceWithUndefined();
    if (opcode == 24)
        return decodeHashThreeRegisters();
    // Has to precede the branch for opcodes above 24, whose table has no entry for 25 with U.
    if (u && (opcode == 23 || opcode == 25)) {
        if (!features.hasRoundingDoublingMultiplyAccumulate || !isAllowed(size, Only16And32Bits))
            return replaceWithUndefined();
        checkNotInItBlock();
        return queueVectorTwoSource(opcode == 23 ? RoundingDoublingMultiplyAddHigh : RoundingDoublingMultiplySubtractHigh,
                                    vectorForm(Sign, size), dd(), dn(), dm());
    }
    if (opcode > 24)
        return decodeVectorThreeSameFloat();
    // Bitwise operations have no element size, so the size field chooses the operation and the
    // form is fixed to words.
    if (opcode == 3)
        return queueVectorTwoSource(logical[size][u], vectorForm(Any, 2), dd(), dn(), dm());

    const IntegerRow &row = integerThreeSame[opcode][u];
    // An operation that withinPairs changes is pairwise. Those exist for D registers only, so Q
    // makes them UNDEFINED below.
    const bool isShift = opcode >= 8 && opcode < 12, isPairwise = withinPairs(row.operation) != row.operation;
    const bool saturates = row.operation == SaturatingAdd || row.operation == SaturatingSubtract;
    // The sizes in the row don't settle the matter for 64-bit elements: size 3 also needs one of
    // these operations.
    const bool hasWideElements = isShift || saturates || row.operation == Add || row.operation == Subtract;
    if (!isAllowed(size, row.vectorSizes) || (size == 3 && !hasWideElements) || (isPairwise && quad))
        return replaceWithUndefined();
    // In shifts, the register with the amounts comes first.
    queueVectorTwoSource(row.operation, vectorForm(row.element, size), dd(), isShift ? dm() : dn(), isShift ? dn() : dm());
}

// The size of floating-point elements, which one bit chooses. If the core lacks half precision, this makes the instruction UNDEFINED and
// returns 0.
std::uint32_t AArch32Decoder::decodeFloatSize(bool isHalf)
{
    // 0 can signal failure because it would mean bytes, which no floating-point format has.
    // Callers must then emit nothing, as the instruction is already replaced.
    if (!isHalf)
        return 2;
    if (!features.hasFp16) {
        replaceWithUndefined();
        return 0;
    }
    checkNotInItBlock();
    return 1;
}

// Needs an opcode from 25 to 31, which gives rows 0 to 6. Opcode 30 with U clear and bit 21 set is
// row 5, Minimum.
void AArch32Decoder::decodeVectorThreeSameFloat()
{
    const std::uint32_t opcode = bits(11, 8) << 1 | bits(4, 4);
    const FloatRow operation = floatThreeSame[opcode - 25][bit(24)][bit(21)];
    // The test for an empty entry has to come first, since the others dereference it.
    const bool exists = operation && (withinPairs(*operation) == *operation || !bit(6))
        && (opcode != 25 || features.hasFusedMultiplyAdd()) && (opcode != 31 || !bit(24) || features.hasSimdMaxMinNumber);
    if (!exists)
        return replaceWithUndefined();
    if (*operation == MaximumNumber || *operation == MinimumNumber)
        checkNotInItBlock();
    if (const std::uint32_t size = decodeFloatSize(bit(20)))
        queueVectorTwoSource(*operation, vectorForm(Float, size), dd(), dn(), dm());
}

void AArch32Decoder::decodeThreeRegistersDifferentLengths()
{
    const std::uint32_t opcode = bits(11, 8), size = bits(21, 20);
    const bool u = bit(24);
    // This product of two 64-bit polynomials fills a pair and depends on cryptographic features,
    // so it is taken out before the table lookup. With U set, row 14 decides.
    if (opcode == 14 && size == 2 && !u) {
        if (!features.hasPmull || state.cryptographyDisabled || isOdd(dd()))
            return replaceWithUndefined();
        checkNotInItBlock();
        return emit<&Op::cryptoTwoSource>(dd(), dn(), dm(), false);
    }
    const LongRow &row = threeDifferent[opcode];
    const bool isNarrow = row.shape == VectorShape::Narrow;
    // Bit 6 is clear in this group, so isMispaired would find nothing. Pairs are both sources for
    // Narrow, the destination for the other shapes, and for Wide also the first source.
    const bool isMisplaced = isNarrow ? isOdd(dn()) || isOdd(dm()) : isOdd(dd()) || (row.shape == VectorShape::Wide && isOdd(dn()));
    if (!isAllowed(size, row.sizes) || (u && !row.allowsU) || isMisplaced)
        return replaceWithUndefined();
    VectorTwoSource operation = row.operation;
    if (isNarrow && u)
        operation = operation == AddHighHalf ? RoundingAddHighHalf : RoundingSubtractHighHalf;
    // The high half of a sum or difference is the same for signed and unsigned numbers, so Narrow
    // needs no sign.
    const bool hasSign = !isNarrow && !u && row.sizes != OnlyBytes;
    queueVectorTwoSource(operation, vectorForm(hasSign ? Sign : Any, size, row.shape), dd(), dn(), dm());
}

// Instructions that take one element (scalar) of the second source. The narrower the elements, the more bits their number needs, and the
// fewer are left for the number of their register.
void AArch32Decoder::decodeTwoRegistersAndScalar()
{
    const auto &[operation, kind] = byScalar[bits(11, 8)];
    const std::uint32_t size = bits(21, 20);
    // This bit is Q, which chooses pairs of registers, or U for long results: unsigned elements.
    const bool qOrU = bit(24), isLong = kind == Scalar::Long || kind == Scalar::SaturatingLong;
    // Bit 6 is set throughout this group and Q is bit 24, so the member function of this name
    // doesn't fit. A long result is a pair in any case, while its first source is one D register.
    const bool isMispaired = isOdd(dd()) || (!isLong && isOdd(dn()));
    if (size == 0 || ((isLong || qOrU) && isMispaired) || (kind == Scalar::SaturatingLong && qOrU)
        || (kind == Scalar::RoundingDoubling && !features.hasRoundingDoublingMultiplyAccumulate))
        return replaceWithUndefined();
    // decodeFloatSize may replace the instruction, so it must run for Float only, which the order
    // of the operands of && ensures.
    if (kind == Scalar::Float && decodeFloatSize(size == 1) == 0)
        return;
    if (kind == Scalar::RoundingDoubling)
        checkNotInItBlock();
    const bool hasSign = isLong ? !qOrU : kind != Scalar::Integer;
    // vectorForm would count by bit 6. Here, size 2 with Q gives 16 >> 2 = 4 elements.
    const VectorForm form{kind == Scalar::Float ? Float : hasSign ? Sign : Any, size, (!isLong && qOrU ? 16u : 8u) >> size,
                          isLong ? VectorShape::Long : VectorShape::Same};
    // If bit 5 is set and bits 3 to 0 are 1011, halfwords use D3 and element 1 << 1 | 1 = 3, while
    // words use D11 and element 1.
    const Reg m{guest::d0 + (size == 1 ? bits(2, 0) : bits(3, 0))};
    const std::uint32_t index = size == 1 ? bits(5, 5) << 1 | bits(3, 3) : bits(5, 5);
    emit<&Op::vectorTwoSourceByElement>(operation, form, dd(), dn(), m, index, MergeRegister::None);
}

// Numbers 0 to 3 are SHA-1 and 4 to 6 SHA-256. All operands are pairs, so Q must be set; the
// caller has already rejected odd registers.
void AArch32Decoder::decodeHashThreeRegisters()
{
    const std::uint32_t instruction = bits(24, 24) << 2 | bits(21, 20);
    if (!bit(6) || instruction == 7 || state.cryptographyDisabled || !(instruction < 4 ? features.hasSha1 : features.hasSha256))
        return replaceWithUndefined();
    checkNotInItBlock();
    emit<&Op::cryptoTwoSourceImmediate>(instruction, dd(), dn(), dm());
}

// --- Moves of bytes and elements

void AArch32Decoder::decodeVectorExtract()
{
    // The result begins at this byte of n and continues into m: with D registers, 3 takes bytes 3
    // to 7 of n, then 0 to 2 of m. One D register has no byte 8.
    const std::uint32_t firstByte = bits(11, 8);
    if (isMispaired({dd(), dn(), dm()}) || (!bit(6) && firstByte >= 8))
        return replaceWithUndefined();
    emit<&Op::vectorExtract>(bit(6), dd(), dn(), dm(), firstByte);
}

// The table has one to four D registers that follow one another and must not run past D31. The
// result is always eight bytes; bit 6 isn't Q here but tells VTBX from VTBL.
void AArch32Decoder::decodeVectorTableLookup()
{
    const std::uint32_t registers = bits(9, 8) + 1;
    if (dn().number() + registers > 32) {
        report(Unpredictable::RegisterRange, dn().number(), registers);
        return replaceWithUndefined();
    }
    emit<&Op::vectorTableLookup>(VectorForm{.count = 8}, dd(), dn(), registers, dm(), !bit(6));
}

// The lowest bit set in the field marks the size, and the bits above it are the index: 0110 is
// halfword 6 >> 2 = 1, and 1011 is byte 5. The source is always one D register, so only the
// destination can be mispaired.
void AArch32Decoder::decodeVectorDuplicate()
{
    const std::uint32_t encoded = bits(19, 16);
    if ((encoded & 7) == 0 || isMispaired({dd()}))
        return replaceWithUndefined();
    const std::uint32_t size = encoded & 1 ? 0 : encoded & 2 ? 1 : 2;
    emit<&Op::vectorDuplicateElement>(bit(6), dd(), dm(), size, encoded >> (size + 1));
}
