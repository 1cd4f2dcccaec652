#pragma once

#include "Core/State/CoreState.h"
#include "Core/State/CoreTraceSources.h"
#include "Features/UnpredictablePolicy.h"

// Warns trace tools of software that relies on behaviour that the architecture leaves open.
template <class... Values>
void warn(const CoreState &core, UnpredictableWarning warning, const Values &...values)
{
    if (core.unpredictablePolicy && !core.isInDebugAccess() && !core.traces->areSilent())
        core.unpredictablePolicy->warnings.note(warning, values...);
}
