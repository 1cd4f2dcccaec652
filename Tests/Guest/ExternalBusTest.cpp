#include "Framework/ComponentTrace.h"
#include "Framework/TraceListener.h"
#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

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
        auto &traces = dynamic_cast<kq::ComponentTrace &>(*machine.debugInterfaces().at("cluster.ext_bus")->ObtainInterface("kq.ComponentTrace", 0, nullptr));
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
    auto &traces = dynamic_cast<kq::ComponentTrace &>(*machine.debugInterfaces().at("cluster.ext_bus")->ObtainInterface("kq.ComponentTrace", 0, nullptr));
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
