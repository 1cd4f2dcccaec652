#include "Core/State/CoreState.h"

#include "Core/State/PinnedRegisters.h"
#include "HostCode/CodeGen.h"
#include "Translator/TranslationHolder.h"

#include <algorithm>
#include <limits>

using namespace x64;

namespace {

// An operand for storage that the state only knows by address, with the width of Value.
template <class Value>
HostMemory storage(void *address)
{
    return variable(static_cast<Value *>(address));
}

// Factors that move the condition flags from their places in hostFlags to those in the program status, or back: of the partial products, no
// two set the same bit.
constexpr std::uint32_t anyHostFlag = 0xC101;
constexpr std::uint32_t flagsToStatus = 1u << 28 | 1u << 21 | 1u << 16;
constexpr std::uint32_t statusToFlags = 1u << 12 | 1u << 7 | 1u;

constexpr std::uint32_t geBits = 0x000F0000;

void multiply(CodeGen &gen, HostRegister r, std::uint32_t by)
{
    gen.mov(r10d, by);
    gen.imul(r.as(4), r10d);
    gen.restoreR10();
}

}

// --- Registers

void CoreState::emitLoadRegister64(CodeGen &gen, HostRegister to, RegisterId id)
{
    if (void *address = getRegisterAddress(id))
        gen.mov(to.as(8), storage<std::uint64_t>(address));
    else
        gen.mov(to.as(8), 0);
}

void CoreState::emitLoadRegister32(CodeGen &gen, HostRegister to, RegisterId id)
{
    if (void *address = getNarrowRegisterAddress(id))
        gen.mov(to.as(4), storage<std::uint32_t>(address));
    else
        gen.mov(to.as(4), 0);
}

void CoreState::emitStoreRegister64(CodeGen &gen, RegisterId id, HostRegister from)
{
    if (void *address = getRegisterAddressForWrite(id))
        gen.mov(storage<std::uint64_t>(address), from.as(8));
}

void CoreState::emitStoreRegister32(CodeGen &gen, RegisterId id, HostRegister from)
{
    if (void *address = registerAddress32(id))
        gen.mov(storage<std::uint32_t>(address), from.as(4));
}

void CoreState::emitLoadRegisterExtended(CodeGen &gen, HostRegister to, RegisterId id, Extend extend)
{
    void *address = getRegisterAddress(id);
    if (!address || extend == Extend::None) {
        emitLoadRegister64(gen, to, id);
        return;
    }
    switch (extend) {
    case Extend::None:
        break;
    case Extend::ZeroByte:
        gen.movzx(to.as(4), storage<std::uint8_t>(address));
        break;
    case Extend::ZeroHalf:
        gen.movzx(to.as(4), storage<std::uint16_t>(address));
        break;
    case Extend::ZeroWord:
        gen.mov(to.as(4), storage<std::uint32_t>(address));
        break;
    case Extend::SignByte:
        gen.movsx(to.as(8), storage<std::uint8_t>(address));
        break;
    case Extend::SignHalf:
        gen.movsx(to.as(8), storage<std::uint16_t>(address));
        break;
    case Extend::SignWord:
        gen.movsx(to.as(8), storage<std::uint32_t>(address));
        break;
    }
}

void CoreState::emitLoadVectorHalf64(CodeGen &gen, HostRegister to, RegisterId id, unsigned half)
{
    if (auto *address = static_cast<std::uint64_t *>(getVectorRegisterAddress(id)))
        gen.mov(to.as(8), variable(address + half));
    else
        gen.mov(to.as(8), 0);
}

void CoreState::emitStoreQRegisterHigh(CodeGen &gen, RegisterId id, HostRegister from)
{
    if (auto *address = static_cast<std::uint64_t *>(getVectorRegisterAddress(id)))
        gen.mov(variable(address + 1), from.as(8));
}

// --- Condition flags. ah has N, Z and the borrow in the host's format, al has V.

void CoreState::emitStoreNZCVAdd(CodeGen &gen)
{
    gen.cmc();
    emitStoreNZCVSub(gen);
}

void CoreState::emitStoreNZCVSub(CodeGen &gen)
{
    gen.lahf();
    gen.set(HostCondition::Overflow, al);
    gen.mov(variable(&hostFlags), eax);
}

void CoreState::emitStoreFlags(CodeGen &gen, std::uint32_t which)
{
    if (which & HostBorrow)
        gen.cmc();
    gen.lahf();
    gen.xor_(eax, variable(&hostFlags));
    gen.and_(eax, which);
    gen.xor_(variable(&hostFlags), eax);
}

