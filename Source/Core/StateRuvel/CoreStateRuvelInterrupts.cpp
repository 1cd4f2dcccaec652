#include "Core/StateRuvel/CoreStateRuvel.h"

#include "Core/Debug/V8DebugBackend.h"
#include "Core/Interrupts/CPUInterface.h"
#include "Core/State/CoreTraceSources.h"
#include "Core/State/DelayedCauses.h"
#include "Features/CoreFeatures.h"
#include "Features/ForcedEvents.h"
#include "Memory/CoreMemory.h"

#include <algorithm>

// Interrupts and errors: which levels take them, which of the pending ones the core can take now, and which end a wait.

using enum CoreSignal;

namespace {

constexpr std::uint32_t unspecifiedError = 0x1400000; // syndrome of an error without details

}

void CoreStateRuvel::updateInterruptRouting()
{
    const bool tge = isTgeSet() && isEL2AArch64();
    amo = tge ? !here.hostRegime : hasBit(hcr.applied, Hcr::AMO);
    imo = tge ? !here.hostRegime : hasBit(hcr.applied, Hcr::IMO);
    fmo = tge ? !here.hostRegime : hasBit(hcr.applied, Hcr::FMO);
    if (hasOnlyMonitorMode()) {
        amo = scrFlags.ea && hasBit(maskOverrides, Pstate::A);
        imo = scrFlags.irq && hasBit(maskOverrides, Pstate::I);
        fmo = scrFlags.fiq && hasBit(maskOverrides, Pstate::F);
    }
    if (interruptInterface)
        interruptInterface->coreChanged();
    evaluateInterrupts();
}

bool CoreStateRuvel::neverMasksErrors() const
{
    return features.hasRasDoubleFault && scrFlags.ea && hasBit(scr, Scr::NMEA);
}

CoreStateRuvel::Reception CoreStateRuvel::receptionOf(EventSource source) const
{
    const bool fiqMasked = hasBit(cpsrWord, Pstate::F) || inputs[InterruptMask], irqMasked = hasBit(cpsrWord, Pstate::I) || inputs[InterruptMask];
    const bool abortMasked = hasBit(cpsrWord, Pstate::A);
    // Monitor mode can take interrupts that Non-secure software has masked.
    const auto monitorOverrides = [this](bool isRouted, unsigned isMaskable) { return isRouted && !hasOnlyMonitorMode() && !hasBit(scr, isMaskable); };
    const auto urgent = nonMaskableInterrupts();
    switch (source) {
    case EventSource::ExternalFiq: {
        const std::uint32_t level = routeAsynchronous(scrFlags.fiq, fmo).level;
        return {level, isMasked(urgent.fiq, level, fiqMasked), nonSecure && (fmo || monitorOverrides(scrFlags.fiq, Scr::FW))};
    }
    case EventSource::ExternalIrq: {
        const std::uint32_t level = routeAsynchronous(scrFlags.irq, imo).level;
        return {level, isMasked(urgent.irq, level, irqMasked), nonSecure && imo};
    }
    case EventSource::ExternalAbort:
        return {routeAsynchronous(scrFlags.ea, amo).level, abortMasked && !neverMasksErrors(), nonSecure && (amo || monitorOverrides(scrFlags.ea, Scr::AW))};
    case EventSource::VirtualFiq:
        return {1, isMasked(urgent.virtualFiq, 1, fiqMasked)};
    case EventSource::VirtualIrq:
        return {1, isMasked(urgent.virtualIrq, 1, irqMasked)};
    default:
        return {1, abortMasked};
    }
}

// Masks hold back interrupts that the current level takes itself, and at EL0 also those that its kernel takes: EL1 or a host hypervisor.
// If the current level and the one that takes the interrupt both use AArch32, masks also hold back interrupts for higher levels, unless the
// higher level has set its registers so that it gets them in spite of masks (isOverridable).
bool CoreStateRuvel::mayTake(EventSource source, const Reception &reception) const
{
    const std::uint32_t level = reception.level;
    const bool bothAArch32 = !aarch64 && !registerWidthOfLevel(level), above = level > exceptionLevel;
    const bool masksCount = bothAArch32 ? !(reception.isOverridable && above) : canMask(level);
    if (level < exceptionLevel || (reception.isMasked && masksCount))
        return false;
    const bool isError = source == EventSource::ExternalAbort || source == EventSource::VirtualAbort;
    const bool isDebuggersConcern = !(isError && features.debug.isClassic); // before version 8, debuggers can't mask errors
    return !(isDebuggersConcern && debugBackend && debugBackend->masksInterrupts(level));
}

