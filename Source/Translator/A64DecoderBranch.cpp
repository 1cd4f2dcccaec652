#include "Translator/A64Decoder.h"

// Decodes the branches of A64, and its instructions that raise exceptions or return from them.

using Op = OpEmitter;

namespace {

// Why a transaction fails, as its software is told: by an instruction that isn't allowed in it, or by BRK
constexpr std::uint64_t transactionError = 0x80000, transactionDebug = 0x400000;

// What ESR says of a trapped ERET, and of a pointer whose authentication failed
constexpr std::uint32_t trappedEret = 0x6A000000, failedAuthentication = 0x72000000;

}

void A64Decoder::decodeBranchImmediate()
{
    const std::int32_t offset = signedBits(25, 0) * 4;
    noteBranchTarget(offset);
    result.instructionClass = DecodeResult::Branch;
    emit<&Op::branchImmediate>(bit(31), offset);
}

// For all conditional branches: the block goes on behind them, and the translator hears of targets before them, such as the start of a loop.
// The operation that branches is queued by the caller.
void A64Decoder::noteConditionalBranch(std::uint32_t condition, std::int32_t offset)
{
    result.instructionClass = DecodeResult::ConditionalBranch;
    current.condition = static_cast<std::uint8_t>(condition);
    noteConditionalBranchTarget(offset);
}

void A64Decoder::decodeCompareAndBranch()
{
    const std::int32_t offset = signedBits(23, 5) * 4;
    noteConditionalBranch(bit(24), offset);
    emitSized<&Op::compareAndBranch32, &Op::compareAndBranch64>(rt(), bit(24), offset);
}

void A64Decoder::decodeTestAndBranch()
{
    const std::int32_t offset = signedBits(18, 5) * 4;
    noteConditionalBranch(bit(24), offset);
    emitSized<&Op::testBitAndBranch32, &Op::testBitAndBranch64>(rt(), bits(31, 31) << 5 | bits(23, 19), bit(24), offset);
}

void A64Decoder::decodeConditionalBranch()
{
    if (bit(4) && !features.hasBc)
        return replaceWithUndefined();
    const std::uint32_t condition = bits(3, 0);
    const std::int32_t offset = signedBits(23, 5) * 4;
    noteConditionalBranch(condition, offset);
    if (condition < DecodedInst::always)
        emit<&Op::conditionalSkip>(condition, ops.skip.entryLabel(), BranchType::Immediate);
    emit<&Op::branchImmediate>(false, offset);
}

// BR, BLR, RET and DRPS, and the way to the functions for ERET and for branches that authenticate their address
void A64Decoder::decodeBranchToRegister()
{
    if (bits(20, 16) != 31)
        return replaceWithUndefined();
    if (bits(15, 10) != 0)
        return decodeAuthenticatedBranch();
    if (bits(4, 0) != 0)
        return replaceWithUndefined();
    endBlock();
    const bool fromX16OrX17 = rn().number() == 16 || rn().number() == 17;
    switch (bits(24, 21)) {
    case 0: case 1:
        result.instructionClass = DecodeResult::Branch;
        emit<&Op::branchRegister>(bit(21), rn(), false);
        return setBranchTypeArguments(bit(21), fromX16OrX17);
    case 2:
        result.instructionClass = DecodeResult::Branch;
        return emit<&Op::branchRegister>(false, rn(), true);
    case 4:
        return decodeExceptionReturn();
    case 5:
        failTransaction(transactionError, "DRET");
        if (!state.debugState || state.exceptionLevel == 0)
            break;
        return emit<&Op::debugStateReturn>();
    }
    replaceWithUndefined();
}

void A64Decoder::decodeExceptionReturn()
{
    failTransaction(transactionError, "ERET");
    if (bits(9, 5) != 31 || state.exceptionLevel == 0)
        return replaceWithUndefined();
    if ((features.hasNestedVirtualization || features.hasFgt) && state.exceptionLevel == 1)
        emitCheck<&Op::checkExceptionReturnTrap>(trappedEret);
    emit<&Op::exceptionReturn>();
}

