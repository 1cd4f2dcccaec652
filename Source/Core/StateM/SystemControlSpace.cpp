#include "Core/StateM/SystemControlSpace.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SysTickTimer.h"
#include "Features/CoreFeatures.h"
#include "Memory/MemoryInterface.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"
#include "Memory/PMSA/ProtectionUnitM.h"
#include "Memory/PMSA/SecurityAttributionUnit.h"

#include <utility>

using namespace mexception;
using msecurity::NonSecure;
using msecurity::Secure;

namespace {

// Offsets from 0xE0000000
enum Register : std::uint32_t {
    DwtControl = 0x1000, CycleCount = 0x1004,
    InterruptType = 0xE004, AuxiliaryControl = 0xE008,
    TickControl = 0xE010, TickReload = 0xE014, TickCurrent = 0xE018, TickCalibration = 0xE01C,
    SetEnable = 0xE100, ClearEnable = 0xE180, SetPending = 0xE200, ClearPending = 0xE280, ActiveBits = 0xE300,
    InterruptTargets = 0xE380, Priorities = 0xE400, PrioritiesEnd = 0xE5F0,
    CpuId = 0xED00, InterruptControl = 0xED04, VectorTableOffset = 0xED08, ResetControl = 0xED0C, SystemControl = 0xED10,
    ConfigurationControl = 0xED14, HandlerPriority1 = 0xED18, HandlerPriority2 = 0xED1C, HandlerPriority3 = 0xED20,
    HandlerControl = 0xED24, ConfigurableFaultStatus = 0xED28, HardFaultStatus = 0xED2C, DebugFaultStatus = 0xED30, MemManageAddress = 0xED34,
    BusFaultAddress = 0xED38, AuxiliaryFaultStatus = 0xED3C, FirstFeature = 0xED40, FeaturesEnd = 0xED78,
    CacheLevelId = 0xED78, CacheType = 0xED7C, CacheSize = 0xED80, CacheSelection = 0xED84, CoprocessorAccess = 0xED88,
    MpuType = 0xED90, MpuControl = 0xED94, MpuRegionNumber = 0xED98, MpuRegionBase = 0xED9C, MpuRegionSize = 0xEDA0, MpuEnd = 0xEDBC,
    MpuAttributes0 = 0xEDC0, MpuAttributes1 = 0xEDC4,
    SauControl = 0xEDD0, SauType = 0xEDD4, SauRegionNumber = 0xEDD8, SauRegionBase = 0xEDDC, SauRegionLimit = 0xEDE0,
    SecureFaultStatus = 0xEDE4, SecureFaultAddress = 0xEDE8,
    DebugMonitorControl = 0xEDFC, SoftwareTrigger = 0xEF00,
    FloatingPointControl = 0xEF34, FloatingPointAddress = 0xEF38, FloatingPointDefault = 0xEF3C,
    FloatingPointFeature0 = 0xEF40, FloatingPointFeature1 = 0xEF44, FloatingPointFeature2 = 0xEF48, FirstIdentification = 0xEFD0,
};

// Which of the three aliases of the region registers it is
constexpr std::uint32_t aliasOf(std::uint32_t offset) { return (offset - MpuRegionBase) / 8; }

constexpr std::uint32_t toNonSecureView = 0x20000; // where Secure code finds the registers of the Non-secure state
constexpr std::uint32_t traceEnable = 1 << 24; // DEMCR

struct Bit {
    std::uint32_t bit, exception;
};

// SHCSR
constexpr Bit enabledBits[] = {{19, SecureFault}, {18, UsageFault}, {17, BusFault}, {16, MemManage}};
constexpr Bit pendingBits[] = {{20, SecureFault}, {15, SvCall}, {14, BusFault}, {13, MemManage}, {12, UsageFault}};
constexpr Bit activeBits[] = {{11, SysTick},    {10, PendSv},   {8, DebugMonitor}, {7, SvCall},
                              {4, SecureFault}, {3, UsageFault}, {1, BusFault},     {0, MemManage}};

}

