/*
 * Models the virtual side of an interrupt controller out of the hypervisor's list registers.
 * writeControl fills them, findCandidate chooses the pending one to offer, and isSignalled decides
 * whether the guest's enables, mask and running priority let it through. The guest's acknowledge
 * turns it from pending to active and marks its priority in activePriorities; end takes that mark
 * away, and complete clears the active state, at once or on a separate write. Whatever alters this
 * state has to finish with update, which derives the outputs anew and calls the listener if they
 * differ.
 */
#include "VGIC/GICVirtualInterface.h"

#include "VGIC/GICPrintouts.h"

#include <algorithm>
#include <bit>

namespace {

// The width must stay below 32, or the shift that builds the mask is undefined. For example,
// field(0x50000000, 27, 5) is 10.
constexpr std::uint32_t field(std::uint32_t value, unsigned low, unsigned width)
{
    return value >> low & ((1u << width) - 1);
}

// Fields of list registers (GICH_LRn)
constexpr std::uint32_t pending = 1u << 28, active = 1u << 29, group1Bit = 1u << 30, isHardware = 1u << 31;
// Bit 19 has two uses: in a hardware interrupt's list register it is the top bit of the physical
// number, so tellsEnd means something only where isHardware is clear.
constexpr std::uint32_t tellsEnd = 1u << 19, reservedBits = 7u << 20, reservedOfSoftware = 0x3Fu << 13;
constexpr unsigned softwareInterrupts = 16;

// Serves list registers as well as the values that the guest writes to end an interrupt, as both
// hold the number in bits 0 to 9.
unsigned idOf(std::uint32_t list)
{
    return field(list, 0, 10);
}
// Meaningful only if isHardware is set. Otherwise these bits hold the sender and tellsEnd.
unsigned physicalIdOf(std::uint32_t list)
{
    return field(list, 10, 10);
}
// Gives 0 to 31, where a lower number is more urgent. The same number is the interrupt's bit in
// activePriorities.
unsigned priorityOf(std::uint32_t list)
{
    return field(list, 23, 5);
}
unsigned senderOf(std::uint32_t value)
{
    return field(value, 10, 3);
}

// GICH_HCR
constexpr std::uint32_t enabled = 1 << 0;
// The count fills the top five bits of the register, so adding to a full count carries out of the
// word and leaves the other bits alone.
constexpr unsigned endCount = 27;

// GICV_CTLR
constexpr std::uint32_t acknowledgesAll = 1 << 2, group0IsFiq = 1 << 3, commonBinaryPoint = 1 << 4, splitEnd = 1 << 9, guestBits = 0x21F;

// The guest's registers hold priorities in eight bits, of which the upper five count here: level
// 10 is 0x50 to the guest.
constexpr unsigned priorityShift = 3;

}

// Style and messages are kept as references and must outlive this object. The number of list
// registers is fixed from here on; it must be 1 to 64, since readControl reports it less one and
// listsThat has a bit for each in a 64-bit word.
GICVirtualInterface::GICVirtualInterface(unsigned core, const GICStyle &style, const GICMessages &messages, Changed changed, Deactivate deactivate, IsSecure isSecure)
    : core(core)
    , style(style)
    , messages(messages)
    , changed(std::move(changed))
    , deactivatePhysical(std::move(deactivate))
    , isSecure(std::move(isSecure))
    , lists(style.listRegisters)
{
}

void GICVirtualInterface::reset()
{
    // A mask of 0 holds back every priority, so the guest gets no interrupt until the mask is
    // raised. The outputs aren't cleared here: update compares them with the new state, and so
    // tells the listener if a line falls.
    std::ranges::fill(lists, 0);
    control = guestControl = activePriorities = 0;
    priorityMask = 0;
    binaryPoint = {smallestBinaryPoint, smallestBinaryPoint + 1};
    update();
}

// --- The guest's interrupts

unsigned GICVirtualInterface::findCandidate() const
{
    const auto none = static_cast<unsigned>(lists.size());
    unsigned best = none;
    for (unsigned index = 0; index < none; ++index) {
        const std::uint32_t list = lists[index];
        // A list register that is both pending and active is passed over until its active state
        // ends. Because of the <=, the highest register number wins among equal priorities: with
        // LR0 and LR2 pending at level 4, the answer is 2.
        if ((list & (pending | active)) == pending && (best == none || priorityOf(list) <= priorityOf(lists[best])))
            best = index;
    }
    return best;
}

