#pragma once

#include "Features/CoreFeatures.h"

// Kestrix is a variant of T32 for code that is compiled at run time. Accesses through null pointers and failed checks of array indices call
// handlers of the run-time environment. Cores of version 7 have it, but not those of the R profile.
inline bool hasKestrix(const CoreFeatures &features)
{
    return features.profile == CoreFeatures::ClassicProfile && features.architectureVersion == ArchitectureVersion::V7 && features.hasSecurityExtension && !features.isKestrixOff;
}
