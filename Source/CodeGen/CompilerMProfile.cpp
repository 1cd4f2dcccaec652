#include "CodeGen/Compiler.h"

#include "Core/StateM/BranchCacheM.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/VectorUnit.h"
#include "Translator/TranslationHolder.h"

// Writes the code of instructions and checks that only the M profile has: branches that end exceptions, divisions by zero that trap, stack
// limits, security states, and the loops and signed addresses of version 8.1.

using namespace x64;

static void QUORIN_HOST_CALL branchToGuardedCode(CoreState *core, std::uint32_t target)
{
    static_cast<CoreStateM *>(core)->branchToGuardedCode(target);
}

bool Compiler::isMProfile() const
{
    return state.features.profile == CoreFeatures::MProfile;
}

// Writes an indirect branch. Besides the address of code, the register can have a special value that ends an exception, or returns from a
// function of the other security state.
void Compiler::branchToRegisterM()
{
    constexpr std::int32_t firstReturnCode = -0x10000000;
    constexpr std::uint32_t branchMask = 0xFF00, branch = 0x4700, returnMask = 0xF8, returnWord = 14 << 3;
    const bool isReturn = (currentOpcode & returnMask) == returnWord;
    if (state.features.mProfile.signsReturnAddresses && currentSize == 2 && (currentOpcode & branchMask) == branch && !isReturn) {
        CGLabel isGuarded;
        code.cmp(variable(&static_cast<CoreStateM &>(state).guardsCode), 0);
        code.jump(HostCondition::NotEqual, isGuarded);
        cold.bind(isGuarded);
        raise(cold, ::branchToGuardedCode, r12d);
    }
    CGLabel special;
    code.test(r12d, 1);
    code.jump(HostCondition::Zero, special);
    code.cmp(r12d, firstReturnCode);
    code.jump(HostCondition::AboveOrEqual, special);
    cold.bind(special);
    changeLevel(cold, hostRoutine<&CoreStateM::branchSpecially>, r12d);
    code.and_(r12d, ~1);
    code.jump(singleInstruction ? stubs.leave : stubs.proceed);
}

void Compiler::checkDivisor(Reg rm)
{
    CGLabel isZero, divide;
    load(ecx, rm);
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, isZero);
    code.bind(divide);

    cold.bind(isZero);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&CoreState::trapsDivisionByZero>, core());
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, divide);
    raise(cold, hostRoutine<&CoreState::raiseDivideByZero>, currentSize);
}

void Compiler::prepareFloatingPoint(std::uint32_t accessMask)
{
    const auto wasKnown = known;
    CGLabel look, ready;
    state.emitTestAccessTrapBits(code, accessMask | FloatingPointState::contextCheck);
    code.jump(HostCondition::NotZero, look);
    code.bind(ready);

    cold.bind(look);
    cold.mov(r12d, ecx);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&CoreStateM::prepareFloatingPoint>, core(), r12d);
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, ready);
    raise(cold, hostRoutine<&CoreState::raiseFPAccessTrap>, currentSize, ecx, 0u);
    known = wasKnown; // still true if no exception is raised
}

void Compiler::moveFloatingPointContext(bool isLoad, Reg rn)
{
    load(r12d, rn);
    storePosition(code, currentPc);
    code.callHost(hostRoutine<&CoreStateM::moveFloatingPointContext>, static_cast<CoreStateM *>(&state), isLoad, r12d);
    code.mov(ecx, eax);
    state.emitLoadSchedulerWords(code, isA64());
    CGLabel fails;
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, fails);
    cold.bind(fails);
    raise(cold, hostRoutine<&CoreState::raiseFPAccessTrap>, currentSize, ecx, 0u);
}

void Compiler::externalCoprocessor()
{
    raise(code, hostRoutine<&CoreStateM::callCoprocessor>, currentSize);
}

void Compiler::readSpecialRegister(Reg rd, std::uint32_t number)
{
    CGLabel ask;
    forget();
    const std::int32_t debt = code.debt();
    if (static_cast<CoreStateM &>(state).emitQuietRead(code, ecx, number, ask))
        callCoreAside(ask, debt, hostRoutine<&CoreStateM::readSpecialRegister>, number);
    else
        callCore(hostRoutine<&CoreStateM::readSpecialRegister>, number);
    store(rd, ecx);
}

