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

TEST(GuestTrace, ShowsEachWriteOfAFloatingPointRegister)
{
    const std::uint32_t code[] = {
        0xd51e115f, // msr cptr_el3, xzr
        0xd5033fdf, // isb
        0x1e6e1001, // fmov d1, #1.0
        0x1e611002, // fmov d2, #3.0
        0x1e621823, // fdiv d3, d1, d2
        0x1e604064, // fmov d4, d3
        0x1e624085, // fcvt s5, d4
        0xfd400006, // ldr d6, [x0]
        0xd503207f, // wfi
    };
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    machine.write(0, code, sizeof code);
    auto &registry = machine.getCore().getTraceRegistry();
    using Write = std::pair<std::uint64_t, std::uint64_t>;
    std::vector<Write> writes;
    const auto record = [&](const host::TraceEvent &event) { writes.emplace_back(event.number("ID"), event.number("VALUE")); };
    const host::TraceListener wide(*registry.FindTraceSource("DOVO_D_REGS"), record);
    const host::TraceListener narrow(*registry.FindTraceSource("DOVO_S_REGS"), record);
    const host::TraceListener system(*registry.FindTraceSource("DOVO_SYS_REGS"), record);
    machine.run(1000);
    constexpr std::uint64_t third = 0x3fd5555555555555, inexact = 0x10;
    EXPECT_EQ(writes, (std::vector<Write>{{1, 0x3ff0000000000000}, {2, 0x4008000000000000}, {1, inexact}, {3, third}, {4, third},
                                          {1, inexact}, {5, 0x3eaaaaab}, {6, 0xd5033fdfd51e115f}}));
}
