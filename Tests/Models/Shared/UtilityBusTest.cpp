// Tests the utility bus of a cluster, by which system controllers reach the registers for power, errors and activity of the cluster and its
// cores.

#include "Bus/CommonRAM.h"
#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Debug/ComponentTraces.h"
#include "Framework/KQControlProtocol.h"
#include "Framework/MasterClock.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceListener.h"
#include "Guest/GuestProgram.h"
#include "Host/Machine.h"
#include "Host/Simulation.h"
#include "Registry/InternalCpuFactory.h"
#include "Registry/ProcessorComponent.h"

namespace {

// The power policy units of the cluster and of core 1, and two control registers of the cluster
constexpr std::uint64_t policyUnitOfCluster = 0x30000, policyUnitOfCore1 = 0x180000, clusterPower = 0x10, extendedControl = 0x60;
// Registers of a power policy unit, and the policy that switches on
constexpr std::uint32_t policy = 0, status = 8, on = 8;

// Runs a cluster without a whole machine around it. The factory makes it, a clock and a small
// memory are joined to its ports, and the constructor takes it through start-up and reset, so that
// a test can use the bus at once.
struct Platform {
    explicit Platform(const kq::ParameterMap &parameters)
    {
        InternalCpuFactory *made = nullptr;
        makeCpuFactory("QOR_Pravo-Kaldo", &made, nullptr);
        // The factory is needed only to make the cluster. It goes at the end of the constructor,
        // while the component it made lives on in cluster.
        const std::unique_ptr<InternalCpuFactory> factory(made);
        kq::Component *component = nullptr;
        std::string error;
        EXPECT_EQ(factory->instantiate(&component, &simulation, "cluster", parameters, &error), InternalCpuFactory::Success) << error;
        cluster.reset(component);
        kq::connectPorts(clock.findPort("clk_out"), cluster->findPort("clk_in"));
        for (unsigned core = 0; kq::Port *input = cluster->findPortIfExists("core_clk_in", core); ++core)
            kq::connectPorts(clock.findPort("clk_out"), *input);
        kq::connectPorts(cluster->findPort("qxbus_m0"), ram.findPort("qxbus_s"));
        kq::connectPorts(host, cluster->findPort("$control"));
        host.init();
        host.interconnect();
        host.reset(0);
    }
    ~Platform()
    {
        host.disconnect();
        host.terminate();
    }
    bool isInReset(std::uint32_t core) const
    {
        return dynamic_cast<ProcessorComponent &>(*cluster).getCores()[core]->getState().asCoreStateRuvel()->anyResetAsserted();
    }

    // The clock and the memory take the address of the simulation, so it has to be declared before
    // them. The cluster comes last and is thus destroyed first, while what it was joined to still
    // exists.
    host::Simulation simulation;
    kq::MasterClock clock{"clock", &simulation};
    qx::CommonRAM ram{"ram", &simulation, 0x2000};
    kq::KQControlProtocol host;
    std::unique_ptr<kq::Component> cluster;
};

}

TEST(UtilityBus, ShowsTheRegistersOfTheClusterInHalves)
{
    Platform platform({{"NUM_CORES", "2"}});
    qx::TestMaster controller(platform.cluster->findPort("utility_bus_s"));
    EXPECT_EQ(controller.read32(clusterPower), 0x70u);
    // Of the ones written to the upper half, bits 10 to 13 stick, which gives 0x3C00. The lower
    // half is read afterwards to show that the write didn't spill into it.
    controller.write32(extendedControl + 4, ~0u);
    EXPECT_EQ(controller.read32(extendedControl + 4), 0x3C00u);
    EXPECT_EQ(controller.read32(extendedControl), 0x512u);
}

TEST(UtilityBus, ShowsNonSecureSoftwareNothingButActivity)
{
    constexpr std::uint64_t errorDetails = 0x20020, mitigation = 0xB0010, affinity = 0x190FA8;
    Platform platform({{"NUM_CORES", "2"}, {"has_internal_ppu_support", "1"}});
    qx::TestMaster controller(platform.cluster->findPort("utility_bus_s"));
    std::uint32_t &attributes = controller.attributes.attributes;
    // The first entry names std::pair, and the type of the others follows from it. The unit of the
    // cluster comes before that of core 1, since a core isn't switched on while the cluster is
    // off.
    for (const auto &[place, value] : {std::pair{clusterPower, 0x70}, {errorDetails, 1}, {policyUnitOfCluster + policy, on}, {policyUnitOfCore1 + policy, on}, {mitigation, 7}, {affinity, 0}}) {
        attributes = 0;
        controller.write32(place, value);
        // What is read back is kept, rather than the value written: the affinity is written as 0
        // but has to read as something else, here because core 1 has a number other than 0.
        const std::uint32_t shown = controller.read32(place);
        EXPECT_NE(shown, 0u) << place;
        attributes = qx::MemoryAttributes::NonSecure;
        EXPECT_EQ(controller.read32(place), place == affinity ? shown : 0) << place;
        // A non-secure write of 0 has to be dropped, or the next read, again without the flag,
        // would show 0 instead of the earlier value.
        controller.write32(place, 0);
        attributes = 0;
        EXPECT_EQ(controller.read32(place), shown) << place;
    }
}

