/*
 * Each method here reads the fields of one group of instructions with bits() and bit(), sends
 * reserved encodings to replaceWithUndefined(), and otherwise sets the instruction class and
 * queues an operation through OpEmitter. Where an operation exists in two widths, emitSized gets
 * the 32-bit emitter first and the 64-bit one second. Both register forms of addition and
 * subtraction meet in queueAddSubtract, and the one-source decoder passes pointer authentication
 * on to its own method. Register number 31 is the zero register in rd(), rn() and rm(), but the
 * stack pointer where baseRegister() or generalOrSp() reads it.
 */
#include "Translator/A64Decoder.h"

// Decodes the data processing of A64 whose operands are registers.

using Op = OpEmitter;

void A64Decoder::decodeLogicalShiftedRegister()
{
    const std::uint32_t amount = bits(15, 10);
    // The amount has six bits, but a 32-bit operand can only be shifted by 0 to 31.
    if (!is64Bit() && amount >= 32)
        return replaceWithUndefined();
    // This needs the four shifts to follow each other in ShiftType in the order of the field: LSL,
    // LSR, ASR, ROR. A field of 2 gives shiftLsl + 2, which is ASR.
    const auto shift = static_cast<ShiftType>(shiftLsl + bits(23, 22));
    const bool setFlags = bits(30, 29) == 3;
    result.instructionClass = DecodeResult::Integer;
    // The value is opc * 2 + N, where N inverts the second operand. ANDS has opc 3 and N 0, so it
    // gives 6 and shares a case with AND; only setFlags tells them apart. The default is reached
    // by 5 alone.
    switch (bits(30, 29) << 1 | bits(21, 21)) {
    case 0: case 6:
        return emitSized<&Op::andShiftedRegister, &Op::andShiftedRegister64>(setFlags, rd(), rn(), rm(), shift, amount);
    case 1: case 7:
        return emitSized<&Op::bicShiftedRegister, &Op::bicShiftedRegister64>(setFlags, rd(), rn(), rm(), shift, amount);
    case 2: return emitSized<&Op::orrShiftedRegister, &Op::orrShiftedRegister64>(false, rd(), rn(), rm(), shift, amount);
    case 3: return emitSized<&Op::ornShiftedRegister, &Op::ornShiftedRegister64>(false, rd(), rn(), rm(), shift, amount);
    case 4: return emitSized<&Op::eorShiftedRegister, &Op::eorShiftedRegister64>(false, rd(), rn(), rm(), shift, amount);
    default: return emitSized<&Op::eonShiftedRegister, &Op::eonShiftedRegister64>(false, rd(), rn(), rm(), shift, amount);
    }
}

// Shared by the shifted and the extended form, so "shift" can also be an extension. Bit 30 chooses
// subtraction and bit 29 asks for the flags. Nothing is rejected here: callers must have checked
// their fields before.
void A64Decoder::queueAddSubtract(Reg destination, Reg first, Reg second, ShiftType shift, std::uint32_t amount)
{
    result.instructionClass = DecodeResult::Integer;
    if (bit(30))
        emitSized<&Op::subShiftedRegister, &Op::subShiftedRegister64>(bit(29), destination, first, second, shift, amount);
    else
        emitSized<&Op::addShiftedRegister, &Op::addShiftedRegister64>(bit(29), destination, first, second, shift, amount);
}

void A64Decoder::decodeAddSubtractShiftedRegister()
{
    const std::uint32_t shift = bits(23, 22), amount = bits(15, 10);
    // Unlike the logical operations, addition and subtraction have no ROR, so 3 is reserved.
    if (shift == 3 || (!is64Bit() && amount >= 32))
        return replaceWithUndefined();
    queueAddSubtract(rd(), rn(), rm(), static_cast<ShiftType>(shiftLsl + shift), amount);
}

