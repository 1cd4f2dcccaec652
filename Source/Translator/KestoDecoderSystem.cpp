#include "Translator/KestoDecoder.h"

// --- One halfword

// CPS, SETEND and SETPAN
void KestoDecoder::decodeProcessorState16()
{
    constexpr std::uint32_t change = 2;
    switch (bits(7, 5)) {
    case 0b000:
        return setPrivilegedAccessNever(bit(3));
    case 0b010:
        return setEndianness(bit(3));
    case 0b011:
        notInItBlock();
        return changeProcessorState(change | bits(4, 4), bits(2, 0), false, 0);
    }
    replaceWithUndefined();
}

void KestoDecoder::decodeHalt16()
{
    decodeHalt(bits(5, 0), features.semihostingImmediateT32Hlt);
}

void KestoDecoder::decodeBreakpoint16()
{
    endBlock();
    emit<&Op::breakpointInstruction>(bits(7, 0));
}

// --- Two halfwords

void KestoDecoder::decodeControl()
{
    switch (bits(26, 20)) {
    case 0b0111000:
    case 0b0111001:
    case 0b0111110:
    case 0b0111111:
        return decodeStatusRegister();
    case 0b0111010:
        return decodeProcessorStateAndHints();
    case 0b0111011:
        return decodeBarrier();
    case 0b0111100:
        return decodeBranchJazelle();
    case 0b0111101:
        return decodeExceptionReturn();
    case 0b1111110:
    case 0b1111111:
        return decodeExceptionGeneration();
    }
    replaceWithUndefined();
}

void KestoDecoder::decodeStatusRegister()
{
    constexpr std::uint32_t banked = 1 << 5;
    const std::uint32_t selector = bits(20, 20) << 12 | (word & (banked | 1 << 4));
    if (bits(22, 21) == 3)
        return readStatusRegister(field(11, 8), selector | bits(19, 16) << 8);
    const Reg rn = field(19, 16);
    checkNotPc(Unpredictable::Rn, rn);
    beginStatusWrite(selector | bits(11, 8) << 8);
    emit<&Op::writeStatusRegister>(rn, selector | bits(11, 8) << 8);
}

void KestoDecoder::decodeProcessorStateAndHints()
{
    if (!bits(10, 8))
        return decodeHint(bits(7, 0));
    notInItBlock();
    changeProcessorState(bits(10, 9), bits(7, 5), bit(8), bits(4, 0));
}

// SUBS PC, LR, #imm8, which is ERET without a constant
void KestoDecoder::decodeExceptionReturn()
{
    constexpr std::uint32_t hypLevel = 2;
    const std::uint32_t immediate = bits(7, 0);
    if (state.exceptionLevel == 0 || (state.exceptionLevel == hypLevel && immediate))
        return replaceWithUndefined();
    endBlock();
    if (refusesToLeaveItBlock())
        return;
    lastInItBlock();
    if (immediate)
        emit<&Op::dataProcessing>(DataOperation::Sub, true, pc, lr, ShifterOperand::constant(immediate));
    else
        emit<&Op::exceptionReturn>();
}

void KestoDecoder::decodeExceptionGeneration()
{
    const bool isCall = !bits(14, 12);
    if (isCall && bit(20)) {
        if (refusesToLeaveItBlock())
            return;
        lastInItBlock();
        return decodeSecureMonitorCall();
    }
    if (isCall)
        return decodeHypervisorCall(bits(19, 16) << 12 | bits(11, 0));
    replaceWithUndefined();
}