void CoreState::emitSetNZCV(CodeGen &gen, unsigned nzcv)
{
    gen.mov(variable(&hostFlags), (nzcv & 8 ? HostFlagN : 0) | (nzcv & 4 ? HostFlagZ : 0) | (nzcv & 2 ? 0 : HostBorrow) | (nzcv & 1 ? HostFlagV : 0));
}

void CoreState::emitLoadNZCV(CodeGen &gen, HostRegister to)
{
    gen.mov(to.as(4), variable(&hostFlags));
    gen.xor_(to.as(4), HostBorrow);
    gen.and_(to.as(4), anyHostFlag);
    multiply(gen, to, flagsToStatus);
    gen.and_(to.as(4), 0xF0000000);
}

void CoreState::emitStoreNZCV(CodeGen &gen, HostRegister from)
{
    gen.shr(from.as(4), 28);
    multiply(gen, from, statusToFlags);
    gen.and_(from.as(4), anyHostFlag);
    gen.xor_(from.as(4), HostBorrow);
    gen.mov(variable(&hostFlags), from.as(4));
}

void CoreState::emitBorrowToHost(CodeGen &gen)
{
    gen.mov(eax, variable(&hostFlags));
    gen.sahf();
}

HostCondition CoreState::emitTestCondition(CodeGen &gen, unsigned condition)
{
    const HostMemory flags = variable(&hostFlags);
    switch (condition >> 1) {
    case 0: // EQ, NE
        gen.test(flags, HostFlagZ);
        break;
    case 1: // CC, CS
        gen.test(flags, HostBorrow);
        return condition & 1 ? HostCondition::NotZero : HostCondition::Zero;
    case 2: // MI, PL
        gen.test(flags, HostFlagN);
        break;
    case 3: // VS, VC
        gen.test(flags, HostFlagV);
        break;
    default:
        emitFlagsToHost(gen);
        return emitTestHostFlags(gen, condition);
    }
    return condition & 1 ? HostCondition::Zero : HostCondition::NotZero;
}

void CoreState::emitFlagsToHost(CodeGen &gen)
{
    gen.mov(eax, variable(&hostFlags));
    gen.add(al, 127); // sets the host's overflow flag if V is set
    gen.sahf();
}

HostCondition CoreState::emitTestHostFlags(CodeGen &gen, unsigned condition)
{
    constexpr HostCondition even[] = {HostCondition::Equal,    HostCondition::AboveOrEqual, HostCondition::Negative,
                                      HostCondition::Overflow, HostCondition::Above,        HostCondition::GreaterOrEqual,
                                      HostCondition::Greater};
    if (condition >= 14) { // both mean "always"
        gen.cmp(eax, eax);
        return HostCondition::Zero;
    }
    return condition & 1 ? opposite(even[condition >> 1]) : even[condition >> 1];
}

// --- Other program status

void CoreState::emitLoadGe(CodeGen &gen, HostRegister to)
{
    gen.mov(to.as(4), variable(&cpsrWord));
    gen.and_(to.as(4), geBits);
    gen.shr(to.as(4), 16);
}

void CoreState::emitStoreGe(CodeGen &gen, HostRegister from)
{
    gen.and_(variable(&cpsrWord), ~geBits);
    gen.or_(variable(&cpsrWord), from.as(4));
}

void CoreState::emitSetQFlag(CodeGen &gen)
{
    gen.or_(variable(&cpsrWord), 1u << 27);
}

void CoreState::emitSetItState(CodeGen &gen, unsigned itState)
{
    gen.mov(variable(&itWord), (itState & 3) << 25 | (itState & 0xFC) << 8);
}

// --- Tests

void CoreState::emitTestAccessTrapBits(CodeGen &gen, std::uint32_t mask)
{
    gen.mov(ecx, variable(&fpAccessTrapWord));
    gen.and_(ecx, mask);
}

// --- Floating-point status

void CoreState::emitLoadFpscr(CodeGen &gen, HostRegister to)
{
    emitLoadFpscrStatus(gen, to);
    gen.or_(to.as(4), variable(&fpscrControl));
}

