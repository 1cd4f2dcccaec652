#include "GIC/DistributorInterruptSet.h"

#include <algorithm>

namespace GICv3 {

namespace {

constexpr bool isSoftware(std::uint32_t id) { return id < firstPrivate; }

// How much Non-secure software may do with Secure interrupts, by the permission that each one carries.
enum Permission : std::uint8_t { ToSetPending = 1, ToClearPending = 2, ToSeeActive = 2, Never = 4 };

}

// Registers of a kind, one after the other, with some bits for each interrupt.
struct DistributorInterruptSet::Family {
    unsigned start, end, bitsPerInterrupt;
    Permission nonSecureReads, nonSecureWrites;
    std::uint8_t (*get)(const DistributorInterrupt &interrupt);
    void (*set)(DistributorInterrupt &interrupt, std::uint8_t value, std::uint32_t id);
    bool onlySecure = false;
};

const DistributorInterruptSet::Family *DistributorInterruptSet::familyAt(unsigned offset)
{
    using I = DistributorInterrupt;
    static constexpr auto isEnabled = [](const I &i) -> std::uint8_t { return i.isEnabled; };
    static constexpr auto isPending = [](const I &i) -> std::uint8_t { return i.isPending(); };
    static constexpr auto isActive = [](const I &i) -> std::uint8_t { return i.isActive; };
    static constexpr Family families[] = {
        {0x080, 0x100, 1, Never, Never, [](const I &i) -> std::uint8_t { return i.isGroup1; }, [](I &i, std::uint8_t value, std::uint32_t) { i.isGroup1 = value; }, true},
        {0x100, 0x180, 1, Never, Never, isEnabled, [](I &i, std::uint8_t value, std::uint32_t) { i.isEnabled |= value; }},
        {0x180, 0x200, 1, Never, Never, isEnabled, [](I &i, std::uint8_t value, std::uint32_t) { i.isEnabled &= !value; }},
        {0x200, 0x280, 1, ToSetPending, ToSetPending, isPending, [](I &i, std::uint8_t value, std::uint32_t) { i.isLatched |= value; }},
        {0x280, 0x300, 1, ToSetPending, ToClearPending, isPending, [](I &i, std::uint8_t value, std::uint32_t) { i.isLatched &= !value; }},
        {0x300, 0x380, 1, ToSeeActive, Never, isActive, [](I &i, std::uint8_t value, std::uint32_t) { i.isActive |= value; }},
        {0x380, 0x400, 1, ToSeeActive, Never, isActive, [](I &i, std::uint8_t value, std::uint32_t) { i.isActive &= !value; }},
        {0x400, 0x800, 8, Never, Never, [](const I &i) { return i.priority; }, [](I &i, std::uint8_t value, std::uint32_t) { i.priority = value; }},
        {0xC00, 0xD00, 2, Never, Never, [](const I &i) -> std::uint8_t { return i.isEdgeTriggered << 1; },
         [](I &i, std::uint8_t value, std::uint32_t id) {
             if (!isSoftware(id))
                 i.isEdgeTriggered = value >> 1;
         }},
        {0xD00, 0xD80, 1, Never, Never, [](const I &i) -> std::uint8_t { return i.isSecureGroup1; }, [](I &i, std::uint8_t value, std::uint32_t) { i.isSecureGroup1 = value; }, true},
        {0xE00, 0xF00, 2, Never, Never, [](const I &i) { return i.nonSecureAccess; }, [](I &i, std::uint8_t value, std::uint32_t) { i.nonSecureAccess = value; }, true},
    };
    const auto family = std::ranges::find_if(families, [offset](const Family &f) { return offset >= f.start && offset < f.end; });
    return family == std::end(families) ? nullptr : family;
}

DistributorInterruptSet::DistributorInterruptSet(std::uint32_t first, std::uint32_t count, std::uint8_t implementedPriority, Changed changed)
    : first(first)
    , implementedPriority(implementedPriority)
    , changed(std::move(changed))
    , interrupts(count)
{
    reset();
}

void DistributorInterruptSet::reset()
{
    for (std::uint32_t id = begin(); id != end(); ++id) {
        const bool line = (*this)[id].line;
        (*this)[id] = {.isEdgeTriggered = isSoftware(id), .line = line};
    }
}

std::uint32_t DistributorInterruptSet::read(unsigned offset, bool nonSecure) const
{
    std::uint32_t value = 0;
    for (unsigned byte = 0; byte < 4; ++byte)
        value |= std::uint32_t{readByte(offset + byte, nonSecure)} << 8 * byte;
    return value;
}

void DistributorInterruptSet::write(unsigned offset, std::uint32_t value, unsigned bytes, bool nonSecure)
{
    for (unsigned byte = 0; byte < bytes; ++byte)
        writeByte(offset + byte, static_cast<std::uint8_t>(value >> 8 * byte), nonSecure);
}

std::uint8_t DistributorInterruptSet::readByte(unsigned offset, bool nonSecure) const
{
    const Family *const family = familyAt(offset);
    if (!family || (nonSecure && family->onlySecure))
        return 0;
    const unsigned bits = family->bitsPerInterrupt;
    std::uint8_t value = 0;
    for (unsigned i = 0; i < 8 / bits; ++i) {
        const std::uint32_t id = (offset - family->start) * 8 / bits + i;
        if (!contains(id))
            continue;
        const DistributorInterrupt &interrupt = (*this)[id];
        if (nonSecure && !interrupt.isGroup1 && interrupt.nonSecureAccess < family->nonSecureReads)
            continue;
        const std::uint8_t field = family->get(interrupt);
        value |= (nonSecure && bits == 8 ? field << 1 : field) << bits * i;
    }
    return value;
}

void DistributorInterruptSet::writeByte(unsigned offset, std::uint8_t value, bool nonSecure)
{
    const Family *const family = familyAt(offset);
    if (!family || (nonSecure && family->onlySecure))
        return;
    const unsigned bits = family->bitsPerInterrupt;
    // One register sets them, and one clears them.
    const bool onlyOnesCount = family->start >= 0x100 && family->start < 0x400;
    for (unsigned i = 0; i < 8 / bits; ++i) {
        const std::uint32_t id = (offset - family->start) * 8 / bits + i;
        std::uint8_t field = value >> bits * i & ((1u << bits) - 1);
        if (!contains(id) || (onlyOnesCount && !field))
            continue;
        DistributorInterrupt &interrupt = (*this)[id];
        // Of private interrupts the permission is for something else: who may send them.
        if (nonSecure && !interrupt.isGroup1 && interrupt.nonSecureAccess < (isShared(id) ? family->nonSecureWrites : Never))
            continue;
        if (bits == 8)
            field = (nonSecure ? field >> 1 | 0x80 : field) & implementedPriority;
        family->set(interrupt, field, id);
        changed(id);
    }
}

}
