#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

namespace {

constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, brbcr{2, 1, 9, 0, 0}, brbfcr{2, 1, 9, 0, 1}, brbidr{2, 1, 9, 2, 0},
    injectedInformation{2, 1, 9, 1, 0}, injectedSource{2, 1, 9, 1, 1}, inject{1, 1, 7, 2, 5}, invalidate{1, 1, 7, 2, 4};
constexpr SysRegEncoding information(unsigned n) { return {2, 1, 8, n, 0}; }
constexpr SysRegEncoding source(unsigned n) { return {2, 1, 8, n, 1}; }
constexpr SysRegEncoding target(unsigned n) { return {2, 1, 8, n, 2}; }

constexpr std::uint64_t allowed = 3ull << 32, recordEL1 = 2, exceptions = 1 << 23, refuses = 1 << 16;
const host::Settings version9 = {{"has_brbe", "1"}, {"brbe_log2_num_records", "3"}};

std::string run(const GuestProgram &program)
{
    host::Machine machine("QOR_Sarn-A_MP", version9);
    program.loadInto(machine);
    const auto result = machine.run(100'000);
    return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode & 0xFF) : "failed: " + result.message;
}

// At EL1, where everything that isn't filtered is recorded.
struct RecordedProgram : LeveledProgram {
    explicit RecordedProgram(std::uint64_t filter = refuses)
        : LeveledProgram({{mdcrEL3, allowed}})
    {
        set(brbfcr, filter);
        set(brbcr, recordEL1 | exceptions);
        isb();
    }
    void exitWithField(SysRegEncoding reg, unsigned lsb, unsigned width)
    {
        set(brbcr, 0);
        isb();
        mrs(5, reg);
        extract(5, 5, lsb, width);
        exit(5);
    }
    // A call, its return, and a jump.
    void branches()
    {
        const std::uint64_t start = here();
        branch(start + 8);
        ret();
        call(start + 4);
    }
};

TEST(BranchRecords, KeepsTheNewestFirst)
{
    constexpr unsigned type = 8, valid = 0;
    const struct {
        const char *what;
        SysRegEncoding reg;
        unsigned lsb, width, expected;
    } cases[] = {
        {"a return", information(0), type, 6, 5},
        {"a call", information(1), type, 6, 2},
        {"a jump", information(2), type, 6, 0},
        {"from and to", information(0), valid, 2, 3},
        {"to EL1", information(0), 6, 2, 1},
        {"nothing before", information(3), valid, 2, 0},
        {"the place of the return", source(0), 0, 4, 0},
        {"eight of them", brbidr, 0, 8, 8},
    };
    for (const auto &test : cases) {
        RecordedProgram program;
        while (program.here() % 16 != 12) // the return lies at the end of a line
            program.isb();
        program.branches();
        program.exitWithField(test.reg, test.lsb, test.width);
        EXPECT_EQ(run(program), std::to_string(test.expected)) << test.what;
    }
}

TEST(BranchRecords, HeedsFilters)
{
    constexpr std::uint64_t calls = 1 << 21;
    RecordedProgram program(calls);
    program.branches();
    program.branches();
    program.exitWithField(information(1), 8, 6);
    EXPECT_EQ(run(program), "2");
}

TEST(BranchRecords, HoldsExceptions)
{
    RecordedProgram program;
    const std::uint64_t back = program.here();
    program.at(vectorsEL1 + fromSameLevel);
    program.exitWithField(information(0), 8, 6);
    program.at(back);
    program.svc(0);
    EXPECT_EQ(run(program), "34");
}

TEST(BranchRecords, TakesWhatSoftwareInjects)
{
    RecordedProgram program;
    program.set(brbcr, 0);
    program.isb();
    program.set(injectedInformation, 3 << 8 | 2);
    program.set(injectedSource, 0x77);
    program.msr(invalidate, 31);
    program.msr(inject, 31);
    program.exitWithField(source(0), 0, 8);
    EXPECT_EQ(run(program), std::to_string(0x77));
}

}
