#pragma once

#include "Framework/ParameterMap.h"

#include <string>
#include <utility>
#include <vector>

class InternalCpuFactory;

namespace host {

// NAME and VALUE as the user gave them.
using Settings = std::vector<std::pair<std::string, std::string>>;

// The parameters to build a model with: its published defaults, what is switched off because it isn't built yet, and the
// user's settings on top. Throws std::runtime_error for a setting that the model can't take.
kq::ParameterMap modelParameters(const InternalCpuFactory &factory, const Settings &settings);

// For people: a line for each parameter, with its default, its range and what it is for.
std::string describeParameters(const InternalCpuFactory &factory);

// Throws std::runtime_error for a setting that changes a parameter that the model hasn't read: it would do nothing.
void requireEffect(const InternalCpuFactory &factory, const Settings &settings, const std::set<std::string> &reads);

} // namespace host
