#pragma once

#include <cstdint>
#include <optional>
#include <string>

class Core;

// What can be changed of a core while it runs, by the name of its parameter: how it is scheduled, and what its accesses cost.
// Nothing or false for other names.
std::optional<std::uint64_t> getRuntimeSetting(Core &core, const std::string &name);
bool setRuntimeSetting(Core &core, const std::string &name, std::uint64_t value);
