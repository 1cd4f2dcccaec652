/*
 * Reads registers, constants and modifier bits from the word, has them checked, and emits the
 * operation or calls a helper of the base class. Checks of fixed bits and operands come before the
 * operation they concern, so UNPREDICTABLE encodings are dealt with first. decodeMedia() divides
 * its encodings by bits 24 and 23 among the four functions that follow it. A word that matches no
 * encoding ends in replaceWithUndefined(), and no operation is emitted for it afterwards.
 */
#include "Translator/A32Decoder.h"

// Decodes the calculations of A32 into operations for the code generator.

void A32Decoder::decodeDataProcessing()
{
    const auto operation = static_cast<DataOperation>(bits(24, 21));
    const bool isMove = operation == DataOperation::Mov || operation == DataOperation::Mvn;
    const bool isConstant = bit(25), shiftsByRegister = !isConstant && bit(4), setFlags = bit(20);
    result.instructionClass = DecodeResult::Integer;
    // A comparison has no Rd and a move has no Rn, so the unused field should be zero.
    if (isComparison(operation))
        checkFixedBits(0x0000F000, 0);
    if (isMove)
        checkFixedBits(0x000F0000, 0);
    const Reg rn = field(19, 16), rd = field(15, 12), rm = field(3, 0);
    if (!isComparison(operation)) {
        endBlockIfPc(rd);
        // With the PC as Rd, the S bit asks for an exception return that also restores the CPSR,
        // which is UNDEFINED at EL2.
        if (setFlags && isPc(rd) && state.exceptionLevel == 2)
            return replaceWithUndefined();
    }

    ShifterOperand operand;
    if (isConstant) {
        // The constant is 8 bits rotated right by twice the 4-bit field: 0x4FF means 0xFF rotated
        // by 8, which is 0xFF000000.
        operand = ShifterOperand::constant(bits(7, 0), bits(11, 8) * 2);
    } else if (shiftsByRegister) {
        const Reg rs = field(11, 8);
        // The PC is ruled out just where a register gives the shift amount. With a constant amount
        // it is a valid operand, so the branch below has no such checks.
        if (!isComparison(operation))
            checkNotPc(Unpredictable::Rd, rd);
        if (!isMove)
            checkNotPc(Unpredictable::Rn, rn);
        checkNotPc(Unpredictable::Rm, rm);
        checkNotPc(Unpredictable::Rs, rs);
        operand = shiftedByRegister(rm, bits(6, 5), rs);
    } else {
        operand = shifted(rm, bits(6, 5), bits(11, 7));
    }
    emit<&Op::dataProcessing>(operation, setFlags, rd, rn, operand);
}

void A32Decoder::decodeMoveWide()
{
    Reg rd = field(15, 12);
    // The constant is split around Rd: 1 and 0x234 give 0x1234.
    const std::uint32_t immediate = bits(19, 16) << 12 | bits(11, 0);
    checkOperands(rd, {}, {});
    // MOVT replaces the upper halfword and keeps the lower one, so the old value of Rd matters.
    if (bit(22))
        emit<&Op::moveKeepHalfword>(rd, immediate, 1);
    else
        emit<&Op::moveImmediate>(rd, immediate);
}

// --- Multiplication. Rd is in bits 19 to 16 and Ra in bits 15 to 12, unlike in other instructions.

void A32Decoder::decodeMultiply()
{
    Reg rd = field(19, 16), ra = field(15, 12), rm = field(11, 8), rn = field(3, 0);
    // Bit 22 has two meanings: signed for the long products that bit 23 selects, otherwise MLS or
    // UMAAL instead of MLA or MUL.
    const bool setFlags = bit(20), accumulate = bit(21), isSigned = bit(22), subtract = bit(22);
    if (bit(23)) {
        // The result has 64 bits, with its low word in ra and its high word in rd. The same holds
        // for UMAAL below.
        checkLongOperands(ra, rd, rn, rm);
        emit<&Op::multiplyLong>(isSigned, setFlags, accumulate, ra, rd, rn, rm);
        return;
    }
    if (!subtract) {
        if (!accumulate)
            checkFixedBits(0x0000F000, 0);
        // MUL has no addend. An empty Reg says so to both the check and the operation.
        checkOperands(rd, rn, rm, accumulate ? ra : Reg{});
        emit<&Op::multiply>(setFlags, accumulate, rd, rn, rm, accumulate ? ra : Reg{});
        return;
    }
    // Neither MLS nor UMAAL has a form that sets the flags.
    if (setFlags)
        return replaceWithUndefined();
    if (accumulate) {
        checkOperands(rd, rn, rm, ra);
        emit<&Op::multiplySubtract>(rd, rn, rm, ra);
    } else {
        checkLongOperands(ra, rd, rn, rm);
        emit<&Op::multiplyAccumulateAccumulateLong>(ra, rd, rn, rm);
    }
}

