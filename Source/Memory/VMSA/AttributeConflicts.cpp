#include "Memory/VMSA/AttributeConflicts.h"

#include "Memory/VMSA/BusAttributes.h"
#include "Memory/VMSA/TLBEntry.h"

#include <algorithm>

namespace {

constexpr std::uint8_t none = 255; // Device memory isn't cached

constexpr kq::EnumName types[] = {{0, "Device_nGnRnE"}, {1, "Device_nGnRE"}, {2, "Device_nGRE"}, {3, "Device_GRE"}, {4, "Normal"}};
constexpr kq::EnumName inner[] = {{0, " inner NC"}, {1, " inner WT"}, {2, " inner WB"}, {none, ""}};
constexpr kq::EnumName outer[] = {{0, " outer NC"}, {1, " outer WT"}, {2, " outer WB"}, {none, ""}};
constexpr kq::EnumName shareabilities[] = {{0, " nsh"}, {1, " ish"}, {2, " osh"}, {none, ""}};
constexpr kq::EnumName walks[] = {{0, ""}, {1, " (pagetable walk)"}};

constexpr kq::TraceField choice(const char *name, const char *description, std::span<const kq::EnumName> names)
{
    return {name, description, kq::FieldKind::Enumeration, 1, 0, names};
}
constexpr kq::TraceField address(const char *name, const char *description)
{
    return {name, description, kq::FieldKind::Unsigned, 8};
}

constexpr kq::TraceField fields[] = {
    address("PADDR", "physical address"),
    {"NS", "whether this address is non-secure", kq::FieldKind::Unsigned, 1},
    address("VADDR1", "Virtual address of view in this CPU"),
    choice("TYPE1", "Memory type of this view", types),
    choice("INNER1", "Inner cacheability of this view (if normal memory)", inner),
    choice("OUTER1", "Outer cacheability of this view (if normal memory)", outer),
    choice("SH1", "Shareability of this view (if normal memory)", shareabilities),
    address("VADDR2", "Virtual address of conflicting view"),
    choice("TYPE2", "Memory type of conflicting view", types),
    choice("INNER2", "Inner cacheability of conflicting view (if normal memory)", inner),
    choice("OUTER2", "Outer cacheability of conflicting view (if normal memory)", outer),
    choice("SH2", "Shareability of conflicting view (if normal memory)", shareabilities),
    choice("PTW2", "Conflicting view is a pagetable walk", walks),
    {"SITE2", "Component name of agent with conflicting view", kq::FieldKind::Text, 0, 100},
};

// The attributes that have to agree
struct Marking {
    explicit Marking(const MemoryAttributes &attributes)
        : type(attributes.type)
    {
        if (!attributes.isNormal())
            return;
        inner = attributes.inner & MemoryAttributes::KindMask;
        outer = attributes.outer & MemoryAttributes::KindMask;
        shareability = inner || outer ? attributes.shareability : MemoryAttributes::OuterShareable;
    }
    bool operator==(const Marking &) const = default;

    std::uint8_t type, inner = none, outer = none, shareability = none;
};

}

AttributeConflicts::AttributeConflicts()
    : source("ArchMsg.Warning.memory_attributes_mismatch",
             "DISPLAY Conflicting views of physical address %{PADDR}_%{NS:(S|NS)}\n"
             "View at virtual base %{VADDR1} as %{TYPE1}%{INNER1}%{OUTER1}%{SH1}\n"
             "conflicts with component %{SITE2}%{PTW2} virtual base %{VADDR2} as %{TYPE2}%{INNER2}%{OUTER2}%{SH2}\n"
             "Unpredictable effects of cache incoherency may occur.",
             fields)
{
}

void AttributeConflicts::compare(const TLBEntry &known, const Use &use)
{
    if (known.isFlat || known.pas != use.space || known.paBase > use.lastByte || (known.paBase | known.vaMask) < use.physicalBase)
        return;
    const Marking first(known.getAttributes()), second(use.attributes);
    if (first == second || first.type == MemoryAttributes::DeviceNGnRnE)
        return;
    source.fire(std::max(known.paBase, use.physicalBase), hasNonSecureBit(use.space), known.vaBase, first.type, first.inner, first.outer,
                first.shareability, use.virtualBase, second.type, second.inner, second.outer, second.shareability, use.isWalk, use.component);
}
