/*
 * Keeps the state of each exception and the priority masks of both security states, and derives
 * from them the execution priority and the exception to take next. Exceptions with an instance for
 * each state have a second entry behind the ordinary ones, which the flag ofNonSecure in their
 * number selects. The lists of pending and active exceptions mirror the flags in the entries, so
 * that searches needn't visit all of them; both must change together. Whatever can alter the
 * execution priority, such as active exceptions, priorities, targets and masks, has to be followed
 * by refresh(), which publishes the new value.
 */
#include "Core/StateM/ExceptionStateM.h"

#include "Features/CoreFeatures.h"

#include <algorithm>
#include <tuple>
#include <utility>

using namespace mexception;
using msecurity::NonSecure;
using msecurity::Secure;

namespace {

constexpr std::uint32_t systemExceptions = 1 << Reset | 1 << Nmi | 1 << HardFault | 1 << SvCall | 1 << PendSv | 1 << SysTick;
// They exist only if the constructor's hasFaults is set, as does SecureFault.
constexpr std::uint32_t faultExceptions = 1 << MemManage | 1 << BusFault | 1 << UsageFault | 1 << DebugMonitor;
// These can't be disabled.
constexpr std::uint32_t alwaysEnabled = systemExceptions | 1 << DebugMonitor;
// Those with an instance for each security state. The constructor adds SysTick if the Non-secure
// state has a timer of its own.
constexpr std::uint32_t banked = 1 << HardFault | 1 << MemManage | 1 << UsageFault | 1 << SvCall | 1 << PendSv;

bool isDisabledLine(const MProfileFeatures &features, std::uint32_t interrupt)
{
    // One bit for each interrupt in words of 32: interrupt 40 is bit 8 of word 1.
    return features.disabledInterrupts[interrupt / 32] >> interrupt % 32 & 1;
}

}

// Priorities are kept in the upper bits of a byte: with 3 bits, 0xFF00 >> 3 is 0x1FE0, of which
// the cast leaves 0xE0. The second bank of entries, 16 more, is there only with the Security
// Extension.
ExceptionStateM::ExceptionStateM(const CoreFeatures &features, bool hasFaults)
    : exceptionCount(FirstInterrupt + features.mProfile.interruptCount)
    , priorityMask(static_cast<std::uint8_t>(0xFF00 >> features.mProfile.priorityBits))
    , hasFaults(hasFaults)
    , bankedExceptions(!features.hasSecurityExtension ? 0 : banked | (features.mProfile.hasNonSecureSysTick ? 1 << SysTick : 0))
    , entries(exceptionCount + (features.hasSecurityExtension ? FirstInterrupt : None))
{
    const std::uint32_t secureFault = features.hasSecurityExtension ? 1 << SecureFault : 0;
    const std::uint32_t system = systemExceptions | (hasFaults ? faultExceptions | secureFault : 0);
    // Bit 0 of "system" is clear, so entry 0 doesn't exist. indexOf() relies on that when it maps
    // unknown exceptions to it.
    for (std::uint32_t number = 0; number < exceptionCount; ++number)
        entries[number].exists = number < FirstInterrupt ? system >> number & 1 : !isDisabledLine(features.mProfile, number - FirstInterrupt);
    // The Non-secure instances. Without the Security Extension, there are no entries behind
    // exceptionCount, and the loop does nothing.
    for (std::uint32_t number = 0; exceptionCount + number < entries.size(); ++number) {
        Entry &entry = entries[exceptionCount + number];
        entry.exists = (system & bankedExceptions) >> number & 1;
        entry.target = NonSecure;
    }
    // Comes last, since it enables exceptions according to "exists".
    reset();
}

// From now on, setTarget() and reset() leave the target of this exception alone.
void ExceptionStateM::fixTarget(std::uint32_t number, msecurity::State state)
{
    if (Entry *entry = find(number)) {
        entry->target = state;
        entry->isTargetFixed = true;
    }
}

// While an exception is held back, setPending() only notes a request in isRequested. Ending this
// doesn't make a noted request pending by itself.
void ExceptionStateM::holdBack(std::uint32_t number, bool on)
{
    for (const std::uint32_t exception : {number, number | ofNonSecure})
        if (Entry *entry = find(exception))
            entry->isHeldBack = on;
}

