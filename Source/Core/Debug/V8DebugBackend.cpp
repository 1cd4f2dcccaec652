#include "Core/Debug/V8DebugBackend.h"

#include "Core/Debug/DebuggerImpl.h"
#include "Core/StateAR/HypTrapControls.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/SerializationInterface.h"
#include "Memory/MemoryInterface.h"
#include "Memory/VMSA/MemoryVMSAInterface.h"

#include <algorithm>

namespace {

// MDSCR
constexpr unsigned noUserChannel = 12, kernelDebug = 13, monitorDebug = 15;
constexpr std::uint32_t writable = 0xB001;
// What an external debugger works with; software may only save and restore it.
constexpr std::uint32_t writableWhileLocked = 0x6CE04040;

enum BreakpointType : std::uint32_t { Address = 0, ContextId = 1, VirtualMachine = 4, VirtualMachineAndContextId = 5 };

}

V8DebugBackend::V8DebugBackend(CoreStateRuvel &core)
    : userChannelTrap(std::make_unique<SystemRegisterAccessControls::GenericSystemRegisterAccessControl>([this](bool, unsigned level) {
        return level == 0 && hasBit(monitorControl, noUserChannel) ? AccessOutcome::TrapToEl1 : AccessOutcome::Allowed;
    }))
    , core(core)
{
    core.debugBackend = this;
}

// A debugger's settings outlive a warm reset.
void V8DebugBackend::reset(bool powerOn)
{
    if (!powerOn)
        return;
    monitorControl = 0;
    osLocked = true;
    osDoubleLock = exceptionCatch = claimTags = 0;
    for (std::uint32_t number = 0; number < maxBreakpoints; ++number) {
        setDBGBCR(0, number);
        setDBGWCR(0, number);
    }
}

void V8DebugBackend::serialize(cp::SerializationInterface &serializer)
{
    fieldAs<std::uint32_t>(serializer, "oslar_el1", osLocked);
    serializer.field("osdlr_el1", &osDoubleLock);
    serializer.field("mdscr_el1", &monitorControl);
    serializer.field("dbgclaim_el1", &claimTags);
    serializer.field("dbgdtrrx_el0", &received);
    serializer.field("dbgdtrtx_el0", &sent);
    serializer.field("mdccint_el1", &channelInterrupts);
    serializer.field("oseccr_el1", &exceptionCatch);
    serializer.field("dbgprcr_el1", &powerControl);
    serializer.field("dbgvcr32_el2", &vectorCatch);
    const auto points = [&](const char *name, std::array<Point, maxBreakpoints> &all, auto setValue, auto setControl) {
        serializer.start_array(name, nullptr);
        for (std::uint32_t number = 0; number < all.size(); ++number) {
            serializer.start_object(nullptr);
            fieldBy(serializer, "value", all[number].value, [&](std::uint64_t value) { (this->*setValue)(value, number); });
            fieldBy(serializer, "control", all[number].control, [&](std::uint32_t value) { (this->*setControl)(value, number); });
            serializer.end_object(nullptr);
        }
        serializer.end_array(name);
    };
    points("breakpoints", breakpoints, &V8DebugBackend::setDBGBVR, &V8DebugBackend::setDBGBCR);
    points("watchpoints", watchpoints, &V8DebugBackend::setDBGWVR, &V8DebugBackend::setDBGWCR);
}

bool V8DebugBackend::areDebugExceptionsEnabled() const
{
    constexpr unsigned secureDebugDisabled = 16, trapDebugExceptions = 8, debugMask = 9;
    const std::uint32_t level = core.currentLevelByte;
    if (osLocked || osDoubleLock & 1 || core.debugStateByte || level == 3)
        return false;
    if (core.features.hasEL3 && !core.nonSecure && hasBit(core.readMdcrEl3(), secureDebugDisabled))
        return false;
    const bool toHypervisor = core.isEL2Enabled() && (hasBit(core.getMdcrEl2(), trapDebugExceptions) || core.isTgeSet());
    const std::uint32_t target = toHypervisor ? 2 : 1;
    if (level != target)
        return level < target;
    return hasBit(monitorControl, kernelDebug) && !hasBit(core.getPstateAsSpsr(), debugMask);
}

void V8DebugBackend::setMDSCR(std::uint64_t value)
{
    monitorControl = mergeBits(monitorControl, value, writable | (osLocked ? writableWhileLocked : 0));
}

void V8DebugBackend::writeOSLAR(std::uint64_t value)
{
    osLocked = value & 1;
}

// --- Breakpoints and watchpoints

bool V8DebugBackend::matchesState(const Point &point, std::uint32_t level) const
{
    // PMC, HMC and SSC
    const bool higherLevels = hasBit(point.control, 13);
    const std::uint32_t lowerLevels = point.control >> 1 & 3, states = point.control >> 14 & 3;
    const bool forState = states == 0 || states == 3 || (states == 1) == (core.nonSecure != 0);
    switch (level) {
    case 0:
        return forState && lowerLevels & 2;
    case 1:
        return forState && lowerLevels & 1;
    case 2:
        return forState && (higherLevels || states == 3);
    default:
        return forState && higherLevels && !(states & 1);
    }
}

