/*
 * Holds the control registers, security state and User-mode register transfers of a core with
 * exception levels. A write merges the writable bits into the stored value through lateRegisters,
 * and the function defined for that register in the constructor later passes the result on to
 * memory, interrupt routing and coprocessor access. Code that must follow the architecture's
 * timing therefore reads the applied copies or scrFlags, while reads by software see the stored
 * value. Changes of level or world all meet in setSecurityState, which applySCR also calls.
 */
#include "Core/StateAR/CoreStateAR.h"

#include "Features/CoreFeatures.h"
#include "Features/UnpredictablePolicy.h"
#include "Memory/MemoryInterface.h"
#include "Translator/DecodedInst.h"

#include <bit>
#include <cstring>
#include <utility>

CoreStateAR::CoreStateAR(std::string instanceName, const CoreFeatures &features)
    : CoreState(std::move(instanceName), features)
    , RegistersOfEachReset(features.controlRegisters)
    , banked(r)
{
    // These functions must not run before the derived class is constructed, since
    // updateCurrentSCTLR is pure virtual here. Memory gets both banks because one write can change
    // the shared bits in both.
    lateRegisters.define(syncuniq::Sctlr, [this] {
        updateCurrentSCTLR();
        if (memory) {
            memory->writeSctlr(sctlr[SecureBank], SecureBank);
            memory->writeSctlr(sctlr[NonSecureBank], NonSecureBank);
        }
    }, sctlr[SecureBank], sctlr[NonSecureBank]);
    lateRegisters.define(syncuniq::Hsctlr, [this] {
        updateCurrentSCTLR();
        if (memory)
            memory->writeSctlrEl2(sctlr[HypBank]);
    }, sctlr[HypBank]);
    lateRegisters.define(syncuniq::Hcr, [this] { applyHCR(); }, hcr.written);
    lateRegisters.define(syncuniq::Hcptr, [this] { applyHCPTR(); }, hcptr.written);
    lateRegisters.define(syncuniq::Hdcr, [this] { applyHDCR(); }, hdcr.written);
    lateRegisters.define(syncuniq::Scr, [this] { applySCR(); }, scr);
}

CoreStateAR::~CoreStateAR() = default;

void CoreStateAR::registerTraceSources()
{
    CoreState::registerTraceSources();
    // The oldest cores have all modes with the upper bit set.
    const auto substitute = [](std::uint32_t mode) -> std::uint32_t { return mode == 0x19 ? UndefinedMode : mode & 0x10 ? SystemMode : mode; };
    // With the substitute, 0x19 becomes Undefined mode, another value with bit 4 set becomes
    // System mode, and one without it, such as 0x05, stays as it is. From version 7 on the
    // function is empty.
    banked.configure(features.hasSecurityExtension, features.hasEL2, features.isBeforeVersion7() ? substitute : std::function<std::uint32_t(std::uint32_t)>());
    if (features.max32BitEL < 0)
        return;
    // The fourth entry stays null, which is how chooseExecutionContext recognises a state without
    // an instruction set.
    for (const InstructionSet set : {InstructionSet::A32, InstructionSet::T32, InstructionSet::Kestrix})
        contexts32[static_cast<std::uint32_t>(set)] = addInstructionSetContext(set);
}

CoreStateContext *CoreStateAR::chooseExecutionContext()
{
    CoreStateContext *context = contexts32[getInstructionSetState()];
    if (context)
        return context;
    setIllegalState(true); // J without T selects no instruction set
    return contexts32[0];
}

void CoreStateAR::setSecurityState(bool toNonSecure, std::uint32_t level)
{
    // The caller's choice of world counts only for a move between levels below 3. On leaving level
    // 3 the applied NS flag replaces it, so an SCR write that still waits has no effect here.
    if (level == 3)
        toNonSecure = false;
    else if (currentLevelByte == 3)
        toNonSecure = scrFlags.ns;
    if (level == currentLevelByte && toNonSecure == static_cast<bool>(nonSecure))
        return;
    // Both fields change before memory and enterLevel are told, so that whatever these read from
    // the core is already new.
    currentLevelByte = static_cast<std::uint8_t>(level);
    nonSecure = toNonSecure;
    if (memory)
        memory->setTranslationContext(nonSecure, level, isRealm());
    enterLevel();
}

