#include "Translator/T32Decoder.h"

#include <optional>

// Decodes T32 calculations of two halfwords. Most have Rn in the lowest bits of the first halfword, Rd and Rm in the second.

// --- The calculations that A32 has too

void T32Decoder::decodeDataProcessingShiftedRegister()
{
    constexpr std::uint32_t packHalfwords = 6;
    Reg rd = field(11, 8), rn = field(19, 16), rm = field(3, 0);
    const ShifterOperand operand = shifted(rm, bits(5, 4), bits(14, 12) << 2 | bits(7, 6));
    checkFixedBits(0x00008000, 0);
    if (bits(24, 21) != packHalfwords) {
        checkNotPc(Unpredictable::Rm, rm);
        return decodeDataProcessing(operand);
    }
    if (bit(20) || bit(4))
        return replaceWithUndefined();
    checkOperands(rd, rn, rm);
    emit<&Op::packHalfwords>(bit(5), rd, rn, operand);
}

// Constants are a byte with its highest bit set, rotated, or one that is repeated.
void T32Decoder::decodeDataProcessingModifiedImmediate()
{
    const std::uint32_t rotation = bits(26, 26) << 4 | bits(14, 12) << 1 | bits(7, 7), byte = bits(7, 0);
    if (rotation >= 8)
        return decodeDataProcessing(ShifterOperand::constant(byte | 0x80, rotation));
    constexpr std::uint32_t repetitions[] = {1, 0x00010001, 0x01000100, 0x01010101};
    const std::uint32_t pattern = bits(13, 12);
    if (byte == 0 && pattern != 0)
        report(Unpredictable::InvalidValue, Unpredictable::Constant);
    decodeDataProcessing(ShifterOperand::constant(byte * repetitions[pattern]));
}

void T32Decoder::decodeDataProcessing(const ShifterOperand &operand)
{
    using enum DataOperation;
    constexpr std::optional<DataOperation> operations[] = {And, Bic, Orr, Orn, Eor, {}, {}, {}, Add, {}, Adc, Sbc, {}, Sub, Rsb, {}};
    Reg rd = field(11, 8), rn = field(19, 16);
    const bool setFlags = bit(20);
    if (!operations[bits(24, 21)])
        return replaceWithUndefined();

    // With the PC for the result, calculations become comparisons; with the PC for the first operand, moves.
    DataOperation operation = *operations[bits(24, 21)];
    if (setFlags && isPc(rd))
        operation = operation == And ? Tst : operation == Eor ? Teq : operation == Add ? Cmn : operation == Sub ? Cmp : operation;
    if (isPc(rn))
        operation = operation == Orr ? Mov : operation == Orn ? Mvn : operation;

    result.instructionClass = DecodeResult::Integer;
    if (!isComparison(operation)) {
        checkNotPc(Unpredictable::Rd, rd);
        endBlockIfPc(rd);
    }
    if (operation != Mov && operation != Mvn)
        checkNotPc(Unpredictable::Rn, rn);
    checkStackPointer(operation, setFlags, rd, rn, operand);
    emit<&Op::dataProcessing>(operation, setFlags, rd, rn, operand);
}

// Before version 8, and in the M profile of any version, the stack pointer can only be moved, compared and added to.
void T32Decoder::checkStackPointer(DataOperation operation, bool setFlags, Reg rd, Reg rn, const ShifterOperand &operand)
{
    using enum DataOperation;
    const bool adds = operation == Add || operation == Sub, compares = operation == Cmp || operation == Cmn;
    const bool moves = operation == Mov && !setFlags && operand.shift == shiftLsl && !operand.amount;
    if (!isComparison(operation) && !(adds && rn == sp) && !(moves && operand.rm != Reg{}))
        checkNotStackPointer(Unpredictable::Rd, rd);
    if (!adds && !compares)
        checkNotStackPointer(Unpredictable::Rn, rn);
    if (!(moves && rd != sp))
        checkNotStackPointer(Unpredictable::Rm, operand.rm);
}

// --- Plain constants: additions, moves, saturation and bit fields

