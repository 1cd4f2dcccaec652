#include "Core/StateM/CoreStateM.h"

#include "Core/Component/CoreScheduler.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Memory/MemoryInterface.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"
#include "Translator/CoreFeatures.h"
#include "Translator/DecodedInst.h"

#include <utility>

namespace {

constexpr std::uint32_t t32Bit = 1 << 5, saturation = 1 << 27, greaterOrEqualBits = 0xF << 16; // in the CPSR word
constexpr std::uint32_t flagBits = 0xF0000000, itBits = 0x0600FC00, t32InStatus = 1 << 24;      // in xPSR
enum Control : std::uint32_t { Unprivileged = 1, UseProcessStack = 2 };

// Special registers by their numbers. Below 4 are the views of the program status that contain the flags.
enum SpecialRegister : std::uint32_t {
    Xpsr = 3, Ipsr = 5, Epsr = 6, Iepsr = 7, Msp = 8, Psp = 9, Primask = 16, Basepri = 17, BasepriMax = 18, Faultmask = 19, ControlRegister = 20,
};

}

CoreStateM::CoreStateM(std::string instanceName, const CoreFeatures &features)
    : CoreState(std::move(instanceName), features)
    , exceptions(features.mProfile, features.architectureVersion > 60)
{
    cpsrWord = t32Bit;
    currentLevelByte = 1;
}

CoreStateM::~CoreStateM() = default;

void CoreStateM::registerTraceSources()
{
    CoreState::registerTraceSources();
    context = addInstructionSetContext(InstructionSet::T32);
}

bool CoreStateM::isMainline() const
{
    return features.architectureVersion > 60;
}

CoreStateContext *CoreStateM::getTranslationContext()
{
    if (context != currentContext() || runFlags & RunFlag::ContextChanged)
        selectExecutionContext(context);
    return context;
}

// --- Reset

void CoreStateM::reset(bool enableFp, bool clearCount)
{
    protection = memory->getPMSAInterfaceM();
    exceptions.onNegativePriority = [this] { protection->setNegativePriority(exceptions.isPriorityNegative()); };
    exceptions.onPending = [this] {
        if (registers.systemControl & SendEventOnPend)
            sendEvent(EventSource::PendingException);
    };
    registers = {};
    writeConfiguration(isMainline() ? std::uint32_t{AlignStack} : AlignStack | TrapUnaligned);
    requestSystemReset(false);
    if (controlSpace)
        controlSpace->reset();
    exceptions.reset();

    exceptionNumber = control = sleepingReturn = 0;
    itWord = 0;
    setNZCV(0);
    cpsrWord = t32Bit;
    illegalState = false;
    stackPointers[Main] = stackPointers[Process] = 0;
    selectStackPointer();
    r[13] = 0;
    r[14] = isMainline() ? 0xFFFFFFFF : 0;
    updatePrivilege();
    if (lockedUp)
        leaveLockup();
    CoreState::reset(enableFp, clearCount);
}

void CoreStateM::takeReset()
{
    CoreState::takeReset();
    runPostponedCalls();
    // The program may be loaded between the reset and the first instruction.
    vectorsPending = true;
    stackPointerGiven = pcGiven = false;
    runFlags |= RunFlag::ContextChanged;
}

void CoreStateM::fetchResetVectors()
{
    vectorsPending = false;
    std::uint32_t top = 0, start = 0;
    if ((!stackPointerGiven && !readVector(0, top)) || (!pcGiven && !readVector(mexception::Reset, start))) {
        exceptions.setActive(mexception::HardFault, true);
        exceptionNumber = mexception::HardFault;
        return enterLockup();
    }
    if (!stackPointerGiven)
        r[13] = top & ~3u;
    const auto oldPc = static_cast<std::uint32_t>(pc);
    if (!pcGiven) {
        setPC(start);
        setT32State(start & 1);
    }
    traces->fire(CoreTrace::Exception, oldPc, getInstructionSetState(), r[14], pc, mexception::Reset, getInstructionSetState(), coreNumber);
}

void CoreStateM::setResetInput(bool asserted)
{
    resetHeld = asserted;
    resetPending |= asserted;
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    wakeScheduler();
}

void CoreStateM::requestLocalReset()
{
    resetPending = true;
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
}

void CoreStateM::requestSystemReset(bool request)
{
    portsM.systemResetRequest.drive(request);
}

void CoreStateM::setPC(std::uint64_t address)
{
    pc = address & 0xFFFFFFFE;
    pcGiven |= vectorsPending;
}

// --- Program status

std::uint32_t CoreStateM::getProgramStatus() const
{
    return getNZCV() | (cpsrWord & (saturation | greaterOrEqualBits)) | (cpsrWord & t32Bit ? t32InStatus : 0) | itWord | exceptionNumber;
}

void CoreStateM::writeApsr(std::uint32_t value, bool flags, bool greaterOrEqual)
{
    const std::uint32_t mask = (flags && isMainline() ? saturation : 0) | (greaterOrEqual && features.mProfile.hasSignalProcessing ? greaterOrEqualBits : 0);
    if (flags)
        setNZCV(value & flagBits);
    cpsrWord = (cpsrWord & ~mask) | (value & mask);
}

