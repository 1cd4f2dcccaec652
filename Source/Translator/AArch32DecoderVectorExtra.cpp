#include "Translator/AArch32Decoder.h"

#include "Translator/VectorEncodings.h"

// Decodes the Advanced SIMD instructions that later versions have added in the encodings of coprocessors. Where they add up products, the
// form has the size of the sums; only the long form for products of halves has that of the factors.

using namespace vectors;
using enum VectorTwoSource;

namespace {

constexpr VectorTwoSource complexMultiplications[] = {ComplexMultiplyAdd0, ComplexMultiplyAdd90, ComplexMultiplyAdd180, ComplexMultiplyAdd270};
constexpr VectorForm fourSingles{Float, 2, 4};

}

// Finds the function for an instruction, and checks for all of them that software may access the vector registers. Words that are no
// instruction are UNDEFINED.
void AArch32Decoder::decodeUnconditionalExtension()
{
    const std::uint32_t coprocessor = bits(11, 8);
    checkNotInItBlock();
    if (coprocessor >= 9 && coprocessor <= 11)
        return decodeFpUnconditional();
    if (features.advancedSimdVersion == 0 || bits(27, 24) == 0b1111)
        return replaceWithUndefined();
    checkExtensionAccess(vectorAccess);
    const bool byScalar = bit(25);
    if (coprocessor == 8) {
        if (bit(4))
            return decodeFpMultiplyLong(byScalar);
        return byScalar ? decodeComplexMultiplyByElement() : decodeComplexAddMultiply();
    }
    if (coprocessor == 13)
        return byScalar ? decodeDotProductByElement() : decodeDotProduct();
    return byScalar ? replaceWithUndefined() : decodeMatrixMultiplication();
}

// --- Complex numbers

void AArch32Decoder::decodeComplexAddMultiply()
{
    const std::uint32_t size = 1 + bits(20, 20);
    const bool isAddition = !bit(21);
    if (!features.hasComplexNumber || (size == 1 && !features.hasFp16) || (isAddition && !bit(23)) || isMispaired({dd(), dn(), dm()}))
        return replaceWithUndefined();
    const VectorTwoSource operation = !isAddition ? complexMultiplications[bits(24, 23)] : bit(24) ? ComplexAdd270 : ComplexAdd90;
    queueVectorTwoSource(operation, vectorForm(Float, size), dd(), dn(), dm());
}

void AArch32Decoder::decodeComplexMultiplyByElement()
{
    const bool isHalf = !bit(23);
    if (!features.hasComplexNumber || (isHalf && !features.hasFp16) || isMispaired({dd(), dn()}))
        return replaceWithUndefined();
    const Reg m = isHalf ? Reg{guest::d0 + bits(3, 0)} : dm();
    emit<&Op::vectorTwoSourceByElement>(complexMultiplications[bits(21, 20)], vectorForm(Float, isHalf ? 1 : 2), dd(), dn(), m,
                                        isHalf ? bits(5, 5) : 0u, MergeRegister::None);
}

// --- Singles from products of halves or of BFloat16 numbers

