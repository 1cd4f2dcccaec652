#include "Bus/MemoryMapping.h"
#include "CodeGen/Compiler.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/DataSide/AccessCode.h"

#include <bit>
#include <cstring>

// Loads and stores that only AArch32 has. No register changes before the whole access has succeeded.

using namespace x64;

namespace {

constexpr std::uint32_t pcInList = 1 << 15;

Reg takeLowest(std::uint32_t &list)
{
    const Reg reg{static_cast<RegisterId>(std::countr_zero(list))};
    list &= list - 1;
    return reg;
}

// --- Loads and stores of User mode's registers in another mode. Each register of the list has a word in the transfer buffer.

void QUORIN_HOST_CALL readUserRegisters(CoreStateRuvel *core, std::uint32_t list)
{
    for (std::byte *word = core->transferBuffer; list; list &= list - 1, word += 4)
        std::memcpy(word, core->banked.record(UserMode, static_cast<std::uint32_t>(std::countr_zero(list))).storage, 4);
}

void QUORIN_HOST_CALL writeUserRegisters(CoreStateRuvel *core, std::uint32_t list)
{
    for (const std::byte *word = core->transferBuffer; list; list &= list - 1, word += 4) {
        std::uint32_t value;
        std::memcpy(&value, word, sizeof value);
        core->writeBanked(core->banked.record(UserMode, static_cast<std::uint32_t>(std::countr_zero(list))), value);
    }
}

// What a transfer of User mode's registers, or an exception return, does in User and System mode, where it is UNPREDICTABLE
enum TransferOutcome : std::uint32_t { TransferAllowed, TransferUndefined, TransferSkipped };

std::uint32_t QUORIN_HOST_CALL userRegisterOutcome(CoreStateRuvel *core, std::uint32_t isReturn)
{
    if (core->banked.bankOf(core->getCurrentMode()) != RegisterBank::User || !core->unpredictablePolicy)
        return TransferAllowed;
    core->unpredictablePolicy->warnings.note(UnpredictableWarning::UserRegistersInUserMode);
    return core->unpredictablePolicy->loadMultipleUserRegistersFromUserMode(isReturn);
}

} // namespace

// Branches to the guest address that was just loaded into the host's r12. isFunctionReturn: traces show it as a return from a function,
// such as POP {PC}.
void Compiler::branchToLoaded(bool isFunctionReturn)
{
    if (isFunctionReturn)
        reportExecution(CoreTrace::BraRet);
    traceBranch(guestPc, CoreState::IsIndirectBranch | CoreState::ExchangesSet | (isFunctionReturn ? CoreState::IsReturnBranch : 0u));
    // Before version 7, software can choose in SCTLR that loads of the PC keep the instruction set.
    if (state.features.isBeforeVersion7()) {
        constexpr std::uint32_t keepsSet = 1 << Sctlr32::L4;
        CGLabel changes;
        const std::int32_t debt = code.debt();
        code.test(variable(&ruvel().currentSctlr.low), keepsSet);
        code.jumpOwing(HostCondition::Zero, changes);
        branchToRegister(false);
        code.owe(debt);
        code.bindOwing(changes);
    }
    branchToRegister(true);
}

// --- Two registers

void Compiler::loadDual(Reg rt, Reg rt2, GuestAddress address)
{
    transferElements(false, DataAccessKind::Normal, 2, {rt, rt2}, address);
}

void Compiler::storeDual(Reg rt, Reg rt2, GuestAddress address)
{
    transferElements(true, DataAccessKind::Normal, 2, {rt, rt2}, address);
}

void Compiler::loadExclusive(std::uint32_t size, Reg rt, Reg rt2, Reg rn, std::int32_t offset, bool acquire)
{
    const GuestAddress address{.base = rn, .offset = offset};
    if (rt2.id == guest::zero)
        transferElements(false, DataAccessKind::Exclusive, size, {rt}, address, acquire);
    else
        transferElements(false, DataAccessKind::Exclusive, size, {rt, rt2}, address, acquire);
}

