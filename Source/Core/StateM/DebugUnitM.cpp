#include "Core/StateM/DebugUnitM.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateM/BranchCacheM.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/VectorUnit.h"
#include "Core/StateM/WatchCountersM.h"
#include "Features/CoreFeatures.h"
#include "Framework/CheckedField.h"
#include "Framework/SerializedObjects.h"
#include "Memory/CoreMemory.h"

#include <algorithm>
#include <bit>
#include <utility>

using namespace mexception;
using msecurity::NonSecure;
using msecurity::Secure;

namespace {

// DHCSR. The upper half is a key in writes, and the status in reads.
enum HaltingControl : std::uint32_t {
    HaltingEnabled = 1 << 0, HaltRequested = 1 << 1, StepRequested = 1 << 2, InterruptsMasked = 1 << 3, StallImprecise = 1 << 5, HaltsOnOverflow = 1 << 6,
    RegisterReady = 1 << 16, IsHalted = 1 << 17, IsSleeping = 1 << 18, IsLockedUp = 1 << 19, SecureAllowed = 1 << 20,
    NonSecureRestricted = 1 << 21, SecureRestricted = 1 << 22, FloatingPointHidden = 1 << 23, HasRetired = 1 << 24, HasReset = 1 << 25, WentOn = 1 << 26,
};
constexpr std::uint32_t haltingKey = 0xA05F;

// DEMCR
enum MonitorControl : std::uint32_t {
    CatchReset = 1 << 0, CatchMemManage = 1 << 4, CatchNoCoprocessor = 1 << 5, CatchChecks = 1 << 6, CatchState = 1 << 7, CatchBusFault = 1 << 8,
    CatchExceptionErrors = 1 << 9, CatchHardFault = 1 << 10, CatchSecureFault = 1 << 11,
    MonitorPending = 1 << 17, MonitorStep = 1 << 18, MonitorRequest = 1 << 19, MonitorIsSecure = 1 << 20, UnprivilegedMonitorEnable = 1 << 21,
    KeepsRequests = 1 << 23, // a write with this bit changes neither MonitorPending nor MonitorRequest
};
constexpr std::uint32_t ofMainline = 0x7F0;

// DAUTHCTRL, by which software replaces the input signals
enum AuthenticationControl : std::uint32_t { SelectsSecure = 1 << 0, SecureEnabled = 1 << 1, SelectsSecureNonInvasive = 1 << 2, SecureNonInvasiveEnabled = 1 << 3,
    MonitorsSecure = 1 << 8, UnprivilegedAccess = 1 << 9, UnprivilegedEnabled = 1 << 10 };

// DSCSR: the state whose registers a debugger sees
enum SecurityControl : std::uint32_t { SelectsBank = 1 << 0, SecureBank = 1 << 1, CurrentIsSecure = 1 << 16, KeepsCurrent = 1 << 17 };

// DSCEMCR. Some bits set, and others clear what DEMCR shows
enum MonitorChange : std::uint32_t { SetPending = 1 << 1, SetRequest = 1 << 3, ClearPending = 1 << 17, ClearRequest = 1 << 19 };

// A vector catch: the exception, the bit that enables it, and the status bits on which it depends
struct Catch {
    std::uint32_t exception, enable, status;
};
using State = CoreStateM;
constexpr Catch catches[] = {
    {HardFault, CatchExceptionErrors, State::VectorTable},
    {HardFault, CatchHardFault, State::Forced | State::DebugEvent},
    {MemManage, CatchExceptionErrors, State::MemManageStacking | State::MemManageUnstacking | State::MemManagePreserving},
    {MemManage, CatchMemManage, State::DataAccess | State::InstructionAccess},
    {BusFault, CatchExceptionErrors, State::BusStacking | State::BusUnstacking | State::BusPreserving},
    {BusFault, CatchBusFault, State::ImpreciseBus | State::PreciseBus | State::InstructionBus},
    {UsageFault, CatchExceptionErrors, State::StackOverflow},
    {UsageFault, CatchState, State::InvalidPc | State::InvalidState | State::UndefinedInstruction},
    {UsageFault, CatchChecks, State::Unaligned | State::DivideByZero},
    {UsageFault, CatchNoCoprocessor, State::NoCoprocessor},
    {SecureFault, CatchSecureFault, ~0u},
};

}

DebugUnitM::DebugUnitM(CoreStateM &core)
    : core(core)
{
    ports.enable.setValue.addBehaviour<&DebugUnitM::onEnable>(this);
    ports.enableSecure.setValue.addBehaviour<&DebugUnitM::onSecureEnable>(this);
    ports.enableNonInvasive.setValue.addBehaviour<&DebugUnitM::onNonInvasive>(this);
    ports.enableSecureNonInvasive.setValue.addBehaviour<&DebugUnitM::onSecureNonInvasive>(this);
    ports.request.setValue.addBehaviour<&DebugUnitM::onRequest>(this);
    ports.restart.setValue.addBehaviour<&DebugUnitM::onRestart>(this);
}

