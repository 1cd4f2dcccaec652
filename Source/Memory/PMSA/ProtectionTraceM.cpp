#include "Memory/PMSA/ProtectionTraceM.h"

#include "Features/CoreFeatures.h"
#include "Memory/PMSA/ProtectionTraceFields.h"
#include "Memory/VMSA/TLBEntry.h"

using namespace protection_trace;
using kq::EnumName;
using Unit = SecurityAttributionUnit;

static constexpr EnumName states[] = {{0, "S"}, {1, "NS"}},
                          attributions[] = {{Unit::Secure, "SAU_MISS"}, {Unit::Exempt, "SAU_SYS"}, {Unit::NonSecureCallable, "SAU_NSC"}, {Unit::NonSecure, "SAU_NS"},
                                            {Unit::Overlap, "SAU_OVERLAP"}, {Unit::SecureByPlatform, "SAU_S"}};

ProtectionTraceM::RegionNames::RegionNames(const std::string &unit, std::size_t count)
{
    using Region = Unit::Attribution;
    for (std::uint32_t region = 0; region < count; ++region)
        names.push_back({region, texts.emplace_back(unit + "_REG_" + std::to_string(region)).c_str()});
    names.insert(names.end(), {{Region::NoRegion, "KZM_RGN_BKGND"}, {Region::UnitIsOff, "KZM_RGN_DISABLED"}, {Region::Unknown, "KZM_RGN_UNKNOWN"}, {Region::Fixed, "KZM_RGN_FIXED"}});
}

ProtectionTraceM::ProtectionTraceM(const CoreFeatures &features)
    : EventSourceBase("MPU_TRANS", "Address translation information.")
    , nonSecureVector("ArchMsg.Warning.secure_vector_fetch_from_nonsecure", "DISPLAY Secure vector table is being fetched from Non-secure memory\n")
    , features(features)
    , ofSoftware("SAU", features.mProfile.attributedRegions.size())
    , ofPlatform("IDAU", 256)
{
    addAccessFields(*this, 4);
    addAttributeFields(*this, features.isV8MProfile());
    addField(regionNumber);
    if (!features.hasSecurityExtension)
        return;
    addField(choice("SAU_REG_NUM", "SAU region-number or code", ofSoftware.names, 2));
    addField(choice("IDAU_REG_NUM", "IDAU region-number or code", ofPlatform.names, 2));
    addField(choice("SAU_RGN_TYPE", "Privacy Region Type", attributions));
    addField(choice("NSDESC", "Security-attributes of the transaction.", states));
}

void ProtectionTraceM::tell(const Access &access, const ProtectionUnitM::Area &area, const Unit::Attribution &attribution)
{
    const auto mayAccess = [&](std::uint8_t kind) { return ((area.permissions & kind) != 0) << 1 | ((area.permissions & Permission::forLevel(kind, true)) != 0); };
    std::apply([&](const auto &...values) {
        const auto fireWith = [&](const auto &...security) {
            fire(features.coreIndex, access.isData, access.address, area.sizeLog2, values..., static_cast<std::int8_t>(area.region), security...);
        };
        if (features.hasSecurityExtension)
            fireWith(attribution.region, attribution.platformRegion, attribution.kind, access.isNonSecure || attribution.kind == Unit::NonSecure);
        else
            fireWith();
    }, attributeValues(area.attributes, mayAccess(Permission::Read), mayAccess(Permission::Write), mayAccess(Permission::Execute)));
}
