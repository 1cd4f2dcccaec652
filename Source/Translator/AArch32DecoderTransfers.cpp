/*
 * Splits an instruction word into its fields, judges them and emits Ops for it.
 * decodeExtensionRegisterLoadStore and decodeCoreExtensionTransfer choose by opcode bits and hand
 * the special forms on to the other functions. A report of unpredictable operands doesn't end the
 * decoding: the code after it decides whether it can go on, and returns as soon as
 * replaceWithUndefined was called. Checks of access to the unit come after the tests for UNDEFINED
 * and before the first emit.
 */
#include "Translator/AArch32Decoder.h"

#include <algorithm>
#include <bit>

// Decodes the AArch32 instructions that move floating-point registers from and to memory, general registers and the unit's system
// registers.

namespace {

constexpr std::uint32_t registerCount = 32; // of S or D registers; checkFpAccess sees to cores that lack D16 to D31

}

// --- Memory

void AArch32Decoder::decodeExtensionRegisterLoadStore()
{
    // With P, U and W for bits 24, 23 and 21: 1x0 is one register at an offset, 01x a list upwards
    // from the base, 101 a list below it, and 000 leads to the pair moves. The rest, 001 and 111,
    // has before == up and ends as UNDEFINED.
    const bool before = bit(24), up = bit(23), writeback = bit(21), isLoad = bit(20), isMultiple = !before || writeback;
    if (!before && !up && !writeback)
        return decodeFpRegisterPair();
    const auto format = static_cast<FpFormat>(bits(9, 8));
    const bool isDouble = format == FpFormat::Double, isHalf = format == FpFormat::Half;
    // Transfers of several registers only exist as increment after and decrement before.
    if (isMultiple && (before == up || isHalf))
        return replaceWithUndefined();
    if (isHalf && !hasFormat(format))
        return replaceWithUndefined();
    if (isHalf)
        checkNotInItBlock();

    const std::uint32_t imm8 = bits(7, 0), size = static_cast<std::uint32_t>(format);
    // For lists of D registers, imm8 counts words, so an odd value leaves one over: 5 gives two
    // registers, but an offset of 20 bytes instead of 16.
    std::uint32_t count = !isMultiple ? 1 : isDouble ? imm8 / 2 : imm8;
    const Reg first = isDouble ? dd() : sd(), rn = baseField(19, 16);
    const auto offset = static_cast<std::int32_t>(isHalf ? 2 * imm8 : 4 * imm8);
    // At most one of these is reported. Four registers from D30 are out of range, as 30 + 4 = 34;
    // two from D30 end with D31 and pass.
    if (count == 0)
        report(Unpredictable::NoRegisters);
    else if (first.number() + count > registerCount)
        report(Unpredictable::RegisterRange, first.number(), count);
    else if (isDouble && count > 16)
        report(Unpredictable::TooManyRegisters);
    else if (isDouble && isMultiple && isLoad && imm8 % 2 && first.number() + count > 16)
        report(Unpredictable::HighRegister);
    if (isPc(rn) && (writeback || (!isLoad && instructionSet != InstructionSet::A32)))
        report(Unpredictable::PcOperand, Unpredictable::Rn);
    // An empty list emits nothing. It has to leave here, because last would otherwise be the
    // register before first.
    if (count == 0)
        return;
    // Five S registers from S30 become min(5, 32 - 30, 32) = 2. The offset comes from imm8 and
    // keeps its 20 bytes.
    if (isExecuted()) // on a core that transfers such a list all the same, it ends with the last register that exists
        count = std::min({count, registerCount - first.number(), isDouble ? 16u : 32u});
    // After the cut above, the first two tests can't hold any more; they only stop lists for which
    // isExecuted() is false.
    if (first.number() + count > registerCount || (isDouble && count > 16) || (isPc(rn) && writeback && !isRewritten()))
        return replaceWithUndefined();

    // Checking the highest register is enough: a core that has it also has those below.
    const Reg last{first.id + count - 1};
    checkFpAccess({last});
    (isLoad ? loads : stores) = true;
    if (writeback)
        checkStackLimit(rn, up ? offset : -offset);
    checkNotNull(rn);
    emit<&Op::transferFpRegisters>(isLoad, size, first, count,
                                   GuestAddress{.base = rn, .offset = up ? offset : -offset, .before = before, .writeback = writeback});
}