// Brings hostStatus, which has the floating-point exceptions that the host has raised, up to date. If the guest has selected other modes
// than the usual ones, hostStatus is stored after each calculation anyway: then this only gives the host the usual modes, which C++
// expects.
static void storeHostStatus(CodeGen &gen, const FloatingPointState &state)
{
    CGLabel areUsual, complete;
    gen.cmp(variable(&state.hostModes), state.usualHostModes);
    gen.jump(HostCondition::Equal, areUsual);
    gen.ldmxcsr(variable(&state.usualHostModes));
    gen.jump(complete);
    gen.bind(areUsual);
    gen.stmxcsr(variable(&state.hostStatus));
    gen.bind(complete);
}

void CoreState::emitLoadFpscrStatus(CodeGen &gen, HostRegister to)
{
    storeHostStatus(gen, *this);
    // the same as raisedByHost()
    gen.mov(eax, variable(&hostStatus));
    gen.mov(r10d, eax);
    gen.and_(eax, 1);
    gen.shr(r10d, 1);
    gen.and_(r10d, 0x1E);
    gen.or_(eax, r10d);
    gen.restoreR10();
    gen.or_(eax, variable(&fpscrStatus));
    gen.mov(to.as(4), eax);
}

// --- Addresses of code

void CoreState::emitLoadCodeAddress(CodeGen &gen, HostRegister to, std::uint64_t address, std::uint64_t instruction)
{
    auto distance = static_cast<std::int64_t>(address - TranslationHolder::mmuPageOf(instruction));
    using Reach = std::numeric_limits<std::int32_t>;
    gen.mov(to, variable(&codePage));
    while (distance) {
        const auto part = static_cast<std::int32_t>(std::clamp<std::int64_t>(distance, Reach::min(), Reach::max()));
        gen.lea(to, ::memory(to, part));
        distance -= part;
    }
}

void CoreState::emitEnterCodePage(CodeGen &gen)
{
    gen.and_(guestPc, -static_cast<std::int64_t>(TranslationHolder::mmuPageSize));
    gen.mov(variable(&codePage), guestPc);
}

// --- Time and pinned registers

void CoreState::emitLoadSchedulerWords(CodeGen &gen, bool isAArch64)
{
    gen.mov(tickBudget, variable(&turn.remaining));
    gen.mov(rax, variable(&instructionCount));
    gen.add(rax, tickBudget);
    gen.mov(variable(&countBase), rax);
    gen.ldmxcsr(variable(&hostStatus));
    emitLoadPinnedRegisters(gen, isAArch64);
}

void CoreState::emitNoteInstruction(CodeGen &gen)
{
    gen.mov(variable(&instructionTraced), 1);
}

void CoreState::emitCompareTime(CodeGen &gen)
{
    gen.pay();
    gen.cmp(tickBudget, variable(&runFlags.tooLittle));
}

void CoreState::emitStoreSchedulerWords(CodeGen &gen, bool isAArch64)
{
    gen.pay();
    gen.mov(variable(&turn.remaining), tickBudget);
    gen.mov(rax, variable(&countBase));
    gen.sub(rax, tickBudget);
    gen.mov(variable(&instructionCount), rax);
    if (isAArch64)
        storeHostStatus(gen, *this);
    else
        gen.stmxcsr(variable(&hostStatus));
    emitStorePinnedRegisters(gen, isAArch64);
}

template <class Visit>
void CoreState::forEachPinnedRegister(bool isAArch64, Visit &&visit)
{
    for (const PinnedRegister &pinned : pinnedRegisters)
        if (isAArch64)
            visit(pinned.host, variable(pinned.number == 31 ? &sp : &x[pinned.number]));
        else
            visit(pinned.host.as(4), variable(&r[pinned.number32]));
}

void CoreState::emitLoadPinnedRegisters(CodeGen &gen, bool isAArch64)
{
    forEachPinnedRegister(isAArch64, [&](HostRegister host, const HostMemory &place) { gen.mov(host, place); });
}

void CoreState::emitStorePinnedRegisters(CodeGen &gen, bool isAArch64)
{
    forEachPinnedRegister(isAArch64, [&](HostRegister host, const HostMemory &place) { gen.mov(place, host); });
}

void CoreState::emitLoadVectorCopies(CodeGen &gen)
{
    for (std::uint8_t i = 0; i < std::size(vectorCopies); ++i)
        gen.movdqu(HostVector{static_cast<std::uint8_t>(6 + i)}, variable(&vectorCopies[i]));
}

void CoreState::emitStoreVectorCopies(CodeGen &gen)
{
    for (std::uint8_t i = 0; i < std::size(vectorCopies); ++i)
        gen.movdqu(variable(&vectorCopies[i]), HostVector{static_cast<std::uint8_t>(6 + i)});
}
