#pragma once

#include <functional>
#include <string>

namespace kq {
class ParameterMap;
}

// Turns the few parameters of products into the many of the general model.
namespace GICv3 {

kq::ParameterMap translateOrbBrisa(const kq::ParameterMap &parameters);
// OrbCinder, OrbDaro and OrbEmber
kq::ParameterMap translateOrb(const kq::ParameterMap &parameters, const std::string &product);

// The value of a parameter, or the contents of the file that the parameter "NAME-file" names.
std::string readParameterText(const kq::ParameterMap &parameters, const std::string &name);

// What checkpoints compare to see whether a state fits a controller: its parameters, with the contents of files in place of their names.
kq::ParameterMap withTextsOfFiles(const kq::ParameterMap &parameters);

// Corrects parameters that GICv4.1 doesn't allow: it always has a translation service (ITS) with tables, and no direct LPIs.
kq::ParameterMap fitToVersion(const kq::ParameterMap &parameters, const std::function<void(const std::string &)> &warn);

}
