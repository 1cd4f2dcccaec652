/*
 * Decides which exception level takes an exception and carries out the entry to an AArch32 mode. A
 * raise method leaves its syndrome in pendingSyndrome, gets an ExceptionRoute from a route method
 * and hands it to a take method, which turns it into a mode, a vector offset and a return offset
 * for enterMode. The syndrome has to be complete before that, because enterMode copies it to
 * esr[2].low on entry to Hyp mode. Aborts also share the fault record of memory: the raise methods
 * complete it, and recordAbortFault reads it again after the entry to fill the fault registers.
 */
#include "Core/StateAR/CoreStateAR.h"

#include "Core/Errors/CoreErrorRecords.h"
#include "Core/Debug/DebugBackend.h"
#include "Core/Debug/DebuggerImpl.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/MemoryInterface.h"

#include <algorithm>

namespace {

constexpr std::uint32_t longInstruction = 1u << 25; // the syndrome's IL bit

// The class fills the top six bits of a syndrome, so 0x25 becomes 0x94000000, or 0x96000000
// together with the IL bit.
constexpr std::uint32_t exceptionClass(std::uint32_t code)
{
    return code << 26;
}

}

// --- Routing

// With HCR_EL2.TGE everything that would go to EL1 goes to EL2 instead.
ExceptionRoute CoreStateAR::routeUndefined() const
{
    if (isBelowEnabledEL2() && isTgeSet())
        return {2, true};
    // EL0 takes no exceptions itself, so level 0 becomes 1 and higher levels stay where they are.
    // Level 3 comes back without the routed flag, which takeUndefined turns into Undefined mode
    // instead of Monitor mode.
    return {std::max<std::uint32_t>(currentLevelByte, 1)};
}

ExceptionRoute CoreStateAR::routeToLevel(std::uint32_t level) const
{
    if (level == 3)
        return {3, true};
    // The flag tells a trap from below, which enters Hyp mode at vector 0x14, from one raised in
    // EL2 itself, which uses 0x04.
    if (level == 2)
        return {2, isBelowEnabledEL2()};
    if (isBelowEnabledEL2() && isTgeSet())
        return {2, true, true};
    return {std::max<std::uint32_t>(currentLevelByte, level)};
}

// Expects that the wait is known to be trapped: the last return picks EL3 without looking at a
// control bit. The order, EL1 before EL2 before EL3, has to stay that of isWaitTrapped.
ExceptionRoute CoreStateAR::routeWaitTrap(bool isWfe) const
{
    const unsigned permission = isWfe ? 18 : 16; // nTWE and nTWI of the system control register
    if (currentLevelByte == 0 && !hasBit(currentSctlr, permission)) {
        if (isBelowEnabledEL2() && isTgeSet())
            return {2, true, true};
        return {1};
    }
    const unsigned hypTrap = isWfe ? 14 : 13; // HCR.TWE and HCR.TWI
    if (isBelowEnabledEL2() && hasBit(hcr.applied, hypTrap))
        return {2, true};
    return {3, true};
}

ExceptionRoute CoreStateAR::routeSupervisorCall() const
{
    if (isBelowEnabledEL2() && isTgeSet())
        return {2, true};
    // Supervisor mode is also the privileged mode of an AArch32 EL3.
    const std::uint32_t highest = isAArch64State() ? 3 : 2;
    // In AArch32 a call from level 3 gives level 1 and so Supervisor mode, while one from level 2
    // stays at 2 and enters Hyp mode at vector 0x08.
    return {currentLevelByte <= highest ? std::max<std::uint32_t>(currentLevelByte, 1) : 1};
}

ExceptionRoute CoreStateAR::routeHypervisorCall() const
{
    // The routed flag is set unless the core is at level 2 already, so takeCall uses vector 0x14
    // for a call from outside and 0x08 for one made in Hyp mode.
    return {isAArch64State() ? std::max<std::uint32_t>(currentLevelByte, 2) : 2, currentLevelByte != 2};
}

ExceptionRoute CoreStateAR::routeAsynchronous(bool toEL3, bool toEL2) const
{
    ExceptionRoute route{1};
    if (toEL3)
        return {3, true};
    if (isEL2Enabled() && toEL2)
        return {2, currentLevelByte != 2};
    if (isEL2Enabled() && isTgeSet())
        route.level = 2;
    // AArch64 leaves an interrupt of a lower level waiting; an AArch32 mode takes it itself.
    if (!isAArch64State())
        route.level = std::max<std::uint32_t>(route.level, currentLevelByte);
    return route;
}

