// Tests how software and trace tools observe A64 programs: software steps, breakpoints, event counters, and traps of single registers.

#include "Core/Component/Core.h"
#include "Debug/ComponentTraces.h"
#include "Framework/ComponentTrace.h"
#include "Framework/TraceListener.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

#include <optional>

// CRm is the number of the breakpoint or watchpoint. Of its registers, op2 = 4 and 5 are value and
// control of a breakpoint, 6 and 7 those of a watchpoint.
static constexpr SysRegEncoding
    mdscrEL1{2, 0, 0, 2, 2}, oslarEL1{2, 0, 1, 0, 4}, dbgbvr3{2, 0, 0, 3, 4}, dbgbcr3{2, 0, 0, 3, 5},
    dbgwvr1{2, 0, 0, 1, 6}, dbgwcr1{2, 0, 0, 1, 7};

TEST(Observation, SoftwareStepsEndAfterOneInstruction)
{
    constexpr std::uint64_t kernelDebug = 1 << 13, step = 1, fromStep = 1 << 21;
    LeveledProgram program;
    // Each step adds one to X10, until the program has a five in X5.
    program.at(vectorsEL1 + fromLowerLevel);
    program.mrs(6, esrEL1);
    // Eight bits from bit 24: class 0x32, then two bits that are both set, which gives 0x32 << 2 |
    // 3, or 203.
    program.extract(6, 6, 24, 8); // the class, and that an instruction was executed
    program.addConstant(10, 10, 1);
    program.mrs(7, elrEL1);
    // The distance to the sixth instruction at EL0. It becomes zero when five have been executed,
    // and the handler then finishes instead of returning.
    program.mov(8, codeEL0 + 5 * 4);
    program.subtract(8, 8, 7);
    const std::uint64_t check = program.here();
    // The target is seven instructions on, right behind the eret. It has to be adapted if the code
    // between changes its length.
    program.branchIfZero(8, check + 7 * 4);
    program.mrs(7, spsrEL1);
    program.mov(8, fromStep);
    program.add(7, 7, 8); // the step cleared it
    program.msr(spsrEL1, 7);
    program.eret();
    // Adds the number of steps times four: 203 + 4 * 5 = 223. A step that covered two
    // instructions, or none, would change the sum or miss the address.
    program.add(6, 6, 10, 2);
    program.exit(6);
    program.at(codeEL0);
    // More instructions than are stepped, so that the handler and not the end of the code decides
    // when to stop.
    for (int i = 0; i < 8; ++i)
        program.addConstant(5, 5, 1);
    program.at(codeEL1);
    program.mov(10, 0);
    // While the OS lock is set, no debug exceptions are taken, so it's released before stepping is
    // enabled.
    program.set(oslarEL1, 0);
    program.set(mdscrEL1, kernelDebug | step);
    program.set(elrEL1, codeEL0);
    // The step bit in the saved state lets one instruction run after the return. If it were clear,
    // the step exception would come before the first one.
    program.set(spsrEL1, el0 | fromStep);
    program.eret();
    for (const char *const model : {"QOR_Sarnv8-A_MP", "QOR_Vindar"}) // the latter allows steps after the return at first
        EXPECT_EQ(outcomeOf(program, {}, model), std::to_string((0x32 << 2 | 3) + 4 * 5)) << model;
}

TEST(Observation, StepsOfAArch32GoOnBehindAnException)
{
    constexpr std::uint64_t kernelDebug = 1 << 13, step = 1, fromStep = 1 << 21, userOfAArch32 = 0x1D0, fromAArch32 = 0x600;
    LeveledProgram program;
    // Exits with bit 21 of the saved state, the step bit. The undefined instruction didn't
    // complete, so its step is still due and the bit has to be set.
    program.exitWith(vectorsEL1 + fromAArch32, spsrEL1, 21, 1);
    program.set(oslarEL1, 0);
    program.set(mdscrEL1, kernelDebug | step);
    program.set(elrEL1, codeEL0);
    // The state is user mode with A32 instructions, and so the exception arrives at the vector for
    // lower levels in AArch32, 0x600.
    program.set(spsrEL1, userOfAArch32 | fromStep);
    program.eret();
    program.at(codeEL0);
    program.word(0xE7F000F0); // udf
    EXPECT_EQ(outcomeOf(program), "1");
}