// Accepts lists.size() as a candidate: isGroupOn is then false, and the function returns before it
// would index the list registers.
bool GICVirtualInterface::isSignalled(unsigned candidate) const
{
    // The group bit, as 0 or 1, chooses which of the two lowest bits of GICV_CTLR enables the
    // interrupt.
    const bool isGroupOn = candidate != lists.size() && guestControl >> static_cast<bool>(lists[candidate] & group1Bit) & 1;
    if (!isGroupOn || !(control & enabled) || priorityOf(lists[candidate]) >= priorityMask)
        return false;
    const bool ownPoint = lists[candidate] & group1Bit && !(guestControl & commonBinaryPoint);
    // The binary point tells how many low bits of a level don't count for preemption. With
    // binaryPoint[0] at 4, two bits are ignored: level 9 becomes 2 and preempts an active 12,
    // which becomes 3, but not an active 10, which becomes 2 as well. The smallest binary points,
    // 2 and 3, give 0 here; anything lower would wrap around.
    const unsigned ignored = (ownPoint ? binaryPoint[1] : binaryPoint[0] + 1) - priorityShift;
    return !activePriorities || priorityOf(lists[candidate]) >> ignored < static_cast<unsigned>(std::countr_zero(activePriorities)) >> ignored;
}

// Gives a word in which bit n tells whether list register n matches. Callers count the bits or
// hand out the word in halves.
template <class Matches>
std::uint64_t GICVirtualInterface::listsThat(Matches matches) const
{
    std::uint64_t found = 0;
    for (std::size_t index = 0; index < lists.size(); ++index)
        found |= static_cast<std::uint64_t>(matches(lists[index])) << index;
    return found;
}

// Calls readControl, which calls this function in turn for offset 0x10. That doesn't recurse, as
// only the offsets 0x20 and 0x24 are asked for here.
std::uint32_t GICVirtualInterface::maintenanceReasons() const
{
    const auto used = std::popcount(listsThat([](std::uint32_t list) { return (list & (pending | active)) != 0; }));
    const bool group0 = guestControl & 1, group1 = guestControl & 2;
    // The bits of GICH_MISR. All but the first have an enable bit at the same place in GICH_HCR.
    const bool reasons[] = {readControl(0x20) || readControl(0x24), used <= 1, field(control, endCount, 5) != 0,
                            listsThat([](std::uint32_t list) { return (list & (pending | active)) == pending; }) == 0,
                            group0, !group0, group1, !group1};
    // The first reason needs no enable bit in GICH_HCR, because each list register asks for it
    // with its own tellsEnd. The others count only if enabled: with GICH_HCR at 3, a single used
    // list register and no end to tell, the word is 2.
    std::uint32_t word = reasons[0];
    for (unsigned reason = 1; reason < std::size(reasons); ++reason)
        word |= static_cast<std::uint32_t>(reasons[reason] && control >> reason & 1) << reason;
    return word;
}

void GICVirtualInterface::update()
{
    const unsigned candidate = findCandidate();
    const bool signalled = isSignalled(candidate);
    // Only group 0 can be sent as FIQ. Testing signalled first keeps a candidate of lists.size()
    // from being used as an index.
    const bool asFiq = signalled && !(lists[candidate] & group1Bit) && guestControl & group0IsFiq;
    const Outputs now{signalled && !asFiq, asFiq, control & enabled && maintenanceReasons() != 0};
    if (now == outputs)
        return;
    // Stored before the call, so that a listener that asks getOutputs sees the new state, and an
    // update from within the call doesn't report the same change again.
    outputs = now;
    changed();
}

// The interrupt number that the guest reads for a list register, or a special number if this register doesn't show its group.
std::uint32_t GICVirtualInterface::viewOf(std::uint32_t list, bool aliased) const
{
    const bool group1 = list & group1Bit;
    // The plain registers hide group 1 behind 1022 unless acknowledgesAll is set; the aliased ones
    // hide group 0 behind 1023.
    if (aliased ? !group1 : group1 && !(guestControl & acknowledgesAll))
        return aliased ? none : otherGroup;
    // A software interrupt shows its sender above its number: number 5 from sender 2 reads as
    // 0x805.
    return list & isHardware ? idOf(list) : field(list, 0, 13); // including the sender's number
}

