#pragma once

#include <string>
#include <string_view>

// Parameters of units that the models don't have yet: each must keep a value that switches its unit off. Whoever builds
// the unit deletes its row.
struct UnbuiltUnit {
    const char *parameter; // "cpu0." stands for each core
    const char *value;
    const char *reason;
};
// Null when nothing is against the parameter.
const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter);

// Parameters that tell apart what nobody could see of these models: any value is as good as another.
bool isWithoutEffect(std::string_view parameter);
