/*
 * Reads and writes CPSR, SPSRs and banked registers for AArch32 instructions, and prepares the
 * state for exception returns. A selector names the target: readStatusRegister() and
 * writeStatusRegister() decode it, and ask judgeBankedAccess() before they touch a banked
 * register. Writes to CPSR pass through changeProcessorState() to writeCPSR(), which trims the
 * mask and judges the mode before writeCPSRMasked() gets them. isBankedRegisterAllowed() tells
 * whether a banked access may go on, and refuseBankedRegister() raises the exception for one that
 * may not.
 */
#include "Core/StateAR/CoreStateAR.h"

#include "Core/State/CoreWarnings.h"
#include "Features/CoreFeatures.h"
#include "Features/Kestrix.h"

#include <utility>

namespace {

constexpr std::uint32_t modeBits = 0x1F;
constexpr std::uint32_t illegalStateBit = 1u << 20;
constexpr std::uint32_t tBit = 1u << 5, jBit = 1u << 24, fiqMask = 1u << 6;
constexpr std::uint32_t itBits = 0x0600FC00;

// What User mode can't change: the mode, the interrupt masks and PAN. J can't be written at all.
constexpr std::uint32_t userWritable = 0xFEBFFE20;
constexpr std::uint32_t privilegedWritable = 0xFEFFFFFF;

}

// cpsrWord counts only for the bits of inWord: 27, 24, 19 to 16 and 9 to 0. The others live in
// fields of their own, so whatever cpsrWord holds in their places is masked out before they are
// merged in.
std::uint32_t CoreStateAR::getCPSR() const
{
    constexpr std::uint32_t inWord = 0x090F03FF;
    return (cpsrWord & inWord) | getNZCV() | speculativeStoreBypassSafe << 23 | privilegedAccessNever << 22
           | dataIndependentTiming << 21 | illegalState << 20 | itWord;
}

// False means that the mode was refused, even if the policy put another in its place; the
// remaining bits of the mask are written all the same. At level 0 the mask loses the mode bits
// first, so an attempt to change the mode is dropped there and counts as allowed.
bool CoreStateAR::writeCPSR(std::uint32_t value, std::uint32_t mask)
{
    mask &= currentLevelByte == 0 && !debugStateByte ? userWritable : privilegedWritable;
    // F leaves the mask only if the value would set it: value 0x40 keeps the bit as it is, value 0
    // can clear it.
    if (hasBit(currentSctlr, nonMaskableFiqBit))
        mask &= ~(value & fiqMask); // software can only end what an exception has begun
    mask &= ~lockedMasks();
    const std::uint32_t next = (cpsrWord & ~mask) | (value & mask);
    // isModeChangeAllowed() can note a warning, so it is asked last, when the mode bits are
    // written and really differ.
    const bool allowed = !(mask & modeBits) || (next & modeBits) == getCurrentMode() || isModeChangeAllowed(next);
    const std::uint32_t other = !allowed && unpredictablePolicy ? unpredictablePolicy->replaceRefusedMode(next & modeBits, getCurrentMode()) : UnpredictablePolicy::noMode;
    if (other != UnpredictablePolicy::noMode) {
        // A replacement has to pass the same test; if it fails too, the current mode is written
        // back.
        const std::uint32_t chosen = mergeBits(next, other, modeBits);
        value = mergeBits(value, isModeChangeAllowed(chosen) ? other : getCurrentMode(), modeBits);
    } else if (!allowed) {
        // The illegal state bit leaves the mask together with the mode: otherwise the write below,
        // with bit 20 clear in the value, could undo what is set here.
        setIllegalState(true);
        mask &= ~(illegalStateBit | modeBits);
    }
    writeCPSRMasked(value, mask);
    return allowed;
}

bool CoreStateAR::isModeChangeAllowed(std::uint32_t cpsr)
{
    const std::uint32_t mode = cpsr & modeBits;
    // Only exceptions and their returns lead to Hyp mode, and out of it.
    const bool isAllowed = isModeImplemented(mode) && !(mode == MonitorMode && nonSecure) && (mode == HypMode) == (getCurrentMode() == HypMode);
    if (!isAllowed && unpredictablePolicy)
        unpredictablePolicy->warnings.note(UnpredictableWarning::IllegalMode, mode);
    return isAllowed;
}