// There is no other instruction set: without the bit, the next instruction faults.
void CoreStateM::setT32State(bool on)
{
    cpsrWord = on ? cpsrWord | t32Bit : cpsrWord & ~t32Bit;
    illegalState = !on;
}

void CoreStateM::selectStackPointer()
{
    const StackPointer wanted = !isHandlerMode() && control & UseProcessStack ? Process : Main;
    if (wanted == activeStack)
        return;
    stackPointers[activeStack] = r[13];
    activeStack = wanted;
    r[13] = stackPointers[wanted];
}

void CoreStateM::updatePrivilege()
{
    currentLevelByte = isHandlerMode() || !(control & Unprivileged);
    protection->applyChanges();
    memory->setTranslationContext(false, currentLevelByte, false);
}

// --- Registers as instructions see them

std::uint32_t CoreStateM::readSpecialRegister(std::uint32_t number)
{
    constexpr std::uint32_t apsrBits = flagBits | saturation | greaterOrEqualBits;
    if (number <= Iepsr) {
        const bool withFlags = number < 4, withNumber = number & 1; // EPSR reads as zero
        return (withFlags ? getProgramStatus() & apsrBits : 0) | (withNumber && isPrivileged() ? exceptionNumber : 0);
    }
    if (number == ControlRegister)
        return control;
    if (!isPrivileged())
        return 0;
    switch (number) {
    case Msp: return stackPointer(Main);
    case Psp: return stackPointer(Process);
    case Primask: return exceptions.getPrimask();
    case Basepri:
    case BasepriMax: return exceptions.getBasepri();
    case Faultmask: return exceptions.getFaultmask();
    default: return 0;
    }
}

void CoreStateM::writeSpecialRegister(std::uint32_t selector, std::uint32_t value)
{
    constexpr std::uint32_t flags = 1 << 11, greaterOrEqual = 1 << 10;
    const std::uint32_t number = selector & 0xFF;
    if (number < 4)
        return writeApsr(value, !features.mProfile.hasSignalProcessing || selector & flags, selector & greaterOrEqual);
    if (!isPrivileged())
        return;
    switch (number) {
    case Msp:
        stackPointer(Main) = value & ~3u;
        return;
    case Psp:
        stackPointer(Process) = value & ~3u;
        return;
    case Primask:
        exceptions.setPrimask(value & 1);
        break;
    case Basepri:
        exceptions.setBasepri(static_cast<std::uint8_t>(value));
        break;
    case BasepriMax: // only ever masks more
        if ((value & 0xFF) && (!exceptions.getBasepri() || (value & 0xFF) < exceptions.getBasepri()))
            exceptions.setBasepri(static_cast<std::uint8_t>(value));
        break;
    case Faultmask:
        if (!(value & 1) || exceptions.getExecutionPriority() >= 0)
            exceptions.setFaultmask(value & 1);
        protection->applyChanges();
        break;
    case ControlRegister:
        control = (control & UseProcessStack) | (features.mProfile.hasUnprivileged ? value & Unprivileged : 0);
        if (!isHandlerMode())
            control = (control & Unprivileged) | (value & UseProcessStack);
        selectStackPointer();
        updatePrivilege();
        return;
    default:
        return;
    }
    updatePendingException();
}

void CoreStateM::changeInterruptMasks(bool disable, std::uint32_t masks)
{
    constexpr std::uint32_t primask = 2, faultmask = 1;
    if (masks & primask)
        writeSpecialRegister(Primask, disable);
    if (masks & faultmask)
        writeSpecialRegister(Faultmask, disable);
}

// --- Registers as debuggers and loaders see them

std::uint64_t CoreStateM::readRegisterByIndex(std::uint32_t index)
{
    switch (index) {
    case IndexPc: return pc;
    case IndexXpsr: return getProgramStatus();
    case IndexMsp: return stackPointer(Main);
    case IndexPsp: return stackPointer(Process);
    case IndexPrimask: return exceptions.getPrimask();
    case IndexBasepri: return exceptions.getBasepri();
    case IndexFaultmask: return exceptions.getFaultmask();
    case IndexControl: return control;
    default: return index < IndexPc ? r[index] : 0;
    }
}

void CoreStateM::writeRegisterByIndex(std::uint32_t index, std::uint64_t value64)
{
    const auto value = static_cast<std::uint32_t>(value64);
    switch (index) {
    case IndexPc:
        setPC(value);
        break;
    case IndexXpsr:
        setNZCV(value & flagBits);
        cpsrWord = (cpsrWord & ~(saturation | greaterOrEqualBits)) | (value & (saturation | greaterOrEqualBits));
        itWord = value & itBits;
        setT32State(value & t32InStatus);
        break;
    case IndexMsp:
        stackPointer(Main) = value & ~3u;
        break;
    case IndexPsp:
        stackPointer(Process) = value & ~3u;
        break;
    case IndexPrimask:
        exceptions.setPrimask(value & 1);
        break;
    case IndexBasepri:
        exceptions.setBasepri(static_cast<std::uint8_t>(value));
        break;
    case IndexFaultmask:
        exceptions.setFaultmask(value & 1);
        break;
    case IndexControl:
        control = value & (Unprivileged | UseProcessStack);
        selectStackPointer();
        updatePrivilege();
        break;
    default:
        if (index < IndexPc)
            r[index] = index == 13 ? value & ~3u : value;
        break;
    }
    stackPointerGiven |= vectorsPending && (index == 13 || index == IndexMsp);
    updatePendingException();
}

