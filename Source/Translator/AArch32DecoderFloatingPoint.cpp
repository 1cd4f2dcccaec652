/*
 * Sorts extension instructions by their encoding, and turns the scalar floating-point ones into
 * queued operations. decodeExtension returns false for a word that belongs to no extension, so
 * that its caller can go on, and true for one it dealt with. The decoders below it test the
 * features first and give up with replaceWithUndefined, then queue the access check, and only then
 * the operation, so that a trap comes before the calculation. Bits 9 and 8 of the word give the
 * format, which decides how register numbers are put together. Calculations that could work on
 * short vectors go through checkFpCalculation, the others through checkFpAccess.
 */
#include "Translator/AArch32Decoder.h"

#include "Translator/ModifiedImmediate.h"

#include <algorithm>

// Tells floating-point and Advanced SIMD instructions of A32 and T32 from others, and decodes those on scalar floating-point numbers.

namespace {

constexpr std::uint32_t noCondition = 15;
// Whether version 2 of the floating-point unit, which is a coprocessor, has this calculation. Bits 23, 21, 20 and 6 tell calculations with
// two operands apart; for the others, the field of the first operand tells which one it is.
constexpr bool isKnownToCoprocessor(std::uint32_t word)
{
    // Both constants are sets with one bit for each encoding. 0x1FF holds operations 0 to 8, the
    // last being division, and so refuses 9 to 14, among them the fused multiply-adds and the
    // constants. For 15 the second set decides: its bits 0 to 3, for instance, are copy, absolute
    // value, negation and square root.
    constexpr std::uint32_t withTwoOperands = 0x1FF, withOne = 0x0F038F0F, others = 15;
    const std::uint32_t operation = (word >> 23 & 1) << 3 | (word >> 20 & 3) << 1 | (word >> 6 & 1), extension = (word >> 16 & 15) << 1 | (word >> 7 & 1);
    return withTwoOperands >> operation & 1 || (operation == others && withOne >> extension & 1);
}

constexpr std::uint32_t floatingPointAccess = 0x1FFE1, upperRegisterAccess = 4; // reasons to trap, see FloatingPointState::fpAccessTrapWord

}

bool AArch32Decoder::decodeExtension()
{
    // T32 words of Advanced SIMD are rewritten in the layout of A32, so that one set of tests
    // serves both. The top byte 0xEF becomes 0xF2 and 0xFF becomes 0xF3, as bit 28 moves to bit
    // 24; 0xF9 becomes 0xF4. A rewritten word ends in one of the first two branches below, so it
    // never goes back to the caller with false.
    const std::uint32_t common = word & 0x00FFFFFF;
    if (instructionSet != InstructionSet::A32) {
        if ((word & 0xEF000000) == 0xEF000000)
            word = 0xF2000000 | (word >> 28 & 1) << 24 | common;
        else if ((word & 0xFF100000) == 0xF9000000)
            word = 0xF4000000 | common;
    }
    const std::uint32_t group = bits(27, 24), coprocessor = bits(11, 8);
    if (bits(31, 28) == noCondition) {
        if (group >> 1 == 0b001)
            return decodeAdvancedSimdDataProcessing(), true;
        if (group == 0b0100 && !bit(20))
            return decodeElementStructureLoadStore(), true;
        if (group < 0b1100 || group > 0b1110 || coprocessor < 8 || coprocessor > 13)
            return false;
        return decodeUnconditionalExtension(), true;
    }
    if (group < 0b1100 || group > 0b1110 || coprocessor < 9 || coprocessor > 11)
        return false;
    // Bit 4 parts calculations from transfers with general registers, which share group 14.
    const bool isCoprocessor = features.floatingPointVersion == 2, calculates = group == 0b1110 && !bit(4);
    if (!features.hasFloatingPointVersion())
        replaceWithUndefined();
    else if (group < 0b1110)
        decodeExtensionRegisterLoadStore();
    else if (!calculates)
        decodeCoreExtensionTransfer();
    else if (!isCoprocessor)
        decodeFloatingPointDataProcessing();
    else if (isKnownToCoprocessor(word))
        checkFpAccess({});
    else
        replaceWithUndefined();
    // Version 2 of the unit is a coprocessor: it gets calculations as words, and is told of all other instructions on its registers.
    if (isCoprocessor)
        emit<&Op::moveToCoprocessor>(word, Reg{}, 0);
    // True even if the instruction became undefined: the caller must not decode it again.
    return true;
}

// --- Access

void AArch32Decoder::checkExtensionAccess(std::uint32_t reasons)
{
    constexpr std::uint32_t trappedVmrs = 0x08; // class of a trapped VMRS; a trap of all floating-point instructions reports less
    result.instructionClass = DecodeResult::FloatingPoint;
    emitCheck<&Op::checkFloatingPointAccess>(reasons, transferSyndrome(trappedVmrs));
}