void DebugUnitM::configure(const Configuration &newConfiguration)
{
    configuration = newConfiguration;
    watches.resize(configuration.watchComparators);
    breaks.resize(configuration.breakComparators + configuration.literalComparators);
}

void DebugUnitM::reset(bool isPowerOn)
{
    if (halted)
        leaveHalt();
    control &= ~+HaltRequested;
    wasReset = true;
    hasExecuted = wentOn = false;
    restartCount = core.instructionCount;
    for (Watch &watch : watches)
        watch.matchedAt.reset();
    setRestarted(true);
    transferred = bankSelection = 0;
    if (isPowerOn) {
        control = authentication = nonSecureAuthentication = 0;
        core.registers.debugControl = 0;
        breaksEnabled = false;
        for (Watch &watch : watches) {
            watch.function = 0;
            watch.valueMask = core.settings.ignoredValueBits;
        }
        armWatches();
        for (Break &breakpoint : breaks) {
            breakpoint.value = 0;
            armBreak(breakpoint);
        }
        writeReplacements(0);
    } else {
        core.registers.debugControl &= CatchReset | ofMainline | CatchSecureFault | CoreStateM::TraceEnable;
    }
    updateMonitorTarget();
    updateInterruptMask();
}

// --- Whether a debug event may halt the core, or cause the DebugMonitor exception

bool DebugUnitM::isSecureAllowed() const
{
    return authentication & SelectsSecure ? authentication & SecureEnabled : secureEnabled;
}

bool DebugUnitM::isSecureObserved() const
{
    return authentication & SelectsSecureNonInvasive ? authentication & SecureNonInvasiveEnabled : secureNonInvasiveEnabled;
}

bool DebugUnitM::isAllowed(msecurity::State state) const
{
    return enabled && (!core.features.hasSecurityExtension || state == NonSecure || isSecureAllowed());
}

bool DebugUnitM::isUnprivilegedOpen(msecurity::State state) const
{
    return (authentication | (state == NonSecure ? nonSecureAuthentication : 0)) & UnprivilegedEnabled;
}

bool DebugUnitM::isOnlyOpenInPart(msecurity::State state) const
{
    return !isAllowed(state) && isUnprivilegedOpen(state) && !core.isPrivilegedIn(state);
}

// While the core is halted, this is as it was when it halted.
bool DebugUnitM::maySeeSecure() const
{
    return halted ? seesSecure : isAllowed(Secure) || isRestricted(Secure);
}

bool DebugUnitM::canHalt(msecurity::State state) const
{
    return configuration.hasHalting && control & HaltingEnabled && !halted && (isAllowed(state) || isRestricted(state));
}

bool DebugUnitM::isMonitorEnabled() const
{
    return core.registers.debugControl & (CoreStateM::MonitorEnable | (core.isPrivileged() ? 0 : +UnprivilegedMonitorEnable));
}

bool DebugUnitM::canMonitor(bool isNow) const
{
    if (halted || canHalt(core.getAwakeState())) // halting comes first
        return false;
    const bool isHidden = core.isSecure() && core.exceptions.getTarget(DebugMonitor) != Secure;
    if (core.isPreserving) // While registers are saved for an interrupted program, it counts whether the exception could have interrupted that one.
        return !isHidden && core.floatingPoint[Secure].control & CoreStateM::DebugMonitorReady;
    return core.isMainline() && isMonitorEnabled() && !isHidden && (!isNow || core.exceptions.canPreempt(DebugMonitor));
}

bool DebugUnitM::mayLook() const
{
    const bool canLook = enabled || nonInvasiveEnabled;
    if (!core.isPrivileged() && isUnprivilegedOpen(core.getSecurityState()))
        return true;
    if (!core.isSecure())
        return canLook;
    if (enabled && isSecureAllowed())
        return true;
    if (!(authentication & SelectsSecureNonInvasive))
        return canLook && (secureEnabled || secureNonInvasiveEnabled);
    return authentication & SecureNonInvasiveEnabled && (canLook || (!core.isPrivileged() && isUnprivilegedOpen(NonSecure)));
}

// Decides again whether the core halts on a debugger's request, whether it steps, and what is counted.
void DebugUnitM::permissionsChanged()
{
    if (control & HaltRequested && canHalt(core.getAwakeState()))
        respondTo(HaltRequest);
    updateStepping();
    updateInterruptMask();
    updateAdmission();
    core.updateCounting();
}

