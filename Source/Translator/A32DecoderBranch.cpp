/*
 * Cuts the offset, register or immediate out of the word, then either emits the matching operation
 * or leaves the work to the base class, as for HLT, HVC and SMC.
 */
#include "Translator/A32Decoder.h"

// Decodes the branches of A32, and its instructions that raise exceptions or return from them.

void A32Decoder::decodeBranch()
{
    // The field counts words: 0xFFFFFE is -2 and gives the offset -8, a branch to itself, since
    // A32 counts from the instruction's address plus 8.
    const std::int32_t offset = signedBits(23, 0) * 4;
    setBranchClass();
    noteBranchTarget(offset);
    emit<&Op::branchImmediate>(bit(24), offset);
}

// BX, BLX to a register, and BXJ, which does the same as BX
void A32Decoder::decodeBranchExchange()
{
    const bool link = bits(5, 4) == 3, toJ = bits(5, 4) == 2;
    const Reg rm = field(3, 0);
    if (link || toJ)
        checkNotPc(Unpredictable::Rm, rm);
    if (toJ)
        checkBranchToJ(rm);
    setBranchClass();
    endBlock();
    // The last argument is true just for BX LR, which branchType() also takes for a return.
    emit<&Op::branchRegister>(link, rm, !link && !toJ && rm == lr);
}

// BLX to an address
void A32Decoder::decodeBranchLinkExchange()
{
    setBranchClass();
    endBlock();
    // This encoding always links, so bit 24 can add the halfword that a T32 target may need: a
    // field of 1 gives 4 or 6.
    emit<&Op::branchImmediateExchange>(signedBits(23, 0) * 4 + (bit(24) ? 2 : 0));
}

void A32Decoder::decodeSupervisorCall()
{
    const std::uint32_t immediate = bits(23, 0);
    emit<&Op::supervisorCall>(immediate, features.semihostingEnabled && immediate == features.semihostingImmediateA32Svc);
    endBlock();
}

void A32Decoder::decodeExceptionGeneration()
{
    // Two parts make up 16 bits: 0x123 and 4 give 0x1234. SMC uses the low 4 bits alone.
    const std::uint32_t immediate = bits(19, 8) << 4 | bits(3, 0);
    switch (bits(22, 21)) {
    case 0:
        return decodeHalt(immediate, features.semihostingImmediateA32Hlt);
    case 1:
        expectUnconditional();
        endBlock();
        return emit<&Op::breakpointInstruction>(immediate);
    case 2:
        return decodeHypervisorCall(immediate);
    default:
        return decodeSecureMonitorCall(bits(3, 0));
    }
}

void A32Decoder::decodeExceptionReturn()
{
    if (!features.hasEL2 || state.exceptionLevel == 0)
        return replaceWithUndefined();
    endBlock();
    emit<&Op::exceptionReturn>();
}
