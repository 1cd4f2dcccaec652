/*
 * Sorts scalar floating-point instructions by their fixed bits and queues the operation for each,
 * or replaces the instruction with UNDEFINED. decodeFloatingPoint() is the way in: it queues the
 * access check first, then hands over to one function per encoding class. Most of those call
 * decodeFpFormat() before anything else and stop if it returns false, because it has then already
 * replaced the instruction. Conversions of precision and moves of a register's upper half read the
 * type field themselves, as it has another meaning there.
 */
#include "Translator/A64Decoder.h"

#include "Translator/ModifiedImmediate.h"

// Decodes the A64 instructions on scalar floating-point numbers.

using Op = OpEmitter;

namespace {

// Reasons to trap, as bits of FloatingPointState::fpAccessTrapWord. Those that only concern vectors (bit 1) and AArch32's identification
// registers (bits 3 and 4) are left out. FJCVTZS has one more, streaming mode, which no core models: its bit is never set.
constexpr std::uint32_t floatingPointAccess = 0x1FFE5, javascriptAccess = 0x200000;

// The values of the type field in bits 23 and 22, in the order of the encoding. The target field
// of a precision conversion uses the same values, except that ReservedType stands for BFloat16
// there.
enum Type : std::uint32_t { SingleType, DoubleType, ReservedType, HalfType };

// Half-precision numbers have no registers of their own here: they are passed as S registers, and
// the operation learns the real width from its format argument.
Reg floatRegister(std::uint32_t number, bool isDouble)
{
    return {(isDouble ? guest::d0 : guest::s0) + number};
}

}

// Queues the check whether floating-point instructions are allowed now, and has the instruction decoded by one of the functions below.
void A64Decoder::decodeFloatingPoint()
{
    if (!features.hasFloatingPointVersion())
        return replaceWithUndefined();
    // Queued before the class is known, so that the access check comes ahead of whatever operation
    // the functions below add.
    emitCheck<&Op::checkFloatingPointAccess>(floatingPointAccess, trappedVectorAccess);
    if (bit(29))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::FloatingPoint;

    // With bit 24 clear, these two classes exchange values with general registers or fixed-point
    // numbers. They must be split off before the test of bit 31, which gives them the size of the
    // general register.
    if (!bit(24)) {
        if (!bit(21))
            return decodeFpFixedPointConversion();
        if (bits(15, 10) == 0)
            return decodeFpIntegerConversion();
    }
    // The remaining classes have no general register, so bit 31 must be 0.
    if (bit(31))
        return replaceWithUndefined();
    if (bit(24))
        return decodeFpDataProcessingThreeSource();
    switch (bits(11, 10)) {
    case 1: return decodeFpConditionalCompare();
    case 2: return decodeFpDataProcessingTwoSource();
    case 3: return decodeFpConditionalSelect();
    }
    // The order of these tests matters. An immediate occupies bits 20 to 13, so bits 13 and 14 can
    // be set in it and mean nothing until bit 12 is known to be 0. Likewise a comparison is
    // recognised by bit 13 before bit 14 is looked at.
    if (bit(12))
        return decodeFpImmediate();
    if (bit(13))
        return decodeFpCompare();
    if (bit(14))
        return decodeFpDataProcessingOneSource();
    replaceWithUndefined();
}

// Reads the format from the type field. If the core lacks it, makes the instruction UNDEFINED and returns false.
bool A64Decoder::decodeFpFormat(FpFormat &format)
{
    // Half precision as an arithmetic format needs its own extension. The format is written only
    // on success, so callers mustn't use it after false.
    const std::uint32_t type = bits(23, 22);
    if (type == ReservedType || (type == HalfType && !features.hasFp16)) {
        replaceWithUndefined();
        return false;
    }
    format = type == SingleType ? FpFormat::Single : type == DoubleType ? FpFormat::Double : FpFormat::Half;
    return true;
}