// Tells whether a granule fault is taken to EL3 as an exception of its own. A protection fault is
// one only below EL3 and with the bit in scr set; the other granule faults are one regardless.
// What fails this test is handled as an ordinary abort.
bool CoreStateAR::isGranuleException(const FaultInfo &fault) const
{
    constexpr unsigned granuleFaults = 48; // SCR_EL3.GPF
    return fault.isGranuleFault() && (fault.status != ABT_GRANULE_PROTECTION_FAULT || (currentLevelByte != 3 && hasBit(scr, granuleFaults)));
}

ExceptionRoute CoreStateAR::routeAbort(const FaultInfo &fault) const
{
    if (isGranuleException(fault))
        return {3, true};
    // Only protection faults that EL3 hasn't claimed get here. They return in this block, so the
    // tests for external aborts and debug events below don't see them. At level 3 they stay at 3
    // even if the stage is 2.
    if (fault.isGranuleFault()) {
        constexpr unsigned granuleFaults = 48; // HCR_EL2.GPF
        const bool toEL2 = currentLevelByte == 2 || fault.stage == 2 || (isBelowEnabledEL2() && (isTgeSet() || hasBit(hcr.applied, granuleFaults)));
        return toEL2 && currentLevelByte != 3 ? ExceptionRoute{2, true} : ExceptionRoute{std::max<std::uint32_t>(currentLevelByte, 1)};
    }
    if (scrFlags.ea && fault.isExternalAbort() && !debugStateByte)
        return {3, true};
    if (isBelowEnabledEL2()) {
        constexpr unsigned routeExternal = 37; // HCR_EL2.TEA
        const bool external = features.rasVersion && fault.isExternalAbort() && hasBit(hcr.applied, routeExternal);
        const bool debug = hasBit(hdcr.applied, 8) && fault.isDebugEvent();
        // A stage-2 fault needs no enabling bit, since EL2 owns that translation; the external and
        // debug cases have to be asked for in hcr and hdcr.
        if (external || debug || fault.stage == 2 || isTgeSet())
            return {2, true};
    }
    return {std::max<std::uint32_t>(currentLevelByte, 1)};
}

// --- Raising

void CoreStateAR::raiseUndefined(std::uint32_t syndrome)
{
    pendingSyndrome = syndrome ? syndrome : longInstruction; // whatever the length of one without a syndrome is
    takeUndefined(routeUndefined());
}

void CoreStateAR::raiseTrapToLevel(std::uint32_t level, std::uint32_t syndrome)
{
    pendingSyndrome = syndrome;
    takeUndefined(routeToLevel(level));
}

void CoreStateAR::raiseWaitTrap(std::uint32_t, std::uint32_t syndrome)
{
    pendingSyndrome = syndrome;
    // Bit 0 of the syndrome tells WFE (1) from WFI (0). The return offset that comes in isn't
    // needed, as takeUndefined derives its own from the instruction set.
    takeUndefined(routeWaitTrap(syndrome & 1));
}

void CoreStateAR::raiseIllegalState(std::uint32_t)
{
    raiseUndefined(exceptionClass(0x0E) | longInstruction);
}

void CoreStateAR::raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome)
{
    traceCall(SupervisorCall, syndrome);
    pendingSyndrome = syndrome;
    // The IT state has to move on before the entry, because enterMode saves the status for the
    // return, and the return goes to the instruction after the call.
    advanceItState();
    takeCall(routeSupervisorCall(), returnOffset);
}

std::uint32_t CoreStateAR::trapsDivisionByZero()
{
    constexpr unsigned trapped = 19; // SCTLR.DZ
    return hasBit(currentSctlr, trapped);
}

void CoreStateAR::traceCall(CallType type, std::uint32_t syndrome) const
{
    traces->fire(CoreTrace::Syscall, pc, type, syndrome & 0xFFFF);
}

