// Tests CoreStateRuvel, the state of cores with exception levels: reset, exceptions and returns, interrupts, traps of floating point, and
// waiting for interrupts and events. No instructions are executed.

#include "Core/StateRuvel/CoreAR.h"

#include <gtest/gtest.h>

namespace {

// Modes as SPSR names them.
constexpr std::uint32_t el0t = 0, el1t = 4, el1h = 5, el2h = 9, el3t = 12, el3h = 13, masked = 0x3C0;
// Bit 25 of the syndrome, set for a 32-bit instruction. An undefined instruction has class 0, so
// this bit is its whole syndrome.
constexpr std::uint32_t longInstruction = 1u << 25;

// What an exception must leave behind. The level also selects which ELR, ESR and SPSR are read.
struct Taken {
    std::uint32_t level;
    std::uint64_t vector, returnAddress;
    std::uint32_t syndrome, saved;
};

void expectTaken(CoreStateRuvel &state, const Taken &expected, const char *rule)
{
    EXPECT_EQ(state.exceptionLevel, expected.level) << rule;
    EXPECT_EQ(state.pc, expected.vector) << rule;
    EXPECT_EQ(state.readElr(expected.level), expected.returnAddress) << rule;
    EXPECT_EQ(state.readEsr(expected.level), expected.syndrome) << rule;
    EXPECT_EQ(state.readSpsr(expected.level), expected.saved) << rule;
    // The handler runs on its level's own stack pointer with all four masks set: 0x3C5 for EL1.
    // This holds for callers that left the condition flags at zero.
    EXPECT_EQ(state.getPstateAsSpsr(), masked | expected.level << 2 | 1) << rule;
}

}

TEST(CoreStateRuvel, ResetsToTheHighestLevelAtTheResetAddress)
{
    CoreAR core;
    EXPECT_TRUE(core.state.isAArch64State());
    EXPECT_EQ(core.state.pc, CoreAR::resetAddress);
    EXPECT_EQ(core.state.getPstateAsSpsr(), masked | el3h);
    // With EL3 the core starts secure. The second core has no EL3, so it starts in EL2 and is
    // non-secure.
    EXPECT_EQ(core.state.nonSecure, 0);

    CoreAR lower([](CoreFeatures &features) { features.hasEL3 = false; });
    EXPECT_EQ(lower.state.getPstateAsSpsr(), masked | el2h);
    EXPECT_EQ(lower.state.nonSecure, 1);
}

TEST(CoreStateRuvel, SynchronousExceptionsReachTheirVector)
{
    const struct {
        const char *rule;
        std::uint32_t mode;
        void (*raise)(CoreStateRuvel &);
        // The vector is the base of the level plus 0 from the same level on SP_EL0, 0x200 from the
        // same level on its own stack pointer, or 0x400 from a lower level. Calls return to 0x4000
        // + 4, while faults and traps return to 0x4000. An SMC by an application counts as
        // undefined, so the syndrome passed to it is dropped.
        Taken taken;
    } cases[] = {
        {"SVC goes on behind itself, in EL1 for applications", el0t,
         [](CoreStateRuvel &state) { state.raiseSupervisorCall(4, 0x56000007); }, {1, 0x10400, 0x4004, 0x56000007, el0t}},
        {"SVC stays at EL2", el2h, [](CoreStateRuvel &state) { state.raiseSupervisorCall(4, 0x56000000); },
         {2, 0x20200, 0x4004, 0x56000000, el2h}},
        {"HVC from EL1 goes to EL2", el1h, [](CoreStateRuvel &state) { state.raiseHypervisorCall(4, 0x5A000000); },
         {2, 0x20400, 0x4004, 0x5A000000, el1h}},
        {"SMC goes to EL3", el1h, [](CoreStateRuvel &state) { state.raiseSecureMonitorCall(4, 0x5E000000); },
         {3, 0x30400, 0x4004, 0x5E000000, el1h}},
        {"applications have no SMC", el0t, [](CoreStateRuvel &state) { state.raiseSecureMonitorCall(4, 0x5E000000); },
         {1, 0x10400, 0x4000, longInstruction, el0t}},
        {"an undefined instruction returns to itself", el1h, [](CoreStateRuvel &state) { state.raiseUndefinedInstruction(4); },
         {1, 0x10200, 0x4000, longInstruction, el1h}},
        {"with SP_EL0 selected the first vectors are used", el1t, [](CoreStateRuvel &state) { state.raiseUndefinedInstruction(4); },
         {1, 0x10000, 0x4000, longInstruction, el1t}},
        {"EL3 keeps its own exceptions", el3t, [](CoreStateRuvel &state) { state.raiseUndefinedInstruction(4); },
         {3, 0x30000, 0x4000, longInstruction, el3t}},
        {"BRK reports its number", el1h, [](CoreStateRuvel &state) { state.raiseBreakpoint(0, 5); },
         {1, 0x10200, 0x4000, 0xF2000005, el1h}},
        {"a misaligned stack pointer of an application traps to EL1", el0t, [](CoreStateRuvel &state) { state.raiseSPAlignmentFault(); },
         {1, 0x10400, 0x4000, 0x9A000000, el0t}},
        {"a register access trapped to EL3", el1h, [](CoreStateRuvel &state) { state.raiseTrapToLevel(3, 0x62310041); },
         {3, 0x30400, 0x4000, 0x62310041, el1h}},
    };
    for (const auto &test : cases) {
        CoreAR core;
        // Different bases show in the program counter which level has taken the exception.
        for (const std::uint32_t level : {1, 2, 3})
            core.state.writeVbar(level * 0x10000, level);
        core.enter(test.mode);
        test.raise(core.state);
        expectTaken(core.state, test.taken, test.rule);
    }
}