Reg A64Decoder::fpRegister(unsigned low) const
{
    return floatRegister(bits(low + 4, low), bits(23, 22) == DoubleType);
}

void A64Decoder::decodeFpCompare()
{
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    if (bits(15, 14) != 0 || bits(2, 0) != 0)
        return replaceWithUndefined();
    const Reg first = fpRegister(5), second = fpRegister(16);
    // Bit 4 selects the signaling comparison, which also reports quiet NaNs as invalid, and bit 3
    // the comparison with zero, for which the second register is ignored.
    switch (bits(4, 3)) {
    case 0: return emit<&Op::fpCompare>(first, second, format);
    case 1: return emit<&Op::fpCompareZero>(first, format);
    case 2: return emit<&Op::fpCompareSignaling>(first, second, format);
    default: return emit<&Op::fpCompareSignalingZero>(first, format);
    }
}

void A64Decoder::decodeFpConditionalCompare()
{
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    // If the condition doesn't hold, nothing is compared and the flags become nzcv instead.
    const std::uint32_t condition = bits(15, 12), nzcv = bits(3, 0);
    if (bit(4))
        emit<&Op::fpConditionalCompareSignaling>(fpRegister(5), fpRegister(16), condition, nzcv, format);
    else
        emit<&Op::fpConditionalCompare>(fpRegister(5), fpRegister(16), condition, nzcv, format);
}

void A64Decoder::decodeFpConditionalSelect()
{
    FpFormat format;
    if (decodeFpFormat(format))
        emit<&Op::fpConditionalSelect>(fpRegister(0), fpRegister(5), fpRegister(16), bits(15, 12), format);
}

void A64Decoder::decodeFpDataProcessingTwoSource()
{
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    const Reg d = fpRegister(0), n = fpRegister(5), m = fpRegister(16);
    switch (bits(15, 12)) {
    case 0: return emit<&Op::fpMultiply>(d, n, m, format);
    case 1: return emit<&Op::fpDivide>(d, n, m, format);
    case 2: return emit<&Op::fpAdd>(d, n, m, format);
    case 3: return emit<&Op::fpSubtract>(d, n, m, format);
    case 4: return emit<&Op::fpMaximum>(d, n, m, format);
    case 5: return emit<&Op::fpMinimum>(d, n, m, format);
    case 6: return emit<&Op::fpMaximumNumber>(d, n, m, format);
    case 7: return emit<&Op::fpMinimumNumber>(d, n, m, format);
    case 8: return emit<&Op::fpNegatedMultiply>(d, n, m, format);
    default: return replaceWithUndefined();
    }
}

void A64Decoder::decodeFpDataProcessingThreeSource()
{
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    const Reg d = fpRegister(0), n = fpRegister(5), m = fpRegister(16), a = fpRegister(10);
    // Bit 21 negates the addend and bit 15 tells whether the product is added or subtracted
    // relative to it. With n = 2, m = 3 and a = 10, the four cases give 16, 4, -16 and -4.
    switch (bits(21, 21) << 1 | bits(15, 15)) {
    case 0: return emit<&Op::fpMultiplyAdd>(d, n, m, a, format);
    case 1: return emit<&Op::fpMultiplySubtract>(d, n, m, a, format);
    case 2: return emit<&Op::fpNegatedMultiplyAdd>(d, n, m, a, format);
    default: return emit<&Op::fpNegatedMultiplySubtract>(d, n, m, a, format);
    }
}

void A64Decoder::decodeFpImmediate()
{
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    if (bits(9, 5) != 0)
        return replaceWithUndefined();
    const std::uint32_t imm8 = bits(20, 13);
    // Only a double needs a 64-bit constant. Single and half share an operation, as the pattern of
    // a half fits in the lower 16 bits. For example, imm8 0x70 is 1.0: 0x3F800000 as a single and
    // 0x3C00 as a half.
    if (format == FpFormat::Double)
        return emit<&Op::fpMoveImmediate64>(fpRegister(0), expandFloatImmediate(imm8, 64));
    emit<&Op::floatMoveImmediateSingle>(fpRegister(0),
        static_cast<std::uint32_t>(expandFloatImmediate(imm8, format == FpFormat::Half ? 16 : 32)));
}

