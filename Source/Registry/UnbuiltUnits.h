#pragma once

#include <cstdint>
#include <string>

namespace kq {
class ParameterMap;
}

// Parameters of units that the models don't have yet: each must keep a value that switches its unit off. Whoever builds
// the unit deletes its row.
struct UnbuiltUnit {
    const char *parameter; // "cpu0." stands for each core
    const char *value;
    const char *reason;
};
// Null when nothing is against the parameter.
const UnbuiltUnit *findUnbuiltUnit(const std::string &parameter);

// Products have some of these units.
void withoutUnbuiltUnits(kq::ParameterMap &parameters, std::uint32_t coreCount);
