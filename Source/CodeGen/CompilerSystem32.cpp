#include "CodeGen/Compiler.h"

#include "Core/State/CoreWarnings.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/StateRuvel/DovoriaUnit.h"
#include "Core/StateRuvel/SpecialRegisters.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Features/CoreFeatures.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/DataSide/AccessCode.h"

#include <algorithm>

// Writes host code for AArch32 instructions on status registers and system registers, and for RFE and SRS.

using namespace x64;

namespace {

constexpr std::uint32_t anyRefusal = 0xFFE; // a bit for each outcome that refuses an access to a system register

// The distance from the base register's address to the two words that RFE and SRS transfer: the return address, then the status
constexpr std::int32_t offsetOfReturnState(bool before, bool increment)
{
    return increment ? 4 * before : 4 * !before - 8;
}

constexpr std::int32_t returnStateSize = 8;

// --- What the instructions do to status registers and registers of other modes

constexpr std::uint32_t selectsSpsr = 1 << 12, selectsBankedRegister = 1 << 5;
// executionStatus: IT, T and IL, which MSR and CPS don't write. hiddenStatus: these and J, which MRS doesn't read.
constexpr std::uint32_t executionStatus = 0x0610FC20, hiddenStatus = executionStatus | 1u << 24;

RegisterRecord &selectedRegister(CoreStateRuvel &core, std::uint32_t selector)
{
    const std::uint32_t sysm = (selector & 1 << 4) | (selector >> 8 & 15);
    return core.banked.record(BankedRegisters::identifierOf(selector & selectsSpsr, sysm));
}

constexpr bool isCurrentStatus(std::uint32_t selector) { return !(selector & (selectsSpsr | selectsBankedRegister)); }

// The bytes that an MSR names.
constexpr std::uint32_t fieldMask(std::uint32_t selector)
{
    std::uint32_t mask = 0;
    for (unsigned byte = 0; byte < 4; ++byte)
        mask |= selector >> (8 + byte) & 1 ? 0xFFu << 8 * byte : 0;
    return mask;
}

// On some cores, a refused access reaches the current mode's register of the same number instead. Null for none.
std::uint32_t *findSubstitute(CoreStateRuvel &core, std::uint32_t selector, bool isRead)
{
    const RegisterRecord &reg = selectedRegister(core, selector);
    if (reg.bank == RegisterBank::None)
        return isRead && !(selector & selectsSpsr) ? core.banked.record(UserMode, 8).storage : nullptr;
    if (selector & selectsSpsr)
        return core.hasSpsr() ? &core.banked.spsr : nullptr;
    return reg.number == BankedRegisters::elrHypNumber ? &core.r[14] : &core.r[reg.number];
}

enum class BankedAccess { Allowed, Ignored, Undefined, Trapped };

bool isInUse(const CoreStateRuvel &core, const RegisterRecord &reg)
{
    return (reg.storage >= core.r && reg.storage < core.r + 15) || reg.storage == &core.banked.spsr;
}

// Whether an instruction may access a banked register by its name. The current mode's registers can't be named, those of Monitor mode only
// at EL3, and those of Hyp mode only in Monitor mode, except for ELR_hyp. What happens to other accesses is partly the core's choice.
BankedAccess judgeBankedAccess(CoreStateRuvel &core, std::uint32_t selector)
{
    using enum BankedAccess;
    const CoreFeatures &features = core.features;
    const RegisterRecord &reg = selectedRegister(core, selector);
    const std::uint32_t mode = core.getCurrentMode();
    if (core.exceptionLevel == 0 || reg.bank == RegisterBank::None)
        return Undefined;
    if (reg.bank == RegisterBank::Monitor && core.exceptionLevel < 3)
        return core.exceptionLevel == 1 && !core.nonSecure && features.hasEL3 ? Trapped : Undefined;
    // A register of the current mode: such an access is UNDEFINED, or reaches it all the same.
    if (isInUse(core, reg))
        return features.bankedRegistersInUseAreUndefined || features.refusedBankedRegister == CoreFeatures::ChangesNothing ? Undefined : Allowed;
    if (reg.bank == RegisterBank::Hyp && mode != MonitorMode && !(mode == HypMode && reg.number == BankedRegisters::elrHypNumber))
        return features.bankedRegistersOfHypAreUndefined ? Undefined : Ignored;
    return Allowed;
}

std::uint32_t QUORIN_HOST_CALL isBankedRegisterAllowed(CoreStateRuvel *core, std::uint32_t selector)
{
    BankedAccess access = judgeBankedAccess(*core, selector);
    if (selectedRegister(*core, selector).bank == RegisterBank::None && core->unpredictablePolicy && core->unpredictablePolicy->readsAbsentBankedRegisters())
        access = BankedAccess::Ignored;
    if (access == BankedAccess::Undefined && core->features.refusedBankedRegister != CoreFeatures::ByArchitecture)
        access = BankedAccess::Ignored;
    if (access == BankedAccess::Undefined || access == BankedAccess::Ignored || (access == BankedAccess::Allowed && isInUse(*core, selectedRegister(*core, selector))))
        warn(*core, UnpredictableWarning::BankedRegisterAccess, (selector & selectsSpsr) != 0, (selector & 1 << 4) | (selector >> 8 & 15));
    return access == BankedAccess::Allowed || access == BankedAccess::Ignored;
}

// Secure software at EL1 that accesses a register of Monitor mode traps to a Secure EL2, or else to EL3. Other accesses are UNDEFINED.
void QUORIN_HOST_CALL refuseBankedRegister(CoreStateRuvel *core, std::uint32_t selector, std::uint32_t instructionSize)
{
    constexpr std::uint32_t unknownReason = 1u << 25;
    if (judgeBankedAccess(*core, selector) == BankedAccess::Trapped)
        core->raiseTrapToLevel(core->isEL2Enabled() ? 2 : 3, unknownReason);
    else
        core->raiseUndefinedInstruction(instructionSize);
}

// present: the destination's value, which some cores keep when they refuse the access.
std::uint32_t QUORIN_HOST_CALL readStatus(CoreStateRuvel *core, std::uint32_t selector, std::uint32_t present)
{
    const CoreFeatures &features = core->features;
    if (selector & selectsBankedRegister) {
        if (judgeBankedAccess(*core, selector) == BankedAccess::Allowed)
            return *selectedRegister(*core, selector).storage;
        if (features.refusedBankedRegister != CoreFeatures::IsCurrentModes)
            return features.refusedBankedRegister == CoreFeatures::ChangesNothing ? present : 0;
        const std::uint32_t *const substitute = findSubstitute(*core, selector, true);
        return substitute ? *substitute : 0;
    }
    if (selector & selectsSpsr)
        return core->hasSpsr() ? core->banked.spsr : 0;
    // N, Z, C, V, Q and GE
    const std::uint32_t ofApplications = 0xF80F0000 | features.hasPstateDit << 21 | (features.pstateSsbsType != 0) << 23;
    const std::uint32_t shown = core->exceptionLevel == 0 && features.reports.hidesUnknownStatus ? ofApplications : ~hiddenStatus;
    return core->getCPSR() & shown;
}

void QUORIN_HOST_CALL changeState(CoreStateRuvel *core, std::uint32_t value, std::uint32_t mask)
{
    const std::uint8_t level = core->exceptionLevel;
    core->writeCPSR(value, mask & ~executionStatus);
    // Code is translated for one exception level: the run loop must look for that of the new one.
    if (core->exceptionLevel != level)
        core->runFlags |= RunFlag::LookOnce;
}

void writeCurrentSpsr(CoreStateRuvel &core, std::uint32_t value)
{
    const std::uint32_t before = std::exchange(core.banked.spsr, value);
    core.traces->fire(CoreTrace::Spsr, value, before, core.getCurrentMode(), core.coreNumber);
}

void QUORIN_HOST_CALL writeStatus(CoreStateRuvel *core, std::uint32_t value, std::uint32_t selector)
{
    if (selector & selectsBankedRegister) {
        if (judgeBankedAccess(*core, selector) == BankedAccess::Allowed)
            core->writeBanked(selectedRegister(*core, selector), value);
        else if (core->features.refusedBankedRegister == CoreFeatures::IsCurrentModes)
            if (std::uint32_t *const substitute = findSubstitute(*core, selector, false)) {
                if (substitute == &core->banked.spsr)
                    return writeCurrentSpsr(*core, value);
                *substitute = value;
                core->writtenRegisters[substitute - core->r] = 1;
            }
    } else if (core->hasSpsr()) {
        writeCurrentSpsr(*core, mergeBits(core->banked.spsr, value, fieldMask(selector)));
    }
}

// The mode onto whose stack SRS stores: the one that it names, if the core may use that now. Otherwise the policy for UNPREDICTABLE cases
// may choose another one.
std::uint32_t stackModeFor(const CoreStateRuvel &core, std::uint32_t mode)
{
    if (core.isModeImplemented(mode) && mode != HypMode && (mode != MonitorMode || core.exceptionLevel == 3))
        return mode;
    return core.unpredictablePolicy ? core.unpredictablePolicy->replaceStackMode(mode, core.getCurrentMode()) : std::uint32_t{UnpredictablePolicy::noMode};
}

// Prepares SRS: puts the return address, the SPSR and the mode's stack pointer into "words". Returns 0 if the core refuses the instruction.
std::uint32_t QUORIN_HOST_CALL beginReturnState(CoreStateRuvel *core, std::uint32_t mode, std::uint32_t *words)
{
    const std::uint32_t used = stackModeFor(*core, mode);
    if (used != mode && core->unpredictablePolicy)
        core->unpredictablePolicy->warnings.note(UnpredictableWarning::IllegalReturnStateMode, mode);
    const bool hasSpsr = core->hasSpsr() || (core->unpredictablePolicy && core->unpredictablePolicy->missingSpsr() != UnpredictablePolicy::MissingSpsr::Undefined);
    if (used == UnpredictablePolicy::noMode || !hasSpsr)
        return false;
    words[0] = core->r[14];
    words[1] = core->banked.spsr;
    words[2] = core->banked.read(used, 13);
    return true;
}

void QUORIN_HOST_CALL writeStackPointerOfMode(CoreStateRuvel *core, std::uint32_t value, std::uint32_t mode)
{
    core->writeBanked(core->banked.record(stackModeFor(*core, mode), 13), value);
}

} // namespace