SystemControlSpace::SystemControlSpace(CoreStateM &core, MemoryPMSAInterfaceM &protection, SysTickTimer *timer, SysTickTimer *nonSecureTimer)
    : core(core)
    , protection(protection)
    , timers{timer, nonSecureTimer}
{
}

void SystemControlSpace::reset()
{
    resetRequested = resetIsSecure = countsCycles = false;
    debugControl = cycleOffset = 0;
    for (SysTickTimer *timer : timers)
        if (timer)
            timer->reset();
}

// --- Accesses

bool SystemControlSpace::enterView(std::uint32_t &offset, msecurity::State &state) const
{
    if (!core.features.hasSecurityExtension || offset < toNonSecureView || offset >= 2 * toNonSecureView)
        return true;
    const bool isAllowed = state == Secure;
    offset -= toNonSecureView;
    state = NonSecure;
    return isAllowed;
}

bool SystemControlSpace::read(std::uint32_t offset, std::uint32_t bytes, std::uint32_t &value, Source source, msecurity::State state)
{
    if (source == Source::Unprivileged)
        return false;
    const bool isThere = enterView(offset, state);
    const std::uint32_t word = isThere ? readWord(offset & ~3u, state, source == Source::Debugger) >> (offset & 3) * 8 : 0;
    value = bytes == 4 ? word : word & ((1u << bytes * 8) - 1);
    return true;
}

bool SystemControlSpace::write(std::uint32_t offset, std::uint32_t bytes, std::uint32_t value, Source source, msecurity::State state)
{
    const bool isThere = enterView(offset, state);
    const bool mayTrigger = offset == SoftwareTrigger && core.banked[state].configuration & CoreStateM::UserSetPending;
    if (source == Source::Unprivileged && !mayTrigger)
        return false;
    if (!isThere)
        return true;
    const std::uint32_t shift = (offset & 3) * 8, mask = (bytes == 4 ? ~0u : (1u << bytes * 8) - 1) << shift;
    writeWord(offset & ~3u, value << shift, mask, state, source == Source::Debugger);
    core.updatePendingException();
    return true;
}

// What the Non-secure state doesn't handle is hidden from it.
std::uint32_t SystemControlSpace::visible(std::uint32_t number, msecurity::State state) const
{
    const std::uint32_t exception = core.exceptions.identify(number, state);
    return state == Secure || core.exceptions.getTarget(exception) == NonSecure ? exception : std::uint32_t{None};
}

// With the Security Extension but one timer, Secure code says whose it is.
bool SystemControlSpace::hasMovableTick() const
{
    return core.features.hasSecurityExtension && timers[Secure] && !timers[NonSecure];
}

SysTickTimer *SystemControlSpace::timerOf(msecurity::State state) const
{
    const bool isLent = hasMovableTick() && state == NonSecure && core.exceptions.getTarget(SysTick) == NonSecure;
    return timers[isLent ? Secure : state];
}

bool SystemControlSpace::seesFaults(msecurity::State state) const
{
    return state == Secure || core.exceptions.isNonSecureHandlingFaults();
}

