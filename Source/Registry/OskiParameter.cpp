#include "Registry/OskiParameter.h"

#include "Framework/EnvironmentVariables.h"

#include <cstring>

void zorvane::copyText(char (&field)[OskiParameterInfo_t::textSize], const char *text)
{
    std::strncpy(field, text ? text : "", sizeof field - 1);
    field[sizeof field - 1] = 0;
}

OskiParameter::OskiParameter(const char *name, zorvane::ParameterType type, const char *description, bool isRunTime,
                             std::int64_t minimum, std::int64_t maximum, std::int64_t defaultValue,
                             const char *defaultString, const char *environmentVariable)
    : environmentVariable(environmentVariable)
{
    zorvane::copyText(info.name, name);
    info.dataType = type;
    zorvane::copyText(info.description, description);
    info.isRunTime = isRunTime;
    info.minimum = minimum;
    info.maximum = maximum;
    info.defaultValue = defaultValue;
    zorvane::copyText(info.defaultString, defaultString);
}

bool OskiParameter::isAvailable() const
{
    return !environmentVariable || QVEnvironmentVariables::is_env_present(environmentVariable);
}
