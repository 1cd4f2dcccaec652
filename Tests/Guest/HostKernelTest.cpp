#include "Core/Component/Core.h"
#include "Debug/AttachedDebugger.h"
#include "Guest/LeveledProgram.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

// Tests a kernel that runs at EL2, and its applications at EL0 under it (HCR_EL2.E2H and TGE).

namespace {

constexpr SysRegEncoding
    sctlrEL2{3, 4, 1, 0, 0}, sctlrEL12{3, 5, 1, 0, 0}, cptrEL2{3, 4, 1, 1, 2}, ttbr0EL2{3, 4, 2, 0, 0}, tcrEL2{3, 4, 2, 0, 2},
    mairEL2{3, 4, 10, 2, 0}, elrEL2{3, 4, 4, 0, 1}, spsrEL2{3, 4, 4, 0, 0}, atS1e1r{1, 0, 7, 8, 0}, parEL1{3, 0, 7, 4, 0};
constexpr std::uint64_t e2h = 1ull << 34, tge = 1 << 27, el2 = 0x3C9, codeEL2 = codeEL1;
// Version 8.1 has the Virtualization Host Extensions, which such a kernel needs.
const host::Settings withHosts{{"has_qor_v8-1", "1"}};

struct HostProgram : GuestProgram {
    explicit HostProgram(std::uint64_t controls = e2h | tge)
    {
        set(scrEL3, nonSecure | hypervisorCalls | lowerIsAArch64);
        set(vbarEL2, vectorsEL2);
        set(elrEL3, codeEL2);
        set(spsrEL3, el2);
        eret();
        at(codeEL2);
        set(hcrEL2, 1ull << 31 | controls);
        isb();
    }
    std::string outcome() const { return outcomeOf(*this, withHosts); }
};

}

// At EL2, SCTLR_EL1 means SCTLR_EL2. The new name SCTLR_EL12 means the register of EL1.
TEST(HostKernel, NamesOfEL1ReachTheRegistersOfEL2AndNewNamesTheirOwn)
{
    HostProgram program;
    program.set(sctlrEL12, 0x30D00800 | 1 << 14); // DZE
    program.set(sctlrEL1, 0x30D00800 | 1 << 15);  // UCT
    program.mrs(5, sctlrEL12);
    program.mrs(6, sctlrEL2);
    program.extract(5, 5, 14, 2);
    program.extract(6, 6, 14, 2);
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(program.outcome(), std::to_string(1 + (2 << 4)));
}

TEST(HostKernel, TraceToolsSeeWhatTheReachedRegisterHolds)
{
    constexpr SysRegEncoding farEL12{3, 5, 6, 0, 0}, farEL2{3, 4, 6, 0, 0};
    HostProgram program;
    program.set(farEL1, 5);
    program.set(farEL12, 6);
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", withHosts);
    program.loadInto(machine);
    std::vector<std::pair<std::uint64_t, std::uint64_t>> writes;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_WRITE64"), [&](const host::TraceEvent &event) {
        writes.emplace_back(event.number("REGNUM_PHYS"), event.number("UPDATED_VALUE"));
    });
    machine.run(1000);
    ASSERT_GE(writes.size(), 2u);
    EXPECT_EQ(writes[writes.size() - 2], std::pair(std::uint64_t{farEL2.key()}, std::uint64_t{5}));
    EXPECT_EQ(writes.back(), std::pair(std::uint64_t{farEL1.key()}, std::uint64_t{6}));
}

TEST(HostKernel, TheTrapRegisterIsLaidOutLikeThatOfEL1)
{
    constexpr std::uint64_t floatingPoint = 3 << 20;
    HostProgram program;
    program.set(cptrEL2, floatingPoint);
    program.mrs(5, cptrEL2);
    program.extract(5, 5, 16, 8);
    program.exit(5);
    EXPECT_EQ(program.outcome(), std::to_string(floatingPoint >> 16));
}

// EL2 maps the second gigabyte to the first. EL1 has no translation, so that the result tells whose tables were used.
TEST(HostKernel, AddressesAreTranslatedForTheHostItself)
{
    using Tables = TranslatedProgram;
    HostProgram program;
    program.data(Tables::level1, Tables::memory);
    program.data(Tables::level1 + 8, Tables::memory);
    program.set(mairEL2, 0xFF);
    program.set(ttbr0EL2, Tables::level1);
    program.set(tcrEL2, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32);
    program.isb();
    program.set(sctlrEL2, 0x30D00801 | 1 << 2 | 1 << 12);
    program.isb();
    program.set(atS1e1r, Tables::gigabyte | 0x5000);
    program.isb();
    program.mrs(5, parEL1);
    program.extract(6, 5, 30, 1);
    program.extract(5, 5, 12, 4);
    program.add(5, 5, 6, 4);
    program.exit(5);
    EXPECT_EQ(program.outcome(), "5");
}