// --- External debuggers

std::optional<DebugUnitM::OutsideAccess> DebugUnitM::admit(std::uint32_t address, OutsideAccess wanted) const
{
    constexpr std::uint32_t privateBus = 0xE0000000, privateBusEnd = 0xE0100000, controlSpace = 0xE000E000, controlSpaceView = 0xE002E000, pageMask = ~0xFFFu;
    const bool isPrivate = address >= privateBus && address < privateBusEnd;
    const std::uint32_t page = address & pageMask;
    if (!core.features.hasSecurityExtension)
        wanted.state = Secure;
    else if (!maySeeSecure())
        wanted.state = NonSecure;
    else if (page == controlSpace || page == controlSpaceView)
        wanted.state = bankSelection & SelectsBank ? (bankSelection & SecureBank ? Secure : NonSecure) : core.getSecurityState();
    const bool isLimited = isRestricted(wanted.state);
    wanted.isPrivileged &= !isLimited;
    if (enabled || halted || isLimited)
        return wanted;
    if ((authentication | nonSecureAuthentication) & UnprivilegedAccess) {
        wanted.isPrivileged = false;
        return isPrivate ? std::optional(wanted) : std::nullopt;
    }
    if (!core.features.isV8MProfile())
        return wanted;

    // Identification registers are always open to external debuggers. Some areas are open as well, most of them only to debuggers that may
    // observe the core.
    constexpr struct {
        std::uint32_t first, last;
        bool isOpen, isOpenToLook;
    } areas[] = {
        {0xE0000000, 0xE0000FCF, false, true}, {0xE0001000, 0xE0001FCF, false, true}, {0xE0003E00, 0xE0003FFF, false, true}, {0xE0005000, 0xE0005FFF, false, true},
        {0xE0040000, 0xE0041FAF, true, true},  {0xE0042000, 0xE00FFFFF, true, true},  {0xE0100000, 0xFFFFFFFF, false, true},
    };
    const std::uint32_t place = address & 0xFF8;
    const bool isLock = isPrivate && place == 0xFB0, isIdentification = isPrivate && place >= 0xFD0;
    const auto area = std::ranges::find_if(areas, [address](const auto &row) { return address >= row.first && address <= row.last; });
    const bool isOpen = isIdentification || (isLock ? nonInvasiveEnabled : area != std::end(areas) && (nonInvasiveEnabled ? area->isOpenToLook : area->isOpen));
    return isOpen ? std::optional(wanted) : std::nullopt;
}

void DebugUnitM::updateAdmission()
{
    const std::uint32_t now = std::uint32_t{enabled} | std::uint32_t{halted} << 1 | std::uint32_t{isSecureAllowed()} << 2 | std::uint32_t{nonInvasiveEnabled} << 3
        | std::uint32_t{isRestricted(Secure)} << 4 | std::uint32_t{isRestricted(NonSecure)} << 5 | (authentication | nonSecureAuthentication) << 6;
    if (std::exchange(admission, now) != now && onAdmissionChange)
        onAdmissionChange();
}

// A debugger can mask interrupts, but not those of a security state that is closed to it.
void DebugUnitM::updateInterruptMask()
{
    const bool isMasked = (enabled || halted) && control & HaltingEnabled && control & InterruptsMasked;
    const bool isSecureOpen = !core.features.hasSecurityExtension || isSecureAllowed();
    core.exceptions.holdBackInterrupts({isMasked && isSecureOpen && !isRestricted(Secure), isMasked && !isRestricted(NonSecure)});
}

// The DebugMonitor only handles events of Secure code if it belongs to the Secure state.
void DebugUnitM::updateMonitorTarget()
{
    const bool isBusy = core.exceptions.isPending(DebugMonitor) || core.exceptions.isActive(DebugMonitor);
    if (core.features.hasSecurityExtension && !isBusy)
        core.exceptions.setTarget(DebugMonitor, isSecureAllowed() || authentication & MonitorsSecure ? Secure : NonSecure);
}

void DebugUnitM::onEnable(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::DebugEnable, level == kq::Signal::Set);
    enabled = level == kq::Signal::Set;
    core.eventTrace.debugEvent(EventTraceM::DebugEnabled, enabled);
    if (!enabled && !halted)
        control &= ~HaltRequested;
    permissionsChanged();
}

void DebugUnitM::onSecureEnable(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::SecureEnable, level == kq::Signal::Set);
    secureEnabled = level == kq::Signal::Set;
    core.eventTrace.debugEvent(EventTraceM::SecureEnabled, isSecureAllowed());
    updateMonitorTarget();
    permissionsChanged();
}