// --- General registers

// VMOV between two general registers and a D register, or two S registers
void AArch32Decoder::decodeFpRegisterPair()
{
    const bool toGeneral = bit(20), isDouble = bit(8);
    // These bits are fixed in the pair moves. Other words that get here are no instruction.
    if (!bit(22) || !bit(9) || bits(7, 6) != 0 || !bit(4))
        return replaceWithUndefined();
    const Reg rt = field(15, 12), rt2 = field(19, 16);
    checkGeneral(Unpredictable::Rt, rt);
    checkGeneral(Unpredictable::Rt2, rt2);
    // Equal registers matter only where both are written; as a source, one register may supply
    // both halves.
    if (toGeneral)
        checkDifferent(Unpredictable::Rt, rt, Unpredictable::Rt2, rt2);
    const Reg m = isDouble ? dm() : sm();
    const bool beyondLast = !isDouble && m.number() == registerCount - 1;
    if (beyondLast)
        report(Unpredictable::RegisterRange, m.number(), 2);
    // A pair that begins with S31 has no second register. It goes on only if isExecuted() holds
    // and isRewritten() doesn't, and then just the first of the two moves below is emitted.
    if (((isPc(rt) || isPc(rt2)) && !isRewritten()) || (beyondLast && (!isExecuted() || isRewritten())))
        return replaceWithUndefined();
    checkFpAccess({m});
    if (!isDouble) {
        const Reg next{m.id + 1};
        emit<&Op::fpMoveRegister>(toGeneral ? rt : m, toGeneral ? m : rt, FpFormat::Single);
        if (beyondLast)
            return;
        return emit<&Op::fpMoveRegister>(toGeneral ? rt2 : next, toGeneral ? next : rt2, FpFormat::Single);
    }
    if (!toGeneral)
        return emit<&Op::fpMovePair>(m, rt, rt2);
    // Size 2 means words: element 0, the low half of the D register, goes to rt, and element 1 to
    // rt2.
    emit<&Op::vectorElementToRegister>(rt, m, 2u, false, 0u);
    emit<&Op::vectorElementToRegister>(rt2, m, 2u, false, 1u);
}

// Instructions between one general register and the floating-point unit: VMOV, VDUP, VMRS and VMSR
void AArch32Decoder::decodeCoreExtensionTransfer()
{
    const std::uint32_t coprocessor = bits(11, 8), operation = bits(23, 21);
    const bool toGeneral = bit(20);
    // Done here once for all branches, so the functions called below don't repeat it.
    checkNotStackPointer(Unpredictable::Rt, field(15, 12));
    if (coprocessor == 11)
        return bit(23) && !toGeneral ? decodeDuplicateRegister() : decodeElementTransfer();
    if (operation == 7 && coprocessor == 10)
        return decodeFpSystemRegister();
    // Whatever number other than 10 comes this far counts as half precision, so callers must have
    // sorted out foreign coprocessors.
    const auto format = coprocessor == 10 ? FpFormat::Single : FpFormat::Half;
    if (operation != 0 || (format == FpFormat::Half && !features.hasFp16))
        return replaceWithUndefined();
    const Reg rt = field(15, 12);
    // The mask leaves out bit 7, the lowest bit of the S register's number. decodeFpSystemRegister
    // has no such operand and checks 0xEF.
    checkFixedBits(0x6F, 0);
    checkNotPc(Unpredictable::Rt, rt);
    if (isPc(rt) && !isRewritten())
        return replaceWithUndefined();
    if (format == FpFormat::Half)
        checkNotInItBlock();
    checkFpAccess({});
    emit<&Op::fpMoveRegister>(toGeneral ? rt : sn(), toGeneral ? sn() : rt, format);
}

