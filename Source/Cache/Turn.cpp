#include "Cache/Turn.h"

#include "Framework/EnvironmentVariables.h"

namespace cache {

std::string Turn::findWrongChoice()
{
    const std::string choice = EnvironmentVariables::get_env("QV_REENTRANCY_SUPPORT").value_or("");
    if (choice.empty() || choice == "on" || choice == "off" || choice == "cacheglobal")
        return "";
    return "unknown value '" + choice + "' for QV_REENTRANCY_SUPPORT env var. Possible values:\n"
           "    'on': hazard checking per cache line (normal mode)\n"
           "    'off': no hazard checking (use only for single master systems)\n"
           "    'cacheglobal': hazard checking globally for cache (not per cache line, testing feature, provokes more hazards than necessary)\n"
           "    default when env var is not set or empty is 'on'\n";
}

}