TEST(UtilityBus, ShowsWhatLimitsThePowerOfACoreAndTheErrorsOfTheCluster)
{
    constexpr std::uint64_t mitigation1 = 0x1B0000, errorAddress = 0x20018;
    Platform platform({{"NUM_CORES", "2"}});
    qx::TestMaster controller(platform.cluster->findPort("utility_bus_s"));
    EXPECT_EQ(controller.read32(mitigation1), 0x300u);
    // Only the lowest three bits can be set, so ~0 reads back as 7. Registers of a core repeat
    // after 0x100000 bytes: 0x1B0010 less that is 0xB0010, the same register of core 0, which must
    // still read 0.
    controller.write32(mitigation1 + 0x10, ~0u);
    EXPECT_EQ(controller.read32(mitigation1 + 0x10), 7u);
    EXPECT_EQ(controller.read32(mitigation1 - 0x100000 + 0x10), 0u) << "of the other core";
    controller.write32(errorAddress + 4, 0x12);
    EXPECT_EQ(controller.read32(errorAddress), 0u);
    EXPECT_EQ(controller.read32(errorAddress + 4), 0x12u);
}

// When software cleans a large range of addresses, cache maintenance also reaches this bus. It must succeed and change nothing.
TEST(UtilityBus, LetsCachesMaintainWhatTheyCannotHold)
{
    Platform platform({{"NUM_CORES", "2"}, {"has_internal_ppu_support", "1"}});
    qx::TestMaster caches(platform.cluster->findPort("utility_bus_s"));
    // Steps of 64 KiB up to 2 MiB make 32 windows. They take in the cluster, both cores, whose
    // units lie at 0x80000 and 0x180000, and reserved places such as 0x40000, which must succeed
    // as well.
    for (const qx::TransactionKind kind : {qx::TransactionKind::CleanInvalid, qx::TransactionKind::Default})
        for (std::uint64_t window = 0; window < 0x200000; window += 0x10000) {
            caches.record.requestKind = kind;
            EXPECT_EQ(caches.access<qx::AccessRead>(window, nullptr, qx::TransactionRecord::noData), qx::Tx_Result::Ok) << std::hex << window;
            EXPECT_EQ(caches.access<qx::AccessWrite>(window, nullptr, qx::TransactionRecord::noData), qx::Tx_Result::Ok) << std::hex << window;
        }
    EXPECT_EQ(caches.read32(clusterPower), 0x70u);
}

TEST(UtilityBus, ShowsTheActivityOfEachCore)
{
    constexpr std::uint64_t affinity = 0x190FA8;
    Platform platform({{"NUM_CORES", "2"}});
    qx::TestMaster controller(platform.cluster->findPort("utility_bus_s"));
    controller.attributes.attributes = qx::MemoryAttributes::NonSecure;
    // Bits 8 to 23 are compared, where core 1 shows as 0x100 and core 0 as 0. The other bits are
    // left out of the check.
    EXPECT_EQ(controller.read32(affinity) & 0xFFFF00, 0x100u);
    EXPECT_EQ(controller.read32(affinity - 0x100000) & 0xFFFF00, 0u);
}

TEST(UtilityBus, LetsASystemControllerSwitchCoresOn)
{
    Platform platform({{"NUM_CORES", "2"}, {"has_internal_ppu_support", "1"}});
    qx::TestMaster controller(platform.cluster->findPort("utility_bus_s"));
    EXPECT_TRUE(platform.isInReset(0) && platform.isInReset(1));
    controller.write32(policyUnitOfCore1 + policy, on);
    EXPECT_EQ(controller.read32(policyUnitOfCore1 + status) & 15, 0u) << "while the cluster is off";
    controller.write32(policyUnitOfCluster + policy, on);
    controller.write32(policyUnitOfCore1 + policy, on);
    EXPECT_EQ(controller.read32(policyUnitOfCore1 + status) & 15, on);
    EXPECT_TRUE(platform.isInReset(0));
    EXPECT_FALSE(platform.isInReset(1));

    kq::Signal reset;
    kq::connectPorts(reset, platform.cluster->findPort("cpuporeset", 0));
    // Core 0 now has two reasons to be in reset, its missing power and this input. The policy
    // takes away the first only, so the core comes out when the input falls.
    reset.drive(true);
    controller.write32(policyUnitOfCore1 - 0x100000 + policy, on);
    EXPECT_TRUE(platform.isInReset(0)) << "the platform still holds it";
    reset.drive(false);
    EXPECT_FALSE(platform.isInReset(0));
}

