#include "Core/StateM/CoreStateM.h"

#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"
#include "Translator/CoreFeatures.h"

#include <array>
#include <utility>

// How exceptions are taken and left. The core itself saves eight words on the stack in use, and LR gets a code that says how
// to return: a branch to it ends the exception.

using namespace mexception;

namespace {

constexpr std::uint32_t frameSize = 32, realigned = 1 << 9; // the latter in the saved status
constexpr std::uint32_t returnToHandler = 0xFFFFFFF1, returnToThread = 0xFFFFFFF9, withProcessStack = 4;
constexpr std::uint32_t firstReturnCode = 0xF0000000, lockupAddress = 0xFFFFFFFE;

// The words of a frame from its lowest address on
enum FrameWord : std::uint32_t { R0, R1, R2, R3, R12, Lr, ReturnAddress, Status, FrameWords };
constexpr std::uint32_t frameRegisters[] = {0, 1, 2, 3, 12, 14};

}

// --- Causes

void CoreStateM::raiseUsageFault(std::uint32_t cause)
{
    registers.faultStatus |= cause;
    raise(UsageFault, static_cast<std::uint32_t>(pc));
}

// The guest goes on with the next instruction, whose condition an IT block may have.
void CoreStateM::raiseSupervisorCall(std::uint32_t returnOffset, std::uint32_t)
{
    const std::uint32_t itState = getItState(), next = itState & 7 ? (itState & 0xE0) | (itState << 1 & 0x1F) : 0;
    itWord = (next & 3) << 25 | (next & 0xFC) << 8;
    raise(SvCall, static_cast<std::uint32_t>(pc) + returnOffset);
}

// Without a debugger that halts the core.
void CoreStateM::raiseBreakpoint(std::uint32_t, std::uint32_t)
{
    constexpr std::uint32_t breakpoint = 1 << 1;
    registers.debugFaultStatus |= breakpoint;
    registers.hardFaultStatus |= DebugEvent;
    raise(HardFault, static_cast<std::uint32_t>(pc));
}

std::uint32_t CoreStateM::classifyFault(const FaultCauses &causes)
{
    const FaultInfo &fault = memory->faultInfo();
    const auto address = static_cast<std::uint32_t>(fault.address);
    switch (fault.status) {
    case ABT_ALIGN:
        registers.faultStatus |= Unaligned;
        return UsageFault;
    case ABT_PERM:
    case ABT_BACKGROUND:
        registers.faultStatus |= causes.protection;
        if (causes.protection & DataAccess) {
            registers.memManageAddress = address;
            registers.faultStatus |= MemManageAddressValid;
        }
        return MemManage;
    default:
        registers.faultStatus |= causes.bus;
        if (causes.bus & PreciseBus) {
            registers.busFaultAddress = address;
            registers.faultStatus |= BusAddressValid;
        }
        return BusFault;
    }
}

void CoreStateM::raiseDataAbort(std::uint32_t, std::uint32_t)
{
    raise(classifyFault({DataAccess, PreciseBus}), static_cast<std::uint32_t>(pc));
}

void CoreStateM::raisePrefetchAbort()
{
    raise(classifyFault({InstructionAccess, InstructionBus}), static_cast<std::uint32_t>(pc));
}

// --- Escalation

void CoreStateM::raise(std::uint32_t number, std::uint32_t returnAddress)
{
    if (const std::uint32_t taken = escalate(number))
        enter(taken, returnAddress);
}

// What can't be taken now becomes a HardFault, and where that can't be either, the core locks up.
std::uint32_t CoreStateM::escalate(std::uint32_t number)
{
    if (exceptions.isEnabled(number) && exceptions.canPreempt(number))
        return number;
    if (number != HardFault && exceptions.canPreempt(HardFault)) {
        registers.hardFaultStatus |= Forced;
        return HardFault;
    }
    enterLockup();
    return None;
}

void CoreStateM::enterLockup()
{
    setPC(lockupAddress);
    runFlags |= RunFlag::LeaveTranslatedCode | RunFlag::Stop;
    if (std::exchange(lockedUp, true))
        return;
    traces->fire(CoreTrace::LockupEntry, pc);
    portsM.lockup.drive(true);
}

void CoreStateM::leaveLockup()
{
    lockedUp = false;
    portsM.lockup.drive(false);
    traces->fire(CoreTrace::LockupExit);
}

// --- Entry

void CoreStateM::enter(std::uint32_t number, std::uint32_t returnAddress)
{
    traces->fire(CoreTrace::ExceptionEntry, pc, number);
    const std::uint32_t returnCode = isHandlerMode() ? returnToHandler : returnToThread | (activeStack == Process ? withProcessStack : 0);
    exceptions.setPending(number, false);
    const std::uint32_t fault = pushFrame(returnAddress);
    if (fault && !lockedUp) {
        // The stack may be what the exception is about: the more urgent of the two comes first.
        const std::uint32_t derived = exceptions.isEnabled(fault) && exceptions.canPreempt(fault) ? fault : HardFault;
        if (derived != fault)
            registers.hardFaultStatus |= Forced;
        const bool first = exceptions.getGroupPriority(derived) < exceptions.getGroupPriority(number);
        if (derived != number)
            exceptions.setPending(first ? number : derived, true);
        number = first ? derived : number;
    }
    takeHandler(number, returnCode);
}

