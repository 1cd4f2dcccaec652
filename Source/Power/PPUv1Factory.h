#pragma once

#include "Registry/ParameterRow.h"

#include <memory>
#include <span>
#include <string>

namespace kq {
class Component;
class ParameterMap;
class SimulationContext;
}

// Creates a unit with the host's parameters; missing ones have their default.
std::unique_ptr<kq::Component> makePowerPolicyUnit(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

// The parameters that hosts can set
std::span<const ParameterRow> powerPolicyUnitParameters();
