// Answers debuggers that list, read or change the parameters of a component.

#include "Registry/ComponentRuntimeParameters.h"

#include "Framework/Component.h"
#include "Framework/EnvironmentVariables.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace kq {

using zorvane::OskiFactoryErrorMessage_t;
using zorvane::OskiParameterInfo_t;
using zorvane::OskiParameterValue_t;
using zorvane::ParameterType;
using Error = OskiFactoryErrorMessage_t;

namespace {

struct Refusal {
    Error::Code code;
    const char *message;
};

constexpr Refusal accepted{{}, nullptr};
constexpr Refusal outOfRange{Error::OutOfRange, "value is out of range"};
constexpr Refusal unknownType{Error::GeneralError, "unknown parameter type"};

Refusal checkNumber(const ParameterRow &info, std::int64_t value)
{
    return isInParameterRange(value, info.minimum, info.maximum) ? accepted : outOfRange;
}

// Checks a value that the component was created with.
Refusal checkText(const ParameterRow &info, const std::string &text)
{
    switch (info.type) {
    case ParameterType::String:
        return text.size() < OskiParameterInfo_t::textSize ? accepted : Refusal{Error::InvalidValue, "string value length exceeds maximum"};
    case ParameterType::Bool:
        return parseBoolString(text) ? accepted : Refusal{Error::InvalidValue, "invalid boolean value"};
    case ParameterType::Integer: {
        char *end;
        errno = 0;
        const std::uint64_t value = std::strtoull(text.c_str(), &end, 0);
        return *end || errno ? Refusal{Error::InvalidValue, "invalid integer value"} : checkNumber(info, static_cast<std::int64_t>(value));
    }
    default:
        return unknownType;
    }
}

// Checks a value that a debugger wants to set.
Refusal checkValue(const ParameterRow &info, const OskiParameterValue_t &value)
{
    if (value.dataType != info.type)
        return {Error::TypeMismatch, "type mispatch"};
    switch (info.type) {
    case ParameterType::String:
    case ParameterType::Bool:
        return accepted;
    case ParameterType::Integer:
        return checkNumber(info, value.intValue);
    default:
        return unknownType;
    }
}

} // namespace

bool isInParameterRange(std::int64_t value, std::int64_t minimum, std::int64_t maximum)
{
    if (maximum == INT64_MAX || minimum == INT64_MIN || (minimum == 0 && maximum == -1))
        return true;
    if (maximum >= minimum)
        return value >= minimum && value <= maximum;
    const auto asUnsigned = [](std::int64_t number) { return static_cast<std::uint64_t>(number); };
    return asUnsigned(value) >= asUnsigned(minimum) && asUnsigned(value) <= asUnsigned(maximum);
}

ComponentRuntimeParameters::ComponentRuntimeParameters(std::span<const ParameterRow> descriptions, const ParameterMap &initValues,
                                                       Port &debugPort, Component &owner)
    : owner(owner), initValues(initValues), rows(descriptions.begin(), descriptions.end())
{
    for (std::uint32_t id = 0; id < rows.size(); ++id)
        if (std::strcmp(rows[id].description, "null") != 0)
            listed.push_back(id);
    port.getParameters.addBehaviour<&ComponentRuntimeParameters::getParameters>(this);
    port.getParameterInfo.addBehaviour<&ComponentRuntimeParameters::getParameterInfo>(this);
    port.getParameterValues.addBehaviour<&ComponentRuntimeParameters::getParameterValues>(this);
    port.setParameters.addBehaviour<&ComponentRuntimeParameters::setParameters>(this);
    connectPorts(debugPort, port);
}

void ComponentRuntimeParameters::applyInitValues()
{
    const std::string ownerName = owner.getHierarchicalName();
    for (const std::uint32_t id : listed) {
        const ParameterRow &info = rows[id];
        if (!info.isRunTime)
            continue;
        if (!initValues.contains(info.name))
            owner.messagef(Component::Warning,
                           "%s: internal error: parameter '%s' not found (runtime parameters will not be properly initialized from init-time params)\n",
                           ownerName.c_str(), info.name);
        const std::string &text = initValues.valueOrEmpty(info.name);
        const char *problem = checkText(info, text).message;
        if (!problem && !setRuntimeValue(info.name, initValues.getInt64(info.name), text))
            problem = "error while setting parameter";
        if (problem)
            owner.messagef(Component::Warning, "%s: '%s': %s\n", ownerName.c_str(), info.name, problem);
    }
}

