#include "CodeGen/Compiler.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/DovoriaUnit.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreFeatures.h"
#include "Memory/DataSide/MemoryAccessInterface.h"

#include <algorithm>

// Status, exception returns and system registers of AArch32.

using namespace x64;

namespace {

constexpr std::uint32_t anyRefusal = 0xFFE; // of an access to a system register

// What RFE and SRS transfer lies at the base or above, in this order: an address, then a status.
constexpr std::int32_t offsetOfReturnState(bool before, bool increment)
{
    return increment ? 4 * before : 4 * !before - 8;
}

constexpr std::int32_t returnStateSize = 8;

} // namespace

// --- Status registers

void Compiler::raiseUndefinedUnlessAllowed()
{
    CGLabel refused;
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreStateTran::raiseUndefinedInstruction>, currentSize);
}

void Compiler::checkBankedRegister(std::uint32_t selector)
{
    callCore(hostRoutine<&CoreStateAR::isBankedRegisterAllowed>, selector);
    refuseUnlessAllowed(selector);
}

void Compiler::refuseUnlessAllowed(std::uint32_t selector)
{
    CGLabel refused;
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreStateAR::refuseBankedRegister>, selector, currentSize);
}

void Compiler::readStatusRegister(Reg rd, std::uint32_t selector)
{
    load(r12d, rd);
    callCore(hostRoutine<&CoreStateAR::readStatusRegister>, selector, r12d);
    store(rd, ecx);
}

void Compiler::writeStatusRegister(Reg rn, std::uint32_t selector)
{
    load(r12d, rn);
    callCore(hostRoutine<&CoreStateAR::writeStatusRegister>, r12d, selector);
}

void Compiler::writeStatusRegisterImmediate(std::uint32_t value, std::uint32_t selector)
{
    callCore(hostRoutine<&CoreStateAR::writeStatusRegister>, value, selector);
}

void Compiler::changeProcessorState(std::uint32_t value, std::uint32_t mask)
{
    callCore(hostRoutine<&CoreStateAR::changeProcessorState>, value, mask);
}

void Compiler::checkSetEndianness()
{
    constexpr std::uint32_t disabled = 1 << 8; // SCTLR.SED
    CGLabel refused;
    code.test(variable(&ruvel().currentSctlr.low), disabled);
    code.jump(HostCondition::NotZero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreStateTran::raiseUndefinedInstruction>, currentSize);
}

// --- Return states in memory

void Compiler::returnFromException(bool before, bool increment, Reg rn, bool writeback)
{
    const std::int32_t offset = offsetOfReturnState(before, increment);
    const HostMemory address = variable(reinterpret_cast<std::uint32_t *>(state.transferBuffer));
    HostMemory status = address;
    status.displacement += 4;

    CGLabel abort;
    load(r12d, rn);
    code.add(r12d, offset);
    checkOrderedAlignment({.size = 2}, false, abort);
    beginAccess(CoreStateTran::IsLoad, 4, 2);
    code.mov(rcx, state.transferBuffer);
    dataSide.emitReadElements(4, 2, DataAccessKind::Normal, code, abort, 0, false);
    reportAccess();
    if (writeback) {
        code.add(r12d, (increment ? returnStateSize : -returnStateSize) - offset);
        store(rn, r12d);
    }
    changeLevel(code, hostRoutine<&CoreStateAR::exceptionReturn32To>, address, status);
    abortAt(abort);
}

void Compiler::storeReturnState(bool before, bool increment, std::uint32_t mode, bool writeback)
{
    const std::int32_t offset = offsetOfReturnState(before, increment);
    auto *const words = reinterpret_cast<std::uint32_t *>(state.transferBuffer);

    CGLabel abort;
    constexpr std::uint32_t monitorMode = 22, stackPointerOfMonitor = 13 << 8 | 1 << 5 | 1 << 4;
    callCore(hostRoutine<&CoreStateAR::beginReturnState>, mode, words);
    if (mode == monitorMode)
        refuseUnlessAllowed(stackPointerOfMonitor);
    else
        raiseUndefinedUnlessAllowed();
    code.mov(r12d, variable(words + 2));
    code.add(r12d, offset);
    checkOrderedAlignment({.size = 2}, true, abort);
    beginAccess(CoreStateTran::IsStore, 4, 2);
    code.mov(rcx, words);
    dataSide.emitWriteElements(4, 2, DataAccessKind::Normal, code, abort, 0);
    reportAccess();
    if (writeback) {
        code.add(r12d, (increment ? returnStateSize : -returnStateSize) - offset);
        callCore(hostRoutine<&CoreStateAR::writeStackPointerOfMode>, r12d, mode);
    }
    abortAt(abort);
}

// --- System registers. The core's coprocessors check each access themselves.

