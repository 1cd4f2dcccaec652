#include "VGIC/GIC.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

constexpr std::uint8_t implementedPriority = 0xF8; // 32 levels
constexpr unsigned priorityShift = 3, smallestBinaryPoint = 2, idlePriority = 0xFF;
constexpr unsigned nonSecureLevels = 16; // the first level that Non-secure software has
constexpr unsigned endOfInterrupts = 1020; // what follows stands for none

// GICC_CTLR
constexpr std::uint32_t enableGroup0 = 1, enableGroup1 = 2, acknowledgesAll = 1 << 2, group0IsFiq = 1 << 3, commonBinaryPoint = 1 << 4;
constexpr std::uint32_t noFiqBypass0 = 1 << 5, noIrqBypass0 = 1 << 6, noFiqBypass1 = 1 << 7, noIrqBypass1 = 1 << 8;
constexpr unsigned splitEnd = 9; // and one bit on for Non-secure software

bool bit(std::uint32_t value, unsigned number)
{
    return value >> number & 1;
}

// Non-secure software has the lower half of the priorities for itself.
std::uint8_t nonSecureView(std::uint8_t priority)
{
    return static_cast<std::uint8_t>(priority << 1);
}

std::uint8_t fromNonSecureView(std::uint8_t priority)
{
    return 0x80 | priority >> 1;
}

}

GIC::GIC(unsigned cores, unsigned interrupts, bool hasSecurity, Drive drive)
    : hasSecurity(hasSecurity)
    , drive(std::move(drive))
    , interfaces(cores)
    , shared(interrupts - privateInterrupts)
{
    reset();
}

void GIC::reset()
{
    enabledGroups = 0;
    const auto clear = [](Interrupt &interrupt) { interrupt = {.level = interrupt.level}; };
    std::ranges::for_each(shared, clear);
    for (unsigned core = 0; core < interfaces.size(); ++core) {
        Interface &interface = interfaces[core];
        std::ranges::for_each(interface.interrupts, clear);
        for (unsigned id = 0; id < softwareInterrupts; ++id)
            interface.interrupts[id].enabled = interface.interrupts[id].isEdge = true;
        interface.control = interface.priorityMask = 0;
        interface.binaryPoint = {smallestBinaryPoint, smallestBinaryPoint + 1};
        interface.activePriorities = {};
        update(core);
    }
}

// --- Inputs

void GIC::setSharedInput(unsigned id, bool level)
{
    Interrupt &interrupt = shared[id - privateInterrupts];
    interrupt.latched |= level && !interrupt.level && interrupt.isEdge;
    interrupt.level = level;
    updateAll();
}

void GIC::setPrivateInput(unsigned core, unsigned id, bool level)
{
    interfaces[core].interrupts[id].level = level;
    update(core);
}

// A line that doesn't pass is an interrupt like others.
void GIC::setBypassIrq(unsigned core, bool level)
{
    interfaces[core].bypassIrq = level;
    setPrivateInput(core, LegacyIrq, level && !passesIrq(interfaces[core]));
}

void GIC::setBypassFiq(unsigned core, bool level)
{
    interfaces[core].bypassFiq = level;
    setPrivateInput(core, LegacyFiq, level && !passesFiq(interfaces[core]));
}

bool GIC::passesIrq(const Interface &interface) const
{
    const std::uint32_t control = interface.control;
    const bool isUnused = !(control & enableGroup1) && (!(control & enableGroup0) || control & group0IsFiq);
    return isUnused && (!(control & noIrqBypass1) || (!(control & noIrqBypass0) && control & group0IsFiq));
}

bool GIC::passesFiq(const Interface &interface) const
{
    const std::uint32_t control = interface.control;
    const bool isUnused = !(control & enableGroup0 && control & group0IsFiq);
    return isUnused && !(control & noFiqBypass0 && control & (group0IsFiq | noFiqBypass1));
}

// --- Which interrupt a core takes

GIC::Candidate GIC::findCandidate(unsigned core) const
{
    Candidate best;
    const auto total = static_cast<unsigned>(privateInterrupts + shared.size());
    for (unsigned id = 0; id < total; ++id) {
        const Interrupt &interrupt = interruptOf(core, id);
        const bool isForCore = id < privateInterrupts || bit(interrupt.targets, core);
        if (interrupt.enabled && !interrupt.active && isForCore && interrupt.isPending() && bit(enabledGroups, interrupt.group1)
            && interrupt.priority < best.priority)
            best = {id, interrupt.priority, interrupt.group1};
    }
    return best;
}

unsigned GIC::runningPriority(const Interface &interface) const
{
    const std::uint32_t active = interface.activePriorities[0] | interface.activePriorities[1];
    return active ? std::countr_zero(active) << priorityShift : idlePriority;
}

