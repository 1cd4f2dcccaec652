/*
 * Holds the registers of a core with exception levels and works out which copy of them, and which
 * width, counts at the moment. Mode changes go through switchRegisterBank, which exchanges banks
 * between AArch32 modes, stack pointers between AArch64 modes, and calls changeRegisterFile to
 * copy values when the execution state changes. Translated code gets register addresses from here;
 * debuggers use indexes, which lead to the AArch32 or AArch64 copy by the width of the level that
 * owns the register. registerTraceSources configures the banks, so it has to run before they are
 * used.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Component/PointerAuthentication.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/StateRuvel/AllocationTags.h"
#include "Core/StateRuvel/FineGrainedTraps.h"
#include "Core/StateRuvel/LevelAccessControls.h"
#include "Core/StateRuvel/MemoryBlocks.h"
#include "Features/CoreFeatures.h"
#include "HostCode/CodeGen.h"
#include "Memory/VMSA/VMSA.h"
#include "Translator/DecodedInst.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::uint32_t aarch32Bit = 1u << 4; // set in the encodings of AArch32 modes

// The AArch32 register that AArch64 has as an X register.
struct BankedPlace {
    std::uint32_t mode;
    std::uint32_t number;
};

// Follows the architecture's mapping. X16 to X23 are pairs with LR at the even number: 18 takes
// pairs[1] and 14, which is LR_svc, and 19 is SP_svc. From 24 on, the registers are FIQ's: 24 is
// R8_fiq and 30 is LR_fiq.
constexpr BankedPlace aarch32Register(std::uint32_t index)
{
    constexpr std::uint32_t pairs[] = {IrqMode, SupervisorMode, AbortMode, UndefinedMode}; // LR and SP of each
    if (index < 15)
        return {UserMode, index};
    if (index == 15)
        return {HypMode, 13};
    if (index < 24)
        return {pairs[(index - 16) / 2], index % 2 ? 13u : 14u};
    return {FiqMode, index - 16};
}

// Which fields of a saved PSTATE the core has.
std::uint64_t psrWritableMask(const CoreFeatures &features)
{
    // N, Z, C, V, SS, IL, D, A, I, F and the mode; T, Q, GE, J and IT where AArch32 code can run.
    std::uint64_t mask = 0xF03003CF;
    // If at least EL0 can use AArch32, a saved PSTATE may have either layout, so the mask needs
    // the bits of both.
    if (features.max32BitEL >= 0)
        mask |= 0x0E0FFE30;
    else if (features.reports.keepsModeBit4)
        mask |= 0x10;
    if (features.hasPstatePan)
        mask |= 1u << 22;
    // Bit 23 is UAO in the AArch64 layout and SSBS in the AArch32 one, so either feature makes it
    // writable. In the AArch64 layout, SSBS is bit 12.
    if (features.hasPstateUao || features.pstateSsbsType)
        mask |= 1u << 23;
    if (features.hasPstateDit)
        mask |= 1u << 24;
    if (features.pstateSsbsType)
        mask |= 1u << 12;
    if (features.hasNmi)
        mask |= 1u << 13;
    // These two bits are BTYPE in the AArch64 layout but belong to IT in the AArch32 one, so they
    // may be in the mask already.
    if (features.branchTargetChecks)
        mask |= 3u << 10;
    if (features.hasTagCheckOverride())
        mask |= 1u << 25;
    return mask;
}

}

CoreStateRuvel::CoreStateRuvel(std::string instanceName, const CoreFeatures &features)
    : CoreState(std::move(instanceName), features)
    , RegistersOfEachReset(features.controlRegisters)
    , fineGrainedTraps(features.hasFgt && features.hasEL2 ? std::make_unique<FineGrainedTraps>(*this) : nullptr)
    , tags(features.memoryTaggingSupportLevel ? &addUnit<AllocationTags>(*this) : nullptr)
    , spsrWritable(psrWritableMask(features))
    , banked(r)
    , randomNumbers(features.randomNumberSeed)
    , controls(std::make_unique<LevelAccessControls>(*this))
{
    // Control registers such as CPTR_EL3 are kept twice, as written and as applied. A definition
    // names the written words and gives the function that carries them over to the state in use,
    // so code that needs the value in effect has to read the applied copy.
    lateRegisters.define(lateRegister::Sctlr, [this] {
        updateCurrentSCTLR();
        if (mmu) {
            mmu->writeSctlr(sctlr[SecureBank], SecureBank);
            mmu->writeSctlr(sctlr[NonSecureBank], NonSecureBank);
        }
        if (this->features.hasNmi)
            evaluateInterrupts(); // NMI and SPINTMASK say which are masked
    }, sctlr[SecureBank], sctlr[NonSecureBank]);
    lateRegisters.define(lateRegister::Hsctlr, [this] {
        updateCurrentSCTLR();
        if (mmu)
            mmu->writeSctlrEl2(sctlr[HypBank]);
        if (this->features.hasNmi)
            evaluateInterrupts();
    }, sctlr[HypBank]);
    lateRegisters.define(lateRegister::Hcr, [this] { applyHCR(); }, hcr.written);
    lateRegisters.define(lateRegister::Cpacr, [this] {
        // CoprocessorsAR::isAllowed goes by this copy, not by cpacr itself.
        cpacrEffective = cpacr;
        updateCoprocessorAccessSummary();
    }, cpacr);
    lateRegisters.define(lateRegister::Hcptr, [this] { applyHCPTR(); }, hcptr.written);
    lateRegisters.define(lateRegister::Hdcr, [this] { applyHDCR(); }, hdcr.written);
    lateRegisters.define(lateRegister::Scr, [this] { applySCR(); }, scr);
    lateRegisters.define(lateRegister::CptrEl3, [this] {
        cptrEL3.applied = cptrEL3.written;
        updateCoprocessorAccessSummary();
    }, cptrEL3.written);
    lateRegisters.define(lateRegister::Hcrx, [this] {
        applyHCRX();
        evaluateInterrupts();
    }, hcrxWritten);
    lateRegisters.define(lateRegister::Sder, [this] { sder.applied = sder.written; }, sder.written);
    lateRegisters.define(lateRegister::AcceleratorData, [this] { accData.applied = accData.written; }, accData.written);
    if (features.hasPointerAuthentication || features.hasGenericAuthentication)
        addUnit<PointerAuthentication>(*this);
    if (features.mopsOption)
        addUnit<MemoryBlocks>(*this);
}

// Defined here because the unique_ptr members need FineGrainedTraps and LevelAccessControls as
// complete types to delete them.
CoreStateRuvel::~CoreStateRuvel() = default;

void CoreStateRuvel::registerTraceSources()
{
    CoreState::registerTraceSources();
    traces->describeRegisters = [this](CoreTrace source, const CoreTraceSources::Report &report) { return describeRegisters(source, report); };
    // On the oldest cores, all encodings with the upper bit set are modes.
    const auto substituteMode = [](std::uint32_t mode) -> std::uint32_t { return mode == 0x19 ? UndefinedMode : mode & 0x10 ? SystemMode : mode; };
    // With the substitute, 0x14 behaves like System mode; without it, 0x14 stays invalid. 0x05
    // lacks the upper bit and is invalid either way.
    banked.configure(features.hasSecurityExtension, features.hasEL2, features.isBeforeVersion7() ? substituteMode : std::function<std::uint32_t(std::uint32_t)>());
    if (features.max32BitEL >= 0)
        for (const InstructionSet set : {InstructionSet::A32, InstructionSet::T32, InstructionSet::Kestrix})
            contexts32[static_cast<std::uint32_t>(set)] = addInstructionSetContext(set);
    nameSystemRegisters();
    el3IsAArch64 = true;
    cpsrWord = 0x3CD; // EL3 with its own stack pointer, everything masked
    a64Context = addInstructionSetContext(InstructionSet::A64);
    cptrEL3 = {features.controlRegisters.cptrEL3.value, features.controlRegisters.cptrEL3.value};
    // The same number as ClearWritten in changeRegisterFile, which is the only choice there that
    // looks at the marks.
    constexpr std::uint32_t ofWrittenRegisters = 3;
    banked.countsWrites = features.clearRegTopEret == ofWrittenRegisters;
    resetLevel = features.hasEL3 ? 3 : features.hasEL2 ? 2 : 1;
    // Without Secure EL2, EL2 exists only in Non-secure state, so a core that has it as its
    // highest level must start there.
    resetNonSecure = !features.hasEL3 && (features.nonSecureWithoutEL3 || (features.hasEL2 && !features.hasSecureEL2));
}

// --- Execution states

bool CoreStateRuvel::setResetRegisterWidth(bool wanted)
{
    // The comparison is signed because max32BitEL can be negative, and as an unsigned number -1
    // would be above every level. If the reset level can't use AArch32, a wish for it is
    // overruled; the return value tells what was chosen. resetLevel is set in
    // registerTraceSources, which has to run before.
    const bool canBeAArch32 = static_cast<std::int32_t>(resetLevel) <= features.max32BitEL;
    resetWidthAArch64 = features.hasAArch64 && (wanted || !canBeAArch32);
    return resetWidthAArch64;
}

void CoreStateRuvel::writeRvbar(std::uint64_t value)
{
    rvbar = value & features.controlRegisters.rvbar.writable;
}

std::uint32_t CoreStateRuvel::getInstructionSetState() const
{
    // In AArch32 state, this is J and T as an index into contexts32: 0 for A32, 1 for T32, 2 for J
    // alone and 3 for both. The value 4 stands for AArch64, which has its own context pointer.
    return aarch64 ? 4 : (cpsrWord >> 24 & 1) << 1 | (cpsrWord >> 5 & 1);
}

CoreStateContext *CoreStateRuvel::getTranslationContext()
{
    CoreStateContext *context = aarch64 ? a64Context : chooseExecutionContext();
    // The flag forces a new selection even if the context is the same as before.
    if (context != currentContext() || runFlags & RunFlag::ContextChanged)
        selectExecutionContext(context);
    return context;
}

void CoreStateRuvel::setPC(std::uint64_t address)
{
    // Goes by the current instruction set, so T, J and the execution state have to be up to date
    // before the call. The masks have 32 bits and also clear the upper half: 0x100008003 becomes
    // 0x8002 in T32 and 0x8000 in A32.
    if (!aarch64)
        address &= getInstructionSetState() ? 0xFFFFFFFEu : 0xFFFFFFFCu;
    pc = address;
}

CoreStateContext *CoreStateRuvel::chooseExecutionContext()
{
    // The entry for J alone is null. The A32 context stands in for it then, with the illegal state
    // set, so callers get a context in that case too.
    CoreStateContext *context = contexts32[getInstructionSetState()];
    if (context)
        return context;
    setIllegalState(true); // J without T selects no instruction set
    return contexts32[0];
}

void CoreStateRuvel::setSecurityState(bool toNonSecure, std::uint32_t level)
{
    // EL3 is always Secure, and on the way down from it SCR.NS decides, whatever the caller
    // passed. The argument counts only for changes between lower levels.
    if (level == 3)
        toNonSecure = false;
    else if (exceptionLevel == 3)
        toNonSecure = scrFlags.ns;
    if (level == exceptionLevel && toNonSecure == static_cast<bool>(nonSecure))
        return;
    // Level and security state are set before the calls below, so that these find the new state.
    exceptionLevel = static_cast<std::uint8_t>(level);
    nonSecure = toNonSecure;
    if (memory)
        memory->setTranslationContext(nonSecure, level, isRealm());
    enterLevel();
}

std::uint32_t CoreStateRuvel::levelOfMode(std::uint32_t mode) const
{
    constexpr std::uint32_t aarch32Bit = 1 << 4;
    // AArch64 modes have their level in bits 3 and 2: 0x0D gives 3 and 0x05 gives 1.
    if (!(mode & aarch32Bit))
        return mode >> 2 & 3;
    switch (mode) {
    case UserMode:
        return 0;
    case MonitorMode:
        return 3;
    case HypMode:
        return features.hasEL2 ? 2 : exceptionLevel;
    default:
        // If EL3 uses AArch32, the privileged modes of Secure state are at EL3.
        return !scrFlags.ns && !el3IsAArch64 ? 3 : 1;
    }
}

bool CoreStateRuvel::isSecureEL2Enabled() const
{
    return features.hasSecureEL2 && (scrFlags.eel2 || !features.hasEL3);
}

bool CoreStateRuvel::isEL2EnabledIn(bool inNonSecure) const
{
    return features.hasEL2 && (inNonSecure || isSecureEL2Enabled());
}

bool CoreStateRuvel::isEL2AArch64() const
{
    if (features.max32BitEL < 2)
        return true;
    // No level can use AArch64 below one that uses AArch32, so an AArch32 EL3 settles it. Secure
    // EL2 exists only in AArch64, which is why SCR.RW isn't consulted for it.
    if (!el3IsAArch64)
        return false;
    return (isSecureEL2Enabled() && !scrFlags.ns) || hasBit(scr, Scr::RW);
}

bool CoreStateRuvel::isEL1AArch64() const
{
    if (features.max32BitEL < 1)
        return true;
    // If EL2 isn't enabled in the current security state, EL3 is directly above EL1 and SCR.RW
    // decides. Otherwise HCR.RW does, except that with the host extension and TGE the answer is
    // AArch64 whatever HCR.RW holds, provided EL2 uses AArch64 itself.
    const bool belowEL2 = features.hasEL2 && (scrFlags.ns || isSecureEL2Enabled());
    if (!belowEL2)
        return el3IsAArch64 && hasBit(scr, Scr::RW);
    return isEL2AArch64() && ((hostExtension && isTgeSet()) || hasBit(hcr.applied, Hcr::RW));
}

// True means AArch64. For level 0 the answer comes from the current mode, so it describes EL0 only
// while the core runs there.
bool CoreStateRuvel::registerWidthOfLevel(std::uint32_t level) const
{
    switch (level) {
    case 1:
        return isEL1AArch64();
    case 2:
        return isEL2AArch64();
    case 3:
        return el3IsAArch64;
    default:
        return !(cpsrWord & aarch32Bit);
    }
}

// --- Registers as translated code addresses them

void *CoreStateRuvel::getRegisterAddress(RegisterId id)
{
    if (!aarch64)
        return CoreState::getRegisterAddress(id);
    if (guest::isInClass(id, guest::x0, 31))
        return &x[id - guest::x0];
    // Three names share each vector register: offsets 5, 37 and 69 from z0 all lead to register 5.
    if (guest::isInClass(id, guest::z0, 96)) // these 96 end with the D registers
        return vectorRegister((id - guest::z0) % 32);
    if (guest::isInClass(id, guest::temporary0, 2))
        return &temporaries64[id - guest::temporary0];
    switch (id) {
    case guest::sp:
        return &sp;
    case guest::spTemporary:
        return &spTemporary;
    case guest::elr:
        // The address is that of the level at the time of the call, so it must not be used after a
        // change of level.
        return &elr[exceptionLevel];
    default:
        return nullptr;
    }
}

void *CoreStateRuvel::getRegisterAddressForWrite(RegisterId id)
{
    if (!aarch64)
        return CoreState::getRegisterAddressForWrite(id);
    if (guest::isInClass(id, guest::s0))
        return vectorRegister(id - guest::s0);
    // ELR has no address for writes, so callers have to expect null, as emitStoreRegister32 does.
    return id == guest::elr ? nullptr : getRegisterAddress(id);
}

void *CoreStateRuvel::getNarrowRegisterAddress(RegisterId id)
{
    if (!aarch64)
        return CoreState::getNarrowRegisterAddress(id);
    return guest::isInClass(id, guest::s0) ? vectorRegister(id - guest::s0) : getRegisterAddress(id);
}

void *CoreStateRuvel::getVectorRegisterAddress(RegisterId id)
{
    if (!aarch64)
        return CoreState::getVectorRegisterAddress(id);
    return guest::isVector(id) ? vectorRegister((id - guest::z0) % 32) : nullptr;
}

// In AArch64 the base is x[20]. 16 words of 8 bytes below it is x[4], at a displacement of -128,
// the lowest that fits in a signed byte.
CoreRegisters::HotRegisterBlock CoreStateRuvel::getHotRegisterBlock(unsigned width)
{
    // With short offsets, instructions reach 16 words in each direction from the base: all but the first four registers, which are mostly
    // pinned.
    return width == 32 ? CoreState::getHotRegisterBlock(width) : HotRegisterBlock{x, x + 4 + 16};
}

int CoreStateRuvel::coreRegisterIndex(RegisterId id) const
{
    if (!aarch64)
        return CoreState::coreRegisterIndex(id);
    if (id == guest::sp)
        return 31;
    return guest::isInClass(id, guest::x0, 31) ? static_cast<int>(id - guest::x0) : -1;
}

// Writing the 32-bit name of a register clears the rest of it.
void CoreStateRuvel::emitStoreRegister32(CodeGen &code, RegisterId id, HostRegister from)
{
    if (!aarch64) {
        CoreState::emitStoreRegister32(code, id, from);
        return;
    }
    auto *storage = static_cast<std::uint64_t *>(getRegisterAddressForWrite(id));
    if (!storage)
        return;
    // On x86-64, writing EAX clears the upper half of RAX, so the 64-bit store also clears the
    // upper half of the guest register. RAX is lost. For a vector register, the next 64 bits are
    // cleared as well.
    code.mov(x64::eax, from.as(4));
    code.mov(variable(storage), x64::rax);
    if (guest::isVector(id))
        code.mov(variable(storage + 1), 0);
}

// --- Registers as debuggers see them

std::uint64_t &CoreStateRuvel::stackPointerOf(std::uint32_t mode)
{
    // Bit 0 of an AArch64 mode says whether the level uses its own stack pointer: 0x0D gives
    // spEL[3], but 0x0C gives spEL[0].
    return spEL[mode & 1 ? mode >> 2 & 3 : 0];
}

std::uint64_t CoreStateRuvel::readStackPointer(std::uint32_t level) const
{
    // The stack pointer in use is in sp, and its place in spEL is out of date until the mode
    // changes. In AArch32 state none of them is in use, so spEL has them all.
    const std::uint32_t inUse = cpsrWord & 1 ? exceptionLevel : 0;
    return aarch64 && level == inUse ? sp : spEL[level];
}

void CoreStateRuvel::writeStackPointer(std::uint64_t value, std::uint32_t level)
{
    const std::uint32_t inUse = cpsrWord & 1 ? exceptionLevel : 0;
    (aarch64 && level == inUse ? sp : spEL[level]) = value;
}

void CoreStateRuvel::writeSpsr(std::uint64_t value, std::uint32_t level)
{
    spsr[level] = value & spsrWritable;
}

// Returns the word with the value if the register belongs to a level in AArch32, or null if the
// AArch64 copy counts. The pointer is good only until the next mode change, which moves values
// between the live words and the blocks.
std::uint32_t *CoreStateRuvel::findAArch32Register(std::uint32_t index)
{
    static constexpr struct {
        std::uint32_t index, level, mode, number;
    } ofLevels[] = {
        {IndexSpEL3, 3, MonitorMode, 13},
        {IndexElrEL2, 2, HypMode, BankedRegisters::elrHypNumber},
        {IndexElrEL3, 3, MonitorMode, 14},
        {IndexSpsrEL1, 1, SupervisorMode, BankedRegisters::spsrNumber},
        {IndexSpsrEL2, 2, HypMode, BankedRegisters::spsrNumber},
        {IndexSpsrEL3, 3, MonitorMode, BankedRegisters::spsrNumber},
    };
    if (aarch64 || (index == IndexSpsrEL3 && !features.showsMonitorStatusOfEL3))
        return nullptr;
    if (index < 31) {
        // If EL1 uses AArch64, User mode is the only AArch32 mode.
        const BankedPlace place = aarch32Register(index);
        // Decided by the level that owns the banked register, not by the current one. If EL0 uses
        // AArch32 below an AArch64 EL1, index 18 is X18 and not LR_svc.
        const bool isWide = place.mode == HypMode ? registerWidthOfLevel(2) : place.mode != UserMode && isEL1AArch64();
        return isWide ? nullptr : banked.record(place.mode, place.number).storage;
    }
    const auto row = std::ranges::find(ofLevels, index, [](const auto &each) { return each.index; });
    return row == std::end(ofLevels) || registerWidthOfLevel(row->level) ? nullptr : banked.record(row->mode, row->number).storage;
}

std::uint64_t CoreStateRuvel::readRegisterByIndex(std::uint32_t index)
{
    constexpr std::uint32_t hypStackPointer = 15;
    const std::uint32_t *const narrow = findAArch32Register(index);
    // Without EL2, Hyp mode falls back to the User bank, so the lookup for index 15 may have found
    // SP_usr.
    if (index == hypStackPointer && !aarch64 && !features.hasEL2)
        return 0;
    // An AArch32 register supplies only the lower half; the upper one waits in x. With 0x12345678
    // in R0 and 0xFFFFFFFF00000000 in x[0], the result is 0xFFFFFFFF12345678.
    if (index < 31)
        return narrow ? (x[index] & ~0xFFFFFFFFull) | *narrow : x[index];
    if (narrow)
        return *narrow;
    const std::uint32_t level = exceptionLevel;
    switch (index) {
    case IndexSp:
        return sp;
    case IndexSpEL0:
    case IndexSpEL1:
    case IndexSpEL2:
    case IndexSpEL3:
        return readStackPointer(index - IndexSpEL0);
    case IndexElrEL1:
    case IndexElrEL2:
    case IndexElrEL3:
        return elr[index - IndexElrEL1 + 1];
    case IndexSpsrEL1:
    case IndexSpsrEL2:
    case IndexSpsrEL3:
        return spsr[index - IndexSpsrEL1 + 1];
    case IndexPc:
        return pc;
    case IndexElr:
        // Calls itself with the index for the level, so that the AArch32 copy is considered again.
        // EL0 has no ELR and reads 0.
        return level ? readRegisterByIndex(IndexElrEL1 + level - 1) : 0;
    case IndexPstate:
        return getPstateAsSpsr();
    case IndexSpsr:
        return level ? readRegisterByIndex(IndexSpsrEL1 + level - 1) : 0;
    default:
        return 0;
    }
}

void CoreStateRuvel::writeRegisterByIndex(std::uint32_t index, std::uint64_t value)
{
    std::uint32_t *const narrow = findAArch32Register(index);
    if (index < 31) {
        settleFlags(); // they may have to be computed from registers that were compared: see NamesComparison
        // The whole value goes to x even if an AArch32 register takes the lower half, because
        // readRegisterByIndex gets the upper half from here.
        x[index] = value;
        writtenRegisters[index] = 1;
    }
    if (narrow)
        *narrow = static_cast<std::uint32_t>(index >= IndexSpsrEL1 ? value & spsrWritable : value);
    // What an AArch32 register has taken must not go on to the switch, which would change the
    // AArch64 copy too.
    if (narrow || index < 31)
        return;
    const std::uint32_t level = exceptionLevel;
    switch (index) {
    case IndexSp:
        sp = value;
        break;
    case IndexSpEL0:
    case IndexSpEL1:
    case IndexSpEL2:
    case IndexSpEL3:
        writeStackPointer(value, index - IndexSpEL0);
        break;
    case IndexElrEL1:
    case IndexElrEL2:
    case IndexElrEL3:
        writeElr(value, index - IndexElrEL1 + 1);
        break;
    case IndexSpsrEL1:
    case IndexSpsrEL2:
    case IndexSpsrEL3:
        writeSpsr(value, index - IndexSpsrEL1 + 1);
        break;
    case IndexPc:
        setPC(value);
        break;
    case IndexElr:
        if (level)
            writeRegisterByIndex(IndexElrEL1 + level - 1, value);
        break;
    case IndexPstate:
        replacePstate(static_cast<std::uint32_t>(value), PstateLayout::AArch64);
        break;
    case IndexSpsr:
        if (level)
            writeRegisterByIndex(IndexSpsrEL1 + level - 1, value);
        break;
    }
}

// --- Between the register files

void CoreStateRuvel::switchRegisterBank(std::uint32_t oldMode, std::uint32_t newMode)
{
    const bool from32 = oldMode & aarch32Bit;
    const bool to32 = newMode & aarch32Bit;
    if (from32 && to32) {
        banked.switchMode(oldMode, newMode);
        return;
    }
    if (!from32 && !to32) {
        // Saving has to come first, as both modes may share a place: from EL1 with SP_EL0 (0x04)
        // to EL0 (0x00), both are spEL[0], and sp keeps its value.
        stackPointerOf(oldMode) = sp;
        sp = stackPointerOf(newMode);
        return;
    }
    changeRegisterFile(oldMode, newMode);
}

// Between AArch32 and AArch64, registers have other names, so a change of execution state copies their values. Levels that stay in AArch32
// keep theirs.
void CoreStateRuvel::changeRegisterFile(std::uint32_t oldMode, std::uint32_t newMode)
{
    const bool from32 = oldMode & aarch32Bit;
    const std::uint32_t upper = levelOfMode(from32 ? newMode : oldMode); // the level that uses AArch64
    // If only EL0 uses AArch32, R0 to R14 are all that has to be carried. If EL1 does too, X16 to
    // X30 and SPSR_EL1 stand for its banked registers. Under EL3, X15, ELR_EL2 and SPSR_EL2 may
    // likewise stand for those of Hyp mode.
    const bool withEL1 = upper >= 2 && !isEL1AArch64();
    const bool withEL2 = upper == 3 && !isEL2AArch64() && scrFlags.ns;
    const auto forEach = [&](auto carry) {
        for (std::uint32_t index = 0; index < 31; ++index) {
            const BankedPlace place = aarch32Register(index);
            if (index < 15 || (index == 15 ? withEL2 : withEL1))
                carry(x[index], banked.record(place.mode, place.number));
        }
    };

    if (from32) {
        // Returning to User mode first saves the old mode's registers, gathers the write marks
        // that the lambda below looks at, and leaves the banks in the state from which the
        // opposite direction starts.
        banked.switchMode(oldMode, UserMode);
        // The architecture leaves it open whether the upper halves are kept.
        const auto combined = [this](std::uint64_t wide, const RegisterRecord &reg) {
            const std::uint32_t narrow = *reg.storage;
            enum { Keep, Clear, ClearSome, ClearWritten };
            // With 0xAAAAAAAA00000005 in the X register and 6 in the AArch32 one, Keep gives
            // 0xAAAAAAAA00000006 and Clear gives 6. ClearWritten also gives 6, as the lower halves
            // differ. If both were 5, it would clear only a marked register, since a write of the
            // same value shows in no other way. ClearSome draws anew for each register.
            const std::uint32_t choice = features.clearRegTopEret;
            const bool clears = choice == Clear || (choice == ClearSome && randomNumbers() & 1)
                                || (choice == ClearWritten && (reg.isWritten || narrow != static_cast<std::uint32_t>(wide)));
            return clears ? narrow : (wide & ~0xFFFFFFFFull) | narrow;
        };
        forEach([&](std::uint64_t &wide, const RegisterRecord &reg) { wide = combined(wide, reg); });
        if (withEL1)
            spsr[1] = banked.read(SupervisorMode, BankedRegisters::spsrNumber);
        if (withEL2) {
            spsr[2] = banked.read(HypMode, BankedRegisters::spsrNumber);
            elr[2] = combined(elr[2], banked.record(HypMode, BankedRegisters::elrHypNumber));
        }
        banked.forgetWrites();
        sp = stackPointerOf(newMode);
        return;
    }

    // The banks stay in User mode while AArch64 code runs, so the storage pointers lead to the
    // right words. The upper halves remain in x, where they are found on the way back.
    forEach([](std::uint64_t wide, RegisterRecord &reg) { *reg.storage = static_cast<std::uint32_t>(wide); });
    if (withEL1)
        *banked.record(SupervisorMode, BankedRegisters::spsrNumber).storage = static_cast<std::uint32_t>(spsr[1]);
    if (withEL2) {
        *banked.record(HypMode, BankedRegisters::spsrNumber).storage = static_cast<std::uint32_t>(spsr[2]);
        banked.elrHyp = static_cast<std::uint32_t>(elr[2]);
    }
    // Has to follow the copies, because it loads the new mode's registers from the words that were
    // just written.
    banked.switchMode(UserMode, newMode);
    // Only the old stack pointer is saved and none is loaded: AArch32 modes have theirs among the
    // banked registers.
    stackPointerOf(oldMode) = sp;
    // Marks count from the entry to AArch32, so older ones must not survive to the next exception.
    banked.forgetWrites();
}