void AArch32Decoder::decodeFpMultiplyLong(bool byScalar)
{
    const bool quad = bit(6), isBFloat16 = !bit(23) && bits(21, 20) == 3;
    const std::uint32_t index = bits(5, 5) << 1 | bits(3, 3), scalar = bits(2, 0);
    if (isBFloat16) {
        // VFMAB and VFMAT. Q chooses whether the even or the odd elements are multiplied; all vectors are Q registers in any case.
        const VectorTwoSource operation = quad ? BFloat16MultiplyAddOdd : BFloat16MultiplyAddEven;
        if (!features.hasAArch32Bf16 || bit(24) || bit(12) || bit(16) || (!byScalar && bit(0)))
            return replaceWithUndefined();
        if (!byScalar)
            return queueVectorTwoSource(operation, fourSingles, dd(), dn(), dm());
        return emit<&Op::vectorTwoSourceByElement>(operation, fourSingles, dd(), dn(), Reg{guest::d0 + scalar}, index, MergeRegister::None);
    }
    const bool isAllocated = !bit(24) && (byScalar ? !bit(23) && !bit(21) : bits(21, 20) == 2);
    if (!features.hasFp16Fmlal || !isAllocated || (quad && bit(12)))
        return replaceWithUndefined();
    // VFMAL and VFMSL. Without Q, each source is an S register with two halves.
    const VectorTwoSource operation = bit(byScalar ? 20 : 23) ? MultiplySubtract : MultiplyAdd;
    const VectorForm form{Float, 1, quad ? 4u : 2u, VectorShape::Long};
    const Reg n = quad ? dn() : sn();
    if (!byScalar)
        return queueVectorTwoSource(operation, form, dd(), n, quad ? dm() : sm());
    const Reg m = quad ? Reg{guest::d0 + scalar} : Reg{guest::s0 + (scalar << 1 | bits(5, 5))};
    emit<&Op::vectorTwoSourceByElement>(operation, form, dd(), n, m, quad ? index : bits(3, 3), MergeRegister::None);
}

// --- Sums of products of bytes or of BFloat16 numbers

void AArch32Decoder::decodeDotProduct()
{
    const std::uint32_t kind = bits(24, 23) << 2 | bits(21, 20);
    const bool isUnsigned = bit(4);
    const auto queueIf = [&](bool exists, VectorTwoSource operation, VectorElement element) {
        if (!exists || isMispaired({dd(), dn(), dm()}))
            return replaceWithUndefined();
        queueVectorTwoSource(operation, vectorForm(element, 2), dd(), dn(), dm());
    };
    switch (kind) {
    case 0b0000: return queueIf(features.hasAArch32Bf16 && !isUnsigned, BFloat16DotProduct, Float);
    case 0b0010: return queueIf(features.hasDotProduct, DotProduct, isUnsigned ? Any : Sign);
    case 0b0110: return queueIf(features.hasAArch32I8mm && !isUnsigned, MixedSignDotProduct, Any);
    default: return replaceWithUndefined();
    }
}

void AArch32Decoder::decodeDotProductByElement()
{
    const std::uint32_t kind = bits(23, 23) << 2 | bits(21, 20);
    const bool second = bit(4);
    const auto queueIf = [&](bool exists, VectorTwoSource operation, VectorElement element) {
        if (!exists || isMispaired({dd(), dn()}))
            return replaceWithUndefined();
        emit<&Op::vectorTwoSourceByElement>(operation, vectorForm(element, 2), dd(), dn(), Reg{guest::d0 + bits(3, 0)}, bits(5, 5),
                                            MergeRegister::None);
    };
    switch (kind) {
    case 0b000: return queueIf(features.hasAArch32Bf16 && !second, BFloat16DotProduct, Float);
    case 0b010: return queueIf(features.hasDotProduct, DotProduct, second ? Any : Sign);
    case 0b100: return queueIf(features.hasAArch32I8mm, MixedSignDotProduct, second ? Sign : Any);
    default: return replaceWithUndefined();
    }
}

void AArch32Decoder::decodeMatrixMultiplication()
{
    const bool isMixed = bit(23), isUnsigned = bit(4), ofBytes = bits(21, 20) == 2;
    if (!bit(6) || bit(24) || bit(12) || bit(16) || bit(0) || (isMixed && isUnsigned))
        return replaceWithUndefined();
    if (ofBytes && features.hasAArch32I8mm)
        return queueVectorTwoSource(isMixed ? MixedSignMatrixMultiply : MatrixMultiply, {isMixed || isUnsigned ? Any : Sign, 2, 4}, dd(), dn(), dm());
    if (bits(21, 20) == 0 && !isMixed && !isUnsigned && features.hasAArch32Bf16)
        return queueVectorTwoSource(BFloat16MatrixMultiply, fourSingles, dd(), dn(), dm());
    replaceWithUndefined();
}