bool CoreStateAR::isHvcUndefined() const
{
    constexpr unsigned disabled = 29; // HCR_EL2.HCD, where there is no EL3 to decide
    // From EL3, only AArch64 can call a hypervisor that isn't enabled.
    const bool needsEL2 = currentLevelByte == 1 || isAArch32State();
    // Beyond level and configuration, a single bit decides: the enabling one in scr if there is an
    // EL3, otherwise the disabling one in hcr.
    if (currentLevelByte == 0 || !features.hasEL2 || (needsEL2 && !isEL2Enabled()))
        return true;
    return features.hasEL3 ? !scrFlags.hce : hasBit(hcr.applied, disabled);
}

bool CoreStateAR::isSmcUndefined() const
{
    return currentLevelByte == 0 || !features.hasEL3 || scrFlags.smd;
}

// Lets a refused call pass as a NOP. No exception is entered that would move pc, so the size of
// the call is added here.
void CoreStateAR::skipCall(std::uint32_t size)
{
    advanceItState();
    pc += size;
}

void CoreStateAR::raiseHypervisorCall(std::uint32_t returnOffset, std::uint32_t syndrome)
{
    traceCall(HypervisorCall, syndrome); // also one that is refused
    if (isHvcUndefined()) {
        if (features.reports.hvcIsNop && getCurrentMode() == HypMode && isAArch32State())
            return skipCall(returnOffset);
        raiseUndefinedInstruction(returnOffset);
        return;
    }
    pendingSyndrome = syndrome;
    advanceItState();
    takeCall(routeHypervisorCall(), returnOffset);
}

std::uint32_t CoreStateAR::isSecureMonitorCallTrapped()
{
    constexpr unsigned trapped = 19; // HCR_EL2.TSC
    // A call from EL0 isn't trapped but falls through to isSmcUndefined, which refuses level 0.
    return currentLevelByte == 1 && isEL2Enabled() && hasBit(hcr.applied, trapped);
}

void CoreStateAR::raiseSecureMonitorCall(std::uint32_t returnOffset, std::uint32_t syndrome)
{
    // Despite its name, onlyClass keeps the IL bit too: 0xFE000000 covers bits 25 to 31. With
    // immediate removed, a trapped 0x4E001234 is reported as 0x4E000000.
    constexpr std::uint32_t immediate = 0xFFFF, onlyClass = 0xFE000000;
    traceCall(SecureMonitorCall, syndrome);
    if (isSecureMonitorCallTrapped()) { // which comes first
        raiseTrapToLevel(2, isAArch32State() ? syndrome & ~immediate : syndrome);
        return;
    }
    if (isSmcUndefined()) {
        if (features.reports.smcIsNop && scrFlags.smd && currentLevelByte && !nonSecure && isAArch32State())
            return skipCall(returnOffset);
        raiseUndefinedInstruction(returnOffset);
        return;
    }
    pendingSyndrome = isAArch32State() ? syndrome & onlyClass : syndrome;
    advanceItState();
    // The routed flag can stay unset here, as takeCall looks at the level alone for Monitor mode,
    // unlike takeUndefined and takeAbort.
    takeCall({3}, returnOffset);
}

void CoreStateAR::raiseCoprocessorTrap(std::uint32_t returnOffset, std::uint32_t syndrome)
{
    const std::uint32_t coprocessor = syndrome & 15;
    if (coprocessor < 14 && isBelowEnabledEL2()) {
        // Two bits for each coprocessor, whose number is in the low four bits of the syndrome:
        // coprocessor 10 has bits 20 and 21. The value 3 allows access from EL0 as well, 1 from
        // EL1 only. An access that is already refused here is undefined and doesn't reach the trap
        // of EL2.
        const std::uint32_t access = cpacrEffective >> 2 * coprocessor & 3;
        const bool allowed = access == 3 || (access == 1 && currentLevelByte == 1);
        if (allowed && hasBit(hcptr.applied, coprocessor)) {
            raiseTrapToLevel(2, syndrome);
            return;
        }
    }
    raiseUndefinedInstruction(returnOffset);
}

