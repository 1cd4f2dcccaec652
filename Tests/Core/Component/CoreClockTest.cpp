// Tests how a core converts between instructions, time and ticks of the simulation's clock.

#include "Core/Component/CoreClock.h"

#include "Framework/ClockDivider.h"
#include "Framework/MasterClock.h"
#include "Host/Simulation.h"

#include <gtest/gtest.h>

namespace {

constexpr double nanosecond = 1e-9;

// A core whose clock has 100 MHz, so that a cycle takes 10 ticks of the simulation.
struct ClockOfACore : testing::Test, kq::v1_scheduler::FrequencyObserver {
    ClockOfACore()
    {
        kq::connectPorts(reference.findPort("clk_out"), platform.findPort("clk_in"));
        clock.createDivider("core:divider", &simulation, 1, 1);
        clock.connect(dynamic_cast<kq::ClockSignal &>(platform.findPort("clk_out")));
        clock.start(0);
        clock.readFrequency(0);
    }
    const char *getName() override { return "core"; }
    void frequencyChanged(kq::v1_scheduler::FrequencySource *) override { clock.readFrequency(now); }
    void frequencySourceGone(kq::v1_scheduler::FrequencySource *) override {}

    host::Simulation simulation;
    kq::MasterClock reference{"top:reference", &simulation};
    kq::ClockDivider platform{"top:platform", &simulation, 100'000'000, 1};
    std::uint64_t now = 0;
    CoreClock clock{nanosecond, *this};
};

TEST_F(ClockOfACore, SaysWhatInstructionsTakeOfATurn)
{
    const struct {
        const char *rule;
        bool isAnnotated;
        std::int32_t mul, div;
        std::uint32_t multiplier;
        std::int64_t cost, ticks; // of 30 instructions
    } cases[] = {
        {"a turn counts instructions", false, 1, 1, 1, 30, 300},
        {"whatever an instruction would take in annotated time", false, 5, 2, 1, 30, 300},
        {"or it counts time", true, 1, 1, 1, 300, 300},
        {"which is as long as the settings say", true, 5, 2, 1, 750, 750},
        {"and passes for cores that are faster than the host counts", true, 1, 1, 50, 30, 30},
    };
    for (const auto &test : cases) {
        SCOPED_TRACE(test.rule);
        clock.annotateTime(test.isAnnotated, 0, 0);
        clock.setCyclesPerInstruction(test.mul, test.div, 0);
        clock.setMultiplier(test.multiplier);
        EXPECT_EQ(clock.costOf(30), test.cost);
        EXPECT_EQ(clock.ticksForCost(test.cost), static_cast<std::uint64_t>(test.ticks));
        EXPECT_EQ(clock.costOfTime(static_cast<std::uint64_t>(test.ticks)), test.cost);
    }
}

TEST_F(ClockOfACore, ExpectsTheFastestInstruction)
{
    clock.annotateTime(true, 0, 0);
    EXPECT_FALSE(clock.noteTicks(20));
    EXPECT_EQ(clock.leastCostOf(30), 300);
    EXPECT_TRUE(clock.noteTicks(5));
    EXPECT_FALSE(clock.noteTicks(5));
    EXPECT_EQ(clock.leastCostOf(30), 150);
    EXPECT_EQ(clock.leastCyclesFor(30), 15u);
}

TEST_F(ClockOfACore, CountsCyclesWhateverHappensToIt)
{
    clock.annotateTime(true, 50, 5);
    EXPECT_EQ(clock.countCycles(1050, 0), 105u);
    now = 2050;
    clock.setDivisor(10);
    EXPECT_EQ(clock.countCycles(3050, 0), 215u);
    clock.setStopped(true, CoreClock::ByInput, 4050);
    clock.setStopped(true, CoreClock::ByDebugger, 5050);
    clock.setStopped(false, CoreClock::ByInput, 6050);
    EXPECT_FALSE(clock.isRunning());
    EXPECT_EQ(clock.countCycles(7050, 0), 225u);
    clock.setStopped(false, CoreClock::ByDebugger, 8050);
    EXPECT_EQ(clock.countCycles(9050, 0), 235u);
    clock.annotateTime(false, 9050, 1000);
    EXPECT_EQ(clock.countCycles(99050, 1007), 242u) << "one for each instruction";
}

} // namespace
