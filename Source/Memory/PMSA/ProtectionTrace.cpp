#include "Memory/PMSA/ProtectionTrace.h"

#include "Memory/VMSA/ProtectionMap.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"

#include <array>
#include <vector>

namespace {

using kq::EnumName;
using kq::FieldKind;
using kq::TraceField;
using Region = vmsa::ProtectionMap::Area;

constexpr TraceField number(const char *name, std::uint16_t size, const char *description) { return {name, description, FieldKind::Unsigned, size}; }
constexpr TraceField boolean(const char *name, const char *description) { return {name, description, FieldKind::Boolean, 1}; }
constexpr TraceField choice(const char *name, const char *description, std::span<const EnumName> names) { return {name, description, FieldKind::Enumeration, 1, 0, names}; }

constexpr EnumName sides[] = {{0, "Inst"}, {1, "Data"}}, spaces[] = {{0, "Secure"}, {1, "NonSecure"}},
                   oldTypes[] = {{0, "StronglyOrdered"}, {1, "Device"}, {2, "Device-nGRE"}, {3, "Device-GRE"}, {4, "Normal"}},
                   types[] = {{0, "Device-nGnRnE (StronglyOrdered)"}, {1, "Device-nGnRE (Device)"}, {2, "Device-nGRE"}, {3, "Device-GRE"}, {4, "Normal"}},
                   cacheTypes[] = {{0, "NonCacheable"}, {1, "WriteThrough"}, {2, "WriteBack"}},
                   shareabilities[] = {{0, "NonShareable"}, {1, "InnerShareable"}, {2, "OuterShareable"}},
                   permissions[] = {{0, "None"}, {1, "Privileged"}, {2, "User"}, {3, "Any"}},
                   statuses[] = {{0, "AccessOK"}, {Region::Overlap, "OvelappedRegion"}, {Region::Background, "BackgroundHit"}, {Region::Default, "DefaultAttributes"}, {Region::Nothing, "BackgroundFault"}};

std::vector<TraceField> fieldsOf(bool isVersion8)
{
    std::vector<TraceField> fields{
        number("CORE_NUM", 1, "Core number in a multi processor."),
        choice("SIDE", "Inst / Data.", sides),
        number("PADDR", isVersion8 ? 8 : 4, "Address of the access."),
        number("PAGESIZE", 1, "Page size as log2(size)."),
    };
    if (isVersion8)
        fields.push_back(choice("NSDESC", "Is non secure access", spaces));
    fields.insert(fields.end(), {
        choice("MEMTYPE", "Memory type.", isVersion8 ? types : oldTypes),
        choice("OUTERCACHE_TYPE", "Outer Caching scheme (NC/MB/WA).", cacheTypes),
        boolean("OUTERCACHE_RA", "Is the outer cache allocate on read"),
        boolean("OUTERCACHE_WA", "Is the outer cache allocate on write"),
        choice("INNERCACHE_TYPE", "Inner Caching scheme (NC/MB/WA).", cacheTypes),
        boolean("INNERCACHE_RA", "Is the inner cache allocate on read"),
        boolean("INNERCACHE_WA", "Is the inner cache allocate on write"),
        choice("SH", "Shareability", shareabilities),
        choice("READ_PERM", "Read Permission", permissions),
        choice("WRITE_PERM", "Write Permission", permissions),
        choice("EXEC_PERM", "Execution Permission", permissions),
    });
    if (isVersion8)
        fields.insert(fields.end(), {choice("ACCESS_STATUS", "Access status(0xAA/0xBB/0xDD/0xEE=overlap/bg hit/default/bg fault)", statuses),
                                     number("REG_NUM", 1, "MPU region-number 0-31"), number("STAGE", 1, "The translation stage")});
    else
        fields.push_back({"REG_NUM", "MPU region-number 0-15 (else 0xFF=none, 0xBB/0xDD=background/default)", FieldKind::Signed, 1});
    return fields;
}

}

ProtectionTrace::ProtectionTrace(std::uint32_t core, bool isVersion8)
    : EventSourceBase("MPU_TRANS", "Address translation information.", fieldsOf(isVersion8))
    , emptyRegion("ArchMsg.Info.invalid_region_programmed",
                  "DISPLAY MPU Stage %{STAGE:%d}: Region ID %{REGION_ID:d} has base address greater than end address\nBase Addr=%{BASE_ADDR:x}, End Addr=%{END_ADDR:x}",
                  std::vector{number("STAGE", 4, "MPU Stage"), number("REGION_ID", 4, "Region ID"), number("BASE_ADDR", 8, "Base Address"), number("END_ADDR", 8, "End Address")})
    , core(core)
    , isVersion8(isVersion8)
{
}

void ProtectionTrace::tell(std::uint64_t address, bool isData, const TLBEntry &entry)
{
    if (!isActive())
        return;
    using Attributes = MemoryAttributes;
    const Attributes attributes = isData ? entry.dataAttributes() : entry.instructionAttributes();
    const AccessPermissions allowed = entry.permissions(PanMode::Off);
    const auto mayAccess = [&](std::uint8_t kind) { return allowed.allow(kind) << 1 | allowed.allow(Permission::forLevel(kind, true)); };
    const auto has = [](std::uint32_t word, std::uint32_t flag) { return (word & flag) != 0; };
    const auto fireWith = [&](const auto &space, const auto &...region) {
        const auto fireAll = [&](const auto &...first) {
            fire(first..., attributes.type, attributes.outer & Attributes::KindMask, has(attributes.outer, Attributes::ReadAllocate), has(attributes.outer, Attributes::WriteAllocate),
                 attributes.inner & Attributes::KindMask, has(attributes.inner, Attributes::ReadAllocate), has(attributes.inner, Attributes::WriteAllocate), attributes.shareability,
                 mayAccess(Permission::Read), mayAccess(Permission::Write), mayAccess(Permission::Execute), region...);
        };
        isVersion8 ? fireAll(core, isData, address & ~std::uint64_t{1}, entry.sizeLog2, space) : fireAll(core, isData, address, entry.sizeLog2);
    };
    const std::uint8_t region = entry.registers->protection->areaAt(address, isData).region;
    if (!isVersion8)
        return fireWith(0, static_cast<std::int8_t>(region));
    constexpr std::uint8_t regions = 32, none = 0xFF;
    const bool isRegion = region < regions;
    fireWith(entry.pas == PhysicalSpace::NonSecure, isRegion ? 0 : region, isRegion ? region : none, exceptionLevelOf(entry.regime) == 2 ? 2 : 1);
}
