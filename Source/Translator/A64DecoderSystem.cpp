/*
 * Sorts system instructions by op0, op1, CRn, CRm and op2, and queues checks and operations for
 * them. decodeSystem is the entry and passes each group to its own method. Checks that can trap
 * are queued with emitCheck before the operation they guard. Instructions that a transaction can't
 * contain call failTransaction before their effect is queued. "synchronizes" is set where an
 * instruction can change what applies to those that follow, such as interrupt masks. Hints for
 * absent features do nothing, whereas other absent instructions become UNDEFINED.
 */
#include "Translator/A64Decoder.h"

#include "Core/SystemRegisters/SystemRegister.h"
#include "Features/ControlRegisterBits.h"
#include "Translator/UnpredictableDecodeModifier.h"

#include <algorithm>
#include <initializer_list>

// Decodes the system instructions of A64: hints, barriers, processor state and system registers.

using Op = OpEmitter;

namespace {

// Causes of a failed transaction, as bits that can be combined. A failure chosen by the
// implementation that may be retried is 0x40000 | 0x8000 = 0x48000.
constexpr std::uint64_t transactionError = 0x80000;
constexpr std::uint64_t transactionImplementation = 0x40000, transactionRetry = 0x8000;

}

void A64Decoder::decodeSystem()
{
    if (bits(23, 22) != 0)
        return replaceWithUndefined();
    const std::uint32_t op0 = bits(20, 19), op1 = bits(18, 16), crn = bits(15, 12);
    // Values 1 to 3 cover SYS as well as MRS and MSR, since both name their target with the same
    // five fields.
    if (op0 != 0)
        return decodeSystemRegister();
    // With op0 0, only TSTART and TTEST have the read bit set, as they return a value in Rt.
    if (bit(21))
        return decodeTransactionQuery();
    if (crn == 4)
        return decodeProcessStateWrite();
    if (op1 == 2 && crn == 2 && !bit(11))
        return decodeLegacyTagBlock();
    if (op1 == 3) {
        switch (crn) {
        case 1:
            // WFET and WFIT name a register with the timeout, so Rt isn't compared with 31 here as
            // it is for the hints. Bit 5 tells the two apart.
            if (bits(11, 8) != 0 || bits(7, 5) > 1 || !features.hasWfetAndWfit)
                break;
            return bit(5) ? decodeWaitForInterrupt(true) : decodeWaitForEvent(true);
        case 2:
            if (bits(4, 0) != 31)
                break;
            return decodeHint();
        case 3:
            return decodeBarrier();
        }
    }
    // Reached by every op1 and CRn not listed above, and by the cases that break.
    replaceWithUndefined();
}

void A64Decoder::decodeTransactionQuery()
{
    // CRm may be 0 (TSTART) or 1 (TTEST), so only its upper three bits must be zero.
    if (features.tmeImplementationType == 0 || bits(18, 16) != 3 || bits(15, 12) != 3 || bits(7, 5) != 3 || bits(11, 9) != 0)
        return replaceWithUndefined();
    emitCheck<&Op::transactionalMemoryCheck>();
    if (bit(8))
        return emit<&Op::transactionTest>(rt());
    emitCheck<&Op::transactionStartCheck>(rt());
    emit<&Op::transactionStart>(rt());
}

// Changes just the PSTATE bits in "mask" to those of "value". A null name means that the write is
// allowed in a transaction, so none is failed. The emitter takes value and mask in the opposite
// order.
void A64Decoder::writeProcessState(std::uint64_t mask, std::uint64_t value, const char *name)
{
    if (name)
        failTransaction(transactionError, name);
    synchronizes = true;
    emit<&Op::pstateFieldWriteImmediate>(value, mask);
}

