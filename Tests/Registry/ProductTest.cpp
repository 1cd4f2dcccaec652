// Tests models of products and of clusters with several products: names, parameters, and what their cores have.

#include "EnvironmentSetting.h"
#include "Registry/Product.h"

#include "Core/Component/Core.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Features/CoreCacheConfiguration.h"
#include "Features/CoreFeatures.h"
#include "Framework/ParameterMap.h"
#include "Host/Machine.h"
#include "Registry/ImplementationProfile.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/ParameterCompletion.h"
#include "Registry/ProcessorComponent.h"
#include "Registry/TargetInfoRegistryObject.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

namespace {

// A parameter that the model offers for one of its parts, or null.
const zorvane::OskiParameterInfo_t *find(const InternalCpuFactory &factory, const std::string &part, const std::string &name)
{
    for (std::uint32_t i = 0; i < factory.getParameterCount(); ++i)
        for (const auto &parameter : factory.getParameter(i)->parameters)
            if (factory.getParameter(i)->instanceName == part && parameter.name == name)
                return &parameter;
    return nullptr;
}

}

TEST(Product, OffersItsOwnParameters)
{
    InternalCpuFactory *made = nullptr;
    ASSERT_EQ(makeCpuFactory("QOR_Pravo-Gumbra", &made, nullptr), InternalCpuFactory::Success);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    const auto *size = find(*factory, "", "l2cache-size");
    ASSERT_TRUE(size);
    EXPECT_EQ(size->defaultValue, 0x80000);
    EXPECT_EQ(size->minimum, 0x40000);
    EXPECT_EQ(size->maximum, 0x800000);
    EXPECT_TRUE(find(*factory, "cpu3", "RVBARADDR"));
    EXPECT_EQ(find(*factory, "cpu0", "SMPEN")->defaultValue, 0);
    EXPECT_EQ(find(*factory, "cpu0", "RVBAR"), nullptr) << "the general model's name";
    EXPECT_EQ(find(*factory, "", "PA_SIZE"), nullptr);
}

// Parameters of the unit that all cores share are only offered by models that have it, and not all of them by each.
TEST(Product, OffersWhatItsClusterHas)
{
    constexpr struct {
        const char *model, *parameter;
        bool isOffered;
    } cases[] = {
        {"QOR_Pravo-Gumbra", "diagnostics", false}, {"QOR_Pravo-Hibbet", "diagnostics", true}, {"QOR_Pravo-Furno", "diagnostics", false},
        {"QOR_Pravo-Gumbra", "patch_level", false}, {"QOR_Pravo-Gumbra", "revision_number", true}, {"QOR_Pravo-Halvo", "bus_type", false},
        {"QOR_Pravo-Furno", "bus_type", true}, {"QOR_Pravo-Hibbet", "num_nodes", false}, {"QOR_Pravo-Jarlo", "num_nodes", true},
        {"QOR_Pravo-Jarlo", "has_internal_ppu_support", true},
    };
    for (const auto &[model, parameter, isOffered] : cases) {
        InternalCpuFactory *made = nullptr;
        ASSERT_EQ(makeCpuFactory(model, &made, nullptr), InternalCpuFactory::Success);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        EXPECT_EQ(find(*factory, "", parameter) != nullptr, isOffered) << model << ' ' << parameter;
    }
}

TEST(Product, IsKnownByItsNameAndSizes)
{
    constexpr struct {
        const char *name;
        std::uint32_t cores;
    } cases[] = {
        {"QOR_Pravo-Folby", 4}, {"QOR_Pravo-Folbyx3", 3}, {"QOR_Pravo-Folbyx5", 0}, {"QOR_Pravo-Furnox8", 8}, {"QOR_Pravo-Furnox5", 0},
        {"QOR_Pravo-Hibbetx2", 2}, {"QOR_Pravo-Hibbetx3", 0}, {"QOR_Pravo-Izmox6", 6}, {"QOR_Pravo-Furno", 9}, {"QOR_Pravo-Jarlox3", 3}, {"QOR_Pravo-Jarlox5", 0}, {"QOR_Kavlo-Kelbin", 8}, {"QOR_PravoLurvox6", 6}, {"QOR_PravoLurvox5", 0},
        {"QOR_Kavlo-Korsix2", 0}, {"qor_pravo-folby", 0},
        {"QOR_Sarn-A_MP", 8}, {"QOR_Sarn-A_MPx2", 0}, {"QOR_Pravo-Dimor", 4}, {"QOR_Pravo-Dimorx2", 2}, {"QOR_Pravo-Dimorx5", 0},
    };
    for (const auto &[name, cores] : cases) {
        const auto *model = TargetInfoRegistry::findByName(name);
        EXPECT_EQ(model ? model->matchName(name) : 0, cores) << name;
        if (cores && std::isdigit(std::string_view(name).back())) {
            EXPECT_EQ(completeParameters(*model, name, {{"NUM_CORES", "1"}}).getUint32("NUM_CORES"), cores) << name;
        }
    }
}