template <class Result, class... Parameters, class... Arguments>
void Compiler::accessCoprocessor(Result(QUORIN_HOST_CALL *routine)(Cp15Registers *, Parameters...), std::uint32_t syndrome, CGLabel &ignored, const Arguments &...arguments)
{
    storePosition(code, currentPc);
    code.callHost(routine, static_cast<Cp15Registers *>(state.sysCoproc), arguments...);
    code.mov(ecx, eax);
    state.emitLoadSchedulerWords(code, isA64());
    handleOutcome(anyRefusal, syndrome, ignored);
}

void Compiler::moveFromCoprocessor(std::uint32_t instruction, Reg rt, std::uint32_t syndrome)
{
    auto *const value = reinterpret_cast<std::uint32_t *>(state.transferBuffer);
    CGLabel ignored;
    accessCoprocessor(hostRoutine<&Cp15Registers::readCP15>, syndrome, ignored, instruction, value);
    code.mov(ecx, variable(value));
    if (guest::isProgramCounter(rt.id))
        state.emitStoreNZCV(code, ecx);
    else
        store(rt, ecx);
    code.bind(ignored);
}

static bool isForFloatingPointUnit(std::uint32_t instruction)
{
    const std::uint32_t group = instruction >> 24 & 15;
    return instruction >> 28 != 15 && group >= 12 && group <= 14 && (instruction >> 8 & 14) == 10;
}

// Only the oldest unit tells of what it doesn't do.
void Compiler::traceRefusal(CodeGen &to)
{
    DovoriaUnit *const unit = state.features.floatingPointVersion == 2 && isForFloatingPointUnit(currentOpcode) ? ruvel().find<DovoriaUnit>() : nullptr;
    if (!unit || !unit->isTraced())
        return;
    state.emitStoreSchedulerWords(to, isA64());
    to.callHost(hostRoutine<&DovoriaUnit::traceRefusal>, unit, currentOpcode);
    state.emitLoadSchedulerWords(to, isA64());
}

void Compiler::moveToCoprocessor(std::uint32_t instruction, Reg rt, std::uint32_t syndrome)
{
    if (isForFloatingPointUnit(instruction)) {
        constexpr std::uint32_t kind = 0x0F000010, calculation = 0x0E000000;
        DovoriaUnit *const unit = ruvel().find<DovoriaUnit>();
        const bool calculates = (instruction & kind) == calculation;
        if (!calculates && !unit->isTraced())
            return;
        state.emitStoreSchedulerWords(code, isA64());
        if (calculates)
            code.callHost(hostRoutine<&DovoriaUnit::calculate>, unit, instruction);
        else
            code.callHost(hostRoutine<&DovoriaUnit::traceTransfer>, unit, instruction);
        state.emitLoadSchedulerWords(code, isA64());
        known.allowedAccess = 0; // What it leaves to software denies the next instruction.
        return;
    }
    CGLabel ignored;
    load(r12d, rt);
    accessCoprocessor(hostRoutine<&Cp15Registers::writeCP15>, syndrome, ignored, instruction, r12d);
    constexpr Cp15Encoding contextId{13, 0, 0, 1}, tables[] = {{2, 0, 0, 0}, {2, 0, 0, 1}};
    const unsigned written = Cp15Encoding::fromInstruction(instruction).index();
    if (written == contextId.index())
        countEvent(CountedEvent::ContextIdWrite);
    if (std::ranges::find(tables, written, &Cp15Encoding::index) != std::end(tables))
        reportExecution(CoreTrace::TtbrWrite);
    code.bind(ignored);
}

void Compiler::checkMoveToCoprocessor(std::uint32_t instruction, std::uint32_t syndrome)
{
    CGLabel ignored;
    accessCoprocessor(hostRoutine<&Cp15Registers::checkWriteCP15>, syndrome, ignored, instruction);
    code.bind(ignored);
}

void Compiler::moveFromCoprocessorPair(std::uint32_t instruction, Reg rt, Reg rt2, std::uint32_t syndrome)
{
    auto *const value = reinterpret_cast<std::uint64_t *>(state.transferBuffer);
    CGLabel ignored;
    accessCoprocessor(hostRoutine<&Cp15Registers::readCP15_64>, syndrome, ignored, instruction, value);
    code.mov(rcx, variable(value));
    store(rt, ecx);
    code.mov(rcx, variable(value));
    code.shr(rcx, 32);
    store(rt2, ecx);
    code.bind(ignored);
}

void Compiler::moveToCoprocessorPair(std::uint32_t instruction, Reg rt, Reg rt2, std::uint32_t syndrome)
{
    CGLabel ignored;
    load(r12d, rt2);
    code.shl(r12, 32);
    load(ecx, rt);
    code.or_(r12, rcx);
    accessCoprocessor(hostRoutine<&Cp15Registers::writeCP15_64>, syndrome, ignored, instruction, r12);
    constexpr Cp15Encoding64 tables[] = {{0, 2}, {1, 2}, {4, 2}}; // TTBR0, TTBR1, HTTBR
    if (std::ranges::find(tables, Cp15Encoding64::fromInstruction(instruction).index(), &Cp15Encoding64::index) != std::end(tables))
        reportExecution(CoreTrace::TtbrWrite);
    code.bind(ignored);
}