std::uint32_t SystemControlSpace::readWord(std::uint32_t offset, msecurity::State state, bool isDebugger)
{
    const auto &registers = core.registers;
    const CoreStateM::BankedRegisters &banked = core.banked[state];
    const ProtectionUnitM &mpu = protection.getProtectionUnit(state);
    SysTickTimer *const timer = timerOf(state);
    if (offset >= SetEnable && offset < PrioritiesEnd)
        return readInterrupts(offset, state);
    if (offset >= FirstIdentification && offset < 0xF000)
        return readIdentification(offset);
    if (timer) {
        switch (offset) {
        case TickControl: return timer->readControl(isDebugger);
        case TickReload: return timer->readReload();
        case TickCurrent: return timer->readCurrent();
        case TickCalibration: return timer->readCalibration();
        }
    }
    switch (offset) {
    case CpuId: return core.features.mProfile.cpuid;
    case AuxiliaryControl: return banked.auxiliaryControl;
    case InterruptControl: return readInterruptControl(state);
    case VectorTableOffset: return banked.vectorTable;
    case ResetControl: return readResetControl(state);
    case SystemControl: return readSystemControl(state);
    case ConfigurationControl: return banked.configuration;
    case HandlerPriority2: return readPriorities(8, state);
    case HandlerPriority3: return readPriorities(12, state);
    case HandlerControl: return readHandlerControl(state);
    case MpuType: return mpu.readMpuType();
    case MpuControl: return mpu.readMpuCtrl();
    case MpuRegionNumber: return mpu.readMpuRnr();
    case MpuRegionBase: return mpu.readMpuRbar();
    case MpuRegionSize: return mpu.readMpuRasrOrRlar();
    }
    if (core.features.isV8MProfile()) {
        if (offset == MpuAttributes0 || offset == MpuAttributes1)
            return mpu.readMpuMair(offset == MpuAttributes1);
        if (offset >= SauControl && offset <= SecureFaultAddress)
            return core.features.hasSecurityExtension && state == Secure ? readAttribution(offset) : 0;
    }
    if (!core.isMainline())
        return 0;
    if (offset > MpuRegionSize && offset < MpuEnd) // aliases, to write several regions with one instruction
        return offset & 4 ? mpu.readMpuRbar(aliasOf(offset)) : mpu.readMpuRasrOrRlar(aliasOf(offset));
    switch (offset) {
    case InterruptType: return core.exceptions.getInterruptCount() ? (core.exceptions.getInterruptCount() - 1) / 32 : 0;
    case HandlerPriority1: return readPriorities(4, state);
    case ConfigurableFaultStatus: return banked.faultStatus | (seesFaults(state) ? core.banked[Secure].faultStatus & CoreStateM::BusFaults : 0);
    case HardFaultStatus: return seesFaults(state) ? registers.hardFaultStatus : 0;
    case DebugFaultStatus: return registers.debugFaultStatus;
    case MemManageAddress: return banked.memManageAddress;
    case BusFaultAddress: return seesFaults(state) ? registers.busFaultAddress : 0;
    case AuxiliaryFaultStatus: return registers.auxiliaryFaultStatus;
    case CoprocessorAccess: return core.cpacr;
    case FloatingPointControl: return core.floatingPoint.control;
    case FloatingPointAddress: return core.floatingPoint.address;
    case FloatingPointDefault: return core.floatingPoint.defaultStatus;
    case FloatingPointFeature0: return core.features.mvfr0;
    case FloatingPointFeature1: return core.features.mvfr1;
    case FloatingPointFeature2: return core.features.mvfr2;
    case CacheLevelId: return core.features.mProfile.cacheLevels;
    case CacheType: return core.features.mProfile.cacheType;
    case CacheSize: return static_cast<std::uint32_t>(core.memory->readCcsidr());
    case CacheSelection: return core.memory->readCsselr(state);
    case DebugMonitorControl: return debugControl;
    case DwtControl: return countsCycles;
    case CycleCount: return (countsCycles && timers[Secure] ? timers[Secure]->countCycles() : 0) + cycleOffset;
    default: return offset >= FirstFeature && offset < FeaturesEnd ? core.features.mProfile.featureRegisters[(offset - FirstFeature) / 4] : 0;
    }
}