TEST(CoreStateRuvel, InterruptsGoWhereTheyAreRoutedAndWaitWhileMasked)
{
    // Bit 1 of SCR_EL3 routes IRQs to EL3. Bit 4 of HCR_EL2, used in the table, routes them to
    // EL2.
    constexpr std::uint64_t irqToEL3 = 1u << 1;
    const struct {
        const char *rule;
        std::uint32_t mode;
        std::uint64_t scr, hcr;
        std::uint32_t level; // the level that takes the interrupt; 0: it waits
        // IRQs lie 0x80 behind the synchronous vector: 0x10000 + 0x200 + 0x80 = 0x10280 from EL1
        // itself, and 0x30000 + 0x400 + 0x80 = 0x30480 from a lower level.
        std::uint64_t vector;
    } cases[] = {
        {"EL1 takes its own", el1h, 1, 0, 1, 0x10280},
        {"but not while it masks them", el1h | masked, 1, 0, 0, 0},
        {"EL1 can't mask what EL3 takes", el1h | masked, 1 | irqToEL3, 0, 3, 0x30480},
        {"the hypervisor's come first", el1h | masked, 1, 1u << 4, 2, 0x20480},
        {"EL2 isn't interrupted for EL1", el2h, 1, 0, 0, 0},
    };
    for (const auto &test : cases) {
        CoreAR core;
        CoreStateRuvel &state = core.state;
        for (const std::uint32_t level : {1, 2, 3})
            state.writeVbar(level * 0x10000, level);
        // The row sets the whole routing, so the return is made directly below; "enter" would add
        // bits to SCR_EL3.
        state.writeScrEl3(test.scr);
        state.writeHcrEl2(test.hcr);
        state.exceptionReturnTo(0x4000, test.mode);
        // The line stays high for the rest of the case, so the second call of takePendingEvent
        // finds the interrupt still pending and must leave it waiting.
        state.inputs.drive(CoreSignal::Irq, true);
        EXPECT_EQ(state.takePendingEvent(), test.level != 0) << test.rule;
        // If the interrupt waits, the program counter must still be where the return put it.
        EXPECT_EQ(state.pc, test.level ? test.vector : 0x4000) << test.rule;
        EXPECT_FALSE(state.takePendingEvent()) << test.rule << ": the handler runs masked";
    }
}

TEST(CoreStateRuvel, AHypervisorTakesWhatItsGuestsApplicationsRaise)
{
    CoreAR core;
    core.state.writeVbar(0x20000, 2);
    // Starts from the value last written to keep the other bits. With TGE set, the call from EL0
    // skips EL1 and uses EL2's vector for lower levels, 0x20000 + 0x400.
    core.state.writeHcrEl2(core.state.hcr.written | 1u << 27); // TGE
    core.enter(el0t);
    core.state.raiseSupervisorCall(4, 0x56000000);
    expectTaken(core.state, {2, 0x20400, 0x4004, 0x56000000, el0t}, "TGE");
}

TEST(CoreStateRuvel, ReturnsToWhereTheExceptionCameFrom)
{
    CoreAR core;
    CoreStateRuvel &state = core.state;
    // Both are written while the core is in EL3, where neither is the current stack pointer.
    state.writeStackPointer(0x1000, 0);
    state.writeStackPointer(0x2000, 1);
    core.enter(el0t);
    // "sp" is the live stack pointer. It is exchanged whenever the level changes, so it now shows
    // the one of EL0.
    EXPECT_EQ(state.sp, 0x1000u);
    state.setNZCV(0x60000000);

    state.raiseSupervisorCall(4, 0x56000000);
    EXPECT_EQ(state.sp, 0x2000u);
    // The handler moves its stack pointer and clears the flags, so the checks after the return can
    // tell restored values from ones that were never touched.
    state.sp = 0x1FF0;
    state.setNZCV(0);

    state.exceptionReturn();
    EXPECT_EQ(state.pc, 0x4004u);
    EXPECT_EQ(state.sp, 0x1000u);
    // The flags are back from the SPSR. The rest is zero: EL0, with no interrupt masked.
    EXPECT_EQ(state.getPstateAsSpsr(), 0x60000000u);
    // The return has put the live value back into EL1's register, so the 16 bytes the handler used
    // aren't lost.
    EXPECT_EQ(state.readStackPointer(1), 0x1FF0u);
    EXPECT_EQ(state.nonSecure, 1);
}