std::uint32_t GICVirtualInterface::highestPending(bool aliased) const
{
    // Neither the enables nor the mask nor the running priority matter here, so this can name an
    // interrupt that acknowledge would answer with 1023.
    const unsigned candidate = findCandidate();
    return candidate == lists.size() ? none : viewOf(lists[candidate], aliased);
}

std::uint32_t GICVirtualInterface::acknowledge(bool aliased, bool isDebugger)
{
    const unsigned candidate = findCandidate();
    if (!isSignalled(candidate))
        return none;
    std::uint32_t &list = lists[candidate];
    const std::uint32_t answer = viewOf(list, aliased);
    // A debugger's read must not disturb the guest, and an interrupt whose group the register
    // hides stays pending for the other register to take. In both cases nothing changes.
    if (!isDebugger && answer != none && answer != otherGroup) {
        // The priority counts as active apart from the list register, so it still holds back other
        // interrupts if the hypervisor rewrites that register. Level 10 sets 0x400.
        activePriorities |= 1u << priorityOf(list);
        list = (list & ~pending) | active;
        update();
    }
    return answer;
}

// --- Ends of interrupts

void GICVirtualInterface::end(std::uint32_t value, Ending how)
{
    if (idOf(value) >= endOfInterrupts)
        return;
    // Remembered before the bit is cleared, since complete counts an unmatched end only if there
    // was a priority to drop.
    const bool dropped = activePriorities != 0;
    if (!dropped)
        messages.log(GICSeverity::Error, guestControl & splitEnd ? "Write to GICV_EOIR: cpu%d No active interrupt found" : "cpu%d GICV_EOIR written but there is no active preemption level", core);
    // Clears the lowest set bit, which is the most urgent active level, whatever interrupt the
    // guest has named. With levels 2 and 4 active, 0x14 becomes 0x10; zero stays zero.
    activePriorities &= activePriorities - 1;
    // With splitEnd, this write only lowers the running priority. The interrupt stays active until
    // the guest writes the register at 0x1000.
    if (!(guestControl & splitEnd))
        complete(value, how, dropped);
    update();
}

std::string GICVirtualInterface::print(const std::vector<unsigned> &numbers) const
{
    std::string text;
    for (const unsigned number : numbers)
        text += (text.empty() ? "" : ", ") + printListRegister(number, lists[number]);
    return text;
}

