/*
 * Checks the parameters that models offer against a list, and their descriptions against each
 * other. Both tests get the parameters from parametersOf, which asks a model's factory and makes
 * no machine.
 */
#include "Registry/InternalCpuFactory.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <sstream>
#include <string>

// Models that are made by their names have the parameters that their documentation describes.

namespace {

constexpr struct {
    const char *model, *parameters;
} products[] = {
#include "Catalogue/ProductParameters.inc"
};

std::map<std::string, ParameterRow> parametersOf(const std::string &model)
{
    // The factory comes as a raw pointer and is owned here from the moment it has been made. The
    // rows are copied into the map because it is deleted on return. A model that can't be made
    // yields an empty map.
    InternalCpuFactory *made = nullptr;
    if (makeCpuFactory(model.c_str(), &made, nullptr) != InternalCpuFactory::Success)
        return {};
    const std::unique_ptr<InternalCpuFactory> factory(made);
    std::map<std::string, ParameterRow> all;
    for (const ModelPart &part : factory->getParts())
        for (const ParameterRow &parameter : part.parameters)
            all.emplace((part.instanceName.empty() ? "" : part.instanceName + ".") + parameter.name, parameter);
    return all;
}

}

TEST(Models, OfferTheirParameters)
{
    for (const auto &[model, list] : products) {
        const auto offered = parametersOf(model);
        std::istringstream words(list);
        for (std::string word; words >> word;) {
            const std::string name = word.substr(0, word.find('='));
            const auto found = offered.find(name);
            // Ends the whole test, unlike the checks below, because "found" is dereferenced next.
            ASSERT_NE(found, offered.end()) << model << " lacks " << name;
            const ParameterRow &parameter = found->second;
            char *end;
            // A word looks like "size=0x4[1..8]": base 0 also accepts hexadecimal numbers, and
            // "end" stops at the bracket. From there, one character is skipped before the minimum
            // 1 and two before the maximum 8. Without a bracket only the default is checked.
            EXPECT_EQ(parameter.defaultValue, std::strtoll(word.c_str() + name.size() + 1, &end, 0)) << model << ": " << name;
            if (*end != '[')
                continue;
            EXPECT_EQ(parameter.minimum, std::strtoll(end + 1, &end, 0)) << model << ": " << name;
            EXPECT_EQ(parameter.maximum, std::strtoll(end + 2, &end, 0)) << model << ": " << name;
        }
    }
}

TEST(Models, NameParametersOfTheirOwnWhereOneNeedsAnother)
{
    for (const std::string &model : TargetInfoRegistry::listNames()) {
        const auto offered = parametersOf(model);
        for (const auto &[name, parameter] : offered) {
            const std::string text = parameter.description, condition = " only used when ";
            const std::size_t start = text.find(condition), end = text.find("=true", start);
            if (start == text.npos || end == text.npos)
                continue;
            // If "cpu0.size" is described as "only used when wide=true", "needed" is "wide" and
            // "part" is "cpu0.", so "cpu0.wide" or "wide" must exist. A name without a dot has an
            // empty part, since npos + 1 is 0.
            const std::string needed = text.substr(start + condition.size(), end - start - condition.size()), part = name.substr(0, name.rfind('.') + 1);
            EXPECT_TRUE(offered.contains(part + needed) || offered.contains(needed)) << model << ": " << name << ": " << text;
        }
    }
}