// The kernel runs two applications one after the other. Each is trapped when it first uses floating point. The kernel's timer interrupts
// them at any instruction. The applications count in a word of memory with exclusive accesses, and the kernel counts its interrupts in the
// same word with plain loads and stores. No count may be lost.
TEST(HostKernel, RunsApplicationsThatUseFloatingPointAndAreInterrupted)
{
    using Tables = TranslatedProgram;
    constexpr SysRegEncoding cpacrEL1{3, 0, 1, 0, 2}, cntpTvalEL02{3, 5, 14, 2, 0}, cntpCtlEL02{3, 5, 14, 2, 1};
    constexpr std::uint64_t forUser = 1 << 6, userView = Tables::gigabyte, counter = 0x9000, rounds = 2000;
    constexpr std::uint64_t applicationEnds = 0x3000, timerFires = 0x3400, floatingPoint = 3 << 20, floatingPointTrap = 0x07;
    constexpr std::uint64_t irq = 0x80;
    enum { Interrupts = 20, Traps = 21, Ended = 22, Sum = 23, First = 26, Second = 27, Third = 28 }; // registers of the kernel

    HostProgram program;
    program.data(counter, 0);
    program.data(Tables::level1, Tables::memory);
    program.data(Tables::level1 + 8, Tables::memory | forUser);
    program.set(mairEL2, 0xFF);
    program.set(ttbr0EL2, Tables::level1);
    program.set(tcrEL2, 25 | 1 << 8 | 1 << 10 | 3 << 12 | 25ull << 16 | 1ull << 23 | 2ull << 32);
    program.isb();
    program.set(sctlrEL2, 0x30D00801 | 1 << 2 | 1 << 12);
    program.isb();
    for (const unsigned reg : {Interrupts, Traps, Ended, Sum})
        program.mov(reg, 0);
    program.set(cntpTvalEL02, 100);
    program.set(cntpCtlEL02, 1);
    const std::uint64_t startApplication = program.here();
    program.set(cpacrEL1, 0);
    program.set(elrEL1, userView | codeEL0);
    program.set(spsrEL1, 0);
    program.eret();

    program.at(vectorsEL2 + fromLowerLevel);
    program.mrs(First, esrEL1);
    program.extract(First, First, 26, 6);
    program.mov(Second, floatingPointTrap);
    program.subtract(First, First, Second);
    program.branchUnlessZero(First, applicationEnds);
    program.addConstant(Traps, Traps, 1);
    program.set(cpacrEL1, floatingPoint);
    program.isb();
    program.eret();

    program.at(vectorsEL2 + fromLowerLevel + irq);
    program.branch(timerFires);
    program.at(timerFires);
    program.mov(First, counter);
    program.load(Second, First);
    program.addConstant(Second, Second, 1);
    program.store(Second, First);
    program.addConstant(Interrupts, Interrupts, 1);
    program.extract(Third, Interrupts, 0, 4);
    program.addConstant(Third, Third, 60);
    program.msr(cntpTvalEL02, Third);
    program.eret();

    program.at(applicationEnds);
    program.add(Sum, Sum, 5);
    program.addConstant(Ended, Ended, 1);
    program.mov(First, 2);
    program.subtract(First, First, Ended);
    program.branchUnlessZero(First, startApplication);
    program.mov(First, counter);
    program.load(5, First);
    program.subtract(5, 5, Interrupts);
    program.subtract(5, 5, Sum);
    program.add(5, 5, Traps);
    program.extract(6, Interrupts, 5, 4); // zero if there were fewer than 32 interrupts
    program.branchIfZero(6, program.here()); // then the test fails, as the program never ends
    program.exit(5);

    program.at(codeEL0);
    program.mov(10, rounds);
    program.mov(9, userView | counter);
    program.word(0x9E6703E0); // fmov d0, xzr
    program.word(0x1E6E1001); // fmov d1, #1
    const std::uint64_t again = program.here();
    program.word(0xC85F7D25); // ldxr x5, [x9]
    program.addConstant(5, 5, 1);
    program.word(0xC8067D25); // stxr w6, x5, [x9]
    program.branchUnlessZero(6, again);
    program.word(0x1E612800); // fadd d0, d0, d1
    program.mov(6, 1);
    program.subtract(10, 10, 6);
    program.branchUnlessZero(10, again);
    program.word(0x9E790005); // fcvtzu x5, d0
    program.svc(0);
    EXPECT_EQ(program.outcome(), "2") << "a trap for each application, and nothing lost";
}

