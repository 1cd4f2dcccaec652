/*
 * Maps offsets to handlers through a table whose rows also say whether a register exists in this
 * core and whether it is open at the moment. read() and write() hand an access to the frame, and
 * onAccess() notes in metClosedRegister if it met a closed register, which makes the access fail.
 * The transfer registers and DBGITR work together through the transfer mode, the debugger's last
 * seen status and the stored instruction; they set hasToWait when an access has to be repeated.
 * Most of the register state itself is in the V8DebugBackend.
 */
#include "Debug/External/ClassicRegisterBlock.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/External/ClosedRegister.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Memory/VMSA/VMSA.h"

#include <cstdio>
#include <utility>

// The debug registers of cores from before version 8, as debuggers on the debug bus find them.

namespace {

using Block = ClassicRegisterBlock;
using Debug = V8DebugBackend;
using qx::constant, qx::get, qx::set, qx::Merging;

// DBGDSCR
enum StatusBits : std::uint32_t {
    ReceiveFull = 1u << 30,
    TransmitFull = 1 << 29,
    // This and the next bit hold what the debugger saw of ReceiveFull and TransmitFull when it
    // last read the status, adjusted by each transfer since. They can differ from the present
    // state.
    LastReceiveFull = 1 << 27,
    LastTransmitFull = 1 << 26,
    HasAdvanced = 1 << 25,
    DiscardsAborts = 1 << 19,
    SendsInstructions = 1 << 13,
    // While this is set, words and instructions from the debugger are ignored, and reads of
    // DBGDTRTX return a filler.
    Failed = 1 << 6,
};
// sharedWithSoftware includes the bits of writtenByBoth (12, 14 and 15) but not bit 13:
// SendsInstructions is looked up in debuggersStatus instead.
constexpr std::uint32_t reasonOfEvent = 0x3C, state = 3, sharedWithSoftware = 0x6007D1C0, writtenByBoth = 0x0000D000;

// From version 7.1 on, most registers are in the core's power domain.
bool hasPower(const Block &block, const qx::RegisterAccess &access) { return access.isDebugger || block.debug.isOfVersion70() || block.debug.isPowered(); }
// Stricter than hasPower(): the double lock closes the register too. Accesses with isDebugger set
// pass regardless of either.
bool isThere(const Block &block, const qx::RegisterAccess &access) { return hasPower(block, access) && (access.isDebugger || !block.debug.isDoubleLocked()); }
// Whether a debugger may access registers: not while the operating system has locked them, to save or restore them.
bool isOpen(const Block &block, const qx::RegisterAccess &access)
{
    // In version 7.0, neither power nor the double lock matters, just whether the registers are
    // closed for saving.
    if (block.debug.isOfVersion70())
        return access.isDebugger || !block.debug.isClosedForSaving();
    // From 7.1 on, the ordinary lock shuts out external debuggers alone; other requesters still
    // get in while it is set.
    return isThere(block, access) && !(isExternalDebugger(access) && block.debug.isLocked());
}
// Some registers are only locked from version 7.1 on, others only before that.
bool isOpenBefore71(const Block &block, const qx::RegisterAccess &access) { return block.debug.isOfVersion70() || isOpen(block, access); }
// In the version where the lock doesn't apply, the first operand is true and isOpen() isn't asked.
bool isOpenFrom71(const Block &block, const qx::RegisterAccess &access) { return !block.debug.isOfVersion70() || isOpen(block, access); }
// The reverse of the usual condition: the save and restore register opens when the lock is set.
bool isSaving(const Block &block, const qx::RegisterAccess &access) { return access.isDebugger || block.debug.isLocked(); }

bool hasBreakpoint(const Block &block, unsigned number) { return number < block.core.features.breakpointCount; }
bool hasWatchpoint(const Block &block, unsigned number) { return number < block.core.features.watchpointCount; }
bool hasHypMode(const Block &block, unsigned) { return block.core.features.hasEL2; }
// The exact opposite of hasHypMode(), so where two rows share an offset, as at 0x084 and 0xF00,
// one of them exists in any given core.
bool lacksHypMode(const Block &block, unsigned) { return !block.core.features.hasEL2; }

// For registers that are plain copies of a system register; an unknown encoding reads as 0.
template <unsigned crm, unsigned opc2, unsigned coprocessor = 15>
constexpr auto copyOf = [](Block &block, const qx::RegisterAccess &) { return block.readSystemRegister(crm, opc2, coprocessor); };

// Registers that software can access as well in version 7.0
template <unsigned crn, unsigned crm, unsigned opc2>
constexpr auto readShared = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t { return block.findSystemRegister({crn, 0, crm, opc2, 14})->peekValue(0); };
// The register must be defined, as the result of the search is used directly. The rows that use
// this pair are limited to cores without Hyp mode.
template <unsigned crn, unsigned crm, unsigned opc2>
constexpr auto writeShared = [](Block &block, std::uint64_t value, const qx::RegisterAccess &) {
    block.findSystemRegister({crn, 0, crm, opc2, 14})->setValue(static_cast<std::uint32_t>(value), 0);
};

// Goes from the lowest byte up: index 0 gives 0x0D and index 3 gives 0xB1.
constexpr auto componentByte = [](Block &, const qx::RegisterAccess &access) -> std::uint64_t { return 0xB105900D >> 8 * access.index & 0xFF; };

// Reads as 0 both without EL2, where no search is made, and when the search finds nothing.
constexpr auto deviceId = [](Block &block, const qx::RegisterAccess &) -> std::uint64_t {
    SystemRegister<std::uint32_t> *const reg = block.core.features.hasEL2 ? block.findSystemRegister({7, 0, 2, 7, 14}) : nullptr;
    return reg ? reg->getValue(0) : 0;
};

// A breakpoint's value is accessed in two halves; the upper one selects a virtual machine.
constexpr std::uint64_t lower = 0xFFFFFFFF;
constexpr auto readLower = [](Block &block, const qx::RegisterAccess &access) { return block.debug.getDBGBVR(access.index) & lower; };
constexpr auto readUpper = [](Block &block, const qx::RegisterAccess &access) { return block.debug.getDBGBVR(access.index) >> 32; };
// Keeps the upper half: with 0x1200008000 in the register, writing 0x9000 gives 0x1200009000. The
// value must fit in 32 bits, or it would change the upper half as well.
constexpr auto writeLower = [](Block &block, std::uint64_t value, const qx::RegisterAccess &access) {
    block.debug.setDBGBVR((block.debug.getDBGBVR(access.index) & ~lower) | value, access.index);
};
// The shift is done before the OR, so writing 0x34 over 0x1200008000 gives 0x3400008000.
constexpr auto writeUpper = [](Block &block, std::uint64_t value, const qx::RegisterAccess &access) {
    block.debug.setDBGBVR((block.debug.getDBGBVR(access.index) & lower) | value << 32, access.index);
};

// A row without a write function is read-only. Rows in which written ones act on single bits use
// Merging::Zero, so that a narrow write isn't filled up with bits read back. For DBGID_PFR0#,
// index 9 leads to crm 1 + 9 / 8 = 2 and opc2 9 % 8 = 1.
constexpr qx::FrameRow<Block> rows[] = {
    {0x000, "DBGDIDR", copyOf<0, 0, 14>, nullptr},
    {0x018, "DBGWFAR", get<&Debug::watchpointFaultAddress>, set<&Debug::setWatchpointFaultAddress>, {.isOpen = isOpen}},
    {0x01C, "DBGVCR", get<&Debug::getDBGVCR>, set<&Debug::setDBGVCR>, {.isOpen = isOpen}},
    {0x024, "DBGECR", get<&Debug::getEDECR>, set<&Debug::setEDECR>, {.writable = 1}},
    {0x028, "DBGDSCCR", readShared<0, 10, 0>, writeShared<0, 10, 0>, {.exists = lacksHypMode, .isOpen = isOpen}},
    {0x02C, "DBGDSMCR", readShared<0, 11, 0>, writeShared<0, 11, 0>, {.exists = lacksHypMode, .isOpen = isOpen}},
    {0x080, "DBGDTRRX", get<&Debug::received>, set<&Block::giveWord>, {.isOpen = isOpen}},
    {0x084, "DBGITR", constant<0>, set<&Block::writeInstruction>, {.exists = hasHypMode, .isOpen = isOpen}},
    {0x084, "DBGITR", get<&Block::samplePc>, set<&Block::writeInstruction>, {.exists = lacksHypMode, .isOpen = isOpen}},
    {0x088, "DBGDSCR", get<&Block::readStatus>, set<&Block::writeStatus>, {.isOpen = isOpen}},
    {0x08C, "DBGDTRTX", get<&Block::takeWord>, set<&Debug::setSent>, {.isOpen = isOpen}},
    {0x090, "DBGDRCR", constant<0>, set<&Debug::writeDBGDRCR>, {.isOpen = hasPower}},
    {0x0A0, "DBGPCSR", get<&Block::samplePc>, nullptr, {.isOpen = isOpen}},
    {0x0A4, "DBGCIDSR", get<&Block::sampledContext>, nullptr, {.exists = hasHypMode, .isOpen = isOpen}},
    {0x0A8, "DBGVIDSR", get<&Block::sampledMachine>, nullptr, {.exists = hasHypMode, .isOpen = isOpen}},
    {0x100, "DBGBVR#", readLower, writeLower, {.count = 16, .exists = hasBreakpoint, .isOpen = isOpen}},
    {0x140, "DBGBCR#", get<&Debug::getDBGBCR>, set<&Debug::setDBGBCR>, {.count = 16, .exists = hasBreakpoint, .isOpen = isOpen}},
    {0x180, "DBGWVR#", get<&Debug::getDBGWVR>, set<&Debug::setDBGWVR>, {.count = 16, .exists = hasWatchpoint, .isOpen = isOpen}},
    {0x1C0, "DBGWCR#", get<&Debug::getDBGWCR>, set<&Debug::setDBGWCR>, {.count = 16, .exists = hasWatchpoint, .isOpen = isOpen}},
    {0x240, "DBGBXVR#", readUpper, writeUpper,
     {.count = 16, .writable = 0xFF, .exists = [](const Block &block, unsigned number) { return hasHypMode(block, number) && block.debug.canMatchContext(number); }, .isOpen = isOpen}},
    {0x300, "DBGOSLAR", constant<0>, set<&Debug::writeDBGOSLAR>, {.merging = Merging::Zero, .isOpen = isThere}},
    {0x304, "DBGOSLSR", get<&Debug::getOSLSR>, nullptr},
    {0x308, "DBGOSSRR", [](Block &block, const qx::RegisterAccess &access) -> std::uint64_t { return access.isDebugger ? 0 : block.debug.saver.read(); },
     [](Block &block, std::uint64_t value, const qx::RegisterAccess &) { block.debug.saver.write(static_cast<std::uint32_t>(value)); },
     {.merging = Merging::Zero, .exists = lacksHypMode, .isOpen = isSaving}},
    {0x310, "DBGPRCR", get<&Block::readPowerControl>, set<&Block::writePowerControl>},
    {0x314, "DBGPRSR", get<&Block::readPowerStatus>, nullptr},
    {0xD00, "DBGMIDR#", [](Block &block, const qx::RegisterAccess &access) { return block.readSystemRegister(0, access.index); }, nullptr, {.count = 8, .isOpen = isOpenFrom71}},
    {0xD20, "DBGID_PFR0#", [](Block &block, const qx::RegisterAccess &access) { return block.readSystemRegister(1 + access.index / 8, access.index % 8); }, nullptr, {.count = 14, .isOpen = isOpenFrom71}},
    {0xF00, "DBGITCTRL", get<&Block::integrationMode>, set<&Block::integrationMode>, {.writable = 1, .exists = hasHypMode, .isOpen = isOpen}},
    {0xF00, "DBGITCTRL", readShared<7, 0, 4>, writeShared<7, 0, 4>, {.exists = lacksHypMode}},
    {0xFA0, "DBGCLAIMSET", get<&Debug::getClaimSet>, set<&Debug::setClaimTags>, {.merging = Merging::Zero, .isOpen = isOpenBefore71}},
    {0xFA4, "DBGCLAIMCLR", get<&Debug::getClaimClear>, set<&Debug::clearClaimTags>, {.merging = Merging::Zero, .isOpen = isOpenBefore71}},
    {0xFB8, "DBGAUTHSTATUS", get<&Debug::getAuthenticationStatus>, nullptr},
    {0xFC4, "DBGDEVID1", constant<1>, nullptr, {.exists = hasHypMode}},
    {0xFC8, "DBGDEVID", deviceId, nullptr},
    {0xFCC, "DBGDEVTYPE", constant<0x15>, nullptr},
    {0xFD0, "DBGPID#", get<&Block::readPeripheralId>, nullptr, {.count = 4, .first = 4}},
    {0xFE0, "DBGPID#", get<&Block::readPeripheralId>, nullptr, {.count = 4}},
    {0xFF0, "DBGCID#", componentByte, nullptr, {.count = 4}},
};

}

