#include "Core/StateM/SystemControlSpace.h"

#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SysTickTimer.h"
#include "Memory/PMSA/MemoryPMSAInterfaceM.h"
#include "Translator/CoreFeatures.h"

#include <utility>

using namespace mexception;

namespace {

// Offsets from 0xE0000000
enum Register : std::uint32_t {
    DwtControl = 0x1000, CycleCount = 0x1004,
    InterruptType = 0xE004, AuxiliaryControl = 0xE008,
    TickControl = 0xE010, TickReload = 0xE014, TickCurrent = 0xE018, TickCalibration = 0xE01C,
    SetEnable = 0xE100, ClearEnable = 0xE180, SetPending = 0xE200, ClearPending = 0xE280, ActiveBits = 0xE300, Priorities = 0xE400,
    PrioritiesEnd = 0xE5F0,
    CpuId = 0xED00, InterruptControl = 0xED04, VectorTableOffset = 0xED08, ResetControl = 0xED0C, SystemControl = 0xED10,
    ConfigurationControl = 0xED14, HandlerPriority1 = 0xED18, HandlerPriority2 = 0xED1C, HandlerPriority3 = 0xED20,
    HandlerControl = 0xED24, FaultStatus = 0xED28, HardFaultStatus = 0xED2C, DebugFaultStatus = 0xED30, MemManageAddress = 0xED34,
    BusFaultAddress = 0xED38, AuxiliaryFaultStatus = 0xED3C, FirstFeature = 0xED40, FeaturesEnd = 0xED78,
    CoprocessorAccess = 0xED88,
    MpuType = 0xED90, MpuControl = 0xED94, MpuRegionNumber = 0xED98, MpuRegionBase = 0xED9C, MpuRegionSize = 0xEDA0, MpuEnd = 0xEDB8,
    DebugMonitorControl = 0xEDFC, SoftwareTrigger = 0xEF00, FirstIdentification = 0xEFD0,
};

constexpr std::uint32_t traceEnable = 1 << 24; // DEMCR

struct Bit {
    std::uint32_t bit, exception;
};

// SHCSR
constexpr Bit enabledBits[] = {{18, UsageFault}, {17, BusFault}, {16, MemManage}};
constexpr Bit pendingBits[] = {{15, SvCall}, {14, BusFault}, {13, MemManage}, {12, UsageFault}};
constexpr Bit activeBits[] = {{11, SysTick}, {10, PendSv}, {8, DebugMonitor}, {7, SvCall}, {3, UsageFault}, {1, BusFault}, {0, MemManage}};

}

SystemControlSpace::SystemControlSpace(CoreStateM &core, MemoryPMSAInterfaceM &protection, SysTickTimer *timer)
    : core(core)
    , protection(protection)
    , timer(timer)
{
}

void SystemControlSpace::reset()
{
    resetRequested = countsCycles = false;
    debugControl = cycleOffset = 0;
    if (timer)
        timer->reset();
}

// --- Accesses

bool SystemControlSpace::read(std::uint32_t offset, std::uint32_t bytes, std::uint32_t &value, Source source)
{
    if (source == Source::Unprivileged)
        return false;
    const std::uint32_t word = readWord(offset & ~3u, source == Source::Debugger) >> (offset & 3) * 8;
    value = bytes == 4 ? word : word & ((1u << bytes * 8) - 1);
    return true;
}

bool SystemControlSpace::write(std::uint32_t offset, std::uint32_t bytes, std::uint32_t value, Source source)
{
    const bool mayTrigger = offset == SoftwareTrigger && core.registers.configuration & CoreStateM::UserSetPending;
    if (source == Source::Unprivileged && !mayTrigger)
        return false;
    const std::uint32_t shift = (offset & 3) * 8, mask = (bytes == 4 ? ~0u : (1u << bytes * 8) - 1) << shift;
    writeWord(offset & ~3u, value << shift, mask, source == Source::Debugger);
    core.updatePendingException();
    return true;
}

