#include "VGIC/GICVirtualInterface.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::uint32_t field(std::uint32_t value, unsigned low, unsigned width)
{
    return value >> low & ((1u << width) - 1);
}

// List registers
constexpr std::uint32_t pending = 1u << 28, active = 1u << 29, group1Bit = 1u << 30, isHardware = 1u << 31;
constexpr std::uint32_t tellsEnd = 1u << 19;

unsigned idOf(std::uint32_t list)
{
    return field(list, 0, 10);
}
unsigned priorityOf(std::uint32_t list)
{
    return field(list, 23, 5);
}

// GICH_HCR
constexpr std::uint32_t enabled = 1 << 0;
constexpr unsigned endCount = 27;

// GICV_CTLR
constexpr std::uint32_t acknowledgesAll = 1 << 2, group0IsFiq = 1 << 3, commonBinaryPoint = 1 << 4, splitEnd = 1 << 9, guestBits = 0x21F;

constexpr unsigned smallestBinaryPoint = 2, priorityShift = 3;

}

void GICVirtualInterface::reset()
{
    lists = {};
    control = guestControl = activePriorities = 0;
    priorityMask = 0;
    binaryPoint = {smallestBinaryPoint, smallestBinaryPoint + 1};
    update();
}

// --- The guest's interrupts

unsigned GICVirtualInterface::findCandidate() const
{
    unsigned best = listRegisters;
    for (unsigned index = 0; index < listRegisters; ++index) {
        const std::uint32_t list = lists[index];
        const bool isEnabled = guestControl >> static_cast<bool>(list & group1Bit) & 1;
        if ((list & (pending | active)) == pending && isEnabled && (best == listRegisters || priorityOf(list) <= priorityOf(lists[best])))
            best = index;
    }
    return best;
}

bool GICVirtualInterface::isSignalled(unsigned candidate) const
{
    if (candidate == listRegisters || !(control & enabled) || priorityOf(lists[candidate]) >= priorityMask)
        return false;
    const bool ownPoint = lists[candidate] & group1Bit && !(guestControl & commonBinaryPoint);
    const unsigned ignored = (ownPoint ? binaryPoint[1] : binaryPoint[0] + 1) - priorityShift;
    return !activePriorities || priorityOf(lists[candidate]) >> ignored < static_cast<unsigned>(std::countr_zero(activePriorities)) >> ignored;
}

template <class Matches>
std::uint32_t GICVirtualInterface::listsThat(Matches matches) const
{
    std::uint32_t found = 0;
    for (unsigned index = 0; index < listRegisters; ++index)
        found |= static_cast<std::uint32_t>(matches(lists[index])) << index;
    return found;
}

std::uint32_t GICVirtualInterface::maintenanceReasons() const
{
    const auto used = std::popcount(listsThat([](std::uint32_t list) { return (list & (pending | active)) != 0; }));
    const bool group0 = guestControl & 1, group1 = guestControl & 2;
    // In the order of the enable bits of GICH_HCR, which begin with that of the second
    const bool reasons[] = {readControl(0x20) != 0, used <= 1, field(control, endCount, 5) != 0,
                            listsThat([](std::uint32_t list) { return (list & (pending | active)) == pending; }) == 0,
                            group0, !group0, group1, !group1};
    std::uint32_t word = reasons[0];
    for (unsigned reason = 1; reason < std::size(reasons); ++reason)
        word |= static_cast<std::uint32_t>(reasons[reason] && control >> reason & 1) << reason;
    return word;
}

void GICVirtualInterface::update()
{
    const unsigned candidate = findCandidate();
    const bool signalled = isSignalled(candidate);
    const bool asFiq = signalled && !(lists[candidate] & group1Bit) && guestControl & group0IsFiq;
    const Outputs now{signalled && !asFiq, asFiq, control & enabled && maintenanceReasons() != 0};
    if (now == outputs)
        return;
    outputs = now;
    drive(now);
}

// What software reads for a list register, for one of the other group if it asks for that one only.
std::uint32_t GICVirtualInterface::viewOf(std::uint32_t list, bool aliased) const
{
    const bool group1 = list & group1Bit;
    if (aliased ? !group1 : group1 && !(guestControl & acknowledgesAll))
        return aliased ? none : otherGroup;
    return list & isHardware ? idOf(list) : field(list, 0, 13); // with the sender
}

