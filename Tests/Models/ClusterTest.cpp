// Tests what a cluster connects: cores, bus ports, signals, and an interrupt controller. Some of the cores are stand-ins.

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Core/Component/PowerChannel.h"
#include "Core/Component/ProcessorCore.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/ComponentTraces.h"
#include "Framework/ComponentTrace.h"
#include "Framework/MasterClock.h"
#include "Framework/Simulation.h"
#include "Framework/TraceListener.h"
#include "Memory/CoreMemory.h"
#include "Memory/DataSide/MemoryAccess.h"
#include "Models/Cluster.h"
#include "Models/SharedCryptoManager.h"
#include "Registry/CompleteModel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

namespace {

// A core that can be reset but not run.
struct TestCore : ProcessorCore {
    TestCore(const std::string &name, const ClusterConfiguration::Core &records) : name(name), records(records) {}

    void configure(const CoreResetInputs &, const SemiHostConfig &, const std::string &) override {}
    void createState() override
    {
        state = std::make_unique<CoreStateRuvel>(name, records.features);
        state->registerTraceSources();
    }
    CoreState &getState() override { return *state; }
    void createUnits(CounterComponent *) override { registers.attachCore(*state); }
    void setResetInput(bool CoreResetInputs::*input, bool level) override { resetInputs.*input = level; }
    SysCoproc &getSystemRegisters() override { return registers; }
    void attachMemory(CoreMemory &memory) override { state->attachMemory(memory); }
    void setUnpredictablePolicy(UnpredictablePolicy *policy) override { state->unpredictablePolicy = policy; }
    void interconnect(kq::ClockSignal &) override {}
    void start() override { state->reset(false, true); }
    void disconnect() override {}
    void terminate() override {}
    bool annotateTime(bool) override { return true; }

    const std::string name;
    const ClusterConfiguration::Core &records;
    SysCoproc registers;
    CoreResetInputs resetInputs;
    std::unique_ptr<CoreStateRuvel> state;
};

std::unique_ptr<ProcessorCore> makeTestCore(ProcessorComponent &, const std::string &name, const ClusterConfiguration::Core &records)
{
    return std::make_unique<TestCore>(name, records);
}

// The parameters of the smallest useful model
kq::ParameterMap smallModel(const kq::ParameterMap &changes = {})
{
    kq::ParameterMap parameters = modelParameters(
        {{"max_32bit_el", "-1"}, {"l2cache-size", "0"}, {"MIDR", "0x410fd0f0"}, {"AIDR", "0x123"}, {"cpu0.RVBAR", "0x4000"}});
    parameters.set("cpu_type", "QOR_Sarnv8-A_MP");
    parameters.merge(changes);
    return parameters;
}

struct ClusterTest : testing::Test {
    void build(const kq::ParameterMap &changes = {})
    {
        cluster = std::make_unique<Cluster>("top:cluster", &simulation, smallModel(changes), makeTestCore);
        kq::connectPorts(clock.findPort("clk_out"), cluster->findPort("clk_in"));
        kq::connectPorts(cluster->findPort("qxbus_m0"), ram.findPort("qxbus_s"));
        kq::connectPorts(host, cluster->findPort("$control"));
        host.init();
        host.interconnect();
        host.reset(0);
    }
    TestCore &core(std::uint32_t index) { return static_cast<TestCore &>(cluster->getCore(index)); }

