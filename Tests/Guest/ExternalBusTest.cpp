// Tests what other masters and trace tools see of a cluster's accesses on the external bus.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Debug/ComponentTraces.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceListener.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

TEST(ExternalBus, LeavesMastersTheirDirectAccess)
{
    TranslatedProgram program;
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", {{"BROADCASTINNER", "0"}, {"BROADCASTOUTER", "0"}});
    program.loadInto(machine);
    testing::internal::CaptureStderr();
    machine.run(100'000);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(ExternalBus, PresentsMemoryAsSharedWithThoseOutside)
{
    constexpr std::uint64_t buffer = 0x200000;
    const struct { const char *inner, *outer; std::uint64_t shareability; } cases[] = {{"1", "1", 1}, {"0", "1", 0}, {"0", "0", 0}};
    for (const auto &[inner, outer, shareability] : cases) {
        TranslatedProgram program;
        program.mov(9, buffer);
        program.load(5, 9);
        program.exit(5);
        host::Machine machine("QOR_Sarnv8-A_MP", {{"BROADCASTINNER", inner}, {"BROADCASTOUTER", outer}});
        program.loadInto(machine);
        auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
        std::vector<std::uint64_t> seen;
        const kq::TraceListener reads(*traces.FindTraceSource("READ_ACCESS"), [&](const kq::TraceEvent &event) {
            if (event.number("PADDR") == buffer)
                seen.push_back(event.number("ATTR") >> 8 & 3);
        });
        machine.run(100'000);
        EXPECT_EQ(seen, std::vector<std::uint64_t>{shareability}) << inner << outer;
    }
}

TEST(ExternalBus, ShowsEachFetchOnce)
{
    GuestProgram program;
    for (unsigned i = 0; i < 8; ++i)
        program.word(0xD503201F); // nop
    const std::uint64_t end = program.here();
    program.exit(5);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
    std::uint64_t next = 0;
    const kq::TraceListener reads(*traces.FindTraceSource("READ_ACCESS"), [&](const kq::TraceEvent &event) {
        if (event.number("PADDR") < end) {
            EXPECT_EQ(event.number("PADDR"), next);
            next += 4;
        }
    });
    machine.run(1000);
    EXPECT_EQ(next, end);
}

TEST(ExternalBus, IsWatchedWithoutAnEffect)
{
    // A loop that crosses a page boundary, with instructions of 16 and 32 bits
    constexpr std::uint32_t begin = 0x2F00, end = 0x3100;
    AArch32Kernel kernel;
    kernel.mov(3, begin | 1);
    kernel.mov(4, 0);
    kernel.word(0xE12FFF13); // bx r3
    kernel.at(begin);
    while (kernel.here() < end)
        kernel.halfwords({0x3401, 0xF104, 0x0401, 0x3401, 0x3401, 0xF104, 0x0401, 0x3401}); // adds r4, #1; add.w r4, r4, #1
    kernel.halfwords({0x4718}); // bx r3
    const auto run = [&](bool isWatched) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}, {"cpu1.CONFIG64", "0"}, {"NUM_CORES", "2"}});
        kernel.loadInto(machine);
        auto &traces = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
        std::optional<kq::TraceListener> reads;
        if (isWatched)
            reads.emplace(*traces.FindTraceSource("READ_ACCESS"), [](const kq::TraceEvent &) {});
        std::vector<std::uint64_t> counts;
        for (unsigned step = 0; step < 100; ++step) {
            machine.run(777);
            counts.push_back(machine.getCore(0).getState().instructionCount);
        }
        return counts;
    };
    EXPECT_EQ(run(true), run(false));
}