void CoreStateM::writeConfiguration(std::uint32_t value)
{
    registers.configuration = value;
    protection->setAlignmentCheck(value & TrapUnaligned);
}

void CoreStateM::updateProtection()
{
    cancelAsyncCallback(&deferredWrites);
    postponeAsyncCallback(&deferredWrites);
}

void CoreStateM::clearActiveExceptions()
{
    deferredWrites.clearsActive = true;
    updateProtection();
}

void CoreStateM::DeferredWrites::run()
{
    core.protection->applyChanges();
    if (!std::exchange(clearsActive, false))
        return;
    core.exceptions.clearAllActive();
    core.exceptionNumber = 0;
    core.selectStackPointer();
    core.updatePrivilege();
}

// --- Running and waiting

void CoreStateM::setExceptionInput(std::uint32_t number, bool asserted)
{
    exceptions.setInput(number, asserted);
    updatePendingException();
}

void CoreStateM::signalAsyncAbort()
{
    memory->restoreFault();
    registers.faultStatus |= ImpreciseBus;
    const bool enabled = exceptions.isEnabled(mexception::BusFault);
    if (!enabled)
        registers.hardFaultStatus |= Forced;
    exceptions.setPending(enabled ? mexception::BusFault : mexception::HardFault, true);
    updatePendingException();
}

std::uint32_t CoreStateM::takableException() const
{
    const std::uint32_t number = exceptions.highestPending();
    return number && exceptions.canPreempt(number) ? number : 0;
}

void CoreStateM::updatePendingException()
{
    const std::uint32_t number = exceptions.highestPending();
    if (!number)
        return;
    if (exceptions.canPreempt(number))
        signalsChanged();
    else if (!exceptions.canWake(number))
        return;
    constexpr std::uint32_t interrupt = 2;
    if (getRunState() == CoreRunState::StandbyWfi)
        signalWfiWakeup(interrupt);
    else if (getRunState() == CoreRunState::StandbyWfe && exceptions.canPreempt(number))
        sendEvent(EventSource::PendingException);
    else if (lockedUp)
        wakeScheduler();
}

bool CoreStateM::takePendingEvent()
{
    runFlags &= ~(RunFlag::PendingWork | RunFlag::SignalsChanged);
    runAsyncCallbacks();
    const std::uint32_t number = takableException();
    if (number)
        enter(number, static_cast<std::uint32_t>(pc));
    return number;
}

bool CoreStateM::runUntilStop()
{
    if (resetPending) {
        resetPending = false;
        memory->reset(false);
        reset(false, false);
    }
    if (resetHeld) {
        setRunState(CoreRunState::InReset);
        scheduler->sleepUntilWoken();
        return false;
    }
    if (getRunState() == CoreRunState::InReset)
        setRunState(CoreRunState::Running);
    if (vectorsPending)
        fetchResetVectors();

    if (lockedUp) {
        if (!takableException()) {
            scheduler->sleepUntilWoken();
            return false;
        }
        leaveLockup();
    }
    switch (getRunState()) {
    case CoreRunState::StandbyWfi:
        if (!wfiWakePending && (!debuggerStep || sleepingReturn)) {
            scheduler->sleepUntilWoken();
            return false;
        }
        wfiWakePending = false;
        break;
    case CoreRunState::StandbyWfe:
        if (!eventRegister && !debuggerStep) {
            scheduler->sleepUntilWoken();
            return false;
        }
        clearEventRegister();
        break;
    default:
        return true;
    }
    setRunState(CoreRunState::Running);
    portsM.sleepDeep.drive(false);
    if (const std::uint32_t returnCode = std::exchange(sleepingReturn, 0))
        completeReturn(returnCode);
    return getRunState() == CoreRunState::Running;
}

void CoreStateM::sleep(CoreRunState state)
{
    setRunState(state);
    if (registers.systemControl & SleepDeep)
        portsM.sleepDeep.drive(true);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
}

std::uint32_t CoreStateM::executeWFI()
{
    const std::uint32_t number = exceptions.highestPending();
    if (number && (exceptions.canPreempt(number) || exceptions.canWake(number))) {
        traces->fire(CoreTrace::WfiIgnored, instructionCount, false, false, exceptions.canPreempt(number) ? 2 : 4);
        return 1;
    }
    wfiWakePending = false;
    sleep(CoreRunState::StandbyWfi);
    return 0;
}

std::uint32_t CoreStateM::executeWFE()
{
    if (eventRegister || takableException()) {
        traces->fire(CoreTrace::WfeIgnored, instructionCount, false, eventRegister);
        clearEventRegister();
        return 1;
    }
    sleep(CoreRunState::StandbyWfe);
    return 0;
}
