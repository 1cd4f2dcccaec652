#include "Debug/AttachedDebugger.h"

#include <algorithm>

// The registers that an M-profile core has in memory, by their names: not those of other models.
TEST(MProfileOski, ShowsThePrivateBus)
{
    const struct {
        const char *model, *present, *absent;
    } cases[] = {
        {"QOR_Pravo-Odmar", "NVIC_ISER", "NVIC_ISER0"},
        {"QOR_Pravo-Orvik", "MPU_RASR_A3", "VTOR_S"},
        {"QOR_Pravo-Pelko", "MPU_RLAR_A3_NS", "NVIC_ISER1"},
        {"QOR_Pravo-Padwin", "SAU_RBAR", "CFSR_S"},
    };
    for (const auto &[model, present, absent] : cases) {
        host::Machine machine(model, {});
        AttachedDebugger debugger(machine, "cluster");
        const auto has = [registers = debugger.registers()](std::string_view name) {
            return std::ranges::any_of(registers, [name](const auto &info) { return info.name == name; });
        };
        EXPECT_TRUE(has(present)) << model;
        EXPECT_FALSE(has(absent)) << model;
    }
}

TEST(MProfileOski, ReachesBothSecurityStates)
{
    host::Machine machine("QOR_Pravo-Pelko", {});
    AttachedDebugger debugger(machine, "cluster");
    debugger.write("VTOR_S", 0x1000);
    debugger.write("VTOR_NS", 0x2000);
    EXPECT_EQ(debugger.read("VTOR_S"), 0x1000u);
    EXPECT_EQ(debugger.read("VTOR_NS"), 0x2000u);
    debugger.write("CFSR_S", 0x30000);
    debugger.write("CFSR_S", 0x10000);
    EXPECT_EQ(debugger.read("CFSR_S"), 0x10000u) << "what is written, not what remains of ones";
}