// Masked interrupts, too, end a core's wait for interrupts.
bool CoreStateRuvel::evaluate(EventSource source)
{
    const Reception reception = receptionOf(source);
    if (!aarch64 || reception.level >= exceptionLevel)
        signalWfiWakeup(static_cast<std::uint32_t>(source));
    if (!mayTake(source, reception))
        return false;
    sendEvent(source);
    return true;
}

// With SCTLR.NMI, a level can mask all interrupts at once. The masks for each kind then don't hold back non-maskable ones.
bool CoreStateRuvel::isMasked(bool isNonMaskable, std::uint32_t level, bool ordinaryMask) const
{
    const bool isConcerned = features.hasNmi && (exceptionLevel == 0 ? isEL1AArch64() : level == exceptionLevel && aarch64);
    const std::uint64_t control = level == exceptionLevel ? currentSctlr : sctlr[bankOf(level)];
    if (!isConcerned || !hasBit(control, Sctlr::NMI))
        return ordinaryMask;
    const bool usesOwnStack = cpsrWord & 1;
    if (level == exceptionLevel && (allInterruptMask || (usesOwnStack && hasBit(control, Sctlr::SPINTMASK))))
        return true;
    return ordinaryMask && !isNonMaskable;
}

CoreStateRuvel::UrgentInterrupts CoreStateRuvel::nonMaskableInterrupts() const
{
    return {.fiq = inputs[NmiFiq],
            .irq = inputs[NmiIrq],
            .virtualFiq = inputs[NmiVirtualFiq] || (features.hasNmi && hasBit(hcr.applied, Hcr::VF) && hasBit(hcrx, Hcrx::VFNMI)),
            .virtualIrq = inputs[NmiVirtualIrq] || (features.hasNmi && hasBit(hcr.applied, Hcr::VI) && hasBit(hcrx, Hcrx::VINMI))};
}

// Records an error that didn't come with an access as the last fault.
FaultInfo &CoreStateRuvel::describeError(FaultStatus status)
{
    memory->recordDebugEvent(0);
    FaultInfo &fault = memory->faultInfo();
    fault.status = status;
    fault.isData = fault.isAsynchronous = true;
    return fault;
}

std::uint32_t CoreStateRuvel::claimError()
{
    constexpr std::uint32_t hasOwnFormat = 1 << 24;
    if (inputs[SystemError] || inputs[RecordedError]) {
        inputs.clear(inputs[SystemError] ? SystemError : RecordedError);
        describeError(ABT_EXTERN);
        return unspecifiedError;
    }
    inputs.clear(Abort);
    memory->restoreFault();
    const std::uint32_t syndrome = memory->faultInfo().getSyndrome(features.externalAbortTypePolicy);
    return features.rasVersion >= 2 || syndrome & hasOwnFormat ? syndrome : 0;
}

std::uint32_t CoreStateRuvel::claimVirtualError()
{
    constexpr std::uint32_t virtualError = 1 << Hcr::VSE;
    inputs.clear(VirtualSystemError);
    hcr.written.low &= ~virtualError;
    monitorsInterrupts &= ~virtualError;
    applyHCR();
    const std::uint32_t syndrome = features.hasRasExtension ? static_cast<std::uint32_t>(vsesr) : unspecifiedError;
    describeError(ABT_EXTERN_VIRTUAL).virtualSyndrome = syndrome;
    return syndrome;
}

// Whether EL3 takes errors, so that lower levels don't see them.
bool CoreStateRuvel::hidesErrors() const
{
    return exceptionLevel < 3 && hasBit(scr, Scr::EA);
}

static constexpr std::uint64_t bitsOfDisr = 0x81FFFFFF;

std::uint64_t CoreStateRuvel::readDisr() const
{
    return seesVirtualErrors() ? vdisr : hidesErrors() ? 0 : disr;
}

void CoreStateRuvel::writeDisr(std::uint64_t value)
{
    if (seesVirtualErrors() || !hidesErrors())
        (seesVirtualErrors() ? vdisr : disr) = value & bitsOfDisr;
}