void DebugUnitM::onNonInvasive(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::NonInvasiveEnable, level == kq::Signal::Set);
    nonInvasiveEnabled = level == kq::Signal::Set;
    core.eventTrace.debugEvent(EventTraceM::NonInvasiveEnabled, nonInvasiveEnabled);
    permissionsChanged();
}

void DebugUnitM::onSecureNonInvasive(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::SecureNonInvasiveEnable, level == kq::Signal::Set);
    secureNonInvasiveEnabled = level == kq::Signal::Set;
    core.eventTrace.debugEvent(EventTraceM::SecureNonInvasiveEnabled, isSecureObserved());
    permissionsChanged();
}

void DebugUnitM::setRestarted(bool on)
{
    hasRestarted = on;
    ports.restarted.drive(on);
}

void DebugUnitM::onRestart(kq::Signal::State level)
{
    const bool isSet = level == kq::Signal::Set;
    core.eventTrace.signalChanged(EventTraceM::Restart, isSet);
    if (isSet && halted && hasRestarted) {
        wentOn = true;
        setRestarted(false);
    } else if (!isSet && !hasRestarted) {
        control &= ~HaltRequested;
        resume();
        setRestarted(true);
    }
}

void DebugUnitM::onRequest(kq::Signal::State level)
{
    core.eventTrace.signalChanged(EventTraceM::DebugRequest, level == kq::Signal::Set);
    requested = level == kq::Signal::Set;
    core.eventTrace.debugEvent(EventTraceM::DebugRequested, requested);
    lookAtRequest();
}

void DebugUnitM::reportRequest()
{
    if (!halted && !core.exceptions.isPending(DebugMonitor))
        report(ExternalRequest);
}

// --- Events

DebugUnitM::Response DebugUnitM::respondTo(Cause cause, std::optional<std::uint32_t> comparator, bool couldMonitor)
{
    const bool wasHalted = halted; // by another comparator that the instruction has matched
    const bool halts = canHalt(core.getAwakeState());
    if (!wasHalted && !halts && !couldMonitor && !canMonitor())
        return Response::None;
    if (!wasHalted && !halts)
        tellOfMonitor(cause);
    core.registers.debugFaultStatus |= cause;
    if (comparator || cause == VectorCatch)
        core.eventTrace.debugEvent(cause == Watchpoint ? EventTraceM::HitWatchpoint : cause == Breakpoint ? EventTraceM::HitBreakpoint : EventTraceM::HitVectorCatch, comparator.value_or(0));
    if (halts)
        halt();
    return wasHalted || halts ? Response::Halted : Response::Monitor;
}

void DebugUnitM::tellOfMonitor(Cause cause) const
{
    const std::uint32_t ofTarget = core.exceptions.getTarget(DebugMonitor) == NonSecure ? ofNonSecure : 0;
    core.eventTrace.exceptionChanged(EventTraceM::Raised, DebugMonitor | ofTarget, EventTraceM::Unspecified,
                                     EventTraceM::OfDebugEvent + static_cast<std::uint32_t>(std::countr_zero(static_cast<unsigned>(cause))));
}

void DebugUnitM::report(Cause cause, std::optional<std::uint32_t> comparator, bool couldMonitor)
{
    if (respondTo(cause, comparator, couldMonitor) != Response::Monitor)
        return;
    core.exceptions.setPending(DebugMonitor, true);
    core.updatePendingException();
}

void DebugUnitM::exceptionTaken(std::uint32_t number, msecurity::State state)
{
    if (!canHalt(state))
        return;
    const std::uint32_t status = number == HardFault ? core.registers.hardFaultStatus
        : number == SecureFault                      ? core.registers.secureFaultStatus
        : number == BusFault                         ? core.banked[Secure].faultStatus
                                                     : core.banked[state].faultStatus;
    const auto isCaught = [&](const Catch &row) {
        return row.exception == number && core.registers.debugControl & row.enable && status & row.status;
    };
    if (std::ranges::any_of(catches, isCaught))
        respondTo(VectorCatch);
}

// A step that leads to an exception ends before the handler's first instruction.
void DebugUnitM::handlerBegins()
{
    updateStepping();
    if (core.softwareStepActive)
        report(HaltRequest);
}

void DebugUnitM::resetTaken()
{
    const bool isRemembered = core.features.mProfile.hasVersion8_1 && control & HaltingEnabled; // version 8.1 keeps the request until inputs permit debugging
    if (core.registers.debugControl & CatchReset && (isRemembered || canHalt(NonSecure))) {
        control |= HaltRequested; // if the core may not halt yet, it does so as soon as it may
        core.registers.debugFaultStatus |= VectorCatch;
        if (canHalt(Secure))
            respondTo(VectorCatch);
    }
    lookAtRequest();
}

