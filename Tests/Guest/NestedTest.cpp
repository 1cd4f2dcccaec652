/*
 * Small programs run at EL1 with chosen bits of HCR_EL2, and each test compares the exit status
 * with what the access or exception should have led to. NestedProgram adds the control bits to the
 * registers set up before EL1 starts, and outcome() runs it on a core that has the feature.
 * Handlers placed at the vectors of EL1, EL2 or EL3 end the program with a field of a syndrome or
 * state register, so the status also tells which level took an exception. A program without an
 * exception exits with a register of its own. Only the trace test drives a machine itself.
 */
#include "Core/Component/Core.h"
#include "Guest/LeveledProgram.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <utility>

// Tests nested virtualization (HCR_EL2.NV, NV1 and NV2): a hypervisor runs as a guest at EL1. Its accesses to registers of EL2 trap, or go to
// a page in memory or to a register of EL1 instead.

namespace {

// The numbers are op0, op1, CRn, CRm and op2 of the instruction. An op1 of 4 belongs to names of
// EL2, 5 to the names by which a host reaches registers of its guest, such as VBAR_EL12.
constexpr SysRegEncoding
    vncrEL2{3, 4, 2, 2, 0}, vbarEL12{3, 5, 12, 0, 0}, tpidrEL2{3, 4, 13, 0, 2}, spEL1{3, 4, 4, 1, 0}, elrEL2{3, 4, 4, 0, 1},
    elrEL12{3, 5, 4, 0, 1}, spsrEL2{3, 4, 4, 0, 0}, spsrEL12{3, 5, 4, 0, 0}, farEL2{3, 4, 6, 0, 0}, cntvCvalEL02{3, 5, 14, 3, 2},
    cntvCvalEL0{3, 3, 14, 3, 2}, ichLr3EL2{3, 4, 12, 12, 3}, hfgrtrEL2{3, 4, 1, 1, 4}, sctlrEL2{3, 4, 1, 0, 0}, tcrEL2{3, 4, 2, 0, 2},
    ttbr0EL2{3, 4, 2, 0, 0}, mairEL2{3, 4, 10, 2, 0}, contextidrEL1{3, 0, 13, 0, 1}, atS1e1r{1, 0, 7, 8, 0};
constexpr std::uint64_t nv = 1ull << 42, nv1 = 1ull << 43, at = 1ull << 44, nv2 = 1ull << 45;
constexpr std::uint64_t page = 0x20000, systemRegister = 0x18; // systemRegister: the exception class of trapped accesses

// A program that runs at EL1 as a guest hypervisor, with these bits of HCR_EL2. A test that gives settings has to include VNCR_EL2 if it
// needs the page.
struct NestedProgram : LeveledProgram {
    // The comma expression appends HCR_EL2 before the base class receives the list, so callers
    // never pass that register themselves. Bit 31 makes EL1 run in AArch64.
    explicit NestedProgram(std::uint64_t controls, std::vector<Setting> settings = {{vncrEL2, page}})
        : LeveledProgram((settings.push_back({hcrEL2, 1ull << 31 | controls}), settings))
    {
        data(page + 0xFF8, 0); // makes the program's image large enough for the page
    }
    std::string outcome() const { return outcomeOf(*this, {{"has_qor_v8-6", "1"}, {"GICDISABLE", "0"}}); }
};

}

