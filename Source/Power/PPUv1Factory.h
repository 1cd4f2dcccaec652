#pragma once

#include "Registry/ComponentFactory.h"
#include "Registry/ParameterRow.h"

#include <span>

// Makes power policy units ("PPUv1") from what a host gives; the rest has its published default.
std::unique_ptr<kq::ComponentFactory> makePowerPolicyUnitFactory();

// What hosts can set
std::span<const ParameterRow> powerPolicyUnitParameters();