// Where the core can halt, an overflow halts it if the debugger has enabled that, and otherwise has no effect. Where it can't halt, the
// DebugMonitor becomes pending.
void DebugUnitM::countersOverflowed()
{
    if (canHalt(core.getSecurityState())) {
        if (control & HaltsOnOverflow)
            respondTo(CounterOverflow);
        return;
    }
    if (!canMonitor(false) || core.exceptions.isPending(DebugMonitor) || core.exceptions.isActive(DebugMonitor))
        return;
    tellOfMonitor(CounterOverflow);
    core.registers.debugFaultStatus |= CounterOverflow;
    core.exceptions.setPending(DebugMonitor, true);
    core.updatePendingException();
}

void DebugUnitM::halt()
{
    const CoreState::ExceptionTrace trace(core);
    halted = true;
    hasExecuted |= core.instructionCount != restartCount;
    control |= HaltRequested;
    if (core.branches)
        core.branches->discard(BranchCacheM::RegisterWrite);
    core.enterDebugState();
    restrictions = {isOnlyOpenInPart(Secure), isOnlyOpenInPart(NonSecure)};
    seesSecure = isAllowed(Secure) || isRestricted(Secure);
    core.counters->updateCounting();
    core.eventTrace.debugEvent(EventTraceM::HaltingDebugState, true);
    ports.halted.drive(true);
    updateAdmission();
}

void DebugUnitM::resume()
{
    leaveHalt();
    lookAtRequest();
}

void DebugUnitM::leaveHalt()
{
    halted = false;
    restartCount = core.instructionCount;
    core.leaveDebugState();
    core.counters->updateCounting();
    core.eventTrace.debugEvent(EventTraceM::HaltingDebugState, false);
    ports.halted.drive(false);
    updateAdmission();
    updateInterruptMask();
    updateStepping();
}

// --- Steps

void DebugUnitM::updateStepping()
{
    const bool steps = control & StepRequested ? canHalt(core.getSecurityState()) : core.registers.debugControl & MonitorStep && canMonitor();
    if (std::exchange(core.softwareStepActive, steps) != steps && steps)
        core.runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::LookOnce;
}

void DebugUnitM::stepDone()
{
    for (const Watch &watch : watches) {
        if (watch.matchedAt != core.instructionCount - 1 || effectOf(watch) != Effect::Event)
            continue;
        core.skippedTimeCheck = 0; // the DebugMonitor comes before the next instruction
        report(Watchpoint, numberOf(watch), watch.couldMonitor);
    }
    updateStepping();
    if (core.softwareStepActive)
        report(HaltRequest);
}

// --- Registers of halting debug

std::uint64_t DebugUnitM::readHaltingControl(const Access &access)
{
    const struct {
        bool holds;
        std::uint32_t bit;
    } status[] = {
        {true, RegisterReady},
        {halted, IsHalted},
        {core.getRunState() == CoreRunState::StandbyWfi || core.getRunState() == CoreRunState::StandbyWfe, IsSleeping},
        {core.isLockedUp(), IsLockedUp},
        {core.features.hasSecurityExtension && maySeeSecure(), SecureAllowed},
        {isRestricted(core.features.hasSecurityExtension ? NonSecure : Secure), NonSecureRestricted},
        {core.features.hasSecurityExtension && isRestricted(Secure), SecureRestricted},
        {configuration.hasUnprivileged && !mayTransferFloatingPoint(), FloatingPointHidden},
        {!halted || hasExecuted, HasRetired},
        {wasReset, HasReset},
        {wentOn && core.features.isV8MProfile(), WentOn},
    };
    std::uint32_t value = control & HaltingEnabled ? control : control & ~+InterruptsMasked;
    for (const auto &[holds, bit] : status)
        value |= holds ? bit : 0;
    if (!access.isDebugger)
        wasReset = hasExecuted = wentOn = false;
    return value;
}

// Only a debugger can change HaltingEnabled.
void DebugUnitM::writeHaltingControl(std::uint64_t value, const Access &access)
{
    const bool canStall = core.isMainline() && (!core.features.hasSecurityExtension || isAllowed(Secure));
    const std::uint32_t writable = HaltRequested | StepRequested | InterruptsMasked | (canStall ? +StallImprecise : 0) | (core.features.mProfile.hasVersion8_1 ? +HaltsOnOverflow : 0);
    if (value >> 16 != haltingKey)
        return;
    const std::uint32_t mask = writable | (access.isDebugger || access.requester ? +HaltingEnabled : 0);
    wentOn |= control & HaltRequested && !(value & HaltRequested);
    control = (control & ~mask) | (value & mask);
    const bool wantsHalt = control & HaltingEnabled && control & HaltRequested;
    if (halted && !wantsHalt)
        resume();
    else if (!halted && wantsHalt && canHalt(core.getAwakeState()))
        respondTo(HaltRequest);
    updateStepping();
    updateInterruptMask();
    core.updatePendingException();
}

