#include "Core/State/CoreWarnings.h"
#include "Core/StateM/DebugUnitM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Memory/PMSA/PMSA.h"
#include "Memory/PMSA/SecurityAttributionUnit.h"

using namespace mexception;
using enum UnpredictableWarning;

namespace {

constexpr std::uint32_t interruptControl = 0xED04, resetControl = 0xED0C, handlerControl = 0xED24, regionNumber = 0xEDD8;
constexpr std::uint32_t haltingControl = 0xEDF0, monitorControl = 0xEDFC, debugEnd = 0xEF00, authenticationControl = 0xEE04;

}

// Warns if the architecture doesn't define the effect of a write. Called before the whole register is written.
void SystemControlSpace::warnOfWrite(std::uint32_t offset, std::uint32_t value, const Access &access) const
{
    const auto isChanged = [&](std::uint32_t old, std::uint32_t bits) { return ((old ^ value) & bits) != 0; };
    switch (offset) {
    case interruptControl: {
        constexpr std::uint32_t pairs[][2] = {{3u << 30, Nmi}, {3 << 27, PendSv}, {3 << 25, SysTick}}; // bits that set the exception pending, and clear it
        for (const auto &[bits, exception] : pairs)
            if ((value & bits) == bits)
                warn(core, PendingAndClear, exception);
        return;
    }
    case resetControl:
        return warnOfResetControl(value);
    case handlerControl: {
        constexpr std::uint32_t pairs[][2] = {{1 << 20, SecureFault}, {1 << 15, SvCall}, {1 << 14, BusFault}, {1 << 13, MemManage}, {1 << 12, UsageFault}};
        for (const auto &[bit, number] : pairs)
            if (const std::uint32_t exception = visible(number, access); value & bit && exception && !core.exceptions.isPending(exception)
                && core.exceptions.getGroupPriority(exception) <= core.exceptions.getExecutionPriority())
                return warn(core, PendingAbovePriority);
        return;
    }
    case regionNumber:
        if (core.features.hasSecurityExtension && access.security == msecurity::Secure && value >= protection.getAttributionUnit().readSauType())
            warn(core, UnknownRegion);
        return;
    case haltingControl: {
        constexpr std::uint32_t key = 0xA05F, haltRequested = 1 << 1, masksInterrupts = 1 << 3;
        const auto old = static_cast<std::uint32_t>(core.debug->readHaltingControl({.isDebugger = true}));
        // Masking interrupts may only change while the core is halted, and not in the write that restarts it.
        if (value >> 16 == key && isChanged(old, masksInterrupts) && !(core.debug->isHalted() && value & haltRequested))
            warn(core, HaltingControlChange, old, value);
        return;
    }
    case monitorControl: {
        constexpr std::uint32_t step = 1 << 18;
        if (core.isMainline() && isChanged(core.registers.debugControl, step) && core.exceptions.canPreempt(DebugMonitor))
            warn(core, MonitorStepAbovePriority);
        return;
    }
    default:;
    }
}

void SystemControlSpace::warnOfResetControl(std::uint32_t value) const
{
    constexpr std::uint32_t key = 0x05FA, resetCore = 1, clearActive = 2, resetSystem = 4, oneFaultHandler = 1 << 13, prioritizesSecure = 1 << 14;
    const bool isHalted = core.debug->isHalted();
    const struct {
        bool isMet;
        UnpredictableWarning warning;
    } cases[] = {
        {value >> 16 != key, ResetControlKey},
        {core.features.hasSecurityExtension && value & oneFaultHandler && value & prioritizesSecure, ResetControlPriorities},
        {!isHalted && value & clearActive, ClearActiveWhileRunning},
        {!isHalted && value & resetCore, ResetWhileRunning},
        {isHalted && value & resetCore && value & resetSystem, ResetAndSystemReset},
    };
    for (const auto &[isMet, warning] : cases)
        if (isMet)
            warn(core, warning);
}

// Registers that small cores can reserve for external debuggers.
bool SystemControlSpace::isOfDebuggers(std::uint32_t offset) const
{
    constexpr std::uint32_t unitsEnd = 0x3000, faultStatus = 0xED30, authenticationStatus = 0xEFB8, firstOutside = 0x40000;
    return !core.isMainline() && offset != authenticationControl
        && (offset < unitsEnd || (offset >= haltingControl && offset < debugEnd) || offset == faultStatus || offset == authenticationStatus || offset >= firstOutside);
}
