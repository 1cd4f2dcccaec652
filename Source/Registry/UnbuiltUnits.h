#pragma once

#include <cstdint>
#include <span>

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
std::span<const UnbuiltUnit> getUnbuiltUnits();

// Products have some of these units.
void withoutUnbuiltUnits(kq::ParameterMap &parameters, std::uint32_t coreCount);
