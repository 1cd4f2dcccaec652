#include "Translator/A64Decoder.h"

#include <bit>

// Decodes the data processing of A64 that has a constant operand.

using Op = OpEmitter;

void A64Decoder::decodePcRelativeAddress()
{
    const std::int32_t immediate = signedBits(23, 5) * 4 + static_cast<std::int32_t>(bits(30, 29));
    if (bit(31))
        emit<&Op::addressOfPage>(rd(), immediate);
    else
        emit<&Op::addressOfAlignedPc>(rd(), immediate);
}

void A64Decoder::decodeAddSubtractImmediate()
{
    if (bit(23))
        return replaceWithUndefined();
    const bool setFlags = bit(29);
    const Reg destination = setFlags ? rd() : generalOrSp(bits(4, 0));
    const std::uint32_t value = bits(21, 10) << (bit(22) ? 12 : 0);
    result.instructionClass = DecodeResult::Integer;
    if (is64Bit()) {
        if (bit(30))
            emit<&Op::subImmediate64>(setFlags, destination, baseRegister(), value);
        else
            emit<&Op::addImmediate64>(setFlags, destination, baseRegister(), value);
    } else {
        if (bit(30))
            emit<&Op::subImmediate>(setFlags, destination, baseRegister(), value);
        else
            emit<&Op::addImmediate>(setFlags, destination, baseRegister(), value);
    }
}

void A64Decoder::decodeAddSubtractWithTags()
{
    if (bit(22) || !is64Bit() || bit(29))
        return replaceWithUndefined();
    expectZero(15, 14);
    result.instructionClass = DecodeResult::Integer;
    emit<&Op::addSubtractTag>(generalOrSp(bits(4, 0)), baseRegister(), bit(30), bits(13, 10), std::uint64_t{bits(21, 16)} * 16);
}

void A64Decoder::decodeLogicalImmediate()
{
    const std::uint32_t opc = bits(30, 29);
    if (bit(22) && !is64Bit())
        return replaceWithUndefined();

    // The constant consists of equal elements of 2 to 64 bits, each a run of ones that is rotated right. The highest bit that is set in
    // N:NOT(imms) gives the size of the element.
    const std::uint32_t sizeCode = bits(22, 22) << 6 | (~bits(15, 10) & 0x3F);
    if (sizeCode < 2)
        return replaceWithUndefined();
    const unsigned size = std::bit_floor(sizeCode);
    const unsigned ones = (bits(15, 10) & (size - 1)) + 1, rotation = bits(21, 16) & (size - 1);
    if (ones == size)
        return replaceWithUndefined();
    std::uint64_t value = (std::uint64_t{1} << ones) - 1;
    for (unsigned width = size; width < 64; width *= 2)
        value |= value << width;
    value = std::rotr(value, static_cast<int>(rotation));

    const bool setFlags = opc == 3;
    const Reg destination = setFlags ? rd() : generalOrSp(bits(4, 0));
    result.instructionClass = DecodeResult::Integer;
    if (is64Bit()) {
        switch (opc) {
        case 1: return emit<&Op::orrImmediate64>(false, destination, rn(), value);
        case 2: return emit<&Op::eorImmediate64>(false, destination, rn(), value);
        default: return emit<&Op::andImmediate64>(setFlags, destination, rn(), value);
        }
    }
    const auto value32 = static_cast<std::uint32_t>(value);
    switch (opc) {
    case 1: return emit<&Op::orrImmediate>(false, destination, rn(), value32);
    case 2: return emit<&Op::eorImmediate>(false, destination, rn(), value32);
    default: return emit<&Op::andImmediate>(setFlags, destination, rn(), value32);
    }
}

void A64Decoder::decodeMoveWide()
{
    enum { Movn, Unallocated, Movz, Movk };
    const std::uint32_t opc = bits(30, 29), halfword = bits(22, 21), immediate = bits(20, 5);
    if (opc == Unallocated || (!is64Bit() && halfword >= 2))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    if (opc == Movk)
        return emitSized<&Op::moveKeepHalfword, &Op::moveKeepHalfword64>(rd(), immediate, halfword);
    const std::uint64_t shifted = std::uint64_t{immediate} << 16 * halfword, value = opc == Movn ? ~shifted : shifted;
    if (is64Bit())
        emit<&Op::moveImmediate64>(rd(), value);
    else
        emit<&Op::moveImmediate>(rd(), static_cast<std::uint32_t>(value));
}

void A64Decoder::decodeBitfield()
{
    const std::uint32_t immr = bits(21, 16), imms = bits(15, 10);
    if (bit(22) != is64Bit() || (!is64Bit() && (immr >= 32 || imms >= 32)))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    switch (bits(30, 29)) {
    case 0: return emitSized<&Op::signedBitfieldMove32, &Op::signedBitfieldMove64>(rd(), rn(), immr, imms);
    case 1: return emitSized<&Op::bitfieldMove32, &Op::bitfieldMove64>(rd(), rn(), immr, imms);
    case 2: return emitSized<&Op::unsignedBitfieldMove32, &Op::unsignedBitfieldMove64>(rd(), rn(), immr, imms);
    default: return replaceWithUndefined();
    }
}

void A64Decoder::decodeExtract()
{
    const std::uint32_t lsb = bits(15, 10);
    if (bits(30, 29) != 0 || bit(21) || bit(22) != is64Bit() || (!is64Bit() && lsb >= 32))
        return replaceWithUndefined();
    result.instructionClass = DecodeResult::Integer;
    emitSized<&Op::extractRegister32, &Op::extractRegister64>(rd(), rn(), rm(), lsb);
}
