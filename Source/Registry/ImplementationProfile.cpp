#include "Registry/ImplementationProfile.h"

#include "Framework/EnvironmentVariables.h"
#include "Registry/Product.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <vector>

void applyImplementationProfile(kq::ParameterMap &parameters, const kq::ParameterMap &given, const std::string &instanceName,
                                ProductGeneration generation, const std::function<std::string(const std::string &name)> &hostNameOf)
{
    const VariableName variable = generation == ProductGeneration::Version8 ? VariableName("KORVEX_SARNV8_PROFILE") : VariableName("KORVEX_SARN_A_PROFILE");
    static constexpr const char *parameter = "impdef_regs_and_unpred_from_implementation";

    const auto fromEnvironment = EnvironmentVariables::get_env(variable);
    const std::string name = fromEnvironment.value_or(parameters.valueOrEmpty(parameter));
    if (!fromEnvironment && name.empty())
        return;
    const auto isOfGeneration = [&](const Product &product) { return product.get(&Product::generation) == generation; };
    const Product *const product = Product::find(name);
    if (!product || !isOfGeneration(*product) || product->get(&Product::cannotBeImitated)) {
        std::fprintf(stderr, "Available profiles are:\n");
        for (const Product *const other : getProducts())
            if (isOfGeneration(*other) && !other->get(&Product::isUnlistedForImitation))
                std::fprintf(stderr, "- %s\n", other->name);
        if (name == "list")
            throw std::invalid_argument("No profile selected");
        std::string problem = fromEnvironment ? "Environment variable \"" : "Parameter \"";
        problem.append(fromEnvironment ? variable.text : parameter).append("\" is set but the value did not match any available profile");
        throw std::invalid_argument(problem);
    }
    constexpr CpuProfile::Cores all{.count = 16, .threads = 16};
    const CpuProfile &profile = profileOf(*product);
    profile.checkFixedValues(given, instanceName, hostNameOf, all,
                             [](const std::string &text) { std::fprintf(stderr, "warning: %s\n", text.c_str()); });
    profile.addValues(parameters, all, true);
    if (product->get(&Product::unit) != SharedUnit::None)
        parameters.set("dxm_kind", generation == ProductGeneration::Version9 ? "C" : "B");
    parameters.set("cpu_profile", name);
}