namespace {

// Rebuilds the syndrome of an ordinary abort for the granule class. The old class is dropped, and
// bits 14 to 19 take the reason plus the level of the table: a protection fault at level 1 gives
// 12 + 1 = 13, which is 0x34000 in place.
std::uint32_t granuleSyndrome(const FaultInfo &fault, std::uint32_t abort)
{
    constexpr std::uint32_t onStage2Walk = 1u << 21, ofFetch = 1u << 20, reasonBits = 0x3F << 14;
    constexpr std::uint32_t keptForData = 0xFE3FE1FF, keptForFetches = 0xFE3FC1BF;
    const std::uint32_t reason = fault.status == ABT_GPT_ADDRESS_SIZE_FAULT     ? 0
                                 : fault.status == ABT_GPT_WALK_FAULT           ? 4
                                 : fault.status == ABT_GRANULE_PROTECTION_FAULT ? 12
                                                                                : 20;
    std::uint32_t syndrome = exceptionClass(0x1E) | (abort & 0x03FFFFFF & ~reasonBits) | (reason + fault.granuleLevel) << 14;
    syndrome |= fault.gpcOnWalk && (fault.stage == 2 || fault.s1ptw) ? onStage2Walk : 0;
    syndrome |= fault.isData ? 0 : ofFetch;
    // Both masks clear bits 9 to 12 and 22 to 24. For fetches bits 6 and 13 go too, as a fetch
    // neither writes nor comes from a register kept in memory.
    return syndrome & (fault.isData ? keptForData : keptForFetches);
}

}

void CoreStateAR::raiseDataAbort(std::uint32_t, std::uint32_t syndrome)
{
    constexpr std::uint32_t instructionSyndromeValid = 1u << 24;
    constexpr std::uint32_t registerInMemory = 1u << 13;
    constexpr std::uint32_t ofTheAccess = 0x01FFC000; // register, size and so on, which only a stage-2 fault reports

    // Leaves before the fault is traced, recorded or taken, so an access of the debugger doesn't
    // disturb the program with an abort.
    if (debugger && debugger->hasInterruptedAccess())
        return;
    traceFailedAccess();
    FaultInfo &fault = memory->faultInfo();
    // Changes the shared record itself, by reference, so that the error record and the syndrome
    // below both see the flag.
    fault.addressUnknown |= fault.status == ABT_EXTERN && features.reports.hidesDataAddress;
    recordError(fault);
    ExceptionRoute route = routeAbort(fault);
    // EL2 has to do with it as if it had made the access.
    const std::uint32_t ofRegister = syndrome & registerInMemory;
    if (ofRegister && route.level < 2)
        route = {2, true};
    // An access to a register in memory gets class 0x25 at EL2 even when it comes from EL1.
    const bool sameLevel = route.level == currentLevelByte || (ofRegister && route.level == 2);
    const bool isDescribed = !fault.isExternalAbort() || (fault.status == ABT_EXTERN_WALK && !features.rasVersion && !features.reports.hidesAccessOfWalks);
    // The details of the access survive only for a stage-2 fault reported at EL2 that didn't
    // happen on a stage-1 walk, and only if their valid bit is set. Otherwise they are dropped as
    // a whole, and the IL bit is set whatever the length of the instruction, as the syndrome
    // requires without them.
    std::uint32_t access = fault.stage == 2 && !fault.s1ptw && isDescribed && route.level == 2 ? syndrome & ofTheAccess : 0;
    if (!(access & instructionSyndromeValid))
        access = 0;
    const std::uint32_t length = access ? syndrome & longInstruction : longInstruction;
    pendingSyndrome = exceptionClass(sameLevel ? 0x25 : 0x24) | length | access | ofRegister
                      | fault.getSyndrome(features.externalAbortTypePolicy);
    if (isGranuleException(fault))
        pendingSyndrome = granuleSyndrome(fault, pendingSyndrome);
    takeAbort(route, AbortKind::Data);
}

void CoreStateAR::recordError(const FaultInfo &fault)
{
    if (errorRecords)
        errorRecords->record(fault);
}

void CoreStateAR::signalAsyncAbort()
{
    // An asynchronous abort has its own saved record. The one of faultInfo() belongs to the
    // synchronous aborts.
    recordError(memory->savedFaultInfo());
    signalAsserted(CoreSignal::Abort);
}