    Simulation simulation;
    kq::MasterClock clock{"top:clock", &simulation};
    qx::CommonRAM ram{"ram", &simulation, 0x2000};
    kq::KQControlProtocol host;
    std::unique_ptr<Cluster> cluster;
};

TEST_F(ClusterTest, CoresComeOutOfResetAsTheParametersSay)
{
    build();
    EXPECT_EQ(core(0).name, "top.cluster.cpu0");
    EXPECT_EQ(core(0).state->getCurrentPC(), 0x4000u);
    EXPECT_TRUE(core(0).state->isAArch64State());

    std::uint64_t midr = 0, aidr = 0, actlr = 0;
    EXPECT_EQ(core(0).registers.readRuvelRegister(SysRegEncoding{3, 0, 0, 0, 0}.key(), midr), AccessOutcome::Allowed);
    EXPECT_EQ(midr, 0x410FD0F0u);
    core(0).registers.readRuvelRegister(SysRegEncoding{3, 1, 0, 0, 7}.key(), aidr);
    EXPECT_EQ(aidr, 0x123u);
    const std::uint32_t auxiliaryControl = SysRegEncoding{3, 0, 1, 0, 1}.key();
    core(0).registers.writeRuvelRegister(auxiliaryControl, 0x12);
    core(0).registers.readRuvelRegister(auxiliaryControl, actlr);
    EXPECT_EQ(actlr, 0x12u);

    host.disconnect();
    host.terminate();
}

TEST_F(ClusterTest, BothPathsOfEveryCoreReachTheClustersBus)
{
    build({{"NUM_CORES", "2"}});
    ram.memoryControl.setFillPattern(1, 1);
    for (std::uint32_t i = 0; i < 2; ++i)
        for (bool isData : {false, true})
            EXPECT_EQ(qx::TestMaster(*core(i).state->memory->getBusPort(isData)).read32(0x1000), 1u) << i << isData;
}

TEST_F(ClusterTest, LetsThePlatformLockAndResetItsInterruptController)
{
    build({{"internal_vgic", "1"}});
    constexpr std::uint64_t configuration = 0x13081C08; // GICD_ICFGR2
    constexpr std::uint32_t levels = 0x55555555, edges = 0xFFFFFFFF;
    qx::TestMaster software(*core(0).state->memory->getBusPort(true));
    kq::Signal lock, reset;
    kq::connectPorts(lock, cluster->findPort("cfgsdisable"));
    kq::connectPorts(reset, cluster->findPort("l2reset"));

    software.write32(configuration, edges);
    lock.drive(true);
    software.write32(configuration, levels);
    EXPECT_EQ(software.read32(configuration), edges);
    reset.drive(true);
    reset.drive(false);
    EXPECT_EQ(software.read32(configuration), levels);
}

TEST_F(ClusterTest, KeepsTheInterruptRegistersWhereNonSecureSoftwareFindsThem)
{
    constexpr std::uint64_t identification = 0x1008; // GICD_IIDR
    constexpr struct {
        const char *alias, *peripherals;
        std::uint64_t place;
        const char *hasEL3;
    } cases[] = {{"0", "0x13080040", 0x13080000, "0"}, {"0x14000010", "0x13080000", 0x14000000, "0"}, {"0x14000010", "0x13080000", 0x13080000, "1"}};
    for (const auto &[alias, peripherals, place, hasEL3] : cases) {
        build({{"internal_vgic", "1"}, {"has_el3", hasEL3}, {"non_secure_vgic_alias_when_ns_only", alias}, {"PERIPHBASE", peripherals}});
        EXPECT_EQ(qx::TestMaster(*core(0).state->memory->getBusPort(true)).read32(place + identification), 0x43Bu) << alias;
        cluster.reset();
    }
}

TEST_F(ClusterTest, HasABusOfItsOwnForPeripheralsAndOneForAccelerators)
{
    build({{"has_peripheral_port", "1"}, {"periph_address_start", "0x10000000"}, {"periph_address_end", "0x20000000"}});
    qx::CommonRAM peripherals{"peripherals", &simulation, 0x20002000};
    kq::connectPorts(cluster->findPort("qxbus_periph_m"), peripherals.findPort("qxbus_s"));
    ram.memoryControl.setFillPattern(1, 1);
    peripherals.memoryControl.setFillPattern(2, 2);
    qx::TestMaster core0(*core(0).state->memory->getBusPort(true)), accelerator(cluster->findPort("acp_s"));
    for (qx::TestMaster *const master : {&core0, &accelerator}) {
        EXPECT_EQ(master->read32(0x1000), 1u);
        EXPECT_EQ(master->read32(0x10001000), 2u);
    }

    std::uint32_t value = 0;
    accelerator.attributes.attributes = qx::MemoryAttributes::Exclusive;
    EXPECT_EQ(accelerator.access<qx::AccessRead>(0x1000, &value, 2), qx::Tx_Result::ExclusiveAbort) << "read, but nobody monitors it";
    EXPECT_EQ(value, 1u);
    core0.attributes.attributes = qx::MemoryAttributes::OuterMask;
    EXPECT_NE(core0.access<qx::AccessRead>(0x10001000, &value, 2), qx::Tx_Result::Ok) << "only Device memory lies there";
}

TEST_F(ClusterTest, SharesWhatAcceleratorsAskForAsFarAsItIsTold)
{
    using Attributes = qx::MemoryAttributes;
    for (const bool sharesFurther : {false, true}) {
        build({{"memory.acp.force_outer_shared", sharesFurther ? "1" : "0"}});
        kq::OskiMap interfaces;
        cluster->populateOskiMap(interfaces, "");
        const auto bus = std::ranges::find_if(interfaces, [](const auto &entry) { return entry.first.ends_with("ext_bus"); });
        ASSERT_NE(bus, interfaces.end());
        std::uint64_t attributes = 0;
        const kq::TraceListener reads(*tracesOf(*bus->second).FindTraceSource("READ_ACCESS"),
                                      [&](const kq::TraceEvent &event) { attributes = event.number("ATTR"); });
        qx::TestMaster accelerator(cluster->findPort("acp_s"));
        accelerator.attributes.attributes = Attributes::InnerShareable | 0x22; // not cacheable
        accelerator.read32(0x1000);
        EXPECT_EQ(attributes & Attributes::ShareabilityMask, sharesFurther ? +Attributes::OuterShareable : +Attributes::InnerShareable);
    }
}

TEST_F(ClusterTest, LetsTestBenchesReachLongAddresses)
{
    for (const bool isLimited : {true, false}) {
        build({{"PA_SIZE", "32"}, {"VAL_disable_address_size_fault", isLimited ? "0" : "1"}});
        CoreMemory &memory = *core(0).state->memory;
        std::uint32_t value;
        memory.getMemoryAccess().read(1ull << 33, value);
        EXPECT_EQ(memory.faultInfo().status == ABT_ADDRESS_SIZE, isLimited);
    }
}

TEST_F(ClusterTest, SparesTestBenchesTrapsOfMaintenance)
{
    constexpr SysRegEncoding dcCivac{1, 3, 7, 14, 1}, scrEL3{3, 6, 1, 1, 0}, hcrEL2{3, 4, 1, 1, 0}, hfgitrEL2{3, 4, 1, 1, 6};
    constexpr std::uint64_t nonSecure = 1, lowerIsAArch64 = 1 << 10, fineTraps = 1 << 27, kernelIsAArch64 = 1ull << 31, trapsCivac = 1 << 10, el1 = 0x3C5;
    for (const char *const isSpared : {"0", "1"}) {
        build({{"has_qor_v8-6", "1"}, {"VAL_no_trap_CMO_to_PoC", isSpared}});
        CoreStateRuvel &state = *core(0).state;
        for (const auto &[reg, value] : {std::pair{scrEL3, nonSecure | lowerIsAArch64 | fineTraps}, {hcrEL2, kernelIsAArch64}, {hfgitrEL2, trapsCivac}})
            state.sysCoproc->debugWriteRegister(reg.key(), value);
        state.exceptionReturnTo(0, el1);
        EXPECT_EQ(state.sysCoproc->findRuvelRegister(dcCivac.key())->checkWrite(true, 1), *isSpared == '1' ? AccessOutcome::Allowed : AccessOutcome::TrapToEl2);
    }
}

TEST_F(ClusterTest, OffersItsCoresToACryptoPlugIn)
{
    build({{"NUM_CORES", "2"}});
    const SharedCryptoManager plugIn(&simulation);
    std::vector<std::uint64_t> places, expected;
    plugIn->setCryptoFeatureSlotCallback([&](std::uint64_t word) { places.push_back(word); });
    for (std::uint32_t i = 0; i < 2; ++i)
        expected.push_back(reinterpret_cast<std::uint64_t>(&core(i).records.features.cryptoRoutines));
    EXPECT_EQ(places, expected);
}

TEST_F(ClusterTest, SignalsReachTheirCoreAndComeBack)
{
    build({{"NUM_CORES", "2"}});
    kq::Signal reset, waits;
    kq::connectPorts(reset, cluster->findPort("reset", 1));
    reset.drive(true);
    EXPECT_FALSE(core(0).state->anyResetAsserted());
    EXPECT_TRUE(core(1).state->anyResetAsserted());
    reset.drive(false);
    EXPECT_FALSE(core(1).state->anyResetAsserted());
    kq::Signal bigEndian;
    kq::connectPorts(bigEndian, cluster->findPort("cfgend", 1));
    bigEndian.drive(true);
    EXPECT_TRUE(core(1).resetInputs.cfgend && !core(0).resetInputs.cfgend);

    struct Observer {
        void hear(kq::Signal::State state) { heard += state == kq::Signal::Set ? "set " : "clear "; }
        std::string heard;
    } observer;
    waits.setValue.addBehaviour<&Observer::hear>(&observer);
    kq::connectPorts(cluster->findPort("standbywfil2"), waits);
    core(0).state->ports.standbyWfi.drive(true);
    EXPECT_EQ(observer.heard, "");
    core(1).state->ports.standbyWfi.drive(true);
    core(0).state->ports.standbyWfi.drive(false);
    EXPECT_EQ(observer.heard, "set clear ");
    PowerChannel &power = *core(0).state->asCoreStateRuvel()->find<PowerChannel>();
    power.setPower(false);
    EXPECT_EQ(observer.heard, "set clear set ") << "it waits for nothing, but doesn't run either";
    power.setPower(true);
    EXPECT_EQ(observer.heard, "set clear set clear ");
}

TEST_F(ClusterTest, ThePlatformWakesCoresThatWaitForAMonitor)
{
    build({{"NUM_CORES", "2"}});
    struct Observer {
        void hear(kq::Signal::State state) { acknowledged = state == kq::Signal::Set; }
        bool acknowledged = false;
    } observer;
    kq::Signal request, acknowledge;
    acknowledge.setValue.addBehaviour<&Observer::hear>(&observer);
    kq::connectPorts(request, cluster->findPort("clrexmonreq"));
    kq::connectPorts(cluster->findPort("clrexmonack"), acknowledge);
    request.drive(true);
    EXPECT_TRUE(observer.acknowledged && core(0).state->eventRegister && core(1).state->eventRegister);
    request.drive(false);
    EXPECT_FALSE(observer.acknowledged);
}

TEST_F(ClusterTest, SaysWhichCoresTakePartInCoherency)
{
    build({{"NUM_CORES", "2"}, {"cpu1.SMPnAMP", "0"}});
    struct Observer {
        void hear(kq::Signal::State state) { takesPart = state == kq::Signal::Set; }
        bool takesPart;
    } observers[] = {{false}, {true}};
    kq::Signal signals[2];
    for (std::uint32_t i = 0; i < 2; ++i) {
        signals[i].setValue.addBehaviour<&Observer::hear>(&observers[i]);
        kq::connectPorts(cluster->findPort("smpnamp", i), signals[i]);
    }
    host.reset(0);
    EXPECT_TRUE(observers[0].takesPart);
    EXPECT_FALSE(observers[1].takesPart);
    EXPECT_NE(cluster->unregisterOskiInterface("cpu1.dtlb"), nullptr) << "debuggers see TLBs, too";
}

TEST_F(ClusterTest, ClustersCanMixTheirCores)
{
    kq::ParameterMap parameters{{"subcluster_types", "2"}};
    parameters.setChildParameters("subcluster0", smallModel({{"NUM_CORES", "6"}}));
    parameters.setChildParameters("subcluster1", smallModel({{"NUM_CORES", "2"}, {"num_thread_per_core", "2"}}));
    build(parameters);
    EXPECT_EQ(cluster->getNumCores(), 10u);
    EXPECT_EQ(cluster->getCoreFeatures(9).coreIndex, 7u);
    EXPECT_EQ(cluster->getCoreFeatures(9).threadIndex, 1u);
    EXPECT_NE(cluster->unregisterOskiInterface("cpu7.dtlb"), nullptr) << "its threads share it";
    EXPECT_NE(cluster->unregisterOskiInterface("subcluster1"), nullptr) << "what debuggers see of the second group";
}

TEST_F(ClusterTest, RefusesWhatNoClusterCanBeBuiltFrom)
{
    const kq::ParameterMap impossible[] = {
        {{"NUM_CORES", "17"}}, {{"NUM_CORES", "0"}}, {{"num_thread_per_core", "0"}}, {{"cpu_type", "unknown"}}, {{"subcluster_types", "5"}},
    };
    for (const auto &changes : impossible)
        EXPECT_THROW(Cluster("cluster", &simulation, smallModel(changes), makeTestCore), std::runtime_error) << changes.begin()->first;
}

}
