#include "Core/StateRuvel/SpecialRegisters.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/Table/NestedRegisters.h"
#include "Features/CoreFeatures.h"
#include "HostCode/CodeGen.h"

#include <algorithm>

using namespace x64;

namespace {

// Registers that aren't in the table of system registers: PSTATE fields, stack pointers, saved state, and the
// floating-point status.
namespace special {

constexpr std::uint32_t at(unsigned op0, unsigned op1, unsigned crn, unsigned crm, unsigned op2)
{
    return SysRegEncoding{op0, op1, crn, crm, op2}.key();
}

constexpr std::uint32_t spsrEL1 = at(3, 0, 4, 0, 0), elrEL1 = at(3, 0, 4, 0, 1), spEL0 = at(3, 0, 4, 1, 0),
                        spSel = at(3, 0, 4, 2, 0), currentEL = at(3, 0, 4, 2, 2), pan = at(3, 0, 4, 2, 3),
                        uao = at(3, 0, 4, 2, 4), allint = at(3, 0, 4, 3, 0), nzcv = at(3, 3, 4, 2, 0),
                        daif = at(3, 3, 4, 2, 1), dit = at(3, 3, 4, 2, 5), ssbs = at(3, 3, 4, 2, 6), tco = at(3, 3, 4, 2, 7),
                        fpcr = at(3, 3, 4, 4, 0), fpsr = at(3, 3, 4, 4, 1), spsrEL2 = at(3, 4, 4, 0, 0),
                        elrEL2 = at(3, 4, 4, 0, 1), spEL1 = at(3, 4, 4, 1, 0), spsrIrq = at(3, 4, 4, 3, 0),
                        spsrAbt = at(3, 4, 4, 3, 1), spsrUnd = at(3, 4, 4, 3, 2), spsrFiq = at(3, 4, 4, 3, 3),
                        spsrEL12 = at(3, 5, 4, 0, 0), elrEL12 = at(3, 5, 4, 0, 1), spsrEL3 = at(3, 6, 4, 0, 0),
                        elrEL3 = at(3, 6, 4, 0, 1), spEL2 = at(3, 6, 4, 1, 0);

}

// Which outcomes emitted code can leave: what the functions that emit checks, reads and writes return
constexpr std::uint32_t onlyAllowed = 0, maybeUndefined = 1 << 1, maybeTrapToEl1 = 1 << 3, maybeTrapToEl2 = 1 << 4, maybeFpTrap = 1 << 6,
                        maybeMemoryFault = 1 << 11;

// Registers that a guest hypervisor at EL1 accesses elsewhere while HCR_EL2.NV2 is set
struct NestedPlace {
    std::uint32_t key;
    CoreStateRuvel::NestedCondition condition;
    std::uint32_t offset; // from VNCR_EL2's address; 0 means the register of EL1 instead
};
constexpr NestedPlace nestedPlaces[] = {
    {special::spsrEL1, CoreStateRuvel::WithNV1, 0x160},
    {special::elrEL1, CoreStateRuvel::WithNV1, 0x230},
    {special::spsrEL12, CoreStateRuvel::WithoutNV1, 0x160},
    {special::elrEL12, CoreStateRuvel::WithoutNV1, 0x230},
    {special::spEL1, CoreStateRuvel::WithAnyNV1, 0x240},
    {special::spsrEL2, CoreStateRuvel::WithAnyNV1, 0},
    {special::elrEL2, CoreStateRuvel::WithAnyNV1, 0},
};

// The bits of PSTATE that a register stands for, at their places in SPSR; none for other registers.
constexpr std::uint32_t stateFieldMask(std::uint32_t key)
{
    switch (key) {
    case special::spSel:
        return 1;
    case special::daif:
        return Pstate::allMasks;
    case special::ssbs:
        return 1u << 12;
    case special::allint:
        return 1u << 13;
    case special::pan:
        return 1u << 22;
    case special::uao:
        return 1u << 23;
    case special::dit:
        return 1u << 24;
    case special::tco:
        return 1u << 25;
    case special::nzcv:
        return 0xF0000000;
    default:
        return 0;
    }
}

// The lowest exception level that can access a register. As code is translated for one level, this is decided during translation.
constexpr unsigned lowestLevel(std::uint32_t key)
{
    switch (key) {
    case special::nzcv:
    case special::dit:
    case special::ssbs:
    case special::tco:
    case special::fpcr:
    case special::fpsr:
    case special::daif:
        return 0;
    default:
        // In the encoding, op1 tells the level: 6 for EL3, 4 and 5 for EL2, 0 for EL1.
        return (key >> 11 & 7) == 6 ? 3 : (key >> 11 & 7) >= 4 ? 2 : 1;
    }
}

}