TEST(Observation, BreakpointsAndWatchpointsRaiseExceptions)
{
    // The 2 << 1 limits a hit to EL0, so the accesses and instructions of EL1 don't count.
    constexpr std::uint64_t monitorDebug = 1 << 15, enabledForUser = 1 | 2 << 1, wholeWord = 15 << 5, stores = 2 << 3, allBytes = 0xFF << 5;
    constexpr std::uint64_t data = 0x4000;
    const struct {
        const char *rule;
        SysRegEncoding value, control;
        std::uint64_t address, settings;
        SysRegEncoding result;
        unsigned lsb, expected;
    } cases[] = {
        {"a breakpoint has its class", dbgbvr3, dbgbcr3, codeEL0 + 16, enabledForUser | wholeWord, esrEL1, 26, 0x30},
        {"it stops before the instruction", dbgbvr3, dbgbcr3, codeEL0 + 16, enabledForUser | wholeWord, elrEL1, 0, (codeEL0 + 16) & 0x3F},
        {"a watchpoint has its class", dbgwvr1, dbgwcr1, data + 8, enabledForUser | stores | allBytes, esrEL1, 26, 0x34},
        {"it reports the address", dbgwvr1, dbgwcr1, data + 8, enabledForUser | stores | allBytes, farEL1, 0, 8},
        {"loads are something else", dbgwvr1, dbgwcr1, data, enabledForUser | stores | allBytes, esrEL1, 26, 0x15},
    };
    for (auto &test : cases) {
        LeveledProgram program;
        // Six bits suit each result: the exception class from bit 26, or the low bits of an
        // address. For the watchpoint, data + 8 leaves 8.
        program.exitWith(vectorsEL1 + fromLowerLevel, test.result, test.lsb, 6);
        program.at(codeEL0);
        program.mov(9, data + 64); // an access elsewhere on the page, which doesn't hit
        program.store(5, 9);
        program.mov(9, data);
        // This load is what the last case watches. As only stores count there, neither it nor the
        // store to data + 8 hits, and the program gets to its call, class 0x15.
        program.load(5, 9);
        program.addConstant(9, 9, 8);
        program.store(5, 9);
        program.load(5, 9);
        program.svc(0);
        program.at(codeEL1);
        // Set up at EL1, before the change of level, because EL0 can't write these registers.
        program.set(oslarEL1, 0);
        program.set(mdscrEL1, monitorDebug);
        program.set(test.value, test.address);
        program.set(test.control, test.settings);
        program.goToEL0();
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

// What lies beside a watchpoint can be accessed faster than what it watches, but by the rules of the memory's type.
TEST(Observation, WatchpointsChangeNothingForTheRestOfTheirPage)
{
    constexpr std::uint64_t monitorDebug = 1 << 15, enabledForUser = 1 | 2 << 1, bothKinds = 3 << 3, allBytes = 0xFF << 5, data = 0x4000, watched = 0x400;
    constexpr std::uint32_t loadExclusive = 0xC85F7D25, storeExclusive = 0xC8067D25; // ldxr x5, [x9]; stxr w6, x5, [x9]
    const struct {
        const char *what;
        std::uint64_t offset;
        std::uint32_t instruction;
        // The low six bits of the syndrome: 33 is an alignment fault and 34 a hit of the
        // watchpoint. A call with immediate 0 leaves 0, so that is the sign of an access without a
        // fault.
        const char *status;
    } cases[] = {
        {"an unaligned load from a device", 9, 0xF9400125, "33"},
        {"an unaligned exclusive", 12, loadExclusive, "33"},
        {"a load of what is watched", watched, 0xF9400125, "34"},
        {"an exclusive load of what is watched", watched, loadExclusive, "34"},
        {"neither", 16, 0xF9400125, "0"},
    };
    for (const auto &[what, offset, instruction, status] : cases) {
        LeveledProgram program;
        program.exitWith(vectorsEL1 + fromLowerLevel, esrEL1, 0, 6);
        program.set(oslarEL1, 0);
        program.set(mdscrEL1, monitorDebug);
        program.set(dbgwvr1, data + watched);
        program.set(dbgwcr1, enabledForUser | bothKinds | allBytes);
        program.goToEL0();
        // Four rounds of aligned accesses, plain and exclusive, use the page before the access
        // under test. That one therefore meets a page which the core already knows, on which it
        // must still check alignment and the watched bytes.
        program.mov(9, data + 8);
        program.mov(7, 4);
        const std::uint64_t loop = program.here();
        program.load(5, 9);
        program.store(5, 9);
        program.word(loadExclusive);
        program.word(storeExclusive);
        program.word(0xD10004E7); // sub x7, x7, #1
        program.branchUnlessZero(7, loop);
        // There is no translation, which makes data accesses those to a device, where alignment is
        // required. Offsets 9 and 12 aren't multiples of 8, offset 16 is.
        program.mov(9, data + offset);
        program.word(instruction);
        program.svc(0);
        EXPECT_EQ(outcomeOf(program), status) << what;
    }
}

TEST(Observation, EventsAreCounted)
{
    static constexpr SysRegEncoding pmcr{3, 3, 9, 12, 0}, enableSet{3, 3, 9, 12, 1}, overflow{3, 3, 9, 12, 3}, increment{3, 3, 9, 12, 4},
        cycleCounter{3, 3, 9, 13, 0}, counter2{3, 3, 14, 8, 2}, counter3{3, 3, 14, 8, 3}, type2{3, 3, 14, 12, 2}, type3{3, 3, 14, 12, 3};
    // all enables the cycle counter, which is bit 31, and counters 0 to 3. The chain event makes
    // counter 3 count the overflows of counter 2.
    static constexpr std::uint64_t all = 1ull << 31 | 15, notAtEL1 = 1ull << 31, exceptions = 9, instructions = 8, chain = 0x1E;
    const struct {
        const char *rule;
        // Chooses the events after counting was switched on, since increments by software would
        // otherwise be lost. Writing 15 and then 4 to the increment register counts twice, because
        // bit 2 is in both. Filling counter 2 with ones makes the next instruction overflow it,
        // which sets bit 2 of the overflow flags, 4.
        void (*prepare)(LeveledProgram &);
        SysRegEncoding result;
        unsigned expected;
    } cases[] = {
        {"each instruction takes a cycle", [](LeveledProgram &) { }, cycleCounter, 14},
        {"events of a kind are counted", [](LeveledProgram &p) { p.set(type2, exceptions); }, counter2, 3},
        {"levels can be left out", [](LeveledProgram &p) { p.set(type2, instructions | notAtEL1); }, counter2, 0},
        {"software can count", [](LeveledProgram &p) { p.set(type2, 0); p.set(increment, 15); p.set(increment, 4); }, counter2, 2},
        {"an overflow is noted", [](LeveledProgram &p) { p.set(type2, instructions); p.mov(9, ~0ull); p.msr(counter2, 9); }, overflow, 4},
        {"a pair makes a longer counter",
         [](LeveledProgram &p) { p.set(type3, chain); p.set(type2, instructions); p.mov(9, ~0ull); p.msr(counter2, 9); }, counter3, 1},
    };
    for (auto &test : cases) {
        LeveledProgram program;
        // The calls come from EL1 itself, so this handler is used, and it only returns.
        program.at(vectorsEL1 + fromSameLevel);
        program.eret();
        program.at(codeEL1);
        program.set(enableSet, all);
        program.set(pmcr, 1);
        program.isb();
        test.prepare(program);
        // Cleared after the preparation, whose length differs from case to case. The loop then
        // takes 3 * 4 = 12 of the 14 cycles; the barrier and one of the two accesses to registers
        // around it make up the rest.
        program.msr(cycleCounter, 31);
        for (int i = 0; i < 3; ++i) {
            program.svc(0); // two of the instructions, with the return
            program.addConstant(5, 5, 1);
            program.addConstant(5, 5, 1);
        }
        program.isb();
        program.mrs(5, test.result);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

TEST(Observation, ActivityIsCountedOnceTheHighestLevelSaysSo)
{
    constexpr SysRegEncoding enableSet{3, 3, 13, 2, 5}, instructions{3, 3, 13, 4, 2};
    LeveledProgram program;
    program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
    program.at(vectorsEL3 + fromLowerLevel);
    program.set(enableSet, 15);
    program.eret();
    program.at(codeEL1);
    // Read before anything is enabled, and added to the result at the end: had the counter already
    // run, the sum would be more than 12.
    program.mrs(5, instructions);
    program.smc(0);
    program.isb();
    program.mrs(6, instructions);
    // Adds the zero register, so x5 keeps the first reading. With the barrier and one of the two
    // reads, these ten instructions make 12.
    for (int i = 0; i < 10; ++i)
        program.add(5, 5, 31);
    program.isb();
    program.mrs(7, instructions);
    program.subtract(7, 7, 6);
    program.add(5, 5, 7);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_amu", "2"}}), "12");

    LeveledProgram writer;
    // An undefined instruction leaves the low byte of the syndrome at zero, and this byte is the
    // exit status. If the write were accepted, the program would exit with 1.
    writer.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 0, 32);
    writer.mov(5, 1);
    writer.msr(enableSet, 5);
    writer.exit(5);
    EXPECT_EQ(outcomeOf(writer, {{"has_amu", "2"}}), "0") << "EL1 can't write these registers";
}

TEST(Observation, SingleRegistersAndInstructionsCanBeTrapped)
{
    static constexpr SysRegEncoding hfgrtr{3, 4, 1, 1, 4}, hfgwtr{3, 4, 1, 1, 5}, hfgitr{3, 4, 1, 1, 6};
    constexpr std::uint64_t trapsEnabled = 1 << 27;
    constexpr unsigned systemAccess = 0x18, call = 0x15;
    const struct {
        const char *rule;
        SysRegEncoding traps;
        // A bit stands for one register or instruction. Reads and writes have registers of their
        // own, so bit 33 in the one for reads leaves writes to TPIDR_EL1 alone.
        unsigned bit;
        void (*use)(LeveledProgram &);
        unsigned expected; // exception class, or 1 without a trap
    } cases[] = {
        {"a read", hfgrtr, 33, [](LeveledProgram &p) { p.mrs(5, tpidrEL1); }, systemAccess},
        {"not another register", hfgrtr, 34, [](LeveledProgram &p) { p.mrs(5, tpidrEL1); }, 1},
        {"not a write", hfgrtr, 33, [](LeveledProgram &p) { p.msr(tpidrEL1, 5); }, 1},
        {"a write", hfgwtr, 33, [](LeveledProgram &p) { p.msr(tpidrEL1, 5); }, systemAccess},
        {"a system instruction", hfgitr, 42, [](LeveledProgram &p) { p.msr(tlbiVmalle1, 31); }, systemAccess},
        {"a call", hfgitr, 53, [](LeveledProgram &p) { p.svc(0); }, call},
        {"an exception return", hfgitr, 51, [](LeveledProgram &p) { p.eret(); }, 0x1A},
    };
    for (auto &test : cases) {
        LeveledProgram program;
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        // Only EL3 can allow EL2's fine-grained traps, by bit 27 of SCR_EL3. The write replaces
        // the whole register and so repeats the other bits that the lower levels need.
        program.at(vectorsEL3 + fromLowerLevel); // sets the trap when EL1 calls
        program.set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | trapsEnabled);
        program.set(test.traps, 1ull << test.bit);
        program.eret();
        program.at(codeEL1);
        // Goes to EL3 and comes back with the trap set, so the next instruction is the first one
        // that it can affect.
        program.smc(0);
        test.use(program);
        program.mov(5, 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-6", "1"}}), std::to_string(test.expected)) << test.rule;
    }
}

TEST(Observation, RandomNumbersDiffer)
{
    constexpr SysRegEncoding rndr{3, 3, 2, 4, 0}, nzcv{3, 3, 4, 2, 0};
    LeveledProgram program;
    // Sets all four flags, because a successful read of a random number has to clear them. If one
    // stayed set, the flags read back would differ from those of a success.
    program.set(nzcv, 0xF0000000);
    program.mrs(5, rndr);
    program.mrs(6, rndr);
    program.mrs(7, nzcv);
    program.subtract(5, 5, 6);
    // Jumps over the move if both numbers are equal. x5 is then 0 instead of 1.
    program.branchIfZero(5, program.here() + 8);
    program.mov(5, 1);
    program.add(5, 5, 7);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_rndr", "2"}}), "1");
    // A failing read gives zero and sets the zero flag. The difference is 0, and the flag, at bit
    // 30, isn't in the low byte that becomes the exit status.
    EXPECT_EQ(outcomeOf(program, {{"has_rndr", "2"}, {"has_external_rndr", "2"}}), "0") << "a source that isn't there";
}

TEST(Observation, AHaltCanBeForTraceToolsAlone)
{
    LeveledProgram program;
    program.mov(5, 7);
    // The immediate begins at bit 5, and 0x123 is the 291 of the setting. The instruction then
    // doesn't halt, so the program goes on and exits with 7.
    program.word(0xD4400000 | 0x123 << 5); // HLT #0x123
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"cpu0.enable_trace_special_hlt_imm16", "1"}, {"cpu0.trace_special_hlt_imm16", "291"}}), "7");
}