DebugUnitM::View DebugUnitM::viewOf(msecurity::State state) const
{
    if (state == Secure && !maySeeSecure())
        return View::Nothing;
    if (isRestricted(state))
        return View::OfUnprivileged;
    // Unprivileged Secure code can be open to a debugger that has no rights in the Non-secure state.
    return isRestricted(core.getSecurityState()) && !isAllowed(NonSecure) ? View::Nothing : View::Everything;
}

// DCRSR: reads or writes a register, by the number that debuggers use for it.
void DebugUnitM::transferRegister(std::uint64_t selector)
{
    constexpr std::uint64_t isWrite = 1 << 16;
    constexpr std::uint32_t masksAndControl = 20, firstBanked = 0x18, firstSecure = 0x1A, lastSecure = 0x1D, floatingPointStatus = 0x21, masksOfSecure = 0x22, masksOfNonSecure = 0x23, predicates = 0x24, firstFloatingPoint = 0x40;
    const auto number = static_cast<std::uint32_t>(selector & 0x7F);
    if (!halted)
        return;
    const bool isCore = number <= CoreStateM::IndexXpsr, isFloatingPoint = number == floatingPointStatus || number == predicates || number >= firstFloatingPoint;
    const bool hasMasks = number == masksAndControl || (core.features.hasSecurityExtension && (number == masksOfSecure || number == masksOfNonSecure));
    // The numbers of banked registers name their state. Other numbers are for the current one.
    const bool isOfSecure = number == masksOfSecure || (number >= firstSecure && number <= lastSecure);
    const bool isBanked = isOfSecure || number == masksOfNonSecure || (number >= firstBanked && number < firstBanked + 8);
    const msecurity::State owner = core.features.hasSecurityExtension && isBanked ? (isOfSecure ? Secure : NonSecure) : core.getSecurityState();
    const View view = viewOf(owner);
    if (isFloatingPoint ? !mayTransferFloatingPoint() : !isCore && (view == View::Nothing || (view == View::OfUnprivileged && !hasMasks)))
        return;
    const std::uint32_t offset = owner == NonSecure ? +CoreStateM::IndexOfNonSecure : 0;
    const auto transfer = [&](std::uint32_t index, std::uint32_t shift, std::uint32_t bits) {
        const std::uint32_t mask = bits == 32 ? ~0u : (1u << bits) - 1;
        if (selector & isWrite)
            core.writeRegisterByIndex(index, transferred >> shift & mask);
        else
            transferred = (transferred & ~(mask << shift)) | (static_cast<std::uint32_t>(core.readRegisterByIndex(index)) & mask) << shift;
    };
    if (number == CoreStateM::IndexXpsr && selector & isWrite && core.features.isV8MProfile()) {
        // A debugger can't change which exception the core handles, as that would change its privileges.
        constexpr std::uint32_t exceptionNumber = 0x1FF;
        core.writeRegisterByIndex(number, (transferred & ~exceptionNumber) | core.getExceptionNumber());
    } else if (isCore) {
        transfer(number, 0, 32);
        if (number == CoreStateM::IndexPc && selector & isWrite && core.branches)
            core.branches->discard(BranchCacheM::DebuggerWrite);
    } else if (number == 17 || number == 18) {
        transfer(CoreStateM::IndexMsp + number - 17 + offset, 0, 32);
    } else if (hasMasks) {
        if (view == View::OfUnprivileged)
            return transferOpenControl(CoreStateM::IndexControl + offset, selector & isWrite);
        for (const std::uint32_t index : {CoreStateM::IndexPrimask, CoreStateM::IndexBasepri, CoreStateM::IndexFaultmask, CoreStateM::IndexControl})
            transfer(index + offset, (index - CoreStateM::IndexPrimask) * 8, 8);
    } else if (number >= firstBanked && number < firstBanked + 8 && core.features.isV8MProfile()) {
        // MSP_NS, PSP_NS, MSP_S, PSP_S, the Secure stack limits, and the Non-secure ones
        constexpr std::uint32_t ofOthers = CoreStateM::IndexOfNonSecure;
        constexpr std::uint32_t places[] = {
            CoreStateM::IndexMsp + ofOthers, CoreStateM::IndexPsp + ofOthers, CoreStateM::IndexMsp, CoreStateM::IndexPsp,
            CoreStateM::IndexMspLimit, CoreStateM::IndexPspLimit, CoreStateM::IndexMspLimit + ofOthers, CoreStateM::IndexPspLimit + ofOthers,
        };
        transfer(places[number - firstBanked], 0, 32);
    } else if (number == floatingPointStatus) {
        transfer(CoreStateM::IndexFpscr, 0, 32);
    } else if (number == predicates && core.vectors) {
        if (selector & isWrite)
            core.vectors->setPredicates(transferred);
        else
            transferred = core.vectors->predicates;
    } else if (number >= firstFloatingPoint && number < firstFloatingPoint + 32) {
        transfer(CoreStateM::IndexS0 + number - firstFloatingPoint, 0, 32);
    }
}