std::uint32_t SystemControlSpace::readWord(std::uint32_t offset, bool isDebugger)
{
    const auto &registers = core.registers;
    if (offset >= SetEnable && offset < PrioritiesEnd)
        return readInterrupts(offset);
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
    case AuxiliaryControl: return registers.auxiliaryControl;
    case InterruptControl: return readInterruptControl();
    case VectorTableOffset: return registers.vectorTable;
    case ResetControl: return readResetControl();
    case SystemControl: return registers.systemControl;
    case ConfigurationControl: return registers.configuration;
    case HandlerPriority2: return readPriorities(8);
    case HandlerPriority3: return readPriorities(12);
    case HandlerControl: return readHandlerControl();
    case MpuType: return protection.readMpuType();
    case MpuControl: return protection.readMpuCtrl();
    case MpuRegionNumber: return protection.readMpuRnr();
    case MpuRegionBase: return protection.readMpuRbar();
    case MpuRegionSize: return protection.readMpuRasr();
    }
    if (!core.isMainline())
        return 0;
    if (offset > MpuRegionSize && offset < MpuEnd) // aliases, to write several regions with one instruction
        return offset & 4 ? protection.readMpuRbar() : protection.readMpuRasr();
    switch (offset) {
    case InterruptType: return core.exceptions.getInterruptCount() ? (core.exceptions.getInterruptCount() - 1) / 32 : 0;
    case HandlerPriority1: return readPriorities(4);
    case FaultStatus: return registers.faultStatus;
    case HardFaultStatus: return registers.hardFaultStatus;
    case DebugFaultStatus: return registers.debugFaultStatus;
    case MemManageAddress: return registers.memManageAddress;
    case BusFaultAddress: return registers.busFaultAddress;
    case AuxiliaryFaultStatus: return registers.auxiliaryFaultStatus;
    case CoprocessorAccess: return core.cpacr;
    case DebugMonitorControl: return debugControl;
    case DwtControl: return countsCycles;
    case CycleCount: return (countsCycles && timer ? timer->countCycles() : 0) + cycleOffset;
    default: return offset >= FirstFeature && offset < FeaturesEnd ? core.features.mProfile.featureRegisters[(offset - FirstFeature) / 4] : 0;
    }
}

