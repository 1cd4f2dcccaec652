/*
 * Keeps the state of shared and per-core interrupts, chooses the most urgent one for a core and
 * drives the core's interrupt and wake lines. A changed input alters an Interrupt, then
 * noteWaiting() rebuilds the bitmaps of interrupts that can be taken, then update() works out the
 * outputs. The order matters, because findBest() looks only at interrupts in the bitmaps. Software
 * comes in through read() and write(), which check an access and pass it on by frame. In version
 * 2, each core also has a virtual interface, whose lines are part of the same Outputs.
 */
#include "VGIC/GIC.h"

#include "Framework/Bits.h"
#include "VGIC/GICPrintouts.h"

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <string>

namespace {

// The mask hypervisorOffsets keeps bits 2 to 8, so the hypervisor's registers repeat every 512
// bytes: offset 0x304 becomes 0x104.
constexpr unsigned idlePriority = 0xFF, hypervisorOffsets = 0x1FC;

// GICC_CTLR
constexpr std::uint32_t enableGroup0 = 1, enableGroup1 = 2, group0IsFiq = 1 << 3, commonBinaryPoint = 1 << 4;
// These bits are negative: a set bit can stop a legacy input from being passed on, see passesIrq()
// and passesFiq().
constexpr std::uint32_t noFiqBypass0 = 1 << 5, noIrqBypass0 = 1 << 6, noFiqBypass1 = 1 << 7, noIrqBypass1 = 1 << 8;

// The lower limit for the interrupts matters to the constructor, which subtracts the private ones
// to size "shared"; with fewer, the unsigned result would wrap round to a huge number.
const GICStyle &checked(const GICStyle &style)
{
    const auto refuse = [](const std::string &what) { throw std::runtime_error(" bad argument to GIC configuration (" + what + ")"); };
    if (style.cores == 0 || style.cores > style.maxCores)
        refuse("n_cores = " + std::to_string(style.cores));
    if (style.interrupts > style.maxInterrupts)
        refuse("n_ints " + std::to_string(style.interrupts) + " > " + std::to_string(style.maxInterrupts));
    if (style.interrupts < GIC::privateInterrupts)
        refuse("n_ints " + std::to_string(style.interrupts) + " < " + std::to_string(GIC::privateInterrupts));
    return style;
}

}

GIC::GIC(const GICStyle &style, Drive drive, GICReporter *reporter)
    : style(checked(style))
    , drive(std::move(drive))
    , messages(reporter)
    , interfaces(style.cores)
    , shared(style.interrupts - privateInterrupts)
    , waiting((style.interrupts + 31) / 32)
{
    // The guests have to exist before reset() is called below, as it resets them too. The
    // callbacks use this->style because they outlive the constructor's parameter of the same name.
    for (unsigned core = 0; style.isVersion2 && core < style.cores; ++core)
        guests.push_back(std::make_unique<GICVirtualInterface>(
            core, this->style, messages,
            [this, core] {
                // The virtual lines must be driven here. update() starts from the stored outputs,
                // which by then contain the new levels, so it would see no change in them. The
                // maintenance line also comes back as a private interrupt of the same core.
                noteGuestOutputs(core);
                this->drive(core, interfaces[core].outputs);
                setPrivateInput(core, Maintenance, interfaces[core].outputs.maintenance);
            },
            [this, core](unsigned id) { return deactivateForGuest(id, core); },
            [this, core](unsigned id) { return id < this->style.interrupts && !interruptOf(core, id).group1; }));
    reset();
}