void SystemControlSpace::writeWord(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, msecurity::State state, bool isDebugger)
{
    auto &registers = core.registers;
    CoreStateM::BankedRegisters &banked = core.banked[state];
    ProtectionUnitM &mpu = protection.getProtectionUnit(state);
    SysTickTimer *const timer = timerOf(state);
    const CoreFeatures &features = core.features;
    const std::uint32_t written = value & mask;
    const auto merge = [&](std::uint32_t old, std::uint32_t writable) { return (old & ~(mask & writable)) | (written & writable); };
    const auto clearOnes = [&](std::uint32_t old) { return isDebugger ? merge(old, ~0u) : old & ~written; };

    if (offset >= SetEnable && offset < PrioritiesEnd)
        return writeInterrupts(offset, value, mask, state);
    if (timer) {
        switch (offset) {
        case TickControl: return timer->writeControl(merge(timer->readControl(true), ~0u));
        case TickReload: return timer->writeReload(merge(timer->readReload(), ~0u));
        case TickCurrent: return timer->writeCurrent();
        }
    }
    const bool isAlias = offset > MpuRegionSize && offset < MpuEnd && core.isMainline();
    const std::uint32_t alias = isAlias ? aliasOf(offset) : 0;
    switch (isAlias ? MpuRegionBase + (~offset >> 2 & 1) * 4 : offset) {
    case AuxiliaryControl:
        banked.auxiliaryControl = merge(banked.auxiliaryControl, features.mProfile.auxiliaryControlMask);
        return;
    case InterruptControl:
        return writeInterruptControl(written, state);
    case VectorTableOffset:
        banked.vectorTable = merge(banked.vectorTable, features.mProfile.vectorTableMask[state]);
        return;
    case ResetControl:
        return writeResetControl(value, state);
    case SystemControl:
        return writeSystemControl(merge(readSystemControl(state), ~0u), state);
    case ConfigurationControl:
        core.writeConfiguration(state, merge(banked.configuration, features.mProfile.configurationMask));
        return core.updateProtection();
    case HandlerPriority2:
        return writePriorities(8, value, mask, state);
    case HandlerPriority3:
        return writePriorities(12, value, mask, state);
    case HandlerControl:
        return writeHandlerControl(merge(readHandlerControl(state), ~0u), state);
    case MpuRegionNumber:
        return mpu.writeMpuRnr(written);
    case MpuControl:
        mpu.writeMpuCtrl(written);
        return core.updateProtection();
    case MpuRegionBase:
        mpu.writeMpuRbar(written, alias);
        return core.updateProtection();
    case MpuRegionSize:
        mpu.writeMpuRasrOrRlar(merge(mpu.readMpuRasrOrRlar(alias), ~0u), alias);
        return core.updateProtection();
    }
    if (features.isV8MProfile()) {
        if (offset == MpuAttributes0 || offset == MpuAttributes1) {
            mpu.writeMpuMair(offset == MpuAttributes1, merge(mpu.readMpuMair(offset == MpuAttributes1), ~0u));
            return core.updateProtection();
        }
        if (offset >= SauControl && offset <= SecureFaultAddress && features.hasSecurityExtension && state == Secure) {
            const std::uint32_t old = readAttribution(offset);
            return writeAttribution(offset, offset == SecureFaultStatus ? clearOnes(old) : merge(old, ~0u));
        }
    }
    if (!core.isMainline())
        return;
    const std::uint32_t floatingPointBits = features.hasFloatingPoint() ? ~0u : 0;
    switch (offset) {
    case HandlerPriority1:
        return writePriorities(4, value, mask, state);
    case ConfigurableFaultStatus: {
        constexpr std::uint32_t busFaults = CoreStateM::BusFaults;
        std::uint32_t &ofBus = core.banked[Secure].faultStatus;
        if (seesFaults(state))
            ofBus = (ofBus & ~busFaults) | (clearOnes(ofBus) & busFaults);
        banked.faultStatus = (banked.faultStatus & busFaults) | (clearOnes(banked.faultStatus) & ~busFaults);
        return;
    }
    case HardFaultStatus:
        if (seesFaults(state))
            registers.hardFaultStatus = clearOnes(registers.hardFaultStatus);
        return;
    case DebugFaultStatus:
        registers.debugFaultStatus = clearOnes(registers.debugFaultStatus);
        return;
    case MemManageAddress:
        banked.memManageAddress = merge(banked.memManageAddress, ~0u);
        return;
    case BusFaultAddress:
        if (seesFaults(state))
            registers.busFaultAddress = merge(registers.busFaultAddress, ~0u);
        return;
    case AuxiliaryFaultStatus:
        registers.auxiliaryFaultStatus = clearOnes(registers.auxiliaryFaultStatus);
        return;
    case CoprocessorAccess:
        return core.writeCoprocessorAccess(merge(core.cpacr, ~0u));
    case FloatingPointControl:
        return core.writeFloatingPointControl(merge(core.floatingPoint.control, floatingPointBits));
    case FloatingPointAddress:
        core.floatingPoint.address = merge(core.floatingPoint.address, floatingPointBits & ~7u);
        return;
    case FloatingPointDefault:
        core.floatingPoint.defaultStatus = merge(core.floatingPoint.defaultStatus, floatingPointBits & CoreStateM::floatingPointModes);
        return;
    case CacheSelection:
        return core.memory->setCsselr(written & 1, state);
    case SoftwareTrigger:
        core.exceptions.setPending(visible(FirstInterrupt + (written & 0x1FF), state), true);
        return;
    case DebugMonitorControl:
        debugControl = merge(debugControl, traceEnable);
        return;
    case DwtControl:
        if (timers[Secure] && debugControl & traceEnable && (written & 1) != countsCycles) {
            countsCycles = written & 1;
            cycleOffset += countsCycles ? 0 - timers[Secure]->countCycles() : timers[Secure]->countCycles();
        }
        return;
    case CycleCount:
        cycleOffset = written - (countsCycles ? timers[Secure]->countCycles() : 0);
        return;
    }
}