void AArch32Decoder::checkFpAccess(std::initializer_list<Reg> registers)
{
    // One upper register among the operands is enough to add that reason. S registers lie over D0
    // to D15 only, so callers can leave out operands that are S registers in any format.
    checkExtensionAccess(floatingPointAccess | (std::ranges::any_of(registers, isUpperD) ? upperRegisterAccess : 0));
}

void AArch32Decoder::checkFpCalculation(std::initializer_list<Reg> registers)
{
    checkFpAccess(registers);
    // The M profile has no short vectors, and uses their control bits for something else.
    if (features.profile == CoreFeatures::MProfile)
        return;
    if (features.floatingPointLevel() == 0)
        emitCheck<&Op::checkNoShortVectors>();
    else
        emit<&Op::checkNoShortVectors>(); // also calculates short vectors, so it is skipped with the instruction if the condition fails
}

// --- Calculations

bool AArch32Decoder::hasFormat(FpFormat format) const
{
    // Single passes without a test, so callers must already know that there is a floating-point
    // unit.
    switch (format) {
    case FpFormat::Half: return features.hasFp16;
    case FpFormat::Single: return true;
    case FpFormat::Double: return features.hasDoublePrecisionD32();
    default: return false;
    }
}

Reg AArch32Decoder::fpRegister(FpFormat format, unsigned extension, unsigned low) const
{
    // The single bit is the highest of a D number but the lowest of an S number: a field of 2 with
    // the bit set is D18 or S5.
    return format == FpFormat::Double ? dRegister(extension, low) : sRegister(extension, low);
}

void AArch32Decoder::decodeFloatingPointDataProcessing()
{
    const auto format = static_cast<FpFormat>(bits(9, 8));
    const std::uint32_t operation = bits(23, 23) << 2 | bits(21, 20);
    // A conversion to BFloat16 is encoded as half precision but doesn't need its arithmetic. It
    // passes here, and decodeFpHalfConversion tests its own feature.
    const bool makesBFloat16 = format == FpFormat::Half && operation == 7 && bit(6) && bits(19, 16) == 3;
    if (!hasFormat(format) && !makesBFloat16 && !(features.mProfile.vectorLevel && copiesFpRegister()))
        return replaceWithUndefined();
    if (format == FpFormat::Half)
        checkNotInItBlock();
    // For operation 7 the bits of n belong to the opcode, so n means nothing then and isn't handed
    // on.
    const Reg d = fpRegister(format, 22, 12), n = fpRegister(format, 7, 16), m = fpRegister(format, 5, 0);
    const bool second = bit(6);
    if (operation == 7)
        return decodeFloatingPointOther(format, d, m);
    // Operation 7 has left already, so the second test concerns 5 and 6, the fused ones.
    if ((operation == 4 && second) || (operation >= 5 && !features.hasFusedMultiplyAdd()))
        return replaceWithUndefined();
    checkFpCalculation({d, n, m});
    // Operations 0 and 1 round the product before adding, while 5 and 6 round once. The fused ones
    // name d twice, as result and as addend.
    switch (operation) {
    case 0: return emit<&Op::fpMultiplyThenAdd>(false, second, d, n, m, format);
    case 1: return emit<&Op::fpMultiplyThenAdd>(true, second, d, n, m, format);
    case 2: return second ? emit<&Op::fpNegatedMultiply>(d, n, m, format) : emit<&Op::fpMultiply>(d, n, m, format);
    case 3: return second ? emit<&Op::fpSubtract>(d, n, m, format) : emit<&Op::fpAdd>(d, n, m, format);
    case 4: return emit<&Op::fpDivide>(d, n, m, format);
    case 5:
        return second ? emit<&Op::fpNegatedMultiplyAdd>(d, n, m, d, format) : emit<&Op::fpNegatedMultiplySubtract>(d, n, m, d, format);
    default:
        return second ? emit<&Op::fpMultiplySubtract>(d, n, m, d, format) : emit<&Op::fpMultiplyAdd>(d, n, m, d, format);
    }
}