bool GIC::isSignalled(const Interface &interface, const Candidate &candidate) const
{
    if (candidate.id == none || !bit(interface.control, candidate.group1))
        return false;
    const unsigned running = runningPriority(interface);
    if (running == idlePriority)
        return candidate.priority < interface.priorityMask;
    // Only a higher group of priorities interrupts what the core is at.
    const bool ownPoint = candidate.group1 && !(interface.control & commonBinaryPoint);
    const unsigned ignored = ownPoint ? interface.binaryPoint[1] : interface.binaryPoint[0] + !candidate.group1;
    const auto groupStart = [ignored](unsigned priority) { return priority >> ignored << ignored; };
    return candidate.priority < groupStart(interface.priorityMask) && candidate.priority < groupStart(running);
}

void GIC::update(unsigned core)
{
    Interface &interface = interfaces[core];
    const Candidate candidate = findCandidate(core);
    const bool signalled = isSignalled(interface, candidate);
    const bool asFiq = !candidate.group1 && interface.control & group0IsFiq;
    const bool irq = (signalled && !asFiq) || (interface.bypassIrq && passesIrq(interface));
    const bool fiq = (signalled && asFiq) || (interface.bypassFiq && passesFiq(interface));
    if (interface.irq == irq && interface.fiq == fiq)
        return;
    interface.irq = irq;
    interface.fiq = fiq;
    drive(core, irq, fiq);
}

void GIC::updateAll()
{
    for (unsigned core = 0; core < interfaces.size(); ++core)
        update(core);
}

// --- The distributor

// Visits the interrupts of a byte of a register that has a bit for each.
template <class Visit>
void GIC::forEachBit(unsigned offset, unsigned core, bool nonSecure, const Visit &visit) const
{
    const unsigned first = offset % 0x80 * 8;
    for (unsigned number = 0; number < 8; ++number)
        if (first + number < privateInterrupts + shared.size() && isVisible(interruptOf(core, first + number), nonSecure))
            visit(number, first + number);
}

std::uint32_t GIC::identification(unsigned offset) const
{
    constexpr std::uint8_t parts[] = {0x04, 0, 0, 0, 0x90, 0xB4, 0x2B, 0, 0x0D, 0xF0, 0x05, 0xB1};
    if (offset >= 0xFD0)
        return parts[(offset - 0xFD0) / 4];
    const auto lines = static_cast<std::uint32_t>((privateInterrupts + shared.size() + 31) / 32 - 1);
    const auto cores = static_cast<std::uint32_t>(interfaces.size() - 1);
    return offset == 4 ? lines | cores << 5 | hasSecurity << 10 : offset == 8 ? 0x01000000 : 0;
}

std::uint8_t GIC::readDistributor(unsigned offset, unsigned core, bool nonSecure) const
{
    nonSecure &= hasSecurity;
    if (offset == 0)
        return nonSecure ? enabledGroups >> 1 : enabledGroups;
    if (offset < 0x80 || offset >= 0xFD0)
        return static_cast<std::uint8_t>(identification(offset & ~3u) >> offset % 4 * 8);

    std::uint8_t value = 0;
    if (offset < 0x400) {
        forEachBit(offset, core, nonSecure, [&](unsigned number, unsigned id) {
            const Interrupt &interrupt = interruptOf(core, id);
            const unsigned block = offset / 0x80; // IGROUPR, then set and clear registers in turn
            const bool isSet = block == 1 ? !nonSecure && interrupt.group1 : block <= 3 ? interrupt.enabled : block <= 5 ? interrupt.isPending() : interrupt.active;
            value |= isSet << number;
        });
        return value;
    }
    const unsigned id = offset < 0xC00 ? offset % 0x400 : offset < 0xD00 ? (offset - 0xC00) * 4 : offset % 16;
    if (id >= privateInterrupts + shared.size() || (!isVisible(interruptOf(core, id), nonSecure) && (offset < 0xC00 || offset >= 0xD00)))
        return 0;
    const Interrupt &interrupt = interruptOf(core, id);
    if (offset < 0x800)
        return nonSecure ? nonSecureView(interrupt.priority) : interrupt.priority;
    if (offset < 0xC00)
        return interfaces.size() == 1 ? 0 : id < privateInterrupts ? 1 << core : interrupt.targets;
    if (offset < 0xD00) {
        constexpr unsigned oneTarget = 1; // always
        for (unsigned number = 0; number < 4 && id + number < privateInterrupts + shared.size(); ++number)
            if (const Interrupt &one = interruptOf(core, id + number); isVisible(one, nonSecure))
                value |= (one.isEdge << 1 | (id >= softwareInterrupts ? oneTarget : 0)) << 2 * number;
        return value;
    }
    return offset >= 0xF10 && offset < 0xF30 ? interrupt.sources : 0;
}

