#pragma once

#include "Debug/Oski.h"
#include "Framework/ComponentTrace.h"

// The trace sources of a component, by any of its interfaces
inline kq::ComponentTrace &tracesOf(zorvane::CAInterface &component)
{
    return dynamic_cast<kq::ComponentTrace &>(*component.ObtainInterface("kq.ComponentTrace", 0, nullptr));
}
