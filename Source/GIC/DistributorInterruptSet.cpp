#include "GIC/DistributorInterruptSet.h"

#include <bit>

namespace GICv3 {

namespace {

// SGIs. The private interrupts that follow them are PPIs.
constexpr bool isSoftware(std::uint32_t id) { return id < firstPrivate; }

// GICD_NSACR has a permission for each Secure interrupt. An access by Non-secure software needs at least the value named here.
enum Permission : std::uint8_t { ToSetPending = 1, ToClearPending = 2, ToSeeActive = 2, ToRoute = 3, Always = 0, Never = 4 };

}

// How registers with a field for each interrupt work: who may read or write a field, and what that does to the interrupt.
struct DistributorInterruptSet::Access {
    Permission nonSecureReads, nonSecureWrites;
    std::uint8_t (*get)(const DistributorInterrupt &interrupt);
    void (*set)(DistributorInterrupt &interrupt, std::uint8_t value, std::uint32_t id);
    bool onlySecure = false;
};

const DistributorInterruptSet::Access DistributorInterruptSet::accesses[] = {
    // In the order of InterruptField
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isGroup1; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.isGroup1 = value; }, true},
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isSecureGroup1; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.isSecureGroup1 = value; }, true},
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isEnabled; }, [](auto &i, std::uint8_t, std::uint32_t) { i.isEnabled = true; }},
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isEnabled; }, [](auto &i, std::uint8_t, std::uint32_t) { i.isEnabled = false; }},
    {ToSetPending, ToSetPending, [](const auto &i) -> std::uint8_t { return i.isPending(); }, [](auto &i, std::uint8_t, std::uint32_t) { i.isLatched = true; }},
    {ToSetPending, ToClearPending, [](const auto &i) -> std::uint8_t { return i.isPending(); }, [](auto &i, std::uint8_t, std::uint32_t) { i.clearLatch(); }},
    {ToSeeActive, Never, [](const auto &i) -> std::uint8_t { return i.isActive; }, [](auto &i, std::uint8_t, std::uint32_t) { i.isActive = true; }},
    {ToSeeActive, Never, [](const auto &i) -> std::uint8_t { return i.isActive; }, [](auto &i, std::uint8_t, std::uint32_t) { i.isActive = false; }},
    {Never, Never, [](const auto &i) { return i.priority; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.priority = value; }},
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isEdgeTriggered << 1 | i.goesToOne; },
     [](auto &i, std::uint8_t value, std::uint32_t id) {
         if (!isSoftware(id) && i.isEdgeTriggered != (value >> 1))
             i.setEdgeTriggered(value >> 1);
         i.goesToOne = value & 1;
     }},
    {Never, Never, [](const auto &i) { return i.nonSecureAccess; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.nonSecureAccess = value; }, true},
    {Never, Never, [](const auto &i) -> std::uint8_t { return i.isNonMaskable && (i.isGroup1 || i.isSecureGroup1); },
     [](auto &i, std::uint8_t value, std::uint32_t) { i.isNonMaskable = i.isGroup1 || i.isSecureGroup1 ? value : i.isNonMaskable; }},
    {ToRoute, ToRoute, [](const auto &i) { return i.targets; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.targets = value; }},
    {Always, Always, [](const auto &i) { return i.prohibitedClasses; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.prohibitedClasses = value; }},
    {Never, Never, [](const auto &i) { return i.senders; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.setSenders(i.senders | value); }},
    {Never, Never, [](const auto &i) { return i.senders; }, [](auto &i, std::uint8_t value, std::uint32_t) { i.setSenders(i.senders & ~value); }},
};

DistributorInterruptSet::DistributorInterruptSet(std::uint32_t first, std::uint32_t count, std::uint8_t implementedPriority, Changed changed)
    : first(first)
    , implementedPriority(implementedPriority)
    , changed(std::move(changed))
    , interrupts(count)
{
}

