#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

namespace {

constexpr SysRegEncoding dcIvac{1, 0, 7, 6, 1}, dcCvac{1, 3, 7, 10, 1}, dcCsw{1, 0, 7, 10, 2}, dcCvau{1, 3, 7, 11, 1}, icIvau{1, 3, 7, 5, 1};
constexpr std::uint64_t buffer = 0x200000;
const host::Settings dataCaches{{"dcache-state_modelled", "1"}}, instructionCaches{{"icache-state_modelled", "1"}},
    allCaches{{"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}};

}

TEST(GuestCaches, DevicesReadWhatHasBeenCleaned)
{
    constexpr std::uint64_t secondWay = 1u << 31;
    const struct {
        const char *what;
        host::Settings settings;
        std::vector<std::pair<SysRegEncoding, std::uint64_t>> operations;
        bool arrives;
    } cases[] = {
        {"without caches", {}, {}, true},
        {"not cleaned", dataCaches, {{dcCvac, buffer + 64}}, false},
        {"cleaned by address", dataCaches, {{dcCvac, buffer}}, true},
        {"cleaned by set and way", {{"dcache-state_modelled", "1"}, {"l2cache-size", "0"}}, {{dcCsw, 0}, {dcCsw, secondWay}}, true},
        {"invalidated", dataCaches, {{dcIvac, buffer}}, false},
    };
    for (const auto &test : cases) {
        TranslatedProgram program;
        program.mov(9, buffer);
        program.mov(5, 7);
        program.store(5, 9);
        for (const auto &[operation, operand] : test.operations) {
            program.mov(9, operand);
            program.msr(operation, 9);
        }
        program.exit(5);
        host::Machine machine("QOR_Sarnv8-A_MP", test.settings);
        program.loadInto(machine);
        EXPECT_EQ(machine.run(100'000).exitCode, 7) << test.what;
        std::uint64_t value = 0;
        machine.read(buffer, &value, sizeof value);
        EXPECT_EQ(value, test.arrives ? 7u : 0u) << test.what;
    }
}

TEST(GuestCaches, CoresReadWhatDevicesWroteAfterInvalidation)
{
    for (const bool invalidates : {false, true}) {
        TranslatedProgram program;
        program.mov(9, buffer);
        program.mov(8, 1);
        program.load(5, 9);
        program.mov(6, 100'000);
        const std::uint64_t loop = program.here();
        program.subtract(6, 6, 8);
        program.word(0xB5000000 | ((loop - program.here()) / 4 & 0x7FFFF) << 5 | 6); // cbnz x6
        if (invalidates)
            program.msr(dcIvac, 9);
        program.load(5, 9);
        program.exit(5);
        host::Machine machine("QOR_Sarnv8-A_MP", dataCaches);
        program.loadInto(machine);
        ASSERT_EQ(machine.run(50'000).end, host::Machine::Result::LimitReached);
        const std::uint64_t value = 3;
        machine.write(buffer, &value, sizeof value);
        EXPECT_EQ(machine.run(1'000'000).exitCode, invalidates ? 3 : 0);
    }
}

TEST(GuestCaches, ChangedCodeRunsOnceItIsInvalidated)
{
    const struct {
        const host::Settings &settings;
        bool invalidates;
        const char *sum;
    } cases[] = {
        {instructionCaches, false, "2"}, {instructionCaches, true, "41"}, {allCaches, false, "2"}, {allCaches, true, "41"}, {dataCaches, false, "41"},
    };
    for (const auto &test : cases) {
        constexpr std::uint64_t function = 0x3000;
        TranslatedProgram program;
        const std::uint64_t main = program.here();
        program.at(function);
        program.mov(5, 1);
        program.ret();
        program.at(main);
        program.call(function);
        program.add(6, 31, 5);
        program.mov(9, function);
        program.mov(10, 0xD2800000 | 40 << 5 | 5); // MOV X5, #40
        program.store32(10, 9);
        if (test.invalidates) {
            program.msr(dcCvau, 9);
            program.dsb();
            program.msr(icIvau, 9);
        }
        program.dsb();
        program.isb();
        program.call(function);
        program.add(6, 6, 5);
        program.exit(6);
        EXPECT_EQ(outcomeOf(program, test.settings), test.sum) << &test - cases;
    }
}