void A32Decoder::decodeHalfwordMultiply()
{
    Reg rd = field(19, 16), ra = field(15, 12), rm = field(11, 8), rn = field(3, 0);
    const bool nTop = bit(5), mTop = bit(6);
    switch (bits(22, 21)) {
    case 0:
        checkOperands(rd, rn, rm, ra);
        emit<&Op::signedMultiplyHalfwords>(nTop, mTop, SecondProduct::None, rd, rn, rm, ra);
        return;
    case 1: {
        // In this group bit 5 doesn't choose a half of Rn, which is used whole: it tells SMULW
        // from SMLAW.
        const bool accumulate = !bit(5);
        if (!accumulate)
            checkFixedBits(0x0000F000, 0);
        checkOperands(rd, rn, rm, accumulate ? ra : Reg{});
        emit<&Op::signedMultiplyWordByHalfword>(mTop, rd, rn, rm, accumulate ? ra : Reg{});
        return;
    }
    case 2:
        checkLongOperands(ra, rd, rn, rm);
        emit<&Op::signedMultiplyHalfwordsLong>(nTop, mTop, SecondProduct::None, ra, rd, rn, rm);
        return;
    default:
        checkOperands(rd, rn, rm);
        emit<&Op::signedMultiplyHalfwords>(nTop, mTop, SecondProduct::None, rd, rn, rm, Reg{});
    }
}

// --- Miscellaneous

void A32Decoder::decodeCountLeadingZeros()
{
    Reg rd = field(15, 12), rm = field(3, 0);
    checkFixedBits(0x000F0F00, 0x000F0F00);
    checkOperands(rd, {}, rm);
    emit<&Op::countLeadingZeros32>(rd, rm);
}

void A32Decoder::decodeSaturatingAddSubtract()
{
    Reg rd = field(15, 12), rn = field(19, 16), rm = field(3, 0);
    checkOperands(rd, rn, rm);
    // Rm comes first because QSUB computes Rm - Rn. Bit 22 doubles Rn, not Rm.
    emit<&Op::saturatingAddSubtract>(bit(22), bit(21), rd, rm, rn);
}

void A32Decoder::decodeChecksum()
{
    // Bit 9 is left out of the mask because it selects CRC32C instead of CRC32.
    checkFixedBits(0x00000D00, 0);
    if (!unconditional)
        report(Unpredictable::ConditionNotAlways);
    updateChecksum(bit(9), bits(22, 21), field(15, 12), field(19, 16), field(3, 0));
}

// --- Media: parallel calculations, and those on parts of registers

void A32Decoder::decodeMedia()
{
    switch (bits(24, 23)) {
    case 0: return decodeParallelAddSubtract();
    case 1: return decodePackExtendSaturate();
    case 2: return decodeSignedMultiplyAndDivide();
    default: return decodeBitfield();
    }
}

void A32Decoder::decodeParallelAddSubtract()
{
    Reg rd = field(15, 12), rn = field(19, 16), rm = field(3, 0);
    const std::uint32_t calculation = bits(7, 5), mode = bits(21, 20);
    // Modes 1 to 3 are lowered by one for the enumeration below, so 0 must be turned away first.
    if (mode == 0 || calculation == 5 || calculation == 6)
        return replaceWithUndefined();
    checkFixedBits(0x00000F00, 0x00000F00);
    checkOperands(rd, rn, rm);
    emit<&Op::parallelAddSubtract>(static_cast<ParallelCalculation>(calculation), static_cast<ParallelMode>(mode - 1), bit(22), rd, rn, rm);
}