// For debuggers, applications are in the memory space of their kernel at EL2. CONTEXTIDR_EL2 tells which one runs.
TEST(HostKernel, DebuggersStopApplicationsInItsMemory)
{
    constexpr std::uint32_t ofHypervisor = 1, process = 0x42, firstCode = codeEL0;
    constexpr std::uint64_t word = 0x4000;
    HostProgram program;
    program.set({3, 0, 13, 0, 1}, process); // the name of CONTEXTIDR_EL1, which means CONTEXTIDR_EL2 here
    program.set(elrEL2, codeEL0);
    program.set(spsrEL2, el0);
    program.eret();
    program.at(codeEL0);
    program.mov(9, word);
    program.load(3, 9);
    program.mov(5, 1);
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", withHosts);
    program.loadInto(machine);
    AttachedDebugger debugger(machine);
    debugger.startStopped();
    std::vector<std::uint32_t> expected;
    const auto set = [&](zorvane::OskiBptRequest_t request) {
        request.address.space = ofHypervisor;
        expected.push_back(debugger.setBreakpoint(request));
    };
    set(AttachedDebugger::at(zorvane::OskiBptProgram, firstCode));
    auto read = AttachedDebugger::at(zorvane::OskiBptMemory, word, 8);
    read.trigger = zorvane::OskiTriggerRead;
    set(read);
    auto ofProcess = AttachedDebugger::at(zorvane::OskiBptProgram, firstCode + 12);
    ofProcess.conditionOperator = -1;
    ofProcess.contextId = process;
    set(ofProcess);
    for (const std::uint32_t breakpoint : expected) {
        EXPECT_EQ(debugger.go(), breakpoint);
        EXPECT_EQ(debugger.read("PC_MEMSPACE"), ofHypervisor);
    }
}

// Everything from below reaches the host itself, by the vector that tells the width of the application.
TEST(HostKernel, HearsOfApplicationsInAArch32ByTheirVector)
{
    constexpr std::uint64_t user = 0x1D0, fromAArch32 = 0x600, trapsCoprocessorRegisters = 1 << 13;
    HostProgram program;
    program.set({3, 4, 1, 1, 3}, trapsCoprocessorRegisters); // HSTR_EL2, which is for guests
    program.set(elrEL2, codeEL0);
    program.set(spsrEL2, user);
    program.eret();
    program.exitWith(vectorsEL2 + fromAArch32, esrEL2, 26, 6);
    program.at(codeEL0);
    program.word(0xEE1D4F50); // mrc p15, 0, r4, c13, c0, 2
    program.word(0xEF000000); // svc #0
    EXPECT_EQ(program.outcome(), std::to_string(0x11));
}

TEST(HostKernel, HasNoKernelBelowIt)
{
    constexpr unsigned illegalState = 0x0E, call = 0x16;
    for (const auto &[controls, expected] : {std::pair{e2h | tge, illegalState}, {e2h, call}}) {
        HostProgram program(controls);
        for (const std::uint64_t origin : {fromSameLevel, fromLowerLevel})
            program.exitWith(vectorsEL2 + origin, esrEL2, 26, 6);
        program.set(elrEL2, codeEL0);
        program.set(spsrEL2, el1);
        program.eret();
        program.at(codeEL0);
        program.hvc(0);
        EXPECT_EQ(program.outcome(), std::to_string(expected));
    }
}

// An exception keeps a host out of the memory of its applications (PSTATE.PAN). A hypervisor that hosts none is left alone.
TEST(HostKernel, IsKeptFromApplicationsByEachException)
{
    constexpr SysRegEncoding pan{3, 0, 4, 2, 3};
    for (const std::uint64_t controls : {e2h | tge, e2h}) {
        HostProgram program(controls);
        program.set(sctlrEL2, 0x30C50830 & ~(1u << 23));
        program.exitWith(vectorsEL2 + fromSameLevel, pan, 22, 1);
        program.hvc(0);
        EXPECT_EQ(program.outcome(), controls & tge ? "1" : "0");
    }
}