void A64Decoder::decodeFpDataProcessingOneSource()
{
    const std::uint32_t opcode = bits(20, 15);
    // Must come before decodeFpFormat(), which would reject a half-precision source on a core
    // without half-precision arithmetic, although converting such numbers doesn't depend on it.
    if (opcode >= 4 && opcode < 8)
        return decodeFpPrecisionConversion();
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    const Reg d = fpRegister(0), n = fpRegister(5);
    switch (opcode) {
    case 0: return emit<&Op::fpMoveRegister>(d, n, format);
    case 1: return emit<&Op::fpAbsolute>(d, n, format);
    case 2: return emit<&Op::fpNegate>(d, n, format);
    case 3: return emit<&Op::fpSquareRoot>(d, n, format);
    // The opcode less 8 is the rounding mode: 8 rounds to nearest with ties to even, 11 gives 3,
    // towards zero, and 12 gives 4, to nearest with ties away. Opcode 13 isn't assigned and ends
    // as UNDEFINED.
    case 8: case 9: case 10: case 11: case 12: return emit<&Op::fpRoundToIntegralWithMode>(d, n, format, opcode - 8);
    case 14: return emit<&Op::fpRoundToIntegralExact>(d, n, format);
    case 15: return emit<&Op::fpRoundToIntegralCurrentMode>(d, n, format);
    // Rounds to a value that fits in an integer of 32 bits (16 and 17) or 64 bits (18 and 19). Odd
    // opcodes use the current rounding mode, even ones round towards zero.
    case 16: case 17: case 18: case 19: {
        if (!features.hasFrint || format == FpFormat::Half)
            break;
        const std::uint32_t width = opcode < 18 ? 32 : 64;
        if (opcode & 1)
            return emit<&Op::fpRoundToIntNCurrentMode>(d, n, format, width);
        return emit<&Op::fpRoundToIntNWithMode>(d, n, format, towardsZero, width);
    }
    }
    replaceWithUndefined();
}

void A64Decoder::decodeFpPrecisionConversion()
{
    const std::uint32_t from = bits(23, 22), to = bits(16, 15), d = bits(4, 0), n = bits(9, 5);
    const Reg target = floatRegister(d, to == DoubleType), source = floatRegister(n, from == DoubleType);
    // Source and target type form one key: double to half is 1 << 2 | 3 = 7. Pairs of equal types
    // have no case and become UNDEFINED.
    switch (from << 2 | to) {
    case SingleType << 2 | DoubleType: return emit<&Op::fpConvertSingleToDouble>(target, source);
    case SingleType << 2 | HalfType: return emit<&Op::fpConvertSingleToHalf>(target, source);
    case DoubleType << 2 | SingleType: return emit<&Op::fpConvertDoubleToSingle>(target, source);
    case DoubleType << 2 | HalfType: return emit<&Op::fpConvertDoubleToHalf>(target, source);
    case HalfType << 2 | SingleType: return emit<&Op::fpConvertHalfToSingle>(target, source);
    case HalfType << 2 | DoubleType: return emit<&Op::fpConvertHalfToDouble>(target, source);
    case DoubleType << 2 | ReservedType: // BFCVT, whose source is a single although the type field says double
        if (features.hasBf16)
            return emit<&Op::fpConvertSingleToBFloat16>(target, floatRegister(n, false));
    }
    replaceWithUndefined();
}