std::uint32_t CoreStateAR::levelOfMode(std::uint32_t mode) const
{
    constexpr std::uint32_t aarch32Bit = 1 << 4;
    // An AArch64 mode has its level in bits 2 and 3: 0x9 gives 2, and 0xD gives 3.
    if (!(mode & aarch32Bit))
        return mode >> 2 & 3;
    switch (mode) {
    case UserMode:
        return 0;
    case MonitorMode:
        return 3;
    case HypMode:
        return features.hasEL2 ? 2 : currentLevelByte;
    default:
        // Without an AArch64 EL3 the Secure privileged modes are EL3's.
        return !scrFlags.ns && !el3IsAArch64 ? 3 : 1;
    }
}

bool CoreStateAR::isSecureEL2Enabled() const
{
    // Without EL3 there is no SCR to enable it, so the feature alone decides.
    return features.hasSecureEL2 && (scrFlags.eel2 || !features.hasEL3);
}

bool CoreStateAR::isEL2EnabledIn(bool inNonSecure) const
{
    return features.hasEL2 && (inNonSecure || isSecureEL2Enabled());
}

std::uint32_t CoreStateAR::readMidr() const
{
    return isBelowEnabledEL2() ? vpidr : features.midr;
}

std::uint64_t CoreStateAR::readMpidr() const
{
    return isBelowEnabledEL2() ? vmpidr : mpidr;
}

void CoreStateAR::writeSCTLR(std::uint32_t value, std::uint32_t bank)
{
    const ControlRegisterResets &registers = features.controlRegisters;
    const std::uint32_t banked = registers.sctlrBanked;
    const std::uint32_t shared = registers.sctlrShared;
    const auto write = [&](std::uint32_t to, std::uint32_t mask) {
        sctlr[to].low = static_cast<std::uint32_t>(mergeBits(sctlr[to].low, value, mask));
    };

    lateRegisters.write(syncuniq::Sctlr, [&] {
        // Non-secure code reaches its own copy whatever bank the caller names, and the shared bits
        // are left out. A debug access takes the path below instead.
        if (nonSecure && !isInDebugAccess())
            return write(NonSecureBank, banked);
        // HypBank counts as Secure here, which leaves 0 or 1, so that 1 - bank is the other copy.
        // For bank 1, copy 1 gets the banked and shared bits and copy 0 just the shared ones.
        bank = bank == NonSecureBank ? NonSecureBank : SecureBank;
        write(bank, banked | shared);
        write(1 - bank, shared);
    });
}

void CoreStateAR::writeHSCTLR(std::uint64_t value)
{
    const ControlRegisterResets &registers = features.controlRegisters;
    // The register has one store for both names, so the AArch32 bits are writable too when EL2 can
    // use AArch32.
    const std::uint64_t mask = registers.sctlrEL2.writable | (features.max32BitEL >= 2 ? registers.hsctlr.writable : 0);
    lateRegisters.write(syncuniq::Hsctlr, [&] { sctlr[HypBank] = mergeBits(sctlr[HypBank], value, mask); });
}

void CoreStateAR::writeHCR(std::uint64_t value)
{
    lateRegisters.write(syncuniq::Hcr, [&] { hcr.written = mergeBits(hcr.written, value, features.controlRegisters.hcr.writable); });
}

void CoreStateAR::applyHCR()
{
    // The applied copy must be renewed first, because isTgeSet and others read that one and not
    // the written one.
    hcr.applied = hcr.written;
    updateInterruptRouting();
    if (memory)
        memory->writeHcr(hcr.applied);
    updateCoprocessorAccessSummary();
}