void A64Decoder::decodeProcessStateWrite()
{
    const std::uint32_t op1 = bits(18, 16), op2 = bits(7, 5), immediate = bits(11, 8);
    const std::uint64_t flag = immediate & 1;
    const bool privileged = state.exceptionLevel >= 1;
    if (bits(4, 0) != 31)
        return replaceWithUndefined();

    // The case labels are octal: the first digit after the leading 0 is op1, the second is op2.
    // MSR DIT has op1 3 and op2 2, hence 032.
    switch (op1 << 3 | op2) {
    case 000:
        if (!features.hasCfinvRmifSetf)
            break;
        expectZero(11, 8);
        return emit<&Op::invertCarryFlag>();
    case 001:
        if (!features.hasAxflagXaflag)
            break;
        expectZero(11, 8);
        return emit<&Op::convertFlagsFromExternal>();
    case 002:
        if (!features.hasAxflagXaflag)
            break;
        expectZero(11, 8);
        return emit<&Op::convertFlagsToExternal>();
    case 003:
        if (!features.hasPstateUao || !privileged || state.debugState)
            break;
        failTransaction(transactionError, "MSR UAO");
        synchronizes = true;
        return emit<&Op::setUserAccessOverride>(flag != 0);
    case 004:
        if (!features.hasPstatePan || !privileged || state.debugState)
            break;
        failTransaction(transactionError, "MSR PAN");
        synchronizes = true;
        return emit<&Op::setPrivilegedAccessNever>(flag != 0);
    case 005:
        if (!privileged)
            break;
        return writeProcessState(1, immediate, "MSR SPSel");
    case 010:
        // Only the lowest bit of CRm is an operand here; the other three must be zero.
        if (!features.hasNmi || !privileged || immediate > 1)
            break;
        // Only setting the mask at EL1 can trap. Clearing it can't, so it needs no check.
        if (state.exceptionLevel == 1 && immediate != 0)
            emitCheck<&Op::allInterruptMaskTrapCheck>();
        return writeProcessState(0x2000, flag << 13);
    case 031:
        if (features.pstateSsbsType != 2 || state.debugState)
            break;
        return writeProcessState(0x1000, flag << 12, "MSR SSBS");
    case 032:
        if (!features.hasPstateDit || state.debugState)
            break;
        return writeProcessState(0x1000000, flag << 24, "MSR DIT");
    case 034:
        if (features.memoryTaggingSupportLevel == 0)
            break;
        // Here the instruction exists but has no state to change, so it is accepted without
        // queuing anything. That differs from the case above, where it is UNDEFINED.
        if (features.memoryTaggingSupportLevel < 2 && features.hasMteCtrlBitsStateful == 0)
            return;
        return writeProcessState(0x2000000, flag << 25, "MSR TCO");
    case 036: case 037:
        if (state.exceptionLevel == 0) {
            constexpr std::uint32_t trappedMsr = 0x620013E0;
            // Completes the syndrome of a trapped MSR with the fields that vary: op2 goes to bit
            // 17, op1 to bit 14 and CRm to bit 1.
            emitCheck<&Op::pstateDaifAccessCheck>(trappedMsr | (op2 << 3 | op1) << 14 | immediate << 1);
        }
        return writeProcessState(immediate << 6, op2 == 6 ? Pstate::allMasks : 0);
    }
    replaceWithUndefined();
}