TEST(Nested, RegistersLieInMemoryWhereBothHypervisorsFindThem)
{
    const struct {
        const char *name;
        SysRegEncoding reg;
        // Further bits of HCR_EL2. Most registers of EL1 lie in memory only with NV1, but the
        // names for a host only without it. Both kinds share a place: ELR_EL1 and ELR_EL12 are at
        // 0x230.
        std::uint64_t condition;
        std::uint64_t offset;
    } cases[] = {
        {"HCR_EL2", hcrEL2, 0, 0x078},
        {"HCR_EL2 with NV1", hcrEL2, nv1, 0x078},
        {"TPIDR_EL2", tpidrEL2, 0, 0x090},
        {"HFGRTR_EL2", hfgrtrEL2, 0, 0x1B8},
        {"ICH_LR3_EL2", ichLr3EL2, 0, 0x418},
        {"SP_EL1", spEL1, 0, 0x240},
        {"SCTLR_EL1", sctlrEL1, nv1, 0x110},
        {"CONTEXTIDR_EL1", contextidrEL1, nv1, 0x108},
        {"ELR_EL1", elrEL1, nv1, 0x230},
        {"SPSR_EL1", spsrEL1, nv1, 0x160},
        {"CNTV_CVAL_EL0", cntvCvalEL0, nv1, 0x168},
        {"MDSCR_EL1", {2, 0, 0, 2, 2}, 0, 0x158},
        {"VBAR_EL12", vbarEL12, 0, 0x250},
        {"ELR_EL12", elrEL12, 0, 0x230},
        {"SPSR_EL12", spsrEL12, 0, 0x160},
        {"CNTV_CVAL_EL02", cntvCvalEL02, 0, 0x168},
    };
    for (auto &test : cases) {
        NestedProgram program(nv | nv2 | test.condition);
        // The handler is placed elsewhere, so the position in the main program is kept to continue
        // there.
        const std::uint64_t back = program.here();
        program.at(vectorsEL2 + fromLowerLevel);
        // The hypervisor at EL2 looks for the register in the page and adds one. 0x5A written by
        // the guest thus returns as 0x5B only if the guest's write, this handler and the guest's
        // read all use the same offset.
        program.mov(9, page + test.offset);
        program.load(6, 9);
        program.addConstant(6, 6, 1);
        program.store(6, 9);
        program.eret();
        program.at(back);
        program.mov(5, 0x5A);
        program.msr(test.reg, 5);
        program.hvc(0);
        program.mrs(5, test.reg);
        program.exit(5);
        EXPECT_EQ(program.outcome(), std::to_string(0x5B)) << test.name;
    }
}

TEST(Nested, ExceptionsAreDescribedInRegistersOfEL1)
{
    const struct {
        const char *name;
        SysRegEncoding own, instead;
    } cases[] = {{"ESR", esrEL2, esrEL1}, {"FAR", farEL2, farEL1}, {"ELR", elrEL2, elrEL1}, {"SPSR", spsrEL2, spsrEL1}};
    for (auto &test : cases) {
        NestedProgram program(nv | nv2);
        // 0x55 goes in by the name of EL2 and comes out by that of EL1, then 0x11 takes the
        // opposite way. Their sum, 0x66, needs both directions to work.
        program.set(test.own, 0x55);
        program.mrs(5, test.instead);
        program.set(test.instead, 0x11);
        program.mrs(6, test.own);
        program.add(5, 5, 6);
        program.exit(5);
        EXPECT_EQ(program.outcome(), std::to_string(0x66)) << test.name;
    }
}

// A write to FAR_EL2 goes to FAR_EL1, and is traced as a write to that.
TEST(Nested, TraceToolsSeeWhatTheReachedRegisterHolds)
{
    // With NV1, an access to FAR_EL1 by its own name would go to memory. The redirected one has to
    // reach the register all the same.
    for (const std::uint64_t guestInMemory : {std::uint64_t{0}, nv1}) {
        NestedProgram program(nv | nv2 | guestInMemory);
        program.set(farEL2, 0x55);
        // The program stays here until the run ends, so nothing later replaces the write that the
        // listener keeps as the last one.
        program.branch(program.here());
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-6", "1"}});
        program.loadInto(machine);
        std::pair<std::uint64_t, std::uint64_t> last;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_WRITE64"), [&](const host::TraceEvent &event) {
            last = {event.number("REGNUM_PHYS"), event.number("UPDATED_VALUE")};
        });
        machine.run(1000);
        EXPECT_EQ(last, std::pair(std::uint64_t{farEL1.key()}, std::uint64_t{0x55})) << "HCR_EL2.NV1: " << (guestInMemory != 0);
    }
}