void T32Decoder::decodeDataProcessingPlainImmediate()
{
    Reg rd = field(11, 8);
    const std::uint32_t immediate = bits(26, 26) << 11 | bits(14, 12) << 8 | bits(7, 0);
    const bool isUpper = bit(23);
    if (bit(24))
        return bit(20) ? replaceWithUndefined() : decodeSaturateAndBitfield();
    if (bit(22)) {
        if (bits(21, 20) != 0)
            return replaceWithUndefined();
        checkOperands(rd, {}, {});
        const std::uint32_t halfword = bits(19, 16) << 12 | immediate;
        return isUpper ? emit<&Op::moveKeepHalfword>(rd, halfword, 1) : emit<&Op::moveImmediate>(rd, halfword);
    }
    // ADDW and SUBW; with the PC for Rn, these are ADR
    if (bits(21, 20) != (isUpper ? 2 : 0))
        return replaceWithUndefined();
    const Reg rn = baseField(19, 16);
    if (rn == sp && rd == sp)
        result.instructionClass = DecodeResult::Integer;
    else
        checkOperands(rd, {}, {});
    emit<&Op::dataProcessing>(isUpper ? DataOperation::Sub : DataOperation::Add, false, rd, rn, ShifterOperand::constant(immediate));
}

void T32Decoder::decodeSaturateAndBitfield()
{
    Reg rd = field(11, 8), rn = field(19, 16);
    const std::uint32_t amount = bits(14, 12) << 2 | bits(7, 6), last = bits(4, 0);
    const bool isUnsigned = bit(23), shiftsRight = bit(21);
    checkFixedBits(0x04000020, 0);
    switch (bits(22, 21)) {
    case 2:
        return extractBitfield(!isUnsigned, rd, rn, amount, last);
    case 3:
        return isUnsigned ? replaceWithUndefined() : insertBitfield(rd, rn, amount, last);
    }
    const bool isPair = shiftsRight && amount == 0;
    if (isPair)
        checkFixedBits(0x00000010, 0);
    checkOperands(rd, rn, {});
    if (isPair)
        emit<&Op::saturateHalfwords>(isUnsigned, last & 15, rd, rn);
    else
        emit<&Op::saturate>(isUnsigned, last, rd, shifted(rn, shiftsRight ? 2 : 0, amount));
}

// --- Registers

void T32Decoder::decodeDataProcessingRegister()
{
    if (bits(15, 12) != 15)
        return replaceWithUndefined();
    if (bit(23))
        return bit(7) ? decodeMiscellaneous() : decodeParallelAddSubtract();
    if (bit(7))
        return decodeExtend();
    // LSL, LSR, ASR and ROR by a register
    Reg rd = field(11, 8), rn = field(19, 16), rm = field(3, 0);
    if (bits(6, 4) != 0)
        return replaceWithUndefined();
    checkOperands(rd, rn, rm);
    emit<&Op::dataProcessing>(DataOperation::Mov, bit(20), rd, Reg{}, shiftedByRegister(rn, bits(22, 21), rm));
}

void T32Decoder::decodeExtend()
{
    constexpr ExtendedPart parts[] = {ExtendedPart::Halfword, ExtendedPart::BytesToHalfwords, ExtendedPart::Byte};
    Reg rd = field(11, 8), rm = field(3, 0);
    if (bits(22, 21) == 3)
        return replaceWithUndefined();
    checkFixedBits(0x00000040, 0);
    const Reg ra = accumulator(19, 16);
    checkOperands(rd, ra, rm);
    emit<&Op::extendAndAdd>(parts[bits(22, 21)], bit(20), rd, ra, rm, bits(5, 4));
}

void T32Decoder::decodeParallelAddSubtract()
{
    using enum ParallelCalculation;
    constexpr std::optional<ParallelCalculation> calculations[] = {Add8, Add16, AddSubtractExchanged, {}, Subtract8, Subtract16, SubtractAddExchanged, {}};
    Reg rd = field(11, 8), rn = field(19, 16), rm = field(3, 0);
    const std::optional<ParallelCalculation> calculation = calculations[bits(22, 20)];
    if (bits(5, 4) == 3 || !calculation)
        return replaceWithUndefined();
    checkOperands(rd, rn, rm);
    emit<&Op::parallelAddSubtract>(*calculation, static_cast<ParallelMode>(bits(5, 4)), bit(6), rd, rn, rm);
}

