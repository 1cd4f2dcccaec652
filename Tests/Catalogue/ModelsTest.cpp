#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Host/Machine.h"
#include "Memory/MemoryInterface.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <set>
#include <sstream>
#include <string>

// Whoever makes a model by its name gets it as its documentation describes it.

namespace {

constexpr struct {
    const char *model, *parameters;
} products[] = {
#include "Catalogue/ProductParameters.inc"
};

std::map<std::string, ParameterRow> parametersOf(const std::string &model)
{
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

TEST(Models, AllStart)
{
    const auto names = TargetInfoRegistry::listNames();
    EXPECT_GT(names.size(), 60u);
    for (const std::string &name : names)
        EXPECT_NO_THROW(host::Machine(name, {}).run(1)) << name;
}

TEST(Models, EndWhileACoreHoldsAReservation)
{
    // A load-exclusive and an endless loop, in A32 and then in A64. The first two words only do something in A64: they jump there.
    constexpr std::uint32_t program[] = {0xD2800282, 0xD61F0040, 0xE3A01A01, 0xE1910F9F, 0xEAFFFFFE, 0xD2820001, 0x885F7C20, 0x14000000};
    constexpr std::uint16_t vectorsAndT32[] = {0x1000, 0, 9, 0, 0x2101, 0x0309, 0xE851, 0x0F00, 0xE7FE};
    const std::set<std::string> withoutExclusives = {"QOR_Pravo-Odmar", "QOR_Pravo-Opsel", "QOR_Prusk"};
    for (const std::string &name : TargetInfoRegistry::listNames()) {
        host::Machine machine(name, {});
        const CoreState &state = machine.getCore().getState();
        if (state.features.profile == CoreFeatures::MProfile)
            machine.write(0, vectorsAndT32, sizeof vectorsAndT32);
        else
            machine.write(0, program, sizeof program);
        machine.run(100);
        EXPECT_NE(state.memory->hasReservation(), withoutExclusives.contains(name)) << name;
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
            ASSERT_NE(found, offered.end()) << model << " lacks " << name;
            const ParameterRow &parameter = found->second;
            char *end;
            EXPECT_EQ(parameter.defaultValue, std::strtoll(word.c_str() + name.size() + 1, &end, 0)) << model << ": " << name;
            if (*end != '[')
                continue;
            EXPECT_EQ(parameter.minimum, std::strtoll(end + 1, &end, 0)) << model << ": " << name;
            EXPECT_EQ(parameter.maximum, std::strtoll(end + 2, &end, 0)) << model << ": " << name;
        }
    }
}
