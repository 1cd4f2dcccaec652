/*
 * Serves the memory-mapped registers of the interface: a table ties each offset to a reader and a
 * writer, and accessPage picks the page, decides whether it answers at all, and passes the access
 * to that page's frame. The handlers hold no state of their own; they translate between the
 * register layout and the enables, banks, bypasses and active priorities of the interface. Many of
 * them give a different view to restricted (Non-secure) accesses than to others, so the accessor
 * travels with each call. Writers change the state first and request its effects last.
 */
#include "Core/Interrupts/CPUInterface.h"

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"

#include <algorithm>
#include <bit>

// The GICC registers of a core's interrupt interface: software for version 2 of the interrupt controller finds them in memory.
// The tables for the pages of hypervisors (GICH) and guests (GICV) are in VirtualCPUInterface.cpp.

namespace GICv3 {

namespace {

// GICC_CTLR, as Secure software sees it
enum ControlBits : std::uint32_t {
    group0Enable = 1 << 0,
    group1Enable = 1 << 1,
    // While set, viewOfPage shows unrestricted readers the IDs of Non-secure group 1 too, and
    // GICC_EOIR may end those interrupts.
    acknowledgeAll = 1 << 2,
    fiqEnable = 1 << 3,
    commonPoint = 1 << 4,
    // Serves as a factor as well: multiplying by it (32) moves the four bypass bits to bits 5 to
    // 8, and dividing by it brings them back down to bit 0.
    fiqBypassDisable0 = 1 << 5, // followed by the bits for the IRQ bypass, and for both bypasses of group 1
    // In the Non-secure view, this same bit holds the mode of the Non-secure bank instead.
    secureEndMode = 1 << 9,
    nonSecureEndMode = 1 << 10,
};

constexpr unsigned bitOf(std::uint32_t mask, bool value) { return value ? mask : 0; }

}

// The table is static and shared by all interfaces, so handlers get the interface as an argument.
// A null reader or writer marks a register that goes one way only.
std::span<const qx::FrameRow<CPUInterface>> CPUInterface::registerRows()
{
    using I = CPUInterface;
    using Access = qx::RegisterAccess;
    using enum qx::Merging;
    constexpr auto version3 = [](const I &i, unsigned) { return !i.isVersion2; };
    // Registers by which Secure software accesses the Non-secure copies
    constexpr auto isAliasOpen = [](const I &i, const Access &access) { return !i.isVersion2 || !i.isRestricted(access); };
    // Without EL3, software sees all priorities, even if its accesses are restricted to Non-secure interrupts.
    constexpr auto isWhole = [](const I &i, const Access &access) { return !i.seesHalf(access); };
    // Static, so that the lambdas in the static table can call it without a capture. Whoever sees
    // half of the priorities reaches the Non-secure ones through GICC_APR, and others reach those
    // of group 0.
    static constexpr auto group = [](const I &i, const Access &access) { return i.seesHalf(access) ? Group::NonSecureOne : Group::Zero; };
    // Reading GICC_IAR or GICC_AIAR acknowledges an interrupt, so a debugger's read passes takes
    // as false. The alias rows pass a fixed true where the plain rows ask isRestricted, which
    // gives an unrestricted reader the Non-secure view.
    static constexpr qx::FrameRow<I> rows[] = {
        {0x0000, "GICC_CTLR", qx::get<&I::readControl>, qx::set<&I::writeControl>},
        {0x0004, "GICC_PMR", [](I &i, const Access &access) -> std::uint64_t { return seenPriority(i.priorityMask, i.seesHalf(access)); },
         [](I &i, std::uint64_t value, const Access &access) { i.setPriorityMask(static_cast<std::uint32_t>(value), i.seesHalf(access), "GICC_PMR"); }},
        {0x0008, "GICC_BPR", qx::get<&I::readBinaryPoint>, qx::set<&I::writeBinaryPoint>},
        {0x000C, "GICC_IAR", [](I &i, const Access &access) -> std::uint64_t { return i.acknowledgeFromPage(i.isRestricted(access), !access.isDebugger); }, nullptr},
        {0x0010, "GICC_EOIR", nullptr, [](I &i, std::uint64_t id, const Access &access) { i.endFromPage(static_cast<std::uint32_t>(id), access, false); }, {.merging = Zero}},
        {0x0014, "GICC_RPR", qx::get<&I::readRunningPriority>, nullptr},
        {0x0018, "GICC_HPPIR", [](I &i, const Access &access) -> std::uint64_t { return i.viewOfPage(i.isRestricted(access)); }, nullptr},
        {0x001C, "GICC_ABPR", [](I &i, const Access &) -> std::uint64_t { return i.banks[true].binaryPoint1; },
         qx::set<&I::writeAliasedBinaryPoint>, {.isOpen = isAliasOpen}},
        {0x0020, "GICC_AIAR", [](I &i, const Access &access) -> std::uint64_t { return i.acknowledgeFromPage(true, !access.isDebugger); }, nullptr, {.isOpen = isAliasOpen}},
        {0x0024, "GICC_AEOIR", nullptr, [](I &i, std::uint64_t id, const Access &access) { i.endFromPage(static_cast<std::uint32_t>(id), access, true); },
         {.merging = Zero, .isOpen = isAliasOpen}},
        {0x0028, "GICC_AHPPIR", [](I &i, const Access &) -> std::uint64_t { return i.viewOfPage(true); }, nullptr, {.isOpen = isAliasOpen}},
        {0x002C, "GICC_STATUSR", [](I &i, const Access &access) -> std::uint64_t { return i.accesses.status.read(access); },
         [](I &i, std::uint64_t ones, const Access &access) { i.accesses.status.clear(static_cast<std::uint32_t>(ones), access); }, {.merging = Zero, .exists = version3}},
        {0x00D0, "GICC_APR#", [](I &i, const Access &access) -> std::uint64_t { return i.active.read(group(i, access), access.index, i.seesHalf(access)); },
         [](I &i, std::uint64_t value, const Access &access) { i.writePriorities(static_cast<std::uint32_t>(value), group(i, access), access.index, i.seesHalf(access), false); }, {.count = 4}},
        {0x00E0, "GICC_NSAPR#", [](I &i, const Access &access) -> std::uint64_t { return i.active.read(Group::NonSecureOne, access.index); },
         [](I &i, std::uint64_t value, const Access &access) { i.writePriorities(static_cast<std::uint32_t>(value), Group::NonSecureOne, access.index, false, true); }, {.count = 4, .isOpen = isWhole}},
        {0x00FC, "GICC_IIDR", qx::get<&I::identification>, nullptr},
        {0x1000, "GICC_DIR", nullptr, [](I &i, std::uint64_t id, const Access &access) { i.deactivateFromPage(static_cast<std::uint32_t>(id), access); }, {.merging = Zero}},
    };
    return rows;
}

bool CPUInterface::accessPage(Page page, PageAccess &pageAccess, const qx::RegisterAccess &accessor)
{
    // Each page depends on the level that would use it: the core's own page is off only if EL3 and
    // the Secure bank both use system registers, while the others follow Non-secure EL2 and EL1.
    const bool usesRegisters = page == Page::Own          ? systemRegistersEL3 && banks[false].usesSystemRegisters
                               : page == Page::Hypervisor ? usesSystemRegisters(2, true)
                                                          : usesSystemRegisters(1, true);
    // The values of pagesInUse that matter once system registers are in use: a refused access
    // returns false, while an ignored one succeeds, with reads giving 0 and writes dropped. With
    // other values the page keeps working, as it does for a debugger in each case.
    constexpr unsigned refused = 1, ignored = 2;
    if (usesRegisters && !accessor.isDebugger && pagesInUse == refused)
        return false;
    if (usesRegisters && !accessor.isDebugger && pagesInUse == ignored) {
        if (!pageAccess.isWrite)
            pageAccess.value = 0;
        return true;
    }
    // Lives until the function returns, so it spans all changes that the handlers make below.
    const UpdateWatch watch(*this);
    const auto access = [&](auto &frame) {
        // Notes the name before the write takes place, and only if the write starts exactly at a
        // register's offset. GICC_CTLR gets a suffix because its bits differ between the two
        // views.
        if (isWatched && pageAccess.isWrite)
            frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) {
                if (reg.offset == pageAccess.offset)
                    ownWrites.push_back(reg.name() + (reg.name() == "GICC_CTLR" ? isRestricted(accessor) ? "_NS" : "_S" : ""));
            });
        return pageAccess.isWrite ? frame.write(pageAccess.offset, pageAccess.bytes, pageAccess.value, accessor)
                                  : frame.read(pageAccess.offset, pageAccess.bytes, pageAccess.value, accessor);
    };
    return page == Page::Own ? access(registers) : page == Page::Hypervisor ? access(guest.hypervisorPage) : access(guest.page);
}