void SystemControlSpace::writeWord(std::uint32_t offset, std::uint32_t value, std::uint32_t mask, bool isDebugger)
{
    auto &registers = core.registers;
    const CoreFeatures &features = core.features;
    const std::uint32_t written = value & mask;
    const auto merge = [&](std::uint32_t old, std::uint32_t writable) { return (old & ~(mask & writable)) | (written & writable); };
    const auto clearOnes = [&](std::uint32_t old) { return isDebugger ? merge(old, ~0u) : old & ~written; };

    if (offset >= SetEnable && offset < PrioritiesEnd)
        return writeInterrupts(offset, value, mask);
    if (timer) {
        switch (offset) {
        case TickControl: return timer->writeControl(merge(timer->readControl(true), ~0u));
        case TickReload: return timer->writeReload(merge(timer->readReload(), ~0u));
        case TickCurrent: return timer->writeCurrent();
        }
    }
    const std::uint32_t aliased = offset > MpuRegionSize && offset < MpuEnd && core.isMainline() ? MpuRegionBase + (~offset >> 2 & 1) * 4 : offset;
    switch (aliased) {
    case AuxiliaryControl:
        registers.auxiliaryControl = merge(registers.auxiliaryControl, features.mProfile.auxiliaryControlMask);
        return;
    case InterruptControl:
        return writeInterruptControl(written);
    case VectorTableOffset:
        registers.vectorTable = merge(registers.vectorTable, features.mProfile.vectorTableMask);
        return;
    case ResetControl:
        return writeResetControl(value);
    case SystemControl:
        registers.systemControl = merge(registers.systemControl, CoreStateM::SleepOnExit | CoreStateM::SleepDeep | CoreStateM::SendEventOnPend);
        return;
    case ConfigurationControl:
        core.writeConfiguration(merge(registers.configuration, features.mProfile.configurationMask));
        return core.updateProtection();
    case HandlerPriority2:
        return writePriorities(8, value, mask);
    case HandlerPriority3:
        return writePriorities(12, value, mask);
    case HandlerControl:
        return writeHandlerControl(merge(readHandlerControl(), ~0u));
    case MpuRegionNumber:
        return protection.writeMpuRnr(written);
    case MpuControl:
        protection.writeMpuCtrl(written);
        return core.updateProtection();
    case MpuRegionBase:
        protection.writeMpuRbar(written);
        return core.updateProtection();
    case MpuRegionSize:
        protection.writeMpuRasr(merge(protection.readMpuRasr(), ~0u));
        return core.updateProtection();
    }
    if (!core.isMainline())
        return;
    switch (offset) {
    case HandlerPriority1:
        return writePriorities(4, value, mask);
    case FaultStatus:
        registers.faultStatus = clearOnes(registers.faultStatus);
        return;
    case HardFaultStatus:
        registers.hardFaultStatus = clearOnes(registers.hardFaultStatus);
        return;
    case DebugFaultStatus:
        registers.debugFaultStatus = clearOnes(registers.debugFaultStatus);
        return;
    case MemManageAddress:
        registers.memManageAddress = merge(registers.memManageAddress, ~0u);
        return;
    case BusFaultAddress:
        registers.busFaultAddress = merge(registers.busFaultAddress, ~0u);
        return;
    case AuxiliaryFaultStatus:
        registers.auxiliaryFaultStatus = clearOnes(registers.auxiliaryFaultStatus);
        return;
    case SoftwareTrigger:
        core.exceptions.setPending(FirstInterrupt + (written & 0x1FF), true);
        return;
    case DebugMonitorControl:
        debugControl = merge(debugControl, traceEnable);
        return;
    case DwtControl:
        if (timer && debugControl & traceEnable && (written & 1) != countsCycles) {
            countsCycles = written & 1;
            cycleOffset += countsCycles ? 0 - timer->countCycles() : timer->countCycles();
        }
        return;
    case CycleCount:
        cycleOffset = written - (countsCycles ? timer->countCycles() : 0);
        return;
    }
}

// --- Interrupts: a bit for each, or a byte

std::uint32_t SystemControlSpace::readInterrupts(std::uint32_t offset) const
{
    const ExceptionStateM &exceptions = core.exceptions;
    if (offset >= Priorities)
        return readPriorities(FirstInterrupt + offset - Priorities);
    const std::uint32_t first = FirstInterrupt + (offset & 0x7F) * 8;
    std::uint32_t value = 0;
    for (std::uint32_t bit = 0; bit < 32; ++bit) {
        const std::uint32_t number = first + bit;
        const bool isSet = offset < SetPending ? exceptions.isEnabled(number) : offset < ActiveBits ? exceptions.isPending(number) : exceptions.isActive(number);
        value |= std::uint32_t{isSet} << bit;
    }
    return offset >= ActiveBits && !core.isMainline() ? 0 : value;
}

