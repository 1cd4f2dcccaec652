/*
 * Tells in which physical address space the core runs, testing exception level 3 first, because
 * the realm and non-secure states don't count there.
 */
#pragma once

#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreFeatures.h"
#include "Memory/VMSA/TranslationRegime.h"

// The security state that a core executes in.
inline PhysicalSpace currentWorld(const CoreStateRuvel &core)
{
    if (core.exceptionLevel == 3)
        return core.features.hasRealmManagement ? PhysicalSpace::Root : PhysicalSpace::Secure;
    return core.isRealm() ? PhysicalSpace::Realm : core.nonSecure ? PhysicalSpace::NonSecure : PhysicalSpace::Secure;
}