// Also instructions that raise an exception before they can be decoded.
TEST(Observation, TraceToolsSeeEachInstructionThatRaisesAnException)
{
    constexpr std::uint64_t elsewhere = 0x3000, isIllegal = 1 << 20;
    const struct {
        const char *reason;
        // The exception return jumps to target with this state, so the first instruction there is
        // the one that fails: by its fetch, its address, the state or its decoding.
        std::uint64_t target, state;
    } cases[] = {{"no memory", 0x40000000, el1}, {"misaligned", elsewhere + 2, el1}, {"illegal state", elsewhere, el1 | isIllegal}, {"undefined", elsewhere, el1}};
    for (const auto &[reason, target, state] : cases) {
        LeveledProgram program;
        program.set(elrEL1, target);
        program.set(spsrEL1, state);
        program.eret();
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        program.loadInto(machine);
        std::uint64_t instructions = 0;
        // The count has to rise by exactly one from event to event. If the failing instruction
        // were left out, the first one of the handler would show a gap.
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("INST"),
                                           [&](const host::TraceEvent &event) { EXPECT_EQ(event.number("INST_COUNT"), ++instructions) << reason; });
        EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
    }
}

// Every second instruction branches to another page, which branches back after it.
TEST(Observation, PagesThatAreOftenComeBackToArentTranslatedEachTime)
{
    constexpr std::uint64_t page = 0x4000, elsewhere = 0x8000;
    constexpr unsigned branches = 120, alwaysZero = 31;
    LeveledProgram program;
    program.branch(page);
    program.at(page);
    for (unsigned i = 0; i < branches; ++i) {
        // The register is the zero register, so the branch is taken each time, and the add behind
        // it is reached only from the other page.
        program.branchIfZero(alwaysZero, elsewhere + 4 * i);
        program.addConstant(5, 5, 1);
    }
    program.exit(5);
    program.at(elsewhere);
    for (unsigned i = 0; i < branches; ++i)
        program.branch(page + 8 * i + 4);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    std::uint64_t translated = 0;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("END_COMPILE"),
                                       [&](const host::TraceEvent &event) { translated += event.number("INST_COUNT"); });
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited);
    // The two pages hold some 360 instructions, so the limit of 1200 allows about three
    // translations of each, but not one of a whole page at each arrival.
    EXPECT_LT(translated, 10 * branches);
}

