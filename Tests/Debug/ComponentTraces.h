#pragma once

#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"

// The trace sources of a component. Any of its interfaces will do as the argument.
inline kq::ComponentTrace &tracesOf(zorvane::CAInterface &component)
{
    return dynamic_cast<kq::ComponentTrace &>(*component.ObtainInterface("kq.ComponentTrace", 0, nullptr));
}
