// Tests the branch records of A64 cores (BRBE), in which software finds the last branches that were taken.

#include "Core/Component/Core.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "EnvironmentSetting.h"
#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"
#include "Guest/TransactionalProgram.h"
#include "With.h"

#include <gtest/gtest.h>

namespace {

// The fields are op0, op1, CRn, CRm and op2. The last two entries, with op0 = 1, are system
// instructions rather than registers. They take no value, so the tests issue them through msr with
// register 31, which reads as zero.
constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, brbcr{2, 1, 9, 0, 0}, brbfcr{2, 1, 9, 0, 1}, brbidr{2, 1, 9, 2, 0},
    injectedInformation{2, 1, 9, 1, 0}, injectedSource{2, 1, 9, 1, 1}, inject{1, 1, 7, 2, 5}, invalidate{1, 1, 7, 2, 4};
// The record's number goes into CRm, which has four bits, so these three helpers reach records 0
// to 15 only. Record 0 is the newest.
constexpr SysRegEncoding information(unsigned n) { return {2, 1, 8, n, 0}; }
constexpr SysRegEncoding source(unsigned n) { return {2, 1, 8, n, 1}; }
constexpr SysRegEncoding target(unsigned n) { return {2, 1, 8, n, 2}; }

// The bit "refuses" turns the filter around: the kinds of branches selected in brbfcr are then
// left out instead of let in. Alone, with no kind selected, it therefore lets every kind be
// recorded.
constexpr std::uint64_t allowed = 3ull << 32, recordEL1 = 2, exceptions = 1 << 23, refuses = 1 << 16;
// The number of records is given as a logarithm: 3 makes 2^3 = 8 of them.
const host::Settings version9 = {{"has_brbe", "1"}, {"brbe_log2_num_records", "3"}};

// Only the low eight bits of the exit code are kept, so expected values must be below 256. If the
// program doesn't exit, the text returned can't equal a number, and the failed comparison shows
// the message.
std::string run(const GuestProgram &program, const host::Settings &settings = version9)
{
    host::Machine machine("QOR_Sarn-A_MP", settings);
    program.loadInto(machine);
    const auto result = machine.run(100'000);
    return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode & 0xFF) : "failed: " + result.message;
}

// A program at EL1, whose branches are recorded unless the filter refuses them.
struct RecordedProgram : LeveledProgram {
    // The monitor's permission goes to the base class because EL1 can't write mdcrEL3 itself. The
    // filter is written before recording is switched on, so no branch is judged by an old filter.
    explicit RecordedProgram(std::uint64_t filter = refuses)
        : LeveledProgram({{mdcrEL3, allowed}})
    {
        set(brbfcr, filter);
        set(brbcr, recordEL1 | exceptions);
        isb();
    }
    // Ends the program with one field of a register as its exit code, overwriting x5. Recording is
    // switched off first, so that nothing executed from here on can push the records further back.
    void exitWithField(SysRegEncoding reg, unsigned lsb, unsigned width)
    {
        set(brbcr, 0);
        // Without the barrier, the register could be read before the write that stops recording
        // has taken effect.
        isb();
        mrs(5, reg);
        extract(5, 5, lsb, width);
        exit(5);
    }
    // A call, its return, and a jump.
    void branches()
    {
        // The code runs out of order: the jump at start skips to the call at start + 8, which
        // calls the return at start + 4, which leads to start + 12, just behind the call. From new
        // to old, the records are then return, call, jump.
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
    // A program can report only one small number, so each field gets a program and a machine of
    // its own.
    for (const auto &test : cases) {
        RecordedProgram program;
        // The return is the second instruction of branches(): if that starts at an address ending
        // in 0xC, the return's address ends in 0. The barriers can serve as padding because they
        // aren't recorded with these settings.
        while (program.here() % 16 != 12) // the return then lies at a multiple of 16 bytes
            program.isb();
        program.branches();
        program.exitWithField(test.reg, test.lsb, test.width);
        EXPECT_EQ(run(program), std::to_string(test.expected)) << test.what;
    }
}

TEST(BranchRecords, NeedThePermissionOfTheMonitor)
{
    // The value el3 is the processor state to start in, like el1. At EL3, the permission for lower
    // levels has no say, and recordsItself enables recording instead.
    constexpr std::uint64_t el3 = 0x3CD, recordsItself = 1ull << 37, valid = 3;
    const host::Settings newest{{"has_brbe_v1p1", "1"}};
    for (const std::uint64_t level : {el1, el3}) {
        for (const bool isNonSecure : {false, true}) {
            for (const std::uint64_t permission : {0, 1, 2, 3}) {
                LeveledProgram program({{mdcrEL3, permission << 32 | (level == el3 ? recordsItself : 0)}, {brbfcr, refuses}, {brbcr, recordEL1}, {scrEL3, isNonSecure | lowerIsAArch64}}, level);
                program.branch(program.here() + 4);
                program.exit(31);
                host::Machine machine("QOR_Sarn-A_MP", newest);
                program.loadInto(machine);
                machine.run(1000);
                // The test looks into the core's state instead of letting the program read the
                // record, so the result doesn't depend on whether the program may access these
                // registers.
                const bool isRecorded = machine.getCore().getRuvelState().branchRecords->information(0) & valid;
                // Permission 0 forbids recording below EL3, 1 allows it in the non-secure state
                // only, and 2 and 3 allow it in both states.
                EXPECT_EQ(isRecorded, level == el3 || permission >= 2 || (permission == 1 && isNonSecure)) << permission << ' ' << isNonSecure;
            }
        }
    }
}

// With annotated time, the cycles since the branch before include the time that caches take. Hypervisors can keep them from their guests.
TEST(BranchRecords, CountsCycles)
{
    constexpr SysRegEncoding brbcrEL2{2, 4, 9, 0, 0};
    constexpr std::uint64_t cycles = 8;
    host::Settings settings = version9;
    settings.insert(settings.end(), {{"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}, {"dcache-hit_latency", "20000"}});
    const struct {
        const char *withoutAnnotation;
        std::uint64_t hypervisors;
        // Between the two branches lie a load and the second branch itself, which make 2 cycles.
        // With annotation, the cache hit adds 20,000 ticks / 1,000 = 20 cycles, which makes 22. If
        // the hypervisor's register lacks the cycles bit, the count reads as 0.
        const char *expected;
    } cases[] = {{"1", cycles, "2"}, {"0", cycles, "22"}, {"0", 0, "0"}}; // a cycle is 1,000 ticks
    for (const auto &[withoutAnnotation, hypervisors, expected] : cases) {
        TranslatedProgram program({{mdcrEL3, allowed}, {brbcrEL2, hypervisors}});
        program.mov(1, 0x8000);
        program.load(2, 1); // brings the line into the cache
        program.set(brbfcr, refuses);
        program.set(brbcr, recordEL1 | cycles);
        program.isb();
        // This branch only starts the count. The one after the load ends it and becomes record 0.
        program.branch(program.here() + 4);
        program.load(2, 1);
        program.branch(program.here() + 4);
        program.mrs(5, information(0));
        program.extract(5, 5, 32, 14);
        program.exit(5);
        // The setting has to be in place before run() creates the machine, and this object must
        // live until run() returns.
        const EnvironmentSetting annotation("KORVEX_DISABLE_TA", withoutAnnotation);
        EXPECT_EQ(run(program, settings), expected) << hypervisors;
    }
}

TEST(BranchRecords, HeedsFilters)
{
    // Without "refuses", the filter lets in only the kinds it selects, here calls. Each round of
    // branches() then leaves one record, so it takes two rounds to fill record 1.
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
    // The handler is written into the vector table first, then the program continues where it was.
    // The svc enters the handler at the same level, and the handler stops recording before it
    // reads the record. 34 is the type recorded for an svc.
    program.at(vectorsEL1 + fromSameLevel);
    program.exitWithField(information(0), 8, 6);
    program.at(back);
    program.svc(0);
    EXPECT_EQ(run(program), "34");
}

TEST(BranchRecords, TakesWhatSoftwareInjects)
{
    RecordedProgram program;
    // Recording is off, so the injected record is the only one that can get in. Invalidating has
    // to come before injecting, or it would erase the new record too.
    program.set(brbcr, 0);
    program.isb();
    program.set(injectedInformation, 3 << 8 | 2);
    program.set(injectedSource, 0x77);
    program.msr(invalidate, 31);
    program.msr(inject, 31);
    program.exitWithField(source(0), 0, 8);
    EXPECT_EQ(run(program), std::to_string(0x77));
}

// Whether an exception return is recorded depends on the settings of the level that executes it.
TEST(BranchRecords, HoldsReturnsOfTheHypervisorWhenItWants)
{
    constexpr SysRegEncoding brbcrEL2{2, 4, 9, 0, 0};
    constexpr std::uint64_t returns = 1 << 22;
    for (const bool wanted : {true, false}) {
        RecordedProgram program;
        // The two levels get opposite settings, so a core that consulted the wrong level would
        // fail in both rounds. This write also drops the exceptions bit, so the hvc leaves no
        // record and record 0 stays empty unless the return (type 7) is recorded.
        program.set(brbcr, recordEL1 | (wanted ? 0 : returns));
        program.isb();
        const std::uint64_t back = program.here();
        program.at(vectorsEL2 + fromLowerLevel);
        program.set(brbcrEL2, recordEL1 | (wanted ? returns : 0));
        program.isb();
        program.eret();
        program.at(back);
        program.hvc(0);
        program.exitWithField(information(0), 8, 6);
        EXPECT_EQ(run(program), wanted ? "7" : "0") << wanted;
    }
}

// Recording stops when an event counter overflows, even if that causes no interrupt and no software reads the counter.
TEST(BranchRecords, PauseWhenACounterOverflows)
{
    constexpr SysRegEncoding pmcr{3, 3, 9, 12, 0}, pmcntenset{3, 3, 9, 12, 1}, pmovsclr{3, 3, 9, 12, 3}, eventCount{3, 3, 14, 8, 0}, eventType{3, 3, 14, 12, 0};
    constexpr std::uint64_t freeze = 1 << 8, loads = 6;
    constexpr unsigned paused = 7, conditional = 8;
    const auto loop = [](RecordedProgram &program, unsigned times, bool loads) {
        program.mov(2, times);
        const std::uint64_t start = program.here();
        if (loads)
            program.load(3, 4);
        program.word(0xF1000442); // SUBS x2, x2, #1
        // The offset counts instructions from the branch itself and is cut to 19 bits. With the
        // load in the loop, start lies 8 bytes back: -8 / 4 = -2, encoded as 0x7FFFE.
        program.word(0x54000001 | ((start - program.here()) / 4 & 0x7FFFF) << 5); // B.NE
    };
    const auto prepare = [&](RecordedProgram &program, unsigned left) {
        program.set(brbcr, recordEL1 | freeze);
        program.mov(4, 0x9000);
        program.set(eventType, loads);
        // The counter overflows at 32 bits. With left = 5 it starts at 0xFFFFFFFB, and the fifth
        // load wraps it to 0. It is set up completely before pmcntenset and pmcr let it count.
        program.set(eventCount, 0x100000000 - left);
        program.set(pmcntenset, 1);
        program.set(pmcr, 1);
        program.isb();
    };
    const struct {
        const char *what;
        SysRegEncoding reg;
        unsigned lsb, width, expected;
        bool isCleared = false; // whether software clears the overflow and lets recording go on
    } cases[] = {
        {"it says so", brbfcr, paused, 1, 1},
        {"the newest record is of the loop that loads", information(0), 8, 6, conditional},
        {"one for each round but the last", information(4), 0, 2, 0},
        {"nothing comes later", information(3), 0, 2, 3},
        {"until software wants", information(0), 8, 6, 0, true},
    };
    for (const auto &test : cases) {
        RecordedProgram program;
        prepare(program, 5);
        loop(program, 10, true);
        // These rounds load nothing, so they don't move the counter. Had recording gone on, their
        // branches would have filled all eight records.
        loop(program, 20'000, false);
        if (test.isCleared) {
            // Writing 1 clears the overflow flag of counter 0. The filter is then written with bit
            // 7 as zero, which ends the pause.
            program.set(pmovsclr, 1);
            program.set(brbfcr, refuses);
            program.isb();
        }
        // If recording is still paused, this jump leaves no trace and record 0 keeps type 8. If it
        // was resumed, the jump becomes record 0, with type 0.
        program.branch(program.here() + 4);
        program.exitWithField(test.reg, test.lsb, test.width);
        EXPECT_EQ(run(program), std::to_string(test.expected)) << test.what;
    }

    RecordedProgram program;
    prepare(program, 5);
    loop(program, 10, true);
    // The program jumps to itself until the limit given to run() stops it. It never reads the
    // registers, so what the log holds must come from the core's own updates.
    program.branch(program.here());
    host::Machine machine("QOR_Sarn-A_MP", version9);
    program.loadInto(machine);
    RegisterUpdateLog log(machine);
    machine.run(10'000);
    EXPECT_EQ(log.values["BRBFCR_EL1"], refuses | 1 << paused) << "trace tools see it";
    EXPECT_TRUE(log.values.contains("BRBTS_EL1"));
    EXPECT_EQ(log.values["BRBINF0_EL1"] >> 8 & 0x3F, conditional) << "and the records";
    EXPECT_FALSE(log.values.contains("BRBINF7_EL1")) << "there are only four";
}

TEST(BranchRecords, TellOfTransactions)
{
    constexpr SysRegEncoding sctlr{3, 0, 1, 0, 0};
    constexpr std::uint64_t transactions = 1ull << 34, ofHypervisor = 1ull << 39, enabled = 1ull << 53;
    // Transactions need the consent of EL3, EL2 and EL1, each in its own control register.
    LeveledProgram program({{mdcrEL3, allowed}, {scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | transactions},
                            {hcrEL2, 1ull << 31 | ofHypervisor}, {sctlr, 0x30D00800 | enabled}, {brbfcr, refuses}, {brbcr, recordEL1}});
    program.word(0xD5233065); // TSTART x5: begins a transaction
    // On the first pass x5 is 0, so this isn't taken or recorded. TCANCEL returns to TSTART with a
    // failure code in x5; the branch is then taken and goes four instructions ahead, to where
    // recording is stopped.
    program.word(0xB5000005 | 4 << 5); // CBNZ x5: the transaction has failed
    program.branch(program.here() + 4);
    program.word(0xD4600000); // TCANCEL
    program.isb();
    program.set(brbcr, 0);
    program.isb();
    for (const unsigned record : {0, 1}) { // fields T (in a transaction) and LASTFAILED
        program.mrs(5 + record, information(record));
        program.extract(5 + record, 5 + record, 16, 2);
    }
    // Record 1, the jump inside the transaction, has T set (1) and survives the cancellation.
    // Record 0, the CBNZ after it, has LASTFAILED set (2). Record 1 is shifted by four bits, so
    // the sum is 2 + 1 * 16 = 18.
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(run(program, with(hasTransactions, {{"has_brbe", "1"}})), std::to_string(2 + 1 * 16));
}

// On some cores, instruction barriers (ISB) count as branches.
TEST(BranchRecords, TakesBarriersForBranchesWhenAsked)
{
    RecordedProgram program;
    program.isb();
    program.exitWithField(information(0), 0, 2);
    EXPECT_EQ(run(program, version9), "0");
    EXPECT_EQ(run(program, with(version9, {{"isb_is_branch", "1"}, {"has_brbe_v1p1", "1"}})), "3");
}

TEST(BranchRecords, AreTrappedUnlessTheHypervisorAllowsThem)
{
    constexpr SysRegEncoding hdfgrtrEL2{3, 4, 3, 1, 4};
    // The bit in hdfgrtrEL2 works as a permission: while it is 0, reads of the records trap to
    // EL2. The handler exits with the exception class, 24 for a trapped system register access.
    constexpr std::uint64_t fineTraps = 1 << 27;
    for (const std::uint64_t allowedReads : {0ull, 1ull << 61}) {
        LeveledProgram program({{scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | fineTraps}, {mdcrEL3, allowed}, {hdfgrtrEL2, allowedReads}});
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.mrs(5, information(0));
        // Replaces whatever was read, so that the exit code 1 only says that the read didn't trap.
        program.mov(5, 1);
        program.exit(5);
        EXPECT_EQ(run(program, with(version9, {{"has_qor_v9-1", "1"}})), allowedReads ? "1" : "24");
    }
}

}