void CoreStateAR::raisePrefetchAbort()
{
    FaultInfo &fault = memory->faultInfo();
    fault.addressUnknown |= fault.status == ABT_EXTERN && features.reports.hidesFetchAddress;
    recordError(fault);
    const ExceptionRoute route = routeAbort(fault);
    // A misaligned pc has a class of its own, which carries no fault status. A vector catch comes
    // through here too, after takePendingEvent has put its debug event into the fault record.
    if (fault.status == ABT_ALIGN)
        pendingSyndrome = exceptionClass(0x22) | longInstruction;
    else
        pendingSyndrome = exceptionClass(route.level == currentLevelByte ? 0x21 : 0x20) | longInstruction
                          | fault.getSyndrome(features.externalAbortTypePolicy);
    if (isGranuleException(fault))
        pendingSyndrome = granuleSyndrome(fault, pendingSyndrome);
    takeAbort(route, AbortKind::Prefetch);
}

// --- Taking them to AArch32

void CoreStateAR::takeUndefined(ExceptionRoute route)
{
    // Whatever the size of the instruction
    const std::uint32_t returnOffset = getInstructionSetState() ? 2 : 4;
    if (route.level == 3 && route.routed)
        enterMode(MonitorMode, 0x04, returnOffset);
    else if (route.level == 2) {
        // With the syndrome suppressed, EL2 sees class 0 and the IL bit, the same as for an
        // undefined instruction without a syndrome.
        if (route.syndromeSuppressed)
            pendingSyndrome = longInstruction;
        enterMode(HypMode, route.routed ? 0x14 : 0x04, 0);
    } else
        enterMode(UndefinedMode, 0x04, returnOffset);
}

void CoreStateAR::takeCall(ExceptionRoute route, std::uint32_t returnOffset)
{
    if (route.level == 3)
        enterMode(MonitorMode, 0x08, returnOffset);
    else if (route.level == 2)
        enterMode(HypMode, route.routed ? 0x14 : 0x08, returnOffset);
    else
        enterMode(SupervisorMode, 0x08, returnOffset);
}

void CoreStateAR::takeAbort(ExceptionRoute route, AbortKind kind)
{
    const ExceptionTrace trace(*this);
    const std::uint32_t vector = kind == AbortKind::Prefetch ? 0x0C : 0x10;
    // The link register follows the AArch32 convention: a data abort at 0x8000 leaves 0x8008, a
    // prefetch abort 0x8004, and the handler subtracts the difference. Hyp mode gets the address
    // of the instruction itself, hence the offset 0 below.
    const std::uint32_t returnOffset = kind == AbortKind::Prefetch ? 4 : 8;
    if (route.level == 3 && route.routed)
        enterMode(MonitorMode, vector, returnOffset);
    else if (route.level == 2) {
        // Hyp mode is told of an SError as a data abort, so this replaces the syndrome that
        // takePendingEvent built. It has to be done before enterMode, which changes the level that
        // is compared here and copies the syndrome.
        if (kind == AbortKind::SError)
            pendingSyndrome = exceptionClass(currentLevelByte == 2 ? 0x25 : 0x24) | longInstruction | memory->faultInfo().getSyndrome(features.externalAbortTypePolicy);
        enterMode(HypMode, route.routed ? 0x14 : vector, 0);
    } else
        enterMode(AbortMode, vector, returnOffset);
    recordAbortFault(route);
}

void CoreStateAR::takeInterrupt(ExceptionRoute route, bool isFiq)
{
    const std::uint32_t vector = isFiq ? 0x1C : 0x18;
    if (route.level == 3 && route.routed)
        enterMode(MonitorMode, vector, 4);
    else if (route.level == 2)
        enterMode(HypMode, vector, 0);
    else
        enterMode(isFiq ? FiqMode : IrqMode, vector, 4);
}

std::uint32_t CoreStateAR::vectorAddress(std::uint32_t mode, std::uint32_t offset) const
{
    constexpr std::uint32_t alignment = ~31u;
    if (mode == HypMode)
        return (vbar[2].low & alignment) + offset;
    if (mode == MonitorMode)
        return (mvbar & alignment) + offset;
    constexpr unsigned highVectors = 13;
    // High vectors ignore vbar: a data abort then goes to 0xFFFF0010. Otherwise bank 1 serves the
    // non-secure state and also a core whose EL3 is AArch64. The low five bits of the base are
    // dropped to leave room for eight vectors of four bytes.
    return (hasBit(currentSctlr, highVectors) ? 0xFFFF0000 : vbar[nonSecure || el3IsAArch64].low & alignment) + offset;
}