// A debugger that is restricted to unprivileged code can only access the bits of CONTROL that are about such code.
void DebugUnitM::transferOpenControl(std::uint32_t index, bool isWrite)
{
    constexpr std::uint32_t open = 0xAC, shift = 24; // FPCA, SFPA, UBTI_EN and UPAC_EN
    const auto control = static_cast<std::uint32_t>(core.readRegisterByIndex(index));
    if (isWrite)
        core.writeRegisterByIndex(index, (control & ~open) | (transferred >> shift & open));
    else
        transferred = (control & open) << shift;
}

// Denied if the registers have Secure values that the debugger may not see. A debugger that is restricted to unprivileged code also needs
// that code to have access to the registers, and no interrupted program for which they still have to be saved.
bool DebugUnitM::mayTransferFloatingPoint() const
{
    if (!core.features.hasFloatingPoint())
        return false;
    const msecurity::State owner = core.floatingPointOwner();
    if (core.features.hasSecurityExtension && owner == Secure && !isAllowed(Secure) && !isRestricted(Secure))
        return false;
    constexpr std::uint32_t fullAccess = 3 << 20;
    return !isRestricted(owner) || ((core.banked[owner].coprocessorAccess & fullAccess) == fullAccess && !core.hasReservedContext(owner));
}

// --- DEMCR

std::uint64_t DebugUnitM::readMonitorControl(const Access &access) const
{
    const bool isSecure = core.features.hasSecurityExtension && core.exceptions.getTarget(DebugMonitor) == Secure;
    const std::uint32_t hidden = isSecure && access.security == NonSecure ? +CoreStateM::MonitorEnable | UnprivilegedMonitorEnable : 0;
    return (core.registers.debugControl & ~hidden) | (core.exceptions.isPending(DebugMonitor) ? +MonitorPending : 0) | (isSecure ? +MonitorIsSecure : 0);
}

void DebugUnitM::writeMonitorControl(std::uint64_t value, const Access &access)
{
    const bool isHidden = access.security == NonSecure && core.features.hasSecurityExtension && core.exceptions.getTarget(DebugMonitor) == Secure;
    const std::uint32_t enables = CoreStateM::MonitorEnable | (configuration.hasUnprivileged ? +UnprivilegedMonitorEnable : 0);
    const std::uint32_t ofSecure = core.features.hasSecurityExtension && maySeeSecure() ? +CatchSecureFault : 0;
    const std::uint32_t caught = CatchReset | CatchHardFault | (core.isMainline() ? ofMainline | ofSecure : 0);
    const bool canCatch = configuration.hasHalting || !core.features.isV8MProfile();
    const bool hasTrace = configuration.hasInstrumentation || configuration.watchComparators || core.monitors;
    std::uint32_t mask = (hasTrace ? +CoreStateM::TraceEnable : 0) | (canCatch ? caught : 0) | (core.isMainline() ? MonitorStep | MonitorRequest | (isHidden ? 0 : enables) : 0);
    const bool keepsRequests = configuration.hasUnprivileged && value & KeepsRequests;
    if (keepsRequests)
        mask &= ~+MonitorRequest;
    core.registers.debugControl = (core.registers.debugControl & ~mask) | (value & mask);
    if (core.isMainline() && !keepsRequests)
        core.exceptions.setPending(DebugMonitor, value & MonitorPending);
    permissionsChanged();
}

void DebugUnitM::changeMonitor(std::uint64_t value)
{
    std::uint32_t &monitor = core.registers.debugControl;
    if (value & ClearRequest)
        monitor &= ~MonitorRequest;
    else if (value & SetRequest)
        monitor |= MonitorRequest;
    if (value & (SetPending | ClearPending))
        core.exceptions.setPending(DebugMonitor, !(value & ClearPending));
}

// --- Authentication and security

std::uint64_t DebugUnitM::readAuthenticationControl(const Access &access) const
{
    return access.security == Secure ? authentication : nonSecureAuthentication;
}