void GIC::writeDistributor(unsigned offset, std::uint8_t value, unsigned core, bool nonSecure)
{
    nonSecure &= hasSecurity;
    const auto total = static_cast<unsigned>(privateInterrupts + shared.size());
    if (offset == 0) {
        enabledGroups = nonSecure ? (enabledGroups & 1) | (value & 1) << 1 : value & 3;
    } else if (offset >= 0x80 && offset < 0x400) {
        forEachBit(offset, core, nonSecure, [&](unsigned number, unsigned id) {
            Interrupt &interrupt = interruptOf(core, id);
            const unsigned block = offset / 0x80;
            if (block == 1) {
                if (!nonSecure)
                    interrupt.group1 = bit(value, number);
                return;
            }
            const bool sets = block % 2 == 0;
            if (!bit(value, number) || (id < softwareInterrupts && block <= 5))
                return;
            (block <= 3 ? interrupt.enabled : block <= 5 ? interrupt.latched : interrupt.active) = sets;
        });
    } else if (offset >= 0x400 && offset < 0xC00) {
        const unsigned id = offset % 0x400;
        if (id >= total || !isVisible(interruptOf(core, id), nonSecure))
            return;
        if (offset < 0x800)
            interruptOf(core, id).priority = (nonSecure ? fromNonSecureView(value) : value) & implementedPriority;
        else if (id >= privateInterrupts)
            interruptOf(core, id).targets = value & ((1 << interfaces.size()) - 1);
    } else if (offset >= 0xC08 && offset < 0xD00) {
        const unsigned first = (offset - 0xC00) * 4;
        for (unsigned number = 0; number < 4; ++number)
            if (first + number < total && isVisible(interruptOf(core, first + number), nonSecure))
                interruptOf(core, first + number).isEdge = bit(value, 2 * number + 1);
    } else if (offset >= 0xF10 && offset < 0xF30) {
        Interrupt &interrupt = interruptOf(core, offset % 16);
        const std::uint8_t senders = isVisible(interrupt, nonSecure) ? value & ((1 << interfaces.size()) - 1) : 0;
        interrupt.sources = offset < 0xF20 ? interrupt.sources & ~senders : interrupt.sources | senders;
    }
    updateAll();
}

void GIC::sendSoftwareInterrupt(std::uint32_t value, unsigned core, bool nonSecure)
{
    enum { Listed, AllOthers, Itself };
    constexpr unsigned forGroup1 = 15;
    const unsigned id = value & 15, filter = value >> 24 & 3;
    const std::uint32_t listed = filter == Listed ? value >> 16 & 0xFF : filter == AllOthers ? ~(1u << core) : filter == Itself ? 1u << core : 0;
    for (unsigned target = 0; target < interfaces.size(); ++target) {
        Interrupt &interrupt = interfaces[target].interrupts[id];
        const bool isGroupMeant = !hasSecurity || (nonSecure ? interrupt.group1 : interrupt.group1 == bit(value, forGroup1));
        if (bit(listed, target) && isGroupMeant)
            interrupt.sources |= 1 << core;
    }
    updateAll();
}

// --- The interface of a core

// What the acknowledge register would say.
unsigned GIC::acknowledged(unsigned core, bool nonSecure) const
{
    const Candidate candidate = findCandidate(core);
    if (candidate.id == none || (nonSecure && !candidate.group1))
        return none;
    const bool isOthers = hasSecurity && !nonSecure && candidate.group1 && !(interfaces[core].control & acknowledgesAll);
    return isOthers ? otherGroup : candidate.id;
}

std::uint32_t GIC::acknowledge(unsigned core, bool nonSecure, bool isDebugger)
{
    Interface &interface = interfaces[core];
    if (!isSignalled(interface, findCandidate(core)))
        return none;
    const unsigned id = acknowledged(core, nonSecure);
    if (id >= otherGroup)
        return id;
    Interrupt &interrupt = interruptOf(core, id);
    const unsigned source = id < softwareInterrupts ? std::countr_zero(interrupt.sources) : 0;
    if (!isDebugger) {
        interface.activePriorities[interrupt.group1] |= 1u << (interrupt.priority >> priorityShift);
        interrupt.active = true;
        interrupt.latched = false;
        interrupt.sources &= interrupt.sources - 1;
        updateAll();
    }
    return id | source << 10;
}

