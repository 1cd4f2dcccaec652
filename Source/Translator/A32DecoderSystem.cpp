#include "Translator/A32Decoder.h"

#include <bit>

// Decodes the A32 instructions that access status registers, hints, and those that have no condition, such as CPS, SETEND, barriers, SRS
// and RFE.

void A32Decoder::expectUnconditional()
{
    if (!unconditional)
        report(Unpredictable::ConditionNotAlways);
}

// --- Status registers

// MRS, and MSR of a register. Both also access the banked registers of other modes.
void A32Decoder::decodeStatusRegister()
{
    constexpr std::uint32_t banked = 1 << 9;
    const std::uint32_t selector = bits(22, 22) << 12 | bits(19, 16) << 8 | bits(11, 8) << 4;
    if (!bit(21)) {
        checkFixedBits(word & banked ? 0x00000C0F : 0x000F0D0F, word & banked ? 0 : 0x000F0000);
        return readStatusRegister(field(15, 12), selector);
    }
    checkFixedBits(word & banked ? 0x0000FC00 : 0x0000FD00, 0x0000F000);
    const Reg rn = field(3, 0);
    checkNotPc(Unpredictable::Rn, rn);
    beginStatusWrite(selector);
    emit<&Op::writeStatusRegister>(rn, selector);
}

// MSR of a constant. Where it names no field of the CPSR, the word is a hint, such as NOP or WFI.
void A32Decoder::decodeStatusImmediateAndHints()
{
    const std::uint32_t fields = bits(19, 16);
    checkFixedBits(0x0000F000, 0x0000F000);
    if (!bit(22) && !fields) {
        checkFixedBits(0x00000F00, 0);
        constexpr std::uint32_t debugHints = 0xF0;
        return bits(7, 0) < debugHints ? decodeHint(bits(7, 0)) : void();
    }
    const std::uint32_t selector = bits(22, 22) << 12 | fields << 8;
    beginStatusWrite(selector);
    emit<&Op::writeStatusRegisterImmediate>(std::rotr(bits(7, 0), static_cast<int>(2 * bits(11, 8))), selector);
}

// --- Instructions without a condition

void A32Decoder::decodeUnconditional()
{
    if (decodeExtension())
        return;
    switch (bits(27, 24)) {
    case 0b0001:
        return decodeProcessorState();
    case 0b0100:
    case 0b0101:
    case 0b0110:
    case 0b0111:
        return decodeMemoryHintsAndBarriers();
    case 0b1000:
    case 0b1001:
        return decodeReturnState();
    case 0b1010:
    case 0b1011:
        return decodeBranchLinkExchange();
    case 0b1100:
    case 0b1101:
    case 0b1110:
        return decodeCoprocessor();
    }
    replaceWithUndefined();
}

void A32Decoder::decodeProcessorState()
{
    if ((word & 0x00F100F0) == 0x00010000)
        return setEndianness(bit(9));
    if ((word & 0x00F10020) == 0)
        return changeProcessorState(bits(19, 18), bits(8, 6), bit(17), bits(4, 0));
    if ((word & 0x00F000F0) == 0x00100000 && features.hasPstatePan) {
        checkFixedBits(0x000FFD0F, 0);
        return setPrivilegedAccessNever(bit(9));
    }
    replaceWithUndefined();
}

void A32Decoder::decodeMemoryHintsAndBarriers()
{
    if (bits(27, 20) == 0b01010111) {
        switch (bits(7, 4)) {
        case 0b0001: // CLREX
            checkFixedBits(0x000FFF0F, 0x000FF00F);
            break;
        case 0b0100: case 0b0101: case 0b0110: // DSB, DMB and ISB have an option
            checkFixedBits(0x000FFF00, 0x000FF000);
            break;
        case 0b0111: // SB
            checkFixedBits(0x000FFF0F, 0x000FF000);
        }
        return decodeBarrier();
    }
    const bool hasRegister = bit(25), isHint = bits(21, 20) == 1;
    if (!isHint || (hasRegister && bit(4)))
        return replaceWithUndefined();
    if (bit(24) || bit(22))
        return decodePreload();
    // An unallocated memory hint: with the Multiprocessing Extensions it does nothing, otherwise it is UNDEFINED
    if (!features.hasMultiprocessing)
        replaceWithUndefined();
}

void A32Decoder::decodeReturnState()
{
    if (bit(22) == bit(20))
        return replaceWithUndefined();
    const bool before = bit(24), increment = bit(23);
    if (bit(22)) {
        if (bits(11, 5) != 0b0101000)
            return replaceWithUndefined();
        checkFixedBits(0x000FF000, 0x000D0000);
        return decodeStoreReturnState(before, increment);
    }
    if (bits(15, 0) != 0x0A00)
        return replaceWithUndefined();
    decodeReturnFromException(before, increment);
}