void A64Decoder::decodeAddSubtractExtendedRegister()
{
    // Indexed by the option field. Options 3 and 7 (UXTX and SXTX) take all 64 bits, so nothing is
    // left to extend and a plain left shift does the same.
    constexpr ShiftType extensions[] = {extendUxtb, extendUxth, extendUxtw, shiftLsl, extendSxtb, extendSxth, extendSxtw, shiftLsl};
    const std::uint32_t option = bits(15, 13), amount = bits(12, 10);
    if (bits(23, 22) != 0 || amount > 4)
        return replaceWithUndefined();
    // In the 32-bit form, options 2, 3, 6 and 7 use the whole W register. For example, UXTW #2 has
    // option 2 and becomes LSL #2.
    const bool extendsNothing = !is64Bit() && (option & 2);
    // Destination 31 is the stack pointer only if the flags stay as they are. With flags it is the
    // zero register, which is how CMP drops its result.
    queueAddSubtract(bit(29) ? rd() : generalOrSp(bits(4, 0)), baseRegister(), rm(),
        extendsNothing ? shiftLsl : extensions[option], amount);
}

void A64Decoder::decodeAddSubtractWithCarry()
{
    result.instructionClass = DecodeResult::Integer;
    // ADC and SBC have no shift field, so the emitters for shifted registers get LSL by 0, which
    // leaves Rm as it is.
    if (bit(30))
        emitSized<&Op::sbcShiftedRegister, &Op::sbcShiftedRegister64>(bit(29), rd(), rn(), rm(), shiftLsl, 0u);
    else
        emitSized<&Op::adcShiftedRegister, &Op::adcShiftedRegister64>(bit(29), rd(), rn(), rm(), shiftLsl, 0u);
}

// RMIF
void A64Decoder::decodeRotateRightIntoFlags()
{
    // Only the 64-bit encoding that sets flags exists.
    if (!is64Bit() || bits(30, 29) != 1 || bits(14, 11) != 0 || bit(4))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    // The arguments are the rotation (0 to 63), the source, and a mask of the flags to replace;
    // flags whose mask bit is 0 keep their value.
    emit<&Op::rotateMaskInsertFlags>(bits(20, 15), rn(), bits(3, 0));
}

// SETF8 and SETF16
void A64Decoder::decodeSetFlags()
{
    // Bit 14 is left out of the fixed fields because it chooses the size below.
    if (bits(31, 29) != 1 || bits(20, 15) != 0 || bits(13, 10) != 2 || bits(4, 0) != 0xD)
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    if (bit(14))
        emit<&Op::setFlagsFromHalfword>(rn());
    else
        emit<&Op::setFlagsFromByte>(rn());
}

void A64Decoder::decodeConditionalCompare()
{
    if (!bit(29) || bit(10) || bit(4))
        return replaceWithUndefined();
    // Bits 20 to 16 are either the number of Rm or a 5-bit immediate; bit 11 decides which of them
    // is used. "nzcv" holds the flags to set if the condition fails.
    const std::uint32_t condition = bits(15, 12), nzcv = bits(3, 0), immediate = bits(20, 16);
    result.instructionClass = DecodeResult::Integer;
    // Bit 30 separates CCMP from CCMN, and bit 11 the immediate from the register. CCMP with an
    // immediate gives 1 << 1 | 1 = 3, the default.
    switch (bits(30, 30) << 1 | bits(11, 11)) {
    case 0:
        return emitSized<&Op::conditionalCompareNegativeRegister, &Op::conditionalCompareNegativeRegister64>(rn(), rm(), condition, nzcv);
    case 1:
        return emitSized<&Op::conditionalCompareNegativeImmediate, &Op::conditionalCompareNegativeImmediate64>(immediate, rn(), condition, nzcv);
    case 2:
        return emitSized<&Op::conditionalCompareRegister, &Op::conditionalCompareRegister64>(rn(), rm(), condition, nzcv);
    default:
        return emitSized<&Op::conditionalCompareImmediate, &Op::conditionalCompareImmediate64>(immediate, rn(), condition, nzcv);
    }
}

