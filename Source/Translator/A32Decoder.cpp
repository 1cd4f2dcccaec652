#include "Translator/A32Decoder.h"

// Finds out to which class of encodings an A32 instruction belongs, and calls the function that decodes it.

void A32Decoder::decodeInstruction()
{
    constexpr std::uint32_t noCondition = 15;
    const std::uint32_t condition = bits(31, 28);
    if (condition < DecodedInst::always)
        beginConditional(condition, branchType());
    if (!isAdmitted || isForPlugin || (features.isBeforeVersion7() && cameWithVersion7()))
        return replaceWithUndefined();
    condition == noCondition ? decodeUnconditional() : decodeConditional();
}

// Whether cores before version 7 lack the instruction.
bool A32Decoder::cameWithVersion7() const
{
    const auto matches = [this](std::uint32_t mask, std::uint32_t value) { return (word & mask) == value; };
    if (bits(31, 28) == 15)
        return matches(0x0FF000C0, 0x05700040) || matches(0x0D70F000, 0x0450F000); // barriers, PLI
    return matches(0x0FB00000, 0x03000000)                                         // MOVW, MOVT
        || matches(0x0FE00070, 0x07C00010) || matches(0x0FA00070, 0x07A00050)      // BFC, BFI, SBFX, UBFX
        || matches(0x0FF000F0, 0x00600090) || matches(0x0FFF0FF0, 0x06FF0F30)      // MLS, RBIT
        || (matches(0x0F200090, 0x00200090) && bits(6, 5) != 0);                   // LDRHT and its like
}

// What kind of branch the instruction is if its condition holds, as far as its word tells: to a fixed address, with or without a link; to
// an address from a register or from memory; or a return. Trace tools are told of skipped branches, too.
BranchType A32Decoder::branchType() const
{
    const auto matches = [this](std::uint32_t mask, std::uint32_t value) { return (word & mask) == value; };
    if (matches(0x0E000000, 0x0A000000))
        return BranchType::Immediate;
    if (matches(0x0FFFFFFF, 0x012FFF1E)    // BX LR
        || matches(0x0FFF8000, 0x08BD8000) // POP {..., PC}
        || matches(0x0FFFF000, 0x049DF000) // POP {PC}
        || matches(0x0FEFF00F, 0x01A0F00E) // MOV PC, LR
        || matches(0x0E5FF000, 0x041DF000)) // LDR PC, [SP, ...]
        return BranchType::Return;
    if (matches(0x0E50F000, 0x0410F000) || matches(0x0E50F010, 0x0610F000) // LDR PC
        || matches(0x0FFFFFF0, 0x012FFF10) || matches(0x0FFFFFF0, 0x012FFF20) || matches(0x0FFFFFF0, 0x012FFF30)
        || matches(0x0FE0F010, 0x0080F000)  // ADD PC, ...
        || matches(0x0FEFF000, 0x01A0F000)) // MOV PC, ...
        return BranchType::Indirect;
    return BranchType::None;
}

void A32Decoder::decodeConditional()
{
    const bool isMiscellaneous = !bit(23) && !bit(20);
    switch (bits(27, 24)) {
    case 0b0000:
    case 0b0001:
        if (bit(7) && bit(4))
            return decodeMultiplyAndExtraLoadStore();
        return bit(24) && isMiscellaneous ? decodeMiscellaneous() : decodeDataProcessing();
    case 0b0010:
        return decodeDataProcessing();
    case 0b0011:
        if (!isMiscellaneous)
            return decodeDataProcessing();
        return bit(21) ? decodeStatusImmediateAndHints() : decodeMoveWide();
    case 0b0100:
    case 0b0101:
        return decodeLoadStoreWordByte();
    case 0b0110:
    case 0b0111:
        return bit(4) ? decodeMedia() : decodeLoadStoreWordByte();
    case 0b1000:
    case 0b1001:
        return decodeLoadStoreMultiple();
    case 0b1010:
    case 0b1011:
        return decodeBranch();
    case 0b1100:
    case 0b1101:
    case 0b1110:
        return decodeCoprocessor();
    default:
        return decodeSupervisorCall();
    }
}

void A32Decoder::decodeMultiplyAndExtraLoadStore()
{
    if (bits(6, 5) != 0)
        return decodeExtraLoadStore();
    if (!bit(24))
        return decodeMultiply();
    return bit(23) ? decodeSynchronization() : decodeSwap();
}

void A32Decoder::decodeMiscellaneous()
{
    const std::uint32_t operation = bits(22, 21);
    switch (bits(7, 4)) {
    case 0b0000:
        return decodeStatusRegister();
    case 0b0001:
        if (operation == 3)
            return decodeCountLeadingZeros();
        [[fallthrough]];
    case 0b0010:
    case 0b0011:
        return operation == 1 ? decodeBranchExchange() : replaceWithUndefined();
    case 0b0100:
        return decodeChecksum();
    case 0b0101:
        return decodeSaturatingAddSubtract();
    case 0b0110:
        return operation == 3 ? decodeExceptionReturn() : replaceWithUndefined();
    case 0b0111:
        return decodeExceptionGeneration();
    case 0b1000: case 0b1010: case 0b1100: case 0b1110:
        return decodeHalfwordMultiply();
    }
    replaceWithUndefined();
}
