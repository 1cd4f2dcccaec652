#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct EnvironmentVariable {
    const char *name, *purpose;
};
inline constexpr EnvironmentVariable environmentVariables[] = {
#include "Framework/EnvironmentVariables.inc"
};

// The name of a variable of the table. Others don't compile.
struct VariableName {
    consteval VariableName(const char *text) : text(text)
    {
        for (const EnvironmentVariable &variable : environmentVariables)
            if (std::string_view(variable.name) == text)
                return;
        throw "Framework/EnvironmentVariables.inc has no such variable";
    }

    const char *text;
};

// All of the library reads the process environment through these functions. They share a lock, even with other copies of the library in the
// process.
class EnvironmentVariables {
public:
    // Nothing when the variable isn't set; a variable set to an empty text is. Some variables exist for several things, each with
    // an ending of its own.
    static std::optional<std::string> get_env(VariableName name, const std::string &ending = "");
    static bool is_env_present(VariableName name) { return get_env(name).has_value(); }
    // False when the environment refuses it.
    static bool set_env_nonempty(const char *name, const std::string &value);

    // The number in decimal, octal or hexadecimal that the variable starts with; 0 when it isn't set or isn't one.
    static std::int64_t getNumber(VariableName name);
};

// Reads a whole number of at most 32 bits. An unset variable gives the default; false, with the value unchanged, when
// the variable holds anything else.
bool getEnvUnsigned(VariableName name, std::uint32_t &value, std::uint32_t defaultValue);

namespace kq {

// Takes 1, t, y, yes, on, true and 0, f, n, no, off, false in any case; nothing for other words.
std::optional<bool> parseBoolString(std::string text);

} // namespace kq