// ESB: an error that is pending but masked is recorded in DISR_EL1, and no longer pending. The same goes for a guest's virtual error and
// VDISR_EL2. For a level that uses AArch32, the record has the syndrome in the format of DFSR.
void CoreStateRuvel::recordMaskedErrors()
{
    constexpr std::uint64_t deferred = 1u << 31, reported = 0xD63F;
    const auto report = [&](std::uint32_t syndrome, std::uint32_t level) {
        return deferred | (registerWidthOfLevel(level) ? syndrome : memory->faultInfo().getFSR(features.externalAbortTypePolicy) & reported);
    };
    traces->fire(CoreTrace::Esb, false, false);
    if (features.abortDelay)
        find<DelayedCauses>()->bringAbort();
    rememberRegisters();
    if (inputs.anyError() && !ready.abort) {
        disr = report(claimError(), std::max<std::uint32_t>(exceptionLevel, 1)) & bitsOfDisr;
        inputs.clearErrors(); // only one of several errors is recorded
    }
    if (pendingVirtualInterrupts().abort && !ready.virtualAbort)
        vdisr = report(claimVirtualError(), 1);
    reportChangedRegisters();
}

std::uint32_t CoreStateRuvel::getInterruptInputs() const
{
    return inputs[Fiq] | inputs[VirtualFiq] << 1 | inputs[Irq] << 2 | inputs[VirtualIrq] << 3;
}

// ISR: pending interrupts, masked or not. A guest sees its virtual interrupts instead of physical ones that are routed to the hypervisor.
std::uint32_t CoreStateRuvel::readIsr() const
{
    if (hasOnlyMonitorMode())
        return inputs[Fiq] << 6 | inputs[Irq] << 7 | inputs.anyError() << 8 | (scrFlags.ns ? monitorsInterrupts : 0);
    const bool isGuest = isBelowEnabledEL2() && !isTgeSet();
    const VirtualInterrupts forGuest = pendingVirtualInterrupts();
    const auto [urgentFiq, urgentIrq, urgentVirtualFiq, urgentVirtualIrq] = nonMaskableInterrupts();
    const bool fiqIsUrgent = isGuest && fmo ? urgentVirtualFiq : urgentFiq, irqIsUrgent = isGuest && imo ? urgentVirtualIrq : urgentIrq;
    const bool fiq = isGuest && fmo ? forGuest.fiq : inputs[Fiq] || urgentFiq;
    const bool irq = isGuest && imo ? forGuest.irq : inputs[Irq] || urgentIrq;
    const bool error = isGuest && amo ? forGuest.abort : inputs.anyError();
    return fiq << 6 | irq << 7 | error << 8 | fiqIsUrgent << 9 | irqIsUrgent << 10;
}

// Needs no lock, although other simulation threads call it, too: they run one at a time.
void CoreStateRuvel::debugRequestsChanged()
{
    evaluateInterrupts();
    signalsChanged();
    wakeScheduler();
}

void CoreStateRuvel::evaluateInterrupts()
{
    constexpr std::uint32_t fromHypervisor = 1 << Hcr::VF | 1 << Hcr::VI | 1 << Hcr::VSE;
    ready = {};
    hasPendingInterrupts = inputs.anyInterrupt() || hcr.applied.low & fromHypervisor || monitorsInterrupts;
    if (hasPendingInterrupts)
        evaluatePendingInterrupts();
}

// Notes in "ready" which of the pending interrupts the core can take now, and ends the core's wait for one.
void CoreStateRuvel::evaluatePendingInterrupts()
{
    if (!isHalted) {
        const auto urgent = nonMaskableInterrupts();
        const VirtualInterrupts forGuest = pendingVirtualInterrupts();
        ready.fiq = (inputs[Fiq] || urgent.fiq) && evaluate(EventSource::ExternalFiq);
        ready.irq = (inputs[Irq] || urgent.irq) && evaluate(EventSource::ExternalIrq);
        ready.abort = inputs.anyError() && evaluate(EventSource::ExternalAbort);
        ready.virtualFiq = forGuest.fiq && evaluate(EventSource::VirtualFiq);
        ready.virtualIrq = forGuest.irq && evaluate(EventSource::VirtualIrq);
        ready.virtualAbort = forGuest.abort && evaluate(EventSource::VirtualAbort);
    }
    if (forced)
        limitInterrupts();
    if (ready.any())
        signalsChanged();
}