// Prepares the new status and the handler from the old state, switches the mode, and then writes
// the return state into the registers of the new mode. returnOffset is added to pc, which must
// still point at the interrupted instruction.
void CoreStateAR::enterMode(std::uint32_t mode, std::uint32_t vectorOffset, std::uint32_t returnOffset)
{
    constexpr std::uint32_t maskFiq = 1u << 6, maskIrq = 1u << 7, maskAborts = 1u << 8;
    constexpr std::uint32_t privilegedAccessNeverBit = 1u << 22, speculativeStoreBypassBit = 1u << 23;
    // Bits in this mask that value leaves at 0 are cleared, which resets IT, IL and J. The
    // condition flags are outside it and survive.
    constexpr std::uint32_t alwaysWritten = 0x0710FE3F; // the mode, T, E, IT, IL and J

    const ExceptionTrace trace(*this);
    applyLateWrites();
    events.add(CountedEvent::ExceptionTaken);
    if (forced)
        forced->recentInterrupts = 0;
    instructionStepped = false;

    // IRQ alone is the rule for Supervisor and Undefined mode. Abort and IRQ mode add aborts,
    // which makes 0x180, and FIQ and Monitor mode add FIQ as well, 0x1C0.
    std::uint32_t masked = maskIrq;
    switch (mode) {
    case HypMode: // an exception routed to EL3 stays unmasked
        masked = (scrFlags.ea ? 0 : maskAborts) | (scrFlags.irq ? 0 : maskIrq) | (scrFlags.fiq ? 0 : maskFiq);
        break;
    case MonitorMode:
    case FiqMode:
        masked |= maskFiq;
        [[fallthrough]];
    case AbortMode:
    case IrqMode:
        masked |= maskAborts;
        break;
    }
    // A locked mask drops out of both value and written, so it keeps its present state instead of
    // being cleared.
    if (mode != MonitorMode)
        masked &= ~lockedMasks();

    const SplitRegister &control = mode == HypMode ? sctlr[HypBank] : mode == MonitorMode ? sctlr[SecureBank] : currentSctlr;
    // Bit 25 of the control register becomes the E bit and bit 30 the T bit. Abort mode, 0x17,
    // with T32 handlers and little-endian data thus starts from 0x17 | 0x180 | 0x20 = 0x1B7.
    std::uint32_t value = mode | masked | hasBit(control, 25) << 9 | hasBit(control, 30) << 5;
    std::uint32_t written = alwaysWritten | masked;
    if (features.hasPstatePan && mode != HypMode) {
        // Monitor mode entered from the non-secure state starts with the bit clear. Elsewhere a
        // set bit 23 keeps the old value, because the bit then isn't in written.
        const bool set = !hasBit(control, 23) && !(mode == MonitorMode && nonSecure);
        value |= set ? privilegedAccessNeverBit : 0;
        written |= set || mode == MonitorMode ? privilegedAccessNeverBit : 0;
    }
    if (features.pstateSsbsType) {
        value |= hasBit(control, 31) ? speculativeStoreBypassBit : 0;
        written |= speculativeStoreBypassBit;
    }

    if (debugStateByte) {
        debugBackend->instructionFailed(vectorOffset == 4);
        if (features.debug.isClassic)
            return contextSynchronization(); // nothing but that is told of it
        value |= 1u << 5; // the core goes on executing T32 code
    }

    const std::uint32_t oldStatus = getCPSR();
    const std::uint32_t returnAddress = static_cast<std::uint32_t>(pc) + returnOffset;
    constexpr unsigned vectoredInterrupts = 24;
    const bool isVectored = mode == IrqMode && askForHandler && hasBit(control, vectoredInterrupts);
    const std::uint32_t handler = isVectored ? askForHandler() : vectorAddress(mode, vectorOffset);
    const std::uint32_t preferredReturn = vectorOffset == 0x08 || mode == HypMode ? returnAddress : static_cast<std::uint32_t>(pc);
    // Of those that are ready, physical ones are taken first.
    const bool isPhysical = vectorOffset == 0x18 ? ready.irq : vectorOffset == 0x1C ? ready.fiq : vectorOffset != 0x10 || ready.abort || !ready.virtualAbort;
    traces->fire(CoreTrace::Exception, pc, returnAddress, preferredReturn, handler, vectorOffset, hasBit(control, 30), coreNumber, isPhysical,
                 vectorOffset);
    // The handler is the very instruction that was interrupted, so the core may go round in
    // circles. Ending the slice lets others run; only an undefined instruction or a failed fetch
    // at its own vector is reported as recursive.
    if (handler == pc) {
        endSlice();
        if (vectorOffset == 0x04 || vectorOffset == 0x0C)
            traces->fire(CoreTrace::RecursiveException, pc, oldStatus, vectorOffset);
    }

    // Captured while pc is still the old one, but reported at the very end, when the new state is
    // complete.
    const StrayException exception{pc, handler, vectorOffset, false};
    // An exception from Monitor mode to another secure mode or to itself belongs to the secure
    // state, so bit 0 of scr is cleared, if it is writable, before the mode changes.
    if (getCurrentMode() == MonitorMode && mode != HypMode) {
        scr = mergeBits(scr, 0, features.controlRegisters.scr.writable & 1);
        applySCR();
    }
    writeCPSRMasked(value, written);
    pc = handler;
    // Only after the status is written do banked.spsr and r[14] belong to the new mode. Written
    // earlier, they would destroy those of the interrupted one.
    traces->fire(CoreTrace::Spsr, oldStatus, std::exchange(banked.spsr, oldStatus), mode, coreNumber);
    // The position in this array is the index that tellWritten gets, FiqMode giving 2, so the
    // order matters.
    constexpr std::uint8_t modes[] = {SupervisorMode, IrqMode, FiqMode, AbortMode, UndefinedMode, MonitorMode, HypMode};
    tellWritten(TracedSpsrOfModes, static_cast<std::uint32_t>(std::ranges::find(modes, mode) - modes));
    if (mode == HypMode) {
        banked.elrHyp = returnAddress;
        tellWritten(TracedElrHyp);
        // The interrupts, at 0x18 and 0x1C, have no syndrome and leave the last one in place.
        if (vectorOffset < 0x18) {
            esr[2].low = pendingSyndrome;
            tellWritten(TracedHsr);
        }
    } else {
        const std::uint32_t before = std::exchange(r[14], returnAddress);
        banked.written[14] = true;
        if (traces->isActive(CoreTrace::CoreRegs))
            reportRegister(14, before);
    }
    if (debugger)
        debugger->exceptionTaken(DebuggerImpl::aarch32VectorNumber(mode, vectorOffset, nonSecure));
    vectorCatchPending = false;
    if (debugBackend && debugBackend->catchesVector(vectorOffset))
        catchVector();
    contextSynchronization();
    if (debugBackend && debugBackend->catchesExceptions)
        debugBackend->levelEntered(false);
    reportStrayException(exception);
}

