#include "Bus/MemoryMapping.h"
#include "CodeGen/Compiler.h"
#include "Core/State/CoreState.h"
#include "Features/CoreFeatures.h"
#include "Memory/DataSide/AccessCode.h"

// Writes the code of atomic instructions: a load of the old value and a store of the new one. Other cores only run between instructions, so
// that they see a single access.

using namespace x64;

namespace {

constexpr std::uint32_t syndrome = 1u << 25; // of a 32-bit instruction without further details

// The second register of a pair, whose first one has an even number.
Reg partnerOf(Reg reg)
{
    return reg.number() == 30 ? Reg{guest::zero} : Reg{static_cast<RegisterId>(reg.id + 1)};
}

} // namespace

// Tells trace tools of the atomic instruction before its first access; endAtomic() does so after the last one.
void Compiler::beginAtomic(std::uint32_t loadKind, unsigned bytes, std::initializer_list<Reg> operands, std::initializer_list<Reg> expected, bool hasResult)
{
    if (!state.traces->isAnyActive(CoreTrace::AtomicStart, CoreTrace::AtomicEnd))
        return;
    auto &access = state.atomicAccess;
    const auto put = [&](std::uint64_t *values, std::initializer_list<Reg> registers) {
        auto *place = reinterpret_cast<std::byte *>(values);
        for (const Reg reg : registers) {
            load(rcx, reg);
            code.mov(variable(place).as(bytes), rcx.as(bytes));
            place += bytes;
        }
    };
    put(access.operand, operands);
    put(access.expected, expected);
    const bool compares = loadKind == CoreState::IsComparison;
    code.mov(variable(&access.operation), (loadKind - CoreState::IsAtomicOperation) >> 20);
    code.mov(variable(&access.bytes), bytes * static_cast<std::uint32_t>(operands.size()));
    code.mov(variable(&access.compares), compares);
    code.mov(variable(&access.hasResult), compares || hasResult);
    callCore(hostRoutine<&CoreState::traceAtomic>, r12, static_cast<const void *>(nullptr));
}

// Puts what the instruction stores and expects into the transfer buffer, where traces of the accesses find it.
void Compiler::bufferOperands(unsigned bytes, std::initializer_list<Reg> operands, std::initializer_list<Reg> expected)
{
    if (!state.traces->isAnyActive(CoreTrace::CoreStores, CoreTrace::MemoryWrites))
        return;
    const auto put = [&](std::byte *place, std::initializer_list<Reg> registers) {
        for (const Reg reg : registers) {
            load(rcx, reg);
            code.mov(variable(place).as(bytes), rcx.as(bytes));
            place += bytes;
        }
    };
    put(state.transferBuffer, operands);
    put(state.transferBuffer + CoreState::expectedElement * bytes, expected);
}

// Traces show a comparison as a store of the expected value, beside that of the new one.
void Compiler::reportExpected(unsigned bytes)
{
    if (isAccessTraced)
        callCore(hostRoutine<&CoreState::traceAccess>, r12, (access & ~std::uint32_t{CoreState::AnyAtomicAccess}) | CoreState::IsComparison,
                 CoreState::AccessDone, static_cast<const void *>(state.transferBuffer + CoreState::expectedElement * bytes));
}

// Trace tools are to see one load. So that it needn't be repeated, it doesn't go directly to memory, but begins the update.
std::uint32_t Compiler::flagsOfAtomicLoad(std::uint32_t flags) const
{
    return flags | (isAccessTraced || state.traces->isActive(CoreTrace::PreCoreStore) ? qx::AccessFlags::alwaysChecked : 0u);
}

std::uint32_t Compiler::atomicFlags(const Address &address, bool hasResult) const
{
    return qx::AccessFlags::atomic | accessFlags(address) | (hasResult ? 0 : qx::AccessFlags::withoutResult);
}

void Compiler::endAtomic(const void *loaded)
{
    if (state.traces->isAnyActive(CoreTrace::AtomicStart, CoreTrace::AtomicEnd))
        callCore(hostRoutine<&CoreState::traceAtomic>, r12, loaded);
}