// --- Interrupts: a bit for each, or a byte

std::uint32_t SystemControlSpace::readInterrupts(std::uint32_t offset, msecurity::State state) const
{
    const ExceptionStateM &exceptions = core.exceptions;
    if (offset >= Priorities)
        return readPriorities(FirstInterrupt + offset - Priorities, state);
    if (offset >= InterruptTargets && state == NonSecure)
        return 0;
    const std::uint32_t first = FirstInterrupt + (offset & 0x7F) * 8;
    std::uint32_t value = 0;
    for (std::uint32_t bit = 0; bit < 32; ++bit) {
        const std::uint32_t number = visible(first + bit, state);
        const bool isSet = offset < SetPending         ? exceptions.isEnabled(number)
                           : offset < ActiveBits       ? exceptions.isPending(number)
                           : offset < InterruptTargets ? exceptions.isActive(number)
                                                       : exceptions.getTarget(number) == NonSecure;
        value |= std::uint32_t{isSet} << bit;
    }
    return offset >= ActiveBits && core.features.architectureVersion == 60 ? 0 : value;
}

void SystemControlSpace::writeInterrupts(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, msecurity::State state)
{
    ExceptionStateM &exceptions = core.exceptions;
    if (offset >= Priorities)
        return writePriorities(FirstInterrupt + offset - Priorities, value, mask, state);
    const std::uint32_t first = FirstInterrupt + (offset & 0x7F) * 8;
    if (offset >= InterruptTargets) {
        for (std::uint32_t bit = 0; bit < 32 && core.features.hasSecurityExtension && state == Secure; ++bit)
            if (mask >> bit & 1)
                exceptions.setTarget(first + bit, value >> bit & 1 ? NonSecure : Secure);
        return;
    }
    for (std::uint32_t bit = 0; bit < 32; ++bit) {
        const std::uint32_t number = visible(first + bit, state);
        if (!((value & mask) >> bit & 1))
            continue;
        if (offset < SetPending)
            exceptions.setEnabled(number, offset < ClearEnable);
        else if (offset < ClearPending)
            exceptions.setPending(number, true);
        else if (offset < ActiveBits && !(exceptions.isInputSet(number) && !exceptions.isActive(number)))
            exceptions.setPending(number, false);
    }
}

std::uint32_t SystemControlSpace::readPriorities(std::uint32_t firstException, msecurity::State state) const
{
    std::uint32_t value = 0;
    for (std::uint32_t byte = 0; byte < 4; ++byte)
        value |= std::uint32_t{core.exceptions.getPriority(visible(firstException + byte, state))} << byte * 8;
    return value;
}