TEST(Product, CanBeTakenAsExampleByTheArchitecturesModel)
{
    kq::ParameterMap parameters{{"impdef_regs_and_unpred_from_implementation", "QOR_Pravo-Gumbra"}, {"has_el2", "0"}, {"l2cache-size", "0"}};
    testing::internal::CaptureStderr();
    applyImplementationProfile(parameters, kq::ParameterMap(parameters), "cluster", ProductGeneration::Version8);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "warning: cluster.has_el2=0x0: for QOR_Pravo-Gumbra value should be 0x1\n");
    EXPECT_EQ(parameters.getUint32("l2cache-size"), 0x80000u);
    EXPECT_EQ(parameters.getUint32("PA_SIZE"), 40u);

    parameters.set("impdef_regs_and_unpred_from_implementation", "list");
    testing::internal::CaptureStderr();
    EXPECT_THROW(applyImplementationProfile(parameters, kq::ParameterMap(parameters), "cluster", ProductGeneration::Version8), std::invalid_argument);
    const std::string list = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(list.starts_with("Available profiles are:\n- QOR_Pravo-Gadrel\n- QOR_Pravo-Folby\n")) << list;
    EXPECT_EQ(list.find("Dornal"), std::string::npos);

    parameters.set("impdef_regs_and_unpred_from_implementation", "QOR_Pravo-Gumbra");
    testing::internal::CaptureStderr();
    EXPECT_THROW(applyImplementationProfile(parameters, kq::ParameterMap(parameters), "cluster", ProductGeneration::Version9), std::invalid_argument);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Available profiles are:\n") << "a product of the other generation";

    parameters = {{"impdef_regs_and_unpred_from_implementation", "QOR_Pellin"}, {"cpu1.cti-number_of_claim_bits", "7"}};
    testing::internal::CaptureStderr();
    applyImplementationProfile(parameters, kq::ParameterMap(parameters), "cluster", ProductGeneration::Version9);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "warning: cluster.cpu1.cti-number_of_claim_bits=0x7: for QOR_Pellin value should be 0x4\n")
        << "a value for the whole cluster, which the host gives for a core";
}

TEST(ArchitecturesModel, OfVersion9OffersItsExtensionsLast)
{
    InternalCpuFactory *made = nullptr;
    ASSERT_EQ(makeCpuFactory("QOR_Sarn-A_MP", &made, nullptr), InternalCpuFactory::Success);
    const std::unique_ptr<InternalCpuFactory> factory(made);
    const auto &parameters = factory->getParameter(0)->parameters;
    ASSERT_GT(parameters.size(), 24u);
    EXPECT_STREQ(parameters[parameters.size() - 24].name, "has_tme");
    EXPECT_STREQ(parameters.back().name, "has_qor_v9-0");
    EXPECT_STREQ(factory->getParameter(0)->targetInfo.componentName, "Cluster_QOR_Sarn-A_MP");
    EXPECT_TRUE(find(*factory, "", "has_el3")) << "those of every model";
}

// Operating systems tell cores apart by MPIDR, which also says whether its lowest field counts threads.
TEST(Product, NumbersItsCores)
{
    constexpr struct {
        const char *model;
        std::uint64_t secondCore;
    } cases[] = {{"QOR_Sarnv8-A_MP", 0x80000001}, {"QOR_Pravo-Folby", 0x80000001}, {"QOR_Pravo-Furno", 0x81000100}, {"QOR_Pravo-Hurlo", 0x81000100},
               {"QOR_Kavlo-Kelbin", 0x81000001}};
    for (const auto &[model, expected] : cases) {
        host::Machine machine(model, {{"NUM_CORES", "2"}});
        const CoreStateRuvel &state = *machine.getCore(1).getState().asCoreStateRuvel();
        EXPECT_EQ(state.mpidr, expected) << model;
        EXPECT_EQ(state.features.multithreaded, expected == 0x81000001) << model;
    }
}

