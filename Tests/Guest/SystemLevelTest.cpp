/*
 * Assembles small AArch64 programs, runs them in the machine and judges exceptions, translation,
 * timers, debugging and traps by how the programs end. LeveledProgram supplies the way from reset
 * at EL3 down to EL1 and EL0, and TranslatedProgram turns translation on after it. The position
 * set with at() decides where the next instruction lands, so a test can write a handler at its
 * vector and then go on with the main code. Handlers and main code share the general registers,
 * which carry results to the final exit. outcomeOf turns a run into text that the tests compare.
 */
#include "Guest/GuestProgram.h"

#include <gtest/gtest.h>

namespace {

// The numbers are op0, op1, CRn, CRm and op2, as in the generic name S3_6_C1_C1_0. TLB and cache
// maintenance have the same form with an op0 of 1, so msr can emit them too.
constexpr SysRegEncoding
    scrEL3{3, 6, 1, 1, 0}, hcrEL2{3, 4, 1, 1, 0}, vbarEL1{3, 0, 12, 0, 0}, vbarEL2{3, 4, 12, 0, 0}, vbarEL3{3, 6, 12, 0, 0},
    elrEL1{3, 0, 4, 0, 1}, elrEL3{3, 6, 4, 0, 1}, spsrEL1{3, 0, 4, 0, 0}, spsrEL3{3, 6, 4, 0, 0}, esrEL1{3, 0, 5, 2, 0},
    esrEL2{3, 4, 5, 2, 0}, esrEL3{3, 6, 5, 2, 0}, farEL1{3, 0, 6, 0, 0}, sctlrEL1{3, 0, 1, 0, 0}, ttbr0EL1{3, 0, 2, 0, 0},
    tcrEL1{3, 0, 2, 0, 2}, mairEL1{3, 0, 10, 2, 0}, tlbiVmalle1{1, 0, 8, 7, 0}, icIvau{1, 3, 7, 5, 1}, dcCvau{1, 3, 7, 11, 1},
    tpidrEL1{3, 0, 13, 0, 4}, cntpct{3, 3, 14, 0, 1}, cntvct{3, 3, 14, 0, 2}, cntvoff{3, 4, 14, 0, 3}, cnthctl{3, 4, 14, 1, 0},
    mdscrEL1{2, 0, 0, 2, 2}, oslarEL1{2, 0, 1, 0, 4}, dbgbvr3{2, 0, 0, 3, 4}, dbgbcr3{2, 0, 0, 3, 5}, dbgwvr1{2, 0, 0, 1, 6},
    dbgwcr1{2, 0, 0, 1, 7},
    cntpTval{3, 3, 14, 2, 0}, cntpCtl{3, 3, 14, 2, 1}, cntkctl{3, 0, 14, 1, 0};

// Bits of SCR_EL3. Without the second HVC is UNDEFINED, and without the third the levels below
// would run AArch32.
constexpr std::uint64_t nonSecure = 1, hypervisorCalls = 1 << 8, lowerIsAArch64 = 1 << 10;
// The low bits of an SPSR name the level and its stack pointer. The 5 is EL1 with its own stack
// pointer, which is why exceptions within EL1 arrive at offset 0x200 and not at 0.
constexpr std::uint64_t el0 = 0x3C0, el1 = 0x3C5; // with all interrupts masked

// Where the code of each level and its vectors lie.
constexpr std::uint64_t codeEL1 = 0x400, codeEL0 = 0x800, vectorsEL1 = 0x1000, vectorsEL2 = 0x1800, vectorsEL3 = 0x2000;
// Offsets of the synchronous exceptions in a vector table; the IRQ of the same group lies 0x80
// further on.
constexpr std::uint64_t fromSameLevel = 0x200, fromLowerLevel = 0x400;

// From reset to EL1, and on to EL0 when that is asked for.
struct LeveledProgram : GuestProgram {
    // These instructions run at EL3, where the registers of the lower levels can be written as
    // well. Bit 31 of HCR_EL2 makes EL1 run AArch64. The position ends at codeEL1, so the next
    // instruction a test adds is the first one at EL1.
    LeveledProgram()
    {
        set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64);
        set(hcrEL2, 1ull << 31);
        set(cnthctl, 3); // EL1 may use the physical count and its timer
        set(vbarEL1, vectorsEL1);
        set(vbarEL2, vectorsEL2);
        set(vbarEL3, vectorsEL3);
        set(elrEL3, codeEL1);
        set(spsrEL3, el1);
        // From here on the registers of EL3 are out of reach, except for a handler at vectorsEL3.
        eret();
        at(codeEL1);
    }
    // What was written at codeEL1 before this call runs first and has to end before codeEL0, which
    // leaves room for 0x400 / 4 = 256 instructions. Registers of EL1 must be set before the call,
    // as the code after it runs at EL0.
    void goToEL0()
    {
        set(elrEL1, codeEL0);
        set(spsrEL1, el0);
        eret();
        at(codeEL0);
    }
    // The program ends with bits of a register when an exception is taken here.
    void exitWith(std::uint64_t vector, SysRegEncoding reg, unsigned lsb, unsigned width)
    {
        // Keeping the position lets this be called before or amid the main code without breaking
        // its flow. The handler overwrites X5 and doesn't return.
        const std::uint64_t back = here();
        at(vector);
        mrs(5, reg);
        extract(5, 5, lsb, width);
        exit(5);
        at(back);
    }
};

