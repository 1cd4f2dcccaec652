#include "Translator/T32Decoder.h"

// Decodes T32 instructions of one halfword. Outside IT blocks most calculations set the flags.

void T32Decoder::decode16()
{
    switch (bits(15, 12)) {
    case 0b0000: case 0b0001: case 0b0010: case 0b0011:
        return decodeShiftAddMoveCompare16();
    case 0b0100:
        if (bit(11))
            return decodeLoadLiteral16();
        if (!bit(10))
            return decodeDataProcessing16();
        return bits(9, 8) == 3 ? decodeBranchExchange16() : decodeHighRegisters16();
    case 0b0101:
        return decodeLoadStoreRegister16();
    case 0b0110: case 0b0111: case 0b1000:
        return decodeLoadStoreImmediate16();
    case 0b1001: case 0b1010:
        return decodeStackRelative16();
    case 0b1011:
        return decodeMiscellaneous16();
    case 0b1100:
        return decodeLoadStoreMultiple16();
    case 0b1101:
        if (bits(11, 8) == 14)
            return replaceWithUndefined();
        return bits(11, 8) == 15 ? decodeSupervisorCall16() : decodeConditionalBranch16();
    default:
        return decodeBranch16();
    }
}

void T32Decoder::decodeShiftAddMoveCompare16()
{
    using enum DataOperation;
    const bool setFlags = !inItBlock();
    const Reg rd = field(2, 0), rn = field(5, 3), rdn = field(10, 8);
    result.instructionClass = DecodeResult::Integer;
    if (bit(13)) {
        constexpr DataOperation operations[] = {Mov, Cmp, Add, Sub};
        return emit<&Op::dataProcessing>(operations[bits(12, 11)], setFlags || bits(12, 11) == 1, rdn, rdn, ShifterOperand::constant(bits(7, 0)));
    }
    if (bits(12, 11) == 3) {
        const ShifterOperand operand = bit(10) ? ShifterOperand::constant(bits(8, 6)) : ShifterOperand{.rm = field(8, 6)};
        return emit<&Op::dataProcessing>(bit(9) ? Sub : Add, setFlags, rd, rn, operand);
    }
    if (bits(12, 6) == 0)
        notInItBlock(); // MOVS
    emit<&Op::dataProcessing>(Mov, setFlags, rd, Reg{}, shifted(rn, bits(12, 11), bits(10, 6)));
}

void T32Decoder::decodeDataProcessing16()
{
    using enum DataOperation;
    const bool setFlags = !inItBlock();
    const Reg rd = field(2, 0), rm = field(5, 3);
    const auto calculate = [&](DataOperation operation) { emit<&Op::dataProcessing>(operation, setFlags || isComparison(operation), rd, rd, ShifterOperand{.rm = rm}); };
    const auto shift = [&](std::uint32_t type) { emit<&Op::dataProcessing>(Mov, setFlags, rd, Reg{}, shiftedByRegister(rd, type, rm)); };
    result.instructionClass = DecodeResult::Integer;
    switch (bits(9, 6)) {
    case 0: return calculate(And);
    case 1: return calculate(Eor);
    case 2: return shift(0);
    case 3: return shift(1);
    case 4: return shift(2);
    case 5: return calculate(Adc);
    case 6: return calculate(Sbc);
    case 7: return shift(3);
    case 8: return calculate(Tst);
    case 9: return emit<&Op::dataProcessing>(Rsb, setFlags, rd, rm, ShifterOperand::constant(0));
    case 10: return calculate(Cmp);
    case 11: return calculate(Cmn);
    case 12: return calculate(Orr);
    case 13: return emit<&Op::multiply>(setFlags, false, rd, rm, rd, rm);
    case 14: return calculate(Bic);
    default: return calculate(Mvn);
    }
}