TEST(Nested, OtherAccessesTrap)
{
    // The registers are only read, so a case without a trap changes nothing and ends with 1. A
    // trap ends with its exception class, 0x18 or 24, from bits 26 to 31 of ESR_EL2.
    const struct {
        const char *rule;
        SysRegEncoding reg;
        std::uint64_t controls;
        bool traps;
    } cases[] = {
        {"EL2 keeps its vectors", vbarEL2, nv | nv2, true},
        {"without NV2 nothing lies in memory", tpidrEL2, nv, true},
        {"NV1 alone hides the vectors", vbarEL1, nv | nv1, true},
        {"... and where exceptions came from", elrEL1, nv | nv1, true},
        {"... and their state", spsrEL1, nv1, true},
        {"AT hides how EL1 translates", atS1e1r, nv | nv2 | at, true},
        {"without NV1 they are the core's", elrEL1, nv | nv2, false},
        {"names for a host lead to memory only without NV1", vbarEL12, nv | nv1 | nv2, true},
        {"... all of them", elrEL12, nv | nv1 | nv2, true},
    };
    for (auto &test : cases) {
        NestedProgram program(test.controls);
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        // Encodings with op0 = 1 are system instructions such as AT, which can't be read. They
        // take their operand from a register, here the zero register.
        if (test.reg.op0 == 1)
            program.msr(test.reg, 31);
        else
            program.mrs(5, test.reg);
        program.mov(5, 1);
        program.exit(5);
        EXPECT_EQ(program.outcome(), test.traps ? std::to_string(systemRegister) : "1") << test.rule;
    }
}

// EL1 has no translation. The page of registers is accessed by the tables of EL2: they map the second gigabyte and, read-only, the third
// one to the first. The fourth one isn't mapped.
TEST(Nested, EL2TranslatesTheAccessesAndTakesTheirAborts)
{
    using Tables = TranslatedProgram;
    constexpr std::uint64_t readOnly = 1 << 7, offset = 0x090, translates = 1;
    // Lets EL1 access a register while VNCR_EL2 holds the given address, which EL2 translates. If
    // that works, the program loads the value from the physical page, as EL1 itself has no
    // translation. Otherwise the handler returns the chosen bits of the reported register.
    const auto outcome = [&](std::uint64_t registers, SysRegEncoding reported, unsigned lsb, unsigned width, SysRegEncoding reg = tpidrEL2, bool reads = false) {
        // A read is tried with NV1, because CONTEXTIDR_EL1 lies in memory only then. The 25 in
        // TCR_EL2 leaves addresses of 39 bits, so that the walk begins at level 1, where one entry
        // maps a gigabyte.
        NestedProgram program(nv | nv2 | (reads ? nv1 : 0), {{vncrEL2, registers}, {mairEL2, 0xFF}, {ttbr0EL2, Tables::level1},
                                         {tcrEL2, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 1ull << 23 | 1ull << 31}, {sctlrEL2, translates}});
        program.exitWith(vectorsEL2 + fromLowerLevel, reported, lsb, width);
        program.data(Tables::level1, Tables::memory);
        program.data(Tables::level1 + 8, Tables::memory);
        program.data(Tables::level1 + 16, Tables::memory | readOnly);
        program.data(Tables::level1 + 24, 0);
        program.mov(5, 0x5A);
        reads ? program.mrs(5, reg) : program.msr(reg, 5);
        program.mov(9, page + offset);
        program.load(5, 9);
        program.exit(5);
        return program.outcome();
    };
    constexpr std::uint64_t gigabyte = Tables::gigabyte;
    // The class says that the abort came from EL2 itself, although EL1 ran the instruction.
    // ofRegister is bit 13 of the syndrome, seen in a field that starts at bit 6: 13 - 6 = 7. Bit
    // 0 of that field is the write bit, hence ofRegister | 1.
    constexpr unsigned abortWithoutChangeOfLevel = 0x25, ofRegister = 1 << 7, write = 1 << 6;
    EXPECT_EQ(outcome(gigabyte + page, esrEL2, 0, 8), std::to_string(0x5A));
    EXPECT_EQ(outcome(3 * gigabyte + page, esrEL2, 26, 6), std::to_string(abortWithoutChangeOfLevel));
    EXPECT_EQ(outcome(3 * gigabyte + page, esrEL2, 0, 7), std::to_string(write | 0x05)) << "no translation at level 1";
    EXPECT_EQ(outcome(2 * gigabyte + page, esrEL2, 0, 7), std::to_string(write | 0x0D)) << "no permission at level 1";
    EXPECT_EQ(outcome(3 * gigabyte + page, esrEL2, 6, 8), std::to_string(ofRegister | 1)) << "EL2 is told that it was a register";
    // The faulting address is the one in VNCR_EL2 plus the register's offset. The page's low byte
    // is zero, which leaves 0x90.
    EXPECT_EQ(outcome(3 * gigabyte + page, farEL2, 0, 8), std::to_string(offset));
    EXPECT_EQ(outcome(3 * gigabyte + page, esrEL2, 0, 7, contextidrEL1, true), std::to_string(0x05)) << "a read, of a register that EL1 has, too";
    for (const bool reads : {false, true})
        EXPECT_EQ(outcome(3 * gigabyte + page, esrEL2, 26, 6, spEL1, reads), std::to_string(abortWithoutChangeOfLevel)) << "the stack pointer of EL1";

    constexpr std::uint64_t nowhere = 0xF000000000, monitorTakesAborts = 1 << 3;
    constexpr SysRegEncoding esrEL3{3, 6, 5, 2, 0};
    // EL2 doesn't translate here, so the address goes out unchanged and no memory answers. The
    // setting replaces the whole of SCR_EL3, which is why it repeats the security state and the
    // width of the lower levels.
    NestedProgram program(nv | nv2, {{vncrEL2, nowhere}, {scrEL3, nonSecure | lowerIsAArch64 | monitorTakesAborts}});
    program.exitWith(vectorsEL3 + fromLowerLevel, esrEL3, 26, 6);
    program.mrs(5, tpidrEL2);
    program.exit(5);
    EXPECT_EQ(program.outcome(), std::to_string(0x24)) << "EL3 takes external aborts";
}