void ExceptionStateM::reset()
{
    pending.clear();
    active.clear();
    for (std::uint32_t index = 0; index < entries.size(); ++index) {
        Entry &entry = entries[index];
        // Entries of the second bank have the same numbers as their Secure counterparts, so they
        // get the same fixed priorities.
        const std::uint32_t number = index < exceptionCount ? index : index - exceptionCount;
        entry.pending = entry.active = entry.isHeldBack = entry.isRequested = false;
        entry.enabled = entry.exists && number < FirstInterrupt && alwaysEnabled >> number & 1;
        entry.priority = number == Reset ? -3 : number == Nmi ? -2 : number == HardFault ? -1 : 0;
        // Non-secure instances keep the target that the constructor gave them.
        if (index < exceptionCount && !entry.isTargetFixed)
            entry.target = Secure;
        // Inputs keep their level across a reset, so an asserted one makes its exception pending
        // again. The flags must be cleared before, or setPending() would take it for pending
        // already and not add it to the emptied list.
        if (entry.inputAsserted)
            setPending(number, true);
    }
    securePrioritized = nonSecureHandlesFaults = false;
    for (const msecurity::State state : msecurity::states) {
        masks[state] = {};
        // Sets the group mask to 0xFE and calls refresh(), the last time with the masks of both
        // states reset.
        setPriorityGrouping(state, 0);
    }
}

// --- One exception

// Not inline: GCC 12 crashes on that in link-time optimisation.
[[gnu::noinline]] std::uint32_t ExceptionStateM::identify(std::uint32_t number, msecurity::State state) const
{
    // HardFault only counts as banked while the Non-secure state handles faults; otherwise both
    // states mean the Secure one. The check against FirstInterrupt comes first, as it also keeps
    // the shift within the 32 bits.
    const bool isBanked = number < FirstInterrupt && bankedExceptions >> number & 1 && (number != HardFault || nonSecureHandlesFaults);
    return isBanked && state == NonSecure ? number | ofNonSecure : number;
}

// The first entry stands for exceptions that don't exist.
std::uint32_t ExceptionStateM::indexOf(std::uint32_t exception) const
{
    const std::uint32_t number = numberOf(exception);
    // With 32 interrupts, exceptionCount is 48, and the Non-secure PendSV (14) has entry 62. The
    // flag has no effect on interrupts, which have one entry each.
    if (exception & ofNonSecure && number < FirstInterrupt)
        return exceptionCount + number < entries.size() ? exceptionCount + number : None;
    return number < exceptionCount ? number : None;
}

// Null for exceptions that the core lacks, which the setters take as a reason to do nothing.
ExceptionStateM::Entry *ExceptionStateM::find(std::uint32_t exception)
{
    Entry &entry = entries[indexOf(exception)];
    return entry.exists ? &entry : nullptr;
}

void ExceptionStateM::setTarget(std::uint32_t number, msecurity::State state)
{
    if (Entry *entry = find(number); entry && !entry->isTargetFixed)
        entry->target = state;
    // The target decides whose grouping and rank apply, so the priority of an active exception may
    // have changed.
    refresh();
}

// No refresh() is needed: the execution priority depends on active exceptions and masks, not on
// what is enabled.
void ExceptionStateM::setEnabled(std::uint32_t exception, bool enabled)
{
    const std::uint32_t number = numberOf(exception);
    const bool isFixed = number < FirstInterrupt && alwaysEnabled >> number & 1;
    if (Entry *entry = find(exception); entry && !isFixed)
        entry->enabled = enabled;
}

void ExceptionStateM::setPending(std::uint32_t exception, bool isPending)
{
    Entry *entry = find(exception);
    if (!entry)
        return;
    // A held-back request isn't added to the pending ones, so highestPending() doesn't see it, but
    // highestShownPending() may. Withdrawing a request clears this note, too.
    entry->isRequested = isPending && entry->isHeldBack;
    // Repeated requests end here, which keeps each exception in the list at most once and the
    // callbacks to real changes.
    if (entry->isRequested || entry->pending == isPending)
        return;
    entry->pending = isPending;
    if (!isPending) {
        std::erase(pending, exception);
        if (onCleared)
            onCleared(exception);
        return;
    }
    // Flag and list are both up to date before the callback runs, so it can query this object.
    pending.push_back(exception);
    if (onPending)
        onPending(exception);
}

// Makes an exception pending even while it is held back, by lifting that for the one call of
// setPending().
void ExceptionStateM::inject(std::uint32_t exception)
{
    Entry *entry = find(exception);
    if (!entry)
        return;
    const bool wasHeldBack = std::exchange(entry->isHeldBack, false);
    setPending(exception, true);
    entry->isHeldBack = wasHeldBack;
}

