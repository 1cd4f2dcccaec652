#pragma once

#include <cstdlib>
#include <optional>
#include <string>

// Gives an environment variable a value while this object exists, then the one that it had before.
class EnvironmentSetting {
public:
    EnvironmentSetting(const char *name, const std::string &value) : name(name)
    {
        if (const char *const old = std::getenv(name))
            before = old;
        setenv(name, value.c_str(), 1);
    }
    ~EnvironmentSetting() { before ? setenv(name, before->c_str(), 1) : unsetenv(name); }
    EnvironmentSetting(const EnvironmentSetting &) = delete;
    EnvironmentSetting &operator=(const EnvironmentSetting &) = delete;

private:
    const char *const name;
    std::optional<std::string> before;
};