void DebugUnitM::writeAuthenticationControl(std::uint64_t value, const Access &access)
{
    const std::uint32_t ofEach = configuration.hasUnprivileged ? UnprivilegedAccess | UnprivilegedEnabled : 0;
    const std::uint32_t ofSecure = SelectsSecure | SecureEnabled | SelectsSecureNonInvasive | SecureNonInvasiveEnabled | (configuration.hasUnprivileged ? +MonitorsSecure : 0);
    if (access.security == Secure)
        authentication = value & (ofEach | (core.features.hasSecurityExtension ? ofSecure : 0));
    else
        nonSecureAuthentication = value & ofEach;
    if (access.security == Secure && core.features.hasSecurityExtension) {
        core.eventTrace.debugEvent(EventTraceM::SecureEnabled, isSecureAllowed());
        core.eventTrace.debugEvent(EventTraceM::SecureNonInvasiveEnabled, isSecureObserved());
    }
    updateMonitorTarget();
    permissionsChanged();
}

// For each kind of debug, one bit says whether it exists, and one whether it is permitted now
std::uint64_t DebugUnitM::readAuthenticationStatus() const
{
    constexpr std::uint32_t exists = 2;
    const bool canLook = enabled || nonInvasiveEnabled, canHaltSecure = enabled && isSecureAllowed();
    const bool isSecureOpen = authentication & SelectsSecureNonInvasive ? authentication & SecureNonInvasiveEnabled : secureEnabled || secureNonInvasiveEnabled;
    const bool isSecureSeen = canHaltSecure || (canLook && isSecureOpen);
    std::uint32_t status = exists | enabled | (exists | canLook) << 2;
    if (core.features.hasSecurityExtension)
        status |= (exists | canHaltSecure) << 4 | (exists | isSecureSeen) << 6;
    if (!configuration.hasUnprivileged)
        return status;
    const bool isOpen = isUnprivilegedOpen(NonSecure), isOpenInSecure = isUnprivilegedOpen(Secure);
    status |= (exists | (enabled || isOpen)) << 16 | (exists | (canLook || isOpen)) << 18;
    if (core.features.hasSecurityExtension)
        status |= (exists | (canHaltSecure || isOpenInSecure)) << 20 | (exists | (isSecureSeen || isOpenInSecure)) << 22;
    return status;
}

std::uint64_t DebugUnitM::readSecurityControl() const
{
    return (maySeeSecure() ? bankSelection : +SelectsBank) | KeepsCurrent | (core.getSecurityState() == Secure ? +CurrentIsSecure : 0);
}

void DebugUnitM::writeSecurityControl(std::uint64_t value, const Access &access)
{
    if (!access.isDebugger && !maySeeSecure())
        return;
    bankSelection = value & (SelectsBank | SecureBank);
    const msecurity::State chosen = value & CurrentIsSecure ? Secure : NonSecure;
    const bool isClosed = isRestricted(chosen) && core.isPrivilegedIn(chosen);
    if (halted && !(value & KeepsCurrent) && chosen != core.getSecurityState() && !isClosed)
        core.setSecurityState(chosen);
}

// --- Checkpoints

void DebugUnitM::serialize(cp::SerializationInterface &serializer)
{
    serializer.field("dhcsr", &control);
    serializer.field("halted", &halted);
    serializer.field("dcrdr", &transferred);
    serializer.field("dauthctrl", &authentication);
    serializer.field("dauthctrl_ns", &nonSecureAuthentication);
    serializer.field("dscsr", &bankSelection);
    serializer.field("dbgen", &enabled);
    serializer.field("spiden", &secureEnabled);
    serializer.field("niden", &nonInvasiveEnabled);
    serializer.field("spniden", &secureNonInvasiveEnabled);
    serializer.field("restarted", &hasRestarted);
    serializer.field("went_on", &wentOn);
    serializer.field("edbgrq", &requested);
    serializer.field("was_reset", &wasReset);
    serializer.field("s_sde", &seesSecure);
    if (serializer.has("restrictions"))
        arrayField(serializer, "restrictions", restrictions);
    serializer.field("has_executed", &hasExecuted);
    serializer.field("fp_enabled", &breaksEnabled);
    serializer.field("fp_remap", &replacements);
    objectsField(serializer, "dwt", watches, [&](Watch &watch) {
        serializer.field("comp", &watch.value);
        cp::checkedField(serializer, "mask", watch.mask, [](std::uint32_t bits) { return bits < 32; });
        serializer.field("function", &watch.function);
        serializer.field("vmask", &watch.valueMask);
        if (!serializer.is_saving())
            watch.matchedAt.reset();
    });
    serializer.start_array("fp_comp", nullptr);
    for (Break &breakpoint : breaks)
        serializer.field(nullptr, &breakpoint.value);
    serializer.end_array("fp_comp");
    if (serializer.is_saving())
        return;
    armWatches();
    for (Break &breakpoint : breaks)
        armBreak(breakpoint);
    patch();
    updateStepping();
    updateInterruptMask();
}
