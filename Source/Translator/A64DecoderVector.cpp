/*
 * decodeVector narrows an instruction down to its group by testing single bits. The groups with
 * three registers are decoded here: a table or switch gives the operation, vectorForm describes
 * the elements, and queueVectorThreeSame queues the access check followed by the operation. Half,
 * single and double precision share decodeVectorThreeSameFloat, which takes the element size as
 * the base-two logarithm of its bytes. Encodings without an entry, with a size that isn't allowed
 * or without the needed feature become UNDEFINED.
 */
#include "Translator/A64Decoder.h"

#include "Translator/VectorEncodings.h"

// Finds out to which group an A64 vector instruction belongs, and decodes the groups with three registers. Many of these instructions also
// exist for a single element (scalar): bit 28 says so.

using Op = OpEmitter;
using namespace vectors;

namespace {

// The two differ only in bit 21 (0x200000), so an operation allowed in streaming mode leaves out
// just that reason.
constexpr std::uint32_t vectorAccess = 0x21FFE2, vectorAccessWhileStreaming = 0x1FFE2; // reasons to trap, see FloatingPointState::fpAccessTrapWord

// Operations on floating-point numbers, by the lowest three bits of the opcode, U and bit 23.
constexpr FloatRow floatThreeSame[][2][2] = {
    {{MaximumNumber, MinimumNumber}, {MaximumNumberPairwise, MinimumNumberPairwise}},
    {{MultiplyAdd, MultiplySubtract}, {}},
    {{Add, Subtract}, {AddPairwise, AbsoluteDifference}},
    {{MultiplyExtended, {}}, {Multiply, {}}},
    {{Equal, {}}, {GreaterOrEqual, Greater}},
    {{}, {AbsoluteGreaterOrEqual, AbsoluteGreater}},
    {{Maximum, Minimum}, {MaximumPairwise, MinimumPairwise}},
    {{ReciprocalStep, ReciprocalSquareRootStep}, {Divide, {}}},
};

// The other operations of the table have no scalar form in this group. Scalar FADD or FMUL, for
// example, are encoded among the plain floating-point instructions, so here they are UNDEFINED.
bool hasScalarForm(VectorTwoSource floatOperation)
{
    switch (floatOperation) {
    case AbsoluteDifference: case MultiplyExtended: case Equal: case GreaterOrEqual: case Greater:
    case AbsoluteGreaterOrEqual: case AbsoluteGreater: case ReciprocalStep: case ReciprocalSquareRootStep:
        return true;
    default:
        return false;
    }
}

}

void A64Decoder::decodeVector()
{
    if (features.advancedSimdVersion == 0)
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::FloatingPoint;
    if (bit(31))
        return bits(30, 24) == 0b100'1110 ? decodeCryptographyWithThreeSources() : replaceWithUndefined();

    if (bit(24)) {
        if (!bit(10))
            return decodeVectorByElement();
        if (bit(23))
            return replaceWithUndefined();
        // These four bits give the element size of a shift. If they are zero there is no size, and
        // the encoding is that of a modified immediate, which exists for vectors only.
        if (bits(22, 19) != 0)
            return decodeVectorShiftByImmediate();
        return isScalar() ? replaceWithUndefined() : decodeVectorModifiedImmediate();
    }
    if (bit(21)) {
        if (bit(10))
            return decodeVectorThreeSame();
        if (!bit(11))
            return decodeVectorThreeDifferent();
        if (bits(18, 17) != 0)
            return replaceWithUndefined();
        switch (bits(20, 19)) {
        case 0b00: return decodeVectorTwoRegisters();
        case 0b01: return bit(16) ? replaceWithUndefined() : decodeCryptographyWithOneSource();
        case 0b10: return isScalar() ? decodeScalarPairwise() : decodeVectorAcrossLanes();
        default: return bit(22) ? decodeVectorTwoRegistersHalf() : replaceWithUndefined();
        }
    }
    if (bit(15))
        return bit(10) ? decodeVectorThreeSameExtra() : replaceWithUndefined();
    if (bit(10)) {
        if (bit(22))
            return bit(14) ? replaceWithUndefined() : decodeVectorThreeSameHalf();
        return bit(23) ? replaceWithUndefined() : decodeVectorCopy();
    }
    // The scalar encodings left at this point are those of SHA instructions with three registers,
    // which need bits 29 and 11 clear.
    if (isScalar())
        return bit(29) || bit(11) ? replaceWithUndefined() : decodeCryptographyWithTwoSources();
    if (bit(29))
        return decodeVectorExtract();
    return bit(11) ? decodeVectorPermute() : decodeVectorTableLookup();
}