// Memory can ask to make the whole update itself; then the load stops. Writes the code that hands the operands over, after which the load
// is repeated. If memory makes the update then, the store that follows does nothing (see qx::AtomicUpdate). A load that has stopped for
// another reason is an abort.
void Compiler::offerUpdate(std::uint32_t kind, unsigned bytes, std::initializer_list<Reg> operands, std::initializer_list<Reg> expected, bool hasResult, CGLabel &abort)
{
    using Payload = qx::AtomicPayload;
    const bool compares = kind == CoreState::IsComparedStore;
    Payload &payload = state.atomicUpdate.payload;
    std::uint8_t *place = payload.operand;
    const auto put = [&](std::initializer_list<Reg> registers) {
        for (const Reg reg : registers) {
            if (const auto host = pinnedHost(reg))
                cold.mov(rax, *host);
            else
                state.emitLoadRegister64(cold, rax, reg.id);
            cold.mov(variable(place).as(bytes), rax.as(bytes));
            place += bytes;
        }
    };
    cold.cmp(variable(&state.atomicUpdate.state).as(1), qx::AtomicUpdate::Asked);
    cold.jump(HostCondition::NotEqual, abort);
    cold.mov(variable(&state.atomicUpdate.state).as(1), qx::AtomicUpdate::Ready);
    cold.mov(variable(&payload.operation).as(1), compares ? std::uint32_t{Payload::CompareAndSwap} : (kind - CoreState::IsAtomicOperation) >> 20);
    cold.mov(variable(&payload.size).as(1), bytes * static_cast<std::uint32_t>(operands.size()));
    cold.mov(variable(&payload.wantsPrior).as(1), hasResult);
    put(expected);
    put(operands);
}

// Writes the code behind a store that has stopped: it was late, or is an abort.
void Compiler::repeatIfLate(CGLabel &stopped, CGLabel &again, std::int32_t debt, CGLabel &abort)
{
    cold.bind(stopped);
    cold.cmp(variable(&state.atomicUpdate.state).as(1), qx::AtomicUpdate::Late);
    cold.jump(HostCondition::NotEqual, abort);
    cold.mov(variable(&state.atomicUpdate.state).as(1), qx::AtomicUpdate::None);
    if (state.events.isAsked(CountedEvent::Load))
        cold.sub(variable(&state.events[CountedEvent::Load]), 1); // it is counted again
    cold.owe(-debt);
    cold.jump(again);
}

// Writes the code of an atomic instruction. emitUpdate writes the part that turns the old value, in rcx, into the new one. Registers only
// change when the store has succeeded.
void Compiler::updateMemory(const AtomicUpdate &update, const std::function<void()> &emitUpdate)
{
    const auto &[size, rn, oldValue, operand, kind, acquire, release, expected] = update;
    const unsigned bytes = 1u << size;
    const HostMemory old = loadedValue(8);
    CGLabel abort, again, stopped, late;
    const Address address{.base = rn};
    const bool hasResult = oldValue.id != guest::zero || (kind == CoreState::IsSwap && !state.features.swapsOnlyStore);
    const bool isOneTransaction = isA64(); // memory never makes the swaps of AArch32 itself: the bus sees a load and a store
    const std::uint32_t flags = atomicFlags(address, hasResult) | (isOneTransaction ? +qx::AccessFlags::updates : 0u);
    formAddress(address);
    checkOrderedAlignment({.size = size}, false, abort, true); // a misaligned swap of AArch32 is reported as a load
    const bool compares = kind == CoreState::IsComparedStore;
    const bool showsLoad = oldValue.id != guest::zero || kind >= CoreState::IsSwap || !isA64(); // else traces show only the store
    beginAtomic(compares ? std::uint32_t{CoreState::IsComparison} : kind, bytes, {operand}, {expected}, hasResult);
    bufferOperands(bytes, {operand}, {expected});
    beginAccess(kind | (acquire ? CoreState::IsOrdered : 0u), bytes, 1);
    isAccessTraced &= showsLoad;
    const std::int32_t debt = code.debt();
    code.bindOwing(again);
    accessCode.emitLoad(bytes, code, isOneTransaction ? stopped : abort, flagsOfAtomicLoad(flags));
    if (isOneTransaction) {
        cold.bind(stopped);
        compares ? offerUpdate(kind, bytes, {operand}, {expected}, true, abort) : offerUpdate(kind, bytes, {operand}, {}, showsLoad, abort);
        cold.owe(-debt);
        cold.jump(again);
    }
    code.mov(old, rcx);
    reportAccess(&state.loadedValue);
    const bool isLoadTraced = isAccessTraced;
    beginAccess(CoreState::IsStore | kind | (release ? CoreState::IsOrdered : 0u) | (showsLoad ? 0u : CoreState::IsWithoutResult), bytes, 1);
    if (isLoadTraced || isAccessTraced || state.traces->isActive(CoreTrace::PreCoreStore))
        code.mov(rcx, old);
    emitUpdate();
    accessCode.emitStore(bytes, code, late, flags);
    repeatIfLate(late, again, debt, abort);
    if (compares)
        reportExpected(bytes);
    reportAccess();
    endAtomic(&state.loadedValue);
    code.mov(rcx, old);
    store(oldValue, rcx);
    isAccessTraced |= isLoadTraced;
    abortAt(abort, syndrome);
}