// Tables for 39 bits of addresses: the first gigabyte maps to itself, the second through the table at level2, the third
// to nothing.
struct TranslatedProgram : LeveledProgram {
    static constexpr std::uint64_t level1 = 0x10000, level2 = 0x11000;
    // Blocks and tables differ in bit 1 of the descriptor. Without the accessed bit the first use
    // of a block would raise a fault of its own.
    static constexpr std::uint64_t gigabyte = 1 << 30, block = 1, table = 3, accessed = 1 << 10, innerShareable = 3 << 8;
    static constexpr std::uint64_t memory = block | accessed | innerShareable;

    // The 25 in TCR_EL1 gives 64 - 25 = 39 bits. With pages of 4 KB the walk then starts at level
    // 1, where bits 30 to 38 of the address are the index. Bit 23 turns off walks through
    // TTBR1_EL1, which isn't set up.
    TranslatedProgram()
    {
        // Code, vectors and the tables themselves lie in this gigabyte, so execution simply goes
        // on when translation is turned on.
        data(level1, memory);
        // Entry 1 covers the addresses from 0x40000000. A test has to fill the table at level2
        // before it uses them.
        data(level1 + 8, level2 | table);
        set(mairEL1, 0xFF);
        set(tcrEL1, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32);
        set(ttbr0EL1, level1);
        // The tables and attributes must be in effect before bit 0 of SCTLR_EL1 turns translation
        // on. The second barrier makes sure that what follows is fetched with it.
        isb();
        set(sctlrEL1, 0x30D00801 | 1 << 2 | 1 << 12);
        isb();
    }
};

// Just the low eight bits of the exit code count, so an expected value has to be below 256. Text
// instead of a number lets a failed comparison show the machine's message.
std::string outcomeOf(const GuestProgram &program, const host::Settings &settings = {})
{
    const auto result = program.run(settings);
    return result.end == host::Machine::Result::Exited ? std::to_string(result.exitCode & 0xFF) : "failed: " + result.message;
}

}

// X5 gathers the numbers given to the calls and X8 counts them, so 20 + 30 + 2 * 64 = 178 needs
// both calls to arrive and both returns to work.
TEST(SystemLevel, CallsReachTheLevelAboveAndComeBack)
{
    LeveledProgram program;
    program.at(vectorsEL1 + fromLowerLevel);
    program.mrs(6, esrEL1);
    program.extract(7, 6, 0, 16);
    program.add(5, 5, 7); // what the call said
    program.addConstant(8, 8, 1);
    // An SVC leaves the address after itself in ELR_EL1, so the handler returns without changing
    // it.
    program.eret();
    program.at(codeEL1);
    program.goToEL0();
    program.mov(5, 0);
    program.mov(8, 0);
    program.svc(20);
    program.svc(30);
    program.add(5, 5, 8, 6); // 64 for each call
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), std::to_string(20 + 30 + 2 * 64));
}