void T32Decoder::decodeMiscellaneous()
{
    Reg rd = field(11, 8), rn = field(19, 16), rm = field(3, 0);
    const std::uint32_t group = bits(22, 20), operation = bits(5, 4);
    const bool hasOneSource = group == 1 || group == 3, isOnlyOne = group == 2 || group == 3;
    if (bit(6) || group > 5 || (isOnlyOne && operation != 0))
        return replaceWithUndefined();
    if (group >= 4) {
        notInItBlock();
        return updateChecksum(group == 5, operation, rd, rn, rm);
    }
    if (hasOneSource && rn != rm)
        report(Unpredictable::RegisterMismatch, Unpredictable::Rm, Unpredictable::Rm);
    checkOperands(rd, rn, rm);
    switch (group) {
    case 0: return emit<&Op::saturatingAddSubtract>(bit(4), bit(5), rd, rm, rn);
    case 2: return emit<&Op::selectBytes>(rd, rn, rm);
    case 3: return emit<&Op::countLeadingZeros32>(rd, rm);
    }
    switch (operation) {
    case 0: return reverseBytes(rd, rm);
    case 1: return reverseBytesInHalfwords(rd, rm);
    case 2: return reverseBits(rd, rm);
    default: return reverseBytesOfSignedHalfword(rd, rm);
    }
}

// --- Multiplication and division

void T32Decoder::decodeMultiply()
{
    Reg rd = field(11, 8), rn = field(19, 16), rm = field(3, 0), ra = accumulator(15, 12);
    const std::uint32_t group = bits(22, 20), operation = bits(7, 4);
    const bool low = bit(4); // in most groups, chooses between two variants, such as with and without rounding
    constexpr std::uint32_t variants[] = {2, 4, 2, 2, 2, 2, 2, 1};
    if (operation >= variants[group])
        return replaceWithUndefined();
    const bool subtractsProduct = group == 6 || (group == 0 && low);
    checkOperands(rd, rn, rm, subtractsProduct ? field(15, 12) : ra);
    switch (group) {
    case 0:
        if (subtractsProduct)
            return emit<&Op::multiplySubtract>(rd, rn, rm, field(15, 12));
        return emit<&Op::multiply>(false, ra != Reg{}, rd, rn, rm, ra);
    case 1: return emit<&Op::signedMultiplyHalfwords>(bit(5), bit(4), SecondProduct::None, rd, rn, rm, ra);
    case 2: return emit<&Op::signedMultiplyHalfwords>(false, low, SecondProduct::Added, rd, rn, rm, ra);
    case 3: return emit<&Op::signedMultiplyWordByHalfword>(low, rd, rn, rm, ra);
    case 4: return emit<&Op::signedMultiplyHalfwords>(false, low, SecondProduct::Subtracted, rd, rn, rm, ra);
    case 5: case 6: return emit<&Op::signedMostSignificantMultiply>(low, !subtractsProduct, rd, rn, rm, ra);
    default: return emit<&Op::unsignedSumAbsoluteDifferences>(rd, rn, rm, ra);
    }
}

void T32Decoder::decodeLongMultiplyAndDivide()
{
    Reg rdLo = field(15, 12), rdHi = field(11, 8), rn = field(19, 16), rm = field(3, 0);
    const std::uint32_t group = bits(22, 20), operation = bits(7, 4);
    const bool isDivision = (group == 1 || group == 3) && operation == 15, isUnsigned = bit(21), accumulate = bit(22);
    // Not all cores of version 7 have divisions.
    if (isDivision && features.divisionLevel == 0)
        return replaceWithUndefined();
    if (isDivision) {
        checkFixedBits(0x0000F000, 0x0000F000);
        checkOperands(rdHi, rn, rm);
        if (canTrapDivisions())
            emit<&Op::checkDivisor>(rm);
        isUnsigned ? emit<&Op::unsignedDivide>(rdHi, rn, rm) : emit<&Op::signedDivide>(rdHi, rn, rm);
        return;
    }

    const bool isPlain = (group & 1) == 0 && operation == 0, isHalfword = group == 4 && operation >> 2 == 2;
    const bool isDual = (group == 4 || group == 5) && operation >> 1 == 6, isUmaal = group == 6 && operation == 6;
    if (!isPlain && !isHalfword && !isDual && !isUmaal)
        return replaceWithUndefined();
    checkLongOperands(rdLo, rdHi, rn, rm);
    if (isPlain)
        emit<&Op::multiplyLong>(!isUnsigned, false, accumulate, rdLo, rdHi, rn, rm);
    else if (isHalfword)
        emit<&Op::signedMultiplyHalfwordsLong>(bit(5), bit(4), SecondProduct::None, rdLo, rdHi, rn, rm);
    else if (isDual)
        emit<&Op::signedMultiplyHalfwordsLong>(false, bit(4), group == 5 ? SecondProduct::Subtracted : SecondProduct::Added, rdLo, rdHi, rn, rm);
    else
        emit<&Op::multiplyAccumulateAccumulateLong>(rdLo, rdHi, rn, rm);
}