ComponentRuntimeParameters::Status ComponentRuntimeParameters::getParameters(std::uint32_t start, std::uint32_t wanted, std::uint32_t *given,
                                                                             OskiParameterInfo_t *infos)
{
    if (!given || !infos || start > listed.size())
        return zorvane::OskiStatusBadArgument;
    *given = std::min<std::size_t>(wanted, listed.size() - start);
    for (std::uint32_t i = 0; i < *given; ++i)
        infos[i] = rows[listed[start + i]].makeRecord(listed[start + i]);
    return zorvane::OskiStatusOk;
}

ComponentRuntimeParameters::Status ComponentRuntimeParameters::getParameterInfo(const std::string &name, OskiParameterInfo_t *info)
{
    const auto found = std::ranges::find(rows, name, &ParameterRow::name);
    if (!info || found == rows.end())
        return zorvane::OskiStatusBadArgument;
    *info = found->makeRecord(found - rows.begin());
    return zorvane::OskiStatusOk;
}

const ParameterRow *ComponentRuntimeParameters::findById(std::uint32_t id) const
{
    return std::ranges::binary_search(listed, id) ? &rows[id] : nullptr;
}

ComponentRuntimeParameters::Status ComponentRuntimeParameters::getParameterValues(std::uint32_t count, std::uint32_t *given, OskiParameterValue_t *values)
{
    if (!given || !values)
        return zorvane::OskiStatusBadArgument;
    for (*given = 0; *given < count; ++*given) {
        OskiParameterValue_t &value = values[*given];
        const auto *info = findById(value.parameterId);
        if (!info)
            return zorvane::OskiStatusBadArgument;
        std::string text;
        std::int64_t number = 0;
        if (info->isRunTime) {
            if (!getRuntimeValue(info->name, number, text))
                return zorvane::OskiStatusBadArgument;
        } else {
            if (!initValues.contains(info->name))
                return zorvane::OskiStatusBadArgument;
            if (info->type == ParameterType::String)
                text = initValues.valueOrEmpty(info->name);
            else
                number = initValues.getInt64(info->name);
        }
        value.dataType = info->type;
        value.intValue = number;
        zorvane::copyText(value.stringValue, text.c_str());
    }
    return zorvane::OskiStatusOk;
}

ComponentRuntimeParameters::Status ComponentRuntimeParameters::setParameters(std::uint32_t count, const OskiParameterValue_t *values, Error *error)
{
    if (!values || !error)
        return zorvane::OskiStatusBadArgument;
    auto refuse = [error](std::uint32_t id, Refusal refusal, Error::Severity severity) {
        *error = {};
        error->errorCode = refusal.code;
        error->parameterId = id;
        std::strncpy(error->message, refusal.message, sizeof error->message - 1);
        error->severity = severity;
        return zorvane::OskiStatusBadArgument;
    };
    for (const auto &value : std::span(values, count)) {
        const auto *info = findById(value.parameterId);
        if (!info)
            return refuse(value.parameterId, {Error::UnknownParameter, "unknown parameter ID"}, Error::Error);
        if (!info->isRunTime)
            return refuse(value.parameterId, {Error::GeneralError, "cannot set init-time parameter"}, Error::Error);
        if (const Refusal refusal = checkValue(*info, value); refusal.message)
            return refuse(value.parameterId, refusal, Error::Warning);
        // The text is a host's array, which may lack its terminating zero.
        const std::string text(value.stringValue, strnlen(value.stringValue, sizeof value.stringValue));
        if (!setRuntimeValue(info->name, value.intValue, text))
            return refuse(value.parameterId, {Error::GeneralError, "error while setting parameter"}, Error::Error);
    }
    return zorvane::OskiStatusOk;
}

} // namespace kq