void GIC::reset()
{
    enabledGroups = 0;
    // Only the input line survives, since the device behind it isn't reset. It is also taken as
    // the noticed level, so the two agree afterwards.
    const auto clear = [](Interrupt &interrupt) { interrupt = {.line = interrupt.line, .noticedLevel = interrupt.line}; };
    std::ranges::for_each(shared, clear);
    for (unsigned core = 0; core < interfaces.size(); ++core) {
        Interface &interface = interfaces[core];
        std::ranges::for_each(interface.interrupts, clear);
        // Software interrupts are always edge-triggered. The others have two configuration bits
        // each, of which the upper one counts: the second interrupt after the software ones reads
        // bit 3.
        for (unsigned id = 0; id < privateInterrupts; ++id)
            interface.interrupts[id].isEdge = id < softwareInterrupts || hasBit(style.privateConfiguration, 2 * (id - softwareInterrupts) + 1);
        for (unsigned id = 0; id < softwareInterrupts; ++id)
            interface.interrupts[id].enabled = true;
        // With a priority mask of 0, isSignalled() refuses every candidate, so a core gets nothing
        // from the controller until the mask is raised.
        interface.control = interface.priorityMask = 0;
        interface.binaryPoint = {static_cast<std::uint8_t>(smallestBinaryPoint()), static_cast<std::uint8_t>(smallestBinaryPoint() + 1)};
        interface.activePriorities = {};
        interface.started.clear();
        interface.activeSources = {};
    }
    for (unsigned word = 0; word < waiting.size(); ++word)
        noteWaiting(word);
    for (const auto &guest : guests)
        guest->reset();
    updateAll();
}

// --- Inputs

bool GIC::exists(unsigned id) const
{
    // Private interrupts can have gaps, given by the bits of style.privateInputs; shared ones
    // exist without gaps up to style.interrupts.
    return id < softwareInterrupts || (id < privateInterrupts ? hasBit(style.privateInputs, id - softwareInterrupts) : id < style.interrupts);
}

// The caller has to call noteWaiting() and update the cores afterwards.
void GIC::setInput(Interrupt &interrupt, bool level)
{
    if (level == interrupt.line)
        return;
    interrupt.line = level;
    // The line is recorded even when its change isn't noticed, so setResetInput() can catch up on
    // it when the reset ends.
    if (isInReset || (style.needsGroupForInput && !hasBit(enabledGroups, interrupt.group1)))
        return;
    interrupt.noticedLevel = level;
    // Only a rising edge sets the latch. A falling one leaves it, so a short pulse stays pending.
    interrupt.latched |= level && interrupt.isEdge;
}

void GIC::setSharedInput(unsigned id, bool level)
{
    // There is no range check: the id must be that of a shared interrupt. All cores are updated
    // below, because any of them can be a target.
    setInput(shared[id - privateInterrupts], level);
    noteWaiting(id / 32);
    updateAll();
}

void GIC::setPrivateInput(unsigned core, unsigned id, bool level)
{
    setInput(interfaces[core].interrupts[id], level);
    // Rebuilds the private bitmaps of all cores, but only this core's interrupt has changed, so it
    // is enough to update this one.
    noteWaiting(0);
    update(core);
}

// While the legacy input isn't passed on to the core, it drives an ordinary private interrupt.
void GIC::setBypassIrq(unsigned core, bool level)
{
    // The level is stored first because both branches end in update(), which reads it. It also
    // lets setResetInput() repeat the call.
    interfaces[core].bypassIrq = level;
    if (style.irqInput)
        setPrivateInput(core, *style.irqInput, level && !passesIrq(interfaces[core]));
    else
        update(core);
}

void GIC::setBypassFiq(unsigned core, bool level)
{
    interfaces[core].bypassFiq = level;
    if (style.fiqInput)
        setPrivateInput(core, *style.fiqInput, level && !passesFiq(interfaces[core]));
    else
        update(core);
}

void GIC::setResetInput(bool level)
{
    // Without this test, a repeated high level would reset the controller again.
    if (level == isInReset)
        return;
    isInReset = level;
    if (level) {
        reset();
        return;
    }
    // Input changes during the reset take effect now.
    const auto notice = [](Interrupt &interrupt) {
        interrupt.noticedLevel = interrupt.line;
        interrupt.latched |= interrupt.line && interrupt.isEdge;
    };
    std::ranges::for_each(shared, notice);
    // Software interrupts are left out, as they have no input line that could have changed.
    for (Interface &interface : interfaces)
        std::for_each(interface.interrupts.begin() + softwareInterrupts, interface.interrupts.end(), notice);
    // The reset has cleared the control registers, which decide whether a legacy input goes to the
    // core or to its private interrupt. Both are worked out again from the stored levels.
    for (unsigned core = 0; core < interfaces.size(); ++core) {
        setBypassIrq(core, interfaces[core].bypassIrq);
        setBypassFiq(core, interfaces[core].bypassFiq);
    }
    for (unsigned word = 0; word < waiting.size(); ++word)
        noteWaiting(word);
    updateAll();
}

