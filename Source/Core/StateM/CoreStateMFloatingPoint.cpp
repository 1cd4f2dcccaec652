#include "Core/StateM/CoreStateM.h"

#include "Features/CoreFeatures.h"
#include "Memory/DataSide/MemoryAccessInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"

// Who may use the floating-point unit, and how its registers are saved for exceptions. Those of a program that has used the
// unit have a place in its frame. By default they are written there only when the handler uses the unit too.

using namespace mexception;

namespace {

constexpr std::uint32_t upperRegisters = 1 << 2, coprocessor = 1 << 9; // reasons that deny an instruction
constexpr std::uint32_t savedRegisters = 16;                            // from S0 on; FPSCR follows them

}

// --- Access

bool CoreStateM::mayUseFloatingPoint(bool privileged) const
{
    const std::uint32_t access = cpacr >> 20 & 3;
    return !floatingPointDisabled && (access == 3 || (access == 1 && privileged));
}

void CoreStateM::updateCoprocessorAccessSummary()
{
    const bool isReserved = floatingPoint.control & ContextReserved;
    const bool begins = floatingPoint.control & PreserveAutomatically && !floatingPointActive;
    fpAccessTrapWord = upperRegisters | (mayUseFloatingPoint(isPrivileged()) ? 0 : coprocessor) | (isReserved || begins ? contextCheck : 0);
}

void CoreStateM::writeCoprocessorAccess(std::uint32_t value)
{
    constexpr std::uint32_t floatingPointFields = 0xF << 20;
    cpacr = features.hasFloatingPoint() ? value & floatingPointFields : 0;
    updateCoprocessorAccessSummary();
}

void CoreStateM::writeFloatingPointControl(std::uint32_t value)
{
    constexpr std::uint32_t writable = PreserveAutomatically | PreserveLazily | DebugMonitorReady | BusFaultReady | MemManageReady | HardFaultReady
        | ReservedInThread | ReservedUnprivileged | ContextReserved;
    floatingPoint.control = value & writable;
    updateCoprocessorAccessSummary();
}

void CoreStateM::setFloatingPointDisabled(bool disabled)
{
    floatingPointDisabled = disabled;
    updateCoprocessorAccessSummary();
}

std::uint32_t CoreStateM::prepareFloatingPoint(std::uint32_t reasons)
{
    if (const std::uint32_t denied = reasons & ~contextCheck)
        return denied;
    preservationFault = preserveFloatingPoint();
    if (preservationFault)
        return contextCheck;
    if (floatingPoint.control & PreserveAutomatically && !floatingPointActive) {
        writeFpscr((getFpscr() & ~floatingPointModes) | (floatingPoint.defaultStatus & floatingPointModes));
        floatingPointActive = true;
        updateCoprocessorAccessSummary();
    }
    return 0;
}

void CoreStateM::raiseFPAccessTrap(std::uint32_t, std::uint32_t reasons, std::uint32_t)
{
    if (reasons & contextCheck)
        raise(preservationFault, static_cast<std::uint32_t>(pc));
    else
        raiseUsageFault(reasons & coprocessor ? NoCoprocessor : UndefinedInstruction);
}

// --- Frames

bool CoreStateM::writeFloatingPointFrame(std::uint32_t address)
{
    for (std::uint32_t i = 0; i <= savedRegisters; ++i) {
        std::uint32_t word = i < savedRegisters ? readSRegister(i) : getFpscr();
        if (memory->getSlowMemoryAccess()->write32(address + i * 4, &word, 0) != 1)
            return false;
    }
    return true;
}

std::uint32_t CoreStateM::pushFloatingPoint(std::uint32_t address)
{
    if (!(floatingPoint.control & PreserveLazily)) {
        if (!mayUseFloatingPoint(isPrivileged()))
            return noteUsageFault(NoCoprocessor, securityState);
        return writeFloatingPointFrame(address) ? std::uint32_t{None} : classifyFault({MemManageStacking, BusStacking});
    }
    const struct {
        bool holds;
        std::uint32_t bit;
    } conditions[] = {
        {true, ContextReserved},
        {!isPrivileged(), ReservedUnprivileged},
        {!isHandlerMode(), ReservedInThread},
        {canTake(HardFault), HardFaultReady},
        {canTake(MemManage), MemManageReady},
        {canTake(BusFault), BusFaultReady},
        {canTake(DebugMonitor), DebugMonitorReady},
    };
    std::uint32_t control = floatingPoint.control & (PreserveAutomatically | PreserveLazily);
    for (const auto &[holds, bit] : conditions)
        control |= holds ? bit : 0;
    floatingPoint.address = address & ~7u;
    writeFloatingPointControl(control);
    return None;
}

// On behalf of the program that the registers belong to. The answer is an exception to take instead of the instruction that
// needs the unit.
std::uint32_t CoreStateM::preserveFloatingPoint()
{
    const std::uint32_t control = floatingPoint.control;
    if (!(control & ContextReserved))
        return None;
    memory->setTranslationContext(false, !(control & ReservedUnprivileged), false);
    protection->setNegativePriority(securityState, !(control & HardFaultReady));
    protection->applyChanges();
    std::uint32_t fault = None;
    if (!writeFloatingPointFrame(floatingPoint.address))
        fault = classifyFault({MemManagePreserving, BusPreserving});
    protection->setNegativePriority(securityState, exceptions.isPriorityNegative(securityState));
    updatePrivilege();
    writeFloatingPointControl(control & ~ContextReserved);
    if (!fault)
        return None;

    if (!(control & (fault == MemManage ? MemManageReady : BusFaultReady))) {
        registers.hardFaultStatus |= Forced;
        fault = HardFault;
    }
    if (exceptions.canPreempt(fault) || !(control & HardFaultReady))
        return fault;
    exceptions.setPending(fault, true);
    updatePendingException();
    return None;
}

// The registers may never have been written: then they still are what they were.
std::uint32_t CoreStateM::popFloatingPoint(std::uint32_t address, bool privileged)
{
    if (floatingPoint.control & ContextReserved) {
        writeFloatingPointControl(floatingPoint.control & ~ContextReserved);
        return None;
    }
    if (!mayUseFloatingPoint(privileged))
        return noteUsageFault(NoCoprocessor, securityState);
    for (std::uint32_t i = 0; i <= savedRegisters; ++i) {
        std::uint32_t word = 0;
        if (const std::uint32_t fault = popWord(address + i * 4, word))
            return fault;
        if (i < savedRegisters)
            writeSRegister(i, word);
        else
            writeFpscr(word);
    }
    return None;
}
