#include "Translator/CoreFeatures.h"

namespace {

std::uint32_t field(std::uint32_t word, unsigned low) { return word >> low & 15; }

}

CoreFeatures::CoreFeatures(ClusterConfiguration *cluster) : cluster(cluster)
{
}

bool CoreFeatures::isFeatureTripleSet() const
{
    if (profile != SixtyFourBitProfile)
        return hasSecurityExtension;
    return featureFlagA || (featureFlagB && !featureFlagD) || featureFlagC;
}

bool CoreFeatures::isFeatureTripleOpen() const
{
    if (profile != SixtyFourBitProfile || featureFlagA)
        return true;
    return !(featureFlagB && !featureFlagD) && !featureFlagC;
}

bool CoreFeatures::isFeatureTripleOpenOrSecure() const
{
    return profile == SixtyFourBitProfile ? isFeatureTripleOpen() : hasSecurityExtension;
}

bool CoreFeatures::isV8MProfileWithFloatingPoint() const
{
    return isV8MProfile() && (mProfileFloatingPointFlag || hasMProfileFloatingPoint());
}

std::uint32_t CoreFeatures::floatingPointLevel() const
{
    return floatingPointVersion <= 1 ? floatingPointVersion : field(mvfr0, 24) != 0;
}

bool CoreFeatures::hasDoublePrecisionD32() const
{
    return floatingPointVersion >= 2 && hasD32 && field(mvfr0, 8) != 0;
}

bool CoreFeatures::hasHalfPrecisionConversion() const
{
    return floatingPointVersion > 1 && field(mvfr1, 24) != 0;
}

bool CoreFeatures::hasSimdHalfPrecision() const
{
    return advancedSimdVersion != 0 && field(mvfr1, 20) != 0;
}

bool CoreFeatures::hasFusedMultiplyAdd() const
{
    return floatingPointVersion > 1 && field(mvfr1, 28) != 0;
}

std::uint64_t CoreFeatures::affinityValue(bool full, bool uniprocessor) const
{
    if (!full)
        return clusterIndex;
    return std::uint64_t{affinity3} << 32 | 0x80000000u | std::uint32_t{affinity2} << 16 | std::uint32_t{affinity1} << 8
        | affinity0 | (multithreaded ? 0x01000000u : 0) | (uniprocessor ? 0x40000000u : 0);
}

void CoreFeatures::setIdentificationBytes(std::uint32_t value)
{
    const auto byte = [value](unsigned number) { return static_cast<std::uint8_t>(value >> 8 * number); };
    if (identificationMode == 0) {
        affinity0 = static_cast<std::uint8_t>(clusterIndex);
        affinity1 = byte(0);
        affinity2 = byte(1);
        affinity3 = byte(2);
    } else if (identificationMode == 1) {
        affinity0 = static_cast<std::uint8_t>(alternativeNumbering ? alternativeAffinity0 : 0);
        affinity1 = static_cast<std::uint8_t>(primaryIndex());
        affinity2 = byte(0);
        affinity3 = byte(1);
    }
}

bool CoreFeatures::sameCluster(const CoreFeatures &other) const
{
    return affinityValid && other.affinityValid && cluster == other.cluster && affinity1 == other.affinity1
        && affinity2 == other.affinity2 && affinity3 == other.affinity3;
}

std::uint32_t CoreFeatures::busMasterId() const
{
    if (busMasterIdOverride)
        return busMasterIdOverrideValue;
    switch (busMasterIdKind) {
    case 2: return clusterIndex + (clusterNumber << 2);
    case 3: return clusterIndex + ((clusterNumber | 0x400) << 4);
    default: return clusterIndex;
    }
}