void DistributorInterruptSet::reset(std::uint32_t kinds)
{
    for (DistributorInterrupt &interrupt : interrupts)
        if (!interrupt.isFixed())
            interrupt = {.isImplemented = interrupt.isImplemented, .isLocked = interrupt.isLocked, .line = interrupt.line};
    for (std::uint32_t id = begin(); id < end(); id += 16)
        setKinds(id, kinds);
}

// The kinds are the value of a GICD_ICFGR register, which has two bits for each of 16 interrupts.
void DistributorInterruptSet::setKinds(std::uint32_t firstId, std::uint32_t kinds)
{
    for (std::uint32_t id = firstId; id < end() && id < firstId + 16; ++id, kinds >>= 2) {
        if ((*this)[id].isFixed())
            continue;
        (*this)[id].isEdgeTriggered = isSoftware(id) || kinds & 2;
        (*this)[id].goesToOne = kinds & 1;
    }
}

// Whether an access reaches any interrupt of the register. If not, software has used registers that don't fit
// the interrupts' routing, which is reported. Missing interrupts count, too: software reads them as members of group 0.
bool DistributorInterruptSet::isAnyShown(InterruptField field, std::uint32_t firstId, const InterruptView &view) const
{
    for (std::uint32_t id = firstId; id < firstId + 32 / bitsOf(field); ++id)
        if (view.shows(contains(id) ? (*this)[id] : DistributorInterrupt{}))
            return true;
    return false;
}

bool DistributorInterruptSet::isReadable(InterruptField field, std::uint32_t id, const InterruptView &view) const
{
    if (!contains(id))
        return false;
    const Access &access = accesses[static_cast<unsigned>(field)];
    const DistributorInterrupt &interrupt = (*this)[id];
    const bool isAllowed = !view.nonSecure || (!access.onlySecure && (interrupt.isGroup1 || interrupt.nonSecureAccess >= access.nonSecureReads));
    return interrupt.isImplemented && view.shows(interrupt) && isAllowed;
}

std::uint32_t DistributorInterruptSet::read(InterruptField field, std::uint32_t firstId, const InterruptView &view) const
{
    const unsigned bits = bitsOf(field);
    std::uint32_t word = 0;
    for (unsigned lsb = 0; lsb < 32; lsb += bits) {
        const std::uint32_t id = firstId + lsb / bits;
        if (!isReadable(field, id, view))
            continue;
        const std::uint8_t value = accesses[static_cast<unsigned>(field)].get((*this)[id]);
        const bool isShifted = view.nonSecure && field == InterruptField::Priority;
        word |= std::uint32_t{static_cast<std::uint8_t>(isShifted ? value << 1 : value)} << lsb;
    }
    return word;
}

void DistributorInterruptSet::write(InterruptField field, std::uint32_t firstId, std::uint32_t value, const InterruptView &view, std::uint32_t written)
{
    const Access &access = accesses[static_cast<unsigned>(field)];
    if (view.nonSecure && access.onlySecure)
        return;
    const unsigned bits = bitsOf(field);
    const std::uint32_t mask = (1u << bits) - 1;
    unsigned lsb = 0;
    for (std::uint32_t left = onlyOnesCount(field) ? written & value : written; left; left &= ~(mask << lsb)) {
        lsb = static_cast<unsigned>(std::countr_zero(left)) / bits * bits;
        const std::uint32_t id = firstId + lsb / bits;
        std::uint8_t one = value >> lsb & mask;
        if (!contains(id))
            continue;
        DistributorInterrupt &interrupt = (*this)[id];
        const bool isKept = field == InterruptField::Group1 ? interrupt.isLocked : field != InterruptField::NonSecureAccess && interrupt.isFixed();
        if (!interrupt.isImplemented || !view.shows(interrupt) || isKept)
            continue;
        // For private interrupts, GICD_NSACR says who may send them, not who may change them.
        if (view.nonSecure && !interrupt.isGroup1 && interrupt.nonSecureAccess < (isShared(id) ? access.nonSecureWrites : Never))
            continue;
        if (field == InterruptField::Priority)
            one = (view.nonSecure ? one >> 1 | 0x80 : one) & implementedPriority;
        access.set(interrupt, one, id);
        changed(id);
    }
}

}