// The legacy IRQ can only pass while no enabled group uses the IRQ line. With control = 0 it
// passes; with 0x100 it doesn't, since noIrqBypass1 is set; with 0x108 it does again, because
// group 0 is for FIQ and its own bit noIrqBypass0 is clear.
bool GIC::passesIrq(const Interface &interface) const
{
    const std::uint32_t control = interface.control;
    const bool isUnused = !(control & enableGroup1) && (!(control & enableGroup0) || control & group0IsFiq);
    return isUnused && (!(control & noIrqBypass1) || (!(control & noIrqBypass0) && control & group0IsFiq));
}

// Unlike for IRQ, noFiqBypass0 is needed to block the input and isn't enough alone: 0x20 and 0x80
// let it pass, 0xA0 and 0x28 don't.
bool GIC::passesFiq(const Interface &interface) const
{
    const std::uint32_t control = interface.control;
    const bool isUnused = !(control & enableGroup0 && control & group0IsFiq);
    return isUnused && !(control & noFiqBypass0 && control & (group0IsFiq | noFiqBypass1));
}

// --- Which interrupt a core takes

void GIC::noteWaiting(unsigned word)
{
    if (word >= waiting.size()) // software may write to registers of interrupts that aren't there
        return;
    // Builds the bits anew from the state of the interrupts. Group, priority and target aren't
    // considered here, so a change of those alone needs no new bitmap, only an update.
    const auto note = [](std::uint32_t &bits, auto first, std::size_t count) {
        bits = 0;
        for (unsigned number = 0; number < count; ++number)
            bits |= static_cast<std::uint32_t>(first[number].enabled && !first[number].active && first[number].isPending()) << number;
    };
    // The last word can be incomplete. With 100 interrupts, 68 are shared, and word 3 covers 68 -
    // 64 = 4 of them; its other bits stay 0.
    if (word > 0)
        note(waiting[word], shared.begin() + 32 * (word - 1), std::min<std::size_t>(32, shared.size() - 32 * (word - 1)));
    else
        for (Interface &interface : interfaces)
            note(interface.waiting, interface.interrupts.begin(), privateInterrupts);
}

// Visits the waiting interrupts by ascending id, as left & (left - 1) removes the lowest set bit.
// A lower number is more urgent, and since the comparison is strict, the lowest id wins among
// equal priorities.
GIC::Candidate GIC::findBest(unsigned core) const
{
    Candidate best;
    for (unsigned word = 0; word < waiting.size(); ++word)
        for (std::uint32_t left = word ? waiting[word] : interfaces[core].waiting; left; left &= left - 1) {
            const unsigned id = 32 * word + std::countr_zero(left);
            const Interrupt &interrupt = interruptOf(core, id);
            // Private interrupts come from the core's own bitmap and need no target. With a single
            // core, the targets are ignored for shared ones too.
            const bool isForCore = word == 0 || interfaces.size() == 1 || hasBit(interrupt.targets, core);
            if (isForCore && interrupt.priority < best.priority)
                best = {id, interrupt.priority, interrupt.group1};
        }
    return best;
}

// If the group of the best interrupt is disabled in GICD_CTLR, the core gets no interrupt, not even a pending one of the other group.
GIC::Candidate GIC::findCandidate(unsigned core) const
{
    const Candidate best = findBest(core);
    return hasBit(enabledGroups, best.group1) ? best : Candidate{};
}

// Version 2 derives the priority from the active-priority bits, where the lowest set bit is the
// most urgent. With a priority shift of 3, active bits 0x30 give 4 << 3 = 0x20. Before version 2,
// the list of started interrupts is searched instead.
unsigned GIC::runningPriority(const Interface &interface) const
{
    if (!style.isVersion2)
        return interface.started.empty() ? idlePriority : std::ranges::min_element(interface.started, {}, &Started::priority)->priority;
    const std::uint32_t active = interface.activePriorities[0] | interface.activePriorities[1];
    return active ? std::countr_zero(active) << priorityShift() : idlePriority;
}

