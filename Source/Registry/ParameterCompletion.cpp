// Checks the parameters that a host gives for a new component, and adds the values of all others.

#include "Registry/ParameterCompletion.h"

#include "Framework/EnvironmentVariables.h"
#include "Registry/ComponentRuntimeParameters.h"
#include "Registry/CpuProfile.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <cerrno>
#include <cstdlib>
#include <stdexcept>

namespace {

// Parses the whole text as a signed or unsigned number of 64 bits. On an error, it throws "problem" with the reason.
std::int64_t parseNumber(const std::string &text, const std::string &problem)
{
    char *end;
    errno = 0;
    const auto value = text[0] == '-' ? std::strtoll(text.c_str(), &end, 0)
                                      : static_cast<std::int64_t>(std::strtoull(text.c_str(), &end, 0));
    if (text.empty() || std::isspace(static_cast<unsigned char>(text[0])) || *end)
        throw std::runtime_error(problem + "it is a whole number");
    if (errno)
        throw std::runtime_error(problem + "it is too large");
    return value;
}

std::string defaultOf(const ParameterRow &parameter)
{
    return parameter.type == zorvane::ParameterType::String ? parameter.defaultString : std::to_string(parameter.defaultValue);
}

}

std::string checkedValue(const std::string &name, const ParameterRow &parameter, const std::string &value)
{
    const std::string problem = "parameter '" + name + "' can't be '" + value + "': ";
    if (parameter.type == zorvane::ParameterType::String)
        return value;
    const auto flag = kq::parseBoolString(value);
    if (parameter.type == zorvane::ParameterType::Bool) {
        if (!flag)
            throw std::runtime_error(problem + "it is true or false");
        return *flag ? "1" : "0";
    }
    const std::int64_t number = flag ? *flag : parseNumber(value, problem);
    if (!kq::isInParameterRange(number, parameter.minimum, parameter.maximum))
        throw std::runtime_error(problem + "it lies between " + std::to_string(parameter.minimum) + " and " + std::to_string(parameter.maximum));
    return std::to_string(number);
}

static std::string fullName(const std::string &part, const char *name)
{
    return part.empty() ? name : part + "." + name;
}

const std::string &ParameterCompletion::hostNameOf(const std::string &name) const
{
    const auto found = hostNames.find(name);
    return found == hostNames.end() ? name : found->second;
}

void ParameterCompletion::check(const std::string &part, const ParameterRow &parameter, const std::string &value)
{
    const ParameterOverride *const row = profile ? profile->findRow(parameter.name, part) : nullptr;
    // The product's own value is always valid, even outside of the range of the general model.
    if (row && row->hasValue() && value == row->valueText())
        return;
    ParameterRow offered = parameter;
    if (row && row->range) {
        offered.minimum = row->range->minimum;
        offered.maximum = row->range->maximum;
    }
    parameters.set(fullName(part, parameter.name), checkedValue(hostNameOf(fullName(part, row ? row->offeredName() : parameter.name)), offered, value));
}

void ParameterCompletion::add(const std::string &part, const ParameterRow &parameter)
{
    const std::string name = fullName(part, parameter.name);
    if (!known.insert(name).second)
        return;
    const ParameterOverride *const row = profile ? profile->findRow(parameter.name, part) : nullptr;
    const std::string usual = row && row->hasValue() ? row->valueText() : defaultOf(parameter);
    const auto value = given.find(name);
    if (value == given.end())
        return parameters.set(name, usual);
    check(part, parameter, value->second);
    parameters.noteChoice(name, parameters.valueOrEmpty(name) != usual);
}

void ParameterCompletion::add(const std::string &part, std::span<const ParameterRow> rows)
{
    for (const ParameterRow &row : rows)
        add(part, row);
}

void ParameterCompletion::allow(const std::string &part, std::span<const ParameterRow> rows)
{
    for (const ParameterRow &row : rows) {
        const std::string name = fullName(part, row.name);
        known.insert(name);
        if (const auto value = given.find(name); value != given.end())
            check(part, row, value->second);
    }
}

kq::ParameterMap completeParameters(const TargetInfoRegistryObject &model, const std::string &modelName, const kq::ParameterMap &given,
                                    const std::string &instanceName, const HostNames &hostNames)
{
    const CpuProfile *const profile = model.getProfile();
    const std::uint32_t threads = model.getThreadsPerCore();
    const CpuProfile::Cores any{.count = 16, .threads = threads};
    ParameterCompletion completion(instanceName, profile ? profile->translate(given, any) : given, profile, hostNames);
    model.completeParameters(completion, modelName);

    const auto isOfNoCore = [&](const std::string &name) {
        const std::size_t dot = name.find('.');
        return name.starts_with("cpu") && dot != std::string::npos && !completion.knowsPart(name.substr(0, dot));
    };
    for (const auto &[name, value] : given)
        if (!completion.isKnown(name) && !(profile && profile->takes(name) && !isOfNoCore(name)) && name != "cpu_type" && name != "cpu_profile")
            throw std::runtime_error("the model has no parameter '" + completion.hostNameOf(name) + "'"
                                        + (completion.isKnown("cpu0." + name) ? "; the core's is 'cpu0." + name + "'" : ""));
    if (profile) {
        const std::uint32_t cores = completion.isKnown("NUM_CORES") ? completion.parameters.getUint32("NUM_CORES") : 0;
        profile->addValues(completion.parameters, {.count = cores, .threads = threads}, false);
        completion.parameters.set("cpu_profile", profile->getName());
    }
    completion.parameters.set("cpu_type", modelName);
    return completion.parameters;
}

std::vector<std::string> findLeftOut(const TargetInfoRegistryObject &model, const kq::ParameterMap &given, const kq::ParameterMap &complete)
{
    const auto numberOr = [](const std::string &text) {
        const auto flag = kq::parseBoolString(text);
        char *end;
        const std::uint64_t number = flag ? *flag : std::strtoull(text.c_str(), &end, 0);
        return flag || (!text.empty() && !*end) ? std::to_string(number) : text;
    };
    std::vector<std::string> names;
    const CpuProfile *const profile = model.getProfile();
    for (const auto &[name, value] : given)
        if (profile && !profile->takes(name) && complete.contains(name) && numberOr(value) != numberOr(complete.valueOrEmpty(name)))
            names.push_back(name);
    return names;
}