// The core's debug backend must exist already and outlive this block, which keeps a reference to
// it. The last argument of the frame makes this block the listener whose onAccess() is called.
ClassicRegisterBlock::ClassicRegisterBlock(CoreStateRuvel &core, SysCoproc &systemRegisters, std::uint64_t peripheralId)
    : debug(*core.debugBackend)
    , core(core)
    , systemRegisters(systemRegisters)
    , peripheralId(peripheralId)
    , frame(*this, rows, this)
{
}

void ClassicRegisterBlock::onAccess(const qx::FrameEvent &event)
{
    constexpr std::uint32_t runControl = 0x090, savedState = 0x308, authentication = 0xFB8;
    // Besides registers that their row declares closed, this counts offsets without a register
    // while there is no power. The last condition concerns reads of 0x090 and writes of 0xFB8, the
    // directions in which these two registers do nothing.
    const bool isClosed = ::isClosed<Block>(*this, rows, event) || (event.refusal == qx::FrameRefusal::NoRegister && !hasPower(*this, event.access))
                          || (event.offset == (event.isWrite ? authentication : runControl) && debug.isClosedForSaving()); // open in the other direction
    // Passed on to read() and write(), which fail because of it even if the frame accepted the
    // access.
    metClosedRegister |= isClosed;
    if (isClosed && event.offset == savedState && !debug.isClosedForSaving())
        std::fprintf(stderr, "Attempting to %s DBGOSSRR with OS lock clear\n", event.isWrite ? "write" : "read");
    // Refused accesses are traced as well, marked by isClosed. An offset without a register has no
    // name to report.
    if (auto &source = event.isWrite ? debug.mappedWrites : debug.mappedReads; source.isActive())
        source.fire(event.offset, event.access.security != 0, event.access.requester == ExternalDebugger, static_cast<std::uint32_t>(event.value), isClosed,
                    core.coreNumber, event.reg ? event.reg->name().c_str() : "unknown");
}