void A64Decoder::decodeBarrier()
{
    const std::uint32_t crm = bits(11, 8), op2 = bits(7, 5);
    if (bits(4, 0) != 31)
        return replaceWithUndefined();

    const auto [domain, type] = barrierScope(crm);
    switch (op2) {
    case 1:
        // DSB with nXS exists only where the low two bits of CRm are 10, so for 2, 6, 10 and 14.
        if (!features.hasXs || (crm & 3) != 2)
            break;
        [[fallthrough]];
    case 4:
        failTransaction(transactionError, "DSB");
        synchronizes = true;
        return emit<&Op::dataSynchronizationBarrier>(domain, type);
    case 2:
        return emit<&Op::clearExclusive>();
    case 3:
        if (features.tmeImplementationType == 0 || crm != 0)
            break;
        emitCheck<&Op::transactionalMemoryCheck>();
        // This has to come before the commit: once committed, a transaction can no longer fail.
        if (features.tmeTcommitFailsTransactions)
            failTransaction(transactionImplementation | (features.tmeImpFailuresCanRetry ? transactionRetry : 0), "TCOMMIT (IMP)");
        return emit<&Op::transactionCommit>();
    case 5:
        result.instructionClass = DecodeResult::MemoryBarrier;
        return emit<&Op::dataMemoryBarrier>(domain, type);
    // What follows an ISB must be fetched anew, so the block ends here and no later instruction is
    // decoded as part of it.
    case 6:
        endBlock();
        return queueInstructionSynchronization();
    case 7:
        if (!features.hasSpeculationBarrier)
            break;
        return expectZero(11, 8);
    }
    replaceWithUndefined();
}

void A64Decoder::decodeLegacyTagBlock()
{
    if (features.memoryTaggingSupportLevel < 2 || features.useMteEac02Encoding || state.exceptionLevel == 0)
        return replaceWithUndefined();
    // Bit 10 is the direction: set for a load of tags, clear for a store.
    loads = bit(10);
    stores = !loads;
    // The overlap is reported to the modifier, but the operation is still queued below.
    if (rt() == baseRegister())
        reportOverlap(UnpredictableDecodeModifier::Rn, UnpredictableDecodeModifier::Rt);
    if (loads)
        emit<&Op::memoryTagLoad>(mte::MemoryTagAccessExtent::Block, rt(), baseRegister(), 0);
    else
        emit<&Op::memoryTagStore>(mte::MemoryTagAccessExtent::Block, false, true, false, rt(), Reg{}, baseRegister(), 0);
}

namespace {

bool isOneOf(SysRegEncoding encoding, std::initializer_list<SysRegEncoding> list)
{
    return std::ranges::any_of(list, [&](const SysRegEncoding &other) { return other.key() == encoding.key(); });
}

// In transactions, software can't read debug registers and most registers of the interrupt controller.
bool isReadRefusedInTransactions(SysRegEncoding encoding)
{
    // op0 2 holds the debug registers. Of op0 3 with CRn 12, only these three registers stay
    // readable.
    constexpr SysRegEncoding hppir0{3, 0, 12, 8, 2}, hppir1{3, 0, 12, 12, 2}, rpr{3, 0, 12, 11, 3};
    return encoding.op0 == 2 || (encoding.op0 == 3 && encoding.crn == 12 && !isOneOf(encoding, {hppir0, hppir1, rpr}));
}

// Parts of the processor state that can't be accessed in Debug state: debuggers use DSPSR for them.
bool isLockedWhileHalted(SysRegEncoding encoding, bool isRead)
{
    constexpr SysRegEncoding spsel{3, 0, 4, 2, 0}, currentEL{3, 0, 4, 2, 2}, uao{3, 0, 4, 2, 4}, nzcv{3, 3, 4, 2, 0}, daif{3, 3, 4, 2, 1}, ssbs{3, 3, 4, 2, 6},
        tco{3, 3, 4, 2, 7};
    // CurrentEL and UAO are locked for reads only; the other five for both directions.
    return isOneOf(encoding, {spsel, nzcv, daif, ssbs, tco}) || (isRead && isOneOf(encoding, {currentEL, uao}));
}

// Maintenance of caches, TLBs and branch records, and address translation, but not DC ZVA and its like.
bool isMaintenance(SysRegEncoding encoding)
{
    // DC ZVA has op1 3 and CRm 4, so it isn't maintenance and may run in a transaction. DC CVAU
    // has op1 3 too, but CRm 11, so it counts as maintenance.
    const bool isOfApplications = encoding.op1 == 3 && encoding.crm <= 4;
    return encoding.op0 == 1 && (encoding.crn == 8 || encoding.crn == 9 || (encoding.crn == 7 && encoding.crm != 7 && !isOfApplications));
}

bool isWriteRefusedInTransactions(SysRegEncoding encoding)
{
    constexpr SysRegEncoding fpcr{3, 3, 4, 4, 0}, fpsr{3, 3, 4, 4, 1}, nzcv{3, 3, 4, 2, 0}, daif{3, 3, 4, 2, 1}, pmr{3, 0, 4, 6, 0}, pmswinc{3, 3, 9, 12, 4};
    // CRn 11 and 15 are set aside for registers defined by the implementation; writes to them
    // aren't refused. The listed registers are the other exceptions among op0 2 and 3.
    const bool isProductsOwn = encoding.op0 == 3 && (encoding.crn == 11 || encoding.crn == 15);
    return isMaintenance(encoding) || (encoding.op0 >= 2 && !isProductsOwn && !isOneOf(encoding, {fpcr, fpsr, nzcv, daif, pmr, pmswinc}));
}

}

