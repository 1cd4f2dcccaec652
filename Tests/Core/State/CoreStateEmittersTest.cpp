// Tests the host code that the core state writes for translated code, for example to load and store guest registers or to check a
// condition.

#include "Core/State/PinnedRegisters.h"
#include "Core/State/TestCoreState.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegisterTemplates.h"
#include "Features/CoreFeatures.h"
#include "HostCode/Routine.h"

#include <gtest/gtest.h>

using guest::d0, guest::r0, guest::v0;
using namespace x64;

namespace {

using State = TestCoreState;
using Extend = CoreState::Extend;

// Has the state write host code by "emit", and executes it: a is in rcx, b in rdx, and rax is returned. The code addresses the state
// relative to rbx (baseRelative) or by absolute addresses.
std::uint64_t run(State &state, bool baseRelative, void (*emit)(State &, CodeGen &), std::uint64_t a, std::uint64_t b)
{
    // The same pointer goes into rbx below and tells the routine what to encode addresses against,
    // so the two must agree.
    void *middle = state.getHotRegisterBlock(32).base;
    Routine routine(baseRelative ? middle : nullptr);
    // Emitted code may change these, and the caller relies on them. Seven pushes and the return
    // address take 64 bytes, so the stack pointer is a multiple of 16 when the emitted code runs.
    constexpr HostRegister saved[] = {rbx, rbp, rsi, rdi, r13, r14, r15};
    for (HostRegister r : saved)
        routine.code.push(r);
    if (baseRelative) {
        // Until this mov has run, rbx doesn't hold the middle, so the mov itself must not be
        // encoded relative to rbx.
        routine.code.setBaseRelative(false);
        routine.code.mov(rbx, middle);
        routine.code.setBaseRelative(true);
    }
    emit(state, routine.code);
    // The pops mirror the pushes and leave rax alone, which carries the result.
    for (auto r = std::rbegin(saved); r != std::rend(saved); ++r)
        routine.code.pop(*r);
    routine.code.ret();
    return routine(a, b);
}

// One row of the table. The lambdas capture nothing, so they convert to the plain function pointer
// "emit". The result is compared in all 64 bits, so a wrong upper half of rax fails too.
struct Case {
    const char *rule;
    std::uint64_t a, b;
    void (*emit)(State &, CodeGen &);
    std::uint64_t expected;
};

// The top bit of each byte is set, so sign and zero extension differ: the lowest byte, 0xFF,
// sign-extends to ~0, while the lowest word zero-extends to 0xCCDDEEFF.
constexpr std::uint64_t big = 0x8899AABBCCDDEEFF;

// N, Z, C and V are bits 31 to 28. ~0 + 1 gives 0 with a carry, so Z and C are set: 0x60000000.
// After 5 - 5 the host's carry is clear, as there was no borrow, but the guest's must be set. With
// NZCV 13 the guest's C is clear, so the host gets a carry and adc yields 1.
const Case cases[] = {
    {"a 64-bit register keeps its value", big, 0,
     [](State &s, CodeGen &c) { s.emitStoreRegister64(c, d0 + 3, rcx); s.emitLoadRegister64(c, rax, d0 + 3); }, big},
    {"the stack pointer is R13", 0x1007, 0,
     [](State &s, CodeGen &c) { s.emitStoreRegister32(c, guest::sp, rcx); s.emitLoadRegister32(c, rax, guest::r13); }, 0x1007},
    {"a register without storage reads as zero", big, 0,
     [](State &s, CodeGen &c) { s.emitStoreRegister64(c, guest::zero, rcx); s.emitLoadRegister64(c, rax, guest::zero); }, 0},
    {"a byte is sign-extended to 64 bits", big, 0,
     [](State &s, CodeGen &c) { s.emitStoreRegister64(c, d0, rcx); s.emitLoadRegisterExtended(c, rax, d0, Extend::SignByte); }, ~0ull},
    {"a word is zero-extended", big, 0,
     [](State &s, CodeGen &c) { s.emitStoreRegister64(c, d0, rcx); s.emitLoadRegisterExtended(c, rax, d0, Extend::ZeroWord); }, 0xCCDDEEFF},

    {"flags of an addition: carry", ~0ull, 1,
     [](State &s, CodeGen &c) { c.add(rcx, rdx); s.emitStoreNZCVAdd(c); s.emitLoadNZCV(c, rax); }, 0x60000000},
    {"flags of an addition: overflow", 0x7FFFFFFFFFFFFFFF, 1,
     [](State &s, CodeGen &c) { c.add(rcx, rdx); s.emitStoreNZCVAdd(c); s.emitLoadNZCV(c, rax); }, 0x90000000},
    {"a subtraction without borrow sets the carry", 5, 5,
     [](State &s, CodeGen &c) { c.sub(rcx, rdx); s.emitStoreNZCVSub(c); s.emitLoadNZCV(c, rax); }, 0x60000000},
    {"a logical operation clears carry and overflow", 1ull << 63, 0,
     [](State &s, CodeGen &c) { s.emitSetNZCV(c, 15); c.test(rcx, rcx); s.emitStoreNZCVAdd(c); s.emitLoadNZCV(c, rax); }, 0x80000000},
    {"... or keeps them", 1ull << 63, 0,
     [](State &s, CodeGen &c) { s.emitSetNZCV(c, 15); c.test(rcx, rcx); s.emitStoreFlags(c, State::HostFlagN | State::HostFlagZ); s.emitLoadNZCV(c, rax); }, 0xB0000000},
    {"each flag keeps its place", 0xA5555555, 0,
     [](State &s, CodeGen &c) { s.emitStoreNZCV(c, rcx); s.emitLoadNZCV(c, rax); }, 0xA0000000},
    {"the opposite of the guest's carry reaches the host", 0, 0,
     [](State &s, CodeGen &c) { s.emitSetNZCV(c, 13); s.emitBorrowToHost(c); c.mov(eax, 0); c.adc(eax, 0); }, 1},

    {"GE is read as a number", 15 << 16, 5 << 16,
     [](State &s, CodeGen &c) { s.emitStoreGe(c, ecx); s.emitStoreGe(c, edx); s.emitLoadGe(c, rax); }, 5},

    {"the budget and a guest register travel through the state, and what was spent counts as instructions", 7, 9,
     [](State &s, CodeGen &c) {
         // These two assignments run while the code is being written, before the routine executes.
         // The calls on c take effect when it runs.
         s.instructionCount = 3;
         s.turn.remaining = 10;
         s.emitLoadSchedulerWords(c, false);
         // Replaces what the load has just put into the two registers, so it has to follow the
         // load.
         c.mov(tickBudget, rcx); c.mov(pinnedRegisters[0].host, rdx);
         // Of the budget of 7, 2 are owed, so 5 remain. 10 - 5 = 5 were spent, which makes the
         // count 3 + 5 = 8. With the 9 from the pinned register the packed result is 0x050809.
         c.owe(2);
         s.emitStoreSchedulerWords(c, false);
         c.mov(rax, variable(&s.turn.remaining));
         c.shl(rax, 8); c.or_(rax, variable(&s.instructionCount));
         c.shl(rax, 8); c.or_(rax, variable(&s.r[0]).as(8));
     }, 0x050809},
};

}