void SystemControlSpace::writeInterrupts(std::uint32_t offset, std::uint32_t value, std::uint32_t mask)
{
    ExceptionStateM &exceptions = core.exceptions;
    if (offset >= Priorities)
        return writePriorities(FirstInterrupt + offset - Priorities, value, mask);
    const std::uint32_t first = FirstInterrupt + (offset & 0x7F) * 8;
    for (std::uint32_t bit = 0; bit < 32; ++bit) {
        const std::uint32_t number = first + bit;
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

std::uint32_t SystemControlSpace::readPriorities(std::uint32_t firstException) const
{
    std::uint32_t value = 0;
    for (std::uint32_t byte = 0; byte < 4; ++byte)
        value |= std::uint32_t{core.exceptions.getPriority(firstException + byte)} << byte * 8;
    return value;
}

void SystemControlSpace::writePriorities(std::uint32_t firstException, std::uint32_t value, std::uint32_t mask)
{
    for (std::uint32_t byte = 0; byte < 4; ++byte)
        if (mask >> byte * 8 & 0xFF)
            core.exceptions.setPriority(firstException + byte, static_cast<std::uint8_t>(value >> byte * 8));
}

// --- Exceptions

std::uint32_t SystemControlSpace::readInterruptControl() const
{
    const ExceptionStateM &exceptions = core.exceptions;
    bool interruptPending = false;
    for (std::uint32_t number = FirstInterrupt; number < exceptions.getExceptionCount() && !interruptPending; ++number)
        interruptPending = exceptions.isPending(number);
    const bool returnsToBase = core.isMainline() && core.isHandlerMode() && exceptions.getActiveCount() <= 1;
    return core.getExceptionNumber() | returnsToBase << 11 | exceptions.highestPending() << 12 | interruptPending << 22
        | exceptions.isPending(SysTick) << 26 | exceptions.isPending(PendSv) << 28 | std::uint32_t{exceptions.isPending(Nmi)} << 31;
}

void SystemControlSpace::writeInterruptControl(std::uint32_t value)
{
    const auto change = [&](std::uint32_t exception, unsigned set, unsigned clear) {
        const bool sets = value >> set & 1, clears = value >> clear & 1;
        if (sets || clears)
            core.exceptions.setPending(exception, sets && (!clears || !core.exceptions.isPending(exception)));
    };
    if (value >> 31)
        core.exceptions.setPending(Nmi, true);
    change(PendSv, 28, 27);
    if (timer)
        change(SysTick, 26, 25);
}

std::uint32_t SystemControlSpace::readResetControl() const
{
    constexpr std::uint32_t keyStatus = 0xFA05u << 16;
    return (core.isMainline() ? keyStatus | core.exceptions.getPriorityGrouping() << 8 : 0) | resetRequested << 2;
}

void SystemControlSpace::writeResetControl(std::uint32_t value)
{
    constexpr std::uint32_t key = 0x05FA, resetCore = 1, clearActive = 2, resetSystem = 4;
    if (value >> 16 != key)
        return;
    if (core.isMainline())
        core.exceptions.setPriorityGrouping(value >> 8);
    if (value & clearActive)
        core.clearActiveExceptions();
    if (value & resetCore && core.isMainline())
        core.requestLocalReset();
    const bool request = value & resetSystem;
    if (std::exchange(resetRequested, request) != request)
        core.requestSystemReset(request);
}

std::uint32_t SystemControlSpace::readHandlerControl() const
{
    const ExceptionStateM &exceptions = core.exceptions;
    constexpr std::uint32_t supervisorCallPending = 1 << 15;
    std::uint32_t value = 0;
    for (const Bit &row : enabledBits)
        value |= std::uint32_t{exceptions.isEnabled(row.exception)} << row.bit;
    for (const Bit &row : pendingBits)
        value |= std::uint32_t{exceptions.isPending(row.exception)} << row.bit;
    for (const Bit &row : activeBits)
        value |= std::uint32_t{exceptions.isActive(row.exception)} << row.bit;
    return core.isMainline() ? value : value & supervisorCallPending;
}

void SystemControlSpace::writeHandlerControl(std::uint32_t value)
{
    ExceptionStateM &exceptions = core.exceptions;
    for (const Bit &row : enabledBits)
        exceptions.setEnabled(row.exception, value >> row.bit & 1);
    for (const Bit &row : pendingBits)
        exceptions.setPending(row.exception, value >> row.bit & 1);
    if (core.isMainline())
        for (const Bit &row : activeBits)
            exceptions.setActive(row.exception, value >> row.bit & 1);
}

// --- Identification: a byte in each register

std::uint32_t SystemControlSpace::readIdentification(std::uint32_t offset) const
{
    constexpr std::uint32_t peripheral4 = 4, component = 0xB105E00D;
    const std::uint32_t word = offset < 0xEFE0 ? peripheral4 : offset < 0xEFF0 ? core.features.mProfile.peripheralId : component;
    return word >> (offset >> 2 & 3) * 8 & 0xFF;
}