void CPUInterface::forEachRegister(Page page, const std::function<void(const qx::FrameRegister &)> &visit) const
{
    // With fixed switches nothing is listed; the guest's page has a flag of its own.
    if (page == Page::Guest ? hasFixedGuestSwitch : hasFixedSwitches)
        return;
    const auto list = [&](const auto &frame) { frame.forEachRegister([&](const char *, const qx::FrameRegister &reg) { visit(reg); }); };
    page == Page::Own ? list(registers) : page == Page::Hypervisor ? list(guest.hypervisorPage) : list(guest.page);
}

std::uint32_t CPUInterface::readControl(const qx::RegisterAccess &accessor) const
{
    std::uint32_t bypasses = 0;
    // Each group takes two bits, FIQ below IRQ, and a bypass disabled for all groups shows up in
    // both. If only the IRQ bypass of group 1 is disabled, the result is 2 << 2 = 8: bit 8 in the
    // Secure view (8 * 32), but bit 6 in the Non-secure one (2 * 32).
    for (unsigned group = 0; group < 2; ++group)
        bypasses |= ((fiqBypass.isDisabled || fiqBypass.isDisabledFor[group]) | (irqBypass.isDisabled || irqBypass.isDisabledFor[group]) << 1) << 2 * group;
    const bool isNonSecureSplit = banks[true].endMode != DeactivatesToo;
    if (isRestricted(accessor)) // Non-secure software finds the fields of group 1 in the places of group 0
        return enabled.nonSecureGroup1 | (bypasses >> 2) * fiqBypassDisable0 | bitOf(secureEndMode, isNonSecureSplit);
    return bitOf(group0Enable, enabled.group0) | bitOf(group1Enable, enabled.nonSecureGroup1) | bitOf(acknowledgeAll, acknowledgesAll)
           | bitOf(fiqEnable, fiqEnabled) | bitOf(commonPoint, banks[true].commonBinaryPoint) | bypasses * fiqBypassDisable0
           | bitOf(secureEndMode, banks[false].endMode != DeactivatesToo) | bitOf(nonSecureEndMode, isNonSecureSplit);
}