TEST(CoreState, CodeDoesWhatItSays)
{
    CoreFeatures features;
    for (const Case &test : cases) {
        for (const bool baseRelative : {false, true}) {
            // A new state for each run keeps flags and registers of one case out of the next.
            State state(features);
            EXPECT_EQ(run(state, baseRelative, test.emit, test.a, test.b), test.expected)
                << test.rule << (baseRelative ? ", through rbx" : ", by address");
        }
    }
}

TEST(CoreState, ConditionsPassAsTheArchitectureSays)
{
    // For each condition the words NZCV, 0 to 15, that pass it, as bits.
    const struct {
        const char *name;
        // EQ needs Z, which is bit 2 of the word: 4 to 7 and 12 to 15 pass, hence 0xF0F0. HI needs
        // C without Z: 2, 3, 10 and 11, hence 0x0C0C.
        std::uint16_t passing;
    } conditions[] = {
        {"EQ", 0xF0F0}, {"NE", 0x0F0F}, {"CS", 0xCCCC}, {"CC", 0x3333}, {"MI", 0xFF00}, {"PL", 0x00FF},
        {"VS", 0xAAAA}, {"VC", 0x5555}, {"HI", 0x0C0C}, {"LS", 0xF3F3}, {"GE", 0xAA55}, {"LT", 0x55AA},
        {"GT", 0x0A05}, {"LE", 0xF5FA}, {"AL", 0xFFFF}, {"NV", 0xFFFF},
    };
    CoreFeatures features;
    State state(features);
    for (unsigned condition = 0; condition < 16; ++condition) {
        Routine routine;
        // Saved for the caller, as the emitted test may use rsi.
        routine.code.push(rsi);
        const HostCondition passed = state.emitTestCondition(routine.code, condition);
        // A mov leaves the host's flags alone. An xor would destroy the condition that the set
        // below reads.
        routine.code.mov(eax, 0);
        routine.code.set(passed, al);
        routine.code.pop(rsi);
        routine.code.ret();
        for (std::uint32_t nzcv = 0; nzcv < 16; ++nzcv) {
            const bool expected = conditions[condition].passing >> nzcv & 1;
            // The routine is written once per condition and reads the flags when it runs, so
            // changing the state between calls is enough.
            state.setNZCV(nzcv << 28);
            EXPECT_EQ(routine(), expected) << conditions[condition].name << " with NZCV " << nzcv;
        }
    }
}