bool GIC::isSignalled(const Interface &interface, const Candidate &candidate) const
{
    if (candidate.id == none)
        return false;
    const unsigned running = runningPriority(interface);
    if (running == idlePriority)
        return candidate.priority < interface.priorityMask;
    // An active interrupt is only pre-empted by one of a higher group priority.
    const bool ownPoint = candidate.group1 && !(interface.control & commonBinaryPoint);
    const unsigned ignored = ownPoint ? interface.binaryPoint[1] : interface.binaryPoint[0] + !candidate.group1;
    // Clears the bits that don't count for pre-emption. If 3 bits are ignored, a running priority
    // of 0x45 becomes 0x40: a candidate of 0x42 doesn't pre-empt it, one of 0x38 passes this
    // comparison.
    const auto groupStart = [ignored](unsigned priority) { return priority >> ignored << ignored; };
    return candidate.priority < groupStart(interface.priorityMask) && candidate.priority < groupStart(running);
}

// Only for version 2, as there are no guests otherwise. It stores the levels without driving them,
// which is left to the caller.
void GIC::noteGuestOutputs(unsigned core)
{
    const GICVirtualInterface::Outputs &guest = guests[core]->getOutputs();
    Outputs &outputs = interfaces[core].outputs;
    outputs.virtualIrq = guest.irq;
    outputs.virtualFiq = guest.fiq;
    outputs.maintenance = guest.maintenance;
}

// Warns that a pending interrupt whose group is disabled holds back all others.
void GIC::warnOfDisabledGroup(unsigned core)
{
    const Candidate best = findBest(core);
    const bool isHeldBack = best.id != none && !hasBit(enabledGroups, best.group1);
    // The id is remembered so that repeated updates don't repeat the warning for the same
    // interrupt. Once this function finds nothing held back, it stores "none", and the next case
    // is reported again.
    if (std::exchange(interfaces[core].heldBack, isHeldBack ? best.id : +none) != best.id && isHeldBack)
        messages.tell(GICSeverity::Warning, "cpu%u: Highest priority interrupt is id%u (priority %u) and is to Group%u (%s), but the GICD_CTLR has disabled this group and so "
                      "IRQ/FIQ are deasserted despite an interrupt being pending.  This may not be what you expect.", core, best.id, best.priority, +best.group1, best.group1 ? "non-secure" : "secure");
}

void GIC::update(unsigned core)
{
    Interface &interface = interfaces[core];
    // With both groups enabled nothing can be held back, which saves a second search.
    if (enabledGroups != 3)
        warnOfDisabledGroup(core);
    const Candidate candidate = findCandidate(core);
    // Bit 0 of the control register enables group 0 and bit 1 group 1, so the group serves as the
    // bit number. The wake lines below don't depend on it: an interrupt can wake a core whose
    // interface has the group switched off.
    const bool isWanted = isSignalled(interface, candidate), isOn = hasBit(interface.control, candidate.group1);
    const bool asFiq = !candidate.group1 && interface.control & group0IsFiq;
    // Starting from a copy keeps the virtual and maintenance lines, which noteGuestOutputs() sets.
    Outputs now = interface.outputs;
    now.wakeIrq = isWanted && !asFiq;
    now.wakeFiq = isWanted && asFiq;
    now.irq = (now.wakeIrq && isOn) || (interface.bypassIrq && passesIrq(interface));
    now.fiq = (now.wakeFiq && isOn) || (interface.bypassFiq && passesFiq(interface));
    if (now == interface.outputs)
        return;
    // Stored before the call, so that code reached through drive() finds the new levels.
    interface.outputs = now;
    drive(core, now);
}

void GIC::updateAll()
{
    for (unsigned core = 0; core < interfaces.size(); ++core)
        update(core);
}

// --- Registers