bool ClassicRegisterBlock::read(std::uint32_t offset, unsigned bytes, std::uint64_t &value, const Access &access)
{
    // Cleared for each access; the handlers that the frame calls set it again through
    // canTransfer().
    hasToWait = false;
    const bool isAccepted = frame.read(offset, bytes, value, access) && !std::exchange(metClosedRegister, false);
    // Replaces whatever the frame or a handler left in value, so that a refused read has a defined
    // result.
    if (!isAccepted)
        value = refusedRead(offset);
    return isAccepted;
}

bool ClassicRegisterBlock::write(std::uint32_t offset, unsigned bytes, std::uint64_t value, const Access &access)
{
    hasToWait = false;
    return frame.write(offset, bytes, value, access) && !std::exchange(metClosedRegister, false);
}

SystemRegister<std::uint32_t> *ClassicRegisterBlock::findSystemRegister(Cp15Encoding encoding) const
{
    return systemRegisters.findRegister32(encoding);
}

// Peeks at the bank of the core's present security state, and gives 0 if there is no such
// register.
std::uint64_t ClassicRegisterBlock::readSystemRegister(unsigned crm, unsigned opc2, unsigned coprocessor) const
{
    SystemRegister<std::uint32_t> *const reg = findSystemRegister({0, 0, crm, opc2, coprocessor});
    return reg ? reg->peekValue(core.nonSecure != 0) : 0;
}

