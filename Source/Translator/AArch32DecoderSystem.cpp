/*
 * Turns hints, barriers, exception instructions and accesses to status and system registers into
 * queued operations. What the core or the present exception level lacks mostly becomes undefined,
 * though some hints simply do nothing. endBlock is called where execution may go on elsewhere or
 * what follows must be decoded anew, and "synchronizes" is set where waiting, pending events or
 * changed state matter to the code after it. Coprocessor words enter through decodeCoprocessor,
 * which offers them to the extensions first and shares the rest among three transfer decoders.
 * These prepare a syndrome along with the access, so that a trap can describe the instruction.
 */
#include "Translator/AArch32Decoder.h"

// Decodes what A32 and T32 have in common in hints, barriers, exceptions, and accesses to status and system registers.

namespace {

constexpr std::uint32_t hypLevel = 2;

}

void AArch32Decoder::decodeHint(std::uint32_t hint)
{
    // All other hints do nothing.
    switch (hint) {
    case 1:
        return emit<&Op::yield>();
    case 2:
    case 3:
        // An ignored wait does nothing, unless the core makes it undefined. void() is needed
        // because both sides of the choice must have that type.
        if (ignoresWait())
            return features.wfeWfiUndefinedInDebugState ? replaceWithUndefined() : void();
        synchronizes = true;
        return hint == 2 ? emit<&Op::waitForEvent>(waitSyndrome(true)) : emit<&Op::waitForInterrupt>(waitSyndrome(false));
    case 4:
        return emit<&Op::sendEvent>();
    case 5:
        if (features.hasSevl)
            emit<&Op::sendEventLocal>();
        return;
    case 16:
        // Without the feature this number is a hint like any unknown one, so it must do nothing
        // rather than be undefined.
        if (!features.rasVersion)
            return;
        expectUnconditional();
        synchronizes = true; // pending errors that aren't masked are taken now
        return emit<&Op::errorSynchronizationBarrier>();
    case 18:
        if (!features.hasSelfHostedTraceExtension)
            return;
        expectUnconditional();
        return emit<&Op::traceSynchronizationBarrier>();
    }
}

void AArch32Decoder::decodeBarrier()
{
    const BarrierScope scope = barrierScope(bits(3, 0));
    switch (bits(7, 4)) {
    case 0b0001: // A32
    case 0b0010: // T32
        // CLREX has the number 1 in A32, where bit 4 is set, and 2 in T32, where it is clear. A
        // word with the number of the other instruction set becomes undefined.
        if (bit(4) != (instructionSet == InstructionSet::A32))
            break;
        return emit<&Op::clearExclusive>();
    case 0b0100:
        synchronizes = true;
        return emit<&Op::dataSynchronizationBarrier>(scope.domain, scope.type);
    case 0b0101:
        result.instructionClass = DecodeResult::MemoryBarrier;
        return emit<&Op::dataMemoryBarrier>(scope.domain, scope.type);
    case 0b0110:
        // Instructions after the barrier must see its effects, so they can't be part of this
        // block.
        endBlock();
        return queueInstructionSynchronization();
    case 0b0111:
        if (!features.hasSpeculationBarrier)
            break;
        return expectUnconditional();
    }
    replaceWithUndefined();
}

// --- Exceptions

// HLT. With a certain constant it is a semihosting call, even on cores that don't have the instruction.
void AArch32Decoder::decodeHalt(std::uint32_t immediate, std::uint32_t semihostingImmediate)
{
    // Traced ahead of the semihosting test, so that semihosting calls show up as well.
    if (features.hasHalt)
        emit<&Op::traceHaltInstruction>(immediate);
    if (features.semihostingEnabled && immediate == semihostingImmediate)
        return emit<&Op::supervisorCall>(immediate, true);
    if (!features.hasHalt)
        return replaceWithUndefined();
    expectUnconditional();
    endBlock();
    if (instructionSet != InstructionSet::A32) // In an IT block, HLT halts even if its condition fails.
        ops.condition.clearOperations();
    emit<&Op::haltInstruction>(immediate);
}