void CoreStateAR::setItState(std::uint32_t cpsr)
{
    // Bits 15 to 10 hold bits 7 to 2 of the IT byte, bits 26 and 25 its lowest two. 0xA800 is byte
    // 0xA8: one instruction is left, which passes. 0xA400 is 0xA4, with a second instruction, and
    // is dropped if ITD is set. 0xA000 is 0xA0, a condition without an instruction, and is dropped
    // in either case.
    constexpr std::uint32_t restOfBlock = 0x06000C00, behindOneInstruction = 0x06000400;
    std::uint32_t state = cpsr & tBit ? cpsr & itBits : 0;
    // A condition that lasts for nothing, or for more than is allowed
    if (state && (!(state & restOfBlock) || (hasBit(currentSctlr, Sctlr::ITD) && state & behindOneInstruction))) {
        warn(*this, UnpredictableWarning::ReservedItState, (state >> 25 & 3) | (state >> 8 & 0xFC));
        state = 0;
    }
    // Only a real change makes the core leave translated code.
    if (state == itWord)
        return;
    itWord = state;
    runFlags |= RunFlag::LeaveTranslatedCode;
}

// --- Instructions

namespace {

constexpr std::uint32_t selectsSpsr = 1 << 12, selectsBankedRegister = 1 << 5;

// The register number is split: bit 4 of the selector is its top bit, bits 11 to 8 are the rest.
// Selector 0x630 gives 0x16, and 0x1630 the same number among the SPSRs.
RegisterRecord &selectedRegister(BankedRegisters &banked, std::uint32_t selector)
{
    const std::uint32_t sysm = (selector & 1 << 4) | (selector >> 8 & 15);
    return banked.record(BankedRegisters::identifierOf(selector & selectsSpsr, sysm));
}

// The bytes that an MSR names.
constexpr std::uint32_t fieldMask(std::uint32_t selector)
{
    // Bits 11 to 8, part of the number for a banked register, stand for one byte each here:
    // selector 0x900 gives 0xFF0000FF.
    std::uint32_t mask = 0;
    for (unsigned byte = 0; byte < 4; ++byte)
        mask |= selector >> (8 + byte) & 1 ? 0xFFu << 8 * byte : 0;
    return mask;
}

}

// Where a product lets accesses that it refuses reach the current mode's register of the same number. Null for none.
std::uint32_t *CoreStateAR::findSubstitute(std::uint32_t selector, bool isRead)
{
    const RegisterRecord &reg = selectedRegister(banked, selector);
    // If the number names nothing, only a plain read has a substitute. Null makes a write vanish
    // and a read return zero.
    if (reg.bank == RegisterBank::None)
        return isRead && !(selector & selectsSpsr) ? banked.record(UserMode, 8).storage : nullptr;
    if (selector & selectsSpsr)
        return hasSpsr() ? &banked.spsr : nullptr;
    return reg.number == BankedRegisters::elrHypNumber ? &r[14] : &r[reg.number];
}

// Those of the current mode have no such name, those of Hyp and Monitor mode are for their like. Which of the others are
// UNDEFINED is the core's choice; the rest reads as zero.
CoreStateAR::BankedAccess CoreStateAR::judgeBankedAccess(std::uint32_t selector)
{
    using enum BankedAccess;
    const RegisterRecord &reg = selectedRegister(banked, selector);
    const std::uint32_t mode = getCurrentMode();
    if (currentLevelByte == 0 || reg.bank == RegisterBank::None)
        return Undefined;
    if (reg.bank == RegisterBank::Monitor && currentLevelByte < 3)
        return currentLevelByte == 1 && !nonSecure && features.hasEL3 ? Trapped : Undefined;
    // Registers in use are recognised by where their storage lies. This has to come before the
    // test for Hyp registers, or Hyp mode's own stack pointer would be judged as one of those.
    if ((reg.storage >= r && reg.storage < r + 15) || reg.storage == &banked.spsr)
        return features.bankedRegistersInUseAreUndefined || features.refusedBankedRegister == CoreFeatures::ChangesNothing ? Undefined : Allowed; // by another name
    if (reg.bank == RegisterBank::Hyp && mode != MonitorMode && !(mode == HypMode && reg.number == BankedRegisters::elrHypNumber))
        return features.bankedRegistersOfHypAreUndefined ? Undefined : Ignored;
    return Allowed;
}