std::uint32_t GICVirtualInterface::highestPending(bool aliased) const
{
    const unsigned candidate = findCandidate();
    return candidate == listRegisters ? none : viewOf(lists[candidate], aliased);
}

std::uint32_t GICVirtualInterface::acknowledge(bool aliased, bool isDebugger)
{
    const unsigned candidate = findCandidate();
    if (!isSignalled(candidate))
        return none;
    std::uint32_t &list = lists[candidate];
    const std::uint32_t answer = viewOf(list, aliased);
    if (!isDebugger && answer != none && answer != otherGroup) {
        activePriorities |= 1u << priorityOf(list);
        list = (list & ~pending) | active;
        update();
    }
    return answer;
}

void GICVirtualInterface::end(std::uint32_t value)
{
    const unsigned id = value & 0x3FF;
    if (id >= endOfInterrupts)
        return;
    const bool dropped = activePriorities != 0;
    activePriorities &= activePriorities - 1;
    if (!(guestControl & splitEnd))
        deactivate(id, dropped);
    update();
}

// Ends nobody knows of are counted: the hypervisor keeps the interrupt elsewhere.
void GICVirtualInterface::deactivate(unsigned id, bool isCounted)
{
    bool found = false;
    for (std::uint32_t &list : lists) {
        if (!(list & active) || idOf(list) != id)
            continue;
        found = true;
        list &= ~active;
        if (list & isHardware)
            deactivatePhysical(field(list, 10, 10));
    }
    if (!found && isCounted)
        control += 1u << endCount;
    update();
}

// --- Registers

std::uint32_t GICVirtualInterface::readControl(unsigned offset) const
{
    constexpr std::uint32_t fiveBits = 4u << 29 | 4u << 26;
    switch (offset) {
    case 0x00:
        return control;
    case 0x04:
        return fiveBits | (listRegisters - 1);
    case 0x08:
        return guestControl | binaryPoint[1] << 18 | binaryPoint[0] << 21 | priorityMask << 27;
    case 0x10:
        return maintenanceReasons();
    case 0x20:
        return listsThat([](std::uint32_t list) { return !(list & (pending | active | isHardware)) && list & tellsEnd; });
    case 0x30:
        return listsThat([](std::uint32_t list) { return !(list & (pending | active)) && (list & isHardware || !(list & tellsEnd)); });
    case 0xF0:
        return activePriorities;
    default:
        return offset >= 0x100 && offset < 0x100 + 4 * listRegisters ? lists[(offset - 0x100) / 4] : 0;
    }
}

void GICVirtualInterface::writeControl(unsigned offset, std::uint32_t value)
{
    constexpr std::uint32_t controlBits = 0xF80000FF;
    if (offset == 0x00) {
        control = value & controlBits;
    } else if (offset == 0x08) {
        guestControl = value & guestBits;
        binaryPoint = {std::max(field(value, 21, 3), smallestBinaryPoint), std::max(field(value, 18, 3), smallestBinaryPoint + 1)};
        priorityMask = field(value, 27, 5);
    } else if (offset == 0xF0) {
        activePriorities = value;
    } else if (offset >= 0x100 && offset < 0x100 + 4 * listRegisters) {
        lists[(offset - 0x100) / 4] = value;
    }
    update();
}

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
        return 0x39010000;
    default:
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
        priorityMask = field(value, priorityShift, 5);
        break;
    case 0x08:
        binaryPoint[0] = std::max(value & 7, smallestBinaryPoint);
        break;
    case 0x10:
    case 0x24:
        end(value);
        return;
    case 0x1C:
        binaryPoint[1] = std::max(value & 7, smallestBinaryPoint + 1);
        break;
    case 0xD0:
        activePriorities = value;
        break;
    case 0x1000:
        if (guestControl & splitEnd && (value & 0x3FF) < endOfInterrupts)
            deactivate(value & 0x3FF, true);
        return;
    default:
        return;
    }
    update();
}