void AArch32Decoder::decodeHypervisorCall(std::uint32_t immediate)
{
    if (!features.hasEL2)
        return replaceWithUndefined();
    expectUnconditional();
    endBlock();
    emit<&Op::hypervisorCall>(immediate);
}

void AArch32Decoder::decodeSecureMonitorCall(std::uint32_t immediate)
{
    if (!features.hasSecurityExtension)
        return replaceWithUndefined();
    // The syndrome for a hypervisor has the condition, and a flag that it may have failed. The immediate is for trace tools.
    constexpr std::uint32_t mayHaveFailed = 1 << 19;
    // Some cores trap the call even if its condition fails, so the check is queued apart from the
    // call, whose own syndrome lacks the flag. The immediate must stay below bit 19, or it would
    // run into that flag.
    if (!unconditional) {
        report(Unpredictable::ConditionalSmc);
        if (features.trapsSkippedMonitorCalls)
            emitCheck<&Op::checkSecureMonitorCallTrap>(conditionSyndrome() | mayHaveFailed | immediate);
    }
    endBlock();
    emit<&Op::secureMonitorCall>(conditionSyndrome() | immediate);
}

void AArch32Decoder::decodeReturnFromException(bool before, bool increment)
{
    const Reg rn = field(19, 16);
    const bool writeback = bit(21);
    checkNotPc(Unpredictable::Rn, rn);
    endBlock();
    // The exception level is known while decoding, so no check has to be queued.
    if (state.exceptionLevel == 0 || state.exceptionLevel == hypLevel)
        return replaceWithUndefined();
    loads = true;
    emit<&Op::returnFromException>(before, increment, rn, writeback);
}

void AArch32Decoder::decodeStoreReturnState(bool before, bool increment)
{
    constexpr std::uint32_t userMode = 16;
    const bool isUserMode = state.exceptionLevel == 0;
    if (isUserMode)
        report(Unpredictable::WrongState);
    // In user mode this only works if there is a policy and it says so. Without one the pointer is
    // null, and the && keeps it from being followed.
    if (state.exceptionLevel == hypLevel || (isUserMode && !(policy && policy->missingSpsr() == UnpredictablePolicy::MissingSpsr::Works)))
        return replaceWithUndefined();
    stores = true;
    // Bits 4 to 0 name the mode whose stack pointer is the base. User mode passes its own number,
    // 16, instead.
    emit<&Op::storeReturnState>(before, increment, isUserMode ? userMode : bits(4, 0), bit(21));
}

// --- Status

void AArch32Decoder::readStatusRegister(Reg rd, std::uint32_t selector)
{
    checkGeneral(Unpredictable::Rd, rd);
    if (selector & bankedRegister)
        emitCheck<&Op::checkBankedRegister>(selector);
    emit<&Op::readStatusRegister>(rd, selector);
}

void AArch32Decoder::beginStatusWrite(std::uint32_t selector)
{
    // This only prepares the write, which the caller has to queue. Bits 11 to 8 of the selector
    // choose the fields to write, and choosing none is reported.
    if (selector & bankedRegister)
        emitCheck<&Op::checkBankedRegister>(selector);
    else if (!(selector >> 8 & 15))
        report(Unpredictable::InvalidValue, Unpredictable::StatusMask);
    synchronizes = true;
}

void AArch32Decoder::changeProcessorState(std::uint32_t imod, std::uint32_t interrupts, bool changesMode, std::uint32_t mode)
{
    constexpr std::uint32_t disables = 1, changesInterrupts = 2, modeBits = 31;
    const bool changes = imod & changesInterrupts;
    // Contradictory are a change without interrupts or interrupts without a change, a mode number
    // without the flag to use it, and an instruction that changes nothing or has an imod of 1.
    if (changes != (interrupts != 0) || (!changesMode && mode) || (!changes && (!changesMode || imod & disables)))
        report(Unpredictable::ContradictoryCps);
    // The operation takes the new bits and a mask of those to replace. With interrupts = 2 the
    // mask is 0x80: disabling passes 0x80 as the new bits and enabling passes 0. A change of mode
    // adds 31 to the mask.
    const std::uint32_t masks = changes ? interrupts << 6 : 0;
    synchronizes = true;
    emit<&Op::changeProcessorState>((imod & disables ? masks : 0) | (changesMode ? mode : 0), masks | (changesMode ? modeBits : 0));
}