TEST(SystemLevel, ExceptionsSayWhatHappened)
{
    // The class of an exception is in bits 26 to 31 of the syndrome. The number of an SVC is in
    // its lowest bits, so that case reads from bit 0.
    constexpr unsigned classAt = 26;
    const struct {
        const char *rule;
        void (*prepare)(LeveledProgram &);
        std::uint64_t vector;
        SysRegEncoding syndrome;
        unsigned lsb, width, expected;
    } cases[] = {
        {"HVC goes to EL2", [](LeveledProgram &p) { p.hvc(1); }, vectorsEL2 + fromLowerLevel, esrEL2, classAt, 6, 0x16},
        {"SMC goes to EL3", [](LeveledProgram &p) { p.smc(1); }, vectorsEL3 + fromLowerLevel, esrEL3, classAt, 6, 0x17},
        {"an UNDEFINED instruction stays at EL1", [](LeveledProgram &p) { p.word(0); }, vectorsEL1 + fromSameLevel, esrEL1, classAt, 6, 0},
        {"EL1 can't write a register of EL3", [](LeveledProgram &p) { p.msr(scrEL3, 31); }, vectorsEL1 + fromSameLevel, esrEL1, classAt, 6, 0},
        {"EL0 can't read a register of EL1", [](LeveledProgram &p) { p.goToEL0(); p.mrs(0, tpidrEL1); }, vectorsEL1 + fromLowerLevel, esrEL1, classAt, 6, 0},
        {"SVC at EL1 stays there", [](LeveledProgram &p) { p.svc(0x55); }, vectorsEL1 + fromSameLevel, esrEL1, 0, 8, 0x55},
    };
    for (auto &test : cases) {
        LeveledProgram program;
        // The handler stands only at the expected vector, so a case checks the level and the group
        // of the vector as well as the syndrome.
        program.exitWith(test.vector, test.syndrome, test.lsb, test.width);
        test.prepare(program);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

// The address 0x40000000 is read before and after its block moves from first to second. That gives
// 5 + 70 = 75, where a stale translation would give 5 + 5 = 10.
TEST(SystemLevel, NewTranslationHoldsAfterMaintenance)
{
    constexpr std::uint64_t first = 0x200000, second = 0x400000;
    TranslatedProgram program;
    program.data(TranslatedProgram::level2, first | TranslatedProgram::memory);
    program.data(first, 5);
    program.data(second, 70);
    program.mov(9, TranslatedProgram::gigabyte);
    program.load(5, 9);
    program.mov(10, TranslatedProgram::level2);
    program.mov(11, second | TranslatedProgram::memory);
    // The table lies in the gigabyte that maps to itself, so its plain address works with
    // translation on.
    program.store(11, 10);
    // The order matters: this barrier makes the new descriptor visible to table walks before the
    // old translation is dropped, the next one waits until that is finished, and the isb makes it
    // count for the load that follows.
    program.dsb();
    program.msr(tlbiVmalle1, 31);
    program.dsb();
    program.isb();
    program.load(6, 9);
    program.add(5, 5, 6);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), "75");
}