void CPUInterface::writeControl(std::uint32_t value, const qx::RegisterAccess &accessor)
{
    const auto modeOf = [&](std::uint32_t bit) { return value & bit ? DropsPriorityOnly : DeactivatesToo; };
    // heedsRegister: while ICC_SRE disables a bypass for all groups, its bits can't be changed here.
    const auto setBypasses = [&](unsigned group, unsigned bits, bool heedsRegister = true) {
        // While ICC_SRE disables the bypass, the stored bit is kept, so it counts again once that
        // is lifted.
        if (!fiqBypass.isDisabled || !heedsRegister)
            fiqBypass.isDisabledFor[group] = bits & 1;
        if (!irqBypass.isDisabled || !heedsRegister)
            irqBypass.isDisabledFor[group] = bits >> 1 & 1;
    };
    if (isRestricted(accessor)) {
        enabled.nonSecureGroup1 = value & 1;
        banks[true].endMode = modeOf(secureEndMode);
        setBypasses(1, value / fiqBypassDisable0);
    } else if (isVersion2 && isLocked) {
        enabled.nonSecureGroup1 = value & group1Enable;
        banks[true].endMode = modeOf(nonSecureEndMode);
        setBypasses(1, value / fiqBypassDisable0 >> 2);
    } else {
        enabled.group0 = value & group0Enable;
        enabled.nonSecureGroup1 = value & group1Enable;
        // Version 3 has no such mode, so there the bit never sticks.
        acknowledgesAll = isVersion2 && value & acknowledgeAll;
        // Where FIQs are fixed on, writing 0 leaves them on.
        fiqEnabled = hasFixedFiqEnable || value & fiqEnable;
        banks[true].commonBinaryPoint = value & commonPoint;
        banks[false].endMode = modeOf(secureEndMode);
        // Without security, bit 10 is not heeded and the mode of the Non-secure bank stays as it
        // was.
        if (hasSecurity())
            banks[true].endMode = modeOf(nonSecureEndMode);
        // The shift brings the group's pair to the bottom, and setBypasses looks at no higher
        // bits. For 0x180, 0x180 / 32 = 12: group 1 gets 12 >> 2 = 3, both bypasses disabled, and
        // group 0 gets 12, whose low two bits are clear.
        for (unsigned group = 0; group < 2; ++group)
            setBypasses(group, value / fiqBypassDisable0 >> 2 * group, systemRegistersEL3);
    }
    causeEffects(Signals | Enables);
}