void A32Decoder::decodePackExtendSaturate()
{
    Reg rd = field(15, 12), rn = field(19, 16), rm = field(3, 0);
    const std::uint32_t operation = bits(22, 20);
    if (!bit(5)) {
        // Bit 6 chooses between the shift types ASR (2) and LSL (0); these instructions have no
        // others.
        const ShifterOperand operand = shifted(rm, bit(6) ? 2 : 0, bits(11, 7));
        if (operation == 0) {
            checkOperands(rd, rn, rm);
            emit<&Op::packHalfwords>(bit(6), rd, rn, operand);
        } else if (bit(21)) {
            checkOperands(rd, rm, {});
            emit<&Op::saturate>(bit(22), bits(20, 16), rd, operand);
        } else {
            replaceWithUndefined();
        }
        return;
    }

    // Bit 5 is set from here on, so the value is odd. 001 and 101 are shared with the reversals
    // further down, so these cases break instead of giving up when their own test fails.
    switch (bits(7, 5)) {
    case 0b011: {
        constexpr ExtendedPart parts[] = {ExtendedPart::BytesToHalfwords, {}, ExtendedPart::Byte, ExtendedPart::Halfword};
        if (bits(21, 20) == 1)
            return replaceWithUndefined();
        checkFixedBits(0x00000300, 0);
        // Rn isn't passed because 15 is valid there and means no addend: UXTB is UXTAB with 15 as
        // Rn.
        checkOperands(rd, {}, rm);
        emit<&Op::extendAndAdd>(parts[bits(21, 20)], bit(22), rd, accumulator(19, 16), rm, bits(11, 10));
        return;
    }
    case 0b001:
        if (bits(21, 20) == 2) {
            checkFixedBits(0x00000F00, 0x00000F00);
            checkOperands(rd, rm, {});
            emit<&Op::saturateHalfwords>(bit(22), bits(19, 16), rd, rm);
            return;
        }
        break;
    case 0b101:
        if (operation == 0) {
            checkFixedBits(0x00000F00, 0x00000F00);
            checkOperands(rd, rn, rm);
            emit<&Op::selectBytes>(rd, rn, rm);
            return;
        }
        break;
    }

    // Only 1 and 5 get past this test. Bit 7 tells them apart, and with bit 22 selects REV, REV16,
    // RBIT or REVSH.
    if (bits(21, 20) != 3 || bits(7, 5) == 7)
        return replaceWithUndefined();
    checkFixedBits(0x000F0F00, 0x000F0F00);
    checkOperands(rd, {}, rm);
    if (bit(7))
        return bit(22) ? reverseBytesOfSignedHalfword(rd, rm) : reverseBytesInHalfwords(rd, rm);
    return bit(22) ? reverseBits(rd, rm) : reverseBytes(rd, rm);
}

void A32Decoder::decodeSignedMultiplyAndDivide()
{
    Reg rd = field(19, 16), ra = accumulator(15, 12), rm = field(11, 8), rn = field(3, 0);
    const bool exchange = bit(5);
    const SecondProduct second = bit(6) ? SecondProduct::Subtracted : SecondProduct::Added;
    const std::uint32_t operation = bits(7, 5);
    switch (bits(22, 20)) {
    case 0b000:
        if (bit(7))
            break;
        checkOperands(rd, rn, rm);
        emit<&Op::signedMultiplyHalfwords>(false, exchange, second, rd, rn, rm, ra);
        return;
    case 0b001:
    case 0b011:
        // Division level 1 isn't enough for A32; it takes level 2 for these encodings to exist.
        if (operation != 0 || features.divisionLevel < 2)
            break;
        checkFixedBits(0x0000F000, 0x0000F000);
        checkOperands(rd, rn, rm);
        // The divisor has to be checked ahead of the division, so that a trap comes before Rd is
        // written.
        if (canTrapDivisions())
            emit<&Op::checkDivisor>(rm);
        return bit(21) ? emit<&Op::unsignedDivide>(rd, rn, rm) : emit<&Op::signedDivide>(rd, rn, rm);
    case 0b100:
        if (bit(7))
            break;
        {
            // Bits 15 to 12 are the low word of the sum here, not an optional addend, so they are
            // read without accumulator().
            Reg low = field(15, 12);
            checkLongOperands(low, rd, rn, rm);
            return emit<&Op::signedMultiplyHalfwordsLong>(false, exchange, second, low, rd, rn, rm);
        }
        return;
    case 0b101: {
        const bool subtract = bit(6);
        // Bits 7 and 6 must agree: 00 adds and 11 subtracts. Bit 5, called exchange above, selects
        // rounding in this group.
        if (bit(7) != subtract)
            break;
        // SMMLS can't do without Ra, so its plain field is checked. For SMMLA, 15 is valid and
        // makes it SMMUL.
        checkOperands(rd, rn, rm, subtract ? field(15, 12) : ra);
        emit<&Op::signedMostSignificantMultiply>(exchange, !subtract, rd, rn, rm, ra);
        return;
    }
    }
    replaceWithUndefined();
}

// BFC, BFI, SBFX and UBFX; also USAD8 and USADA8
void A32Decoder::decodeBitfield()
{
    // For BFI and BFC last is the top bit of the field, for SBFX and UBFX its width less one: bits
    // 11 to 8 have lsb 8, and last is 11 or 3.
    const std::uint32_t lsb = bits(11, 7), last = bits(20, 16);
    switch (bits(22, 21)) {
    case 0: {
        Reg rd = field(19, 16), rm = field(11, 8), rn = field(3, 0);
        if (bit(20) || bits(7, 5) != 0)
            break;
        checkOperands(rd, rn, rm);
        emit<&Op::unsignedSumAbsoluteDifferences>(rd, rn, rm, accumulator(15, 12));
        return;
    }
    case 2:
        // Bit 7 belongs to lsb here, so just bits 6 and 5 can be tested.
        if (bits(6, 5) != 0)
            break;
        return insertBitfield(field(15, 12), field(3, 0), lsb, last);
    default:
        if (bits(6, 5) != 2)
            break;
        return extractBitfield(!bit(22), field(15, 12), field(3, 0), lsb, last);
    }
    replaceWithUndefined();
}