void GIC::endInterrupt(std::uint32_t value, unsigned core, bool nonSecure, bool aliased)
{
    Interface &interface = interfaces[core];
    const unsigned id = value & 0x3FF;
    if (id >= endOfInterrupts)
        return;
    std::uint32_t &group0 = interface.activePriorities[0], &group1 = interface.activePriorities[1];
    const bool isGroup1Highest = group1 && (!group0 || std::countr_zero(group1) <= std::countr_zero(group0));
    const auto drop = [](std::uint32_t &levels) { levels &= levels - 1; };
    bool ends = true; // or the write means nothing
    if (nonSecure || aliased) {
        ends = isGroup1Highest;
        drop(group1);
    } else if (!hasSecurity || interface.control & acknowledgesAll) {
        drop(isGroup1Highest ? group1 : group0);
    } else {
        ends = group0 != 0;
        drop(group0);
    }
    if (ends && !bit(interface.control, splitEnd + nonSecure))
        deactivate(id, core, nonSecure);
    else
        update(core);
}

void GIC::deactivate(unsigned id, unsigned core, bool nonSecure)
{
    if (id < privateInterrupts + shared.size() && isVisible(interruptOf(core, id), nonSecure))
        interruptOf(core, id).active = false;
    updateAll();
}

std::uint32_t GIC::readInterface(unsigned offset, unsigned core, bool nonSecure, bool isDebugger)
{
    nonSecure &= hasSecurity;
    const Interface &interface = interfaces[core];
    switch (offset) {
    case 0x00:
        return nonSecure ? (interface.control >> 1 & 0x201) | (interface.control >> 2 & 0x60) : interface.control;
    case 0x04:
        return !nonSecure ? interface.priorityMask : bit(interface.priorityMask, 7) ? nonSecureView(interface.priorityMask) : 0;
    case 0x08:
        if (nonSecure && interface.control & commonBinaryPoint)
            return std::min(interface.binaryPoint[0] + 1, 7);
        return interface.binaryPoint[nonSecure];
    case 0x0C:
        return acknowledge(core, nonSecure, isDebugger);
    case 0x14: {
        const unsigned running = runningPriority(interface);
        return !nonSecure || running == idlePriority ? running : bit(running, 7) ? nonSecureView(static_cast<std::uint8_t>(running)) : 0;
    }
    case 0x18:
        return acknowledged(core, nonSecure);
    case 0x1C:
        return nonSecure ? 0 : interface.binaryPoint[1];
    case 0x20:
        return nonSecure ? 0 : acknowledge(core, true, isDebugger);
    case 0x28:
        return nonSecure ? 0 : acknowledged(core, true);
    case 0xD0:
        return nonSecure ? interface.activePriorities[1] >> nonSecureLevels : interface.activePriorities[0];
    case 0xE0:
        return nonSecure ? 0 : interface.activePriorities[1];
    case 0xFC:
        return 0x39010000;
    default:
        return 0;
    }
}

void GIC::writeInterface(unsigned offset, std::uint32_t value, unsigned core, bool nonSecure)
{
    nonSecure &= hasSecurity;
    Interface &interface = interfaces[core];
    switch (offset) {
    case 0x00: {
        constexpr std::uint32_t ofNonSecure = 0x582, implemented = 0x7FF;
        const std::uint32_t moved = (value & 0x201) << 1 | (value & 0x60) << 2;
        interface.control = nonSecure ? (interface.control & ~ofNonSecure) | moved : value & implemented;
        break;
    }
    case 0x04: {
        const auto mask = static_cast<std::uint8_t>(value);
        if (!nonSecure)
            interface.priorityMask = mask & implementedPriority;
        else if (bit(interface.priorityMask, 7))
            interface.priorityMask = fromNonSecureView(mask) & implementedPriority;
        break;
    }
    case 0x08:
        if (!(nonSecure && interface.control & commonBinaryPoint))
            interface.binaryPoint[nonSecure] = std::max(value & 7, smallestBinaryPoint + nonSecure);
        break;
    case 0x10:
        endInterrupt(value, core, nonSecure, false);
        return;
    case 0x1C:
        if (!nonSecure)
            interface.binaryPoint[1] = std::max(value & 7, smallestBinaryPoint + 1);
        break;
    case 0x24:
        if (!nonSecure)
            endInterrupt(value, core, false, true);
        return;
    case 0xD0:
        if (nonSecure)
            interface.activePriorities[1] = (interface.activePriorities[1] & ((1u << nonSecureLevels) - 1)) | value << nonSecureLevels;
        else
            interface.activePriorities[0] = value;
        break;
    case 0xE0:
        if (!nonSecure)
            interface.activePriorities[1] = value;
        break;
    case deactivateOffset:
        if (bit(interface.control, splitEnd + nonSecure))
            deactivate(value & 0x3FF, core, nonSecure);
        return;
    default:
        return;
    }
    update(core);
}