// NUM_CORES gives the cluster more cores than the model has by its name.
TEST(Product, HasTheSameUnitsInEachCore)
{
    for (const char *model : {"QOR_Pravo-Folby", "QOR_Sarnv8-A_MPx2"}) {
        host::Machine machine(model, {{"NUM_CORES", "8"}});
        const CoreFeatures &first = machine.getCore(0).getState().features, &last = machine.getCore(7).getState().features;
        EXPECT_NE(first.floatingPointVersion, 0u) << model;
        EXPECT_EQ(last.floatingPointVersion, first.floatingPointVersion) << model;
        EXPECT_EQ(last.breakpointCount, first.breakpointCount) << model;
    }
}

// The first revision of this product has no AArch32, even if a parameter asks for it.
TEST(Product, JarloHasNoAArch32InItsFirstRevision)
{
    for (const bool isFirst : {true, false}) {
        host::Machine machine("QOR_Pravo-Jarlo", {{"NUM_CORES", "1"}, {"revision_number", isFirst ? "0" : "1"}, {"max_32bit_el", "0"}});
        EXPECT_EQ(machine.getCore().getState().features.max32BitEL, isFirst ? -1 : 0);
    }
}

// A product that is a single core, without a cluster around it, has the component's own name; cores of clusters have one below it.
TEST(Product, HasTheNameOfItsComponentWhereItIsACore)
{
    for (const auto &[model, name] : {std::pair("QOR_Pravo-Bluvo", "cluster"), {"QOR_Pravo-Lefto", "cluster.cpu0"}})
        EXPECT_EQ(host::Machine(model, {}).getCore().getState().getInstanceName(), name) << model;
}

TEST(Product, CanGiveOneCoreOtherCaches)
{
    testing::internal::CaptureStderr();
    host::Machine machine("QOR_Pravo-Obrin", {{"NUM_CORES", "3"}, {"icache-size", "0x8000"}, {"cpu1.icache-size", "0x4000"}, {"memory.log2_granule_size", "9"}});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "nobody has chosen anything wrong";
    auto &cluster = dynamic_cast<ProcessorComponent &>(machine.getModel());
    const auto bytesOf = [&](std::uint32_t core) {
        const cache::Geometry cache = cluster.getCoreCaches(core).instructionCaches[0].geometry();
        return cache.sets * cache.ways * cache.lineLength;
    };
    EXPECT_EQ(bytesOf(0), 0x8000u);
    EXPECT_EQ(bytesOf(1), 0x4000u);
    EXPECT_EQ(bytesOf(2), 0x8000u);
}

TEST(Product, StartsEachThreadWhereItIsTold)
{
    host::Machine machine("QOR_Kavlo-Kelbin", {{"cpu0.thread1.RVBARADDR", "0x4000"}});
    EXPECT_EQ(machine.getCore(0).getState().asCoreStateRuvel()->readRvbar(), 0u);
    EXPECT_EQ(machine.getCore(1).getState().asCoreStateRuvel()->readRvbar(), 0x4000u);
}

TEST(Product, HasAsManyCoresAsItsTestBenchWants)
{
    const std::string model = "QOR_Pravo-BexilMPx2";
    const char *const variable = "KORVEX_NUM_CORES";
    const kq::ParameterMap onTestBench{{"IS_VALIDATION", "1"}};
    const auto hasThird = [&] { return completeParameters(*TargetInfoRegistry::findByName(model), model, onTestBench).contains("cpu2.CFGEND"); };
    EXPECT_FALSE(hasThird());
    const EnvironmentSetting setting(variable, "4");
    EXPECT_TRUE(hasThird());
}

TEST(MixedCluster, HasCoresOfSeveralProducts)
{
    host::Machine machine("QOR_Pravo-Furno_Pravo-Halvo", {{"subcluster0.NUM_CORES", "4"}, {"subcluster1.NUM_CORES", "4"}, {"cpu5.RVBARADDR", "0x1000"}});
    const std::uint32_t midrOfFurno = host::Machine("QOR_Pravo-Furno", {}).getCore().getState().features.midr;
    for (std::uint32_t core = 0; core < 8; ++core) {
        const CoreStateRuvel &state = *machine.getCore(core).getState().asCoreStateRuvel();
        EXPECT_EQ(state.mpidr, 0x81000000 | core << 8) << core;
        EXPECT_EQ(state.features.midr == midrOfFurno, core < 4) << core;
        EXPECT_EQ(state.readRvbar(), core == 5 ? 0x1000u : 0u) << core;
    }
}