std::uint64_t ClassicRegisterBlock::samplePc(const Access &access)
{
    const bool isAllowed = debug.maySampleProgramCounter(), isNonSecure = core.nonSecure != 0;
    // Reading the program counter also captures the context and the virtual machine, so that later
    // reads of DBGCIDSR and DBGVIDSR belong to the same moment. An access with isDebugger set
    // leaves the captured values alone.
    if (!access.isDebugger) {
        // Outside a level below an enabled EL2, the virtual machine is given as 0.
        const std::uint32_t machine = core.isBelowEnabledEL2() ? core.mmu->getVirtualisation().getVmid() : 0;
        sampledContext = isAllowed ? core.mmu->readContextId(isNonSecure) : 0;
        // Non-secure state at level 1 with machine 5 gives 0x80000005; non-secure level 2 gives
        // 0xC0000000.
        sampledMachine = isAllowed ? std::uint32_t{isNonSecure} << 31 | (core.exceptionLevel == 2) << 30 | machine : 0;
    }
    // When sampling isn't allowed, the cast cuts the 64 ones down to 0xFFFFFFFF.
    return static_cast<std::uint32_t>(isAllowed ? core.getCurrentPC() : ~std::uint64_t{0});
}

// --- The status, and the channel

std::uint64_t ClassicRegisterBlock::readStatus(const Access &access)
{
    const std::uint32_t shared = debug.getDBGDSCRext(), transfer = debug.getEDSCR();
    // Taken from the same snapshot that is returned below, so that the bits kept for canTransfer()
    // match what the debugger is shown. An access with isDebugger set must not count as having
    // seen the status.
    if (!access.isDebugger)
        debug.lastSeen = (shared & ReceiveFull ? LastReceiveFull : 0u) | (shared & TransmitFull ? LastTransmitFull : 0u) | (debug.isExecuting() ? 0u : +Debug::LastCompleted);
    const std::uint32_t reason = (debug.isHalted() ? transfer : shared) & reasonOfEvent; // while the core runs, this field has the reason of software's debug exceptions
    // Each source contributes its own bits: the shared ones from software's view of the register,
    // the state and HasAdvanced from EDSCR, and the rest from what this block keeps in the
    // backend.
    return (shared & sharedWithSoftware) | debug.debuggersStatus | debug.lastSeen | reason | (transfer & (state | HasAdvanced)) | (debug.isHalted() ? DiscardsAborts : 0u);
}