// The low six bits of the syndrome hold the kind of fault plus its level: 4 for a missing
// translation, 0x0C for a permission. Bit 6 marks a write, so the refused store reads 0x40 + 0x0C
// + 2 = 0x4E. The address 0x80001238 has index 2 at level 1, where nothing is mapped.
TEST(SystemLevel, AbortsDescribeTheAccess)
{
    constexpr std::uint64_t readOnly = 1 << 7, neverByEL0 = 1ull << 54;
    const struct {
        const char *rule;
        void (*prepare)(TranslatedProgram &);
        std::uint64_t vector;
        SysRegEncoding reg;
        unsigned lsb, width, expected;
    } cases[] = {
        {"a load without a translation: fault at level 1", [](TranslatedProgram &p) { p.mov(9, 0x80001238); p.load(5, 9); },
         vectorsEL1 + fromSameLevel, esrEL1, 0, 6, 0x05},
        {"the address is reported", [](TranslatedProgram &p) { p.mov(9, 0x80001238); p.load(5, 9); },
         vectorsEL1 + fromSameLevel, farEL1, 0, 8, 0x38},
        {"a store to a read-only block: permission fault at level 2",
         [](TranslatedProgram &p) {
             // The block is mapped, to address 0, so the store fails for its permission and not
             // for lack of a translation.
             p.data(TranslatedProgram::level2, TranslatedProgram::memory | readOnly);
             p.mov(9, TranslatedProgram::gigabyte);
             p.store(5, 9);
         },
         vectorsEL1 + fromSameLevel, esrEL1, 0, 7, 0x4E},
        {"EL0 can't execute what is marked so",
         [](TranslatedProgram &p) {
             // This takes the place of the constructor's first entry. The bit concerns EL0 alone,
             // so EL1 still runs its code and the handler from the same block.
             p.data(TranslatedProgram::level1, TranslatedProgram::memory | neverByEL0);
             p.goToEL0();
         },
         vectorsEL1 + fromLowerLevel, esrEL1, 26, 6, 0x20},
        {"a jump to nowhere aborts the fetch", [](TranslatedProgram &p) { p.mov(9, 0x80000000); p.word(0xD61F0120); },
         vectorsEL1 + fromSameLevel, esrEL1, 26, 6, 0x21},
    };
    for (auto &test : cases) {
        TranslatedProgram program;
        program.exitWith(test.vector, test.reg, test.lsb, test.width);
        test.prepare(program);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

// The function returns 1 at first and 40 after its first instruction is overwritten, hence 41.
// Running the old code again would give 2.
TEST(SystemLevel, ChangedCodeRuns)
{
    constexpr std::uint64_t function = 0x3000;
    GuestProgram program;
    program.at(function);
    program.mov(5, 1);
    program.ret();
    program.at(0);
    program.call(function);
    // Register 31 reads as zero here, so this saves the first result before the second call
    // overwrites X5.
    program.add(6, 31, 5);
    program.mov(9, function);
    program.mov(10, 0xD2800000 | 40 << 5 | 5); // MOV X5, #40
    program.store32(10, 9);
    // Fetches needn't see a store by themselves. The data line is cleaned first, then the
    // instruction line is invalidated, each with a barrier that waits for it, and the isb drops
    // what was fetched already.
    program.msr(dcCvau, 9);
    program.dsb();
    program.msr(icIvau, 9);
    program.dsb();
    program.isb();
    program.call(function);
    program.add(6, 6, 5);
    program.exit(6);
    EXPECT_EQ(outcomeOf(program), "41");
}

// 400000 / 65536 is about 6.1, so the few instructions around the wait don't change the 6. In the
// control register 1 is enabled and 4 is due, which makes the 5.
TEST(SystemLevel, TimerInterruptsWakeTheCore)
{
    constexpr std::uint64_t irqVector = vectorsEL1 + fromSameLevel + 0x80;
    constexpr std::uint32_t wfi = 0xD503207F, unmaskIrq = 0xD50342FF;
    LeveledProgram program;
    program.at(irqVector);
    program.mrs(6, cntpCtl);
    program.mov(7, 0);
    // The timer asks for its interrupt as long as it is enabled and due, so without this the
    // return would lead straight back into the handler.
    program.msr(cntpCtl, 7);
    program.eret();
    program.at(codeEL1);
    program.mov(6, 0);
    program.mrs(8, cntpct);
    program.set(cntpTval, 400'000);
    program.set(cntpCtl, 1);
    program.word(unmaskIrq);
    program.word(wfi);
    program.mrs(9, cntpct);
    program.subtract(9, 9, 8);
    program.extract(9, 9, 16, 8); // 6 for this time
    program.add(9, 9, 6, 4);      // and 5 for a timer that is on and done
    program.exit(9);
    EXPECT_EQ(outcomeOf(program), std::to_string(6 + 16 * 5));
}

// The count advances by one for an instruction, so 50 additions and one of the two reads make 51.
TEST(SystemLevel, TheCountFollowsEachInstruction)
{
    LeveledProgram program;
    program.mrs(8, cntpct);
    for (int i = 0; i < 50; ++i)
        program.addConstant(5, 5, 1);
    program.mrs(9, cntpct);
    program.subtract(5, 9, 8);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), "51");
}

TEST(SystemLevel, TheCountOfAGuestIsShifted)
{
    LeveledProgram program;
    program.at(vectorsEL2 + fromLowerLevel);
    // The virtual count is the physical one minus this offset. If X6 reads n, the next instruction
    // reads n + 1 - 5, which is 4 less.
    program.set(cntvoff, 5);
    program.eret();
    program.at(codeEL1);
    program.hvc(0);
    program.mrs(6, cntpct);
    program.mrs(7, cntvct);
    program.subtract(5, 6, 7);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), "4"); // the second count is one instruction later
}