// Those that authenticate the address first: BRAA, BLRAA, RETAA, ERETAA and their like
void A64Decoder::decodeAuthenticatedBranch()
{
    const std::uint32_t opc = bits(24, 21), rmField = bits(4, 0);
    if ((bits(15, 10) & ~1u) != 2 || !features.hasPointerAuthentication || (opc < 8 && rmField != 31))
        return replaceWithUndefined();
    const auto key = bit(10) ? PointerAuthentication::InstructionB : PointerAuthentication::InstructionA;
    const bool fromX16OrX17 = rn().number() == 16 || rn().number() == 17;
    constexpr Reg target{guest::temporary0}, stackPointer{guest::sp};
    const auto authenticate = [&](Reg address, Reg modifierRegister) {
        emit<&Op::authenticatePointer>(target, address, modifierRegister, key, true, failedAuthentication | key);
    };
    endBlock();

    switch (opc) {
    case 0: case 1: case 8: case 9:
        authenticate(rn(), opc < 8 ? Reg{} : generalOrSp(rmField));
        queueBranchTypeUpdate(true, bit(21), fromX16OrX17);
        return emit<&Op::branchRegister>(bit(21), target, false);
    case 2:
        if (bits(9, 5) != 31)
            break;
        authenticate(general(30), stackPointer);
        queueBranchTypeUpdate(false, false, false);
        return emit<&Op::branchRegister>(false, target, true);
    case 4: {
        if (bits(9, 5) != 31 || state.exceptionLevel == 0)
            break;
        const std::uint32_t syndrome = trappedEret | 2 | key;
        failTransaction(transactionError, "ERETAA/ERETAB");
        if ((features.hasNestedVirtualization || features.hasFgt) && state.exceptionLevel == 1)
            emitCheck<&Op::checkExceptionReturnTrap>(syndrome);
        authenticate(Reg{guest::elr}, stackPointer);
        return emit<&Op::exceptionReturnToRegister64>(target);
    }
    }
    replaceWithUndefined();
}

void A64Decoder::decodeExceptionGeneration()
{
    if (bits(4, 2) != 0)
        return replaceWithUndefined();
    endBlock();
    const std::uint32_t immediate = bits(20, 5), level = bits(1, 0);
    switch (bits(23, 21) << 2 | level) {
    case 0b000'01: {
        const bool semihosting = features.semihostingEnabled && immediate == features.semihostingImmediateA64Hlt;
        if (!semihosting)
            failTransaction(transactionError, "SVC");
        return emit<&Op::supervisorCall>(immediate, semihosting);
    }
    case 0b000'10:
        failTransaction(transactionError, "HVC");
        return emit<&Op::hypervisorCall>(immediate);
    case 0b000'11:
        failTransaction(transactionError, "SMC");
        return emit<&Op::secureMonitorCall>(immediate);
    case 0b001'00:
        failTransaction(transactionDebug, "BKPT");
        return emit<&Op::breakpointInstruction>(immediate);
    case 0b010'00:
        return decodeHalt();
    case 0b011'00:
        if (features.tmeImplementationType == 0)
            break;
        emitCheck<&Op::transactionalMemoryCheck>();
        return emit<&Op::transactionCancel>(immediate);
    case 0b101'01: case 0b101'10: case 0b101'11:
        if (!state.debugState || (level == 2 && !features.hasEL2) || (level == 3 && !features.hasEL3))
            break;
        failTransaction(transactionError, "DCPS");
        emitCheck<&Op::checkDebugChangeState>(level);
        return emit<&Op::debugChangeState>(level);
    }
    replaceWithUndefined();
}

// HLT. Parameters of the model can name a constant that makes it a semihosting call, and one with which it does nothing.
void A64Decoder::decodeHalt()
{
    const std::uint32_t immediate = bits(20, 5);
    emit<&Op::traceHaltInstruction>(immediate);
    if (features.semihostingEnabled && immediate == features.semihostingImmediateA64Hlt)
        return emit<&Op::supervisorCall>(immediate, true);
    if (features.haltNopEnabled && immediate == features.haltNopImmediate)
        return;
    if (features.tmeImplementationType != 0)
        emitCheck<&Op::haltInTransactionCheck>();
    emit<&Op::haltInstruction>(immediate);
}