void A64Decoder::decodeSystemRegister()
{
    const std::uint32_t op0 = bits(20, 19), op1 = bits(18, 16), crn = bits(15, 12), crm = bits(11, 8), op2 = bits(7, 5);

    // TLB maintenance of everything takes no register.
    const bool tlbi = op0 == 1 && (crn == 8 || (crn == 9 && features.hasXs)) && (crm == 1 || crm == 3 || crm == 7)
        && (op1 == 4 ? op2 == 0 || op2 == 4 || op2 == 6 : (op1 == 0 || op1 == 6) && op2 == 0);
    // With op1 4, op2 may be 0, 4 or 6 (ALLE2, ALLE1 and VMALLS12E1); with op1 0 or 6 it must be 0
    // (VMALLE1 and ALLE3). If such an instruction names a register nevertheless, the policy
    // decides whether it is UNDEFINED or goes on as usual. Both "modifier" and "policy" can be
    // null.
    if (tlbi && bits(4, 0) != 31) {
        if (modifier)
            modifier->recordCase(UnpredictableDecodeModifier::ExpectedNoRegister);
        if (policy && policy->tlbiInvalidXtBehavesAsUndef())
            return replaceWithUndefined();
    }

    const SysRegEncoding encoding{op0, op1, crn, crm, op2};
    const std::uint32_t key = encoding.key();
    if (state.debugState && isLockedWhileHalted(encoding, bit(21)))
        return replaceWithUndefined();
    constexpr SysRegEncoding pan{3, 0, 4, 2, 3}, uao{3, 0, 4, 2, 4}, allint{3, 0, 4, 3, 0}, daif{3, 3, 4, 2, 1}, pmr{3, 0, 4, 6, 0};
    // Writes to these five registers can change interrupt masks or access permissions, which later
    // instructions must observe. Reads synchronize only if the state asks for it after accesses.
    synchronizes = state.stopsAfterAccesses || (!bit(21) && isOneOf(encoding, {pan, uao, allint, daif, pmr}));
    if (bit(21) ? isReadRefusedInTransactions(encoding) : isWriteRefusedInTransactions(encoding))
        failTransaction(transactionError, "MRS/MSR");
    if (bit(21)) {
        // Rt and the packed key describe the access to both the check and the operation. The check
        // goes first, so that a trapped access has no effect.
        emitCheck<&Op::systemRegisterReadCheck>(rt(), key, ops.epilogue.entryLabel());
        emit<&Op::systemRegisterRead>(rt(), key);
    } else {
        emitCheck<&Op::systemRegisterWriteCheck>(rt(), key, ops.epilogue.entryLabel());
        emit<&Op::systemRegisterWrite>(rt(), key);
    }
}