TEST(SysCoproc, TranslatedCodeAccessesARegister)
{
    CoreFeatures features;
    State state(features);
    SysCoproc registers;
    registers.attachCore(state);
    // Being static, the key can be used in the lambdas below, which must not capture anything to
    // be passed to "run".
    static constexpr std::uint32_t key = SysRegEncoding{3, 6, 1, 1, 2}.key();
    // The callbacks get the state as a void pointer and cast it to CoreState, so it is converted
    // to exactly that type before it is handed over.
    registers.addRuvelRegister("FPSCR", "", key,
                                  std::make_shared<UnitRegister64>(
                                      SystemRegisterAccessList{&fromLevels<3>}, 32, static_cast<CoreState *>(&state),
                                      [](void *core) -> std::uint64_t { return static_cast<CoreState *>(core)->getFpscr(); },
                                      [](void *core, std::uint64_t value) { static_cast<CoreState *>(core)->writeFpscr(value); }));

    // Write and check leave their outcome in ecx, where 0 means success; a read leaves the value
    // in rax.
    const auto write = [](State &s, CodeGen &c) { s.sysCoproc->emitSystemRegisterWrite(c, rcx, key); c.mov(eax, ecx); };
    const auto read = [](State &s, CodeGen &c) { s.sysCoproc->emitSystemRegisterRead(c, rax, key); };
    const auto check = [](State &s, CodeGen &c) { s.sysCoproc->emitSystemRegisterCheck(c, true, key); c.mov(eax, ecx); };

    EXPECT_EQ(run(state, true, write, 0xFFFFFFFF, 0), 0u);
    // Reads what the write above stored. Of the 32 ones, bits 5, 6, 8 to 15 and 19 don't stick,
    // which leaves 0xFFF7009F.
    EXPECT_EQ(run(state, true, read, 0, 0), 0xFFF7009Fu);
    EXPECT_EQ(run(state, true, check, 0, 0), 0u);
    // The register is open from level 3, so the check that has just passed must now fail.
    state.exceptionLevel = 2;
    EXPECT_EQ(run(state, true, check, 0, 0), static_cast<std::uint32_t>(AccessOutcome::Undefined));

    Routine routine;
    // No register was added under this key. The emitter reports that to its caller.
    EXPECT_EQ(registers.emitSystemRegisterRead(routine.code, rax, key + 1), AccessEmission::NotHandled);
}