bool GIC::read(Frame frame, unsigned offset, unsigned bytes, std::uint32_t &value, const Access &given)
{
    Access access = given;
    // Without the security extension, every access counts as secure.
    access.nonSecure &= style.hasSecurity;
    value = 0;
    // The size must not be 0, as it is a divisor.
    if (offset % bytes || !isAccepted(frame, offset, bytes))
        return false;
    const bool isOfHypervisor = frame == Frame::Hypervisor;
    if (isOfHypervisor || frame == Frame::Guest) {
        // Without guests, or for less than a word, the access succeeds but reads as 0; write()
        // ignores it in the same way.
        if (guests.empty() || bytes < 4)
            return true;
        value = isOfHypervisor ? guests[access.core]->readControl(offset & hypervisorOffsets) : guests[access.core]->readInterface(offset, access.isDebugger);
        traceGuestAccess(frame, "Read", offset, value, access.core);
        return true;
    }
    value = frame == Frame::Distributor ? readDistributor(offset & ~3u, access) : readInterface(offset & ~3u, access);
    messages.log(GICSeverity::Trace, "read value is %#08x", value);
    // Cuts the accessed bytes out of the whole register. One byte at offset 0x402 is shifted down
    // by 16 and masked with 0xFF, so 0xA0B0C0D0 gives 0xB0.
    value = value >> offset % 4 * 8 & ~0u >> (32 - bytes * 8);
    return true;
}

bool GIC::write(Frame frame, unsigned offset, unsigned bytes, std::uint32_t value, const Access &given)
{
    Access access = given;
    access.nonSecure &= style.hasSecurity;
    if (offset % bytes || !isAccepted(frame, offset, bytes))
        return false;
    if (frame == Frame::Hypervisor || frame == Frame::Guest) {
        if (guests.empty() || bytes < 4)
            return true;
        traceGuestAccess(frame, "Writing", offset, value, access.core);
        if (frame == Frame::Hypervisor)
            guests[access.core]->writeControl(offset & hypervisorOffsets, value);
        else
            guests[access.core]->writeInterface(offset, value);
        return true;
    }
    messages.log(GICSeverity::Trace, "write value is %#08x", value);
    const unsigned shift = offset % 4 * 8;
    // The value moves to its place in the word, and the mask tells which bits were written: a byte
    // 0x12 at offset 0x403 becomes 0x12000000 with the mask 0xFF000000.
    const Written written{value << shift, ~0u >> (32 - bytes * 8) << shift};
    if (frame == Frame::Distributor)
        writeDistributor(offset & ~3u, written, access);
    else
        writeInterface(offset & ~3u, written, access);
    return true;
}

bool GIC::isAccepted(Frame frame, unsigned offset, unsigned bytes) const
{
    if (frame == Frame::Interface) {
        constexpr unsigned deactivation = 0x1000;
        if (offset < 0x100 || (style.isVersion2 && (offset & ~3u) == deactivation))
            return true;
        messages.log(GICSeverity::Warning, "bad argument offset %u", offset);
        return false;
    }
    // Narrow accesses to the guest and hypervisor frames get through here, because read() and
    // write() deal with them.
    if (frame != Frame::Distributor || bytes == 4)
        return true;
    // Only registers with one field per byte can be accessed in parts, and halfwords need the
    // permission of the style as well.
    const bool isOfBytes = (offset >= 0x400 && offset < 0xC00) || (style.hasSenderBytes && offset >= 0xF10 && offset < 0xF30);
    return isOfBytes && (bytes == 1 || style.hasHalfwords);
}

void GIC::traceGuestAccess(Frame frame, const char *what, unsigned offset, std::uint32_t value, unsigned core) const
{
    // Tested first to avoid building the text for nothing.
    if (!messages.areWanted(GICSeverity::Trace))
        return;
    // List registers start at 0x100 and are numbered by words, so offset 0x108 is number 2.
    const std::string fields = frame == Frame::Guest ? printGuestRegister(offset, value) : offset < 0x100 ? printHypervisorRegister(offset, value) : printListRegister((offset - 0x100) / 4, value);
    messages.tell(GICSeverity::Trace, "cpu%u %s 0x%08x at 0x%x %s\n", core, what, value, offset, fields.c_str());
}