bool SpecialRegisters::has(std::uint32_t key) const
{
    switch (key) {
    case special::pan:
        return core.features.hasPstatePan;
    case special::uao:
        return core.features.hasPstateUao;
    case special::dit:
        return core.features.hasPstateDit;
    case special::ssbs:
        return core.features.pstateSsbsType == 2;
    case special::tco:
        return core.features.memoryTaggingSupportLevel != 0;
    case special::allint:
        return core.features.hasNmi;
    case special::fpcr:
    case special::fpsr:
    case special::nzcv:
    case special::daif:
    case special::spSel:
    case special::currentEL:
    case special::spEL0:
    case special::spEL1:
    case special::spEL2:
    case special::spsrEL1:
    case special::spsrEL2:
    case special::spsrEL3:
    case special::elrEL1:
    case special::elrEL2:
    case special::elrEL3:
    case special::spsrIrq:
    case special::spsrAbt:
    case special::spsrUnd:
    case special::spsrFiq:
        return true;
    case special::spsrEL12:
    case special::elrEL12:
        return core.features.hasVirtualizationHostExtensions;
    default:
        return false;
    }
}

// Checks accesses to EL2 registers from EL1: those of a guest hypervisor trap, or go elsewhere with HCR_EL2.NV2; others are UNDEFINED.
std::uint32_t SpecialRegisters::emitHypervisorRegisterCheck(CodeGen &code, std::uint32_t key) const
{
    CGLabel done;
    const auto place = std::ranges::find(nestedPlaces, key, &NestedPlace::key);
    if (core.features.hasVncrEL2 && place != std::end(nestedPlaces)) {
        code.mov(ecx, AccessOutcome::Allowed);
        code.test(variable(&core.here.nestedRegisters), place->condition);
        code.jump(HostCondition::NotZero, done);
    }
    code.mov(ecx, AccessOutcome::TrapToEl2);
    code.cmp(variable(&core.here.guestHypervisor), 0);
    code.jump(HostCondition::NotEqual, done);
    code.mov(ecx, AccessOutcome::Undefined);
    code.bind(done);
    return maybeUndefined | maybeTrapToEl2;
}

std::uint32_t SpecialRegisters::emitCheck(CodeGen &code, std::uint32_t key) const
{
    CGLabel done;
    if (core.features.hasNestedVirtualization && core.exceptionLevel == 1 && lowestLevel(key) == 2)
        return emitHypervisorRegisterCheck(code, key);
    if (core.exceptionLevel < lowestLevel(key))
        return undefinedAlways;

    switch (key) {
    case special::elrEL1:
    case special::spsrEL1:
        if (!core.features.hasNestedVirtualization || core.exceptionLevel > 1)
            break;
        code.mov(ecx, 0);
        code.cmp(variable(&core.here.hidesSavedState), 0);
        code.jump(HostCondition::Equal, done);
        code.mov(ecx, AccessOutcome::TrapToEl2);
        code.bind(done);
        return maybeTrapToEl2;
    case special::spEL0: // UNDEFINED while it is the current stack pointer
        code.mov(ecx, variable(&core.cpsrWord));
        code.and_(ecx, 1);
        code.xor_(ecx, 1);
        return maybeUndefined;
    case special::spsrEL12: // names that a host hypervisor has for its guest's registers
    case special::elrEL12:
        code.movzx(ecx, variable(&core.hostExtension));
        code.xor_(ecx, 1);
        return maybeUndefined;
    case special::daif:
        if (core.exceptionLevel)
            break;
        code.mov(ecx, 0);
        code.cmp(variable(&core.here.daifAccess), 0);
        code.jump(HostCondition::NotEqual, done);
        code.mov(ecx, AccessOutcome::TrapToEl1);
        code.bind(done);
        return maybeTrapToEl1;
    case special::fpcr:
    case special::fpsr:
        core.emitTestAccessTrapBits(code, CoreStateRuvel::floatingPointReasons);
        code.mov(ecx, 0);
        code.jump(HostCondition::Zero, done);
        code.mov(ecx, AccessOutcome::FloatingPointTrap);
        code.bind(done);
        return maybeFpTrap;
    default:
        break;
    }
    code.mov(ecx, 0);
    return onlyAllowed;
}

std::uint32_t SpecialRegisters::emitReadCheck(CodeGen &code, std::uint32_t key) const
{
    return has(key) ? emitCheck(code, key) : static_cast<std::uint32_t>(core.sysCoproc->emitSystemRegisterCheck(code, true, key));
}