bool V8DebugBackend::matchesContext(const Point &breakpoint) const
{
    constexpr std::uint32_t ofEL1 = 1;
    const bool contextId = core.memory->readContextId(ofEL1) == static_cast<std::uint32_t>(breakpoint.value);
    const bool machine = (core.memory->getVMSAInterface()->getVTTBR() >> 48) == (breakpoint.value >> 32 & 0xFFFF);
    switch (breakpoint.breakpointType()) {
    case ContextId:
        return contextId;
    case VirtualMachine:
        return machine;
    case VirtualMachineAndContextId:
        return machine && contextId;
    default:
        return false;
    }
}

// A linked point needs the context of a breakpoint too.
bool V8DebugBackend::matchesPartner(const Point &point) const
{
    if (!point.isLinked())
        return true;
    const std::uint32_t number = point.control >> 16 & 15;
    const Point &partner = breakpoints[number];
    return number < core.features.breakpointCount && partner.isEnabled() && partner.isLinked() && matchesContext(partner);
}

bool V8DebugBackend::matchesBreakpoint(std::uint32_t number)
{
    const Point &breakpoint = breakpoints[number];
    if (!hasBit(monitorControl, monitorDebug) || !areDebugExceptionsEnabled() || !matchesState(breakpoint, core.currentLevelByte))
        return false;
    return breakpoint.breakpointType() == Address ? matchesPartner(breakpoint) : matchesContext(breakpoint);
}

bool V8DebugBackend::hasWatchpoints()
{
    return std::ranges::any_of(watchpoints, &Point::isEnabled);
}

bool V8DebugBackend::Point::covers(std::uint64_t byte) const
{
    const std::uint32_t mask = control >> 24 & 31, bytes = control >> 5 & 0xFF;
    if (mask >= 3)
        return (byte ^ value) >> mask == 0;
    // A value in the upper half of a doubleword selects from that half.
    const unsigned unit = value & 4 ? 2 : 3;
    return (byte ^ value) >> unit == 0 && hasBit(bytes, byte & ((1u << unit) - 1));
}

bool V8DebugBackend::matchesWatchpoint(std::uint64_t address, std::uint32_t size, bool isWrite, bool isPrivileged)
{
    if (!hasBit(monitorControl, monitorDebug) || !areDebugExceptionsEnabled())
        return false;
    const unsigned direction = isWrite ? 4 : 3;
    const std::uint32_t level = isPrivileged ? core.currentLevelByte : 0;
    return std::ranges::any_of(watchpoints, [&](const Point &watchpoint) {
        if (!watchpoint.isEnabled() || !hasBit(watchpoint.control, direction) || !matchesState(watchpoint, level) || !matchesPartner(watchpoint))
            return false;
        for (std::uint32_t byte = 0; byte < size; ++byte)
            if (watchpoint.covers(address + byte))
                return true;
        return false;
    });
}

void V8DebugBackend::setDBGWVR(std::uint64_t value, std::uint32_t number)
{
    watchpoints[number].value = value & ~3ull;
}

void V8DebugBackend::setDBGWCR(std::uint64_t value, std::uint32_t number)
{
    constexpr std::uint32_t implemented = 0x1F1FFFFF;
    const bool hadWatchpoints = hasWatchpoints();
    watchpoints[number].control = value & implemented;
    if (hadWatchpoints != hasWatchpoints())
        core.memory->revalidateWatchpoints();
}

void V8DebugBackend::install(std::uint32_t number)
{
    Point &breakpoint = breakpoints[number];
    if (breakpoint.installed)
        core.debugger->remove(*breakpoint.installed);
    breakpoint.installed.reset();
    const bool isAddress = breakpoint.breakpointType() == Address;
    // A linked context only narrows another breakpoint.
    if (!breakpoint.isEnabled() || (!isAddress && breakpoint.isLinked()))
        return;
    const DebuggerImpl::Place place = isAddress ? DebuggerImpl::Place{breakpoint.value & ~3ull, 3} : DebuggerImpl::Place{0, ~0ull};
    breakpoint.installed = core.debugger->addSoftwareBreakpoint(
        place, [this, number](std::uint32_t) { return matchesBreakpoint(number) ? BreakpointAnswer::RaiseException : BreakpointAnswer::GoOn; });
}

void V8DebugBackend::setDBGBVR(std::uint64_t value, std::uint32_t number)
{
    breakpoints[number].value = value;
    install(number);
}

void V8DebugBackend::setDBGBCR(std::uint64_t value, std::uint32_t number)
{
    constexpr std::uint32_t contextTypes = 5 << 21;
    std::uint32_t implemented = 0x00FFE1E7;
    if (number + core.features.contextBreakpointCount < core.features.breakpointCount)
        implemented &= ~contextTypes;
    breakpoints[number].control = value & implemented;
    install(number);
}

// --- The channel

std::uint32_t V8DebugBackend::readDTRRX()
{
    monitorControl &= ~receiveFull;
    return received;
}

void V8DebugBackend::writeDTRTX(std::uint64_t value)
{
    sent = static_cast<std::uint32_t>(value);
    monitorControl |= transmitFull;
}

std::uint64_t V8DebugBackend::readDBGDTR()
{
    return std::uint64_t{sent} << 32 | readDTRRX();
}

void V8DebugBackend::writeDBGDTR(std::uint64_t value)
{
    received = static_cast<std::uint32_t>(value >> 32);
    writeDTRTX(value);
}