void T32Decoder::decodeHighRegisters16()
{
    using enum DataOperation;
    const Reg rd{bits(7, 7) << 3 | bits(2, 0)}, rm = field(6, 3);
    const bool isCompare = bits(9, 8) == 1;
    result.instructionClass = DecodeResult::Integer;
    if (isCompare) {
        if (rd.id < 8 && rm.id < 8)
            report(Unpredictable::InvalidFields, Unpredictable::Rn, Unpredictable::Rm);
        checkNotPc(Unpredictable::Rn, rd);
        checkNotPc(Unpredictable::Rm, rm);
    } else if (isPc(rd)) {
        endBlock();
        lastInItBlock();
        if (bits(9, 8) == 0 && isPc(rm))
            report(Unpredictable::PcOperand, Unpredictable::Rn, Unpredictable::Rm);
    }
    constexpr DataOperation operations[] = {Add, Cmp, Mov};
    emit<&Op::dataProcessing>(operations[bits(9, 8)], isCompare, rd, rd, ShifterOperand{.rm = rm});
}

void T32Decoder::decodeBranchExchange16()
{
    if (features.isV8MProfile() && bit(2))
        return decodeBranchToState16();
    const bool link = bit(7);
    const Reg rm = field(6, 3);
    setBranchClass();
    endBlock();
    checkFixedBits(7, 0);
    lastInItBlock();
    if (link)
        checkNotPc(Unpredictable::Rm, rm);
    emit<&Op::branchRegister>(link, rm, !link && rm == lr);
}

// --- Branches and calls

void T32Decoder::decodeConditionalBranch16()
{
    const std::int32_t offset = signedBits(7, 0) * 2;
    branchIf(bits(11, 8), offset);
}

void T32Decoder::decodeBranch16()
{
    const std::int32_t offset = signedBits(10, 0) * 2;
    setBranchClass();
    noteBranchTarget(offset);
    lastInItBlock();
    emit<&Op::branchImmediate>(false, offset);
}

void T32Decoder::decodeSupervisorCall16()
{
    const std::uint32_t immediate = bits(7, 0);
    emit<&Op::supervisorCall>(immediate, !isMProfile() && features.semihostingEnabled && immediate == features.semihostingImmediateT32Svc);
    endBlock();
}

// --- Miscellaneous instructions

void T32Decoder::decodeMiscellaneous16()
{
    switch (bits(11, 8)) {
    case 0b0000:
        return emit<&Op::dataProcessing>(bit(7) ? DataOperation::Sub : DataOperation::Add, false, sp, sp, ShifterOperand::constant(bits(6, 0) * 4));
    case 0b0001: case 0b0011: case 0b1001: case 0b1011:
        return decodeCompareAndBranch16();
    case 0b0010:
        return decodeExtend16();
    case 0b0100: case 0b0101: case 0b1100: case 0b1101:
        return decodePushPop16();
    case 0b0110:
        return decodeProcessorState16();
    case 0b1010:
        return bits(7, 6) == 2 ? decodeHalt16() : decodeReverse16();
    case 0b1110:
        return decodeBreakpoint16();
    case 0b1111:
        return bits(3, 0) ? decodeIfThen() : decodeHint(bits(7, 4));
    }
    replaceWithUndefined();
}

void T32Decoder::decodeCompareAndBranch16()
{
    if (isVersion6M())
        return replaceWithUndefined();
    const std::int32_t offset = static_cast<std::int32_t>(bits(9, 9) << 6 | bits(7, 3) << 1);
    notInItBlock();
    result.instructionClass = DecodeResult::ConditionalBranch;
    current.condition = bit(11);
    emit<&Op::compareAndBranch32>(field(2, 0), bit(11), offset);
    noteConditionalBranchTarget(offset);
}

void T32Decoder::decodeExtend16()
{
    const std::uint32_t lastBit = bit(6) ? 7 : 15;
    result.instructionClass = DecodeResult::Integer;
    if (bit(7))
        emit<&Op::unsignedBitfieldMove32>(field(2, 0), field(5, 3), 0, lastBit);
    else
        emit<&Op::signedBitfieldMove32>(field(2, 0), field(5, 3), 0, lastBit);
}

void T32Decoder::decodeReverse16()
{
    const Reg rd = field(2, 0), rm = field(5, 3);
    switch (bits(7, 6)) {
    case 0: return reverseBytes(rd, rm);
    case 1: return reverseBytesInHalfwords(rd, rm);
    default: return reverseBytesOfSignedHalfword(rd, rm);
    }
}