void CoreStateAR::recordAbortFault(ExceptionRoute route)
{
    const FaultInfo &fault = memory->faultInfo();
    const std::uint32_t address = static_cast<std::uint32_t>(fault.address);
    if (route.level == 2) {
        (fault.isData ? far[2].low : far[2].high) = address;
        // Moves the page number down to bit 4: an address of 0x80001234 gives 0x800010.
        hpfar = fault.ipa.address >> 8 & ~0xFull;
        tellWritten(fault.isData ? TracedHdfar : TracedHifar);
        tellWritten(TracedHpfar32);
        return;
    }
    const std::uint32_t bank = nonSecure || el3IsAArch64;
    const std::uint32_t status = fault.getFSR(features.externalAbortTypePolicy), level = levelOfBank(bank);
    // Here the fault status goes to ifsr, while the data side gets a fixed value and the address.
    if (fault.isCodeMaintenance && !fault.isLongDescriptor && features.reportsCodeMaintenanceApart) {
        constexpr std::uint32_t ofMaintenance = 0x2804, statusBits = 0x163F;
        ifsr[bank] = status & statusBits;
        tellWritten(TracedIfsr, bank);
        esr[level].low = ofMaintenance;
        faultAddresses(bank).low = address;
    } else if (fault.isData) {
        esr[level].low = status;
        faultAddresses(bank).low = address;
    } else {
        ifsr[bank] = status;
        faultAddresses(bank).high = address;
    }
    tellWritten(fault.isData ? TracedDfsr : TracedIfsr, bank);
    tellWritten(fault.isData ? TracedDfar : TracedIfar, bank);
}
