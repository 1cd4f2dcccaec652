#pragma once

#include <functional>
#include <string>

namespace kq {
class ParameterMap;
}

// Products say in their own few parameters what the controller asks in many.
namespace GICv3 {

kq::ParameterMap translateOrbBrisa(const kq::ParameterMap &parameters);
// OrbCinder, OrbDaro and OrbEmber
kq::ParameterMap translateOrb(const kq::ParameterMap &parameters, const std::string &product);

// A parameter, or the lines of the file that "NAME-file" names.
std::string readParameterText(const kq::ParameterMap &parameters, const std::string &name);

// All parameters that make a difference, with the lines of such files in place of their names: whoever compares controllers asks what they were told.
kq::ParameterMap withTextsOfFiles(const kq::ParameterMap &parameters);

// Version 4.1 always has translation services, with the tables that they need. Tells what was given otherwise.
kq::ParameterMap fitToVersion(const kq::ParameterMap &parameters, const std::function<void(const std::string &)> &warn);

}
