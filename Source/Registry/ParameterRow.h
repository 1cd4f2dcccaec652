#pragma once

#include "Registry/OskiParameter.h"

#include <cstdint>

// One line of a parameter table: what a host can set on a part of a model. The texts live as long as the library.
struct ParameterRow {
    const char *name;
    zorvane::ParameterType type;
    std::int64_t defaultValue, minimum, maximum;
    const char *defaultString;
    const char *description;
    bool isRunTime;
    bool hasNoEffect = false; // It tells apart what nobody could see of the models: any value is as good as another.

    // For hosts and debuggers; the number is the parameter's place in its list.
    zorvane::OskiParameterInfo_t makeRecord(std::uint32_t id) const;
};

constexpr bool RunTime = true;

constexpr ParameterRow number(const char *name, std::int64_t defaultValue, std::int64_t minimum, std::int64_t maximum,
                              const char *description, bool isRunTime = false)
{
    return {name, zorvane::ParameterType::Integer, defaultValue, minimum, maximum, "", description, isRunTime};
}

constexpr ParameterRow flag(const char *name, bool defaultValue, const char *description, bool isRunTime = false)
{
    return {name, zorvane::ParameterType::Bool, defaultValue, 0, 1, "", description, isRunTime};
}

constexpr ParameterRow text(const char *name, const char *defaultString, const char *description,
                            bool isRunTime = false)
{
    return {name, zorvane::ParameterType::String, 0, 0, 0, defaultString, description, isRunTime};
}

constexpr ParameterRow withoutEffect(ParameterRow row)
{
    row.hasNoEffect = true;
    return row;
}
