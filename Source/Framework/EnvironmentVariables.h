#pragma once

#include <cstdint>
#include <optional>
#include <string>

// All of the library reads the process environment through these: they exclude each other, across every copy of the
// library that the process has loaded.
class EnvironmentVariables {
public:
    // Nothing when the variable isn't set; a variable set to an empty text is.
    static std::optional<std::string> get_env(const char *name);
    static bool is_env_present(const char *name) { return get_env(name).has_value(); }
    // False when the environment refuses it.
    static bool set_env_nonempty(const char *name, const std::string &value);

    // The number in decimal, octal or hexadecimal that the variable starts with; 0 when it isn't set or isn't one.
    static std::int64_t getNumber(const char *name);
};

// Reads a whole number of at most 32 bits. An unset variable gives the default; false, with the value unchanged, when
// the variable holds anything else.
bool getEnvUnsigned(const char *name, std::uint32_t &value, std::uint32_t defaultValue);

namespace kq {

// Takes 1, t, y, yes, on, true and 0, f, n, no, off, false in any case; nothing for other words.
std::optional<bool> parseBoolString(std::string text);

} // namespace kq
