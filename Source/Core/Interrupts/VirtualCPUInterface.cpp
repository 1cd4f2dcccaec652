#include "Core/Interrupts/VirtualCPUInterface.h"

#include "Core/Interrupts/CPUInterface.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"

#include <algorithm>

namespace GICv3 {

namespace {

// A list register: an interrupt, and how far the guest is with it. Without a physical one behind it, the bit that would
// be its number's tenth asks for a maintenance interrupt at the end.
constexpr std::uint64_t pending = 1ull << 62, activeState = 1ull << 63, hardware = 1ull << 61, tellEnd = 1ull << 41;
constexpr std::uint32_t idOf(std::uint64_t list) { return static_cast<std::uint32_t>(list); }
constexpr std::uint32_t physicalIdOf(std::uint64_t list) { return list >> 32 & 0x1FFF; }
constexpr std::uint8_t priorityOf(std::uint64_t list) { return static_cast<std::uint8_t>(list >> 48); }
constexpr unsigned groupOf(std::uint64_t list) { return list >> 60 & 1; }
constexpr bool isPending(std::uint64_t list) { return (list & (pending | activeState)) == pending; }
constexpr bool isFree(std::uint64_t list) { return !(list & (pending | activeState)); }

// ICH_HCR_EL2, whose lowest bits say what the maintenance interrupt is for
enum Control : unsigned { Enable = 0, Underflow, EntryNotPresent, NothingPending, Group0On, Group0Off, Group1On, Group1Off };
constexpr std::uint32_t unlistedEnd = 1u << 27, unlistedEnds = 31u << 27; // the guest has ended interrupts without a list register
constexpr std::uint32_t implementedControl = 0xF8001CFF, deactivationTrap = 1 << 14;

// ICH_VMCR_EL2; the first two bits switch the groups on
constexpr std::uint32_t fiqForGroup0 = 1 << 3, commonBinaryPoint = 1 << 4, separateDeactivation = 1 << 9;
constexpr unsigned binaryPoint1 = 18, binaryPoint0 = 21, priorityMask = 24;

}

VirtualCPUInterface::VirtualCPUInterface(const kq::ParameterMap &parameters, CoreStateRuvel &core, CPUInterface &physical)
    : core(core)
    , physical(physical)
    , listCount(std::clamp(parameters.getUint32("LR-count"), 1u, maxLists))
    , priorityBits(std::clamp(parameters.getUint32("virtual-priority-bits"), 4u, 8u))
    , lowestBinaryPoint(parameters.getUint32("VBPR-min"))
    , longIds(parameters.getUint32("virtual-ID-bits") == 24)
    , hasDeactivationTrap(parameters.getBool("dir-trap-support"))
    , active(lowestBinaryPoint + 1)
{
}

void VirtualCPUInterface::reset()
{
    lists = {};
    control = 0;
    setGuestControl(0);
    active.reset();
    update();
}

// --- Choosing

unsigned VirtualCPUInterface::findCandidate() const
{
    unsigned best = listCount;
    for (unsigned i = 0; i < listCount; ++i)
        if (isPending(lists[i]) && readICV_IGRPEN(groupOf(lists[i])) && (best == listCount || priorityOf(lists[i]) < priorityOf(lists[best])))
            best = i;
    return best;
}

unsigned VirtualCPUInterface::preemptionLevel(unsigned priority, unsigned group) const
{
    if (group == 0 || guestControl & commonBinaryPoint)
        return priority >> ((guestControl >> binaryPoint0 & 7) + 1);
    return priority >> ((guestControl >> binaryPoint1 & 7) + !physical.isNonSecureBank());
}

bool VirtualCPUInterface::isSignalled(unsigned candidate) const
{
    if (candidate == listCount || !(control & 1 << Enable))
        return false;
    const unsigned priority = priorityOf(lists[candidate]), group = groupOf(lists[candidate]);
    return priority < readICV_PMR() && (active.isIdle() || preemptionLevel(priority, group) < preemptionLevel(active.running(), group));
}

void VirtualCPUInterface::update()
{
    const unsigned candidate = findCandidate();
    const bool signalled = isSignalled(candidate);
    physical.drive(CoreSignal::VirtualIrq, irq, signalled && groupOf(lists[candidate]) == 1);
    physical.drive(CoreSignal::VirtualFiq, fiq, signalled && groupOf(lists[candidate]) == 0);
    const bool needed = control & 1 << Enable && readICH_MISR();
    if (maintenance != needed)
        physical.maintenance.drive(maintenance = needed);
}

// --- The hypervisor's registers

template <class Matches>
std::uint32_t VirtualCPUInterface::listsThat(Matches matches) const
{
    std::uint32_t value = 0;
    for (unsigned i = 0; i < listCount; ++i)
        value |= std::uint32_t{matches(lists[i])} << i;
    return value;
}

std::uint32_t VirtualCPUInterface::readICH_EISR() const
{
    return listsThat([](std::uint64_t list) { return isFree(list) && !(list & hardware) && list & tellEnd; });
}

std::uint32_t VirtualCPUInterface::readICH_ELRSR() const
{
    return listsThat([](std::uint64_t list) { return isFree(list) && (list & hardware || !(list & tellEnd)); });
}

std::uint32_t VirtualCPUInterface::readICH_MISR() const
{
    const std::uint32_t used = listsThat([](std::uint64_t list) { return !isFree(list); });
    const bool conditions[] = {
        readICH_EISR() != 0,
        (used & (used - 1)) == 0, // at most one
        (control & unlistedEnds) != 0,
        listsThat(isPending) == 0,
        readICV_IGRPEN(0) != 0,
        readICV_IGRPEN(0) == 0,
        readICV_IGRPEN(1) != 0,
        readICV_IGRPEN(1) == 0,
    };
    std::uint32_t value = 0;
    for (unsigned bit = 0; bit < std::size(conditions); ++bit)
        value |= std::uint32_t{conditions[bit]} << bit;
    return value & (control | 1); // ends are always told
}

void VirtualCPUInterface::writeICH_HCR(std::uint32_t value)
{
    control = value & (implementedControl | (hasDeactivationTrap ? deactivationTrap : 0));
    update();
}

std::uint32_t VirtualCPUInterface::readICH_VTR() const
{
    constexpr std::uint32_t noDirectInjection = 1 << 20;
    return (listCount - 1) | hasDeactivationTrap << 19 | noDirectInjection | physical.hasAffinity3() << 21 | longIds << 23
           | (6 - lowestBinaryPoint) << 26 | (priorityBits - 1) << 29;
}

void VirtualCPUInterface::writeICH_APR(std::uint32_t value, unsigned group, unsigned index)
{
    active.write(value, group ? Group::NonSecureOne : Group::Zero, index);
    update();
}

void VirtualCPUInterface::writeICH_LR(std::uint64_t value, unsigned index)
{
    const std::uint64_t implementedId = longIds ? 0xFFFFFF : 0xFFFF, implementedPriority = 0xFF << (8 - priorityBits) & 0xFF;
    lists[index] = value & (0xF00003FFull << 32 | implementedPriority << 48 | implementedId);
    update();
}

// Guests use system registers, which have no common acknowledgement and always signal group 0 as FIQ.
void VirtualCPUInterface::setGuestControl(std::uint32_t value)
{
    const auto atLeast = [&value](unsigned field, unsigned lowest) {
        const unsigned point = std::max(value >> field & 7, lowest);
        value = (value & ~(7u << field)) | point << field;
    };
    const std::uint32_t implementedMask = 0xFF << (8 - priorityBits) & 0xFF;
    value = (value & (implementedMask << priorityMask | 0xFC0213)) | fiqForGroup0;
    atLeast(binaryPoint0, lowestBinaryPoint);
    const bool isSecureGuest = core.features.hasSecureEL2 && !physical.isNonSecureBank();
    atLeast(binaryPoint1, std::min(lowestBinaryPoint + !isSecureGuest, 7u));
    guestControl = value;
}

void VirtualCPUInterface::writeICH_VMCR(std::uint32_t value)
{
    setGuestControl(value);
    update();
}

// --- The guest's registers

std::uint32_t VirtualCPUInterface::peekICV_IAR(unsigned group) const
{
    return isSignalled(findCandidate()) ? readICV_HPPIR(group) : none;
}

std::uint32_t VirtualCPUInterface::readICV_IAR(unsigned group)
{
    const std::uint32_t id = peekICV_IAR(group);
    if (id == none)
        return none;
    std::uint64_t &list = lists[findCandidate()];
    list = (list & ~pending) | activeState;
    active.activate(group ? Group::NonSecureOne : Group::Zero, priorityOf(list));
    update();
    return id;
}

std::uint32_t VirtualCPUInterface::readICV_HPPIR(unsigned group) const
{
    const unsigned candidate = findCandidate();
    return candidate != listCount && groupOf(lists[candidate]) == group ? idOf(lists[candidate]) : none;
}

void VirtualCPUInterface::deactivate(unsigned list)
{
    lists[list] &= ~activeState;
    if (lists[list] & hardware)
        physical.deactivateForGuest(physicalIdOf(lists[list]));
}

// The hypervisor is told of ends that it has to see to itself.
void VirtualCPUInterface::countUnlisted(std::uint32_t id)
{
    if (id < firstMessage)
        control = (control & ~unlistedEnds) | ((control + unlistedEnd) & unlistedEnds);
}

void VirtualCPUInterface::writeICV_EOIR(std::uint32_t id, unsigned group)
{
    if (isSpecial(id))
        return;
    const std::uint8_t ended = active.running();
    const bool dropped = active.drop({.group0 = true, .nonSecureGroup1 = true});
    const bool deactivates = !(guestControl & separateDeactivation);
    unsigned found = listCount;
    for (unsigned i = 0; i < listCount; ++i)
        if (lists[i] & activeState && idOf(lists[i]) == id && groupOf(lists[i]) == group && (found == listCount || priorityOf(lists[i]) < priorityOf(lists[found])))
            found = i;
    if (found != listCount) {
        const bool inOrder = preemptionLevel(priorityOf(lists[found]), group) == preemptionLevel(ended, group);
        if (inOrder && (deactivates || id >= firstMessage))
            deactivate(found);
    } else if (dropped && deactivates) {
        countUnlisted(id);
    }
    update();
}

void VirtualCPUInterface::writeICV_DIR(std::uint32_t id)
{
    if (!(guestControl & separateDeactivation) || isSpecial(id) || id >= firstMessage)
        return;
    bool found = false;
    for (unsigned i = 0; i < listCount; ++i)
        if (lists[i] & activeState && idOf(lists[i]) == id) {
            deactivate(i);
            found = true;
        }
    if (!found)
        countUnlisted(id);
    update();
}

std::uint32_t VirtualCPUInterface::readICV_BPR(unsigned group) const
{
    const std::uint32_t point0 = guestControl >> binaryPoint0 & 7;
    if (group == 0)
        return point0;
    return guestControl & commonBinaryPoint ? std::min(point0 + physical.isNonSecureBank(), 7u) : guestControl >> binaryPoint1 & 7;
}

void VirtualCPUInterface::writeICV_BPR(std::uint32_t value, unsigned group)
{
    const bool isCommon = group == 1 && guestControl & commonBinaryPoint;
    if (isCommon && physical.isNonSecureBank())
        return;
    const unsigned field = group == 0 || isCommon ? binaryPoint0 : binaryPoint1;
    writeICH_VMCR((guestControl & ~(7u << field)) | (value & 7) << field);
}

void VirtualCPUInterface::writeICV_PMR(std::uint32_t value)
{
    writeICH_VMCR((guestControl & ~(0xFFu << priorityMask)) | value << priorityMask);
}

void VirtualCPUInterface::writeICV_IGRPEN(std::uint32_t value, unsigned group)
{
    writeICH_VMCR((guestControl & ~(1u << group)) | (value & 1) << group);
}

std::uint32_t VirtualCPUInterface::readICV_CTLR() const
{
    const bool isCommon = guestControl & commonBinaryPoint, isSeparate = guestControl & separateDeactivation;
    return isCommon | isSeparate << 1 | (priorityBits - 1) << 8 | longIds << 11
           | physical.hasAffinity3() << 15 | physical.hasRangeSelector() << 18;
}

void VirtualCPUInterface::writeICV_CTLR(std::uint32_t value)
{
    writeICH_VMCR((guestControl & ~(commonBinaryPoint | separateDeactivation)) | (value & 1 ? commonBinaryPoint : 0)
                  | (value & 2 ? separateDeactivation : 0));
}

}
