/*
 * Turns a data-processing word into one dataProcessing operation, after checking its fixed bits
 * and its uses of the PC. The other classes here become UNDEFINED.
 */
#include "Translator/QorDecoder.h"

void QorDecoder::decodeDataProcessing()
{
    const auto operation = static_cast<DataOperation>(bits(24, 21));
    const bool isMove = operation == DataOperation::Mov || operation == DataOperation::Mvn;
    // With bit 25 set, bit 4 is part of the constant and says nothing about shifts.
    const bool isConstant = bit(25), shiftsByRegister = !isConstant && bit(4), setFlags = bit(20);
    result.instructionClass = DecodeResult::Integer;
    if (isComparison(operation))
        checkFixedBits(0x0000F000, 0);
    if (isMove)
        checkFixedBits(0x000F0000, 0);
    const Reg rn = field(19, 16), rd = field(15, 12), rm = field(3, 0);
    if (!isComparison(operation)) {
        endBlockIfPc(rd);
        // Setting flags while writing the PC is an exception return, which is UNDEFINED at
        // exception level 2. Returning here keeps the operation from being emitted.
        if (setFlags && isPc(rd) && !shiftsByRegister && state.exceptionLevel == 2)
            return replaceWithUndefined();
    }

    ShifterOperand operand;
    if (isConstant) {
        // The rotation is stored halved: 0x4FF means 0xFF rotated right by 8, which is 0xFF000000.
        operand = ShifterOperand::constant(bits(7, 0), bits(11, 8) * 2);
    } else if (shiftsByRegister) {
        const Reg rs = field(11, 8);
        // Comparisons have no destination and moves no first operand; the fixed-bit checks above
        // cover those fields.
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

void QorDecoder::decodeMoveWide()
{
    replaceWithUndefined();
}

void QorDecoder::decodeMultiply()
{
    replaceWithUndefined();
}

void QorDecoder::decodeHalfwordMultiply()
{
    replaceWithUndefined();
}

void QorDecoder::decodeCountLeadingZeros()
{
    replaceWithUndefined();
}

void QorDecoder::decodeSaturatingAddSubtract()
{
    replaceWithUndefined();
}

void QorDecoder::decodeChecksum()
{
    replaceWithUndefined();
}

void QorDecoder::decodeMedia()
{
    replaceWithUndefined();
}