// Adds the check whether the core may execute vector instructions now. In streaming mode, only some of them are allowed.
void A64Decoder::checkVectorAccess(bool allowedWhileStreaming)
{
    emitCheck<&Op::checkFloatingPointAccess>(allowedWhileStreaming ? vectorAccessWhileStreaming : vectorAccess,
        trappedVectorAccess);
}

// Describes the elements of the operands. How many there are follows from the instruction's fields; "size" is that of the smaller ones.
VectorForm A64Decoder::vectorForm(VectorElement element, std::uint32_t size, VectorShape shape) const
{
    const bool quad = bit(30);
    // A scalar form has one element, whatever bit 30 says.
    if (isScalar())
        return {element, size, 1, shape, true, false};
    switch (shape) {
    // Q doubles the number of elements: size 2 gives 8 >> 2 = 2 words, or 16 >> 2 = 4 with Q.
    case VectorShape::Same: return {element, size, (quad ? 16u : 8u) >> size, shape, !quad, false};
    // If the widths of source and result differ, the number stays the same and Q chooses the lower
    // or upper half of the narrow register. ADDHN2 with size 1 makes 8 >> 1 = 4 halfwords and puts
    // them into the upper half.
    case VectorShape::Narrow: return {element, size, 8u >> size, shape, !quad, quad};
    default: return {element, size, 8u >> size, shape, false, quad};
    }
}

// Whether the operands would be vectors of a single 64-bit element. Such encodings are UNDEFINED.
bool A64Decoder::isVectorOfOne(std::uint32_t size) const
{
    return !isScalar() && size == 3 && !bit(30);
}

// Which register gives the bits above a scalar result while software asks for that (FPCR.NEP).
MergeRegister A64Decoder::mergeRegister(VectorTwoSource operation, const VectorForm &form) const
{
    // Only scalars leave bits above the result to fill. A count of 1 is enough to recognize them,
    // since vectors of one element are rejected before.
    if (!features.hasV87FpEnhancements || form.element != VectorElement::Float || form.count != 1)
        return MergeRegister::None;
    switch (operation) {
    case Greater: case GreaterOrEqual: case Equal: case AbsoluteGreater: case AbsoluteGreaterOrEqual:
        return MergeRegister::SecondSource;
    case AbsoluteDifference: case MultiplyExtended: case ReciprocalStep: case ReciprocalSquareRootStep:
        return MergeRegister::FirstSource;
    default:
        return MergeRegister::None;
    }
}

void A64Decoder::queueVectorThreeSame(VectorTwoSource operation, const VectorForm &form)
{
    // In streaming mode, just the scalar forms of FMULX, FRECPS and FRSQRTS are allowed from these
    // groups.
    const bool allowedWhileStreaming = isScalar() && form.element == VectorElement::Float
        && (operation == MultiplyExtended || operation == ReciprocalStep || operation == ReciprocalSquareRootStep);
    // The check must be queued before the operation, so that a trap leaves the destination
    // unchanged.
    checkVectorAccess(allowedWhileStreaming);
    emit<&Op::vectorTwoSource>(operation, form, vd(), vn(), vm(), mergeRegister(operation, form));
}