void SystemControlSpace::writePriorities(std::uint32_t firstException, std::uint32_t value, std::uint32_t mask, msecurity::State state)
{
    for (std::uint32_t byte = 0; byte < 4; ++byte)
        if (mask >> byte * 8 & 0xFF)
            core.exceptions.setPriority(visible(firstException + byte, state), static_cast<std::uint8_t>(value >> byte * 8));
}

// --- Exceptions

std::uint32_t SystemControlSpace::readInterruptControl(msecurity::State state) const
{
    constexpr std::uint32_t tickIsNonSecure = 1 << 24;
    const ExceptionStateM &exceptions = core.exceptions;
    bool interruptPending = false;
    for (std::uint32_t number = FirstInterrupt; number < exceptions.getExceptionCount() && !interruptPending; ++number)
        interruptPending = exceptions.isPending(number);
    const bool returnsToBase = core.isMainline() && core.isHandlerMode() && exceptions.getActiveCount() <= 1;
    const bool choosesTick = hasMovableTick() && state == Secure && exceptions.getTarget(SysTick) == NonSecure;
    return core.getExceptionNumber() | returnsToBase << 11 | numberOf(exceptions.highestPending()) << 12 | interruptPending << 22
        | (choosesTick ? tickIsNonSecure : 0) | exceptions.isPending(visible(SysTick, state)) << 26 | exceptions.isPending(visible(PendSv, state)) << 28
        | std::uint32_t{exceptions.isPending(visible(Nmi, state))} << 31;
}

void SystemControlSpace::writeInterruptControl(std::uint32_t value, msecurity::State state)
{
    const auto change = [&](std::uint32_t number, unsigned set, unsigned clear) {
        const std::uint32_t exception = visible(number, state);
        const bool sets = value >> set & 1, clears = value >> clear & 1;
        if (sets || clears)
            core.exceptions.setPending(exception, sets && (!clears || !core.exceptions.isPending(exception)));
    };
    if (hasMovableTick() && state == Secure)
        core.exceptions.setTarget(SysTick, value >> 24 & 1 ? NonSecure : Secure);
    if (core.features.isV8MProfile())
        change(Nmi, 31, 30);
    else if (value >> 31)
        core.exceptions.setPending(Nmi, true);
    change(PendSv, 28, 27);
    if (timers[Secure])
        change(SysTick, 26, 25);
}

std::uint32_t SystemControlSpace::readResetControl(msecurity::State state) const
{
    constexpr std::uint32_t keyStatus = 0xFA05u << 16;
    const ExceptionStateM &exceptions = core.exceptions;
    const std::uint32_t secureOnly = state == Secure ? exceptions.isSecurePrioritized() << 14 | resetIsSecure << 3 : 0;
    return (core.features.architectureVersion > 60 ? keyStatus : 0) | (core.isMainline() ? exceptions.getPriorityGrouping(state) << 8 : 0)
        | exceptions.isNonSecureHandlingFaults() << 13 | secureOnly | resetRequested << 2;
}

void SystemControlSpace::writeResetControl(std::uint32_t value, msecurity::State state)
{
    constexpr std::uint32_t key = 0x05FA, resetCore = 1, clearActive = 2, resetSystem = 4;
    if (value >> 16 != key)
        return;
    if (core.features.hasSecurityExtension && state == Secure) {
        core.exceptions.prioritizeSecure(value >> 14 & 1);
        core.exceptions.letNonSecureHandleFaults(value >> 13 & 1);
        resetIsSecure = value >> 3 & 1;
    }
    if (core.isMainline())
        core.exceptions.setPriorityGrouping(state, value >> 8);
    if (value & clearActive && !core.features.isV8MProfile())
        core.clearActiveExceptions();
    if (value & resetCore && core.isMainline() && !core.features.hasSecurityExtension)
        core.requestLocalReset();
    const bool request = value & resetSystem;
    if (!(state == NonSecure && resetIsSecure) && std::exchange(resetRequested, request) != request)
        core.requestSystemReset(request);
}