// True lets the instruction go on, but doesn't promise an effect: the read or write judges the
// access again and may fall back on a substitute, zero or no change. Undefined becomes Ignored
// where the product departs from the architecture, while Trapped stays refused.
std::uint32_t CoreStateAR::isBankedRegisterAllowed(std::uint32_t selector)
{
    BankedAccess access = judgeBankedAccess(selector);
    if (access == BankedAccess::Undefined && features.refusedBankedRegister != CoreFeatures::ByArchitecture)
        access = BankedAccess::Ignored;
    if (access == BankedAccess::Undefined || access == BankedAccess::Ignored)
        warn(*this, UnpredictableWarning::BankedRegisterAccess, (selector & selectsSpsr) != 0, (selector & 1 << 4) | (selector >> 8 & 15));
    return access == BankedAccess::Allowed || access == BankedAccess::Ignored;
}

// What Secure software wants of Monitor mode is the business of an AArch64 EL3, or of the hypervisor before it.
void CoreStateAR::refuseBankedRegister(std::uint32_t selector, std::uint32_t instructionSize)
{
    constexpr std::uint32_t unknownReason = 1u << 25;
    if (judgeBankedAccess(selector) == BankedAccess::Trapped)
        raiseTrapToLevel(isEL2Enabled() ? 2 : 3, unknownReason);
    else
        raiseUndefinedInstruction(instructionSize);
}

std::uint32_t CoreStateAR::readStatusRegister(std::uint32_t selector, std::uint32_t present)
{
    if (selector & selectsBankedRegister) {
        if (judgeBankedAccess(selector) == BankedAccess::Allowed)
            return *selectedRegister(banked, selector).storage;
        if (features.refusedBankedRegister != CoreFeatures::IsCurrentModes)
            return features.refusedBankedRegister == CoreFeatures::ChangesNothing ? present : 0;
        const std::uint32_t *const substitute = findSubstitute(selector, true);
        return substitute ? *substitute : 0;
    }
    if (selector & selectsSpsr)
        return hasSpsr() ? banked.spsr : 0;
    // N, Z, C, V, Q and GE
    const std::uint32_t ofApplications = 0xF80F0000 | features.hasPstateDit << 21 | (features.pstateSsbsType != 0) << 23;
    // In User mode, 0x60000030 reads as 0x60000000 if unknown status is hidden, otherwise as
    // 0x60000010, without T.
    const std::uint32_t shown = currentLevelByte == 0 && features.reports.hidesUnknownStatus ? ofApplications : ~(itBits | tBit | jBit | illegalStateBit);
    return getCPSR() & shown;
}

void CoreStateAR::writeStatusRegister(std::uint32_t value, std::uint32_t selector)
{
    if (selector & selectsBankedRegister) {
        if (judgeBankedAccess(selector) == BankedAccess::Allowed)
            writeBanked(selectedRegister(banked, selector), value);
        else if (features.refusedBankedRegister == CoreFeatures::IsCurrentModes)
            if (std::uint32_t *const substitute = findSubstitute(selector, false))
                *substitute = value;
    } else if (!(selector & selectsSpsr))
        changeProcessorState(value, fieldMask(selector));
    else if (hasSpsr()) {
        const std::uint32_t before = banked.spsr;
        // Bytes that the selector doesn't name keep their contents: 0x600001D3 with value 0x10 and
        // selector 0x100 becomes 0x60000110.
        banked.spsr = mergeBits(before, value, fieldMask(selector));
        traces->fire(CoreTrace::Spsr, banked.spsr, before, getCurrentMode(), coreNumber);
    }
}

