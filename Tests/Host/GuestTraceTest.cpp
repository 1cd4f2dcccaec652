#include "Core/Component/Core.h"
#include "Host/Machine.h"

#include <gtest/gtest.h>

TEST(GuestTrace, ShowsSystemRegistersAndTheBusWhileAProgramRuns)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.load(QUORIN_ROOT "/Guests/hello.elf");
    auto &registry = machine.getCore().getTraceRegistry();
    auto *writes = registry.FindTraceSource("SYSREG_WRITE64");
    auto *accesses = registry.FindTraceSource("EXT_BUS_EVENT");
    ASSERT_TRUE(writes && accesses);

    std::vector<std::uint64_t> values;
    std::uint64_t latest = 0, count = 0;
    const host::TraceListener registers(*writes, [&](const host::TraceEvent &event) { values.push_back(event.number("VALUE")); });
    const host::TraceListener bus(*accesses, [&](const host::TraceEvent &event) {
        EXPECT_GE(event.number("CURRENT_TIME"), latest);
        latest = event.number("CURRENT_TIME");
        ++count;
    });
    machine.run();
    EXPECT_EQ(values, (std::vector<std::uint64_t>{0, 0x300000})) << "CPTR_EL3, then CPACR_EL1";
    EXPECT_GT(count, 0u);
    EXPECT_LT(latest, 1'000'000'000'000u) << "the program is done within a simulated second";
}