// Both states see one SLEEPDEEP, unless the Secure one keeps it to itself.
std::uint32_t SystemControlSpace::readSystemControl(msecurity::State state) const
{
    const std::uint32_t secure = core.banked[Secure].systemControl;
    if (state == Secure)
        return secure;
    return core.banked[NonSecure].systemControl | (secure & CoreStateM::SleepDeepIsSecure ? 0 : secure & CoreStateM::SleepDeep);
}

void SystemControlSpace::writeSystemControl(std::uint32_t value, msecurity::State state)
{
    constexpr std::uint32_t own = CoreStateM::SleepOnExit | CoreStateM::SendEventOnPend;
    std::uint32_t &secure = core.banked[Secure].systemControl;
    if (state == Secure) {
        secure = value & (own | CoreStateM::SleepDeep);
        if (core.features.hasSecurityExtension)
            secure |= value & CoreStateM::SleepDeepIsSecure;
        return;
    }
    core.banked[NonSecure].systemControl = value & own;
    if (!(secure & CoreStateM::SleepDeepIsSecure))
        secure = (secure & ~CoreStateM::SleepDeep) | (value & CoreStateM::SleepDeep);
}

std::uint32_t SystemControlSpace::readHandlerControl(msecurity::State state) const
{
    const ExceptionStateM &exceptions = core.exceptions;
    constexpr std::uint32_t supervisorCallPending = 1 << 15;
    std::uint32_t value = 0;
    for (const Bit &row : enabledBits)
        value |= std::uint32_t{exceptions.isEnabled(visible(row.exception, state))} << row.bit;
    for (const Bit &row : pendingBits)
        value |= std::uint32_t{exceptions.isPending(visible(row.exception, state))} << row.bit;
    for (const Bit &row : activeBits)
        value |= std::uint32_t{exceptions.isActive(visible(row.exception, state))} << row.bit;
    return core.isMainline() ? value : value & supervisorCallPending;
}

void SystemControlSpace::writeHandlerControl(std::uint32_t value, msecurity::State state)
{
    ExceptionStateM &exceptions = core.exceptions;
    for (const Bit &row : enabledBits)
        exceptions.setEnabled(visible(row.exception, state), value >> row.bit & 1);
    for (const Bit &row : pendingBits)
        exceptions.setPending(visible(row.exception, state), value >> row.bit & 1);
    if (core.isMainline())
        for (const Bit &row : activeBits)
            exceptions.setActive(visible(row.exception, state), value >> row.bit & 1);
}

// --- Security attribution

std::uint32_t SystemControlSpace::readAttribution(std::uint32_t offset) const
{
    const SecurityAttributionUnit &unit = protection.getAttributionUnit();
    switch (offset) {
    case SauControl: return unit.readSauCtrl();
    case SauType: return unit.readSauType();
    case SauRegionNumber: return unit.readSauRnr();
    case SauRegionBase: return unit.readSauRbar();
    case SauRegionLimit: return unit.readSauRlar();
    case SecureFaultStatus: return core.isMainline() ? core.registers.secureFaultStatus : 0;
    default: return core.isMainline() ? core.registers.secureFaultAddress : 0;
    }
}

void SystemControlSpace::writeAttribution(std::uint32_t offset, std::uint32_t value)
{
    SecurityAttributionUnit &unit = protection.getAttributionUnit();
    switch (offset) {
    case SauControl: unit.writeSauCtrl(value); break;
    case SauRegionNumber: unit.writeSauRnr(value); break;
    case SauRegionBase: unit.writeSauRbar(value); break;
    case SauRegionLimit: unit.writeSauRlar(value); break;
    case SecureFaultStatus: core.registers.secureFaultStatus = value; break;
    case SecureFaultAddress: core.registers.secureFaultAddress = value; break;
    }
    core.updateProtection();
}

// --- Identification: a byte in each register

std::uint32_t SystemControlSpace::readIdentification(std::uint32_t offset) const
{
    constexpr std::uint32_t peripheral4 = 4;
    const std::uint32_t word = offset < 0xEFE0 ? peripheral4 : offset < 0xEFF0 ? core.features.mProfile.peripheralId : core.features.mProfile.componentId;
    return word >> (offset >> 2 & 3) * 8 & 0xFF;
}
