#pragma once

#include "Registry/CpuProfile.h"

#include <string_view>

// Functions for the tables of products. A name that begins with "*." is a parameter of each core.
namespace products {

// Part numbers, which the identification registers of a product contain
enum Part : std::uint32_t {};

constexpr std::int64_t midr(Part part) { return 0x410F0000 | part << 4; }
constexpr std::int64_t peripheralId(Part part) { return 0x4'000B'B000 | part; }
constexpr std::int64_t interfaceId(Part part) { return std::int64_t{part} << 20 | 0x43B; }
constexpr std::int64_t floatingPointId(Part part) { return 0x41030000 | (part & 0xFF) << 8; }

constexpr ParameterOverride row(std::string_view name, ParameterOverride::Kind kind, bool isPublished)
{
    const bool isOfCore = name.starts_with("*.");
    return {.name = name.data() + (isOfCore ? 2 : 0),
            .scope = isOfCore ? ParameterOverride::Scope::EachCore : ParameterOverride::Scope::Cluster,
            .kind = kind,
            .isPublished = isPublished};
}
constexpr ParameterOverride with(ParameterOverride row, std::int64_t value)
{
    row.value = value;
    return row;
}
constexpr ParameterOverride with(ParameterOverride row, const char *text)
{
    row.text = text;
    return row;
}

// A value that users can't change. Settings that contradict it cause a warning.
template <class Value> constexpr ParameterOverride fixed(const char *name, Value value)
{
    return with(row(name, ParameterOverride::Kind::Fixed, false), value);
}
// The same without a warning.
template <class Value> constexpr ParameterOverride fixedSilently(const char *name, Value value)
{
    return with(row(name, ParameterOverride::Kind::Default, false), value);
}
// A parameter that users can set. Without a value, it has the default of the general model.
constexpr ParameterOverride offered(const char *name) { return row(name, ParameterOverride::Kind::Default, true); }
template <class Value> constexpr ParameterOverride offered(const char *name, Value value) { return with(offered(name), value); }
constexpr ParameterOverride offered(const char *name, std::int64_t value, ParameterOverride::Range range)
{
    ParameterOverride row = offered(name, value);
    row.range = range;
    return row;
}
constexpr ParameterOverride ranged(ParameterOverride row, ParameterOverride::Range range)
{
    row.range = range;
    return row;
}
constexpr ParameterOverride ranged(const char *name, ParameterOverride::Range range) { return ranged(offered(name), range); }
constexpr ParameterOverride offeredAs(const char *name, const char *publicName)
{
    ParameterOverride row = offered(name);
    row.publicName = publicName;
    return row;
}
constexpr ParameterOverride offeredAs(const char *name, const char *publicName, std::int64_t value)
{
    return with(offeredAs(name, publicName), value);
}
// A parameter that each thread of a core has.
constexpr ParameterOverride ofThread(const char *name, const char *publicName)
{
    ParameterOverride row = offeredAs(name, publicName);
    row.scope = ParameterOverride::Scope::EachThread;
    return row;
}
constexpr ParameterOverride described(ParameterOverride row, const char *description)
{
    row.description = description;
    return row;
}

} // namespace products
