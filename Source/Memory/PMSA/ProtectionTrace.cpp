#include "Memory/PMSA/ProtectionTrace.h"

#include "Memory/PMSA/ProtectionTraceFields.h"
#include "Memory/VMSA/ProtectionMap.h"
#include "Memory/VMSA/TLBEntry.h"
#include "Memory/VMSA/TranslationRegisters.h"

using namespace protection_trace;
using kq::EnumName;
using Region = vmsa::ProtectionMap::Area;

static constexpr EnumName spaces[] = {{0, "Secure"}, {1, "NonSecure"}},
                          statuses[] = {{0, "AccessOK"}, {Region::Overlap, "OvelappedRegion"}, {Region::Background, "BackgroundHit"}, {Region::Default, "DefaultAttributes"}, {Region::Nothing, "BackgroundFault"}};

ProtectionTrace::ProtectionTrace(std::uint32_t core, bool isVersion8)
    : EventSourceBase("MPU_TRANS", "Address translation information.")
    , emptyRegion("ArchMsg.Info.invalid_region_programmed",
                  "DISPLAY MPU Stage %{STAGE:%d}: Region ID %{REGION_ID:d} has base address greater than end address\nBase Addr=%{BASE_ADDR:x}, End Addr=%{END_ADDR:x}",
                  std::vector{number("STAGE", 4, "MPU Stage"), number("REGION_ID", 4, "Region ID"), number("BASE_ADDR", 8, "Base Address"), number("END_ADDR", 8, "End Address")})
    , core(core)
    , isVersion8(isVersion8)
{
    addAccessFields(*this, isVersion8 ? 8 : 4);
    if (isVersion8)
        addField(choice("NSDESC", "Is non secure access", spaces));
    addAttributeFields(*this, isVersion8);
    if (!isVersion8) {
        addField(regionNumber);
        return;
    }
    addField(choice("ACCESS_STATUS", "Access status(0xAA/0xBB/0xDD/0xEE=overlap/bg hit/default/bg fault)", statuses));
    addField(number("REG_NUM", 1, "MPU region-number 0-31"));
    addField(number("STAGE", 1, "The translation stage"));
}

void ProtectionTrace::tell(std::uint64_t address, bool isData, const TLBEntry &entry)
{
    if (!isActive())
        return;
    const AccessPermissions allowed = entry.permissions(PanMode::Off);
    const auto mayAccess = [&](std::uint8_t kind) { return allowed.allow(kind) << 1 | allowed.allow(Permission::forLevel(kind, true)); };
    const auto found = attributeValues(isData ? entry.dataAttributes() : entry.instructionAttributes(), mayAccess(Permission::Read), mayAccess(Permission::Write),
                                       mayAccess(Permission::Execute));
    const std::uint8_t region = entry.registers->protection->areaAt(address, isData).region;
    if (!isVersion8)
        return std::apply([&](const auto &...values) { fire(core, isData, address, entry.sizeLog2, values..., static_cast<std::int8_t>(region)); }, found);
    constexpr std::uint8_t regions = 32, none = 0xFF;
    const bool isRegion = region < regions;
    std::apply([&](const auto &...values) {
        fire(core, isData, address & ~std::uint64_t{1}, entry.sizeLog2, entry.pas == PhysicalSpace::NonSecure, values..., isRegion ? 0 : region, isRegion ? region : none,
             exceptionLevelOf(entry.regime) == 2 ? 2 : 1);
    }, found);
}