void ClassicRegisterBlock::writeStatus(std::uint64_t value)
{
    constexpr std::uint32_t modes = 3 << 20;
    const auto warn = [](const char *text) { std::fprintf(stderr, "DEBUG COPRO UNPREDICTABLE BEHAVIOUR:\n%s\n", text); };
    // Only a warning: the bit is stored below all the same.
    if (value & SendsInstructions && !debug.isHalted())
        warn("Attempting to set DBGDSCR.ITRen to 1 when in Non-Debug State");
    if ((value & modes) == modes)
        warn("Attempted to set DBGDSCR.ExtDCCmode to reserved value 0b11");
    // For the reserved mode 0b11, the mode bits are taken out of the mask, so the former mode
    // stays in force while the other bits are still written.
    const std::uint32_t own = (value & modes) == modes ? Debug::ofDebuggers & ~modes : Debug::ofDebuggers;
    debug.debuggersStatus = (debug.debuggersStatus & ~own) | (value & own);
    // The bits that software can write too aren't kept in debuggersStatus but go to the shared
    // register.
    debug.writeSharedControl(static_cast<std::uint32_t>(value), writtenByBoth);
}

// Whether a word or an instruction can be transferred now. Otherwise the access is repeated, or dropped in the mode that never waits.
// There, the debugger must have read in the status that the transfer is possible.
bool ClassicRegisterBlock::canTransfer(bool isPossible, bool hasSeenSo)
{
    // Repeats ignores isPossible and asks whether the halted core is done with the last
    // instruction. Waits needs just isPossible. In Drops, a register that has become free doesn't
    // suffice: until the debugger has read the status again, hasSeenSo is false and the word is
    // dropped.
    const bool isReady = mode() == Repeats ? debug.isHalted() && !debug.isExecuting() : isPossible && (mode() == Waits || hasSeenSo);
    // An access that isn't ready is to be repeated in Waits and Repeats; in Drops it counts as
    // finished.
    hasToWait = !isReady && mode() != Drops;
    return isReady;
}