std::uint32_t SpecialRegisters::emitWriteCheck(CodeGen &code, std::uint32_t key) const
{
    if (key == special::currentEL)
        return undefinedAlways;
    if (key == special::allint && core.features.hasNmi && core.exceptionLevel == 1) {
        CGLabel done;
        code.callHost(hostRoutine<&CoreStateRuvel::isAllInterruptMaskTrapped>, &core);
        code.test(eax, eax);
        code.mov(ecx, 0);
        code.jump(HostCondition::Zero, done);
        code.mov(ecx, AccessOutcome::TrapToEl2);
        code.bind(done);
        return maybeTrapToEl2;
    }
    return has(key) ? emitCheck(code, key) : static_cast<std::uint32_t>(core.sysCoproc->emitSystemRegisterCheck(code, false, key));
}

std::uint64_t *SpecialRegisters::storageOf(std::uint32_t key) const
{
    if (!core.features.hasEL2 && (key == special::spEL2 || key == special::elrEL2 || key == special::spsrEL2))
        return nullptr;
    switch (key) {
    case special::spEL0:
        return &core.spEL[0];
    case special::spEL1:
        return &core.spEL[1];
    case special::spEL2:
        return &core.spEL[2];
    case special::elrEL1:
    case special::elrEL12:
        return &core.elr[1];
    case special::elrEL2:
        return &core.elr[2];
    case special::elrEL3:
        return &core.elr[3];
    case special::spsrEL1:
    case special::spsrEL12:
        return &core.spsr[1];
    case special::spsrEL2:
        return &core.spsr[2];
    case special::spsrEL3:
        return &core.spsr[3];
    default:
        return nullptr;
    }
}

bool SpecialRegisters::mayLieInMemory(std::uint32_t key) const
{
    const auto place = std::ranges::find(nestedPlaces, key, &NestedPlace::key);
    return core.features.hasVncrEL2 && core.exceptionLevel == 1 && place != std::end(nestedPlaces) && place->offset;
}

// Accesses the register's place in memory if HCR_EL2.NV2 moves it there, and jumps to "done" with the access outcome in ecx.
void SpecialRegisters::emitMemoryAccess(CodeGen &code, std::uint32_t key, bool isRead, CGLabel &done) const
{
    const auto place = std::ranges::find(nestedPlaces, key, &NestedPlace::key);
    CGLabel isRegister;
    code.test(variable(&core.here.nestedRegisters), place->condition);
    code.jump(HostCondition::Zero, isRegister);
    if (isRead) {
        auto *value = reinterpret_cast<std::uint64_t *>(core.transferBuffer);
        code.callHost(&registerTable::readFromMemory, &core, place->offset, value);
        code.mov(r12, variable(value));
    } else
        code.callHost(&registerTable::writeToMemory, &core, place->offset, r12);
    code.mov(ecx, eax);
    code.jump(done);
    code.bind(isRegister);
}

// Puts the address of the register's value into rax. A host hypervisor that names ELR_EL1 or SPSR_EL1 means its own, those of EL2. A guest
// hypervisor that names those of EL2 gets those of EL1, where its exceptions are taken.
void SpecialRegisters::emitAddress(CodeGen &code, std::uint32_t key) const
{
    if (core.exceptionLevel == 1 && (key == special::elrEL2 || key == special::spsrEL2))
        key = key == special::elrEL2 ? special::elrEL1 : special::spsrEL1;
    code.mov(rax, storageOf(key));
    if (!core.features.hasVirtualizationHostExtensions || (key != special::elrEL1 && key != special::spsrEL1))
        return;
    CGLabel keep;
    code.cmp(variable(&core.here.hostRegime), 0);
    code.jump(HostCondition::Equal, keep);
    code.mov(rax, storageOf(key == special::elrEL1 ? special::elrEL2 : special::spsrEL2));
    code.bind(keep);
}

std::uint32_t SpecialRegisters::emitRead(CodeGen &code, std::uint32_t key) const
{
    if (!has(key))
        return static_cast<std::uint32_t>(core.sysCoproc->emitSystemRegisterRead(code, r12, key));

    CGLabel done;
    const bool maybeInMemory = mayLieInMemory(key);
    if (maybeInMemory)
        emitMemoryAccess(code, key, true, done);
    emitValue(code, key);
    emitReport(code, key, true);
    code.mov(ecx, 0);
    code.bind(done);
    return maybeInMemory ? maybeMemoryFault : onlyAllowed;
}

