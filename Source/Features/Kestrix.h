#pragma once

#include "Features/CoreFeatures.h"

// Kestrix is the T32 instruction set for code that was compiled while it runs: loads and stores through null pointers, and
// indices that its instructions check, lead to handlers of the execution environment. Cores of version 7 have it, but not
// those for real-time software.
inline bool hasKestrix(const CoreFeatures &features)
{
    return features.profile == CoreFeatures::ClassicProfile && features.architectureVersion == ArchitectureVersion::V7 && features.hasSecurityExtension && !features.isKestrixOff;
}
