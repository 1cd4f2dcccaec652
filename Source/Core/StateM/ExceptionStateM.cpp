#include "Core/StateM/ExceptionStateM.h"

#include "Core/StateM/MProfileFeatures.h"

#include <algorithm>
#include <utility>

using namespace mexception;

namespace {

constexpr std::uint32_t systemExceptions = 1 << Reset | 1 << Nmi | 1 << HardFault | 1 << SvCall | 1 << PendSv | 1 << SysTick;
constexpr std::uint32_t faultExceptions = 1 << MemManage | 1 << BusFault | 1 << UsageFault | 1 << DebugMonitor;
// Nothing can disable them.
constexpr std::uint32_t alwaysEnabled = systemExceptions | 1 << DebugMonitor;

}

ExceptionStateM::ExceptionStateM(const MProfileFeatures &features, bool hasFaults)
    : priorityMask(static_cast<std::uint8_t>(0xFF00 >> features.priorityBits))
    , hasFaults(hasFaults)
    , entries(FirstInterrupt + features.interruptCount)
{
    for (std::uint32_t number = 0; number < entries.size(); ++number) {
        const std::uint32_t interrupt = number - FirstInterrupt;
        entries[number].exists = number < FirstInterrupt ? (systemExceptions | (hasFaults ? faultExceptions : 0)) >> number & 1
                                                         : interrupt >= 32 || !(features.disabledInterrupts >> interrupt & 1);
    }
    reset();
}

void ExceptionStateM::reset()
{
    pending.clear();
    active.clear();
    for (std::uint32_t number = 0; number < entries.size(); ++number) {
        Entry &entry = entries[number];
        entry.pending = entry.active = false;
        entry.enabled = entry.exists && number < FirstInterrupt && alwaysEnabled >> number & 1;
        entry.priority = number == Reset ? -3 : number == Nmi ? -2 : number == HardFault ? -1 : 0;
        if (entry.inputAsserted)
            setPending(number, true);
    }
    primask = faultmask = false;
    basepri = 0;
    setPriorityGrouping(0);
}

// --- One exception

void ExceptionStateM::setEnabled(std::uint32_t number, bool enabled)
{
    const bool isFixed = number < FirstInterrupt && alwaysEnabled >> number & 1;
    if (Entry *entry = find(number); entry && !isFixed)
        entry->enabled = enabled;
}

void ExceptionStateM::setPending(std::uint32_t number, bool isPending)
{
    Entry *entry = find(number);
    if (!entry || entry->pending == isPending)
        return;
    entry->pending = isPending;
    if (!isPending) {
        std::erase(pending, number);
        return;
    }
    pending.push_back(number);
    if (onPending)
        onPending();
}

void ExceptionStateM::setActive(std::uint32_t number, bool isActive)
{
    Entry *entry = find(number);
    if (!entry || entry->active == isActive)
        return;
    entry->active = isActive;
    if (isActive) {
        active.push_back(number);
    } else {
        std::erase(active, number);
        if (entry->inputAsserted)
            setPending(number, true);
    }
    refresh();
}

void ExceptionStateM::setInput(std::uint32_t number, bool asserted)
{
    Entry *entry = find(number);
    if (!entry)
        return;
    entry->inputAsserted = asserted;
    if (asserted)
        setPending(number, true);
}

void ExceptionStateM::setPriority(std::uint32_t number, std::uint8_t priority)
{
    Entry *entry = find(number);
    if (!entry || number <= HardFault)
        return;
    entry->priority = priority & priorityMask;
    refresh();
}

std::int32_t ExceptionStateM::getGroupPriority(std::uint32_t number) const
{
    const std::int32_t priority = at(number).priority;
    return priority < 0 ? priority : priority & groupMask;
}

// --- All together

// The more urgent priority wins, then the lower number.
std::uint32_t ExceptionStateM::highestPending() const
{
    std::uint32_t best = None;
    for (const std::uint32_t number : pending) {
        const Entry &entry = entries[number];
        if (!entry.enabled && !entry.active)
            continue;
        if (!best || std::pair(entry.priority, number) < std::pair(entries[best].priority, best))
            best = number;
    }
    return best;
}

void ExceptionStateM::clearAllActive()
{
    for (const std::uint32_t number : std::exchange(active, {})) {
        entries[number].active = false;
        if (entries[number].inputAsserted)
            setPending(number, true);
    }
    refresh();
}

bool ExceptionStateM::isPriorityNegative() const
{
    return faultmask || isActive(Nmi) || isActive(HardFault);
}

std::int32_t ExceptionStateM::calculateExecutionPriority(bool ignorePrimask) const
{
    std::int32_t priority = noPriority;
    for (const std::uint32_t number : active)
        priority = std::min(priority, getGroupPriority(number));
    if (faultmask)
        return std::min(priority, -1);
    if (primask && !ignorePrimask)
        return std::min(priority, 0);
    return basepri ? std::min(priority, basepri & groupMask) : priority;
}

void ExceptionStateM::refresh()
{
    const std::int32_t priority = calculateExecutionPriority(false);
    if (std::exchange(executionPriority, priority) != priority)
        priorityPort.drive(static_cast<std::uint32_t>(priority));
    if (onNegativePriority)
        onNegativePriority();
}

// --- Masks

void ExceptionStateM::setPrimask(bool on)
{
    primask = on;
    refresh();
}

void ExceptionStateM::setFaultmask(bool on)
{
    faultmask = on && hasFaults;
    refresh();
}

void ExceptionStateM::setBasepri(std::uint8_t priority)
{
    basepri = hasFaults ? priority & priorityMask : 0;
    refresh();
}

void ExceptionStateM::setPriorityGrouping(std::uint32_t value)
{
    grouping = value & 7;
    groupMask = 0xFF & ~((2 << grouping) - 1);
    refresh();
}