bool SpecialRegisters::emitQuietRead(CodeGen &code, std::uint32_t key, CGLabel &heard) const
{
    if (!has(key))
        return core.sysCoproc->emitQuietRead(code, r12, key, heard);
    if (mayLieInMemory(key) || key == special::fpsr)
        return false;
    if (core.sysCoproc) {
        code.cmp(variable(&core.sysCoproc->areReadsTraced), 0);
        code.jumpOwing(HostCondition::NotEqual, heard);
    }
    emitValue(code, key);
    return true;
}

// Reads the register's value into r12.
void SpecialRegisters::emitValue(CodeGen &code, std::uint32_t key) const
{
    const auto loadField = [&](const std::uint8_t &field, unsigned bit) {
        code.movzx(r12d, variable(&field));
        code.shl(r12, bit);
    };
    const auto loadStateBits = [&](std::uint32_t bits) {
        code.mov(r12d, variable(&core.cpsrWord));
        code.and_(r12d, bits);
    };
    switch (key) {
    case special::spSel:
        loadStateBits(1);
        break;
    case special::daif:
        loadStateBits(Pstate::allMasks);
        break;
    case special::currentEL:
        code.movzx(r12d, variable(&core.exceptionLevel));
        code.movzx(eax, variable(&core.here.guestHypervisor));
        code.add(r12, rax);
        code.shl(r12, 2);
        break;
    case special::pan:
        loadField(core.privilegedAccessNever, 22);
        break;
    case special::uao:
        loadField(core.userAccessOverride, 23);
        break;
    case special::dit:
        loadField(core.dataIndependentTiming, 24);
        break;
    case special::ssbs:
        loadField(core.speculativeStoreBypassSafe, 12);
        break;
    case special::tco:
        loadField(core.tagCheckOverride, 25);
        break;
    case special::allint:
        loadField(core.allInterruptMask, 13);
        break;
    case special::nzcv:
        core.emitLoadNZCV(code, r12);
        break;
    case special::fpcr:
        code.mov(r12d, variable(&core.fpscrControl));
        code.or_(r12d, variable(&core.fpcrExtension));
        break;
    case special::fpsr:
        core.emitLoadFpscrStatus(code, r12d);
        break;
    default:
        if (storageOf(key)) {
            emitAddress(code, key);
            code.mov(r12, memory(rax));
        } else if (std::uint32_t *storage = aarch32StorageOf(key))
            code.mov(r12d, variable(storage));
        else
            code.mov(r12, 0);
        break;
    }
}

std::uint32_t SpecialRegisters::emitWrite(CodeGen &code, std::uint32_t key) const
{
    if (!has(key))
        return static_cast<std::uint32_t>(core.sysCoproc->emitSystemRegisterWrite(code, r12, key));

    CGLabel done;
    const bool maybeInMemory = mayLieInMemory(key);
    if (maybeInMemory)
        emitMemoryAccess(code, key, false, done);
    if (const std::uint32_t mask = stateFieldMask(key))
        code.callHost(hostRoutine<&CoreStateRuvel::writePstateFields>, &core, r12, std::uint64_t{mask});
    else if (key == special::fpcr)
        code.callHost(hostRoutine<&CoreStateRuvel::writeFpcr>, &core, r12);
    else if (key == special::fpsr) {
        core.emitStoreSchedulerWords(code, true);
        code.callHost(hostRoutine<&CoreStateRuvel::writeFpsr>, &core, r12);
        core.emitLoadSchedulerWords(code, true);
    } else if (storageOf(key)) {
        emitStore(code, key);
    } else if (std::uint32_t *storage = aarch32StorageOf(key)) {
        constexpr std::uint32_t always = 0xFE1FFFFF, timing = 1 << 21, accessNever = 1 << 22, storeBypass = 1 << 23;
        code.and_(r12d, always | (core.features.hasPstateDit ? timing : 0) | (core.features.hasPstatePan ? accessNever : 0) | (core.features.pstateSsbsType ? storeBypass : 0));
        code.mov(variable(storage), r12d);
    }
    emitReport(code, key, false);
    code.mov(ecx, 0);
    code.bind(done);
    return maybeInMemory ? maybeMemoryFault : onlyAllowed;
}

void SpecialRegisters::emitStore(CodeGen &code, std::uint32_t key) const
{
    if ((key & 0x70F) == (special::spsrEL1 & 0x70F)) {
        code.mov(rax, core.spsrWritable);
        code.and_(r12, rax);
        if (core.isHalted) // code that is translated in Debug state is executed only there
            code.and_(variable(&core.debugState.unknownSavedStates), ~(1u << (storageOf(reached(key)) - core.spsr)));
    }
    emitAddress(code, key);
    code.mov(memory(rax), r12);
}