void ExceptionStateM::setActive(std::uint32_t exception, bool isActive)
{
    Entry *entry = find(exception);
    if (!entry || entry->active == isActive)
        return;
    entry->active = isActive;
    if (isActive) {
        active.push_back(exception);
    } else {
        std::erase(active, exception);
        // An input that is still asserted when its handler ends requests the exception again, as
        // for a level-sensitive interrupt.
        if (entry->inputAsserted)
            setPending(exception, true);
    }
    refresh();
}

// Releasing the input doesn't withdraw a pending exception; it only prevents that the exception
// becomes pending again when it ends or at a reset.
void ExceptionStateM::setInput(std::uint32_t number, bool asserted)
{
    Entry *entry = find(number);
    if (!entry)
        return;
    entry->inputAsserted = asserted;
    if (asserted)
        setPending(number, true);
}

void ExceptionStateM::setPriority(std::uint32_t exception, std::uint8_t priority)
{
    Entry *entry = find(exception);
    // Reset, NMI and HardFault have the numbers up to that of HardFault, and fixed negative
    // priorities.
    if (!entry || numberOf(exception) <= HardFault)
        return;
    entry->priority = priority & priorityMask;
    refresh();
}

// If Secure exceptions have precedence (AIRCR.PRIS), the Non-secure ones only have the lower half of the priorities.
std::int32_t ExceptionStateM::rank(std::int32_t priority, msecurity::State state) const
{
    // For example, 0x40 becomes 0x20 | 0x80 = 0xA0. Negative priorities stay as they are.
    return priority >= 0 && state == NonSecure && securePrioritized ? priority >> 1 | 0x80 : priority;
}

std::int32_t ExceptionStateM::getGroupPriority(std::uint32_t exception) const
{
    const Entry &entry = at(exception);
    // Negative priorities must bypass the mask: -1 & 0xFE would be 254, one of the least urgent.
    // With a group mask of 0xC0, 0x60 counts as 0x40.
    return entry.priority < 0 ? entry.priority : rank(entry.priority & masks[entry.target].groupMask, entry.target);
}

// --- All together

// Of two pending exceptions, the more urgent comes first, then the one with the lower number, then the Secure one.
bool ExceptionStateM::precedes(std::uint32_t first, std::uint32_t second) const
{
    const auto order = [this](std::uint32_t exception) {
        return std::tuple(rank(at(exception).priority, at(exception).target), numberOf(exception), exception);
    };
    return order(first) < order(second);
}

bool ExceptionStateM::comesBefore(std::uint32_t first, std::uint32_t second) const
{
    // The order can differ from that of whole priorities, as each state has its own grouping. If
    // the Secure mask is 0xC0 and the Non-secure one 0xFE, a Secure 0x60 counts as 0x40 and comes
    // before a Non-secure 0x50, though 0x50 is the lower number.
    const std::int32_t difference = comparesGroupsFirst ? getGroupPriority(first) - getGroupPriority(second) : 0;
    return difference ? difference < 0 : precedes(first, second);
}

// Like highestPending(), but also considers requests of SysTick, PendSV and NMI that are noted
// while these are held back.
std::uint32_t ExceptionStateM::highestShownPending() const
{
    std::uint32_t best = highestPending();
    for (const std::uint32_t number : {SysTick, PendSv, Nmi})
        for (const std::uint32_t exception : {+number, number | ofNonSecure})
            if (at(exception).isRequested && isEnabled(exception) && (!best || comesBefore(exception, best)))
                best = exception;
    return best;
}

std::uint32_t ExceptionStateM::highestPending() const
{
    // While the Secure state handles faults, the Non-secure HardFault can't be taken, but may still be pending from before.
    const std::uint32_t impossible = nonSecureHandlesFaults ? None : HardFault | ofNonSecure;
    std::uint32_t best = None;
    // A disabled exception still counts while it is active. If none qualifies, the result is None.
    for (const std::uint32_t exception : pending)
        if (exception != impossible && (isEnabled(exception) || at(exception).active) && (!best || comesBefore(exception, best)))
            best = exception;
    return best;
}

std::uint32_t ExceptionStateM::highestActive() const
{
    // Of several with the same group priority, the one that comes first in the list wins, so the
    // one activated earliest.
    const auto best = std::ranges::min_element(active, {}, [this](std::uint32_t exception) { return getGroupPriority(exception); });
    return best == active.end() ? std::uint32_t{None} : *best;
}