void A64Decoder::decodeVectorThreeSame()
{
    const std::uint32_t opcode = bits(15, 11), size = bits(23, 22);
    // From opcode 24 on, the numbers are floating-point. Bit 22 alone chooses single (2) or double
    // precision (3), because bit 23 belongs to the operation.
    if (opcode >= 24)
        return decodeVectorThreeSameFloat(2 + (size & 1));
    if (opcode == 3) {
        if (isScalar())
            return replaceWithUndefined();
        // For the bitwise operations the size field chooses the operation, not the element. They
        // give the same result for any width, so the form can have a fixed size of 2.
        return queueVectorThreeSame(logical[size][bit(29)], vectorForm(Any, 2));
    }
    const IntegerRow &row = integerThreeSame[opcode][bit(29)];
    // Scalars and vectors have separate sets of sizes, as many integer operations work on fewer
    // sizes as scalars.
    if (!isAllowed(size, isScalar() ? row.scalarSizes : row.vectorSizes) || isVectorOfOne(size))
        return replaceWithUndefined();
    queueVectorThreeSame(row.operation, vectorForm(row.element, size));
}

void A64Decoder::decodeVectorThreeSameHalf()
{
    if (!features.hasFp16)
        return replaceWithUndefined();
    // Size 1 stands for two bytes, so half precision.
    decodeVectorThreeSameFloat(1);
}

void A64Decoder::decodeVectorThreeSameFloat(std::uint32_t size)
{
    // Only the low three bits are needed: the groups with single and double precision get here
    // with opcodes 24 to 31, which become 0 to 7.
    const std::uint32_t opcode = bits(13, 11);
    const bool u = bit(29), second = bit(23);
    // FMLAL and FMLSL: they multiply half-precision numbers and add the products to single-precision ones.
    if (size != 1 && !isScalar() && ((opcode == 5 && !u) || (opcode == 1 && u))) {
        if (!features.hasFp16Fmlal || size != 2)
            return replaceWithUndefined();
        const bool quad = bit(30);
        // The form describes the products: two, or four with Q. Opcode 1 is FMLAL2 or FMLSL2,
        // which read the upper half of the sources.
        return queueVectorThreeSame(second ? MultiplySubtract : MultiplyAdd,
            {VectorElement::Float, 1, quad ? 4u : 2u, VectorShape::Long, !quad, opcode == 1});
    }
    // Opcode 2 with U and bit 23 set gives AbsoluteDifference, for example. Gaps in the table are
    // empty and rejected below.
    const FloatRow operation = floatThreeSame[opcode][u][second];
    if (!operation || (isScalar() && !hasScalarForm(*operation)) || isVectorOfOne(size))
        return replaceWithUndefined();
    queueVectorThreeSame(*operation, vectorForm(VectorElement::Float, size));
}

void A64Decoder::decodeVectorThreeDifferent()
{
    const std::uint32_t opcode = bits(15, 12), size = bits(23, 22);
    const bool u = bit(29);
    // PMULL of 64-bit elements gives a 128-bit product and belongs to the cryptographic
    // instructions, so it has its own feature check and emitter and must not reach the table.
    if (opcode == 14 && size == 3 && !u && !isScalar()) {
        if (!features.hasPmull || state.cryptographyDisabled)
            return replaceWithUndefined();
        checkVectorAccess();
        return emit<&Op::cryptoTwoSource>(vd(), vn(), vm(), bit(30));
    }
    const LongRow &row = threeDifferent[opcode];
    // Only the saturating multiplications work on single elements.
    if (!isAllowed(size, row.sizes) || (u && !row.allowsU) || (isScalar() && row.sizes != Only16And32Bits))
        return replaceWithUndefined();
    VectorTwoSource operation = row.operation;
    // U normally means that the elements are unsigned.
    VectorElement element = u ? Any : Sign;
    // Narrowing keeps the high half of each sum or difference, so the sign plays no role. U asks
    // for rounding there: ADDHN becomes RADDHN.
    if (row.shape == VectorShape::Narrow) {
        element = Any;
        if (u)
            operation = operation == AddHighHalf ? RoundingAddHighHalf : RoundingSubtractHighHalf;
    } else if (row.sizes == OnlyBytes) {
        element = Any;
    }
    queueVectorThreeSame(operation, vectorForm(element, size, row.shape));
}

