#pragma once

#include <cstdint>

// An address space of the core: an exception level in a security state. EL0 shares the regime of EL1, or of EL2
// while that hosts an operating system.
enum class TranslationRegime : std::uint8_t {
    El3Secure,
    El3Root,
    El2Secure,
    El1Secure,
    El2NonSecure,
    El1NonSecure,
    El2Realm,
    El1Realm,
};

constexpr bool isNonSecure(TranslationRegime regime)
{
    return regime >= TranslationRegime::El2NonSecure;
}

// 1 for EL1&0, 2, 3.
constexpr std::uint8_t levelsOfRegimes[] = {3, 3, 2, 1, 2, 1, 2, 1};
constexpr unsigned exceptionLevelOf(TranslationRegime regime)
{
    return levelsOfRegimes[static_cast<unsigned>(regime)];
}

// Physical address spaces, which are also the security states of the core.
enum class PhysicalSpace : std::uint8_t { Secure, NonSecure, Root, Realm };

// The space that a regime's translations lead to unless a descriptor says otherwise.
constexpr PhysicalSpace spaceOf(TranslationRegime regime)
{
    if (regime == TranslationRegime::El3Root)
        return PhysicalSpace::Root;
    if (regime >= TranslationRegime::El2Realm)
        return PhysicalSpace::Realm;
    return isNonSecure(regime) ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
}