void Compiler::storeExclusive(std::uint32_t size, Reg status, Reg rt, Reg rt2, Reg rn, std::int32_t offset, bool release)
{
    const GuestAddress address{.base = rn, .offset = offset};
    const bool isPair = rt2.id != guest::zero;
    if (isPair)
        transferElements(true, DataAccessKind::Exclusive, size, {rt, rt2}, address, release);
    else
        transferElements(true, DataAccessKind::Exclusive, size, {rt}, address, release);
    storeExclusiveStatus(status);
}

void Compiler::checkSwapAllowed()
{
    constexpr std::uint32_t allowed = 1 << Sctlr32::SW;
    CGLabel undefined;
    code.test(variable(&ruvel().currentSctlr.low), allowed);
    code.jump(HostCondition::Zero, undefined);
    cold.bind(undefined);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
}

// --- A list of registers (LDM and STM). "lowest" is the distance from the base register's value to the lowest address of the access,
// "writeback" what is added to the base register; 0: it stays as it is.

// Writes a check before a transfer of User mode's registers, or an exception return. In User and System mode it is UNPREDICTABLE: depending
// on the core it is executed, UNDEFINED or skipped.
void Compiler::checkUserRegisterTransfer(bool isReturn, CGLabel &skip)
{
    CGLabel undefined;
    callCore(&userRegisterOutcome, std::uint32_t{isReturn});
    code.cmp(ecx, TransferUndefined);
    code.jump(HostCondition::Equal, undefined);
    code.cmp(ecx, TransferSkipped);
    code.jump(HostCondition::Equal, skip);
    cold.bind(undefined);
    raise(cold, hostRoutine<&CoreState::raiseUndefinedInstruction>, currentSize);
}

// Writes code that moves the registers directly to or from memory; a loaded PC comes to the host's r12. Returns false, and writes nothing,
// if that isn't possible.
bool Compiler::transferListInPlace(bool isStore, Reg rn, std::uint32_t list, std::int32_t lowest, std::int32_t writeback)
{
    const auto count = static_cast<std::uint32_t>(std::popcount(list));
    if (!accessCode.accessesInPlace() || !count || tracesAccesses)
        return false;
    CGLabel abort;
    AccessInPlace operands = findAddress({.base = rn, .offset = lowest}, isStore, 4 * count);
    operands.count = count;
    operands.buffer = state.transferBuffer;
    operands.move = [&](CodeGen &to, HostMemory word) {
        word.size = 4;
        for (std::uint32_t left = list; left; word.displacement += 4) {
            const Reg reg = takeLowest(left);
            const bool isPc = guest::isProgramCounter(reg.id);
            const auto pinned = pinnedHost(reg);
            const HostRegister value = pinned.value_or(rcx).as(4);
            if (!isStore)
                to.mov(value, word);
            else if (isPc)
                to.mov(value, readPc(instructionSet, currentPc));
            else if (!pinned)
                state.emitLoadRegister32(to, value, reg.id);
            if (isStore)
                to.mov(word, value);
            else if (!isPc) // the PC comes last, and stays in rcx until the access is complete
                store(reg, value);
        }
    };
    accessCode.emitInPlace(!isStore, 4, operands, code, abort, qx::AccessFlags::multiple);
    countEvent(isStore ? CountedEvent::Store : CountedEvent::Load);
    // A loaded value stays in its register even if that is the base.
    const bool isLoaded = !isStore && rn.id < 16 && list >> rn.id & 1;
    moveBase(operands, {.base = rn, .offset = writeback, .writeback = writeback && !isLoaded});
    if (!isStore && list & pcInList)
        code.mov(guestPc.as(4), ecx);
    abortAt(abort);
    return true;
}