void AArch32Decoder::setEndianness(bool big)
{
    constexpr std::uint32_t bigEndian = 1 << 9;
    // The level is compared as a signed number, so a limit of -1 rules out even level 0.
    if (static_cast<std::int32_t>(state.exceptionLevel) > features.mixedEndianLevel)
        return replaceWithUndefined();
    expectUnconditional();
    emitCheck<&Op::checkSetEndianness>();
    synchronizes = true;
    emit<&Op::changeProcessorState>(big ? bigEndian : 0, bigEndian);
}

void AArch32Decoder::setPrivilegedAccessNever(bool on)
{
    if (!features.hasPstatePan)
        return replaceWithUndefined();
    expectUnconditional();
    // At level 0 the instruction is ignored, not undefined.
    if (state.exceptionLevel == 0)
        return;
    synchronizes = true;
    emit<&Op::setPrivilegedAccessNever>(on);
}

// --- System registers: coprocessor 15, and 14 for debug

// What the syndromes of all trapped 32-bit instructions have in common
std::uint32_t AArch32Decoder::commonSyndrome(std::uint32_t exceptionClass) const
{
    constexpr std::uint32_t longInstruction = 1 << 25;
    // Class 3 gives 0x0C000000, and 0x0E000000 with bit 25; the condition is added to that.
    return exceptionClass << 26 | longInstruction | conditionSyndrome();
}

// The syndrome of an instruction that moves a general register to or from a system register
std::uint32_t AArch32Decoder::transferSyndrome(std::uint32_t exceptionClass) const
{
    // Each field moves from its place in the word to its place in the syndrome: R2 in bits 15 to
    // 12 becomes 2 << 5 = 0x40. Bit 0 is set for a read.
    return commonSyndrome(exceptionClass) | bits(7, 5) << 17 | bits(23, 21) << 14 | bits(19, 16) << 10 | bits(15, 12) << 5
        | bits(3, 0) << 1 | bits(20, 20);
}

void AArch32Decoder::decodeCoprocessor()
{
    if (decodeExtension())
        return;
    // A value of 7 in bits 11 to 9 leaves coprocessors 14 and 15.
    const bool isSystem = bits(11, 9) == 7, isUnconditional = bits(31, 28) == 15;
    if (!isSystem || isUnconditional)
        return replaceWithUndefined();
    if (bits(27, 24) == 0b1110 && bit(4))
        return decodeCoprocessorTransfer();
    if (bits(27, 21) == 0b1100010)
        return decodeCoprocessorPairTransfer();
    constexpr std::uint32_t debug = 14, channel = 5;
    // As bit 22 is clear, a nonzero field here means that bit 24, 23 or 21 is set; with all of
    // them clear it is no load or store.
    if (bits(27, 25) == 0b110 && !bit(22) && bits(24, 21) && bits(11, 8) == debug && bits(15, 12) == channel)
        return decodeDebugChannelLoadStore();
    replaceWithUndefined();
}