// Reports ends that don't fit the active interrupts: mistakes of the guest or its hypervisor. They take effect all the same.
void GICVirtualInterface::reportCompletion(const std::vector<unsigned> &matching, std::uint32_t value, Ending how) const
{
    const unsigned id = idOf(value), sender = senderOf(value);
    const bool isSent = id < softwareInterrupts, isEnd = how != Ending::Deactivation;
    const char *const did = isEnd ? "(A)EOIed" : "deactivated";
    const auto isActive = [this](unsigned number) { return (lists[number] & active) != 0; };
    const auto report = [this](const std::string &text) { messages.tell(GICSeverity::Error, "cpu%u %s", core, text.c_str()); };

    // Finds the most urgent active list register, the lowest number among equals. It stays
    // lists.size() if none is active, and must not be printed then.
    unsigned top = static_cast<unsigned>(lists.size());
    for (unsigned number = 0; number < lists.size(); ++number)
        if (isActive(number) && (top == lists.size() || priorityOf(lists[number]) < priorityOf(lists[top])))
            top = number;

    // Returning here means that below at least one match is active, so top is a valid number from
    // there on.
    if (std::ranges::none_of(matching, isActive)) {
        if (isEnd && top != lists.size())
            report(std::string("(A)EOIed an interrupt ") + std::to_string(id) + " when no matching active (or active pending) LR exists.  The highest active list register is "
                   + print({top}) + ", candidate LR(s) are: " + print(matching));
        return;
    }
    for (const unsigned number : matching) {
        if (!isActive(number))
            continue;
        const std::uint32_t list = lists[number];
        const std::string start = "virtual machine is trying to EOI/DIR a list register " + print({number});
        if (list & isHardware && !isSent && physicalIdOf(list) < softwareInterrupts)
            report(start + " which is for a HW interrupt in the software generated interrupt range.  The effect is UNPREDICTABLE.\n");
        else if (list & isHardware && isSent)
            report(start + " but the LR is marked as HW but the virtual interrupt id " + std::to_string(id)
                   + " is in the range 0..15 which is for software-generated interrupts.  The effect is UNPREDICTABLE.\n");
        else if (!(list & isHardware) && isSent && senderOf(list) != sender)
            report(start + " which is for a non-HW interrupt, but the 'CpuID' field supplied in the operation (" + std::to_string(sender)
                   + ") doesn't match that stored in the list register.  The effect is UNPREDICTABLE.\n");
    }
    if (matching.size() > 1)
        report(std::string(did) + (isSent ? " an SGI virtual_cpu_id:" + std::to_string(sender) + ", virtual_interrupt_id:" : " an interrupt ") + std::to_string(id)
               + (isSent ? " and multiple matching list registers exist. " : " and multiple list registers exist. ")
               + "This implies that the hypervisor has setup the list registers incorrectly.\nThe LR(s) found are: " + print(matching));
    if (isEnd && std::ranges::find(matching, top) == matching.end())
        report("(A)EOIed an interrupt " + std::to_string(id) + " that isn't the highest active interrupt LR which is " + print({top})
               + ".  This is UNPREDICTABLE and implies that the guest OS is (A)EOIing interrupts out of order. The LR(s) found are: " + print(matching));
    for (const unsigned number : matching) {
        if (how == Ending::AliasedEnd && !(lists[number] & group1Bit))
            report("is trying to GICV_AEOI a Group0 interrupt in the virtual interface, this behaviour is UNPREDICTABLE.\n");
        if (!isActive(number))
            report("is trying to EOI an LR that is not ACTIVE (or PENDING+ACTIVE) " + print({number}));
    }
}

// Ends of interrupts that no list register has are counted in GICH_HCR: the hypervisor has stored these interrupts elsewhere.
void GICVirtualInterface::complete(std::uint32_t value, Ending how, bool isCounted)
{
    // Several list registers may hold the same number, though the hypervisor shouldn't do that.
    // All of them are collected, and each active one is ended.
    std::vector<unsigned> matching;
    for (unsigned number = 0; number < lists.size(); ++number)
        if (lists[number] & (pending | active) && idOf(lists[number]) == idOf(value))
            matching.push_back(number);
    if (messages.areWanted(GICSeverity::Error))
        reportCompletion(matching, value, how);

    bool found = false;
    for (const unsigned number : matching) {
        std::uint32_t &list = lists[number];
        if (!(list & active))
            continue;
        found = true;
        // The pending bit is left alone, so an interrupt that was pending and active becomes a
        // candidate again with the update below.
        list &= ~active;
        if (!(list & isHardware))
            continue;
        const unsigned physical = physicalIdOf(list);
        // The answer only chooses a message. The list register has lost its active state already,
        // even if the physical interrupt is refused.
        const Deactivated done = deactivatePhysical(physical);
        if (done == Deactivated::Refused)
            messages.tell(GICSeverity::Error, "virtual machine running on cpu%u asked to deactivate a virtual interrupt %u that corresponded to a physical interrupt id of %u, which is a Group 0 (secure) interrupt which is not allowed!\n"
                                              "This suggests the hypervisor has programmed the list registers incorrectly.\n", core, idOf(value), physical);
        else if (done == Deactivated::WasInactive)
            messages.tell(GICSeverity::Error, "virtual machine running on cpu%u asked to deactivate a virtual\ninterrupt %u that corresponded to a physical interrupt id of %u,\n"
                                              "which is not active (but is a group1 interrupt which is OK)!\nThis suggests the hypervisor either hasn't programmed the list\n"
                                              "registers correctly, or the hypervisor didn't set the GICC_CTLR.EOIModeNS correctly.\n", core, idOf(value), physical);
    }
    // A match that is merely pending isn't found in this sense, so its end is counted too. After
    // 31 the count wraps: 0xF8000001 becomes 1, with the enable bit intact.
    if (!found && isCounted)
        control += 1u << endCount;
    update();
}

// --- Registers