void A64Decoder::decodeHint()
{
    using Key = PointerAuthentication::WhichKey;
    // CRm and op2 together, so the number ranges from 0 to 127.
    const std::uint32_t hint = bits(11, 5);
    // In the hints for pointer authentication, bit 1 chooses key B, bit 2 authenticates instead of
    // adding a code, and from 24 on bit 0 takes SP as modifier. AUTIASP is 29, binary 11101:
    // authenticate, key A, SP.
    const auto key = hint & 2 ? Key::InstructionB : Key::InstructionA;
    constexpr std::uint32_t failedAuthentication = 0x72000000;

    // All other hints do nothing.
    switch (hint) {
    case 1: return emit<&Op::yield>();
    case 2: return decodeWaitForEvent(false);
    case 3: return decodeWaitForInterrupt(false);
    case 4: return emit<&Op::sendEvent>();
    case 5:
        // Without the feature, the hint is a NOP and not UNDEFINED.
        if (features.hasSevl)
            emit<&Op::sendEventLocal>();
        return;
    case 16:
        if (features.rasVersion == 0)
            return;
        failTransaction(transactionError, "ESB");
        synchronizes = true; // pending errors that aren't masked are taken now
        return emit<&Op::errorSynchronizationBarrier>();
    case 17:
        if (features.hasStatisticalProfiling())
            emit<&Op::profilingSynchronizationBarrier>();
        else if (state.debugState && policy)
            policy->warnings.note(UnpredictableWarning::ProfilingBarrierInDebugState);
        return;
    case 18:
        if (features.hasSelfHostedTraceExtension)
            emit<&Op::traceSynchronizationBarrier>();
        return;
    }
    // Programs built with these hints must also run on cores without pointer authentication, so
    // they do nothing there.
    if (!features.hasPointerAuthentication)
        return;
    const bool authenticates = hint & 4;
    const auto protect = [&](Reg pointer, Reg modifierRegister) {
        if (authenticates)
            emit<&Op::authenticatePointer>(pointer, pointer, modifierRegister, key, false, failedAuthentication | key);
        else
            emit<&Op::addPointerAuthCode>(pointer, pointer, modifierRegister, key);
    };
    switch (hint) {
    // XPACLRI works on X30 only and strips an instruction pointer, which the false says.
    case 7: return emit<&Op::stripPointerAuthCode>(general(30), false);
    case 8: case 10: case 12: case 14: return protect(general(17), general(16));
    case 24: case 26: case 28: case 30: return protect(general(30), Reg{});
    case 25: case 27: case 29: case 31: return protect(general(30), Reg{guest::sp});
    }
}

void A64Decoder::decodeWaitForEvent(bool withTimeout)
{
    if (ignoresWait())
        return;
    // Whether WFE fails a transaction depends on the core, unlike WFI, which fails it whenever the
    // wait isn't ignored.
    if (features.tmeWfeFailsTransactions)
        failTransaction(transactionImplementation | (features.tmeImpFailuresCanRetry ? transactionRetry : 0),
            withTimeout ? "WFET (IMP)" : "WFE (IMP)");
    if (withTimeout)
        emit<&Op::waitForEventWithTimeout>(rt(), waitWithTimeoutSyndrome(true));
    else
        emit<&Op::waitForEvent>(waitSyndrome(true));
    synchronizes = true;
}

void A64Decoder::decodeWaitForInterrupt(bool withTimeout)
{
    if (ignoresWait())
        return;
    failTransaction(transactionError, withTimeout ? "WFIT (IMP)" : "WFI (IMP)");
    if (withTimeout)
        emit<&Op::waitForInterruptWithTimeout>(rt(), waitWithTimeoutSyndrome(false));
    else
        emit<&Op::waitForInterrupt>(waitSyndrome(false));
    synchronizes = true;
}

// Adds to the plain syndrome that there is a timeout and that the register number is valid, and
// puts the number at bit 5. With X3 this adds 2 | 4 | 3 << 5 = 0x66.
std::uint32_t A64Decoder::waitWithTimeoutSyndrome(bool isWfe) const
{
    constexpr std::uint32_t withTimeout = 2, registerValid = 4;
    return waitSyndrome(isWfe) | withTimeout | registerValid | bits(4, 0) << 5;
}