// --- Status registers

void Compiler::raiseUndefinedUnlessAllowed()
{
    CGLabel refused;
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
}

void Compiler::checkBankedRegister(std::uint32_t selector)
{
    callCore(&isBankedRegisterAllowed, selector);
    refuseUnlessAllowed(selector);
}

void Compiler::refuseUnlessAllowed(std::uint32_t selector)
{
    CGLabel refused;
    code.test(ecx, ecx);
    code.jump(HostCondition::Zero, refused);
    cold.bind(refused);
    raise(cold, &refuseBankedRegister, selector, currentSize);
}

void Compiler::readStatusRegister(Reg rd, std::uint32_t selector)
{
    if (isCurrentStatus(selector) && ruvel().exceptionLevel) {
        ruvel().emitLoadCPSR(code, rcx);
        code.and_(ecx, ~hiddenStatus);
        return store(rd, ecx);
    }
    load(r12d, rd);
    callCore(&readStatus, selector, r12d);
    store(rd, ecx);
}

void Compiler::writeStatusRegister(Reg rn, std::uint32_t selector)
{
    load(r12d, rn);
    isCurrentStatus(selector) ? changeStatus(r12d, fieldMask(selector)) : callCore(&writeStatus, r12d, selector);
}

void Compiler::writeStatusRegisterImmediate(std::uint32_t value, std::uint32_t selector)
{
    isCurrentStatus(selector) ? changeStatus(value, fieldMask(selector)) : callCore(&writeStatus, value, selector);
}

