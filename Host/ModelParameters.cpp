#include "Host/ModelParameters.h"

#include "Framework/EnvironmentVariables.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/UnbuiltUnits.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include <stdexcept>

namespace host {

namespace {

using Parameter = zorvane::OskiParameterInfo_t;

std::string fullName(const TargetInfoEntry &part, const Parameter &parameter)
{
    return part.instanceName.empty() ? parameter.name : part.instanceName + "." + parameter.name;
}

std::string defaultText(const std::string &name, const Parameter &parameter)
{
    if (const UnbuiltUnit *const unit = findUnbuiltUnit(name))
        return unit->value;
    return parameter.dataType == zorvane::ParameterType::String ? parameter.defaultString
                                                                : std::to_string(parameter.defaultValue);
}

template <class Visit>
void forEachParameter(const InternalCpuFactory &factory, Visit &&visit)
{
    for (std::uint32_t i = 0; i < factory.getParameterCount(); ++i) {
        const TargetInfoEntry &part = *factory.getParameter(i);
        for (const Parameter &parameter : part.parameters)
            if (parameter.dataType != zorvane::ParameterType::None)
                visit(fullName(part, parameter), parameter);
    }
}

// A whole text as a number that fits 64 bits, signed or unsigned.
std::optional<std::int64_t> parseNumber(const std::string &text)
{
    if (text.empty() || std::isspace(static_cast<unsigned char>(text[0])))
        return {};
    char *end;
    errno = 0;
    const auto value = text[0] == '-' ? std::strtoll(text.c_str(), &end, 0)
                                      : static_cast<std::int64_t>(std::strtoull(text.c_str(), &end, 0));
    return errno || *end ? std::nullopt : std::optional<std::int64_t>(value);
}

// A maximum of all ones means that every unsigned number is right.
bool takesEveryNumber(const Parameter &parameter)
{
    return parameter.minimum == 0 && parameter.maximum == -1;
}

std::string accepted(const std::string &name, const Parameter &parameter, const std::string &value)
{
    const std::string problem = "parameter '" + name + "' can't be '" + value + "': ";
    if (parameter.dataType == zorvane::ParameterType::String)
        return value;
    if (parameter.dataType == zorvane::ParameterType::Bool) {
        const auto flag = kq::parseBoolString(value);
        if (!flag)
            throw std::runtime_error(problem + "it is true or false");
        return *flag ? "1" : "0";
    }
    const auto number = parseNumber(value);
    if (!number)
        throw std::runtime_error(problem + "it is a whole number");
    if (!takesEveryNumber(parameter) && (*number < parameter.minimum || *number > parameter.maximum))
        throw std::runtime_error(problem + "it lies between " + std::to_string(parameter.minimum) + " and "
                                 + std::to_string(parameter.maximum));
    return std::to_string(*number);
}

} // namespace

kq::ParameterMap modelParameters(const InternalCpuFactory &factory, const Settings &settings)
{
    kq::ParameterMap parameters;
    std::map<std::string, const Parameter *> published;
    forEachParameter(factory, [&](const std::string &name, const Parameter &parameter) {
        parameters.set(name, defaultText(name, parameter));
        published.emplace(name, &parameter);
    });

    for (const auto &[name, value] : settings) {
        const auto found = published.find(name);
        if (found == published.end())
            throw std::runtime_error("the model has no parameter '" + name + "'"
                                     + (published.contains("cpu0." + name) ? "; the core's is 'cpu0." + name + "'" : ""));
        const std::string text = accepted(name, *found->second, value);
        if (const UnbuiltUnit *const unit = findUnbuiltUnit(name); unit && text != unit->value)
            throw std::runtime_error("parameter '" + name + "' must be '" + unit->value + "' for now: " + unit->reason);
        parameters.set(name, text);
    }
    return parameters;
}

std::string describeParameters(const InternalCpuFactory &factory)
{
    std::string text;
    forEachParameter(factory, [&](const std::string &name, const Parameter &parameter) {
        text += name + '=' + defaultText(name, parameter);
        if (parameter.dataType == zorvane::ParameterType::Integer && !takesEveryNumber(parameter))
            text += " (" + std::to_string(parameter.minimum) + " to " + std::to_string(parameter.maximum) + ')';
        std::string description = parameter.description;
        std::ranges::replace(description, '\n', ' ');
        text += "  " + description + '\n';
    });
    return text;
}

void requireEffect(const InternalCpuFactory &factory, const Settings &settings, const std::set<std::string> &reads)
{
    const kq::ParameterMap defaults = modelParameters(factory, {}), parameters = modelParameters(factory, settings);
    for (const auto &setting : settings) {
        const std::string &name = setting.first, &value = defaults.valueOf(name);
        if (!reads.contains(name) && parameters.valueOf(name) != value)
            throw std::runtime_error("parameter '" + name + "' must be '" + value + "' for now: nothing uses it yet");
    }
}

} // namespace host