// Instructions that later versions have added, such as dot products and complex numbers. The form of a sum of products has the size of the
// sums.
void A64Decoder::decodeVectorThreeSameExtra()
{
    const std::uint32_t opcode = bits(14, 11), size = bits(23, 22);
    const bool u = bit(29), quad = bit(30);
    // Checks the feature and queues in one step, so that each case below fits on a line. The size
    // passed is that of the form, which can differ from the instruction's field.
    const auto queueIf = [&](bool exists, VectorTwoSource operation, VectorElement element, std::uint32_t elementSize) {
        if (!exists)
            return replaceWithUndefined();
        queueVectorThreeSame(operation, vectorForm(element, elementSize));
    };
    // These two are the only ones of this group with a scalar form, so they come before scalars
    // are rejected.
    if (opcode < 2)
        return queueIf(u && features.hasRoundingDoublingMultiplyAccumulate && isAllowed(size, Only16And32Bits),
            opcode == 0 ? RoundingDoublingMultiplyAddHigh : RoundingDoublingMultiplySubtractHigh, Sign, size);
    if (isScalar())
        return replaceWithUndefined();
    const bool matrices = features.hasInt8MatrixMultiply && size == 2;
    // Each complex number takes two elements, a real and an imaginary part. A vector with a single
    // 64-bit element can't hold one, and half precision needs its own feature.
    const bool complex = u && features.hasComplexNumber && size != 0 && !isVectorOfOne(size) && (size != 1 || features.hasFp16);
    const bool bfloat16 = u && features.hasBf16 && features.hasFp16;
    switch (opcode) {
    case 2: return queueIf(features.hasDotProduct && size == 2, DotProduct, u ? Any : Sign, 2);
    case 3: return queueIf(matrices && !u, MixedSignDotProduct, Any, 2);
    case 4: return queueIf(matrices && quad, MatrixMultiply, u ? Any : Sign, 2);
    case 5: return queueIf(matrices && quad && !u, MixedSignMatrixMultiply, Any, 2);
    // The low two bits of opcodes 8 to 11 count quarter turns: 10 is a rotation by 180 degrees.
    // FCADD has only 90 and 270.
    case 8: return queueIf(complex, ComplexMultiplyAdd0, VectorElement::Float, size);
    case 9: return queueIf(complex, ComplexMultiplyAdd90, VectorElement::Float, size);
    case 10: return queueIf(complex, ComplexMultiplyAdd180, VectorElement::Float, size);
    case 11: return queueIf(complex, ComplexMultiplyAdd270, VectorElement::Float, size);
    case 12: return queueIf(complex, ComplexAdd90, VectorElement::Float, size);
    // The size field is 1 for BFloat16, but the form has size 2 because the sums are
    // single-precision numbers.
    case 13: return queueIf(bfloat16 && quad && size == 1, BFloat16MatrixMultiply, VectorElement::Float, 2);
    case 14: return queueIf(complex, ComplexAdd270, VectorElement::Float, size);
    case 15:
        if (size == 1)
            return queueIf(bfloat16, BFloat16DotProduct, VectorElement::Float, 2);
        if (size != 3 || !bfloat16)
            break;
        // Q chooses which elements are multiplied; the sums always fill the register.
        return queueVectorThreeSame(quad ? BFloat16MultiplyAddOdd : BFloat16MultiplyAddEven, {VectorElement::Float, 2, 4});
    }
    replaceWithUndefined();
}