// Moves of a constant, and operations with one source
void AArch32Decoder::decodeFloatingPointOther(FpFormat format, Reg d, Reg m)
{
    // Here "second" is bit 7, since bit 6 tells constants from operations; in the caller it is bit
    // 6.
    const bool isHalf = format == FpFormat::Half, isDouble = format == FpFormat::Double, second = bit(7);
    if (!bit(6)) {
        // Eight bits expand to a whole number: 7 in the upper field and 0 in the lower give 0x70,
        // which is 1.0, or 0x3F800000 in single precision.
        const std::uint32_t imm8 = bits(19, 16) << 4 | bits(3, 0);
        checkFpCalculation({d});
        if (isDouble)
            return emit<&Op::fpMoveImmediate64>(d, expandFloatImmediate(imm8, 64));
        return emit<&Op::floatMoveImmediateSingle>(d, static_cast<std::uint32_t>(expandFloatImmediate(imm8, isHalf ? 16 : 32)));
    }

    const std::uint32_t opcode = bits(19, 16);
    // A break leads to replaceWithUndefined at the end, so it must come before its case queues a
    // check.
    switch (opcode) {
    case 0b0000:
        if (isHalf && !second)
            break;
        checkFpCalculation({d, m});
        return second ? emit<&Op::fpAbsolute>(d, m, format) : emit<&Op::fpMoveRegister>(d, m, format);
    case 0b0001:
        checkFpCalculation({d, m});
        return second ? emit<&Op::fpSquareRoot>(d, m, format) : emit<&Op::fpNegate>(d, m, format);
    case 0b0010: case 0b0011:
        return decodeFpHalfConversion(format);
    case 0b0100:
        // Comparisons and the conversions and roundings below have no short-vector form, so the
        // plain access check is enough.
        checkFpAccess({d, m});
        return second ? emit<&Op::fpCompareSignaling>(d, m, format) : emit<&Op::fpCompare>(d, m, format);
    case 0b0101:
        checkFpAccess({d});
        return second ? emit<&Op::fpCompareSignalingZero>(d, format) : emit<&Op::fpCompareZero>(d, format);
    case 0b0110:
        if (!features.hasSimdDirectedRounding)
            break;
        checkFpAccess({d, m});
        if (second)
            return emit<&Op::fpRoundToIntegralWithMode>(d, m, format, towardsZero);
        return emit<&Op::fpRoundToIntegralCurrentMode>(d, m, format);
    case 0b0111:
        if (!second) {
            if (!features.hasSimdDirectedRounding)
                break;
            checkFpAccess({d, m});
            return emit<&Op::fpRoundToIntegralExact>(d, m, format);
        }
        // Both directions need double precision, whichever format the word names. That format is
        // the one of the source.
        if (isHalf || !hasFormat(FpFormat::Double))
            break;
        // The result has the other size, so d, put together for the format of the source, can't be
        // used.
        if (isDouble) {
            checkFpAccess({m});
            return emit<&Op::fpConvertDoubleToSingle>(sd(), m);
        }
        checkFpAccess({dd()});
        return emit<&Op::fpConvertSingleToDouble>(dd(), m);
    case 0b1000:
        // The integer is in an S register even if the result is a double, hence sm() and not m.
        checkFpAccess({d});
        return second ? emit<&Op::fpConvertFromIntS32>(d, sm(), format) : emit<&Op::fpConvertFromIntU32>(d, sm(), format);
    case 0b1001:
        if (!isDouble || !second || !features.hasJavascriptConversion)
            break;
        checkFpAccess({});
        return emit<&Op::fpConvertToJavaScriptS32>(sd(), m);
    case 0b1100: case 0b1101: {
        // Bit 7 set is the usual VCVT, which cuts off the fraction; clear is VCVTR, which follows
        // the FPSCR.
        const std::uint32_t rounding = second ? towardsZero : fpscrRounding;
        checkFpAccess({m});
        if (opcode & 1)
            return emit<&Op::fpConvertToIntS32>(sd(), m, rounding, format);
        return emit<&Op::fpConvertToIntU32>(sd(), m, rounding, format);
    }
    default: { // fixed point
        // integerBits runs from 0 to 31, so it can only exceed a size of 16. Then the subtraction
        // wraps: for 20 it is 16 - 20, which the remainder by 16 turns into 12 fraction bits.
        const std::uint32_t size = second ? 32 : 16, integerBits = bits(3, 0) << 1 | bits(5, 5);
        std::uint32_t fractionBits = size - integerBits;
        if (integerBits > size) {
            report(Unpredictable::FractionBits);
            if (!isExecuted())
                break;
            fractionBits %= size;
        }
        checkFpAccess({d});
        // Opcodes 10 and 11 convert from fixed point, 14 and 15 to it. The number is converted in
        // place, so d is also the source.
        return emit<&Op::fpConvertFixed>((opcode & 4) != 0, size, !bit(16), d, fractionBits, format);
    }
    }
    replaceWithUndefined();
}