std::uint32_t GICVirtualInterface::readControl(unsigned offset) const
{
    // Both fields hold a number of bits less one, so 4 stands for five bits of priority and of
    // preemption. With four list registers, the whole word reads 0x90000003.
    constexpr std::uint32_t fiveBits = 4u << 29 | 4u << 26;
    // Bit 2 of the offset tells the register for list registers 0 to 31 from the one for 32 to 63.
    const auto half = [offset](std::uint64_t numbers) { return static_cast<std::uint32_t>(numbers >> (offset & 4 ? 32 : 0)); };
    switch (offset) {
    case 0x00:
        return control;
    case 0x04:
        return fiveBits | static_cast<std::uint32_t>(lists.size() - 1);
    case 0x08:
        // Packs the guest's state into one word, so that a hypervisor can save it and write it
        // back when it switches guests. The fields must stay where writeControl looks for them.
        return guestControl | binaryPoint[1] << 18 | binaryPoint[0] << 21 | priorityMask << 27;
    case 0x10:
        return maintenanceReasons();
    case 0x20:
    case 0x24:
        // Software interrupts that have ended and asked to be told. The bit stays until the
        // hypervisor rewrites the list register, and keeps up the maintenance interrupt meanwhile.
        return half(listsThat([](std::uint32_t list) { return !(list & (pending | active | isHardware)) && list & tellsEnd; }));
    case 0x30:
    case 0x34:
        // List registers free for reuse. Those with an end still to be told are left out, so a
        // register is never in both words.
        return half(listsThat([](std::uint32_t list) { return !(list & (pending | active)) && (list & isHardware || !(list & tellsEnd)); }));
    case 0xF0:
        return activePriorities;
    default:
        return offset >= 0x100 && offset < 0x100 + 4 * lists.size() ? lists[(offset - 0x100) / 4] : 0;
    }
}

void GICVirtualInterface::writeControl(unsigned offset, std::uint32_t value)
{
    // The count of ends in the top five bits and the enable bits in the lowest eight. The
    // hypervisor clears the count by writing it.
    constexpr std::uint32_t controlBits = 0xF80000FF;
    if (offset == 0x00) {
        control = value & controlBits;
    } else if (offset == 0x08) {
        guestControl = value & guestBits;
        // Values below the minimum are raised: zeros written here read back as 2 and 3.
        // isSignalled relies on that for its subtraction.
        binaryPoint = {std::max(field(value, 21, 3), smallestBinaryPoint), std::max(field(value, 18, 3), smallestBinaryPoint + 1)};
        priorityMask = field(value, 27, 5);
    } else if (offset == 0xF0) {
        activePriorities = value;
    } else if (offset >= 0x100) {
        writeList((offset - 0x100) / 4, value);
    } else if (offset < 0xF0 && offset != 0x04 && offset != 0x10 && offset != 0x20 && offset != 0x24 && offset != 0x30 && offset != 0x34) {
        messages.tell(GICSeverity::Warning, "cpu%u Tried to write to a non-existent or implementation defined hypervisor register at offset 0x%x", core, offset);
    }
    update();
}

