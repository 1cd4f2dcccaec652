#pragma once

#include "Debug/Oski.h"
#include "Framework/Component.h"
#include "Framework/ComponentTrace.h"

// The trace sources of a component. Any of its interfaces will do as the argument.
inline kq::ComponentTrace &tracesOf(zorvane::CAInterface &component)
{
    return dynamic_cast<kq::ComponentTrace &>(*component.ObtainInterface("kq.ComponentTrace", 0, nullptr));
}

// The trace sources of a unit within a component, by the name that debuggers see
inline kq::ComponentTrace &tracesOf(kq::Component &component, const std::string &unit)
{
    kq::OskiMap interfaces;
    component.populateOskiMap(interfaces, "");
    return tracesOf(*interfaces.at(unit));
}