// Such a program must still let others have their turn.
TEST(SystemLevel, ExceptionsWithoutEndEndWithTheTime)
{
    LeveledProgram program;
    program.at(vectorsEL1 + fromSameLevel);
    // The return address of an UNDEFINED instruction is that instruction itself, so this goes back
    // to it again and again.
    program.eret();
    program.at(codeEL1);
    program.word(0);
    EXPECT_EQ(program.run().end, host::Machine::Result::LimitReached);
}

TEST(SystemLevel, EventsOfTheCountEndWaits)
{
    // Bit 2 turns the events on, and the 13 picks the bit of the count whose rise is an event. Bit
    // 13 rises every 2^14 = 16384 counts.
    constexpr std::uint32_t wfe = 0xD503205F, everySixteenThousand = 1 << 2 | 13 << 4;
    LeveledProgram program;
    // Uses that event up. Otherwise one of the two waits below would end at once, and less than a
    // period would be measured.
    program.word(wfe); // the return from EL3 was an event
    program.mrs(8, cntpct);
    program.set(cntkctl, everySixteenThousand);
    // This wait ends at the next rise, wherever in the period it began, and the second one lasts a
    // whole period. The sum lies between 16384 and 32768 counts, so the shift by 14 gives 1.
    program.word(wfe);
    program.word(wfe);
    program.mrs(9, cntpct);
    program.subtract(9, 9, 8);
    program.extract(9, 9, 14, 8);
    program.exit(9);
    EXPECT_EQ(outcomeOf(program), "1"); // one whole period, and a part of one
}

// With the host extension, code at EL2 that names the timer of EL1 reaches the one of EL2, and the
// EL02 names reach that of EL1. So the 2 has to show up in cnthpCtl, and the 3 comes back as 7
// from the other timer.
TEST(SystemLevel, AHostHasTheTimersOfEL2)
{
    constexpr std::uint64_t hostExtension = 1ull << 34, el2 = 0x3C9;
    constexpr SysRegEncoding cnthpCtl{3, 4, 14, 2, 1}, cntpCtlEL02{3, 5, 14, 2, 1};
    // LeveledProgram would go on to EL1, while this way down has to end at EL2.
    GuestProgram program;
    program.set(scrEL3, nonSecure | lowerIsAArch64);
    program.set(hcrEL2, 1ull << 31 | hostExtension);
    program.set(elrEL3, codeEL1);
    program.set(spsrEL3, el2);
    program.eret();
    program.at(codeEL1);
    program.set(cntpCtl, 2);
    program.set(cntpCtlEL02, 3);
    program.mrs(5, cnthpCtl);
    program.mrs(6, cntpCtlEL02);
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-1", "1"}}), std::to_string(2 + 16 * 7)); // 4 is the status of a timer that is done
}

TEST(SystemLevel, SoftwareStepsEndAfterOneInstruction)
{
    // A return with bit 21 set in the SPSR lets one instruction run at EL0 before the step
    // exception. After the fifth, ELR_EL1 is codeEL0 + 20 and X10 is 5, so the exit code is 0x32,
    // the class of a step from a lower level, plus 4 * 5.
    constexpr std::uint64_t kernelDebug = 1 << 13, step = 1, fromStep = 1 << 21;
    LeveledProgram program;
    // Each step adds one to X10, until the program has a five in X5.
    program.at(vectorsEL1 + fromLowerLevel);
    program.mrs(6, esrEL1);
    program.extract(6, 6, 26, 6);
    program.addConstant(10, 10, 1);
    program.mrs(7, elrEL1);
    program.mov(8, codeEL0 + 5 * 4);
    program.subtract(8, 8, 7);
    // The branch has to land on the add after the eret. Its distance counts the instructions
    // emitted in between, including the length of the mov, so it must be counted anew when they
    // change.
    const std::uint64_t check = program.here();
    program.branchIfZero(8, check + 7 * 4);
    program.mrs(7, spsrEL1);
    program.mov(8, fromStep);
    program.add(7, 7, 8); // the step cleared it
    program.msr(spsrEL1, 7);
    program.eret();
    program.add(6, 6, 10, 2);
    program.exit(6);
    program.at(codeEL0);
    for (int i = 0; i < 8; ++i)
        program.addConstant(5, 5, 1);
    program.at(codeEL1);
    program.mov(10, 0);
    // Debug exceptions are held back while the OS lock is set, so it is released first.
    program.set(oslarEL1, 0);
    // Stepping is on from here, but the D bit masks it at EL1, so it takes effect at EL0.
    program.set(mdscrEL1, kernelDebug | step);
    program.set(elrEL1, codeEL0);
    program.set(spsrEL1, el0 | fromStep);
    program.eret();
    EXPECT_EQ(outcomeOf(program), std::to_string(0x32 + 4 * 5));
}