// Warns of doubtful values but stores them nonetheless, some with bits taken out; only a register
// number out of range is turned away. The caller runs update afterwards.
void GICVirtualInterface::writeList(unsigned number, std::uint32_t value)
{
    constexpr auto warning = GICSeverity::Warning;
    if (number >= lists.size()) {
        messages.tell(warning, "cpu%u Tried to write to a non-existent list register GICH_LR%u, but\nwe only have %zu list registers.\n", core, number, lists.size());
        return;
    }
    if (value & reservedBits) {
        messages.tell(warning, "cpu%u wrote 0x%08x which has bits in the 'Reserved' field of the GICH_LR%u.  These will be ignored.\n", core, value, number);
        value &= ~reservedBits;
    }
    // Asks first whether the warning is wanted, to spare formatting the list register. The value
    // is captured by reference, so the text shows it as it is at the time of the call.
    const auto warnOfHardware = [&](const char *problem) {
        if (messages.areWanted(warning))
            messages.tell(warning, "cpu%u wrote to GICH_LR%u the value 0x%08x %s%s", core, number, value, printListRegister(number, value).c_str(), problem);
    };
    if (!(value & isHardware)) {
        if (value & reservedOfSoftware)
            messages.tell(warning, "cpu%u wrote 0x%08x which is a non-HW interrupt but has bits set in the reserved space of GICH_LR%u.  These will be ignored.\n", core, value, number);
    } else {
        if (physicalIdOf(value) >= style.interrupts) {
            warnOfHardware(" which is a HW interrupt but is for a physical id that doesn't exist.\n");
            // Keeps all bits outside the physical number, and of that number only those in the
            // mask. With a mask of 0xFF, 0x1A5 would become 0xA5. The check for Secure interrupts
            // below then asks about the shortened number.
            value &= ~(0x3FFu << 10) | style.physicalIdMask << 10;
        } else if (physicalIdOf(value) < softwareInterrupts) {
            warnOfHardware(" which is a HW interrupt in the range 0..15 which is UNPREDICTABLE.\n");
        }
        if (isSecure(physicalIdOf(value)))
            messages.tell(warning, "cpu%u wrote to GICH_LR%u the value 0x%08x indicated a physical interrupt id %u that is Group0 (secure)\nThis probably indicates an error by the hypervisor.\n",
                          core, number, value, physicalIdOf(value));
        if ((value & (pending | active)) == (pending | active) && idOf(value) >= softwareInterrupts && messages.areWanted(warning))
            messages.tell(warning, "cpu%u Writing %s indicated a hardware interrupt that is in the ActivePending state, and is not an SGI.  This contradicts the GIC specification.\n",
                          core, printListRegister(number, value).c_str());
    }
    lists[number] = value;
}

// Reads at 0x0C and 0x20 acknowledge an interrupt and so change state, unless a debugger makes
// them.
std::uint32_t GICVirtualInterface::readInterface(unsigned offset, bool isDebugger)
{
    switch (offset) {
    case 0x00:
        return guestControl;
    case 0x04:
        return priorityMask << priorityShift;
    case 0x08:
        return binaryPoint[0];
    case 0x0C:
        return acknowledge(false, isDebugger);
    case 0x14:
        // The running priority is the lowest set bit: with levels 3 and 7 active it reads 0x18.
        // When idle it is 0xFF, less urgent than any level.
        return activePriorities ? std::countr_zero(activePriorities) << priorityShift : 0xFF;
    case 0x18:
        return highestPending(false);
    case 0x1C:
        return binaryPoint[1];
    case 0x20:
        return acknowledge(true, isDebugger);
    case 0x28:
        return highestPending(true);
    case 0xD0:
        return activePriorities;
    case 0xFC:
        return style.interfaceId;
    default:
        if (offset >= 0x40 && offset < 0xCC)
            messages.tell(GICSeverity::Warning, "Access to implementation-defined region of the virtual machine interface, returning 0\n");
        return 0;
    }
}

void GICVirtualInterface::writeInterface(unsigned offset, std::uint32_t value)
{
    switch (offset) {
    case 0x00:
        guestControl = value & guestBits;
        break;
    case 0x04:
        // The low three bits are lost: 0x57 is stored as 10 and reads back as 0x50.
        priorityMask = field(value, priorityShift, 5);
        break;
    case 0x08:
        binaryPoint[0] = std::max(value & 7, smallestBinaryPoint);
        break;
    case 0x10:
        end(value, Ending::End);
        // Returns without the update below, as end does its own.
        return;
    case 0x24:
        end(value, Ending::AliasedEnd);
        return;
    case 0x1C:
        binaryPoint[1] = std::max(value & 7, smallestBinaryPoint + 1);
        break;
    case 0xD0:
        activePriorities = value;
        break;
    case 0x1000:
        if (idOf(value) >= endOfInterrupts)
            return;
        // Passes true, since the priority was dropped by an earlier write: an interrupt that no
        // list register holds as active is always counted here.
        if (guestControl & splitEnd)
            complete(value, Ending::Deactivation, true);
        else if (messages.areWanted(GICSeverity::Error))
            messages.tell(GICSeverity::Error, "cpu%u write to the GICV_DIR register %s but  GICV_CTLR.EOIMode is zero and so this is UNPREDICTABLE\n", core, printGuestRegister(offset, value).c_str());
        return;
    default:
        return;
    }
    update();
}