std::uint32_t CPUInterface::readBinaryPoint(const qx::RegisterAccess &accessor) const
{
    if (!isRestricted(accessor))
        return binaryPoint0;
    // With a common binary point, the Non-secure value is derived: one more than that of group 0,
    // at most 7. So 3 reads as 4, and 7 as 7.
    return banks[true].commonBinaryPoint ? std::min(binaryPoint0 + 1, 7u) : banks[true].binaryPoint1;
}

void CPUInterface::writeBinaryPoint(std::uint32_t value, const qx::RegisterAccess &accessor)
{
    // Values below the lowest supported one are raised to it: with a lowest of 2, writing 0 stores
    // 2.
    if (!isRestricted(accessor))
        binaryPoint0 = std::max(value & 7, lowestBinaryPoint);
    else if (!banks[true].commonBinaryPoint)
        writeAliasedBinaryPoint(value);
    else
        traces.fire(InterfaceEvent::WriteIgnored, value, "GICC_BPR");
    causeEffects(Signals);
}

void CPUInterface::writeAliasedBinaryPoint(std::uint32_t value)
{
    // The minimum is one higher than for group 0: with a lowest of 2, writing 1 stores 3.
    banks[true].binaryPoint1 = std::max(value & 7, std::min(lowestBinaryPoint + 1, 7u));
    causeEffects(Signals);
}

std::uint32_t CPUInterface::viewOfPage(bool isRestricted) const
{
    if (pending.id == none)
        return none;
    if (pending.group == Group::NonSecureOne)
        return isRestricted || acknowledgesAll ? pending.id : +nonMaskable; // 1022, which means here that the interrupt is in the other group
    // A restricted reader can't tell a pending interrupt of another group from no interrupt at
    // all.
    return isRestricted ? +none : pending.id;
}

std::uint32_t CPUInterface::acknowledgeFromPage(bool isRestricted, bool takes)
{
    // Acknowledges just what the same reader would see in GICC_HPPIR or GICC_AHPPIR, special IDs
    // included.
    const std::uint32_t id = acknowledge(viewOfPage(isRestricted), takes);
    if (takes && id >= firstMessage)
        traces.fire(InterfaceEvent::MessageInPage, id, "GICC_(A)IAR");
    return id;
}