TEST(MixedCluster, OffersWhatItsUnitHas)
{
    constexpr struct {
        const char *model, *parameter;
        std::int64_t value;
        const char *port;
    } cases[] = {
        {"QORPravoJarlox4JX_PravoJentikx4JX", "has_internal_ppu_support", 1, "smpen"},
        {"QORPravoJarlox4JX_PravoJentikx3JX_PravoKaldox1JX", "l3cache-has_mpam", 1, "rvbaraddr"},
        {"QORPravoJarlox4JX_Vindarx4JX_Torvikx2JX", "core_power_on_by_default", 0, "sporeset"},
        {"QOR_Pravo-Furnox1_Pravo-Halvox1", "diagnostics", 0, "aa64naa32"},
    };
    for (const auto &[model, name, value, port] : cases) {
        InternalCpuFactory *made = nullptr;
        ASSERT_EQ(makeCpuFactory(model, &made, nullptr), InternalCpuFactory::Success);
        const std::unique_ptr<InternalCpuFactory> factory(made);
        const auto *parameter = find(*factory, "", name);
        ASSERT_TRUE(parameter) << model << ' ' << name;
        EXPECT_EQ(parameter->defaultValue, value) << model << ' ' << name;
        host::Machine machine(model, {});
        machine.load(QUORIN_ROOT "/Guests/hello.elf");
        testing::internal::CaptureStdout();
        machine.run(10'000);
        EXPECT_NE(testing::internal::GetCapturedStdout().find('H'), std::string::npos) << model << " runs";
        EXPECT_TRUE(machine.getModel().findPortIfExists(port) || machine.getModel().findPortIfExists(port, 0)) << model << ' ' << port;
    }
}

// Both products share this cache. Its parameter has the range of the first one, which is larger than that of the second one.
TEST(MixedCluster, TakesTheSizesThatItOffers)
{
    const std::string name = "QOR_Pravo-Furnox1_Pravo-Halvox1", largest = "8388608";
    const kq::ParameterMap parameters = completeParameters(*TargetInfoRegistry::findByName(name), name, {{"l3cache-size", largest}});
    for (const char *const subcluster : {"subcluster0", "subcluster1"})
        EXPECT_EQ(parameters.subset(subcluster).valueOrEmpty("l3cache-size"), largest) << subcluster;
}

// Cores that can run in lock-step come in pairs, so that an odd number is corrected.
TEST(MixedCluster, WantsPairsOfCoresThatCanWorkAsOne)
{
    testing::internal::CaptureStdout();
    host::Machine machine("QOR_Pravo-Gilvo_Pravo-Hibbet", {{"subcluster0.NUM_CORES", "3"}});
    EXPECT_NE(testing::internal::GetCapturedStdout().find("NUM_CORES parameter cannot be odd in a subcluster, using default value"), std::string::npos);
    EXPECT_EQ(machine.getCore(8).getState().features.midr, host::Machine("QOR_Pravo-Hibbet", {}).getCore().getState().features.midr); // after four cores with two threads each
}

TEST(ArchitecturesModel, LooksAtItsSignalsAfterEachInstructionIfAsked)
{
    for (const char *const withoutAnnotation : {"1", "0"}) {
        const EnvironmentSetting annotation("KORVEX_DISABLE_TA", withoutAnnotation);
        host::Machine machine("QOR_Sarnv8-A_MP", {{"scheduler_mode", "1"}});
        EXPECT_EQ(machine.getCore().getState().getMaxLatency(), 1u);
        EXPECT_EQ(machine.getCore().getScheduler().getTicksPerCall(), 1u);
        machine.run(100'000);
        EXPECT_EQ(machine.getCore().getScheduler().getTicksPerCall(), 1u);
    }
}

// Runs an A64 program on each product that has AArch64.
TEST(Product, Runs)
{
    for (const Product *product : getProducts()) {
        const std::string name = product->name;
        // These products have no AArch64.
        if (name == "QOR_Pravo-Fenwi" || name == "QOR_PravoLurvo" || name == "QOR_Pravo-Lysko" || product->get(&Product::generation) == ProductGeneration::Version7)
            continue;
        host::Machine machine(name, {});
        machine.load(QUORIN_ROOT "/Guests/hello.elf");
        testing::internal::CaptureStdout();
        machine.run();
        EXPECT_EQ(testing::internal::GetCapturedStdout(), "Hello from the guest\n") << name;
    }
}
