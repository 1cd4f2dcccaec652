#pragma once

#include "Framework/EventSource.h"

// Short forms for the fields in tables of trace sources; sizes are in bytes.
namespace kq::fields {

constexpr TraceField number(const char *name, std::uint16_t size, const char *description) { return {name, description, FieldKind::Unsigned, size}; }
constexpr TraceField boolean(const char *name, const char *description) { return {name, description, FieldKind::Boolean, 1}; }
constexpr TraceField choice(const char *name, std::uint16_t size, const char *description, std::span<const EnumName> names)
{
    return {name, description, FieldKind::Enumeration, size, 0, names};
}

}