void Compiler::writeSpecialRegister(Reg rn, std::uint32_t selector)
{
    constexpr std::uint32_t foreignStackPointer = 0x98;
    load(r12d, rn);
    callCore(hostRoutine<&CoreStateM::writeSpecialRegister>, selector, r12d);
    if ((selector & 0xFF) != foreignStackPointer)
        return;
    CGLabel isBelow;
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, isBelow);
    cold.bind(isBelow);
    raise(cold, hostRoutine<&CoreStateM::raiseStackOverflow>);
}

void Compiler::changeInterruptMasks(bool disable, std::uint32_t masks)
{
    callCore(hostRoutine<&CoreStateM::changeInterruptMasks>, disable, masks);
}

// --- Version 8

void Compiler::refuseBelowStackLimit(HostRegister newStackPointer)
{
    CGLabel isBelow, goOn;
    const bool isOptional = currentSize == 4 && MProfileSettings::limitedLoad(currentOpcode);
    code.cmp(newStackPointer, variable(&state.stackLimit));
    code.jump(HostCondition::Below, isBelow);
    if (isOptional)
        code.bind(goOn);
    cold.bind(isBelow);
    if (isOptional) {
        storePosition(cold, currentPc);
        cold.callHost(hostRoutine<&CoreStateM::isLoadLimited>, static_cast<CoreStateM *>(&state), currentOpcode);
        cold.mov(ecx, eax);
        state.emitLoadSchedulerWords(cold, isA64());
        cold.test(ecx, ecx);
        cold.jump(HostCondition::Zero, goOn);
    }
    raise(cold, hostRoutine<&CoreStateM::raiseStackOverflow>);
}

// If an exclusive or acquiring load writes SP, checks its value, in rcx, against the stack limit.
void Compiler::checkLoadedStackPointer(Reg rt)
{
    if (!guest::isStackPointer(rt.id) || !state.features.hasStackLimits())
        return;
    code.mov(bufferedValue(), rcx);
    refuseBelowStackLimit(ecx);
    code.mov(rcx, bufferedValue());
}

// Notes that Non-secure code ends here without a branch: at a gateway to the Secure state, the core must know whether software has branched
// there. The security of memory changes only at multiples of 32 bytes, and within a page of guest code only where each instruction is
// translated alone.
void Compiler::noteStraightEnd(CodeGen &to)
{
    constexpr std::uint32_t granule = 32, barrier = 0xF3BF8F60;
    const auto end = static_cast<std::uint32_t>(nextPc());
    if (!state.features.hasMProfileSecurity() || end % granule || (!singleInstruction && TranslationHolder::pageOf(end) == TranslationHolder::pageOf(currentPc)))
        return;
    auto &core = static_cast<CoreStateM &>(state);
    if (core.getSecurityState() != msecurity::NonSecure)
        return;
    const auto kind = (currentOpcode & ~15u) == barrier ? MProfileSettings::BehindBarrier
        : currentSize == 4 ? MProfileSettings::BehindTwoHalfwords : MProfileSettings::Always;
    to.mov(variable(&core.straightEnd), end | kind);
}

void Compiler::checkStackLimit(std::int32_t offset)
{
    load(ecx, {guest::r13});
    code.add(ecx, offset);
    refuseBelowStackLimit(ecx);
}

void Compiler::secureGateway()
{
    raise(code, hostRoutine<&CoreStateM::secureGateway>);
}

void Compiler::invalidEntry()
{
    raise(code, hostRoutine<&CoreStateM::raiseInvalidEntry>);
}

void Compiler::branchToState(bool link, Reg target)
{
    endItBlock();
    load(guestPc.as(4), target);
    const bool isReturn = !link && target.id == guest::r14;
    traceBranch(guestPc, CoreState::IsIndirectBranch | (isReturn ? CoreState::IsReturnBranch : 0u) | (link ? CoreState::IsBranchWithLink : 0u));
    raise(code, hostRoutine<&CoreStateM::branchToState>, guestPc.as(4), link ? static_cast<std::uint32_t>(nextPc()) | 1 : 0u, isReturn);
}