TEST(SystemLevel, BreakpointsAndWatchpointsRaiseExceptions)
{
    // In the control registers bit 0 enables, the 2 above it limits the match to EL0, and the bits
    // from 5 up select bytes. Bits 3 and 4 of a watchpoint choose loads or stores.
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
        // Six bits hold a whole class and cut addresses short: 0x810 gives 0x10, and 0x4008 gives
        // 8.
        program.exitWith(vectorsEL1 + fromLowerLevel, test.result, test.lsb, 6);
        program.at(codeEL0);
        program.mov(9, data);
        program.load(5, 9);
        program.addConstant(9, 9, 8);
        program.store(5, 9);
        program.load(5, 9);
        // Reached when nothing stopped the program earlier. The doubleword at data is only loaded,
        // so a watchpoint for stores stays silent there and the SVC reports its own class, 0x15.
        program.svc(0);
        program.at(codeEL1);
        program.set(oslarEL1, 0);
        program.set(mdscrEL1, monitorDebug);
        program.set(test.value, test.address);
        program.set(test.control, test.settings);
        program.goToEL0();
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

TEST(SystemLevel, EventsAreCounted)
{
    // Static, so that the lambdas below can use them without a capture.
    static constexpr SysRegEncoding pmcr{3, 3, 9, 12, 0}, enableSet{3, 3, 9, 12, 1}, overflow{3, 3, 9, 12, 3}, increment{3, 3, 9, 12, 4},
        cycleCounter{3, 3, 9, 13, 0}, counter2{3, 3, 14, 8, 2}, counter3{3, 3, 14, 8, 3}, type2{3, 3, 14, 12, 2}, type3{3, 3, 14, 12, 3};
    static constexpr std::uint64_t all = 1ull << 31 | 15, notAtEL1 = 1ull << 31, exceptions = 9, instructions = 8, chain = 0x1E;
    // A counter2 full of ones overflows at the next instruction, which sets bit 2 of the flags,
    // hence 4, and moves a chained counter3 on by one. Bits written to increment name counters: 15
    // and 4 both contain bit 2, hence 2.
    const struct {
        const char *rule;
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
        program.at(vectorsEL1 + fromSameLevel);
        program.eret();
        program.at(codeEL1);
        program.set(enableSet, all);
        program.set(pmcr, 1);
        program.isb();
        test.prepare(program);
        // Starting from zero here keeps the preparation out of the count. Three rounds of call,
        // return and two additions are 12; the isb and one access to the counter make it 14.
        program.msr(cycleCounter, 31);
        for (int i = 0; i < 3; ++i) {
            program.svc(0); // and the return
            program.addConstant(5, 5, 1);
            program.addConstant(5, 5, 1);
        }
        program.isb();
        program.mrs(5, test.result);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

TEST(SystemLevel, WaitsEndWithTheirTime)
{
    constexpr std::uint32_t wfe = 0xD503205F, wfet = 0xD5031000, wfit = 0xD5031020;
    LeveledProgram program;
    program.word(wfe); // the return from EL3 was an event
    program.mrs(8, cntvct);
    program.mov(10, 0x10000);
    program.add(9, 8, 10);
    // The low bits name the register with the deadline, an absolute virtual count. The deadlines
    // are X8 + 0x10000 and X8 + 0x20000, so the whole time shifted by 16 is 2.
    program.word(wfet | 9);
    program.add(9, 9, 10);
    program.word(wfit | 9);
    program.word(wfit | 8); // over already
    program.mrs(9, cntvct);
    program.subtract(9, 9, 8);
    program.extract(9, 9, 16, 8);
    program.exit(9);
    EXPECT_EQ(outcomeOf(program, {{"has_wfet_and_wfit", "2"}}), "2");
}

TEST(SystemLevel, SingleRegistersAndInstructionsCanBeTrapped)
{
    static constexpr SysRegEncoding hfgrtr{3, 4, 1, 1, 4}, hfgwtr{3, 4, 1, 1, 5}, hfgitr{3, 4, 1, 1, 6};
    constexpr std::uint64_t trapsEnabled = 1 << 27;
    constexpr unsigned systemAccess = 0x18, call = 0x15;
    // Bit 33 stands for tpidrEL1 in both the read and the write register. The cases with 1 show
    // that a neighbouring bit or the other direction leaves an access alone.
    const struct {
        const char *rule;
        SysRegEncoding traps;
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
        program.at(vectorsEL3 + fromLowerLevel); // EL1 asks for the trap here
        // This replaces the whole register, so the bits the constructor set have to be repeated.
        program.set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64 | trapsEnabled);
        program.set(test.traps, 1ull << test.bit);
        program.eret();
        program.at(codeEL1);
        program.smc(0);
        test.use(program);
        program.mov(5, 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-6", "1"}}), std::to_string(test.expected)) << test.rule;
    }
}

TEST(SystemLevel, IndirectBranchesNeedMarkedTargets)
{
    constexpr std::uint64_t guarded = 1ull << 50, function = 0x3000;
    static constexpr std::uint32_t br9 = 0xD61F0120, br16 = 0xD61F0200, blr9 = 0xD63F0120, ret9 = 0xD65F0120;
    static constexpr std::uint32_t btiC = 0xD503245F, btiJ = 0xD503249F, signs = 0xD503233F, nop = 0xD503201F;
    // An indirect branch records its kind, and the first instruction at a guarded target has to
    // accept it. btiC accepts calls, btiJ accepts jumps, and a jump through X16 suits both.
    // Returns aren't checked.
    const struct {
        const char *rule;
        std::uint32_t branch, target;
        std::uint64_t attribute;
        unsigned expected; // the exception class, or 1
    } cases[] = {
        {"a call to a function", blr9, btiC, guarded, 1},
        {"a call to a label", blr9, btiJ, guarded, 0x0D},
        {"a call to anything else", blr9, nop, guarded, 0x0D},
        {"anything goes elsewhere", blr9, nop, 0, 1},
        {"a jump to a label", br9, btiJ, guarded, 1},
        {"a jump to a function", br9, btiC, guarded, 0x0D},
        {"a veneer's jump to a function", br16, btiC, guarded, 1},
        {"functions that sign their return address", blr9, signs, guarded, 1},
        {"a return", ret9, nop, guarded, 1},
    };
    for (auto &test : cases) {
        TranslatedProgram program;
        // The attribute covers the vectors too, but taking an exception clears the recorded kind,
        // so the handler needs no marker.
        program.data(TranslatedProgram::level1, TranslatedProgram::memory | test.attribute);
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.mov(9, function);
        program.mov(16, function);
        program.word(test.branch);
        program.at(function);
        program.word(test.target);
        program.mov(5, 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-5", "1"}, {"has_branch_target_exception", "2"}}), std::to_string(test.expected)) << test.rule;
    }
}

TEST(SystemLevel, BlocksOfMemoryAreCopiedAndSet)
{
    // The 9000 bytes are 1125 doublewords. Each one in the source holds its own index, so a loaded
    // value tells where it came from. The last index is 1124, whose low byte is 100.
    constexpr std::uint64_t block = 0x20000, elsewhere = 0x30008, bytes = 9000;
    constexpr std::uint32_t copyForward = 0x19000400, copy = 0x1D000400, set = 0x19C00400, copyPart = 0x400000, setPart = 0x4000;
    constexpr std::uint32_t registers = 11 << 16 | 10 << 5 | 9; // X9 destination, X10 size, X11 source
    const struct {
        const char *rule;
        std::uint32_t instruction, part;
        std::uint64_t destination, source, checked;
        unsigned expected;
    } cases[] = {
        {"a copy", copyForward, copyPart, elsewhere, block, elsewhere + 8 * 250, 250},
        {"its last byte", copyForward, copyPart, elsewhere, block, elsewhere + bytes - 8, (bytes / 8 - 1) & 0xFF},
        {"nothing beyond", copyForward, copyPart, elsewhere, block, elsewhere + bytes, 0},
        {"upwards over itself", copy, copyPart, block + 8, block, block + 8 + 8 * 200, 200},
        {"downwards over itself", copy, copyPart, block, block + 8, block + 8 * 200, 201},
        {"a set", set, setPart, elsewhere, 0x77, elsewhere + bytes - 8, 0x77},
    };
    // The architecture allows two ways of using the registers between the parts. Memory and the
    // final size have to come out the same.
    for (const char *option : {"1", "2"}) {
        for (auto &test : cases) {
            GuestProgram program;
            for (unsigned index = 0; index < 2 * bytes / 8; ++index)
                program.data(block + 8 * index, index);
            program.data(elsewhere + 2 * bytes, 0);
            program.mov(9, test.destination);
            program.mov(10, bytes);
            program.mov(11, test.source);
            // The start, main and end parts must follow each other with the same registers, which
            // they update on the way. That is why X9 is set anew before the check.
            for (unsigned part = 0; part < 3; ++part)
                program.word(test.instruction | part * test.part | registers);
            program.mov(9, test.checked);
            program.load(5, 9);
            program.add(5, 5, 10); // nothing is left
            program.exit(5);
            EXPECT_EQ(outcomeOf(program, {{"has_mops_option", option}}), std::to_string(test.expected)) << test.rule << ", option " << option;
        }
    }
}

TEST(SystemLevel, AllInterruptsCanBeMaskedAtOnce)
{
    constexpr SysRegEncoding allint{3, 0, 4, 3, 0}, hcrxEL2{3, 4, 1, 2, 2};
    constexpr std::uint32_t maskAll = 0xD501411F;
    constexpr std::uint64_t extendedControls = 1ull << 38, trapped = 1 << 6;
    // Without the trap bit 13 of ALLINT reads 1 after the write. With it the write itself goes to
    // EL2 with class 0x18, and the read is never reached.
    for (const bool isTrapped : {false, true}) {
        LeveledProgram program;
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.at(vectorsEL3 + fromLowerLevel);
        // The extended controls in HCRX_EL2 have no effect unless this bit of SCR_EL3 allows them.
        program.set(scrEL3, nonSecure | lowerIsAArch64 | extendedControls);
        program.set(hcrxEL2, isTrapped ? trapped : 0);
        program.eret();
        program.at(codeEL1);
        program.smc(0);
        program.word(maskAll);
        program.mrs(5, allint);
        program.extract(5, 5, 13, 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-8", "1"}}), isTrapped ? std::to_string(0x18) : "1");
    }
}

TEST(SystemLevel, TimerInterruptsComeInTime)
{
    constexpr std::uint64_t irqVector = vectorsEL1 + fromSameLevel + 0x80;
    constexpr std::uint32_t unmaskIrq = 0xD50342FF;
    LeveledProgram program;
    program.at(irqVector);
    program.mrs(6, cntpct);
    program.subtract(6, 6, 8);
    program.exit(6);
    program.at(codeEL1);
    // The timer is set just before X8 is read, so it is due 149 counts after X8. That is why one
    // count early is still right.
    program.set(cntpTval, 150);
    program.mrs(8, cntpct);
    program.set(cntpCtl, 1);
    program.word(unmaskIrq);
    program.branch(program.here()); // it doesn't wait
    // A failed run gives text that doesn't start with a number, so std::stoi throws and the test
    // fails there.
    const int late = std::stoi(outcomeOf(program)) - 150;
    EXPECT_GE(late, -1);
    EXPECT_LE(late, 5);
}

TEST(SystemLevel, RandomNumbersDiffer)
{
    constexpr SysRegEncoding rndr{3, 3, 2, 4, 0}, nzcv{3, 3, 4, 2, 0};
    LeveledProgram program;
    program.set(nzcv, 0xF0000000);
    program.mrs(5, rndr);
    program.mrs(6, rndr);
    program.mrs(7, nzcv);
    program.subtract(5, 5, 6);
    // Equal numbers skip the mov and leave 0 in X5; different ones make it 1.
    program.branchIfZero(5, program.here() + 8);
    program.mov(5, 1);
    program.add(5, 5, 7);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_rndr", "2"}}), "1");
}
