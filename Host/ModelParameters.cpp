#include "Host/ModelParameters.h"

#include "Registry/InternalCpuFactory.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/UnbuiltUnits.h"

#include <algorithm>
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

// A maximum of all ones means that every unsigned number is right.
bool takesEveryNumber(const Parameter &parameter)
{
    return parameter.minimum == 0 && parameter.maximum == -1;
}

} // namespace

kq::ParameterMap modelParameters(const InternalCpuFactory &factory, const Settings &settings)
{
    std::map<std::string, const Parameter *> published;
    forEachParameter(factory, [&](const std::string &name, const Parameter &parameter) { published.emplace(name, &parameter); });

    kq::ParameterMap parameters;
    for (const auto &[name, value] : settings) {
        const auto found = published.find(name);
        if (found == published.end())
            throw std::runtime_error("the model has no parameter '" + name + "'"
                                     + (published.contains("cpu0." + name) ? "; the core's is 'cpu0." + name + "'" : ""));
        const std::string text = checkedValue(name, *found->second, value);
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

void requireEffect(const InternalCpuFactory &factory, const kq::ParameterMap &parameters, const std::set<std::string> &reads)
{
    forEachParameter(factory, [&](const std::string &name, const Parameter &parameter) {
        const std::string value = defaultText(name, parameter);
        if (parameters.contains(name) && !reads.contains(name) && parameters.valueOf(name) != value)
            throw std::runtime_error("parameter '" + name + "' must be '" + value + "' for now: nothing uses it yet");
    });
}

} // namespace host
