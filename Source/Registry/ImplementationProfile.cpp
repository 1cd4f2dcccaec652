#include "Registry/ImplementationProfile.h"

#include "Framework/EnvironmentVariables.h"
#include "Registry/CpuProfile.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <vector>

// No product model is built yet; each will add its profile here.
static const std::vector<const CpuProfile *> profiles;

void applyImplementationProfile(kq::ParameterMap &parameters, const std::string &instanceName)
{
    static constexpr const char *variable = "KORVEX_SARNV8_PROFILE";
    static constexpr const char *parameter = "impdef_regs_and_unpred_from_implementation";

    const auto fromEnvironment = QVEnvironmentVariables::get_env(variable);
    const std::string name = fromEnvironment.value_or(parameters.valueOf(parameter));
    if (!fromEnvironment && name.empty())
        return;
    const auto found
        = std::find_if(profiles.begin(), profiles.end(), [&](const CpuProfile *p) { return p->getName() == name; });
    if (found == profiles.end() || name == "list") {
        std::fprintf(stderr, "Available profiles are:\n");
        for (const CpuProfile *profile : profiles)
            std::fprintf(stderr, "- %s\n", profile->getName().c_str());
        if (name == "list")
            throw std::invalid_argument("No profile selected");
        throw std::invalid_argument(std::string(fromEnvironment ? "Environment variable \"" : "Parameter \"")
                                    + (fromEnvironment ? variable : parameter)
                                    + "\" is set but the value did not match any available profile");
    }
    constexpr CpuProfile::Cores all{.count = 16, .threads = 16};
    (*found)->checkFixedValues(parameters, instanceName, all,
                               [](const std::string &text) { std::fprintf(stderr, "warning: %s\n", text.c_str()); });
    (*found)->addValues(parameters, all, true);
    parameters.set("cpu_profile", name);
}