// Writes GICC_APR and GICC_NSAPR, which have a bit for each active priority. Software that clears one has finished with that interrupt.
// fromMiddle: Non-secure software writes, and the register begins with the first of its own priorities.
void CPUInterface::writePriorities(std::uint32_t value, Group group, unsigned index, bool fromMiddle, bool isNonSecureRegister)
{
    // Reading back before and after the write leaves only bits that really changed, whatever else
    // was in value.
    const std::uint32_t old = active.read(group, index, fromMiddle);
    active.write(value, group, index, fromMiddle);
    const std::uint32_t now = active.read(group, index, fromMiddle);
    // A Non-secure writer has no right to deactivate group 0 while EL3 takes that group.
    const bool group0 = enabled.group0 && !(fromMiddle && isGroup0RoutedToEL3());
    const GroupFlags rights{group0, hasSecureGroup1() ? group0 : enabled.secureGroup1 && !fromMiddle, true};
    // Each round clears the lowest set bit, so changes are handled from the highest priority
    // (lowest number) down.
    for (std::uint32_t changes = old ^ now; changes; changes &= changes - 1) {
        // With a lowest binary point of 2, size is 8, so bit 3 of register 0 stands for priority 3
        // * 8 = 24. If the write is fromMiddle and there are 32 levels, the same bit is level 19,
        // priority 152.
        const unsigned bit = std::countr_zero(changes), level = 32 * index + bit + (fromMiddle ? active.levels() / 2 : 0), size = 2u << lowestBinaryPoint;
        if (now >> bit & 1)
            traces.fire(InterfaceEvent::PriorityActivated, level * size, group != Group::Zero, isNonSecureRegister);
        else {
            // There may be no record of an interrupt at this priority; then the trace gets ID 0
            // and nothing is deactivated.
            const std::optional<InterfaceTraces::Handled> ended = traces.dropped(group, level * size, size);
            traces.fire(InterfaceEvent::PriorityDropped, ended ? ended->id : 0, level * size, isNonSecureRegister);
            // Message interrupts have no active state, so there is nothing to deactivate for them.
            if (ended && ended->id < firstMessage)
                submitDeactivation(ended->id, rights);
        }
    }
}

std::uint32_t CPUInterface::readRunningPriority(const qx::RegisterAccess &accessor) const
{
    // Returned before seenPriority, so the idle value is the same in both views.
    if (active.isIdle() && idleReadsAsFF)
        return idlePriority;
    return seenPriority(active.isIdle() ? implementedPriority : active.running(), seesHalf(accessor));
}

void CPUInterface::endFromPage(std::uint32_t id, const qx::RegisterAccess &accessor, bool isAlias)
{
    // The alias ends Non-secure group 1 only. An unrestricted GICC_EOIR ends the other groups, and
    // Non-secure group 1 just while acknowledgesAll is set.
    GroupFlags ended{.nonSecureGroup1 = true};
    if (!isAlias && !isRestricted(accessor))
        ended = {true, true, acknowledgesAll};
    // The alias uses the end mode of the Secure bank, although the interrupts it ends are
    // Non-secure.
    const bool isNonSecureMode = !isAlias && isRestricted(accessor);
    if (id >= firstMessage)
        traces.fire(InterfaceEvent::MessageInPage, id, isAlias ? "GICC_AEOIR" : "GICC_EOIR");
    end(id, ended, banks[isNonSecureMode].endMode, pageRights(accessor), {accessor.security == nonSecure, true});
}

void CPUInterface::deactivateFromPage(std::uint32_t id, const qx::RegisterAccess &accessor)
{
    if (id >= firstMessage)
        traces.fire(InterfaceEvent::MessageInPage, id, "GICC_DIR");
    // Takes the end mode from the writer's own bank, the one GICC_EOIR consults for the same
    // writer, so both steps of a split end agree.
    deactivateById(id, banks[isRestricted(accessor)].endMode, pageRights(accessor), {accessor.security == nonSecure, true});
}

}