void Compiler::testTarget(Reg rd, Reg rn, std::uint32_t options)
{
    load(r12d, rn);
    callCore(hostRoutine<&CoreStateM::testTarget>, r12d, options);
    store(rd, ecx);
}

// --- Version 8.1

// Raises an exception if a vector instruction has stopped: the reason is in ecx, 0 if it has finished.
void Compiler::raiseIfStopped()
{
    CGLabel stops;
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, stops);
    cold.bind(stops);
    raise(cold, hostRoutine<&CoreState::raiseFPAccessTrap>, currentSize, ecx, 0u);
}

void Compiler::moveVectorStatus(std::uint32_t word)
{
    callUnit(hostRoutine<&CoreStateM::moveVectorStatus>, static_cast<CoreStateM *>(&state), word);
    raiseIfStopped();
    countEvent(word & 1 << 20 ? CountedEvent::Load : CountedEvent::Store);
}

void Compiler::clearSecureFloatingPoint(std::uint32_t word)
{
    callUnit(hostRoutine<&CoreStateM::clearSecureFloatingPoint>, static_cast<CoreStateM *>(&state), word);
    raiseIfStopped();
}

void Compiler::shiftLong(std::uint32_t encoding, std::uint32_t word)
{
    callUnit(hostRoutine<&CoreStateM::shiftLong>, static_cast<CoreStateM *>(&state), encoding, word);
}

void Compiler::readVectorStatus(Reg rt, std::uint32_t number)
{
    callUnit(hostRoutine<&CoreStateM::readVectorStatus>, static_cast<CoreStateM *>(&state), number);
    store(rt, ecx);
}

void Compiler::writeVectorStatus(std::uint32_t number, Reg rt)
{
    load(r12d, rt);
    callUnit(hostRoutine<&CoreStateM::writeVectorStatus>, static_cast<CoreStateM *>(&state), number, r12d);
}

void Compiler::setLoopTail(std::uint32_t size)
{
    callUnit(hostRoutine<&VectorUnit::setLoopTail>, static_cast<CoreStateM &>(state).vectors.get(), size);
}

// Raises an exception if FPSCR.LTPSIZE asks for tail predication, which this loop instruction doesn't have. In an exception handler that
// hasn't used floating point yet, LTPSIZE is that of the interrupted program, and doesn't count.
void Compiler::checkNoLoopTail()
{
    if (!state.features.mProfile.vectorLevel)
        return;
    CGLabel look, goOn;
    code.mov(ecx, variable(&state.fpscrControl));
    code.and_(ecx, VectorUnit::TailMask);
    code.cmp(ecx, VectorUnit::NoTail);
    code.jump(HostCondition::NotEqual, look);
    code.bind(goOn);

    cold.bind(look);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&CoreStateM::isFloatingPointActive>, static_cast<const CoreStateM *>(&state));
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, 0xFF);
    cold.jump(HostCondition::Zero, goOn);
    raise(cold, hostRoutine<&CoreState::raiseIllegalState>, currentSize);
}

void Compiler::endLoop(bool hasTail, std::int32_t offset)
{
    countEvent(CountedEvent::LoopEnd);
    if (!hasTail)
        checkNoLoopTail();
    askBranchCache(offset, true);
    if (hasTail)
        return endLoopWithTail(offset);
    CGLabel finished;
    const std::uint64_t target = targetOf(offset);
    load(ecx, {guest::r14});
    code.sub(ecx, 1);
    code.jump(HostCondition::BelowOrEqual, finished);
    store({guest::r14}, ecx);
    traceBranch(target, CoreState::IsConditionalBranch);
    branchTo(target);
    code.bind(finished);
}

void Compiler::endEndlessLoop(std::int32_t offset)
{
    askBranchCache(offset, false);
    branchImmediate(false, offset);
}