void Compiler::atomicMemoryOperation(std::uint32_t size, Reg rt, Reg rs, Reg rn, std::uint32_t operation, bool acquire, bool release)
{
    enum { Add, Clear, ExclusiveOr, Set, SignedMaximum, SignedMinimum, UnsignedMaximum, UnsignedMinimum };
    const std::uint32_t kind = CoreState::IsAtomicOperation + (operation << 20);
    updateMemory({size, rn, rt, rs, kind, acquire, release}, [&] {
        const auto takeOperandIf = [&](HostCondition condition) {
            code.cmp(rcx.as(1u << size), rax.as(1u << size));
            code.cmov(condition, rcx, rax);
        };
        load(rax, rs);
        switch (operation) {
        case Add:
            return code.add(rcx, rax);
        case Clear:
            code.not_(rax);
            return code.and_(rcx, rax);
        case ExclusiveOr:
            return code.xor_(rcx, rax);
        case Set:
            return code.or_(rcx, rax);
        case SignedMaximum:
            return takeOperandIf(HostCondition::Less);
        case SignedMinimum:
            return takeOperandIf(HostCondition::Greater);
        case UnsignedMaximum:
            return takeOperandIf(HostCondition::Below);
        case UnsignedMinimum:
            return takeOperandIf(HostCondition::Above);
        }
    });
}

void Compiler::swapMemory(std::uint32_t size, Reg rt, Reg rs, Reg rn, bool acquire, bool release)
{
    constexpr std::uint32_t isLocked = 2 << 20; // a CoreState::AccessKind, for traces
    updateMemory({size, rn, rt, rs, isA64() ? std::uint32_t{CoreState::IsSwap} : isLocked, acquire, release}, [&] { load(rcx, rs); });
}

// If the values differ, the old one is stored again: the access counts as a store all the same.
void Compiler::compareAndSwap(std::uint32_t size, Reg rt, Reg rs, Reg rn, bool acquire, bool release)
{
    updateMemory({size, rn, rs, rt, CoreState::IsComparedStore, acquire, release, rs}, [&] {
        load(rdx, rt);
        load(rax, rs);
        code.cmp(rcx.as(1u << size), rax.as(1u << size));
        code.cmov(HostCondition::Equal, rcx, rdx);
    });
}

void Compiler::compareAndSwapPair(std::uint32_t size, Reg rt, Reg rs, Reg rn, bool acquire, bool release)
{
    const unsigned bytes = 1u << size;
    const HostRegister value = rcx.as(bytes);
    std::byte *const newValues = state.transferBuffer, *const oldValues = newValues + 2 * bytes;
    const auto element = [&](std::byte *pair, unsigned index) { return variable(pair + index * bytes).as(bytes); };
    const Reg expected[] = {rs, partnerOf(rs)}, replacement[] = {rt, partnerOf(rt)};

    CGLabel abort, again, stopped, late, differs, write;
    const Address address{.base = rn};
    const std::uint32_t flags = atomicFlags(address, true) | qx::AccessFlags::updates;
    formAddress(address);
    checkAlignmentWithin16(2 * bytes, false, abort, false);

    beginAtomic(CoreState::IsComparison, bytes, {replacement[0], replacement[1]}, {expected[0], expected[1]}, true);
    bufferOperands(bytes, {replacement[0], replacement[1]}, {expected[0], expected[1]});
    beginAccess(CoreState::IsComparedStore | (acquire ? CoreState::IsOrdered : 0u), bytes, 2);
    const std::int32_t debt = code.debt();
    code.bindOwing(again);
    code.mov(rcx, oldValues);
    accessCode.emitReadElements(bytes, 2, DataAccessKind::Normal, code, stopped, flagsOfAtomicLoad(flags), false);
    cold.bind(stopped);
    offerUpdate(CoreState::IsComparedStore, bytes, {replacement[0], replacement[1]}, {expected[0], expected[1]}, true, abort);
    cold.owe(-debt);
    cold.jump(again);
    reportAccess(oldValues);
    const bool isLoadTraced = isAccessTraced;
    beginAccess(CoreState::IsStore | CoreState::IsComparedStore | (release ? CoreState::IsOrdered : 0u), bytes, 2, false);
    for (const unsigned index : {0, 1}) {
        load(rcx, replacement[index]);
        code.mov(element(newValues, index), value);
    }
    for (const unsigned index : {0, 1}) {
        load(rcx, expected[index]);
        code.cmp(element(oldValues, index), value);
        code.jump(HostCondition::NotEqual, differs);
    }
    code.mov(rcx, newValues);
    cold.bind(differs);
    cold.mov(rcx, oldValues);
    cold.jump(write);
    code.bind(write);
    accessCode.emitWriteElements(bytes, 2, DataAccessKind::Normal, code, late, flags);
    repeatIfLate(late, again, debt, abort);
    reportExpected(bytes);
    reportAccess(newValues);
    endAtomic(oldValues);
    for (const unsigned index : {0, 1}) {
        code.movzx(rcx, element(oldValues, index));
        store(expected[index], rcx);
    }
    isAccessTraced |= isLoadTraced;
    abortAt(abort, syndrome);
}
