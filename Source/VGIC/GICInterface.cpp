/*
 * Emulates the registers through which a core acknowledges interrupts, ends them and sets its own
 * control, mask and binary points. readInterface() and writeInterface() dispatch by offset. An
 * acknowledging read goes through acknowledge() to start(), which records the active priority, and
 * a later write to an end register takes that record back in endInterrupt() and may deactivate the
 * interrupt. The record is a bit mask for each group in version 2 and a stack in version 1, so
 * beginning and ending must agree on the version. Non-secure software gets shifted views of the
 * same stored values.
 */
#include "Framework/Bits.h"
#include "VGIC/GIC.h"

#include <algorithm>

// The interface through which a core is told of interrupts, acknowledges and ends them.

namespace {

constexpr unsigned idlePriority = 0xFF, softwareInterrupts = GIC::softwareInterrupts;
constexpr unsigned firstReserved = 1020, lastWarned = 1021; // 1022 and 1023 are read when there is no interrupt, and may be written back

// GICC_CTLR
constexpr std::uint32_t acknowledgesAll = 1 << 2, commonBinaryPoint = 1 << 4;
constexpr unsigned splitEnd = 9; // EOImode for Secure software; the next bit is that for Non-secure software

// Non-secure software sees the upper half of the priorities, 0x80 to 0xFF, stretched over the
// whole range, so 0xA0 reads as 0x40. The cast drops bit 7, so callers test that bit first;
// without the test, 0x20 would read as 0x40 too.
std::uint8_t nonSecureView(std::uint8_t priority)
{
    return static_cast<std::uint8_t>(priority << 1);
}

constexpr auto warning = GICSeverity::Warning;

// GICC_CTLR as software sees it: Non-secure software has its own places for the bits that it may use.
std::uint32_t viewControl(std::uint32_t control, bool nonSecure)
{
    // Bits 1 and 10 move to 0 and 9, and bits 7 and 8 to 5 and 6: a stored 0x402 reads as 0x201.
    // writeInterfaceControl() makes the opposite move, and the two must stay in step.
    return nonSecure ? (control >> 1 & 0x201) | (control >> 2 & 0x60) : control;
}

// Drops the sender's number, which software writes back above the ten bits of the id.
unsigned idOf(std::uint32_t value)
{
    return value & 0x3FF;
}

}

// --- Acknowledging

// The number of the pending interrupt with the highest priority, or a special number if there is none for the reader.
unsigned GIC::highestPendingFor(unsigned core, bool nonSecure) const
{
    const Candidate candidate = findCandidate(core);
    // A Non-secure reader is told of no interrupt at all when the best candidate is in Group 0,
    // even if one of Group 1 waits behind it.
    if (candidate.id == none || (nonSecure && !candidate.group1))
        return none;
    // Secure software learns that a Group 1 interrupt waits, but gets its number only if the
    // control register lets it acknowledge both groups.
    const bool isOthers = style.hasSecurity && !nonSecure && candidate.group1 && !(interfaces[core].control & acknowledgesAll);
    return isOthers ? otherGroup : candidate.id;
}

// A software interrupt carries its sender from bit 10 upwards. If several cores have sent it, the
// lowest number is taken: sources 0b0110 for interrupt 3 give 0x403. Special numbers are above the
// software interrupts and pass unchanged.
std::uint32_t GIC::withSender(unsigned id, unsigned core) const
{
    return id < softwareInterrupts ? id | std::countr_zero(interfaces[core].interrupts[id].sources) << 10 : id;
}

std::uint32_t GIC::acknowledge(const Access &access, bool aliased)
{
    const Interface &interface = interfaces[access.core];
    const Candidate candidate = findCandidate(access.core);
    // Control bit 0 enables Group 0 and bit 1 Group 1, so the group serves as the bit's number.
    if (!isSignalled(interface, candidate) || !hasBit(interface.control, candidate.group1))
        return none;
    const unsigned id = highestPendingFor(access.core, access.nonSecure || aliased);
    // The special numbers say that there is nothing to acknowledge for this reader, so no state
    // may change.
    if (id >= otherGroup)
        return id;
    const std::uint32_t answer = withSender(id, access.core);
    // A debugger gets the same answer as software would, but its read must not make the interrupt
    // active.
    if (!access.isDebugger)
        start(access.core, id);
    return answer;
}