// If the branch cache knows the loop, the instruction at the loop's end takes no time, unless it is all that the loop has.
void Compiler::askBranchCache(std::int32_t offset, bool isCounted)
{
    BranchCacheM *const cache = static_cast<CoreStateM &>(state).branches.get();
    CGLabel isUsed, isUnknown, goOn;
    const bool isTraced = cache->isTraced();
    if (!isTraced) {
        code.cmp(variable(&cache->isAllowed), 0);
        code.jump(HostCondition::NotEqual, isUsed);
    } else {
        code.jump(isUsed);
    }
    code.bind(goOn);

    cold.bind(isUsed);
    if (!isTraced) {
        cold.cmp(variable(&cache->knownLoopEnd), static_cast<std::uint32_t>(currentPc));
        cold.jump(HostCondition::NotEqual, isUnknown);
        if (targetOf(offset) != currentPc)
            cold.add(tickBudget, 1);
        cold.jump(goOn);
        cold.bind(isUnknown);
    }
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&BranchCacheM::noteLoopEnd>, cache, static_cast<std::uint32_t>(targetOf(offset)), std::uint32_t{isCounted});
    cold.mov(rcx, rax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.add(tickBudget, rcx);
    cold.jump(goOn);
}

// Passes an instruction that announces a branch (BF) to the branch cache. If the code at the branch point has to be translated again, with
// a breakpoint, the run loop looks for it.
void Compiler::announceBranch(std::uint32_t word)
{
    CGLabel isNew;
    callUnit(hostRoutine<&BranchCacheM::announce>, static_cast<CoreStateM &>(state).branches.get(), word);
    code.test(ecx, ecx);
    code.jump(HostCondition::NotZero, isNew);
    cold.bind(isNew);
    leaveAt(cold, nextPc());
}

void Compiler::reportLoopStart(Reg count, bool canSkip)
{
    BranchCacheM *const cache = static_cast<CoreStateM &>(state).branches.get();
    if (!cache->tracesInstructions())
        return;
    load(r12d, count);
    callUnit(hostRoutine<&BranchCacheM::beginLoop>, cache, r12d, std::uint32_t{canSkip});
}

void Compiler::reportUnpredictable(std::uint32_t word)
{
    VectorUnit *const unit = static_cast<CoreStateM &>(state).vectors.get();
    if (unit && unit->isTraced())
        callUnit(hostRoutine<&VectorUnit::reportUnpredictable>, unit, word);
}

// The loop goes on while LR has more than the elements of one vector. In other cases VectorUnit decides: in the last iteration, and when
// elementsNeeded is 0 (no tail predication) or more than LR can have.
void Compiler::endLoopWithTail(std::int32_t offset)
{
    VectorUnit *const unit = static_cast<CoreStateM &>(state).vectors.get();
    CGLabel special, decided;
    load(ecx, {guest::r14});
    code.mov(rax, variable(&unit->elementsNeeded));
    code.test(rax, rax);
    code.jump(HostCondition::Zero, special);
    code.sub(rcx, rax);
    code.jump(HostCondition::BelowOrEqual, special);
    store({guest::r14}, ecx);
    code.mov(ecx, 1);
    code.bind(decided);
    code.test(ecx, ecx);
    branchIf(HostCondition::NotZero, true, offset);

    cold.bind(special);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&VectorUnit::endLoop>, unit);
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.jump(decided);
}

// The call finds all registers in the core state.
void Compiler::signAddress(Reg rd, Reg address, Reg modifier)
{
    callUnit(hostRoutine<&CoreStateM::signAddress>, static_cast<CoreStateM *>(&state), registerWord(address), registerWord(modifier), registerWord(rd));
    store(rd, ecx);
}

void Compiler::checkSignature(Reg signature, Reg address, Reg modifier)
{
    CGLabel isWrong;
    callUnit(hostRoutine<&CoreStateM::isSignatureRight>, static_cast<CoreStateM *>(&state), registerWord(address), registerWord(modifier), registerWord(signature));
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, isWrong);
    cold.bind(isWrong);
    raise(cold, hostRoutine<&CoreState::raiseIllegalState>, currentSize);
}