bool SpecialRegisters::emitQuietWrite(CodeGen &code, std::uint32_t key, CGLabel &heard) const
{
    if (!has(key))
        return false;
    if (key == special::daif)
        return emitQuietMaskWrite(code, r12d, stateFieldMask(key), heard);
    if (!storageOf(key) || mayLieInMemory(key))
        return false;
    if (core.sysCoproc) {
        code.cmp(variable(&core.sysCoproc->areWritesTraced), 0);
        code.jumpOwing(HostCondition::NotEqual, heard);
    }
    emitStore(code, key);
    return true;
}

bool SpecialRegisters::emitQuietMaskWrite(CodeGen &code, const HostArgument &value, std::uint64_t mask, CGLabel &heard) const
{
    // The interrupt masks that translated code can change without a call of the core. PSTATE.D isn't one, as software step depends on it;
    // nor are the masks of FIQs and aborts in AArch32, which can be locked.
    constexpr std::uint32_t lowerStatus = 0x3FF;
    const std::uint32_t ofInterrupts = core.isAArch64State() ? Pstate::interruptMasks : 1u << Pstate::I, others = static_cast<std::uint32_t>(mask) & ~ofInterrupts;
    if (!(mask & ofInterrupts) || mask & ~std::uint64_t{lowerStatus} || core.exceptionLevel == 0)
        return false;
    if (core.sysCoproc) {
        code.cmp(variable(&core.sysCoproc->areWritesTraced), 0);
        code.jumpOwing(HostCondition::NotEqual, heard);
    }
    code.cmp(variable(&core.hasPendingInterrupts), 0);
    code.jumpOwing(HostCondition::NotEqual, heard);
    value.load(code, eax);
    code.xor_(eax, variable(&core.cpsrWord));
    code.and_(eax, static_cast<std::uint32_t>(mask)); // the bits that change
    if (others) {
        code.test(eax, others);
        code.jumpOwing(HostCondition::NotZero, heard);
    }
    code.xor_(variable(&core.cpsrWord), eax);
    return true;
}

// Reports the access to trace tools, as those to other system registers are reported.
void SpecialRegisters::emitReport(CodeGen &code, std::uint32_t key, bool isRead) const
{
    if (!core.sysCoproc)
        return;
    CGLabel unheard;
    code.cmp(variable(isRead ? &core.sysCoproc->areReadsTraced : &core.sysCoproc->areWritesTraced), 0);
    code.jump(HostCondition::Equal, unheard);
    if (isRead)
        code.callHost(hostRoutine<&SysCoproc::reportSpecialRead>, core.sysCoproc, key, r12);
    else
        code.callHost(hostRoutine<&SysCoproc::reportSpecialWrite>, core.sysCoproc, key, r12);
    code.bind(unheard);
}

std::uint32_t SpecialRegisters::reached(std::uint32_t key) const
{
    if (key == special::elrEL1 && core.here.hostRegime)
        return special::elrEL2;
    if (key == special::spsrEL1 && core.here.hostRegime)
        return special::spsrEL2;
    if (core.exceptionLevel == 1 && (key == special::elrEL2 || key == special::spsrEL2))
        return key == special::elrEL2 ? special::elrEL1 : special::spsrEL1;
    if (key == special::elrEL12 || key == special::spsrEL12)
        return key == special::elrEL12 ? special::elrEL1 : special::spsrEL1;
    return key;
}

std::uint64_t SpecialRegisters::peek(std::uint32_t key) const
{
    if (const std::uint32_t mask = stateFieldMask(key))
        return core.getPstateAsSpsr() & mask;
    if (key == special::fpcr)
        return core.fpscrControl | core.fpcrExtension;
    if (key == special::fpsr)
        return core.fpscrStatus;
    if (const std::uint64_t *const storage = storageOf(key))
        return *storage;
    const std::uint32_t *const storage = aarch32StorageOf(key);
    return storage ? *storage : 0;
}

std::uint32_t *SpecialRegisters::aarch32StorageOf(std::uint32_t key) const
{
    constexpr std::uint32_t number = 0x700;
    if (core.features.max32BitEL < 1 || (key & ~number) != special::spsrIrq)
        return nullptr;
    const std::uint32_t mode = key == special::spsrIrq ? IrqMode
                               : key == special::spsrAbt ? AbortMode
                               : key == special::spsrUnd ? UndefinedMode
                                                         : FiqMode;
    return core.banked.record(mode, BankedRegisters::spsrNumber).storage;
}