void A64Decoder::decodeConditionalSelect()
{
    if (bit(29) || bit(11))
        return replaceWithUndefined();
    const std::uint32_t condition = bits(15, 12);
    result.instructionClass = DecodeResult::Integer;
    switch (bits(30, 30) << 1 | bits(10, 10)) {
    // Rm goes before Rn in these four calls, unlike in the other decoders. Rm is the source that
    // is chosen if the condition fails, and the one that CSINC, CSINV and CSNEG change.
    case 0: return emitSized<&Op::conditionalSelect, &Op::conditionalSelect64>(rd(), rm(), rn(), condition);
    case 1: return emitSized<&Op::conditionalSelectIncrement, &Op::conditionalSelectIncrement64>(rd(), rm(), rn(), condition);
    case 2: return emitSized<&Op::conditionalSelectInvert, &Op::conditionalSelectInvert64>(rd(), rm(), rn(), condition);
    default: return emitSized<&Op::conditionalSelectNegate, &Op::conditionalSelectNegate64>(rd(), rm(), rn(), condition);
    }
}

void A64Decoder::decodeDataProcessingOneSource()
{
    if (bit(29))
        return replaceWithUndefined();
    if (bits(20, 16) == 1)
        return decodePointerAuthentication();
    const std::uint32_t opcode = bits(15, 10);
    // Opcode 3 reverses all bytes of a 64-bit register, so it has no 32-bit form. The limit of 5
    // also keeps the index into "masks" in range, as 4 and 5 return before it.
    if (bits(20, 16) != 0 || opcode > 5 || (opcode == 3 && !is64Bit()))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    switch (opcode) {
    case 4: return emitSized<&Op::countLeadingZeros32, &Op::countLeadingZeros64>(rd(), rn());
    case 5: return emitSized<&Op::countLeadingSignBits32, &Op::countLeadingSignBits64>(rd(), rn());
    }
    // RBIT, REV16, REV32 and REV: bit i of the result is bit (i ^ mask) of the source.
    const std::uint32_t masks[] = {is64Bit() ? 63u : 31u, 8, 24, 56};
    // With mask 8, bit 3 of the result comes from bit 11, which swaps the bytes of each halfword.
    // Mask 24 serves both REV of a W register and REV32 of an X register.
    emitSized<&Op::reverse32, &Op::reverse64>(rd(), rn(), masks[opcode]);
}

// PACIA, AUTIA, XPACI and their like. PACGA is one of the instructions with two sources.
void A64Decoder::decodePointerAuthentication()
{
    // Opcodes 0 to 7 take a modifier from a register, 8 to 15 use zero instead and need 31 in the
    // Rn field, and 16 and 17 strip the code.
    const std::uint32_t opcode = bits(15, 10);
    const bool withoutModifier = opcode >= 8;
    if (!is64Bit() || !features.hasPointerAuthentication || opcode > 17 || (withoutModifier && bits(9, 5) != 31))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    if (opcode >= 16)
        return emit<&Op::stripPointerAuthCode>(rd(), bit(10));
    // The low two bits choose the key and bit 2 chooses between adding and authenticating: opcode
    // 6 authenticates with key 2.
    const auto key = static_cast<PointerAuthentication::WhichKey>(opcode & 3);
    const Reg modifierRegister = withoutModifier ? Reg{} : baseRegister();
    if (opcode & 4)
        emit<&Op::authenticatePointer>(rd(), rd(), modifierRegister, key, false, 0x72000000 | key);
    else
        emit<&Op::addPointerAuthCode>(rd(), rd(), modifierRegister, key);
}