// LDC and STC only exist for the debug communications channel: they move a word between memory and its register.
void AArch32Decoder::decodeDebugChannelLoadStore()
{
    // The two words differ only in bit 20, the direction. One of them is combined with a plain
    // word transfer, and a temporary register carries the value between the two.
    constexpr std::uint32_t writeChannel = 0xEE000E15, readChannel = 0xEE100E15, literal = 4;
    constexpr Reg value{guest::temporary0};
    const bool isLoad = bit(20);
    // Bits 24 and 21 give 0 to 3, and the PC as base adds 4. An offset without write-back is 2, or
    // 6 relative to the PC, and from 4 on the syndrome leaves out the base register.
    const std::uint32_t mode = bits(24, 24) << 1 | bits(21, 21) | (bits(19, 16) == 15 ? literal : 0);
    const std::uint32_t syndrome = commonSyndrome(0x06) | bits(7, 0) << 12 | (mode < literal ? bits(19, 16) << 5 : 0) | bits(23, 23) << 4 | mode << 1 | isLoad;
    const GuestAddress address{.base = baseField(19, 16), .offset = signedOffset(bits(7, 0) * 4), .before = bit(24), .writeback = bit(21), .add = bit(23)};
    // A load must learn whether it may write the channel before it touches memory, or the trap
    // would come after the access and its write-back. A store reads the channel first, so its own
    // move comes early enough.
    if (isLoad)
        emitCheck<&Op::checkMoveToCoprocessor>(writeChannel, syndrome);
    else
        emit<&Op::moveFromCoprocessor>(readChannel, value, syndrome);
    queueTransfer({isLoad, 2, value, address});
    if (isLoad)
        emit<&Op::moveToCoprocessor>(writeChannel, value, syndrome);
}

void AArch32Decoder::decodeCoprocessorTransfer()
{
    const bool reads = bit(20), isDebug = !bit(8);
    // A write can change how later code runs, so it counts in any case; a read only counts if the
    // state asks for a stop after accesses.
    synchronizes = !reads || state.stopsAfterAccesses;
    const Reg rt = field(15, 12);
    const std::uint32_t syndrome = transferSyndrome(isDebug ? 0x05 : 0x03);
    constexpr std::uint32_t debugStatusToFlags = 0x0E10FE11;
    // For this one debug register, the PC as target stands for the condition flags. The mask drops
    // the condition field, so the word is recognized under any condition.
    if (reads && isPc(rt) && (word & 0x0FFFFFFF) != debugStatusToFlags)
        report(Unpredictable::PcFromCoprocessor);
    checkNotStackPointer(Unpredictable::Rt, rt);
    if (reads)
        return emit<&Op::moveFromCoprocessor>(word, rt, syndrome);
    checkNotPc(Unpredictable::Rt, rt);
    emit<&Op::moveToCoprocessor>(word, rt, syndrome);
    // Before WFI existed, software waited for interrupts by writing a register.
    constexpr std::uint32_t registerMask = 0x0FFF0FFF, waitForInterrupt = 0x0E070F90;
    // The mask also leaves out the number of rt. The write is queued first, then the same wait as
    // for hint 3.
    if (features.isBeforeVersion7() && (word & registerMask) == waitForInterrupt)
        decodeHint(3);
}

void AArch32Decoder::decodeCoprocessorPairTransfer()
{
    const bool reads = bit(20), isDebug = !bit(8);
    synchronizes = !reads || state.stopsAfterAccesses;
    const Reg rt = field(15, 12), rt2 = field(19, 16);
    // Two general registers need two fields, so this layout differs from transferSyndrome: bits 7
    // to 4 go to bit 16, rt2 to bit 10 and rt to bit 5.
    const std::uint32_t syndrome = commonSyndrome(isDebug ? 0x0C : 0x04) | bits(7, 4) << 16 | bits(19, 16) << 10 | bits(15, 12) << 5
                                   | bits(3, 0) << 1 | reads;
    checkGeneral(Unpredictable::Rt, rt);
    checkGeneral(Unpredictable::Rt2, rt2);
    if (reads) {
        // Only a read could put two values into one register; a write can send the same one twice.
        checkDifferent(Unpredictable::Rt, rt, Unpredictable::Rt2, rt2);
        return emit<&Op::moveFromCoprocessorPair>(word, rt, rt2, syndrome);
    }
    emit<&Op::moveToCoprocessorPair>(word, rt, rt2, syndrome);
}