// VMOV between a general register and an element
void AArch32Decoder::decodeElementTransfer()
{
    // The opcode has the size and the number of the element: 1xxx for a byte, 0xx1 for a halfword and 0x00 for a word.
    const bool toGeneral = bit(20), isUnsigned = bit(23);
    // Opcode 1011 is byte 3, 0111 is halfword 3 and 0100 is word 1.
    const std::uint32_t opcode = bits(22, 21) << 2 | bits(6, 5);
    const std::uint32_t size = opcode & 8 ? 0 : opcode & 1 ? 1 : 2;
    const std::uint32_t index = size == 0 ? opcode & 7 : size == 1 ? (opcode >> 1 & 3) : opcode >> 2 & 1;
    const Reg rt = field(15, 12);
    checkFixedBits(0xF, 0);
    checkNotPc(Unpredictable::Rt, rt);
    // 0x10 stands for no size. A word fills the general register and needs no extension, so there
    // is no unsigned read of one.
    const bool isReserved = size == 2 && (opcode & 2 || (toGeneral && isUnsigned));
    if (isReserved || (size != 2 && features.advancedSimdVersion == 0) || (isPc(rt) && !isRewritten()))
        return replaceWithUndefined();
    // Words need only the floating-point unit; bytes and halfwords belong to Advanced SIMD.
    if (size == 2)
        checkFpAccess({dn()});
    else
        checkExtensionAccess(vectorAccess);
    if (toGeneral)
        return emit<&Op::vectorElementToRegister>(rt, dn(), size, !isUnsigned, index);
    emit<&Op::vectorInsertElement>(dn(), rt, size, index, 0u);
}

// Copies a general register to all elements of a D register or an even pair. Bits 22 and 5 give
// the size: both clear means words, both set is UNDEFINED. Q is bit 21 here, so isMispaired, which
// looks at bit 6, doesn't fit.
void AArch32Decoder::decodeDuplicateRegister()
{
    const bool isByte = bit(22), isHalfword = bit(5), quad = bit(21);
    const Reg rt = field(15, 12), d = dn();
    checkFixedBits(0xF, 0);
    checkNotPc(Unpredictable::Rt, rt);
    if (bit(6) || features.advancedSimdVersion == 0 || (isByte && isHalfword) || (quad && d.number() % 2) || isPc(rt))
        return replaceWithUndefined();
    checkExtensionAccess(vectorAccess);
    emit<&Op::vectorDuplicateElement>(quad, d, rt, isByte ? 0u : isHalfword ? 1u : 2u, 0u);
}

// --- System registers

// VMRS and VMSR. All but FPSCR are for privileged software, which can use them while the unit is switched off.
void AArch32Decoder::decodeFpSystemRegister()
{
    constexpr std::uint32_t fpsid = 0, fpscr = 1, mvfr2 = 5, mvfr0 = 7, fpexc = 8, fpinst = 9, fpinst2 = 10;
    constexpr std::uint32_t systemAccess = 0x1FFC1, identification = 8, featureIdentification = 16;
    const std::uint32_t number = bits(19, 16);
    const bool isRead = bit(20), isFeature = number >= mvfr2 && number <= mvfr0;
    const Reg rt = field(15, 12);
    checkFixedBits(0xEF, 0);
    if (number == fpscr) {
        // When FPSCR is read, register number 15 stands for the flags instead of PC, and is passed
        // on to the Op as it is.
        const bool toFlags = isRead && isPc(rt);
        if (isPc(rt) && !toFlags) {
            report(Unpredictable::PcOperand, Unpredictable::Rt);
            return replaceWithUndefined();
        }
        checkFpAccess({});
    } else {
        checkNotPc(Unpredictable::Rt, rt);
        // With version 2, FPSID and the feature registers are open to exception level 0 too, and
        // FPINST and FPINST2 exist.
        const bool isCoprocessor = features.floatingPointVersion == 2, isForAll = isCoprocessor && (number == fpsid || isFeature);
        const bool exists = features.profile != CoreFeatures::MProfile && (number == fpsid || number == fpexc || isFeature || (isCoprocessor && (number == fpinst || number == fpinst2)));
        if (!exists)
            report(Unpredictable::UnknownFpRegister);
        if (!exists || (isPc(rt) && !(isRead && isRewritten())) || (state.exceptionLevel == 0 && !isForAll))
            return replaceWithUndefined();
        // Only reads of identification registers add a bit: for number 6 the mask is 0x1FFC1 | 16
        // = 0x1FFD1.
        checkExtensionAccess(systemAccess | (!isRead ? 0 : number == fpsid ? identification : isFeature ? featureIdentification : 0));
    }
    if (isRead)
        emit<&Op::readFpSystemRegister>(rt, number);
    else
        emit<&Op::writeFpSystemRegister>(number, rt);
}