void CoreStateAR::changeProcessorState(std::uint32_t value, std::uint32_t mask)
{
    // Kept for the comparison below, since writeCPSR() can change the level, as on the way from a
    // privileged mode to User mode.
    const std::uint8_t level = currentLevelByte;
    writeCPSR(value, mask & ~(itBits | tBit | illegalStateBit));
    // Code is translated for one level.
    if (currentLevelByte != level)
        runFlags |= RunFlag::LookOnce;
}

void CoreStateAR::exceptionReturn32(std::uint32_t address)
{
    if (hasSpsr())
        return exceptionReturn32To(address, banked.spsr);
    warn(*this, UnpredictableWarning::ReturnInstruction);
    raiseUndefinedInstruction(0);
}

// Both execution states return with the layout that AArch64 saves.
void CoreStateAR::exceptionReturn32To(std::uint32_t address, std::uint32_t status)
{
    // DIT is bit 21 in CPSR, but bit 24 in the saved layout. Both are cleared before the bit
    // moves, so no old bit 24 survives: 0x00200010 becomes 0x01000010.
    constexpr std::uint32_t timingBit = 1u << 21, savedTimingBit = 1u << 24;
    if (!hasKestrix(features)) // whose bit this is otherwise
        status = (status & ~(timingBit | savedTimingBit)) | (status & timingBit) << 3;
    exceptionReturnTo(address, status);
}

std::uint32_t CoreStateAR::stackModeFor(std::uint32_t mode) const
{
    if (isModeImplemented(mode) && mode != HypMode && (mode != MonitorMode || currentLevelByte == 3))
        return mode;
    return unpredictablePolicy ? unpredictablePolicy->replaceStackMode(mode, getCurrentMode()) : std::uint32_t{UnpredictablePolicy::noMode};
}

// Hands out the link register and SPSR of the current mode, and the stack pointer of the chosen
// one. A replaced mode is noted and used; on false the words are untouched.
std::uint32_t CoreStateAR::beginReturnState(std::uint32_t mode, std::uint32_t *words)
{
    const std::uint32_t used = stackModeFor(mode);
    if (used != mode && unpredictablePolicy)
        unpredictablePolicy->warnings.note(UnpredictableWarning::IllegalReturnStateMode, mode);
    if (used == UnpredictablePolicy::noMode || !hasSpsr())
        return false;
    words[0] = r[14];
    words[1] = banked.spsr;
    words[2] = banked.read(used, 13);
    return true;
}

void CoreStateAR::writeStackPointerOfMode(std::uint32_t value, std::uint32_t mode)
{
    writeBanked(banked.record(stackModeFor(mode), 13), value);
}

// r[number] must already hold the new value, so the caller passes the old one.
void CoreStateAR::reportRegister(unsigned number, std::uint32_t before)
{
    traceBanked(banked.record(getCurrentMode(), number), r[number], before);
}

void CoreStateAR::traceBanked(const RegisterRecord &record, std::uint32_t value, std::uint32_t before)
{
    constexpr std::uint32_t firstRecord = 20;
    traces->fire(CoreTrace::CoreRegs, record.number, record.identifier - firstRecord, value, before, BankedRegisters::modeOf(record.bank), coreNumber);
}

// The old value is kept for the trace event. Apart from SPSRs, records without a bank are written
// without an event, and so is the ELR of Hyp mode.
void CoreStateAR::writeBanked(RegisterRecord &record, std::uint32_t value)
{
    record.isWritten = true;
    const std::uint32_t before = std::exchange(*record.storage, value);
    if (record.number == BankedRegisters::spsrNumber)
        traces->fire(CoreTrace::Spsr, value, before, BankedRegisters::modeOf(record.bank), coreNumber);
    else if (record.bank != RegisterBank::None && record.number != BankedRegisters::elrHypNumber)
        traceBanked(record, value, before);
}
