#pragma once

#include <string>

// Parameters of units that the models don't have yet: each must keep a value that switches its unit off. Whoever builds
// the unit deletes its row.
struct UnbuiltUnit {
    const char *parameter; // "cpu0." stands for each core
    const char *value;
    const char *reason;
};
// Null when nothing is against the parameter.
const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter);
