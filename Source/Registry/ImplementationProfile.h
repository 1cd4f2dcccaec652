#pragma once

#include <functional>
#include <string>

namespace kq {
class ParameterMap;
}

// Which of the architecture's models can take the choices of a product: none those of version 7.
enum class ProductGeneration { Version7, Version8, Version9 };

// Lets the architecture's model take the implementation-defined choices of a product: the one that KORVEX_SARNV8_PROFILE
// or KORVEX_SARN_A_PROFILE names, else the parameter "impdef_regs_and_unpred_from_implementation". The product's values
// replace all others, and standard error tells of those that the host gave and that contradict it. Throws
// std::invalid_argument when there is no such product; the name "list" prints those there are. The host may know what it gave by
// other names.
void applyImplementationProfile(kq::ParameterMap &parameters, const kq::ParameterMap &given, const std::string &instanceName,
                                ProductGeneration generation, const std::function<std::string(const std::string &name)> &hostNameOf = std::identity());