// Accesses to the page of registers count as EL2's own: watchpoints for EL1 don't see them.
TEST(Nested, WatchpointsTakeTheAccessesForThoseOfEL2)
{
    // Debug exceptions stay off while the OS lock is set, so the settings release it first.
    constexpr SysRegEncoding osLock{2, 0, 1, 0, 4}, monitorDebug{2, 0, 0, 2, 2}, watchValue{2, 0, 0, 0, 6}, watchControl{2, 0, 0, 0, 7};
    // ofGuest selects EL1 and EL0, ofEL2 selects EL2 alone. The watched address is the place of
    // TPIDR_EL2 in the page, at 0x090.
    constexpr std::uint64_t debugsKernel = 1 << 13 | 1 << 15, allAccesses = 1 | 3 << 3 | 0xFF << 5, ofGuest = 3 << 1, ofEL2 = 1 << 13 | 3 << 14;
    const auto outcome = [&](std::uint64_t levels) {
        NestedProgram program(nv | nv2, {{vncrEL2, page}, {osLock, 0}, {monitorDebug, debugsKernel}, {watchValue, page + 0x090}, {watchControl, allAccesses | levels}});
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.word(0xD50348FF); // msr daifclr, #8
        program.msr(tpidrEL2, 5);
        program.mov(5, 1);
        program.exit(5);
        return program.outcome();
    };
    constexpr unsigned watchpointWithoutChangeOfLevel = 0x35;
    EXPECT_EQ(outcome(ofGuest), "1");
    EXPECT_EQ(outcome(ofEL2), std::to_string(watchpointWithoutChangeOfLevel));
}

