#include "Framework/BackendCommand.h"
#include "Framework/Version.h"
#include "Registry/InternalCpuFactory.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <memory>

namespace {

// The library as a foreign host loads it, beside the copy that the tests are linked to.
class Library : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(handle) << dlerror(); }
    ~Library() override { dlclose(handle); }

    template<class Function>
    Function *find(const char *name)
    {
        auto *function = reinterpret_cast<Function *>(dlsym(handle, name));
        EXPECT_TRUE(function) << name;
        return function;
    }

    void *const handle = dlopen(QUORIN_BUILD "/libquorin.so", RTLD_NOW | RTLD_LOCAL);
};

} // namespace

TEST_F(Library, TellsItsVersion)
{
    int major = 0, minor = 0, patch = 0;
    find<decltype(getQuorinVersion)>("getQuorinVersion")(&major, &minor, &patch);
    EXPECT_EQ(std::tuple(major, minor, patch), std::tuple(11, 16, 26));
}

TEST_F(Library, DescribesItsModels)
{
    auto *make = find<decltype(makeCpuFactory)>("makeCpuFactory");
    InternalCpuFactory *made = nullptr;
    std::string error;
    EXPECT_EQ(make("QOR_Sarnv8-A_MPx2", nullptr, &error), InternalCpuFactory::Failure);
    EXPECT_EQ(error, "Invalid input, please provide a destination for the factory handle.");

    ASSERT_EQ(make("QOR_Sarnv8-A_MPx2", &made, &error), InternalCpuFactory::Success);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    std::string parts;
    for (std::uint32_t i = 0; const TargetInfoEntry *part = factory->getParameter(i); ++i)
        parts += part->instanceName + " ";
    EXPECT_EQ(parts, " cpu0 cpu1 l3_cache l2_cache cpu0.l2cache cpu1.l2cache cpu0.l1dcache cpu1.l1dcache cpu0.l1icache cpu1.l1icache "
                     "cpu0.itlb cpu1.itlb cpu0.dtlb cpu1.dtlb ");
    EXPECT_EQ(factory->getParameter(UINT32_MAX), nullptr);

    const TargetInfoEntry &cluster = *factory->getParameter(0);
    EXPECT_EQ(cluster.targetInfo.parameterCount, cluster.parameters.size());
    EXPECT_STREQ(cluster.parameters[0].name, "NUM_CORES");
    EXPECT_STREQ(cluster.targetInfo.componentName, "Cluster_QORSarnv8-A_MP");
    EXPECT_STREQ(factory->getParameter(2)->targetInfo.instanceName, "cpu1");

    ASSERT_EQ(make("qor_sarnv8-a_mp", &made, &error), InternalCpuFactory::Success) << "an unknown name is no failure";
    EXPECT_EQ(std::unique_ptr<InternalCpuFactory>(made)->getParameterCount(), 0u);
}

TEST_F(Library, PassesCommandsToTheHostsObject)
{
    struct Echo : BackendCommand {
        void execute(const std::string &command, std::string &reply) override { reply = command + "!"; }
    } echo;
    const char *reply = nullptr;
    std::uint64_t length = 0;
    EXPECT_EQ(find<decltype(DoBackendCallbackCommand)>("DoBackendCallbackCommand")(&echo, "stop now", 4, &reply, &length), 5u);
    EXPECT_STREQ(reply, "stop!");
    EXPECT_EQ(length, 5u);
}
