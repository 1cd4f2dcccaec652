// Tests how translated code branches, loads, stores, raises exceptions and returns to the run loop.

#include "CodeGen/GuestMachine.h"

#include "Core/State/CoreTraceSources.h"
#include "Core/SystemRegisters/SystemRegister.h"

#include <gtest/gtest.h>

namespace {

using C = Compiler;
// Passed as the write-back register, zero stands for an access that leaves its address register
// alone.
constexpr Reg zero{guest::zero}, stackPointer{guest::sp};

std::function<void(C &)> add(unsigned to, int n)
{
    return [=](C &c) { c.addImmediate64(false, x(to), x(to), n); };
}

TEST(Compiler, EntersABlockAndLeavesItWithTheStateInPlace)
{
    GuestMachine machine({add(0, 1), add(0, 2), add(0, 4)});
    auto &state = machine.core.state;
    // Each instruction takes one from the budget, so three leave 47.
    state.turn.remaining = 50;
    const std::uint64_t before = state.instructionCount;
    machine.run();
    EXPECT_EQ(machine.x(0), 7u);
    EXPECT_EQ(state.pc, GuestMachine::start + 12);
    EXPECT_EQ(state.instructionCount - before, 3u);
    EXPECT_EQ(state.turn.remaining, 47);

    // Enters at the second instruction with x0 still 7, so 2 and 4 are added.
    machine.run(GuestMachine::start + 4); // every instruction can be entered
    EXPECT_EQ(machine.x(0), 13u);
}

// for (x0 = x1; x0 != 0; x0 -= 1) x2 += 3;
std::vector<GuestMachine::Instruction> loop()
{
    // x1 counts down and x2 sums up. The first instruction leaves for start + 16 if there is
    // nothing to do; b.ne at start + 12 goes back by 8 to the addition at start + 4. A round is
    // thus three instructions, and the check at the top runs once.
    return {
        [](C &c) { c.compareAndBranch64(x(1), false, 16); },
        add(2, 3),
        [](C &c) { c.subImmediate64(true, x(1), x(1), 1); },
        [](C &c) {
            CGLabel end;
            c.conditionalSkip(1, end, BranchType::Immediate); // b.ne
            c.branchImmediate(false, -8);
            c.placeLabel(end);
        },
    };
}

TEST(Compiler, LoopsAndRefillsItsBudget)
{
    GuestMachine machine(loop());
    unsigned slices = 0;
    machine.refill = [&] { return ++slices, 100; };
    machine.core.state.turn.remaining = 100;
    machine.x(1) = 1000;
    machine.run();
    // The look-up finds nothing here, so each slice ends in the run loop; the PC is where to go on.
    while (machine.core.state.pc != GuestMachine::start + 16)
        machine.run(machine.core.state.pc);
    EXPECT_EQ(machine.x(2), 3000u);
    // The first 100 instructions are the check at the top and 33 rounds of three. Later slices
    // begin at the addition and need 34 rounds to use up 100. The 29th refill comes after 33 + 28
    // * 34 = 985 rounds, and the last 15 need no other.
    EXPECT_EQ(slices, 29u); // after 33 rounds, then every 34
}

TEST(Compiler, ALoopStopsWhenARunFlagIsSet)
{
    GuestMachine machine(loop());
    // With so large a budget, and the largest possible count in x1, only the flag can end the
    // loop.
    machine.core.state.turn.remaining = 1'000'000'000'000;
    machine.x(1) = ~0ull;
    machine.core.state.pc = GuestMachine::start;
    // Another thread may set the flag at any time; here it is set from the start.
    machine.core.state.runFlags = RunFlag::Stop;
    machine.compiler.runTranslatedCode(machine.entry(GuestMachine::start));
    // One round is finished before the flag is noticed at the backward branch, and the PC is
    // already the branch's target, where the run loop can go on.
    EXPECT_EQ(machine.x(2), 3u);
    EXPECT_EQ(machine.core.state.pc, GuestMachine::start + 4);
}

TEST(Compiler, TimePassesBehindSingleInstructionsWhereBlocksLookAtIt)
{
    const struct {
        const char *instruction;
        std::uint64_t address;
        GuestMachine::Instruction emit;
        // True where execution goes on forward within the page, which ends at 0x4400 in these
        // cases. Leaving the page, going backward, jumping to a pointer and passing a barrier all
        // keep the check.
        bool skipsTimeCheck;
    } cases[] = {
        {"between two instructions", 0x4000, [](C &c) { c.moveImmediate64(x(1), 1); }, true},
        {"at the end of a page", 0x43FC, [](C &c) { c.moveImmediate64(x(1), 1); }, false},
        {"forward in the page", 0x4000, [](C &c) { c.branchImmediate(false, 0x20); }, true},
        {"out of the page", 0x4000, [](C &c) { c.branchImmediate(false, 0x400); }, false},
        {"in a loop", 0x4020, [](C &c) { c.branchImmediate(false, -0x20); }, false},
        {"to a pointer", 0x4000, [](C &c) { c.branchRegister(false, x(1), false); }, false},
        {"behind a barrier", 0x4000, [](C &c) { c.checkSignals(); }, false},
    };
    for (const auto &test : cases) {
        // The translation is made by hand here, because the address differs from case to case. The
        // calls have to keep this order: begin, start and count the instruction, emit it, exit,
        // end.
        GuestMachine machine({});
        TranslationHolder &holder = machine.renew();
        C &compiler = machine.compiler;
        compiler.beginTranslation(holder, true);
        compiler.startInstruction(test.address, InstCompileMode::EntryPoint, 0, 4, 0, BranchTargetValidity::NotChecked);
        compiler.countInstruction(1);
        test.emit(compiler);
        compiler.exitAfterInstruction();
        compiler.endTranslation();
        compiler.runTranslatedCode(holder.oldestBlock(StreamAllocator::Main));
        EXPECT_EQ(compiler.skippedTimeCheck(), test.skipsTimeCheck) << test.instruction;
    }
}

TEST(Compiler, SubtractsPointersWithoutTheirTags)
{
    // Bits 63 to 56 are ignored and replaced by copies of bit 55. That is why the last pointer,
    // with just bit 55 set, counts as 0xFF80000000000000, while a tag of 0xFF in the second case
    // makes no difference. Flags 2 and 6 have C set, as nothing was borrowed; 8 is a negative
    // result with a borrow.
    const struct {
        std::uint64_t a, b, difference;
        unsigned nzcv;
    } cases[] = {{0x0500'0000'0000'1010, 0x0700'0000'0000'1000, 0x10, 2}, {0x1000, 0xFF00'0000'0000'1000, 0, 6},
                 {0x1000, 0x0300'0000'0000'1001, ~std::uint64_t{0}, 8}, {0x0080'0000'0000'0000, 0, 0xFF80'0000'0000'0000, 10}};
    for (const auto &test : cases) {
        // The second subtraction uses the same sources, so it would show if the first one had
        // changed them.
        GuestMachine machine({[](C &c) { c.subtractPointer(x(0), x(1), x(2), true); }, [](C &c) { c.subtractPointer(x(9), x(1), x(2), true); }});
        machine.x(1) = test.a;
        machine.x(2) = test.b;
        machine.run();
        EXPECT_EQ(machine.x(0), test.difference);
        EXPECT_EQ(machine.x(9), test.difference);
        EXPECT_EQ(machine.nzcv(), test.nzcv) << test.difference;
    }
}

TEST(Compiler, Branches)
{
    // The instruction is at 0x4000, so 0x4004 as pc means not taken, and as link the address
    // behind the call. A link of 7 is x30's initial value and means that nothing was linked.
    const struct {
        const char *instruction;
        GuestMachine::Instruction emit;
        std::uint64_t pc, link;
    } cases[] = {
        {"B out of the page", [](C &c) { c.branchImmediate(false, -0x2000); }, 0x2000, 7},
        {"BL", [](C &c) { c.branchImmediate(true, 0x10000); }, 0x14000, 0x4004},
        {"BR", [](C &c) { c.branchRegister(false, x(1), false); }, 0x123456789abc, 7},
        {"BLR x30 goes to the old value", [](C &c) { c.branchRegister(true, x(30), false); }, 7, 0x4004},
        {"CBZ 32 looks at the lower half", [](C &c) { c.compareAndBranch32(x(2), false, 0x2000); }, 0x6000, 7},
        {"CBZ 64 looks at all", [](C &c) { c.compareAndBranch64(x(2), false, 0x2000); }, 0x4004, 7},
        {"CBNZ", [](C &c) { c.compareAndBranch64(x(2), true, 0x2000); }, 0x6000, 7},
        {"TBNZ of a clear bit", [](C &c) { c.testBitAndBranch64(x(2), 33, true, 0x2000); }, 0x4004, 7},
        {"TBNZ", [](C &c) { c.testBitAndBranch64(x(2), 32, true, 0x2000); }, 0x6000, 7},
        {"TBZ 32", [](C &c) { c.testBitAndBranch32(x(1), 2, false, 0x2000); }, 0x4004, 7},
    };
    for (const auto &test : cases) {
        GuestMachine machine({test.emit});
        machine.x(1) = 0x123456789abc;
        // Only bit 32 is set, so the lower half is zero and the whole isn't: the same register
        // makes CBZ branch in 32 bits but not in 64.
        machine.x(2) = 1ull << 32;
        machine.x(30) = 7;
        machine.run();
        EXPECT_EQ(machine.core.state.pc, test.pc) << test.instruction;
        EXPECT_EQ(machine.x(30), test.link) << test.instruction;
    }
}

TEST(Compiler, JumpsForwardInsideThePage)
{
    // The first branch skips the addition of 1, so x0 becomes 2. The last one goes to an address
    // that has no translation yet.
    GuestMachine machine({[](C &c) { c.branchImmediate(false, 8); }, add(0, 1), add(0, 2), [](C &c) { c.branchImmediate(false, 0x100); }});
    machine.run();
    EXPECT_EQ(machine.x(0), 2u);
    EXPECT_EQ(machine.core.state.pc, GuestMachine::start + 12 + 0x100); // not translated
    EXPECT_TRUE(machine.compiler.lacksCode()) << "guest time depends on what is translated";

    // x0 is still 2 from the first run; the second adds 2 again and then the 4 of the new code,
    // which gives 8 if the branch now leads there.
    machine.translate(machine.core.state.pc, {add(0, 4)});
    machine.run();
    EXPECT_EQ(machine.x(0), 8u) << "the branch doesn't lead to code that was translated later";
}

TEST(Compiler, RaisesExceptionsAtTheInstruction)
{
    const struct {
        const char *instruction;
        GuestMachine::Instruction emit;
        // The syndrome has the exception class in its top six bits, then a bit for an instruction
        // of 32 bits, and the immediate at the bottom: 0x56000007 is class 0x15 with 7. The return
        // offset is 4 for calls, which return behind themselves, and 0 for faults and BRK.
        std::uint32_t level, syndrome, returnOffset;
    } cases[] = {
        {"undefined", [](C &c) { c.undefinedInstruction(); }, 1, 0x02000000, 0},
        {"an operation that isn't there", [](C &c) { c.unsupportedOperation(""); }, 1, 0x02000000, 0},
        {"SVC", [](C &c) { c.supervisorCall(7, false); }, 1, 0x56000007, 4},
        {"SVC where transactions exist", [](C &c) { c.failTransactionIfActive(0x80000, "SVC"), c.supervisorCall(7, false); }, 1, 0x56000007, 4},
        {"HVC", [](C &c) { c.hypervisorCall(7); }, 2, 0x5A000007, 4},
        {"SMC", [](C &c) { c.secureMonitorCall(7); }, 3, 0x5E000007, 4},
        {"BRK", [](C &c) { c.breakpointInstruction(7); }, 1, 0xF2000007, 0},
        {"misaligned stack pointer", [](C &c) { c.loadImmediateOffset64(3, x(5), stackPointer, zero, true, 8, false, AcquireReleaseSemantic_t::None); },
            1, 0x9A000000, 0},
    };
    for (const auto &test : cases) {
        GuestMachine machine({add(0, 1), test.emit, add(0, 1)});
        auto &state = machine.core.state;
        // Bit 3 makes accesses through a misaligned stack pointer fault. The value 8 below isn't a
        // multiple of 16, which concerns just the last case, as the others don't use sp.
        state.writeSctlrOfLevel(state.getSctlr(1) | 1 << 3, 1);
        state.applyLateWrites();
        state.sp = 8;
        machine.run();
        // The addition before the instruction has run, the one behind it has not.
        EXPECT_EQ(machine.x(0), 1u) << test.instruction;
        EXPECT_EQ(state.exceptionLevel, test.level) << test.instruction;
        EXPECT_EQ(state.readElr(test.level), GuestMachine::start + 4 + test.returnOffset) << test.instruction;
        EXPECT_EQ(state.readEsr(test.level), test.syndrome) << test.instruction;
    }
}

TEST(Compiler, AnAbortedAccessChangesNothingAndDescribesItself)
{
    constexpr auto plain = AcquireReleaseSemantic_t::None, ordered = AcquireReleaseSemantic_t::Ordered;
    const struct {
        const char *instruction;
        GuestMachine::Instruction emit;
        // Bit 24 says that the access is described; then come its size, sign extension, the
        // register (5), a 64-bit target and, in bit 14, ordering. For ldr x5, [x0, #8] that is
        // 0x03C58000. Accesses with write-back and pairs carry no description, which leaves
        // 0x02000000.
        std::uint32_t syndrome;
    } cases[] = {
        {"ldr x5, [x0, #8]", [](C &c) { c.loadImmediateOffset64(3, x(5), x(0), zero, true, 8, false, plain); }, 0x03C58000},
        {"ldrsb w5, [x0]", [](C &c) { c.loadImmediateOffset(4, x(5), x(0), true, 0, false, false, false); }, 0x03250000},
        {"ldr x5, [x0, #8]!", [](C &c) { c.loadImmediateOffset64(3, x(5), x(0), x(0), true, 8, false, plain); }, 0x02000000},
        {"stlr x5, [x0]", [](C &c) { c.storeImmediateOffset64(3, x(5), x(0), zero, true, 0, false, ordered); }, 0x03C5C000},
        {"misaligned ldar x5, [x1]", [](C &c) { c.loadImmediateOffset64(3, x(5), x(1), zero, true, 0, false, ordered); }, 0x03C5C000},
        {"ldp x5, x6, [x0], #8", [](C &c) { c.loadPair64(3, x(5), x(6), x(0), false, 8, true, false); }, 0x02000000},
    };
    for (const auto &test : cases) {
        GuestMachine machine({add(2, 1), test.emit, add(2, 1)});
        // An address outside the guest's memory. x1 lies inside it but isn't a multiple of 8,
        // which an ordered access of 8 bytes requires.
        machine.x(0) = 0x10;
        machine.x(1) = GuestMemory::base + 4;
        machine.x(5) = 0x55;
        machine.run();
        EXPECT_EQ(machine.core.state.abortSyndrome, test.syndrome) << test.instruction;
        EXPECT_EQ(machine.core.state.pc, GuestMachine::start + 4) << test.instruction;
        EXPECT_EQ(machine.x(2), 1u) << test.instruction;
        // The base register must keep its value even for the forms with write-back, so that the
        // instruction can be repeated.
        EXPECT_EQ(machine.x(0), 0x10u) << test.instruction;
        EXPECT_EQ(machine.x(5), 0x55u) << test.instruction;
    }
}

TEST(Compiler, ReportsConditions)
{
    std::uint32_t passed = 0, failed = 0, branches = 0, skippedBranches = 0;
    GuestMachine machine([&] {
        std::vector<GuestMachine::Instruction> instructions = loop();
        // Code only reports events to sources that had listeners when it was translated. These are added before the first instruction is.
        instructions.insert(instructions.begin(), [&](C &) {
            const CoreTraceSources &traces = *machine.core.state.traces;
            traces[CoreTrace::CcPass]->RegisterCounter32(&passed);
            traces[CoreTrace::CcFail]->RegisterCounter32(&failed);
            traces[CoreTrace::BraDir]->RegisterCounter32(&branches);
            traces[CoreTrace::BraDirFail]->RegisterCounter32(&skippedBranches);
        });
        return instructions;
    }());
    machine.x(1) = 2; // cbz fails, b.ne passes once
    machine.run();
    EXPECT_EQ(machine.x(1), 0u);
    EXPECT_EQ(passed, 1u);
    // The failures are cbz once and b.ne in the second round. Each also counts as a skipped
    // branch.
    EXPECT_EQ(failed, 2u);
    EXPECT_EQ(branches, 1u);
    EXPECT_EQ(skippedBranches, 2u);
}

TEST(Compiler, LoadsExtendAndStoresTruncate)
{
    // Sizes 0 to 3 load 1, 2, 4 or 8 bytes without a sign; 4, 5 and 6 are the signed byte,
    // halfword and word.
    const auto load = [](std::uint32_t size, bool to64) {
        return [=](C &c) {
            if (to64)
                c.loadImmediateOffset64(size, x(0), x(1), zero, true, 8, false, AcquireReleaseSemantic_t::None);
            else
                c.loadImmediateOffset(size, x(0), x(1), true, 8, false, false, false);
        };
    };
    const struct {
        const char *instruction;
        GuestMachine::Instruction emit;
        std::uint64_t value;
    } loads[] = {
        {"LDRB", load(0, false), 0xf8},
        {"LDRH", load(1, false), 0xf7f8},
        {"LDR 32", load(2, false), 0xf5f6f7f8},
        {"LDR 64", load(3, true), 0xf1f2f3f4f5f6f7f8},
        {"LDRSB to 32", load(4, false), 0xfffffff8},
        {"LDRSB to 64", load(4, true), 0xfffffffffffffff8},
        {"LDRSH to 64", load(5, true), 0xfffffffffffff7f8},
        {"LDRSW", load(6, true), 0xfffffffff5f6f7f8},
        {"register offset", [](C &c) { c.loadRegisterOffset64(3, x(0), x(1), x(2), extendSxtw, 3); }, 0xf1f2f3f4f5f6f7f8},
    };
    for (const auto &test : loads) {
        GuestMachine machine({test.emit});
        // Bytes 8 to 15 become f8 down to f1. All differ and have their top bit set, so a wrong
        // size, order or extension shows in the result.
        for (unsigned i = 0; i < 8; ++i)
            machine.memory.bytes[8 + i] = 0xf8 - i;
        machine.x(1) = GuestMemory::base;
        // The register offset takes the lower half alone, 1, shifted by 3: again 8. The upper half
        // is there to be ignored.
        machine.x(2) = 0xabcdef0000000001;
        machine.run();
        EXPECT_EQ(machine.x(0), test.value) << test.instruction;
    }
    for (unsigned size = 0; size < 4; ++size) {
        GuestMachine machine({[=](C &c) { c.storeImmediateOffset64(size, x(0), x(1), zero, true, 8, false, AcquireReleaseSemantic_t::None); }});
        machine.x(0) = ~0ull;
        machine.x(1) = GuestMemory::base;
        machine.run();
        // For size 1 the mask is (1 << 16) - 1 = 0xffff: the bytes behind the stored ones stay
        // zero. Size 3 would shift by 64, which is undefined, and so stands apart.
        EXPECT_EQ(machine.memory.read<std::uint64_t>(GuestMemory::base + 8), size == 3 ? ~0ull : (1ull << (8 << size)) - 1) << size;
    }
}

TEST(Compiler, WritesTheAddressBack)
{
    // x1 goes from base to base + 8, back to base, then to base + 32 and base + 48; the last
    // instruction reads at base + 32 and writes nothing back. The stp stores x1 while also
    // updating it, and what it stores must be the old value, base, which ldp then puts into x4.
    GuestMachine machine({
        [](C &c) { c.storeImmediateOffset64(3, x(0), x(1), x(1), true, 8, false, AcquireReleaseSemantic_t::None); },   // str x0, [x1, #8]!
        [](C &c) { c.loadImmediateOffset64(3, x(2), x(1), x(1), false, -8, false, AcquireReleaseSemantic_t::None); }, // ldr x2, [x1], #-8
        [](C &c) { c.storePair64(3, x(0), x(1), x(1), true, 32, true, false); },                                             // stp x0, x1, [x1, #32]!
        [](C &c) { c.loadPair64(3, x(3), x(4), x(1), false, 16, true, false); },                                             // ldp x3, x4, [x1], #16
        [](C &c) { c.loadPair64(6, x(5), x(6), x(1), true, -16, false, false); },                                            // ldpsw x5, x6, [x1, #-16]
    });
    machine.x(0) = 0x80000000'00000011;
    machine.x(1) = GuestMemory::base;
    machine.run();
    EXPECT_EQ(machine.x(2), 0x80000000'00000011);
    EXPECT_EQ(machine.x(3), 0x80000000'00000011);
    EXPECT_EQ(machine.x(4), GuestMemory::base);
    EXPECT_EQ(machine.x(5), 0x11u);
    EXPECT_EQ(machine.x(6), 0xffffffff'80000000);
    EXPECT_EQ(machine.x(1), GuestMemory::base + 48);
}

TEST(Compiler, ExclusiveStoresReportTheirSuccess)
{
    // The memory answers 1 or 2, and the guest sees one less: 0 for success, 1 for failure.
    for (std::uint32_t status : {1u, 2u}) {
        GuestMachine machine({
            [](C &c) { c.storeExclusivePair64(2, x(3), x(0), x(2), x(1), false); },
            [](C &c) { c.loadExclusive64(3, x(4), x(1), false); },
        });
        machine.memory.exclusiveStatus = status;
        // The pair consists of words, so the upper half of x0 must not reach memory. The first
        // word, 5, ends up in the lower half of x4 and the second, 6, in the upper.
        machine.x(0) = 0x1'00000005;
        machine.x(1) = GuestMemory::base;
        machine.x(2) = 6;
        machine.x(3) = ~0ull;
        machine.run();
        EXPECT_EQ(machine.x(3), status - 1);
        EXPECT_EQ(machine.x(4), 0x6'00000005u);
    }
}

TEST(Compiler, ChangesMemoryAtomically)
{
    using Word = std::uint64_t;
    const auto operation = [](std::uint32_t size, std::uint32_t number) {
        return [=](C &c) { c.atomicMemoryOperation(size, x(2), x(0), x(1), number, true, true); };
    };
    // The first 64 bits of memory are compared, so damage beside a smaller operand shows. LDADDB
    // adds 3 to the byte 0xff and gets 2, while the 1 above it stays: 0x102. For LDSMAX the word
    // 0xffffffff is -1 and loses to 1. In the halfword cases an operand of 0x10001 counts as 1.
    const struct {
        const char *name;
        std::function<void(C &)> instruction;
        Word memory, operand, expected;
    } cases[] = {
        {"LDADD", operation(3, 0), 5, 6, 11},
        {"LDADDB keeps the bytes beside it", operation(0, 0), 0x1ff, 3, 0x102},
        {"LDCLR", operation(3, 1), 0xff, 0xf, 0xf0},
        {"LDEOR", operation(3, 2), 0xff, 0xf0f, 0xff0},
        {"LDSET", operation(3, 3), 0xf0, 0xf, 0xff},
        {"LDSMAX", operation(2, 4), 0xffffffff, 1, 1},
        {"LDSMIN", operation(2, 5), 0xffffffff, 1, 0xffffffff},
        {"LDUMAX", operation(1, 6), 0xffff, 0x10001, 0xffff},
        {"LDUMIN", operation(1, 7), 0xffff, 0x10001, 1},
        {"SWP", [](C &c) { c.swapMemory(3, x(2), x(0), x(1), false, false); }, 7, 8, 8},
    };
    for (const auto &test : cases) {
        GuestMachine machine({test.instruction});
        std::memcpy(machine.memory.bytes, &test.memory, sizeof test.memory);
        machine.x(0) = test.operand;
        machine.x(1) = GuestMemory::base;
        machine.run();
        EXPECT_EQ(machine.memory.read<Word>(GuestMemory::base), test.expected) << test.name;
        // x2 receives the old value, which isn't zero in any of these cases.
        EXPECT_NE(machine.x(2), 0u) << test.name;
    }
}

TEST(Compiler, ComparesAndSwaps)
{
    for (const bool equal : {true, false}) {
        // The first register holds the new value, the second the one to compare, which is then
        // replaced by what memory held. A pair uses the next higher registers as well, x5 and x7.
        GuestMachine machine({
            [](C &c) { c.compareAndSwap(2, x(0), x(2), x(1), false, false); },
            [](C &c) { c.compareAndSwapPair(3, x(4), x(6), x(3), false, false); },
        });
        machine.memory.bytes[0] = 5;
        machine.memory.bytes[24] = 7; // the second of the pair
        machine.x(0) = 0x1'00000009;
        machine.x(1) = GuestMemory::base;
        // Only the lower half takes part in a comparison of words, so the 2 above it must neither
        // prevent the swap nor survive in x2.
        machine.x(2) = equal ? 0x2'00000005 : 6;
        machine.x(3) = GuestMemory::base + 16;
        machine.x(4) = 10;
        machine.x(5) = 11;
        machine.x(6) = 0;
        // In the unequal case just the second half of the pair differs, and still neither half may
        // be written.
        machine.x(7) = equal ? 7 : 8;
        machine.run();
        EXPECT_EQ(machine.memory.read<std::uint64_t>(GuestMemory::base), equal ? 9u : 5u);
        EXPECT_EQ(machine.memory.read<std::uint64_t>(GuestMemory::base + 16), equal ? 10u : 0u);
        EXPECT_EQ(machine.memory.read<std::uint64_t>(GuestMemory::base + 24), equal ? 11u : 7u);
        EXPECT_EQ(machine.x(2), 5u);
        EXPECT_EQ(machine.x(6), 0u);
        EXPECT_EQ(machine.x(7), 7u);
    }
}

TEST(Compiler, MovesSystemRegisters)
{
    constexpr std::uint32_t nzcv = SysRegEncoding{3, 3, 4, 2, 0}.key(), currentEL = SysRegEncoding{3, 0, 4, 2, 2}.key();
    GuestMachine machine({
        [=](C &c) { c.systemRegisterRead(x(0), currentEL); },
        [=](C &c) { c.systemRegisterWrite(x(1), nzcv); },
        [=](C &c) { c.systemRegisterRead(x(2), nzcv); },
        [=](C &c) {
            CGLabel end;
            // CurrentEL can't be written, so the check has to raise the exception in place of a
            // write.
            c.systemRegisterWriteCheck(x(1), currentEL, end);
            c.placeLabel(end);
        },
    });
    // The flags are in bits 31 to 28 of the lower half; the ones above must not come back in x2.
    // The 4 expected in x0 is exception level 1, in bits 3 and 2.
    machine.x(1) = 0xffffffff'90000000;
    machine.run();
    EXPECT_EQ(machine.x(0), 4u);
    EXPECT_EQ(machine.x(2), 0x90000000u);
    EXPECT_EQ(machine.core.state.readElr(1), GuestMachine::start + 12); // the write to the read-only register is UNDEFINED
}

TEST(Compiler, MovesVectorRegistersWhole)
{
    const Reg q1{guest::v0 + 1}, q2{guest::v0 + 2}, d3{guest::d0 + 3};
    // Bytes 0 to 15 go through q1 to offsets 32 and 48, and back from there into q2 and q1. The
    // last load takes bytes 8 to 15 into the lower half of vector register 3.
    GuestMachine machine({
        [=](C &c) { c.loadQImmediate(q1, x(1), true, 0, false); },
        [=](C &c) { c.storeQPair(q1, q1, x(1), true, 32, false); },
        [=](C &c) { c.loadQPair(q2, q1, x(1), true, 32, false); },
        [=](C &c) { c.loadImmediateOffset64(3, d3, x(1), zero, true, 8, false, AcquireReleaseSemantic_t::None); },
    });
    for (unsigned i = 0; i < 16; ++i)
        machine.memory.bytes[i] = i + 1;
    machine.x(1) = GuestMemory::base;
    auto &state = machine.core.state;
    // Filled with ones, because loading a 64-bit scalar must clear the upper half of the vector
    // register.
    std::memset(state.vectorRegister(3), 0xff, 16);
    machine.run();
    EXPECT_EQ(std::memcmp(machine.memory.bytes + 32, machine.memory.bytes, 16), 0);
    EXPECT_EQ(std::memcmp(state.vectorRegister(2), machine.memory.bytes, 16), 0);
    const std::uint64_t scalar[] = {machine.memory.read<std::uint64_t>(GuestMemory::base + 8), 0};
    EXPECT_EQ(std::memcmp(state.vectorRegister(3), scalar, 16), 0);
}

} // namespace
