#include "Host/ModelParameters.h"

#include "Framework/EnvironmentVariables.h"
#include "Registry/InternalCpuFactory.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include <stdexcept>

namespace host {

namespace {

using Parameter = zorvane::OskiParameterInfo_t;

// Parameters that can't have their default yet. Whoever builds the unit deletes its row.
constexpr struct {
    const char *name, *value, *reason;
} notBuilt[] = {
    {"GICDISABLE", "1", "there is no GIC CPU interface yet"},
    {"has_vncr_el2", "0", "the registers of a guest hypervisor can't lie in memory yet"},
    {"memory_tagging_support_level", "0", "instructions for memory tags aren't translated yet"},
    {"qor_v8_7_accelerator_support_level", "0", "loads and stores of 64 bytes aren't translated yet"},
    {"l2cache-size", "0", "there is no cache model yet"},
    {"l3cache-size", "0", "there is no cache model yet"},
    {"memory.scu_present", "0", "there is no cache model yet"},
    {"has_debug_rom", "0", "there is no debug ROM yet"},
    {"error_record_feature_register", "", "there are no error records yet"},
    {"has_statistical_profiling", "0", "there is no profiling unit yet"},
    {"cpu0.etm-present", "0", "there is no trace unit yet"},
    {"cpu0.crypto_aes", "0", "there is no plug-in for cryptographic instructions yet"},
    {"cpu0.crypto_sha1", "0", "there is no plug-in for cryptographic instructions yet"},
    {"cpu0.crypto_sha256", "0", "there is no plug-in for cryptographic instructions yet"},
};

std::string fullName(const TargetInfoEntry &part, const Parameter &parameter)
{
    return part.instanceName.empty() ? parameter.name : part.instanceName + "." + parameter.name;
}

std::string defaultText(const Parameter &parameter)
{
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
    // A maximum of all ones means that every unsigned number is right.
    const bool everyNumber = parameter.minimum == 0 && parameter.maximum == -1;
    if (!everyNumber && (*number < parameter.minimum || *number > parameter.maximum))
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
        parameters.set(name, defaultText(parameter));
        published.emplace(name, &parameter);
    });
    for (const auto &row : notBuilt)
        if (published.contains(row.name))
            parameters.set(row.name, row.value);

    for (const auto &[name, value] : settings) {
        const auto found = published.find(name);
        if (found == published.end())
            throw std::runtime_error("the model has no parameter '" + name + "'"
                                     + (published.contains("cpu0." + name) ? "; the core's is 'cpu0." + name + "'" : ""));
        const std::string text = accepted(name, *found->second, value);
        for (const auto &row : notBuilt)
            if (name == row.name && text != row.value)
                throw std::runtime_error("parameter '" + name + "' must be '" + row.value + "' for now: " + row.reason);
        parameters.set(name, text);
    }
    return parameters;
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