void ClassicRegisterBlock::giveWord(std::uint64_t value)
{
    const std::uint32_t shared = debug.getDBGDSCRext();
    if (shared & Failed || !canTransfer(!(shared & ReceiveFull), !(debug.lastSeen & LastReceiveFull)))
        return;
    // The word fills the register, so in Drops another one is refused until a status read shows it
    // empty again.
    debug.lastSeen |= LastReceiveFull;
    // Gets here with a full register in Repeats alone, since the other modes need it to be empty.
    if (shared & ReceiveFull) // the instruction hasn't read the word before
        debug.setReceived(value);
    else
        debug.giveWord(value);
    // Each word runs the stored instruction once more. The word has to be in place first, because
    // the instruction may read it.
    if (mode() == Repeats)
        debug.writeEDITR(instruction);
}

std::uint64_t ClassicRegisterBlock::takeWord(const Access &access)
{
    constexpr std::uint32_t nothing = 0xDEADBEEF;
    const std::uint32_t shared = debug.getDBGDSCRext();
    // Shows the word without taking it, so that no flag changes and no instruction runs.
    if (access.isDebugger)
        return debug.sent;
    if (shared & Failed)
        return nothing;
    // While the access is to be repeated, the result doesn't matter and is 0; in Drops, the
    // debugger gets the old word again.
    if (!canTransfer(shared & TransmitFull, debug.lastSeen & LastTransmitFull))
        return hasToWait ? 0 : debug.sent;
    debug.lastSeen &= ~LastTransmitFull;
    // In Repeats the register may be empty, if the last instruction sent nothing; then the former
    // word is returned.
    const std::uint32_t word = shared & TransmitFull ? debug.takeSentWord() : debug.sent;
    // Started after the word has been taken, as the instruction may send the next one. Each read
    // thus returns the result of an earlier run.
    if (mode() == Repeats)
        debug.writeEDITR(instruction);
    return word;
}

// --- Running

void ClassicRegisterBlock::writeInstruction(std::uint64_t word)
{
    // Ignored unless the debugger has turned on SendsInstructions in the status, and also after a
    // failure.
    if (!(debug.debuggersStatus & SendsInstructions) || debug.getDBGDSCRext() & Failed)
        return;
    instruction = static_cast<std::uint32_t>(word);
    // In Repeats the instruction is just stored, and giveWord() and takeWord() run it with every
    // word. Otherwise it runs at once if the core is done with the one before; in Drops, the
    // debugger must have seen that too.
    if (mode() == Repeats || !canTransfer(!debug.isExecuting(), debug.lastSeen & Debug::LastCompleted))
        return;
    // In Drops, the next instruction has to wait for a status read that shows this one completed.
    debug.lastSeen &= ~Debug::LastCompleted;
    debug.writeEDITR(word);
}

void ClassicRegisterBlock::serialize(cp::SerializationInterface &serializer)
{
    // Held by the backend but saved here. hasToWait needs no saving, as each access resets it
    // first.
    serializer.field("last_seen", &debug.lastSeen);
    serializer.field("instruction", &instruction);
    serializer.field("integration_mode", &integrationMode);
}
