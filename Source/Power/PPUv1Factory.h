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

// From what a host gives; the rest has its published default.
std::unique_ptr<kq::Component> makePowerPolicyUnit(const std::string &instanceName, kq::SimulationContext *context, const kq::ParameterMap &parameters);

// What hosts can set
std::span<const ParameterRow> powerPolicyUnitParameters();
