// Tests how the parameters that a platform gives for a model are checked, and completed by default values.

#include "Registry/ParameterCompletion.h"

#include "Framework/Component.h"
#include "Framework/Simulation.h"
#include "Registry/CpuProfile.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

std::vector<std::string> everyModel()
{
    auto names = TargetInfoRegistry::listNames();
    names.push_back("GICv3IRI");
    return names;
}

// All parameters of a model, with the default values that platforms can read.
kq::ParameterMap publishedDefaults(const std::string &name)
{
    const auto &model = *TargetInfoRegistry::findByName(name);
    kq::ParameterMap parameters;
    for (const ModelPart &part : model.getParts(name, model.matchName(name)))
        for (const ParameterRow &parameter : part.parameters) {
            const std::string key = part.instanceName.empty() ? parameter.name : part.instanceName + "." + parameter.name;
            if (parameter.type == zorvane::ParameterType::String)
                parameters.set(key, parameter.defaultString);
            else
                parameters.set(key, parameter.defaultValue);
        }
    return parameters;
}

std::string refusal(const std::string &model, const kq::ParameterMap &parameters)
{
    InternalCpuFactory *made = nullptr;
    makeCpuFactory(model.c_str(), &made, nullptr);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    Simulation simulation;
    kq::Component *component = nullptr;
    std::string error;
    factory->instantiate(&component, &simulation, "cluster", parameters, &error);
    const std::unique_ptr<kq::Component> owned(component);
    return error;
}

}

// A platform may read the default values and give them explicitly. It must get the same model as without parameters.
TEST(ParameterCompletion, AModelIsWhatItsPublishedDefaultsSay)
{
    for (const std::string &name : everyModel()) {
        const auto &model = *TargetInfoRegistry::findByName(name);
        if (publishedDefaults(name).contains("subcluster0.NUM_CORES"))
            continue; // a model with subclusters has fewer cores by default than its parameters describe
        const kq::ParameterMap bare = completeParameters(model, name, {}), spelledOut = completeParameters(model, name, publishedDefaults(name));
        for (const auto &[parameter, value] : spelledOut)
            EXPECT_EQ(bare.valueOrEmpty(parameter), value) << name << ": " << parameter;
        EXPECT_EQ(bare.size(), spelledOut.size()) << name;
    }
}

TEST(ParameterCompletion, EveryModelCanBeMadeWithoutParameters)
{
    for (const std::string &name : everyModel())
        EXPECT_EQ(refusal(name, {}), "") << name;
}

TEST(ParameterCompletion, HostsHearOfMistakes)
{
    const struct {
        const char *model;
        kq::ParameterMap parameters;
        const char *error;
    } cases[] = {
        {"QOR_Sarnv8-A_MP", {{"NUM_CORES", "two"}}, "parameter 'NUM_CORES' can't be 'two': it is a whole number"},
        {"QOR_Sarnv8-A_MP", {{"NUM_CORES", "9"}}, "parameter 'NUM_CORES' can't be '9': it lies between 0 and 8"},
        {"QOR_Sarnv8-A_MP", {{"has_el2", "maybe"}}, "parameter 'has_el2' can't be 'maybe': it is true or false"},
        {"QOR_Sarnv8-A_MP", {{"RVBAR", "0"}}, "the model has no parameter 'RVBAR'; the core's is 'cpu0.RVBAR'"},
        {"QOR_Pravo-Folby", {{"cpu0.RVBARADDR", "here"}}, "parameter 'cpu0.RVBARADDR' can't be 'here': it is a whole number"},
        {"QOR_Pravo-Hestra", {{"cpu4.RVBARADDR", "0"}}, "the model has no parameter 'cpu4.RVBARADDR'"},
        {"QOR_Pravo-Oskel", {{"NUM_IRQS", "4"}}, "the model has no parameter 'NUM_IRQS'"},
        {"QOR_Sarnv8-A_MP", {{"has_el2", "true"}, {"has_ras", "true"}, {"PA_SIZE", "0x30"}, {"cpu7.RVBAR", "0x40"}}, ""},
        {"QOR_Pravo-Folby", {{"NUM_CORES", "6"}, {"cpu5.CONFIG64", "1"}}, ""},
        {"QOR_Sarnv8-A_MP", {{"subcluster0.amu_mmap_address", ""}}, ""},
        {"QOR_Sarnv8-A_MP", {{"subcluster0.memory.percent_of_stexes_to_fail", "40"}}, ""},
        {"QOR_Sarnv8-A+Sarnv8-A_MP", {{"subcluster3.PA_SIZE", "40"}, {"subcluster3.memory.l2_cache.is_inner_cacheable", "1"}, {"cpu7.RVBAR", "0"}}, ""},
        {"QOR_Sarnv8-A+Sarnv8-A_MP", {{"subcluster3.PA_SIZ", "40"}}, "the model has no parameter 'subcluster3.PA_SIZ'"},
        {"QOR_Sarnv8-A+Sarnv8-A_MP", {{"subcluster9.PA_SIZE", "40"}}, "the model has no parameter 'subcluster9.PA_SIZE'"},
        {"QOR_Sarnv8-A+Sarnv8-A_MP", {{"cpu7.RVBA", "0"}}, "the model has no parameter 'cpu7.RVBA'"},
        {"QOR_Sarnv8-A_MP", {{"subcluster0.PA_SIZE", "40"}}, "the model has no parameter 'subcluster0.PA_SIZE'"},
    };
    for (const auto &test : cases)
        EXPECT_EQ(refusal(test.model, test.parameters), test.error);
}

// A platform may give all its models the same parameters. For some that a model lacks, there is only a warning.
TEST(ParameterCompletion, HostsHearOfSettingsThatAProductLacks)
{
    testing::internal::CaptureStdout();
    EXPECT_EQ(refusal("QOR_Torvik", {{"abort_execution_from_device_memory", "1"}, {"advsimd_overread", "false"}}), "");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "WARNING: the model doesn't offer the parameter 'abort_execution_from_device_memory', which stays 0\n");
}