// VCVTB and VCVTT
void AArch32Decoder::decodeFpHalfConversion(FpFormat format)
{
    const bool toHalf = bit(16), upperHalf = bit(7);
    // "exists" is what one conversion needs beyond the common feature.
    const auto queueIf = [&](bool exists, FpHalfConversion conversion, Reg d, Reg m) {
        if (!exists || !features.hasHalfPrecisionConversion())
            return replaceWithUndefined();
        checkFpAccess({d, m});
        emit<&Op::fpConvertHalf>(conversion, d, m, upperHalf);
    };
    switch (format) {
    case FpFormat::Half: return queueIf(toHalf && features.hasAArch32Bf16, FpHalfConversion::BFloat16FromSingle, sd(), sm());
    case FpFormat::Single: return queueIf(true, toHalf ? FpHalfConversion::FromSingle : FpHalfConversion::ToSingle, sd(), sm());
    default:
        // Only the double is in a D register, so the register to read as D changes with the
        // direction.
        if (toHalf)
            return queueIf(features.hasHalfDoubleConversion, FpHalfConversion::FromDouble, sd(), dm());
        return queueIf(features.hasHalfDoubleConversion, FpHalfConversion::ToDouble, dd(), sm());
    }
}

// --- Unconditional instructions of version 8

void AArch32Decoder::decodeFpUnconditional()
{
    const auto format = static_cast<FpFormat>(bits(9, 8));
    if (!features.hasFloatingPointVersion() || !hasFormat(format) || bits(27, 24) != 0b1110 || bit(4))
        return replaceWithUndefined();
    const std::uint32_t operation = bits(21, 20);
    const bool second = bit(6);
    // VSEL keeps its condition in bits 21 and 20, so "operation" isn't tested here.
    if (!bit(23) && !second && features.hasSimdDirectedRounding)
        return decodeSelect(format);
    if (bit(23) && operation == 0 && features.hasSimdMaxMinNumber)
        return decodeMaxMinNumber(format);
    if (!bit(23) || operation != 3 || !second)
        return replaceWithUndefined();
    if (bits(19, 16) == 0 && format == FpFormat::Single && features.hasFp16)
        return decodeInsertExtractHalf();
    // Bit 18 tells conversions from roundings. Bit 7 gives the signedness of a conversion, but
    // must be clear for a rounding.
    if (!bit(19) || !features.hasSimdDirectedRounding)
        return replaceWithUndefined();
    if (bit(18))
        return decodeConvertDirected(format);
    return bit(7) ? replaceWithUndefined() : decodeRoundDirected(format);
}

void AArch32Decoder::decodeSelect(FpFormat format)
{
    // These are the conditions EQ, VS, GE and GT: a field of 2 picks 10, which is GE. Others such
    // as LT need no encoding, as swapping n and m does the same.
    constexpr std::uint32_t conditions[] = {0, 6, 10, 12};
    const Reg d = fpRegister(format, 22, 12), n = fpRegister(format, 7, 16), m = fpRegister(format, 5, 0);
    checkFpAccess({d, n, m});
    emit<&Op::fpConditionalSelect>(d, n, m, conditions[bits(21, 20)], format);
}

void AArch32Decoder::decodeMaxMinNumber(FpFormat format)
{
    const Reg d = fpRegister(format, 22, 12), n = fpRegister(format, 7, 16), m = fpRegister(format, 5, 0);
    checkFpAccess({d, n, m});
    return bit(6) ? emit<&Op::fpMinimumNumber>(d, n, m, format) : emit<&Op::fpMaximumNumber>(d, n, m, format);
}

// VINS and VMOVX, between the halves of registers
void AArch32Decoder::decodeInsertExtractHalf()
{
    checkFpCalculation({sd()});
    // VINS puts the lower half of the source into the upper half of the destination and keeps the
    // rest; VMOVX brings the upper half down.
    if (bit(7))
        return emit<&Op::vectorInsertElement>(sd(), sm(), 1u, 1u, 0u);
    emit<&Op::vectorElementToRegister>(sd(), sm(), 1u, false, 1u);
}

void AArch32Decoder::decodeRoundDirected(FpFormat format)
{
    const Reg d = fpRegister(format, 22, 12), m = fpRegister(format, 5, 0);
    checkFpAccess({d, m});
    emit<&Op::fpRoundToIntegralWithMode>(d, m, format, namedRoundings[bits(17, 16)]);
}

void AArch32Decoder::decodeConvertDirected(FpFormat format)
{
    // Only the source follows the format; the integer result goes to an S register.
    const Reg m = fpRegister(format, 5, 0);
    const std::uint32_t rounding = namedRoundings[bits(17, 16)];
    checkFpAccess({m});
    if (bit(7))
        return emit<&Op::fpConvertToIntS32>(sd(), m, rounding, format);
    emit<&Op::fpConvertToIntU32>(sd(), m, rounding, format);
}