void A64Decoder::decodeFpFixedPointConversion()
{
    // The field holds 64 less the number of fraction bits, so 48 means 16 of them. A W register
    // allows at most 32, which is why a scale below 32 is refused for it.
    const std::uint32_t scale = bits(15, 10), fractionBits = 64 - scale;
    FpFormat format;
    if (!decodeFpFormat(format))
        return;
    if (!is64Bit() && scale < 32)
        return replaceWithUndefined();
    // The upper two bits are the rounding mode and the lower three the opcode. Conversions to
    // fixed point exist only with rounding towards zero, mode 3.
    switch (bits(20, 16)) {
    case 0b11'000: return emitSized<&Op::fpConvertToFixedS32, &Op::fpConvertToFixedS64>(rd(), fpRegister(5), fractionBits, format);
    case 0b11'001: return emitSized<&Op::fpConvertToFixedU32, &Op::fpConvertToFixedU64>(rd(), fpRegister(5), fractionBits, format);
    case 0b00'010: return emitSized<&Op::fpConvertFromFixedS32, &Op::fpConvertFromFixedS64>(fpRegister(0), rn(), fractionBits, format);
    case 0b00'011: return emitSized<&Op::fpConvertFromFixedU32, &Op::fpConvertFromFixedU64>(fpRegister(0), rn(), fractionBits, format);
    default: return replaceWithUndefined();
    }
}

void A64Decoder::decodeFpIntegerConversion()
{
    const std::uint32_t type = bits(23, 22), mode = bits(20, 19), opcode = bits(18, 16);
    // FMOV between an X register and the upper half of a vector register. It is handled before
    // decodeFpFormat(), which rejects this type, and names the whole V register because a D
    // register covers only the lower half.
    if (type == ReservedType) {
        if (!is64Bit() || mode != 1 || opcode < 6)
            return replaceWithUndefined();
        if (opcode == 6)
            return emit<&Op::fpMoveUpperHalf>(rd(), Reg{guest::v0 + bits(9, 5)});
        return emit<&Op::fpMoveUpperHalf>(Reg{guest::v0 + bits(4, 0)}, rn());
    }
    FpFormat format;
    if (!decodeFpFormat(format))
        return;

    // Conversions to integers. Opcodes 0 and 1 take the rounding from the mode field, while 4 and
    // 5 round to nearest with ties away and exist only with mode 0. The lowest bit means unsigned:
    // mode 3 with opcode 1 converts to an unsigned integer, rounding towards zero.
    if (opcode < 2 || ((opcode == 4 || opcode == 5) && mode == 0)) {
        const std::uint32_t rounding = opcode < 2 ? mode : nearestAway;
        if (opcode & 1)
            return emitSized<&Op::fpConvertToIntU32, &Op::fpConvertToIntU64>(rd(), fpRegister(5), rounding, format);
        return emitSized<&Op::fpConvertToIntS32, &Op::fpConvertToIntS64>(rd(), fpRegister(5), rounding, format);
    }
    // As the mode is part of the key, cases below 8 require mode 0.
    switch (mode << 3 | opcode) {
    case 2: return emitSized<&Op::fpConvertFromIntS32, &Op::fpConvertFromIntS64>(fpRegister(0), rn(), format);
    case 3: return emitSized<&Op::fpConvertFromIntU32, &Op::fpConvertFromIntU64>(fpRegister(0), rn(), format);
    case 6: case 7:
        // A move copies bits unchanged, so the sizes must agree: W with single, X with double. A
        // half may be paired with either.
        if (format != FpFormat::Half && is64Bit() != (format == FpFormat::Double))
            break;
        if (opcode == 6)
            return emit<&Op::fpMoveRegister>(rd(), fpRegister(5), format);
        return emit<&Op::fpMoveRegister>(fpRegister(0), rn(), format);
    case 3 << 3 | 6:
        if (is64Bit() || format != FpFormat::Double || !features.hasJavascriptConversion)
            break;
        // Comes in addition to the check from decodeFloatingPoint(), since this conversion has a
        // reason to trap that the others don't share.
        emitCheck<&Op::checkFloatingPointAccess>(javascriptAccess, trappedVectorAccess);
        return emit<&Op::fpConvertToJavaScriptS32>(rd(), fpRegister(5));
    }
    replaceWithUndefined();
}