void Compiler::changeProcessorState(std::uint32_t value, std::uint32_t mask)
{
    changeStatus(value, mask);
}

// Writes the CPSR. Most writes only mask or unmask interrupts: these need no call.
void Compiler::changeStatus(const HostArgument &value, std::uint32_t mask)
{
    CGLabel more;
    forget();
    const std::int32_t debt = code.debt();
    if (SpecialRegisters(ruvel()).emitQuietMaskWrite(code, value, mask & ~executionStatus, more))
        callCoreAside(more, debt, &changeState, value, mask);
    else
        callCore(&changeState, value, mask);
}

void Compiler::checkSetEndianness()
{
    constexpr std::uint32_t disabled = 1 << Sctlr::SED;
    CGLabel refused;
    code.test(variable(&ruvel().currentSctlr.low), disabled);
    code.jump(HostCondition::NotZero, refused);
    cold.bind(refused);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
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
    beginAccess(CoreState::IsLoad, 4, 2);
    code.mov(rcx, state.transferBuffer);
    accessCode.emitReadElements(4, 2, DataAccessKind::Normal, code, abort, 0, false);
    reportAccess();
    if (writeback) {
        code.add(r12d, (increment ? returnStateSize : -returnStateSize) - offset);
        store(rn, r12d);
    }
    changeLevel(code, hostRoutine<&CoreStateRuvel::exceptionReturn32To>, address, status);
    abortAt(abort);
}

