#pragma once

#include <functional>
#include <string>

namespace kq {
class ParameterMap;
}

// The generations of the architecture's models and of products. A model can only take the choices of products of its own generation.
enum class ProductGeneration { Version7, Version8, Version9 };

// Gives the architecture's model the implementation-defined choices of a product. The product is named by the environment variable
// KORVEX_SARNV8_PROFILE or KORVEX_SARN_A_PROFILE, or else by the parameter "impdef_regs_and_unpred_from_implementation". Its values replace
// all others; a warning on standard error names the host's settings that contradict it. Throws std::invalid_argument if there is no such
// product; the name "list" lists all. hostNameOf returns the host's name for a parameter.
void applyImplementationProfile(kq::ParameterMap &parameters, const kq::ParameterMap &given, const std::string &instanceName,
                                ProductGeneration generation, const std::function<std::string(const std::string &name)> &hostNameOf = std::identity());
