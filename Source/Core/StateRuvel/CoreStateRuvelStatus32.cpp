/*
 * Assembles and writes the AArch32 status register, whose bits are spread over several fields of
 * the core. getCPSR() joins them, and writeCPSR() narrows a write to what the level and the mode
 * rules allow before writePstate() stores it. Exception returns convert the saved status to
 * AArch64's layout and pass it on. The remaining functions report the banked general registers and
 * SPSRs to trace tools.
 */
#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/State/CoreWarnings.h"
#include "Features/CoreFeatures.h"
#include "Features/Kestrix.h"
#include "HostCode/CodeGen.h"
#include "Memory/CoreMemory.h"

#include <utility>

namespace {

constexpr std::uint32_t modeBits = 0x1F;
constexpr std::uint32_t illegalStateBit = 1u << 20;
constexpr std::uint32_t tBit = 1u << 5, jBit = 1u << 24;
// IT[1:0] are bits 26 and 25, and IT[7:2] are bits 15 to 10.
constexpr std::uint32_t itBits = 0x0600FC00;
constexpr std::uint32_t inWord = 0x090F03FF; // the bits of the CPSR that are in cpsrWord: T, J and GE among them, but neither NZCV nor IT

// User mode can't change the mode, the interrupt masks and PAN. J can't be written at all.
constexpr std::uint32_t userWritable = 0xFEBFFE20;
constexpr std::uint32_t privilegedWritable = 0xFEFFFFFF;

}

std::uint32_t CoreStateRuvel::getCPSR() const
{
    // No shift for itWord: setItState() keeps it in the places that the CPSR has for it.
    return (cpsrWord & inWord) | getNZCV() | speculativeStoreBypassSafe << 23 | privilegedAccessNever << 22
           | dataIndependentTiming << 21 | illegalState << 20 | itWord;
}

// Generates code that does the same as getCPSR(), but leaves out IT and IL.
void CoreStateRuvel::emitLoadCPSR(CodeGen &code, HostRegister to)
{
    // The fields are references so that the generated code gets the addresses of the core's own
    // variables. Which of them exist is decided now, not when the code runs.
    const struct {
        bool exists;
        const std::uint8_t &field;
        unsigned place;
    } fields[] = {{features.pstateSsbsType != 0, speculativeStoreBypassSafe, 23}, {features.hasPstatePan, privilegedAccessNever, 22}, {features.hasPstateDit, dataIndependentTiming, 21}};
    emitLoadNZCV(code, to);
    // eax is scratch from here on, so the caller must want the result in another register.
    code.mov(x64::eax, variable(&cpsrWord));
    code.and_(x64::eax, inWord);
    code.or_(to.as(4), x64::eax);
    for (const auto &[exists, field, place] : fields) {
        if (!exists)
            continue;
        code.movzx(x64::eax, variable(&field));
        code.shl(x64::eax, place);
        code.or_(to.as(4), x64::eax);
    }
}

// Returns false if the mode asked for was refused, even where a replacement was written instead.
// The other bits are written in either case.
bool CoreStateRuvel::writeCPSR(std::uint32_t value, std::uint32_t mask)
{
    const bool isByDebugger = isHalted && features.debug.isClassic; // which may leave User mode, before version 8
    mask &= exceptionLevel == 0 && !isByDebugger ? userWritable : privilegedWritable;
    // The mask must be final before the mode is checked: in User mode it has lost the mode bits by
    // now, so such a write counts as allowed and leaves the mode alone.
    mask &= ~lockedMasks(value);
    const std::uint32_t next = (cpsrWord & ~mask) | (value & mask);
    const bool allowed = !(mask & modeBits) || (next & modeBits) == getCurrentMode() || isModeChangeAllowed(next);
    const std::uint32_t other = !allowed && unpredictablePolicy ? unpredictablePolicy->replaceRefusedMode(next & modeBits, getCurrentMode()) : UnpredictablePolicy::noMode;
    if (other != UnpredictablePolicy::noMode) {
        const std::uint32_t chosen = mergeBits(next, other, modeBits);
        // The replacement has to pass the same check; if it fails, too, the current mode is
        // written again.
        value = mergeBits(value, isModeChangeAllowed(chosen) ? other : getCurrentMode(), modeBits);
    } else if (!allowed) {
        setIllegalState(true);
        // The IL bit leaves the mask as well, or writePstate() would overwrite the state just set
        // with the bit from the value.
        mask &= ~(illegalStateBit | modeBits);
    }
    writePstate(value, mask, PstateLayout::AArch32);
    return allowed;
}

void CoreStateRuvel::setIllegalState(bool on)
{
    if (illegalState == on)
        return;
    illegalState = on;
    runFlags |= RunFlag::LeaveTranslatedCode;
}

void CoreStateRuvel::setDataEndianness(bool big)
{
    // The memory is told only of changes, so bigEndianData and its setting must change together,
    // here.
    if (bigEndianData == big)
        return;
    bigEndianData = big;
    if (memory)
        memory->setBigEndian(big);
}

