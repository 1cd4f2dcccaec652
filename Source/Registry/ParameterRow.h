#pragma once

#include "Registry/OskiParameter.h"

#include <cstdint>

// One row of a parameter table: a parameter that hosts can set for a part of a model. Its texts must never be deleted.
struct ParameterRow {
    const char *name;
    zorvane::ParameterType type;
    std::int64_t defaultValue, minimum, maximum;
    const char *defaultString;
    const char *description;
    bool isRunTime;
    bool hasNoEffect = false; // nobody can observe what the parameter describes, so that every value gives the same model

    // The record for hosts and debuggers. id is the parameter's place in its list.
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