// Takes the interrupt that acknowledge() has chosen. The priority, group and sender are recorded
// before begin() changes the interrupt, because the end is judged by these records.
void GIC::start(unsigned core, unsigned id)
{
    Interface &interface = interfaces[core];
    Interrupt &interrupt = interruptOf(core, id);
    // Version 2 keeps one bit for each priority level, and a lower bit is a higher priority. With
    // a shift of 3, priority 0x50 sets bit 10. Version 1 keeps the order of acknowledgement
    // instead.
    if (style.isVersion2)
        interface.activePriorities[interrupt.group1] |= 1u << (interrupt.priority >> priorityShift());
    else
        interface.started.push_back({id, interrupt.priority, interrupt.group1});
    // The same lowest sender that withSender() put into the answer; endFirstVersion() compares it
    // with the one that software writes back.
    if (id < softwareInterrupts)
        interface.activeSources[id] = static_cast<std::uint8_t>(std::countr_zero(interrupt.sources));
    interrupt.begin(style.acknowledgeEndsLevel);
    noteWaiting(id / 32);
    updateAll();
}

// --- Ending

void GIC::endInterrupt(std::uint32_t value, const Access &access, bool aliased)
{
    const unsigned id = idOf(value), core = access.core;
    // In version 1 an end has no effect while the writer's own group is disabled, since bit 0 is
    // tested for Secure and bit 1 for Non-secure access.
    if (!style.isVersion2 && !hasBit(interfaces[core].control, access.nonSecure))
        return;
    if (id >= firstReserved) {
        if (id <= lastWarned)
            messages.log(warning, "Write of reserved interrupt id %u to EOI register", id);
        return;
    }
    if (!style.isVersion2) {
        endFirstVersion(value, access);
        return;
    }
    Interface &interface = interfaces[core];
    std::uint32_t &group0 = interface.activePriorities[0], &group1 = interface.activePriorities[1];
    // The lowest set bit of a mask is its highest active priority. With group0 = 0x100 and group1
    // = 0x10, 4 <= 8 makes Group 1 the highest; a tie counts for Group 1 as well. Each mask is
    // tested for zero first, because an empty one has no lowest bit.
    const bool isGroup1Highest = group1 && (!group0 || std::countr_zero(group1) <= std::countr_zero(group0));
    // Clears the lowest set bit, so 0b1100 becomes 0b1000. An empty mask stays empty.
    const auto drop = [](std::uint32_t &levels) { levels &= levels - 1; };
    bool ends = true; // false: the active interrupt belongs to the other group
    const bool mayEndGroup1 = access.nonSecure || aliased || !style.hasSecurity || interface.control & acknowledgesAll;
    if (!group0 && !(group1 && mayEndGroup1))
        messages.log(warning, access.nonSecure || aliased ? "UNPREDICTABLE: CPU %u has written to GICC_(A)EOIR when there are no active interrupts"
                                                          : "UNPREDICTABLE: CPU %u has written to GICC_EOIR when there are no active interrupts", core);
    // A Non-secure or aliased end lowers Group 1 even when Group 0 has the higher active priority,
    // but then it deactivates nothing.
    if (access.nonSecure || aliased) {
        ends = isGroup1Highest;
        if (!ends && group0)
            messages.log(warning, "UNPREDICTABLE: CPU %u has made a non-secure write to GICC_(A)EOIR when the highest priority active interrupt is secure", core);
        drop(group1);
    } else if (mayEndGroup1) {
        drop(isGroup1Highest ? group1 : group0);
    } else {
        // Here the writer may not end Group 1, so with no active Group 0 priority the write leaves
        // the named interrupt active.
        ends = group0 != 0;
        drop(group0);
    }
    // With the split mode on, an end drops the priority only, and the interrupt stays active until
    // a write to the register at 0x1000. The id comes from software, so its range must be checked
    // before interruptOf() is asked for it.
    if (ends && !hasBit(interface.control, splitEnd + access.nonSecure) && id < style.interrupts && isVisible(interruptOf(core, id), access.nonSecure))
        deactivate(id, core);
    else
        update(core);
}