void ExceptionStateM::clearAllActive()
{
    // The list is emptied before the loop, so callbacks of setPending() don't find old entries in
    // it. One refresh() at the end covers all changes.
    for (const std::uint32_t exception : std::exchange(active, {})) {
        find(exception)->active = false;
        if (isInputSet(exception))
            setPending(exception, true);
    }
    refresh();
}

bool ExceptionStateM::isPriorityNegative(msecurity::State state) const
{
    // Without FAULTMASK, a priority of 0 or more gives false at once. This relies on
    // executionPriority being current, hence on refresh() after each change.
    if (masks[state].faultmask || executionPriority >= 0) // the priority is negative whenever one of the exceptions below is active
        return masks[state].faultmask;
    return (isActive(Nmi) && getTarget(Nmi) == state) || isActive(state == NonSecure ? HardFault | ofNonSecure : HardFault);
}

std::int32_t ExceptionStateM::calculateExecutionPriority(bool ignorePrimask) const
{
    // Lower values are more urgent, so the result is the minimum of all that applies, or
    // noPriority if nothing does.
    std::int32_t priority = noPriority;
    const auto raiseTo = [&](std::int32_t value) { priority = std::min(priority, value); };
    for (const std::uint32_t exception : active)
        raiseTo(getGroupPriority(exception));
    for (const msecurity::State state : msecurity::states) {
        const Masks &mask = masks[state];
        // A BASEPRI of 0 means that it is off, not that it masks from priority 0 on.
        if (mask.basepri)
            raiseTo(rank(mask.basepri & mask.groupMask, state));
        if (mask.primask && !ignorePrimask)
            raiseTo(rank(0, state));
        // While the Non-secure state handles faults, FAULTMASK reaches a step further: to -3
        // instead of -1 for the Secure state, and to -1 instead of 0 (0x80 if Secure exceptions
        // have precedence) for the Non-secure one.
        if (mask.faultmask && nonSecureHandlesFaults)
            raiseTo(state == Secure ? -3 : -1);
        else if (mask.faultmask)
            raiseTo(state == Secure ? -1 : rank(0, state));
    }
    return priority;
}

void ExceptionStateM::refresh()
{
    const std::int32_t priority = calculateExecutionPriority(false);
    // The port is driven only when the value changes, and gets negative ones in two's complement:
    // -1 as 0xFFFFFFFF.
    if (std::exchange(executionPriority, priority) != priority)
        priorityPort.drive(static_cast<std::uint32_t>(priority));
    // Called even if the priority is the same, since the result of isPriorityNegative() also
    // depends on FAULTMASK and on targets.
    if (onNegativePriority)
        onNegativePriority();
}

// --- Masks

void ExceptionStateM::setPrimask(msecurity::State state, bool on)
{
    masks[state].primask = on;
    refresh();
}

void ExceptionStateM::setFaultmask(msecurity::State state, bool on)
{
    // Without the fault exceptions, the mask stays clear, as BASEPRI stays 0 below.
    if (std::exchange(masks[state].faultmask, on && hasFaults) != (on && hasFaults))
        refresh();
}

void ExceptionStateM::setBasepri(msecurity::State state, std::uint8_t priority)
{
    masks[state].basepri = hasFaults ? priority & priorityMask : 0;
    refresh();
}

void ExceptionStateM::setPriorityGrouping(msecurity::State state, std::uint32_t value)
{
    masks[state].grouping = value & 7;
    // A grouping of 5 gives 0xFF & ~63 = 0xC0, so 2 bits decide about preemption. With 7, the mask
    // is 0, and all priorities that aren't negative fall into one group.
    masks[state].groupMask = 0xFF & ~((2 << masks[state].grouping) - 1);
    refresh();
}

void ExceptionStateM::prioritizeSecure(bool on)
{
    securePrioritized = on;
    refresh();
}

void ExceptionStateM::letNonSecureHandleFaults(bool on)
{
    nonSecureHandlesFaults = on;
    // BusFault and NMI have a single instance, so they move to the other state as a whole.
    entries[Nmi].target = entries[BusFault].target = on ? NonSecure : Secure;
    // The Secure HardFault has to stay more urgent than the Non-secure one, which has -1 and can
    // now be taken.
    entries[HardFault].priority = on ? -3 : -1;
    refresh();
}