void CoreStateAR::writeHDCR(std::uint64_t value)
{
    lateRegisters.write(syncuniq::Hdcr, [&] { hdcr.written = mergeBits(hdcr.written, value, features.controlRegisters.mdcrEL2.writable); });
}

void CoreStateAR::applyHDCR()
{
    hdcr.applied = hdcr.written;
}

namespace {

constexpr std::uint32_t advancedSimdTrap = 1u << 15; // in HCPTR, and the reservation of the same in NSACR
constexpr std::uint32_t traceTrap = 1u << 20;
constexpr std::uint32_t floatingPointCoprocessors = 0xC00;

}

// Non-secure software can't enable, nor see as enabled, what NSACR keeps for Secure state.
void CoreStateAR::writeHCPTR(std::uint32_t value)
{
    std::uint32_t mask = static_cast<std::uint32_t>(features.controlRegisters.cptrEL2.writable);
    if (nonSecure && !el3IsAArch64) {
        // Bits 10 and 11 stay writable only where NSACR has them set. With NSACR at 0x400, bit 10
        // can change and bit 11 keeps its stored value. Bit 15 works the other way round: NSACR's
        // bit locks it.
        mask &= ~floatingPointCoprocessors | nsacr;
        mask &= ~(nsacr & advancedSimdTrap);
    }
    lateRegisters.write(syncuniq::Hcptr, [&] { hcptr.written = mergeBits(hcptr.written, value, mask); });
}

std::uint32_t CoreStateAR::readHCPTR() const
{
    std::uint32_t value = hcptr.written.low;
    if (nonSecure && !el3IsAArch64) {
        // The stored value isn't changed, so its own bits show again once NSACR allows them. With
        // NSACR at 0x400, bit 11 reads as 1 and bit 10 as stored.
        value |= floatingPointCoprocessors & ~nsacr;
        value |= nsacr & (advancedSimdTrap | traceTrap);
    }
    return value;
}

void CoreStateAR::applyHCPTR()
{
    hcptr.applied = hcptr.written;
    updateCoprocessorAccessSummary();
}

std::uint32_t CoreStateAR::isBranchToJTrapped()
{
    constexpr unsigned trapsBranches = 17;
    return isBelowEnabledEL2() && hasBit(hstr, trapsBranches);
}

void CoreStateAR::writeSCR(std::uint64_t value)
{
    constexpr unsigned nonSecureBit = 0, trapGeneral = 27; // of SCR and HCR
    // Taken before the write, which changes scr, so that the warning comes only when NS goes from
    // 0 to 1. The check uses hcr.written, so an HCR write that isn't applied yet counts too.
    const bool wasNonSecure = hasBit(scr, nonSecureBit);
    lateRegisters.write(syncuniq::Scr, [&] {
        scr = mergeBits(scr, value, features.controlRegisters.scr.writable | (el3IsAArch64 ? 0 : Scr::masksOfNonSecure));
    });
    if (!wasNonSecure && hasBit(scr, nonSecureBit) && hasBit(hcr.written, trapGeneral) && unpredictablePolicy)
        unpredictablePolicy->warnings.note(UnpredictableWarning::NonSecureWhileTrappingGeneral);
}

void CoreStateAR::writeMaskOverrides(std::uint32_t value)
{
    maskOverrides = value & 0x1C0;
    updateInterruptRouting();
}

void CoreStateAR::writeMonitorsInterrupts(std::uint32_t value)
{
    monitorsInterrupts = value & 0x1C0;
    evaluateInterrupts();
}

bool CoreStateAR::hasOnlyMonitorMode() const
{
    return features.hasEL3 && !features.hasEL2 && features.architectureVersion < ArchitectureVersion::V8;
}

std::uint32_t CoreStateAR::lockedMasks() const
{
    constexpr std::uint32_t fiqs = 1 << 6, aborts = 1 << 8;
    if (!hasOnlyMonitorMode() || !nonSecure)
        return 0;
    // A set FW or AW bit unlocks its mask. With FW set and AW clear the result is 0x100: aborts
    // are locked and FIQs are not.
    return (hasBit(scr, Scr::FW) ? 0 : fiqs) | (hasBit(scr, Scr::AW) ? 0 : aborts);
}