// Version 1 knows the order in which interrupts were acknowledged. An end takes back the latest acknowledgement, even if it names another
// interrupt, and deactivates the one that it names.
void GIC::endFirstVersion(std::uint32_t value, const Access &access)
{
    // For example, 0x803 names interrupt 3 from sender 2.
    const unsigned id = idOf(value), sender = value >> 10 & 7, core = access.core;
    Interface &interface = interfaces[core];
    if (interface.started.empty() || id >= style.interrupts)
        return;
    const Started top = interface.started.back();
    if (top.id != id && !access.isDebugger)
        messages.log(warning, "CPU %u made a %s write to DIC's EOI register but the ID written (%u)is not the ID of the currently running interrupt (%u)",
                     core, access.nonSecure ? "UNSECURE" : "SECURE", id, top.id);
    // The same software interrupt can come from several cores, so its end must name the sender
    // recorded by start(). Other interrupts have no sender to compare.
    const bool isSendersEnd = id >= softwareInterrupts || interface.activeSources[id] == sender;
    // The group is that of the latest acknowledgement, not of the named interrupt, because it is
    // the latest one that gets popped.
    const bool isGroupsEnd = access.nonSecure ? top.group1 : !top.group1 || interface.control & acknowledgesAll;
    // A refused end leaves the stack as it was, so the running priority does not fall either.
    if (!interruptOf(core, id).active || !isSendersEnd || !isGroupsEnd)
        return;
    interface.started.pop_back();
    deactivate(id, core);
}

// Ends the active state without touching the active priorities; callers that must drop a priority
// do so beforehand. The range of the id is the caller's duty. An inactive software interrupt is
// reported, but still goes through the same steps.
void GIC::deactivate(unsigned id, unsigned core)
{
    if (id < softwareInterrupts && !interruptOf(core, id).active)
        messages.log(GICSeverity::Error, "unexpected call to finished_soft_int(cpu %u, int_id %u)", core, id);
    interruptOf(core, id).end();
    noteWaiting(id / 32);
    updateAll();
}

// Second half of a split end. It works only while the split mode is on for the writer's security
// state, and leaves the active priorities alone, since the earlier end has already dropped one.
void GIC::deactivateExplicitly(std::uint32_t value, const Access &access)
{
    const unsigned id = idOf(value), core = access.core;
    if (!hasBit(interfaces[core].control, splitEnd + access.nonSecure)) {
        messages.log(warning, "UNPREDICTABLE: CPU %u has written to GICC_DIR while an end of interrupt deactivates, too", core);
    } else if (id >= firstReserved) {
        if (id <= lastWarned)
            messages.log(warning, "Write of reserved interrupt id %u to Deactivate register", id);
    } else if (id < style.interrupts) {
        if (!isVisible(interruptOf(core, id), access.nonSecure)) {
            messages.log(warning, "NON-SECURE write by CPU %u to GICC_DIR with ID %u IGNORED - security level mismatch", core, id);
            return;
        }
        if (!interruptOf(core, id).active)
            messages.log(warning, "cpu%u write to GICC_DIR named an interrupt %u that was not active, the effect is UNPREDICTABLE", core, id);
        deactivate(id, core);
    }
}

GICVirtualInterface::Deactivated GIC::deactivateForGuest(unsigned id, unsigned core)
{
    using enum GICVirtualInterface::Deactivated;
    if (id >= style.interrupts || !interruptOf(core, id).group1)
        return Refused;
    // Must be read before deactivate() ends the interrupt, or the guest's interface could not tell
    // the two results apart.
    const bool wasActive = interruptOf(core, id).active;
    deactivate(id, core);
    return wasActive ? Done : WasInactive;
}

// --- Registers

