#include "Framework/EnvironmentVariables.h"

#include "Framework/ProcessSingleton.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace {

struct EnvMutex : std::recursive_mutex {};

EnvMutex &environmentLock()
{
    static EnvMutex &lock = ProcessSingleton::get<EnvMutex>();
    return lock;
}

} // namespace

std::optional<std::string> EnvironmentVariables::get_env(VariableName name, const std::string &ending)
{
    std::lock_guard lock(environmentLock());
    const char *value = std::getenv((name.text + ending).c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

bool EnvironmentVariables::set_env_nonempty(const char *name, const std::string &value)
{
    std::lock_guard lock(environmentLock());
    return setenv(name, value.c_str(), 1) == 0;
}

std::int64_t EnvironmentVariables::getNumber(VariableName name)
{
    auto text = get_env(name);
    return text ? std::strtoll(text->c_str(), nullptr, 0) : 0;
}

bool getEnvUnsigned(VariableName name, std::uint32_t &value, std::uint32_t defaultValue)
{
    auto text = EnvironmentVariables::get_env(name);
    if (!text) {
        value = defaultValue;
        return true;
    }
    const char *start = text->c_str() + std::strspn(text->c_str(), " \t\n\v\f\r");
    if (*start == '-')
        return false;
    char *end;
    errno = 0;
    unsigned long long number = std::strtoull(start, &end, 0);
    if (end == start || *end || errno || number > UINT32_MAX)
        return false;
    value = number;
    return true;
}

namespace kq {

std::optional<bool> parseBoolString(std::string text)
{
    for (char &character : text)
        if (character >= 'A' && character <= 'Z')
            character += 'a' - 'A';
    for (const char *word : {"1", "t", "y", "yes", "on", "true"})
        if (text == word)
            return true;
    for (const char *word : {"0", "f", "n", "no", "off", "false"})
        if (text == word)
            return false;
    return std::nullopt;
}

} // namespace kq