void CoreStateAR::applySCR()
{
    // The flags must be complete before setSecurityState below, which takes the new world from
    // scrFlags.ns when the core leaves level 3.
    scrFlags = {
        .ns = hasBit(scr, Scr::NS),
        .irq = hasBit(scr, Scr::IRQ),
        .fiq = hasBit(scr, Scr::FIQ),
        .ea = hasBit(scr, Scr::EA),
        .hce = hasBit(scr, Scr::HCE),
        .smd = hasBit(scr, Scr::SMD),
        .eel2 = hasBit(scr, Scr::EEL2),
        .ease = hasBit(scr, Scr::EASE),
    };
    // Secure privileged modes other than Monitor mode follow the bit at once when EL3 is an AArch32 level.
    if (!el3IsAArch64 && getCurrentMode() != MonitorMode && scrFlags.ns && !nonSecure)
        setSecurityState(true, 1);
    if (memory)
        memory->confineSecureFetches(hasBit(scr, Scr::SIF));
    // EL3 maintains translations of the world that it has chosen.
    if (memory && features.hasRealmManagement)
        memory->setTranslationContext(nonSecure, currentLevelByte, isRealm());
    // These two come last, once the flags and the security state are settled.
    updateCoprocessorAccessSummary();
    updateInterruptRouting();
}

void CoreStateAR::writeVBAR(std::uint32_t value, std::uint32_t bank)
{
    vbar[bank].low = value & static_cast<std::uint32_t>(features.controlRegisters.vbar.writable);
}

void CoreStateAR::writeMVBAR(std::uint32_t value)
{
    mvbar = value & static_cast<std::uint32_t>(features.controlRegisters.mvbar.writable);
}

void CoreStateAR::setIllegalState(bool on)
{
    if (illegalState == on)
        return;
    // Translated code has to be left, so that the change is noticed before more of it runs.
    illegalState = on;
    runFlags |= RunFlag::LeaveTranslatedCode;
}

void CoreStateAR::setDataEndianness(bool big)
{
    if (bigEndianData == big)
        return;
    bigEndianData = big;
    if (memory)
        memory->setBigEndian(big);
}

void CoreStateAR::readUserRegisters(std::uint32_t list)
{
    // Each turn takes the lowest set bit and clears it, so words are packed without gaps in rising
    // register order. A list of 0x4002 puts R1 in bytes 0 to 3 and R14 in bytes 4 to 7. An empty
    // list transfers nothing.
    for (std::byte *word = transferBuffer; list; list &= list - 1, word += 4)
        std::memcpy(word, banked.record(UserMode, static_cast<std::uint32_t>(std::countr_zero(list))).storage, 4);
}

void CoreStateAR::writeUserRegisters(std::uint32_t list)
{
    for (const std::byte *word = transferBuffer; list; list &= list - 1, word += 4) {
        std::uint32_t value;
        std::memcpy(&value, word, sizeof value);
        // Goes through writeBanked rather than straight to the storage, so that trace tools hear
        // of it. The packing is that of readUserRegisters.
        writeBanked(banked.record(UserMode, static_cast<std::uint32_t>(std::countr_zero(list))), value);
    }
}

std::uint32_t CoreStateAR::userRegisterOutcome(std::uint32_t isReturn)
{
    // System mode shares the User bank, so it counts here as well. Without a policy the transfer
    // is allowed, and no warning is noted.
    const bool isUserBank = banked.bankOf(getCurrentMode()) == RegisterBank::User;
    if (!isUserBank || !unpredictablePolicy)
        return TransferAllowed;
    unpredictablePolicy->warnings.note(UnpredictableWarning::UserRegistersInUserMode);
    return unpredictablePolicy->loadMultipleUserRegistersFromUserMode(isReturn);
}