// With HCR_EL2.NV1, the tables of the guest hypervisor have the format of EL2: there is no EL0, and a single bit forbids execution.
TEST(Nested, TablesHaveTheFormatOfEL2)
{
    using Tables = TranslatedProgram;
    // In the format for EL1 and EL0, bit 54 forbids execution at EL0 only, and bit 6 gives EL0
    // access. What EL0 can write, EL1 never executes.
    constexpr std::uint64_t forEL0 = 1 << 6, neverExecuted = 1ull << 54, translates = 1;
    constexpr unsigned executed = 1, abortOfFetch = 0x21;
    const struct {
        const char *rule;
        std::uint64_t attributes, controls;
        unsigned expected;
    } cases[] = {
        {"EL1 doesn't execute what EL0 can write", forEL0, 0, abortOfFetch},
        {"... but EL2 has no EL0", forEL0, nv | nv1, executed},
        {"the upper bit is about EL0", neverExecuted, 0, executed},
        {"... or the only one", neverExecuted, nv | nv1, abortOfFetch},
    };
    for (auto &test : cases) {
        // VNCR_EL2 is left out, as no case sets NV2. In this TCR_EL1, bit 23 switches off the
        // upper address range, so a second table isn't needed.
        NestedProgram program(test.controls, {{mairEL1, 0xFF}, {ttbr0EL1, Tables::level1},
                                              {tcrEL1, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 1ull << 23 | 2ull << 32}, {sctlrEL1, translates}});
        program.data(Tables::level1, Tables::memory);
        // The second gigabyte shows the same memory as the first but has the attributes under
        // test. The program starts in the first one, so only the fetch after the branch depends on
        // them.
        program.data(Tables::level1 + 8, Tables::memory | test.attributes);
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.mov(9, Tables::gigabyte + codeEL0);
        program.word(0xD61F0120); // BR X9
        program.at(codeEL0);
        program.mov(5, executed);
        program.exit(5);
        EXPECT_EQ(program.outcome(), std::to_string(test.expected)) << test.rule;
    }
}

// Non-secure software doesn't have the registers of the Secure EL2, not even for its hypervisor to emulate.
TEST(Nested, RegistersOfSecureEL2AreUndefinedOutsideIt)
{
    const struct {
        const char *name;
        SysRegEncoding reg;
        std::uint64_t expected;
    } cases[] = {
        {"VTTBR_EL2", {3, 4, 2, 1, 0}, systemRegister},
        {"VSTTBR_EL2", {3, 4, 2, 6, 0}, 0},
        {"SDER32_EL2", {3, 4, 1, 3, 1}, 0},
        {"CNTHVS_CVAL_EL2", {3, 4, 14, 4, 2}, 0},
    };
    for (const auto &test : cases) {
        NestedProgram program(nv);
        // Both levels exit with the class of what they take. 0, for an undefined instruction,
        // arrives at EL1, whereas 0x18 is a trap to EL2, which could emulate the register.
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.mrs(5, test.reg);
        program.exit(5);
        EXPECT_EQ(program.outcome(), std::to_string(test.expected)) << test.name;
    }
}

// What a guest hypervisor learns of the level that an exception came from
TEST(Nested, ExceptionsSeemToComeFromEL2)
{
    constexpr unsigned level = 2;
    for (const auto &[controls, expected] : {std::pair{nv, "2"}, {nv | nv1, "1"}, {nv | nv1 | nv2, "2"}, {std::uint64_t{0}, "1"}}) {
        NestedProgram program(controls);
        // EL2 reads the saved state, since a guest hypervisor's own access to SPSR_EL1 could trap
        // or go to memory. Bits 2 and 3 hold the level from which the exception seems to come.
        program.exitWith(vectorsEL2 + fromLowerLevel, spsrEL1, level, 2);
        // The call at EL1 comes here first and stores the state in SPSR_EL1; the second call hands
        // over to EL2.
        program.at(vectorsEL1 + fromSameLevel);
        program.hvc(0);
        program.at(codeEL1);
        program.svc(0);
        EXPECT_EQ(program.outcome(), expected) << std::hex << controls;
    }
}
