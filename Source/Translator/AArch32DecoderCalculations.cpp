#include "Translator/AArch32Decoder.h"

#include <algorithm>

// What A32 and T32 have in common in their calculations: the checks of operands, bit fields, reversals and checksums.

// An instruction that would write the PC writes this temporary register instead, so that it has no effect.
static void loseIfPc(Reg &rd, std::uint32_t place)
{
    if (guest::isProgramCounter(rd.id))
        rd = {place};
}

void AArch32Decoder::checkOperands(Reg &rd, Reg rn, Reg rm, Reg ra)
{
    result.instructionClass = DecodeResult::Integer;
    checkGeneral(Unpredictable::Rd, rd);
    checkGeneral(Unpredictable::Rn, rn);
    checkGeneral(Unpredictable::Rm, rm);
    checkGeneral(Unpredictable::Ra, ra);
    loseIfPc(rd, lostResult);
}

void AArch32Decoder::checkLongOperands(Reg &rdLo, Reg &rdHi, Reg rn, Reg rm)
{
    result.instructionClass = DecodeResult::Integer;
    checkGeneral(Unpredictable::RdLo, rdLo);
    checkGeneral(Unpredictable::RdHi, rdHi);
    checkGeneral(Unpredictable::Rn, rn);
    checkGeneral(Unpredictable::Rm, rm);
    checkDifferent(Unpredictable::RdHi, rdHi, Unpredictable::RdLo, rdLo);
    loseIfPc(rdLo, lostResult);
    loseIfPc(rdHi, lostUpperResult);
}

// --- Bit fields

void AArch32Decoder::extractBitfield(bool isSigned, Reg rd, Reg rn, std::uint32_t lsb, std::uint32_t widthMinus1)
{
    checkOperands(rd, rn, {});
    if (lsb + widthMinus1 > 31)
        report(Unpredictable::InvalidFields, Unpredictable::Lsb, Unpredictable::Width);
    widthMinus1 = std::min(widthMinus1, 31 - lsb);
    if (isSigned)
        emit<&Op::signedBitfieldMove32>(rd, rn, lsb, lsb + widthMinus1);
    else
        emit<&Op::unsignedBitfieldMove32>(rd, rn, lsb, lsb + widthMinus1);
}

void AArch32Decoder::insertBitfield(Reg rd, Reg rn, std::uint32_t lsb, std::uint32_t msb)
{
    if (msb < lsb)
        report(Unpredictable::InvalidFields, Unpredictable::Lsb, Unpredictable::Msb);
    // With the PC as its source the instruction is BFC, which inserts zeros.
    checkOperands(rd, {}, {});
    checkNotStackPointer(Unpredictable::Rn, rn);
    if (msb >= lsb)
        emit<&Op::bitfieldMove32>(rd, rn == pc ? Reg{} : rn, (32 - lsb) % 32, msb - lsb);
}

// --- Reversals. Bit i of the result is bit (i ^ mask) of the source.

void AArch32Decoder::reverseBytes(Reg rd, Reg rm)
{
    emit<&Op::reverse32>(rd, rm, 24);
}

void AArch32Decoder::reverseBytesInHalfwords(Reg rd, Reg rm)
{
    emit<&Op::reverse32>(rd, rm, 8);
}

void AArch32Decoder::reverseBytesOfSignedHalfword(Reg rd, Reg rm)
{
    reverseBytes(rd, rm);
    emit<&Op::signedBitfieldMove32>(rd, rd, 16, 31);
}

void AArch32Decoder::reverseBits(Reg rd, Reg rm)
{
    emit<&Op::reverse32>(rd, rm, 31);
}

void AArch32Decoder::updateChecksum(bool castagnoli, std::uint32_t size, Reg rd, Reg rn, Reg rm)
{
    constexpr std::uint32_t word = 2;
    if (!features.hasCrc32)
        return replaceWithUndefined();
    if (size > word)
        report(Unpredictable::InvalidValue, Unpredictable::Size);
    checkOperands(rd, rn, rm);
    emit<&Op::crc32>(castagnoli, std::min(size, word), rd, rn, rm);
}