// The reset is that of the power policy units alone. The core stays on, and its unit must still say so.
TEST(UtilityBus, KnowsThatACoreIsOnBehindAReset)
{
    host::Machine machine("QOR_Pravo-Kaldo", {{"has_internal_ppu_support", "1"}, {"core_power_on_by_default", "1"}});
    qx::TestMaster controller(machine.getModel().findPort("utility_bus_s"));
    kq::Signal unitReset;
    kq::connectPorts(unitReset, machine.getModel().findPort("cluster_nReset"));
    constexpr std::uint64_t policyUnitOfCore0 = policyUnitOfCore1 - 0x100000;
    constexpr std::uint32_t loop = 0x14000000; // a jump to itself
    constexpr std::uint64_t place = 0x1000;
    // A loop of one instruction keeps the PC where it was set, however long the core runs. A PC
    // elsewhere would mean that starting the core had overwritten it.
    machine.write(place, &loop, sizeof loop);
    machine.getCore().getState().setPC(place);
    machine.run(1000);
    EXPECT_EQ(machine.getCore().getState().pc, place) << "as a loader has chosen";
    EXPECT_EQ(controller.read32(policyUnitOfCore0 + status) & 15, on);
    unitReset.drive(true);
    unitReset.drive(false);
    EXPECT_EQ(controller.read32(policyUnitOfCore0 + status) & 15, on);
}

TEST(UtilityBus, KnowsThatAResetOfTheSimulationHasSwitchedACoreOn)
{
    constexpr SysRegEncoding powerControl{3, 0, 15, 2, 7};
    host::Machine machine("QOR_Pravo-Kaldo", {{"has_internal_ppu_support", "1"}, {"core_power_on_by_default", "1"}});
    qx::TestMaster controller(machine.getModel().findPort("utility_bus_s"));
    constexpr std::uint64_t policyUnitOfCore0 = policyUnitOfCore1 - 0x100000;
    GuestProgram program;
    program.set(powerControl, 1); // lets the core be switched off while it sleeps
    program.word(0xD503207F);     // wfi
    program.loadInto(machine);
    // The core must reach its wfi before the policy is written, because it can be switched off
    // only while it sleeps.
    machine.run(1000);
    controller.write32(policyUnitOfCore0 + policy, 0);
    EXPECT_EQ(controller.read32(policyUnitOfCore0 + status) & 15, 0u);
    // No policy is written after this reset. The parameter core_power_on_by_default brings the
    // core back on, and the unit's status has to follow, from 0 to 8.
    machine.getModel().control.reset(0);
    EXPECT_EQ(controller.read32(policyUnitOfCore0 + status) & 15, on);
}

TEST(UtilityBus, TellsTraceToolsWhatIsAccessedAndWhyNobodyAnswers)
{
    host::Machine machine("QOR_Pravo-Kaldo", {{"NUM_CORES", "2"}});
    auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.PYX"));
    std::string seen;
    // All listeners add to one string, so that the order of events is checked too. The pointer
    // describe is captured by copy, as the parameter is gone once listen returns.
    const auto listen = [&](const char *source, std::string (*describe)(const kq::TraceEvent &)) {
        return kq::TraceListener(*traces.FindTraceSource(source), [&seen, describe](const kq::TraceEvent &event) { seen += describe(event) + ";"; });
    };
    const auto accesses = listen("pyx.utility_bus.access", [](const kq::TraceEvent &event) { return event.text("component_accessed") + std::to_string(event.number("target_core")); });
    const auto refusals = listen("pyx.utility_bus.access_is_razwi", [](const kq::TraceEvent &event) { return event.text("msg"); });
    const auto reads = listen("pyx.register_read", [](const kq::TraceEvent &event) { return event.text("reg_name") + std::to_string(event.number("core")); });

    qx::TestMaster controller(machine.getModel().findPort("utility_bus_s"));
    // A size is a power of two: 2 means four bytes, 1 means two. Numbers stand right behind names,
    // so IMP_CLUSTERPWRCTLR_EL10 is IMP_CLUSTERPWRCTLR_EL1 with core 0. The offset 0x70 has no
    // register but still counts as a register read, whereas the reserved 0x40000 reports just the
    // refusal.
    const struct { std::uint64_t offset; std::int32_t log2Size; const char *trace; } cases[] = {
        {clusterPower, 2, "cluster control register0;IMP_CLUSTERPWRCTLR_EL10;"},
        {0x70, 2, "cluster control register0;<error>255;"},
        {clusterPower, 1, "cluster control register0;Cluster Control Registers access is 64-bit or 32-bit width only;"},
        {clusterPower + 2, 2, "cluster control register0;Cluster Control Registers access must be aligned;"},
        {policyUnitOfCore1, 2, "core PPU register1;"},
        {policyUnitOfCore1 + 0x20000, 2, "core RAS register1;\nLirra utility bus doesn't currently implement Core RAS;"},
        {0x40000, 2, "\nAddress received on utility bus is reserved/out of range;"},
    };
    for (const auto &[offset, log2Size, trace] : cases) {
        std::uint64_t value = 0;
        seen.clear();
        // Refused accesses also end with Ok, so a master can't tell them from others by the
        // result. The trace is what tells them apart.
        EXPECT_EQ(controller.access<qx::AccessRead>(offset, &value, log2Size), qx::Tx_Result::Ok);
        EXPECT_EQ(seen, trace) << offset;
    }
}