std::uint32_t GIC::readInterface(unsigned offset, const Access &access)
{
    const Interface &interface = interfaces[access.core];
    const bool nonSecure = access.nonSecure;
    if (const char *const text = nameInterfaceRegister(offset))
        messages.log(GICSeverity::Trace, "%s read to %s register of cpu interface %u", nonSecure ? "UNSECURE" : "SECURE", text, access.core);
    // Version 1 has none of the aliased and active priority registers: they read as 0 here, and
    // writeInterface() ignores them.
    if (!style.isVersion2 && ((offset >= 0x20 && offset <= 0x28) || (offset >= 0xD0 && offset <= 0xEC)))
        return 0;
    switch (offset) {
    case 0x00:
        return viewControl(interface.control, nonSecure);
    case 0x04:
        if (!nonSecure)
            return interface.priorityMask;
        // A mask in the lower half belongs to Secure software and is hidden as 0.
        if (hasBit(interface.priorityMask, 7))
            return nonSecureView(interface.priorityMask);
        messages.log(warning, "NON_SECURE access to a secure PRIORITY MASK (%#x) silently failed", interface.priorityMask);
        return 0;
    case 0x08:
        // With the common binary point, Non-secure software reads the one of Group 0 plus one, at
        // most 7: a stored 3 reads as 4, and 7 stays 7.
        if (nonSecure && interface.control & commonBinaryPoint)
            return std::min(interface.binaryPoint[0] + 1, 7);
        return interface.binaryPoint[nonSecure];
    case 0x0C:
        return acknowledge(access, false);
    case 0x14: {
        const unsigned running = runningPriority(interface);
        // The idle value must be passed on unshifted, or 0xFF would look like an active priority
        // of 0xFE. Otherwise 0x90 reads as 0x20, and a priority below 0x80 as 0.
        return !nonSecure || running == idlePriority ? running : hasBit(running, 7) ? nonSecureView(static_cast<std::uint8_t>(running)) : 0;
    }
    case 0x18:
        // Only a look at what is pending: nothing is started, and unlike in acknowledge() neither
        // the signalling nor the group's enable bit is tested here.
        return withSender(highestPendingFor(access.core, nonSecure), access.core);
    case 0x1C:
        if (nonSecure || !hasGroups())
            messages.log(warning, "NON-SECURE access by cpu%u to GICC_ABPR silently ignored", access.core);
        return nonSecure || !hasGroups() ? 0 : interface.binaryPoint[1];
    case 0x20:
        if (nonSecure)
            messages.log(warning, "Unsecure read from AIAR of cpu %u. Returning 0.\n", access.core);
        return nonSecure ? 0 : acknowledge(access, true);
    case 0x28:
        return nonSecure ? 0 : withSender(highestPendingFor(access.core, true), access.core);
    case 0xD0:
        // Non-secure software finds its part of the Group 1 levels moved down to bit 0; the write
        // at the same offset moves it back up.
        return nonSecure ? interface.activePriorities[1] >> nonSecureLevels() : interface.activePriorities[0];
    case 0xE0:
        return nonSecure ? 0 : interface.activePriorities[1];
    case 0xFC:
        return style.interfaceId;
    default:
        return 0;
    }
}

void GIC::writeInterfaceControl(std::uint32_t value, const Access &access)
{
    std::uint32_t &control = interfaces[access.core].control;
    const std::uint32_t ofNonSecure = style.isVersion2 ? 0x582 : 2, implemented = style.isVersion2 ? 0x7FF : style.hasSecurity ? 0x1F : 1;
    if (access.nonSecure) {
        // Software's bits go back to their stored places, so 0x201 becomes 0x402. The rest of the
        // register, which belongs to Secure software, is kept.
        const std::uint32_t moved = (value & 0x201) << 1 | (value & 0x60) << 2;
        control = (control & ~ofNonSecure) | (moved & ofNonSecure);
        return;
    }
    // While the configuration is locked, Secure software cannot change these bits. Bit 1, the
    // enable of Group 1, is not among them and stays writable.
    const std::uint32_t kept = isLocked && style.lockable && style.isVersion2 ? 0x27D : 0;
    // The message comes only if a locked bit would really change: writing 0 over 1 is reported and
    // leaves 1, while writing 1 again passes silently.
    if ((control ^ value) & kept)
        messages.tell(warning, "cpu%u wrote 0x%08x to GICC_CTLR, but due to configuration lockdown (CFGSDISABLE) then some of the bits were ignored and this was treated as 0x%08x",
                      access.core, value, (value & ~kept) | (control & kept));
    control = ((value & ~kept) | (control & kept)) & implemented;
}