void Compiler::loadMultiple(Reg rn, std::uint32_t list, std::int32_t lowest, std::int32_t writeback, bool userOrReturn)
{
    const auto count = static_cast<std::uint32_t>(std::popcount(list));
    const bool loadsPc = list & pcInList, isReturn = userOrReturn && loadsPc;
    if (!userOrReturn && transferListInPlace(false, rn, list, lowest, writeback)) {
        if (loadsPc)
            branchToLoaded(guest::isStackPointer(rn.id) && writeback);
        return;
    }
    CGLabel abort;
    formAddress({.base = rn, .offset = lowest});
    if (count) {
        beginAccess(CoreState::IsLoad, 4, count);
        reportLoadedRegisters('R', list & ~pcInList & ~(rn.id < 16 ? 1u << rn.id : 0));
        code.mov(rcx, state.transferBuffer);
        accessCode.emitReadElements(4, count, DataAccessKind::Normal, code, abort, qx::AccessFlags::multiple, false);
        reportAccess();
    }
    // A loaded value stays in its register even if that is the base.
    if (writeback && !(rn.id < 16 && list >> rn.id & 1)) {
        code.add(r12d, writeback - lowest);
        store(rn, r12);
    }
    if (userOrReturn && !isReturn) {
        callCore(&writeUserRegisters, list);
    } else {
        HostMemory word = variable(reinterpret_cast<std::uint32_t *>(state.transferBuffer));
        for (std::uint32_t left = list & ~pcInList; left; word.displacement += 4) {
            code.mov(ecx, word);
            store(takeLowest(left), ecx);
        }
        if (loadsPc) {
            code.mov(ecx, word);
            code.mov(loadedValue(4), ecx);
        }
    }
    if (isReturn) {
        changeLevel(code, hostRoutine<&CoreStateRuvel::exceptionReturn32>, loadedValue(4));
    } else if (loadsPc) {
        code.mov(guestPc.as(4), loadedValue(4));
        branchToLoaded(guest::isStackPointer(rn.id) && writeback);
    }
    abortAt(abort);
}

// Puts two registers into the transfer buffer with one store. They are read from there together, for which the host would have to wait
// after two stores.
void Compiler::bufferWords(Reg first, Reg second, std::byte *place)
{
    loadElementValue(rcx, first);
    loadElementValue(r8, second);
    code.mov(ecx, ecx);
    code.shl(r8, 32);
    code.or_(rcx, r8);
    code.mov(variable(reinterpret_cast<std::uint64_t *>(place)), rcx);
}

void Compiler::storeMultiple(Reg rn, std::uint32_t list, std::int32_t lowest, std::int32_t writeback, bool user)
{
    if (!user && transferListInPlace(true, rn, list, lowest, writeback))
        return;
    const auto count = static_cast<std::uint32_t>(std::popcount(list));
    CGLabel abort;
    if (user) {
        callCore(&readUserRegisters, list);
        if (list & pcInList) {
            load(ecx, {guest::pc32});
            code.mov(variable(reinterpret_cast<std::uint32_t *>(state.transferBuffer) + count - 1), ecx);
        }
    } else {
        std::byte *place = state.transferBuffer;
        for (std::uint32_t left = list; left; place += 8) {
            const Reg first = takeLowest(left);
            bufferWords(first, left ? takeLowest(left) : first, place);
        }
    }
    formAddress({.base = rn, .offset = lowest});
    if (count) {
        beginAccess(CoreState::IsStore, 4, count);
        code.mov(rcx, state.transferBuffer);
        accessCode.emitWriteElements(4, count, DataAccessKind::Normal, code, abort, qx::AccessFlags::multiple);
        reportAccess();
    }
    if (writeback) {
        code.add(r12d, writeback - lowest);
        store(rn, r12);
    }
    abortAt(abort);
}

// --- Branches through a table (TBB and TBH). Its entries, bytes or halfwords, are distances from the PC, counted in halfwords.

void Compiler::tableBranch(bool halfwords, Reg rn, Reg rm)
{
    CGLabel abort;
    formAddress({.base = rn, .index = rm, .extend = halfwords ? shiftLsl : shiftNone, .amount = halfwords});
    const unsigned bytes = halfwords ? 2 : 1;
    beginAccess(CoreState::IsLoad, bytes, 1);
    accessCode.emitLoad(bytes, code, abort, 0);
    code.mov(loadedValue(8), rcx);
    reportAccess(&state.loadedValue);
    load(guestPc.as(4), {guest::pc32});
    code.add(guestPc.as(4), loadedValue(4));
    code.add(guestPc.as(4), loadedValue(4));
    traceBranch(guestPc, CoreState::IsIndirectBranch);
    branchToRegister(false);
    abortAt(abort);
}