// Takes the IT bits of a value in the CPSR's format. Without the T bit there is no IT block, and
// the state becomes 0.
void CoreStateRuvel::setItState(std::uint32_t cpsr)
{
    // IT[3:0] and IT[2:0]. With one instruction left, IT[3:0] is 1000, so only bit 11 is set; a
    // bit of the second mask means that more follow.
    constexpr std::uint32_t restOfBlock = 0x06000C00, behindOneInstruction = 0x06000400;
    std::uint32_t state = cpsr & tBit ? cpsr & itBits : 0;
    // Reserved values: an IT block without instructions, or with several while SCTLR.ITD is set
    if (state && (!(state & restOfBlock) || (hasBit(currentSctlr, Sctlr::ITD) && state & behindOneInstruction))) {
        // Joins both parts to the usual eight bits: a CPSR of 0x1020 gives the state 0x1000, which
        // is reserved, and is reported as 0x10.
        warn(*this, UnpredictableWarning::ReservedItState, (state >> 25 & 3) | (state >> 8 & 0xFC));
        state = 0;
    }
    if (state == itWord)
        return;
    itWord = state;
    runFlags |= RunFlag::LeaveTranslatedCode;
}

// User and System mode have no SPSR. Only for System mode can the policy let the return use
// banked.spsr anyway; otherwise the instruction is undefined.
void CoreStateRuvel::exceptionReturn32(std::uint32_t address)
{
    const bool worksWithout = getCurrentMode() == SystemMode && unpredictablePolicy && unpredictablePolicy->missingSpsr() == UnpredictablePolicy::MissingSpsr::Works;
    if (hasSpsr() || worksWithout)
        return exceptionReturn32To(address, banked.spsr);
    warn(*this, UnpredictableWarning::ReturnInstruction);
    raiseUndefinedInstruction(0);
}

// Returns from an exception in AArch32. exceptionReturnTo() expects the status in the format of AArch64's SPSR.
void CoreStateRuvel::exceptionReturn32To(std::uint32_t address, std::uint32_t status)
{
    // DIT is bit 21 in AArch32, but bit 24 in AArch64's SPSR: 0x00200010 becomes 0x01000010. Both
    // are cleared first, so that an old bit 24 isn't taken for DIT.
    constexpr std::uint32_t timingBit = 1u << 21, savedTimingBit = 1u << 24;
    if (!hasKestrix(features)) // otherwise the bit is J
        status = (status & ~(timingBit | savedTimingBit)) | (status & timingBit) << 3;
    exceptionReturnTo(address, status);
}

// To be called after the write, as the new value is read from r.
void CoreStateRuvel::reportRegister(unsigned number, std::uint32_t before)
{
    traceBanked(banked.record(getCurrentMode(), number), r[number], before);
}

// Traces count the records from 0: identifier 23 is reported as 3.
static constexpr std::uint32_t firstRecord = 20;

void CoreStateRuvel::traceBanked(const RegisterRecord &record, std::uint32_t value, std::uint32_t before)
{
    traces->fire(CoreTrace::CoreRegs, record.number, record.identifier - firstRecord, value, before, BankedRegisters::modeOf(record.bank), coreNumber);
}

bool CoreStateRuvel::describeRegisters(CoreTrace source, const CoreTraceSources::Report &report)
{
    if (source == CoreTrace::CoreRegs64) {
        for (std::uint32_t index = 0; index <= IndexElrEL3; ++index)
            report({index, readRegisterByIndex(index), coreNumber});
        return true;
    }
    if (aarch64)
        return false;
    // Reports R0 to R14 of the current mode, and then those of the other modes.
    constexpr std::uint32_t count = 15;
    const auto tell = [&](const RegisterRecord &record) {
        // Nothing is being written here, so the current value also stands for the one before.
        report({record.number, record.identifier - firstRecord, *record.storage, *record.storage, BankedRegisters::modeOf(record.bank), coreNumber});
    };
    // Compares addresses, so a register that several modes share, and thus one record, isn't told
    // twice.
    const auto isCurrent = [&](const RegisterRecord &record) { return &record == &banked.record(getCurrentMode(), record.number); };
    for (std::uint32_t number = 0; number < count; ++number)
        tell(banked.record(getCurrentMode(), number));
    for (std::uint32_t identifier = firstRecord; identifier < RegisterRecord::noRegister; ++identifier)
        if (const RegisterRecord &record = banked.record(identifier); record.bank != RegisterBank::None && record.number < count && !isCurrent(record))
            tell(record);
    return true;
}

void CoreStateRuvel::writeBanked(RegisterRecord &record, std::uint32_t value)
{
    record.isWritten = true;
    const std::uint32_t before = std::exchange(*record.storage, value);
    // SPSRs have a trace source of their own; other records without a bank are written silently.
    if (record.number == BankedRegisters::spsrNumber)
        traces->fire(CoreTrace::Spsr, value, before, BankedRegisters::modeOf(record.bank), coreNumber);
    else if (record.bank != RegisterBank::None)
        traceBanked(record, value, before);
}