void GIC::writeInterface(unsigned offset, Written written, const Access &access)
{
    Interface &interface = interfaces[access.core];
    const bool nonSecure = access.nonSecure;
    const std::uint32_t value = written.value & written.mask;
    if (const char *const text = nameInterfaceRegister(offset))
        messages.log(GICSeverity::Trace, "%s write to %s register of cpu interface %u", nonSecure ? "UNSECURE" : "SECURE", text, access.core);
    if (!style.isVersion2 && ((offset >= 0x20 && offset <= 0x28) || (offset >= 0xD0 && offset <= 0xEC)))
        return;
    const auto isWhole = [&] {
        constexpr std::uint32_t idBits = 0xFFFF;
        if ((written.mask & idBits) != idBits)
            messages.log(warning, "sparse write access to EOI register is ignored");
        return (written.mask & idBits) == idBits;
    };
    switch (offset) {
    case 0x00:
        // The unwritten bytes are filled from the writer's own view, not from the stored value,
        // because writeInterfaceControl() expects the bits in the writer's places.
        writeInterfaceControl(written.over(viewControl(interface.control, nonSecure)), access);
        break;
    case 0x04: {
        if (!(written.mask & 0xFF))
            return;
        const auto mask = static_cast<std::uint8_t>(value);
        // A Non-secure write stays in the upper half: 0x40 becomes 0xA0, before unimplemented bits
        // are cleared. It is refused while Secure software holds the mask in the lower half.
        if (!nonSecure)
            interface.priorityMask = mask & implementedPriority();
        else if (hasBit(interface.priorityMask, 7))
            interface.priorityMask = (0x80 | mask >> 1) & implementedPriority();
        else
            messages.log(warning, "NON_SECURE access to a secure PRIORITY MASK (%#x) silently failed", interface.priorityMask);
        break;
    }
    case 0x08:
        // Too small a value is raised to the smallest allowed, which is one higher for Non-secure
        // software: if the smallest is 2, a 0 is stored as 2 or 3.
        if (written.mask & 0xFF && !(nonSecure && interface.control & commonBinaryPoint))
            interface.binaryPoint[nonSecure] = static_cast<std::uint8_t>(std::max(value & 7, smallestBinaryPoint() + nonSecure));
        break;
    case 0x10:
        if (isWhole())
            endInterrupt(value, access, false);
        // endInterrupt() has already updated the signals if it changed anything, so the update at
        // the end is skipped.
        return;
    case 0x1C:
        if (nonSecure || !hasGroups())
            messages.log(warning, "NON-SECURE access by cpu%u to GICC_ABPR silently ignored", access.core);
        else if (written.mask & 0xFF)
            interface.binaryPoint[1] = static_cast<std::uint8_t>(std::max(value & 7, smallestBinaryPoint() + 1));
        break;
    case 0x24:
        if (nonSecure)
            messages.log(warning, "cpu%d: Write of GICC_EOIR from a non-secure transaction -- this is ignored", access.core);
        else
            endInterrupt(value, access, true);
        return;
    case 0xD0: {
        // If there are 32 levels and Non-secure software starts at level 16, a write of 5 sets
        // bits 16 and 18 and leaves the lower 16 bits of Group 1 as they were.
        const std::uint32_t levels = nonSecure ? allLevels() >> nonSecureLevels() : allLevels(), used = value & levels;
        if (used != value)
            messages.log(warning, "cpu%u: Some bits were ignored during write of GICC_APR0 from domain %u, original write value 0x%08x, value actually written is 0x%08x.",
                         access.core, nonSecure, value, used);
        if (nonSecure)
            interface.activePriorities[1] = (interface.activePriorities[1] & ~(levels << nonSecureLevels())) | used << nonSecureLevels();
        else
            interface.activePriorities[0] = used;
        break;
    }
    case 0xE0:
        if (nonSecure)
            break;
        if (hasBit(enabledGroups, 1) && !passesIrq(interface) && !passesFiq(interface))
            messages.log(warning, "cpu%u: NSAPR altered whilst the GIC interfaces are enabled for this core, this might lead to strange behaviour.  You should not be doing this.", access.core);
        interface.activePriorities[1] = value & allLevels();
        break;
    case 0x1000:
        if (isWhole())
            deactivateExplicitly(value, access);
        return;
    default:
        return;
    }
    // A changed mask, enable bit, binary point or active priority can change what the core should
    // be told, so its signals are worked out again.
    update(access.core);
}

// Supplies the names for trace messages. A null result means that the access is not traced, as for
// the active priority registers at 0xD0 and 0xE0.
const char *GIC::nameInterfaceRegister(unsigned offset)
{
    switch (offset) {
    case 0x00:
        return "CONTROL";
    case 0x04:
        return "PRIORITY MASK";
    case 0x08:
        return "BINARY POINT";
    case 0x0C:
        return "INTERRUPT ACKNOWLEDGE";
    case 0x10:
        return "EOI";
    case 0x14:
        return "RUNNING PRIORITY";
    case 0x18:
        return "HIGHEST PRIORITY INTERRUPT";
    case 0x1C:
        return "ALIASED NON_SECURE BINARY POINT";
    case 0x20:
        return "ALIASED INTERRUPT ACKNOWLEDGE";
    case 0x24:
        return "ALIASED END OF INTERRUPT";
    case 0x28:
        return "ALIASED HIGHEST PRIORITY INTERRUPT";
    case 0xFC:
        return "CPU INTERFACE IMPLEMENTER ID";
    case 0x1000:
        return "DIR";
    default:
        return nullptr;
    }
}