void Compiler::storeReturnState(bool before, bool increment, std::uint32_t mode, bool writeback)
{
    const std::int32_t offset = offsetOfReturnState(before, increment);
    auto *const words = reinterpret_cast<std::uint32_t *>(state.transferBuffer);

    CGLabel abort;
    constexpr std::uint32_t monitorMode = 22, stackPointerOfMonitor = 13 << 8 | 1 << 5 | 1 << 4;
    callCore(&beginReturnState, mode, words);
    if (mode == monitorMode)
        refuseUnlessAllowed(stackPointerOfMonitor);
    else
        raiseUndefinedUnlessAllowed();
    code.mov(r12d, variable(words + 2));
    code.add(r12d, offset);
    checkOrderedAlignment({.size = 2}, true, abort);
    beginAccess(CoreState::IsStore, 4, 2);
    code.mov(rcx, words);
    accessCode.emitWriteElements(4, 2, DataAccessKind::Normal, code, abort, 0);
    reportAccess();
    if (writeback) {
        code.add(r12d, (increment ? returnStateSize : -returnStateSize) - offset);
        callCore(&writeStackPointerOfMode, r12d, mode);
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
    CGLabel ignored, ask, isAllowed, read;
    forget();
    if (!state.sysCoproc->emitQuietReadCP15(code, ecx, instruction, ask))
        code.jump(ask);
    code.bind(read);
    if (guest::isProgramCounter(rt.id))
        state.emitStoreNZCV(code, ecx);
    else
        store(rt, ecx);
    code.bind(ignored);

    // Most reads never come here: code without a call does them, such as those of a kernel's thread register.
    cold.bind(ask);
    storePosition(cold, currentPc);
    cold.callHost(hostRoutine<&Cp15Registers::readCP15>, static_cast<Cp15Registers *>(state.sysCoproc), instruction, value);
    cold.mov(ecx, eax);
    state.emitLoadSchedulerWords(cold, isA64());
    cold.test(ecx, ecx);
    cold.jump(HostCondition::Zero, isAllowed);
    cold.cmp(ecx, AccessOutcome::Ignored);
    cold.jump(HostCondition::Equal, ignored);
    refuseAccess(syndrome);
    cold.bind(isAllowed);
    cold.mov(ecx, variable(value));
    cold.jump(read);
}

static bool isForFloatingPointUnit(std::uint32_t instruction)
{
    const std::uint32_t group = instruction >> 24 & 15;
    return instruction >> 28 != 15 && group >= 12 && group <= 14 && (instruction >> 8 & 14) == 10;
}

// Tells trace tools of an instruction that the floating-point unit refuses. Only units of version 2 report that.
void Compiler::traceRefusal(CodeGen &to)
{
    DovoriaUnit *const unit = state.features.floatingPointVersion == 2 && isForFloatingPointUnit(currentOpcode) ? ruvel().find<DovoriaUnit>() : nullptr;
    if (!unit || !unit->isTraced())
        return;
    state.emitStoreSchedulerWords(to, isA64());
    to.callHost(hostRoutine<&DovoriaUnit::traceRefusal>, unit, currentOpcode);
    state.emitLoadSchedulerWords(to, isA64());
}

void Compiler::calculateWith(DovoriaUnit &unit, std::uint32_t instruction)
{
    const auto calculate = [&](CodeGen &to) {
        state.emitStoreSchedulerWords(to, isA64());
        to.callHost(hostRoutine<&DovoriaUnit::calculate>, &unit, instruction);
        state.emitLoadSchedulerWords(to, isA64());
    };
    const DovoriaUnit::OrdinaryRoutine ordinary = unit.isTraced() || isFpTraced() ? nullptr : DovoriaUnit::findOrdinaryRoutine(instruction);
    if (!ordinary)
        return calculate(code);
    CGLabel isHard, done;
    code.callHost(ordinary, &ruvel(), instruction);
    code.test(eax, eax);
    code.jump(HostCondition::NotZero, isHard);
    code.bind(done);
    cold.bind(isHard);
    calculate(cold);
    cold.jump(done);
}

void Compiler::moveToCoprocessor(std::uint32_t instruction, Reg rt, std::uint32_t syndrome)
{
    if (isForFloatingPointUnit(instruction)) {
        constexpr std::uint32_t kind = 0x0F000010, calculation = 0x0E000000;
        DovoriaUnit *const unit = ruvel().find<DovoriaUnit>();
        const bool calculates = (instruction & kind) == calculation;
        if (!calculates && !unit->isTraced())
            return;
        if (calculates) {
            calculateWith(*unit, instruction);
        } else {
            state.emitStoreSchedulerWords(code, isA64());
            code.callHost(hostRoutine<&DovoriaUnit::traceTransfer>, unit, instruction);
            state.emitLoadSchedulerWords(code, isA64());
        }
        known.allowedAccess = 0; // A calculation that the unit leaves to software makes it refuse the next instruction.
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
    CGLabel ignored, read;
    if (state.sysCoproc->isCountCP15(instruction)) {
        forget();
        code.pay();
        code.mov(variable(&state.turn.remaining), tickBudget);
        state.emitStorePinnedRegisters(code, false); // a plug-in's access check may read these registers
        code.callHost(hostRoutine<&Cp15Registers::readCountCP15>, static_cast<Cp15Registers *>(state.sysCoproc), instruction, value);
        code.test(eax, eax);
        code.jump(HostCondition::NotZero, read);
    }
    accessCoprocessor(hostRoutine<&Cp15Registers::readCP15_64>, syndrome, ignored, instruction, value);
    code.bind(read);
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