TEST(CoreStateRuvel, IllegalReturnsKeepTheModeAndMarkTheState)
{
    constexpr std::uint32_t illegal = 1u << 20;
    const struct {
        const char *rule;
        // The mode the core is in, and the mode that the return asks for.
        std::uint32_t from, to;
        std::uint64_t scr, hcr;
    } cases[] = {
        {"EL0 has no stack pointer of its own", el1h, 1, 1, 0},
        {"a return can't raise the level", el1h, el2h, 1, 0},
        {"AArch32 isn't implemented", el3h, 0x13, 1, 0},
        {"there is no Secure EL2", el3h, el2h, 0, 0},
        {"with TGE there is no EL1", el2h, el1h, 1, 1u << 27},
    };
    for (const auto &test : cases) {
        CoreAR core;
        CoreStateRuvel &state = core.state;
        core.enter(test.from);
        state.writeHcrEl2(test.hcr);
        // From the other levels SCR_EL3 stays as "enter" has set it, with bit 0 on, which matches
        // their rows. Clearing that bit makes the lower levels secure, and then EL2 can't be
        // entered.
        if (test.from == el3h)
            state.writeScrEl3(test.scr);
        // The top bit stands for the N flag. An illegal return still takes over the flags and the
        // address, but it keeps the level and stack pointer and sets bit 20.
        state.exceptionReturnTo(0x5000, test.to | 0x80000000);
        EXPECT_EQ(state.getPstateAsSpsr(), 0x80000000 | illegal | test.from) << test.rule;
        EXPECT_EQ(state.pc, 0x5000u) << test.rule;
    }
}

TEST(CoreStateRuvel, RegisterWritesTakeEffectAtASynchronisationPointWhereTheCoreDelaysThem)
{
    CoreAR core([](CoreFeatures &features) { features.hasDelayedSystemRegisters = true; });
    core.state.writeCptrEl3(1u << 10);
    // Software reads back what it wrote at once, even though the core still works with the old
    // value in "applied".
    EXPECT_EQ(core.state.readCptrEl3(), 1u << 10);
    EXPECT_EQ(core.state.cptrEL3.applied, 0u);
    core.state.applyLateWrites();
    EXPECT_EQ(core.state.cptrEL3.applied, 1u << 10);
}

// Writes of CPACR_EL1 take effect at once on most cores, and at the next synchronisation point on those that delay them.
TEST(CoreStateRuvel, CpacrCountsAtOnceUnlessTheCoreDelaysWrites)
{
    CoreAR usual, delayed([](CoreFeatures &features) { features.hasDelayedSystemRegisters = true; });
    for (CoreStateRuvel *state : {&usual.state, &delayed.state}) {
        state->writeCpacr(0x00300000);
        EXPECT_EQ(state->readCpacr(), 0x00300000u);
        // Both cores read back the same value, so the delay shows only in the effective copy. On
        // the usual core applyLateWrites has nothing left to change.
        EXPECT_EQ(state->cpacrEffective, state == &usual.state ? 0x00300000u : 0);
        state->applyLateWrites();
        EXPECT_EQ(state->cpacrEffective, 0x00300000u);
    }
}