std::uint32_t CoreStateM::pushFrame(std::uint32_t returnAddress)
{
    const bool aligns = registers.configuration & AlignStack;
    const std::uint32_t frame = (r[13] - frameSize) & (aligns ? ~7u : ~3u);
    std::array<std::uint32_t, FrameWords> words;
    for (std::uint32_t i = 0; i < std::size(frameRegisters); ++i)
        words[i] = r[frameRegisters[i]];
    words[ReturnAddress] = returnAddress;
    words[Status] = getProgramStatus() | (aligns && r[13] & 4 ? realigned : 0);

    std::uint32_t fault = None;
    for (std::uint32_t i = FrameWords; i-- > 0 && !fault;)
        if (memory->getSlowMemoryAccess()->write32(frame + i * 4, &words[i], 0) != 1)
            fault = classifyFault({MemManageStacking, BusStacking});
    r[13] = frame;
    return fault;
}

bool CoreStateM::readVector(std::uint32_t number, std::uint32_t &value)
{
    const std::uint32_t address = registers.vectorTable | number * 4;
    const bool read = protection->readVector(address, value);
    traces->fire(CoreTrace::ExceptionVectorFetch, coreNumber, address, value, read);
    return read;
}

// Also from another exception that has just ended: its frame stays where it is.
void CoreStateM::takeHandler(std::uint32_t number, std::uint32_t returnCode)
{
    const auto oldPc = static_cast<std::uint32_t>(pc);
    std::uint32_t handler = 0;
    bool hasHandler = readVector(number, handler);
    if (!hasHandler) {
        registers.hardFaultStatus |= VectorTable;
        if (exceptions.getGroupPriority(HardFault) < exceptions.getGroupPriority(number)) {
            exceptions.setPending(number, true);
            number = HardFault;
            hasHandler = readVector(number, handler);
        }
    }
    exceptionNumber = number;
    exceptions.setPending(number, false);
    exceptions.setActive(number, true);
    itWord = 0;
    selectStackPointer();
    control &= ~2u; // the handler's stack is the main one
    updatePrivilege();
    r[14] = returnCode;
    memory->clearExclusive();
    if (!hasHandler)
        return enterLockup();
    setPC(handler);
    setT32State(handler & 1);
    sendEvent(EventSource::ExceptionTaken);
    traces->fire(CoreTrace::Exception, oldPc, getInstructionSetState(), returnCode, pc, number, getInstructionSetState(), coreNumber);
    updatePendingException();
}

// --- Return

void CoreStateM::branchSpecially(std::uint32_t target)
{
    if (isHandlerMode() && target >= firstReturnCode)
        return returnFromException(target);
    setPC(target);
    setT32State(target & 1);
}

void CoreStateM::returnFromException(std::uint32_t returnCode)
{
    traces->fire(CoreTrace::ExceptionReturnPrebranch);
    memory->clearExclusive();
    sendEvent(EventSource::ExceptionReturn);
    const std::uint32_t number = exceptionNumber;
    const bool wasActive = exceptions.isActive(number);
    if (number != Nmi)
        exceptions.setFaultmask(false);
    exceptions.setActive(number, false);
    if (!wasActive)
        return failReturn(returnCode);
    completeReturn(returnCode);
}

void CoreStateM::failReturn(std::uint32_t returnCode)
{
    registers.faultStatus |= InvalidPc;
    if (const std::uint32_t number = escalate(UsageFault))
        takeHandler(number, returnCode);
}

void CoreStateM::completeReturn(std::uint32_t returnCode)
{
    if (const std::uint32_t next = takableException())
        return takeHandler(next, returnCode);

    const std::uint32_t mode = returnCode & 15;
    const bool toThread = mode == 9 || mode == 13, nested = exceptions.getActiveCount() != 0;
    if (toThread && !nested && registers.systemControl & SleepOnExit && features.mProfile.sleepsOnExit) {
        sleepingReturn = returnCode;
        wfiWakePending = false;
        return sleep(CoreRunState::StandbyWfi);
    }
    const bool allowed = toThread ? !nested || registers.configuration & NonBaseThreadEnable : mode == 1 && nested;
    if (!allowed)
        return failReturn(returnCode);
    popFrame(returnCode);
}

void CoreStateM::popFrame(std::uint32_t returnCode)
{
    const bool toHandler = (returnCode & 15) == 1;
    const StackPointer stack = returnCode & withProcessStack ? Process : Main;
    const std::uint32_t frame = stackPointer(stack);
    memory->setTranslationContext(false, toHandler || !(control & 1), false); // as whom it goes on

    std::array<std::uint32_t, FrameWords> words;
    const std::uint32_t first = features.mProfile.popsAddressFirst ? ReturnAddress : R0;
    for (std::uint32_t i = 0; i < FrameWords; ++i) {
        const std::uint32_t word = (first + i) % FrameWords;
        if (memory->getSlowMemoryAccess()->read32(frame + word * 4, &words[word], 0) == 1)
            continue;
        if (const std::uint32_t number = escalate(classifyFault({MemManageUnstacking, BusUnstacking})))
            takeHandler(number, returnCode);
        return;
    }
    const std::uint32_t status = words[Status], number = status & (isMainline() ? 0x1FF : 0x3F);
    if ((number != 0) != toHandler)
        return failReturn(returnCode);

    for (std::uint32_t i = 0; i < std::size(frameRegisters); ++i)
        r[frameRegisters[i]] = words[i];
    const bool wasRealigned = registers.configuration & AlignStack && status & realigned;
    stackPointer(stack) = frame + frameSize + (wasRealigned ? 4 : 0);
    exceptionNumber = number;
    control = (control & 1) | (stack == Process ? 2 : 0);
    selectStackPointer();
    updatePrivilege();
    writeRegisterByIndex(IndexXpsr, status);

    const auto oldPc = static_cast<std::uint32_t>(pc);
    setPC(words[ReturnAddress]);
    traces->fire(CoreTrace::ExceptionReturn, oldPc, getInstructionSetState(), pc, getInstructionSetState(), false, instructionCount, coreNumber, false);
    if (exceptions.getExecutionPriority() < 0 && pc == lockupAddress)
        return enterLockup();
    updatePendingException();
}
