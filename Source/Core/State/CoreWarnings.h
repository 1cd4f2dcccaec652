#pragma once

#include "Core/State/CoreState.h"
#include "Features/UnpredictablePolicy.h"

// Tells trace tools what the software of a core has done that the architecture leaves open.
template <class... Values>
void warn(const CoreState &core, UnpredictableWarning warning, const Values &...values)
{
    if (core.unpredictablePolicy && !core.isInDebugAccess())
        core.unpredictablePolicy->warnings.note(warning, values...);
}