TEST(CoreStateRuvel, FloatingPointTrapsGoToTheLevelThatDeniesTheAccess)
{
    const struct {
        const char *rule;
        // Bits 20 and 21 of CPACR_EL1: 0 denies EL0 and EL1, 1 denies EL0 alone, 3 allows both.
        // The rows for EL2 and EL3 use 3, so that EL1 doesn't claim the trap first. Bit 10 of the
        // CPTR registers denies the access.
        std::uint32_t mode, cpacr, cptrEl2, cptrEl3;
        std::uint32_t level; // the level that takes the trap; 0: there is none
    } cases[] = {
        {"CPACR_EL1 denies EL1", el1h, 0, 0, 0, 1},
        {"CPACR_EL1 denies only EL0", el1h, 1u << 20, 0, 0, 0},
        {"CPACR_EL1 denies only EL0", el0t, 1u << 20, 0, 0, 1},
        {"CPTR_EL2 denies the guests", el1h, 3u << 20, 1u << 10, 0, 2},
        {"CPTR_EL3 denies everybody", el2h, 3u << 20, 0, 1u << 10, 3},
        {"CPACR_EL1 doesn't concern EL3", el3h, 0, 0, 0, 0},
    };
    for (const auto &test : cases) {
        CoreAR core([](CoreFeatures &features) { features.floatingPointVersion = 5; });
        CoreStateRuvel &state = core.state;
        // Written from EL3, before the core goes to the mode of the case.
        state.writeCpacr(test.cpacr);
        state.writeCptrEl2(test.cptrEl2);
        state.writeCptrEl3(test.cptrEl3);
        core.enter(test.mode);
        // The word collects the reasons that apply at the current level. Zero means that
        // floating-point code may run.
        EXPECT_EQ((state.fpAccessTrapWord & CoreStateRuvel::floatingPointReasons) != 0, test.level != 0) << test.rule;
        if (!test.level)
            continue;
        // The caller gives no level: the core finds it from the same registers.
        state.raiseFPAccessTrap(4, CoreStateRuvel::floatingPointReasons, 0);
        EXPECT_EQ(state.exceptionLevel, test.level) << test.rule;
        // Class 7 in the top six bits, bit 25 for a 32-bit instruction, and a valid condition
        // field of 14: 0x1C000000 + 0x02000000 + 0x01E00000.
        EXPECT_EQ(state.readEsr(test.level), 0x1FE00000u) << test.rule;
    }
}

// In AArch32, S0 to S3 are the quarters of V0; in AArch64, each S register is the lowest quarter of a V register of its own. Callers can
// ask for either, whatever state the core is in.
TEST(CoreStateRuvel, FloatingPointRegistersLieAsTheExecutionStateHasThem)
{
    using enum CoreStateRuvel::RegisterLayout;
    CoreAR core;
    CoreStateRuvel &state = core.state;
    // Four D registers of AArch32 fill V0 and V1 with ones, so that both kept and cleared parts
    // show below.
    for (unsigned number = 0; number < 4; ++number)
        state.writeDRegister(number, ~0ull, AArch32);

    state.writeSRegister(3, 0x3F800000, AArch32); // the last quarter of V0
    // D1 is the upper half of V0. S3 is the upper word of it, and the lower word must keep its
    // ones.
    EXPECT_EQ(state.readDRegister(1, AArch32), 0x3F800000FFFFFFFFu);
    // Without a layout the current state counts, here AArch64: S1 is the lowest quarter of V1, and
    // the write clears the rest of that register.
    state.writeSRegister(1, 0x40000000);
    EXPECT_EQ(state.readDRegister(1), 0x40000000u);
    EXPECT_EQ(state.readDRegister(3, AArch32), 0u) << "the upper half of V1 is cleared";
}

TEST(CoreStateRuvel, WaitsOnlyWhileThereIsNothingToDo)
{
    // Names for what executeWFI and executeWFE return.
    enum Outcome : std::uint32_t { Waits, Complete, Trapped };
    constexpr std::uint64_t untrapped = 5u << 16; // SCTLR_EL1.nTWI and nTWE
    CoreAR core;
    CoreStateRuvel &state = core.state;
    // Must allow both instructions before the core enters EL0, or they would trap to EL1 instead
    // of waiting.
    state.writeSctlrOfLevel(untrapped, 1);
    core.enter(el0t | masked);
    state.clearEventRegister(); // the exception return in "enter" has set the event register

    state.inputs.drive(CoreSignal::Irq, true);
    EXPECT_EQ(state.executeWFI(), Complete) << "an interrupt ends the wait even while it is masked";
    state.inputs.drive(CoreSignal::Irq, false);
    EXPECT_EQ(state.executeWFI(), Waits);
    EXPECT_EQ(state.getRunState(), CoreRunState::StandbyWfi);
    state.inputs.drive(CoreSignal::Irq, true);
    // The interrupt is masked and isn't taken, but it still brings the core out of standby.
    EXPECT_TRUE(state.runUntilStop());
    EXPECT_EQ(state.getRunState(), CoreRunState::Running);

    state.clearEventRegister();
    // The first WFE consumes this event and goes on. The second finds the register empty and
    // waits.
    state.setLocalEvent();
    EXPECT_EQ(state.executeWFE(), Complete);
    EXPECT_EQ(state.executeWFE(), Waits) << "the event is used up";

    state.setRunState(CoreRunState::Running);
    // With both bits clear, a WFE that would have to wait traps instead. The event register is
    // still empty here, so it can't simply complete.
    state.writeSctlrOfLevel(0, 1);
    EXPECT_EQ(state.executeWFE(), Trapped);
}
