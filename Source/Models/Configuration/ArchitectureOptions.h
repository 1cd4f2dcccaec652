#pragma once

#include "Features/ArchitectureVersion.h"

#include <array>
#include <cstdint>

namespace kq {
class Component;
class ParameterMap;
}

// Which architecture a group of cores implements: its version, its exception levels, and the choices
// that more than one step of the configuration needs.
struct ArchitectureOptions {
    enum Version { V8_1, V8_2, V8_3, V8_4, V8_5, V8_6, V8_7, V8_8, V9_0, V9_1, V9_2, NumberOfVersions };

    // Reads a cluster's parameters. What contradicts itself is corrected, with a warning from the reporter.
    ArchitectureOptions(const kq::ParameterMap &parameters, kq::Component &reporter, bool isVersion8R = false);

    std::array<bool, NumberOfVersions> versions{};
    bool is(Version version) const { return versions[version]; }
    ArchitectureVersion version = ArchitectureVersion::V8;

    const bool isVersion8R;                 // EL1 and EL2 have protection units
    const bool isRealTimeAArch64;           // a version 8-R core that has only AArch64
    bool isRealTimeAArch32() const { return isVersion8R && !isRealTimeAArch64; }
    const bool hasTables;                   // EL1 can have translation tables, which some cores of the R profile lack
    bool hasEL2 = true;
    bool hasEL3 = true;
    bool hasSecureEL2 = false;
    bool hasHostExtension = false;          // EL2 can host an operating system
    bool hasLargeSystemExtension = false;
    bool hasRealms = false;
    std::int32_t max32BitEL = 3;            // highest exception level that can use AArch32, -1 for none
    bool lowerLevelsOnlyNonSecure = false;  // EL0 and EL1 exist in one security state only
    std::int32_t mixedEndianLevel = 3;      // -1 none, 0 EL0 only, 3 all levels
    std::uint32_t physicalAddressBits = 40;

    // --- What UNKNOWN bits of registers are after a reset ------------------------------------------
    std::uint64_t registerResetData = 0;
    bool scrambleUnknownsAtReset = true;
    bool randomizeUnknownsAtReset = false;

    bool optimizesSimulation = false;       // TLBs may be larger than parameters say

private:
    void readVersions(const kq::ParameterMap &parameters, kq::Component &reporter);
    void readExceptionLevels(const kq::ParameterMap &parameters, kq::Component &reporter);
};

// The two rules by which a version makes a feature present; the parameter is 0, 1 or 2.
// Mandatory: always with the version, without it when the parameter is 2.
bool resolveMandatoryFeature(bool hasVersion, const kq::ParameterMap &parameters, const char *name);
// Optional: with the version unless the parameter is 0, without it when it is 2.
bool resolveOptionalFeature(bool hasVersion, const kq::ParameterMap &parameters, const char *name);