// A function begins right behind a word that changes before each call. The barrier makes the core compare its code with memory.
TEST(Observation, CodeBehindDataThatChangeIsntTranslatedEachTime)
{
    constexpr std::uint64_t function = 0x4040;
    constexpr unsigned calls = 100;
    LeveledProgram program;
    // Eight bytes before the function, and the store writes just these eight: the data change up
    // to the first byte of the code without touching it.
    program.mov(9, function - 8);
    program.mov(5, calls);
    const std::uint64_t again = program.here();
    // x5 counts down, so each round stores another value.
    program.store(5, 9);
    program.isb();
    program.call(function);
    program.word(0xD10004A5); // sub x5, x5, #1
    program.branchUnlessZero(5, again);
    program.exit(5);
    program.at(function);
    for (unsigned i = 0; i < 9; ++i)
        program.addConstant(6, 6, 1);
    program.ret();
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    std::uint64_t translated = 0;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("END_COMPILE"),
                                       [&](const host::TraceEvent &event) { translated += event.number("INST_COUNT"); });
    // A hundred rounds of about 15 instructions need more than the 1000 that the other tests
    // allow.
    EXPECT_EQ(machine.run(10'000).end, host::Machine::Result::Exited);
    // The function has ten instructions. Translating it at each call would give 1000, twice the
    // limit.
    EXPECT_LT(translated, 5 * calls);
}

TEST(Observation, TraceToolsSeeAccessesToTheBus)
{
    LeveledProgram program;
    program.mov(9, 0x200000);
    program.store(9, 9);
    // Makes the store complete before the program ends, so that it has reached the bus by then.
    program.dsb();
    program.exit(9);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    auto &bus = tracesOf(*machine.debugInterfaces().at("cluster.ext_bus"));
    std::vector<std::uint64_t> written;
    // Attached after the program was loaded, so the first address belongs to a write of the
    // running program.
    const kq::TraceListener listener(*bus.FindTraceSource("WRITE_ACCESS"), [&](const kq::TraceEvent &event) { written.push_back(event.number("PADDR")); });
    machine.run(1000);
    ASSERT_FALSE(written.empty());
    EXPECT_EQ(written[0], 0x200000u);
}

// Whether or not somebody wants to hear of each instruction
TEST(Observation, ExceptionsAndInstructionsInTwoPagesAreTold)
{
    // The loop starts four bytes before the page at 0x3000. After the first add of two bytes, the
    // one of four bytes lies at 0x2FFE, half in each page, and this is the 12286 in the log.
    constexpr std::uint32_t start = 0x100, loop = 0x2FFC;
    AArch32Kernel kernel;
    kernel.branch(start);
    kernel.at(AArch32Kernel::CallVector);
    kernel.returnWith(0);
    kernel.at(start);
    kernel.svc();
    // Bit 0 of the address makes bx switch to Thumb instructions. bx at the end of the loop uses
    // the same register.
    kernel.mov(3, loop | 1);
    kernel.word(0xE12FFF13); // bx r3
    kernel.at(loop);
    kernel.halfwords({0x3401, 0xF104, 0x0401, 0x3401, 0xDF00, 0x4718}); // adds r4, #1; add.w r4, r4, #1; adds r4, #1; svc 0; bx r3
    for (const bool hearsAll : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"cpu0.CONFIG64", "0"}});
        kernel.loadInto(machine);
        auto &registry = machine.getCore().getTraceRegistry();
        std::string log;
        const kq::TraceListener straddling(*registry.FindTraceSource("INST_STRADDLE"), [&](const kq::TraceEvent &event) { log += std::to_string(event.number("PC")) + ' '; });
        const kq::TraceListener raised(*registry.FindTraceSource("EXCEPTION_RAISE"), [&](const kq::TraceEvent &) { log += "raised "; });
        // Exists only in the second round. Its empty function suffices, because being attached is
        // what makes the core report each instruction, and this must not change the log.
        std::optional<kq::TraceListener> all;
        if (hearsAll)
            all.emplace(*registry.FindTraceSource("INST"), [](const kq::TraceEvent &) {});
        // Five instructions lead to the loop and each round takes six, the return from the call
        // included. Twenty therefore end in the third round, behind the instruction in two pages
        // and before the call.
        machine.run(20);
        EXPECT_EQ(log, "raised raised 12286 raised raised 12286 raised raised 12286 ") << hearsAll; // by each call, and each return from one
    }
}
