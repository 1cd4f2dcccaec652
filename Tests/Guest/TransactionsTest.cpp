#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

namespace {

constexpr SysRegEncoding sctlrEL3{3, 6, 1, 0, 0}, contextId{3, 0, 13, 0, 1}, esrOfEL3{3, 6, 5, 2, 0};
constexpr std::uint64_t place = 0x9000;
constexpr std::uint64_t transactions = 1ull << 34, ofHypervisor = 1ull << 39, enabled = 1ull << 53;

// At EL1, with memory at x4 that holds 5. Outside a transaction x3 is 7.
struct TransactionalProgram : LeveledProgram {
    TransactionalProgram()
        : LeveledProgram({{scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | transactions}, {hcrEL2, 1ull << 31 | ofHypervisor}, {sctlrEL1, 0x30D00800 | enabled}})
    {
        mov(4, place);
        mov(3, 5);
        store(3, 4);
        mov(3, 7);
    }
    void start(unsigned rt) { word(0xD5233060 | rt); }
    void test(unsigned rt) { word(0xD5233160 | rt); }
    void commit() { word(0xD503307F); }
    void cancel(unsigned reason) { word(0xD4600000 | reason << 5); }
    // Ends with what memory and x3 hold, and whether the cause has the bit.
    void exitBehindFailure(unsigned bit)
    {
        load(6, 4);
        extract(7, 5, bit, 1);
        add(6, 6, 3);
        add(6, 6, 7, 7);
        exit(6);
    }
};

std::string outcome(const TransactionalProgram &program, const host::Settings &more = {})
{
    host::Settings settings{{"has_tme", "1"}, {"tme_implementation-type", "2"}, {"max_32bit_el", "-1"}};
    settings.insert(settings.end(), more.begin(), more.end());
    host::Machine machine("QOR_Sarn-A_MP", settings);
    program.loadInto(machine);
    const auto result = machine.run(1'000'000);
    return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode & 0xFF) : "failed: " + result.message;
}

}

TEST(Transactions, HappenWhenTheyAreCommitted)
{
    TransactionalProgram program;
    program.start(5);
    program.start(5);
    program.mov(3, 11);
    program.store(3, 4);
    program.test(8);
    program.commit();
    program.commit();
    program.load(6, 4);
    program.add(6, 6, 8, 4); // two levels
    program.exit(6);
    EXPECT_EQ(outcome(program), std::to_string(11 + 2 * 16));
}

TEST(Transactions, LeaveNothingBehindWhenTheyFail)
{
    const struct {
        const char *why;
        void (*fail)(TransactionalProgram &);
        unsigned bit; // of the cause
        host::Settings settings = {};
    } cases[] = {
        {"the program gives up", [](TransactionalProgram &program) { program.cancel(3); }, 16},
        {"a system call", [](TransactionalProgram &program) { program.svc(0); }, 19},
        {"an abort", [](TransactionalProgram &program) { program.load(5, 31); program.mov(7, 1ull << 50); program.load(7, 7); }, 19},
        {"a register that may not be written", [](TransactionalProgram &program) { program.msr(contextId, 3); }, 19},
        {"the end of the core's turn", [](TransactionalProgram &program) { program.branch(program.here()); }, 18},
        {"too many stores", [](TransactionalProgram &program) { program.addConstant(7, 4, 256); program.store(3, 7); }, 20, {{"tme_write-set-size", "64"}}},
    };
    for (const auto &test : cases) {
        TransactionalProgram program;
        program.start(5);
        const std::uint64_t check = program.here();
        program.branchIfZero(5, check + 0x100);
        program.exitBehindFailure(test.bit);
        program.at(check + 0x100);
        program.mov(3, 99);
        program.store(3, 4);
        test.fail(program);
        program.mov(6, 1);
        program.exit(6);
        EXPECT_EQ(outcome(program, test.settings), std::to_string(5 + 7 + 128)) << test.why;
    }
}

TEST(Transactions, NeedPermission)
{
    TransactionalProgram program;
    program.set(sctlrEL1, 0x30D00800);
    program.isb();
    program.exitWith(vectorsEL1 + 0x200, esrEL1, 26, 6);
    program.start(5);
    program.exit(5);
    EXPECT_EQ(outcome(program), std::to_string(0x1B));
}