void A64Decoder::decodeDataProcessingTwoSource()
{
    const std::uint32_t opcode = bits(15, 10);
    const bool tags = is64Bit() && features.memoryTaggingSupportLevel != 0;
    result.instructionClass = DecodeResult::Integer;
    // This comes before the test of bit 29, because SUBPS is the only instruction of this group
    // that sets flags.
    if (opcode == 0 && tags)
        return emit<&Op::subtractPointer>(rd(), baseRegister(), generalOrSp(bits(20, 16)), bit(29));
    if (bit(29))
        return replaceWithUndefined();
    switch (opcode) {
    case 2: return emitSized<&Op::unsignedDivide, &Op::unsignedDivide64>(rd(), rn(), rm());
    case 3: return emitSized<&Op::signedDivide, &Op::signedDivide64>(rd(), rn(), rm());
    case 4:
        if (tags)
            return emit<&Op::insertRandomTag>(generalOrSp(bits(4, 0)), baseRegister(), rm());
        break;
    case 5:
        if (tags)
            return emit<&Op::tagMaskInsert>(rd(), baseRegister(), rm());
        break;
    case 8: case 9: case 10: case 11: {
        // Opcodes 8 to 11 are LSLV, LSRV, ASRV and RORV, so 10 gives shiftLsl + 2.
        const auto shift = static_cast<ShiftType>(shiftLsl + (opcode & 3));
        if (is64Bit())
            return emit<&Op::shiftVariable64>(rd(), rn(), shift, rm());
        return emit<&Op::moveRegisterShiftedRegister>(rd(), rn(), shift, rm());
    }
    case 12:
        if (is64Bit() && features.hasGenericAuthentication)
            return emit<&Op::genericPointerAuthCode>(rd(), rn(), generalOrSp(bits(20, 16)));
        break;
    case 16: case 17: case 18: case 19: case 20: case 21: case 22: case 23:
        // The size field 3 means a doubleword and needs the 64-bit encoding; bytes, halfwords and
        // words need the 32-bit one.
        if (features.hasCrc32 && is64Bit() == (bits(11, 10) == 3))
            return emit<&Op::crc32>(bit(12), bits(11, 10), rd(), rn(), rm());
        break;
    }
    // Cases whose feature is missing break out of the switch to get here.
    replaceWithUndefined();
}

void A64Decoder::decodeDataProcessingThreeSource()
{
    // The value is op31 * 2 + o0. UMSUBL has op31 5 and o0 1, which gives 11.
    const std::uint32_t operation = bits(23, 21) << 1 | bits(15, 15);
    result.instructionClass = DecodeResult::Integer;
    if (bits(30, 29) != 0)
        return replaceWithUndefined();
    if (!is64Bit()) {
        switch (operation) {
        // MUL is MADD with the zero register as Ra; the second argument is then false, as there is
        // nothing to add.
        case 0: return emit<&Op::multiply>(false, ra().id != guest::zero, rd(), rn(), rm(), ra());
        case 1: return emit<&Op::multiplySubtract>(rd(), rn(), rm(), ra());
        default: return replaceWithUndefined();
        }
    }
    const bool add = !bit(15);
    switch (operation) {
    // The last two arguments describe the factors: full 64 bits here, signed 32 bits for SMADDL
    // and SMSUBL, and unsigned 32 bits for UMADDL and UMSUBL.
    case 0: case 1: return emit<&Op::multiplyAdd64>(add, rd(), rn(), rm(), ra(), true, false);
    case 2: case 3: return emit<&Op::multiplyAdd64>(add, rd(), rn(), rm(), ra(), false, true);
    case 10: case 11: return emit<&Op::multiplyAdd64>(add, rd(), rn(), rm(), ra(), false, false);
    // The high multiplications add nothing and need o0 to be 0, so 5 and 13 end in the default.
    case 4: return emit<&Op::signedMultiplyHigh64>(rd(), rn(), rm());
    case 12: return emit<&Op::unsignedMultiplyHigh64>(rd(), rn(), rm());
    default: return replaceWithUndefined();
    }
}
