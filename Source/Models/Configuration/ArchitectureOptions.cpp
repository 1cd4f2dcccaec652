// Finds out from a cluster's parameters which version, exception levels and extensions of the architecture its cores have.

#include "Models/Configuration/ArchitectureOptions.h"

#include "Framework/Component.h"
#include "Framework/ParameterMap.h"
#include "Models/ModelNames.h"

#include <algorithm>

ArchitectureOptions::ArchitectureOptions(const kq::ParameterMap &parameters, kq::Component &reporter, bool isVersion8R)
    : isVersion8R(isVersion8R)
    , isRealTimeAArch64(isVersion8R && parameters.getBool("has_aarch64"))
    , hasTables(!isVersion8R || parameters.getBool("VMSA_supported"))
{
    hasEL3 = parameters.getBool("has_el3");
    hasEL2 = parameters.getBool("has_el2");
    max32BitEL = isRealTimeAArch64 ? -1 : static_cast<std::int32_t>(parameters.getUint32("max_32bit_el"));
    lowerLevelsOnlyNonSecure = parameters.getBool("el0_el1_only_non_secure") || isRealTimeAArch32();
    readVersions(parameters, reporter);
    readExceptionLevels(parameters, reporter);

    physicalAddressBits = isRealTimeAArch32() ? 32 : parameters.getUint32("PA_SIZE");
    const std::uint32_t mixedEndian = parameters.getUint32("mixed_endian");
    mixedEndianLevel = mixedEndian == 1 ? 3 : mixedEndian == 2 ? 0 : -1;

    registerResetData = parameters.getUint64("register_reset_data");
    scrambleUnknownsAtReset = parameters.getBool("scramble_unknowns_at_reset");
    randomizeUnknownsAtReset = parameters.getBool("randomize_unknowns_at_reset");

    if (!isEnvelopeModel(parameters.getString("cpu_type")))
        optimizesSimulation = parameters.getBool("enable_simulation_performance_optimizations");
}

// Finds the latest version that parameters ask for: a version includes those below it, and v9.n includes v8.(n + 5). The parameters of
// included versions are read all the same, so that they count as used.
void ArchitectureOptions::readVersions(const kq::ParameterMap &parameters, kq::Component &reporter)
{
    const bool hasV85Extension = parameters.getBool("has_tme") || parameters.getBool("has_trbe")
        || parameters.getBool("has_rme");
    const auto read = [&](Version version, const char *name, bool implied) {
        versions[version] = parameters.getBool(name) || implied;
    };
    read(V9_2, "has_qor_v9-2", false);
    read(V9_1, "has_qor_v9-1", is(V9_2));
    read(V9_0, "has_qor_v9-0", is(V9_1));
    read(V8_8, "has_qor_v8-8", false);
    read(V8_7, "has_qor_v8-7", is(V9_2) || is(V8_8));
    read(V8_6, "has_qor_v8-6", is(V9_1) || is(V8_7));
    read(V8_5, "has_qor_v8-5", hasV85Extension || is(V9_0) || is(V8_6));
    read(V8_4, "has_qor_v8-4", is(V8_5) || isRealTimeAArch64);
    read(V8_3, "has_qor_v8-3", is(V8_4));
    read(V8_2, "has_qor_v8-2", is(V8_3));
    read(V8_1, "has_qor_v8-1", is(V8_2));

    if (max32BitEL > 0 && is(V9_0)) {
        reporter.message("The AArch32 execution state can optionally be implemented at EL0, but is not implemented at EL1, EL2, "
                         "or EL3 with Qorv9.x", kq::Component::Warning);
        max32BitEL = 0;
    }

    if (hasV85Extension) {
        version = ArchitectureVersion::V9;
    } else {
        // Later versions have no value of their own in ArchitectureVersion.
        constexpr int first = static_cast<int>(ArchitectureVersion::V8_1);
        for (int number = V8_1; number <= V8_6; ++number)
            if (versions[number])
                version = static_cast<ArchitectureVersion>(first + number - V8_1);
    }
}

void ArchitectureOptions::readExceptionLevels(const kq::ParameterMap &parameters, kq::Component &reporter)
{
    const auto require = [&](bool &feature, const char *text) {
        if (!feature)
            reporter.message(text, kq::Component::Warning);
        feature = true;
    };
    hasRealms = parameters.getBool("has_rme");
    if (hasRealms) {
        require(hasEL2, "A PE with Realm Management Extension implements EL2; configuring has_el2");
        require(hasEL3, "A PE with Realm Management Extension implements EL3; configuring has_el3");
    }
    hasHostExtension = is(V8_1) && hasEL2 && !isRealTimeAArch64;
    hasLargeSystemExtension = parameters.getBool("has_large_system_ext") || is(V8_1);

    const int highestEL = hasEL3 ? 3 : hasEL2 ? 2 : 1;
    const bool el2IsAArch64 = hasEL2 && (parameters.getBool("has_aarch64") || max32BitEL < highestEL);
    hasSecureEL2 = el2IsAArch64 && resolveOptionalFeature(is(V8_4), parameters, "has_secure_el2");
    if (hasRealms)
        require(hasSecureEL2, "A PE with Realm Management Extension implements Secure EL2; configuring has_secure_el2");
    if (!hasEL3 && hasSecureEL2 && !lowerLevelsOnlyNonSecure)
        max32BitEL = std::min(max32BitEL, 1);
}

// The parameter only matters without the version: 2 then stands for the feature.
bool resolveMandatoryFeature(bool hasVersion, const kq::ParameterMap &parameters, const char *name)
{
    return parameters.getUint32(name) == 2 || hasVersion;
}

bool resolveOptionalFeature(bool hasVersion, const kq::ParameterMap &parameters, const char *name)
{
    const std::uint32_t value = parameters.getUint32(name);
    return hasVersion ? value != 0 : value == 2;
}
