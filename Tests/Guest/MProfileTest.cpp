// Tests programs of the M profile: exceptions, interrupts, the system timer, memory protection, sleep, and bits that can be accessed as
// words.

#include "EnvironmentSetting.h"
#include "Framework/ClockSignal.h"
#include "Framework/Component.h"
#include "Framework/FrequencyMultiplier.h"
#include "Guest/MProfileProgram.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

constexpr std::uint32_t space = MProfileProgram::systemControl;
constexpr std::uint32_t interruptControl = space + 0xD04, resetControl = space + 0xD0C, systemControl = space + 0xD10, configuration = space + 0xD14,
                        hardFaultStatus = space + 0xD2C, setEnable = space + 0x100, setPending = space + 0x200, priorities = space + 0x400,
                        tickControl = space + 0x10, tickReload = space + 0x14, tickCurrent = space + 0x18,
                        mpuControl = space + 0xD94, mpuRegionBase = space + 0xD9C, mpuRegionSize = space + 0xDA0;
constexpr std::uint32_t variable = 0x9000, handlerCode = 0x600, otherHandlerCode = 0x700;
constexpr unsigned psp = 9, basepri = 17, control = 20;
constexpr unsigned hardFault = 3, memManage = 4, busFault = 5, usageFault = 6, svCall = 11, pendSv = 14, sysTick = 15, interrupt0 = 16;
constexpr std::uint32_t pendPendSv = 1 << 28;

}

TEST(MProfile, RunsOnEachModel)
{
    MProfileProgram program;
    program.code({0x2020, 0x4901, 0xBEAB, 0xE7FE}); // movs r0, #0x20; ldr r1, [pc, #4]; bkpt 0xab; b .
    program.data(program.here(), 0x8000);
    program.data(0x8000, 0x20026);
    program.data(0x8004, 42);
    for (const char *model : {"QOR_Pravo-Odmar", "QOR_Pravo-Opsel", "QOR_Pravo-Orvik", "QOR_Pravo-Oskel", "QOR_Pravo-Ovrat", "QOR_Prusk", "QOR_Puvel",
                              "QOR_Pravo-Padwin", "QOR_Pravo-Pelko"})
        EXPECT_EQ(program.run(model), "42") << model;
}

// The handler sees the frame of its caller, on the stack that the caller used, and changes R0 in it.
TEST(MProfile, SavesRegistersForHandlers)
{
    for (const bool usesProcessStack : {false, true}) {
        MProfileProgram program;
        program.handler(svCall, handlerCode, [&] {
            program.mrs(0, usesProcessStack ? psp : 8);
            program.code({0x6801, 0x3101, 0x6001}); // ldr r1, [r0]; adds r1, #1; str r1, [r0]
            program.code({0x4671, 0x6041});         // mov r1, lr; str r1, [r0, #4]
            program.returnToCaller();
        });
        if (usesProcessStack) {
            program.mov(0, 0x18004); // not aligned to 8
            program.msr(psp, 0);
            program.mov(0, 2);
            program.msr(control, 0);
        }
        program.mov(0, 16);
        program.svc();
        program.code({0xB2C9, 0x1840, 0x4669});     // uxtb r1, r1; adds r0, r0, r1; mov r1, sp
        program.code({0xB2C9, 0x1840});
        program.exit(0);
        const unsigned returnCode = usesProcessStack ? 0xFD : 0xF9, stack = usesProcessStack ? 4 : 0;
        EXPECT_EQ(program.run(), std::to_string((17 + returnCode + stack) & 0xFF));
    }
}

TEST(MProfile, WakesForTheSystemTick)
{
    MProfileProgram program;
    program.handler(sysTick, handlerCode, [&] {
        program.count(variable);
        program.returnToCaller();
    });
    program.write(tickReload, 9'999);
    program.write(tickCurrent, 0);
    program.write(tickControl, 7);
    const std::uint32_t loop = program.here();
    program.wfi();
    program.read(0, variable);
    program.code({0x2805}); // cmp r0, #5
    program.branchIf(MProfileProgram::NotEqual, loop);
    program.exit(0);
    EXPECT_EQ(program.run(), "5");
}

// While the program works, and also after the platform has changed the clock
TEST(MProfile, IsInterruptedByEachSystemTick)
{
    MProfileProgram program;
    program.handler(sysTick, handlerCode, [&] {
        program.count(variable);
        program.returnToCaller();
    });
    program.write(tickReload, 9'999);
    program.write(tickControl, 7);
    program.code({0xE7FE}); // b .
    for (const char *const withoutAnnotation : {"1", "0"}) {
        const EnvironmentSetting annotation("KORVEX_DISABLE_TA", withoutAnnotation);
        host::Machine machine("QOR_Pravo-Orvik", {});
        program.loadInto(machine);
        machine.run(105'000);
        dynamic_cast<kq::FrequencyMultiplier &>(*dynamic_cast<kq::ClockSignal &>(machine.getModel().findPort("clk_in")).getClock()).setRatio(4e7);
        machine.run(100'000);
        std::uint32_t ticks = 0;
        machine.read(variable, &ticks, sizeof ticks);
        EXPECT_EQ(ticks, 20u) << withoutAnnotation;
    }
}

// Also within and behind an IT block that goes on in the next page of translated code, which ends a block at other times.
TEST(MProfile, IsInterruptedAtTheSamePlacesWhereverARunStops)
{
    constexpr std::uint32_t loop = 0x1BE0, atEndOfPage = 0x1BFC;
    constexpr std::uint16_t nop = 0xBF00;
    const struct {
        const char *name;
        std::initializer_list<std::uint16_t> code;
    } ends[] = {{"no branch", {nop}}, {"branch", {0xE000}}, {"call", {0xF000, 0xF801}}}; // these two skip a halfword
    for (const auto &end : ends) {
        MProfileProgram program;
        program.handler(sysTick, handlerCode, [&] {
            program.code({0x9806, 0xEB04, 0x0484, 0x1824}); // ldr r0, [sp, #24], the place; add r4, r4, r4, lsl #2; adds r4, r0
            program.returnToCaller();
        });
        program.write(tickReload, 45);
        program.write(tickControl, 7);
        program.mov(5, 100);
        program.branchTo(loop | 1);
        program.at(loop);
        program.code({0x2100, 0x2900}); // movs r1, #0; cmp r1, #0
        while (program.here() < atEndOfPage)
            program.code({nop});
        program.code({0xBF01, nop, nop, nop}); // itttt eq
        program.code(end.code);
        program.code({nop, nop, nop, nop, nop, nop, 0x3D01}); // ...; subs r5, #1
        program.branchIf(MProfileProgram::NotEqual, loop);
        program.exit(4);
        const std::string expected = program.run();
        for (const std::uint64_t piece : {1, 3, 7}) {
            host::Machine machine("QOR_Pravo-Orvik", {});
            program.loadInto(machine);
            host::Machine::Result result;
            do
                result = machine.run(piece);
            while (result.end == host::Machine::Result::LimitReached);
            EXPECT_EQ(MProfileProgram::outcome(result), expected) << end.name << ", stopped each " << piece;
        }
    }
}

TEST(MProfile, TicksThatComeWhileOneIsPendingArePartOfIt)
{
    constexpr std::uint32_t interruptControl = 0xE000ED04, clearTick = 1 << 25;
    MProfileProgram program;
    const auto wait = [&](unsigned instructions) {
        while (instructions--)
            program.code({0xBF00});
    };
    program.code({0xB672}); // cpsid i
    program.write(tickReload, 299);
    program.write(tickControl, 7);
    wait(700);
    program.write(interruptControl, clearTick);
    program.read(4, interruptControl);
    wait(300);
    program.read(5, interruptControl);
    program.code({0x0EA4, 0x0EAD, 0x0064, 0x1960}); // lsrs r4, r4, #26; lsrs r5, r5, #26; lsls r4, r4, #1; adds r0, r4, r5
    program.exit(0);
    EXPECT_EQ(program.run(), "1") << "pending again, but not before the next tick";
}

// The wait is conditional, and the instruction after it has the opposite condition.
TEST(MProfile, WaitsWithinItBlocks)
{
    for (const std::uint16_t wait : {0xBF30, 0xBF20}) { // wfi, wfe
        MProfileProgram program;
        program.handler(sysTick, handlerCode, [&] { program.returnToCaller(); });
        program.write(tickReload, 9'999);
        program.write(tickControl, 7);
        program.code({0x2000, 0x2800, 0xBF0C, wait, 0x3001, 0x3002}); // movs r0, #0; cmp r0, #0; ite eq; wait; addne r0, #1; adds r0, #2
        program.exit(0);
        EXPECT_EQ(program.run(), "2") << wait;
    }
}

TEST(MProfile, CountsTicksWhileTheProgramLooks)
{
    MProfileProgram program;
    program.write(tickReload, 0xFFFFFF);
    program.write(tickCurrent, 0);
    program.write(tickControl, 5);
    program.read(0, tickCurrent);
    for (int i = 0; i < 50; ++i)
        program.code({0xBF00});
    program.read(1, tickCurrent);
    program.code({0x1A40, 0x2832, 0xBFAC, 0x2001, 0x2000}); // subs r0, r0, r1; cmp r0, #50; ite ge; mov
    program.exit(0);
    EXPECT_EQ(program.run(), "1");
}

// Also when software hasn't read the timer for several periods
TEST(MProfile, ATickKeepsItsLengthWhenThePeriodChanges)
{
    constexpr std::uint32_t period = 100;
    for (const char *const model : {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko"}) {
        MProfileProgram program;
        program.write(tickReload, period - 1);
        program.write(tickCurrent, 0);
        program.write(tickControl, 5);
        program.mov(0, 1000);
        program.code({0x3801, 0xD1FD}); // subs r0, #1; bne
        program.write(tickReload, 7000 - 1);
        program.read(0, tickCurrent);
        program.mov(1, period);
        program.code({0x4288, 0xBF34, 0x2001, 0x2000}); // cmp r0, r1; ite lo; movlo r0, #1; movhs r0, #0
        program.exit(0);
        EXPECT_EQ(program.run(model), "1") << model;
    }
}

// A more urgent interrupt comes in between; the order of what the handlers note shows it.
TEST(MProfile, TakesInterruptsByPriority)
{
    constexpr std::uint32_t log = 0x9100;
    const auto note = [](MProfileProgram &program, std::uint32_t digit) {
        program.read(7, log);
        program.mov(5, 3);
        program.code({0x437D, static_cast<std::uint16_t>(0x3500 | digit), 0x6035}); // muls r5, r7, r5; adds r5, #digit; str r5, [r6]
    };
    MProfileProgram program;
    program.handler(interrupt0, handlerCode, [&] {
        note(program, 1);
        program.write(setPending, 2);
        program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
        note(program, 1);
        program.returnToCaller();
    });
    program.handler(interrupt0 + 1, otherHandlerCode, [&] {
        note(program, 2);
        program.returnToCaller();
    });
    program.write(setEnable, 3);
    // Interrupt 0 has 0x40. Interrupt 1 is more urgent, as urgent, or masked by BASEPRI.
    struct {
        std::uint32_t other, mask;
        const char *expected;
    } const cases[] = {{0x20, 0, "16"}, {0x40, 0, "14"}, {0x60, 0x60, "4"}};
    for (const auto &[other, mask, expected] : cases) {
        MProfileProgram copy = program;
        copy.write(priorities, 0x40 | other << 8);
        copy.mov(0, mask);
        copy.msr(basepri, 0);
        copy.write(setPending, 1);
        copy.read(0, log);
        copy.exit(0);
        EXPECT_EQ(copy.run(), expected) << other;
    }
}

// The handler of SysTick gives PendSV, which it has interrupted, the higher priority, and masks faults.
TEST(MProfile, AReturnEndsTheHandlersOwnExceptionAndUnmasksFaults)
{
    constexpr unsigned pendSv = 14, sysTick = 15, faultmask = 19;
    constexpr std::uint32_t interruptControl = MProfileProgram::systemControl + 0xD04, priorities = MProfileProgram::systemControl + 0xD20;
    for (const char *const model : {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko"}) {
        MProfileProgram program;
        program.handler(sysTick, 0x600, [&] {
            program.write(priorities, 0xE0u << 24);
            program.mov(0, 1);
            program.msr(faultmask, 0);
            program.returnToCaller();
        });
        program.handler(pendSv, 0x700, [&] {
            program.write(interruptControl, 1 << 26);
            program.code({0xF3BF, 0x8F6F}); // isb
            program.read(0, MProfileProgram::handlerControl);
            program.mrs(1, faultmask);
            program.code({0x0A80, 0x1840}); // lsrs r0, #10; adds r0, r0, r1
            program.exit(0);
        });
        program.write(priorities, 0xE0 << 16);
        program.write(interruptControl, 1 << 28);
        program.code({0xF3BF, 0x8F6F, 0xE7FE}); // isb; b to itself
        EXPECT_EQ(program.run(model), "1") << model << ": PendSV is active, SysTick isn't, and FAULTMASK is 0";
    }
}

TEST(MProfile, MasksAndUnmasksInterrupts)
{
    MProfileProgram program;
    program.handler(pendSv, handlerCode, [&] {
        program.count(variable);
        program.returnToCaller();
    });
    program.code({0xB672}); // cpsid i
    program.write(interruptControl, pendPendSv);
    program.read(4, variable);
    program.code({0xB662}); // cpsie i
    program.read(5, variable);
    program.code({0x00A4, 0x1928}); // lsls r4, #2; adds r0, r5, r4
    program.exit(0);
    EXPECT_EQ(program.run(), "1");
}

// Each fault is taken by its own handler, and as a HardFault. The exit code is the byte of CFSR that has the cause.
TEST(MProfile, TellsTheCauseOfFaults)
{
    using Write = void (*)(MProfileProgram &);
    const struct {
        const char *name;
        unsigned exception, byte;
        std::uint32_t cause;
        Write write;
    } cases[] = {
        {"undefined instruction", usageFault, 2, 0x01, [](MProfileProgram &p) { p.code({0xDE00}); }},
        {"coprocessor", usageFault, 2, 0x08, [](MProfileProgram &p) { p.code({0xEE00, 0x0A00}); }},
        {"other instruction set", usageFault, 2, 0x02, [](MProfileProgram &p) { p.branchTo(0); }},
        {"division by zero", usageFault, 3, 0x02,
         [](MProfileProgram &p) {
             p.write(configuration, 0x210);
             p.code({0x2000, 0xFB91, 0xF1F0}); // sdiv r1, r1, r0
         }},
        {"unaligned access", usageFault, 3, 0x01,
         [](MProfileProgram &p) {
             p.write(configuration, 0x208);
             p.code({0x2101, 0x6808}); // ldr r0, [r1]
         }},
        {"unaligned access to several words", usageFault, 3, 0x01, [](MProfileProgram &p) { p.code({0x2101, 0xC90C}); }}, // ldm r1!, {r2, r3}
        {"bus", busFault, 1, 0x82, [](MProfileProgram &p) { p.read(0, 0x60000000); }},
        {"execution from a device", memManage, 0, 0x01, [](MProfileProgram &p) { p.branchTo(0x40000001); }},
        {"another instruction set in a device", memManage, 0, 0x01, [](MProfileProgram &p) { p.branchTo(0x40000000); }},
        {"another instruction set where nothing is", busFault, 1, 0x01, [](MProfileProgram &p) { p.branchTo(0x70000000); }},
    };
    for (const auto &test : cases) {
        for (const bool enabled : {true, false}) {
            MProfileProgram program;
            program.handler(enabled ? test.exception : hardFault, handlerCode, [&] { program.exitWithCause(test.byte); });
            if (enabled)
                program.write(MProfileProgram::handlerControl, 7 << 16);
            test.write(program);
            EXPECT_EQ(program.run(), std::to_string(test.cause)) << test.name;
        }
    }
}

TEST(MProfile, TakesTheStackPointerOnlyWhereInstructionsAllowIt)
{
    const struct {
        const char *instruction;
        std::initializer_list<std::uint16_t> code;
        bool isAllowed = false;
    } cases[] = {
        {"and sp, r0, r1", {0xEA00, 0x0D01}}, {"sub r0, r0, sp", {0xEBA0, 0x000D}}, {"mov sp, #16", {0xF04F, 0x0D10}},
        {"uxtab r0, sp, r1", {0xFA5D, 0xF081}}, {"bfi r0, sp, #0, #8", {0xF36D, 0x0007}}, {"ldrb sp, [r1]", {0xF891, 0xD000}},
        {"ldr r0, [r1, sp]", {0xF851, 0x000D}}, {"ldrd r0, sp, [r1]", {0xE9D1, 0x0D00}}, {"tbb [r1, sp]", {0xE8D1, 0xF00D}},
        {"ldrexb sp, [r1]", {0xE8D1, 0xDF4F}}, {"strexb r2, sp, [r1]", {0xE8C1, 0xDF42}},
        {"mrs sp, primask", {0xF3EF, 0x8D10}}, {"vmov sp, s0", {0xEE10, 0xDA10}}, {"vmov r0, sp, d0", {0xEC5D, 0x0B10}},

        {"add.w sp, sp, #8", {0xF10D, 0x0D08}, true}, {"subs.w r0, sp, #8", {0xF1BD, 0x0008}, true}, {"subw r0, sp, #8", {0xF2AD, 0x0008}, true},
        {"add.w r0, sp, r1, lsl #2", {0xEB0D, 0x0081}, true}, {"sub.w sp, sp, r0", {0xEBAD, 0x0D00}, true}, {"add sp, r0", {0x4485}, true},
        {"cmp.w sp, #8", {0xF1BD, 0x0F08}, true}, {"cmp.w sp, r1", {0xEBBD, 0x0F01}, true}, {"cmp r1, sp", {0x4569}, true},
        {"mov.w sp, r1", {0xEA4F, 0x0D01}, true}, {"mov.w r0, sp", {0xEA4F, 0x000D}, true}, {"ldr sp, [r1], #4", {0xF851, 0xDB04}, true},
        {"ldr sp, [r1, r0]", {0xF851, 0xD000}, true}, {"str sp, [r1, #4]", {0xF8C1, 0xD004}, true}, {"strd r0, r1, [sp, #-8]!", {0xE96D, 0x0102}, true},
        {"ldrb r0, [sp, r0]", {0xF81D, 0x0000}, true}, {"ldrex r0, [sp]", {0xE85D, 0x0F00}, true}, {"ldrexb r0, [sp]", {0xE8DD, 0x0F4F}, true},
        {"pld [sp]", {0xF89D, 0xF000}, true},
    };
    for (const auto &[instruction, code, isAllowed] : cases) {
        MProfileProgram program;
        program.handler(usageFault, handlerCode, [&] { program.exitWithCause(2); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(MProfileProgram::systemControl + 0xD88, 15 << 20); // CPACR
        program.mov(0, 0);
        program.mov(1, 0x9000);
        program.code(code);
        program.mov(0, 0);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Ovrat"), isAllowed ? "0" : "1") << instruction;
    }
}

// With CCR.BFHFNMIGN, code that masks faults can read addresses to find out whether something is there.
TEST(MProfile, ProbesAddresses)
{
    for (const char *model : {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko"}) {
        MProfileProgram program;
        program.write(configuration, 0x300);
        program.code({0xB671}); // cpsid f
        program.mov(0, 5);
        program.read(1, 0x60000000);
        program.code({0xF8D6, 0x2000, 0x3001}); // ldr.w r2, [r6]; adds r0, #1
        program.read(1, MProfileProgram::faultStatus);
        program.code({0x0A09, 0x1840}); // lsrs r1, #8; adds r0, r0, r1
        program.exit(0);
        EXPECT_EQ(program.run(model), "136") << model << ": 6 and the valid address of a precise error";
    }
}

// Some models learn of a refused write while the instruction runs, others later.
TEST(MProfile, ReportsRefusedWrites)
{
    const struct {
        const char *model;
        std::uint32_t address, cause;
    } cases[] = {
        {"QOR_Pravo-Orvik", 0x60000000, 4},
        {"QOR_Pravo-Pelko", 0x60000000, 0x82},
    };
    for (const auto &[model, address, cause] : cases) {
        MProfileProgram program;
        program.handler(busFault, handlerCode, [&] { program.exitWithCause(1); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(address, 0);
        program.code({0xF3BF, 0x8F4F, 0xBF00}); // dsb; nop
        EXPECT_EQ(program.run(model), std::to_string(cause)) << model;
    }
}

TEST(MProfile, LocksUpWhenAFaultHandlerFails)
{
    MProfileProgram program;
    program.handler(hardFault, handlerCode, [&] { program.code({0xDE00}); });
    program.code({0xDE00});
    EXPECT_NE(program.run().find("locked up"), std::string::npos);
}

// Unprivileged code may read a region of 32 bytes, not write it, and has no access beyond it.
TEST(MProfile, ProtectsMemory)
{
    constexpr std::uint32_t buffer = 0x9800, enable = 1, everything = 31 << 1, smallest = 4 << 1;
    constexpr std::uint32_t forAll = 3 << 24, privilegedOnly = 1 << 24, readable = 2 << 24, normal = 1 << 17;
    struct {
        std::uint32_t address;
        bool isStore;
        const char *expected;
    } const cases[] = {
        {buffer, false, "77"}, {buffer + 28, false, "77"}, {buffer, true, "130"}, {buffer + 32, false, "130"}, {buffer - 4, false, "130"},
    };
    for (const auto &[address, isStore, expected] : cases) {
        MProfileProgram program;
        const std::uint32_t regions[][2] = {
            {0, everything | enable | privilegedOnly | normal},
            {0, 12 << 1 | enable | forAll | normal},          // code, and the block of exit()
            {0x8000, smallest | enable | forAll | normal},
            {buffer, smallest | enable | readable | normal},
            {MProfileProgram::stackTop - 0x1000, 11 << 1 | enable | forAll | normal},
        };
        for (std::uint32_t i = 0; i < std::size(regions); ++i) {
            program.write(mpuRegionBase, regions[i][0] | 1 << 4 | i);
            program.write(mpuRegionSize, regions[i][1]);
        }
        program.write(mpuControl, enable);
        program.exitAfterAccess(address, isStore);
        EXPECT_EQ(program.run(), expected) << address;
    }
}

TEST(MProfile, KeepsUnprivilegedCodeFromControlRegisters)
{
    MProfileProgram program;
    program.handler(hardFault, handlerCode, [&] {
        program.read(0, hardFaultStatus);
        program.code({0x0F80}); // lsrs r0, #30
        program.exit(0);
    });
    program.mov(0, 1);
    program.msr(control, 0);
    program.read(0, interruptControl);
    program.exit(1);
    EXPECT_EQ(program.run(), "1");
}

TEST(MProfile, ResetsTheSystem)
{
    MProfileProgram program;
    constexpr std::uint32_t end = MProfileProgram::codeStart + 0x80;
    program.count(variable);
    program.read(0, variable);
    program.code({0x2803}); // cmp r0, #3
    program.branchIf(MProfileProgram::Equal, end);
    program.write(resetControl, 0x05FA0004);
    program.code({0xE7FE}); // b .
    program.at(end);
    program.exit(0);
    EXPECT_EQ(program.run(), "3");
}

// Nothing but interrupts runs: the core sleeps instead of returning to the program.
TEST(MProfile, SleepsOnExit)
{
    MProfileProgram program;
    program.handler(sysTick, handlerCode, [&] {
        program.count(variable);
        program.code({0x2F04, 0xD100, 0xE000, 0x4770}); // cmp r7, #4; bne .+4; b .+4; bx lr
        program.write(systemControl, 0);
        program.returnToCaller();
    });
    program.write(systemControl, 2);
    program.write(tickReload, 999);
    program.write(tickControl, 7);
    program.wfi();
    program.read(0, variable);
    program.exit(0);
    EXPECT_EQ(program.run(), "4");
}

// An interrupt that PRIMASK holds back would end the sleep at once, so the core returns instead.
TEST(MProfile, ReturnsInsteadOfSleepingOverAMaskedInterrupt)
{
    MProfileProgram program;
    program.handler(svCall, handlerCode, [&] {
        program.code({0xB672}); // cpsid i
        program.write(setEnable, 1);
        program.write(setPending, 1);
        program.returnToCaller();
    });
    program.write(systemControl, 2);
    program.svc();
    program.mov(0, 5);
    program.exit(0);
    EXPECT_EQ(program.run(), "5");
}

// An interrupt that PRIMASK holds back wakes the core, one that BASEPRI holds back doesn't.
TEST(MProfile, SleepsOverInterruptsOfLowPriority)
{
    constexpr unsigned primask = 16, basepri = 17;
    for (const unsigned mask : {primask, basepri}) {
        MProfileProgram program;
        program.mov(0, 0x41);
        program.msr(mask, 0);
        program.write(priorities, 0x80);
        program.write(setEnable, 1);
        program.write(setPending, 1);
        program.wfi();
        program.mov(0, 5);
        program.exit(0);
        EXPECT_EQ(program.run() == "5", mask == primask);
    }
}

TEST(MProfile, KeepsTheStackPointerAligned)
{
    MProfileProgram program;
    program.data(variable, 0x18007);
    program.mov(1, 0x18003);
    program.code({0x468D, 0x4668, 0xB401}); // mov sp, r1; mov r0, sp; push {r0}
    program.mov(1, variable);
    program.code({0xF8D1, 0xD000, 0x4669}); // ldr.w sp, [r1]; mov r1, sp
    program.code({0x1840, 0x3003, 0x4485, 0x4669, 0x1840}); // adds r0, r0, r1; adds r0, #3; add sp, r0; mov r1, sp; adds r0, r0, r1
    program.exit(0);
    EXPECT_EQ(program.run(), "15") << "0 + 4 + 3, and the stack pointer at 4 + 7, but for the lowest bits";
}

// Compilers put small functions on the stack, and call them without any barrier.
TEST(MProfile, RunsCodeThatItHasJustWritten)
{
    constexpr std::uint32_t function = 0x9010, times = 8;
    MProfileProgram program;
    program.mov(4, function | 1);
    program.mov(5, 0);
    for (std::uint32_t i = 1; i <= times; ++i) {
        program.write(function, 0x47702000 | i); // movs r0, #i; bx lr
        program.code({0x47A0, 0x182D});          // blx r4; adds r5, r5, r0
    }
    program.exit(5);
    EXPECT_EQ(program.run(), std::to_string(times * (times + 1) / 2));
}

// In other profiles, instructions that write the PC and flags return from an exception. Here they only branch.
TEST(MProfile, BranchesToResultsWhoseFlagsAreWanted)
{
    constexpr std::uint32_t target = 0x600;
    MProfileProgram program;
    program.mov(3, target | 1);
    program.mov(4, 1);
    program.code({0xEA53, 0x0F03}); // orrs.w pc, r3, r3
    program.exit(4);
    program.at(target);
    program.mov(4, 2);
    program.exit(4);
    EXPECT_EQ(program.run("QOR_Pravo-Orvik"), "2");
}

TEST(MProfile, MovesTheStackPointerFar)
{
    MProfileProgram program;
    program.code({0xF2AD, 0x4D14, 0xF20D, 0x4D1B, 0x4668, 0xF5A0, 0x3000}); // subw sp, sp, #1044; addw sp, sp, #1051; mov r0, sp; sub.w r0, r0, #131072
    program.exit(0);
    for (const char *const model : {"QOR_Pravo-Orvik", "QOR_Pravo-Ovrat", "QOR_Pravo-Pindro", "QOR_Lobrin"})
        EXPECT_EQ(program.run(model), "4") << model;
}

// The second word comes from behind the first, and not from where that points.
TEST(MProfile, LoadsPairsIntoTheirOwnBase)
{
    constexpr std::uint32_t nowhere = 0xF2345678;
    MProfileProgram program;
    program.data(variable, nowhere);
    program.data(variable + 4, 7);
    program.mov(3, 3);
    const std::uint32_t again = program.here();
    program.mov(2, variable);
    program.code({0xE9D2, 0x2200, 0x3B01}); // ldrd r2, r2, [r2]; subs r3, #1
    program.branchIf(MProfileProgram::NotEqual, again);
    program.exit(2);
    EXPECT_EQ(program.run("QOR_Pravo-Orvik"), "7");
}

// Each word of the bit band's alias sets and reads a single bit of SRAM, where this program also has its stack.
TEST(MProfile, ReachesBitsAsWords)
{
    constexpr std::uint32_t word = 0x20000010, alias = 0x22000000 + 0x10 * 32;
    for (const bool isBigEndian : {false, true}) {
        MProfileProgram program;
        if (isBigEndian) {
            program.data(0, __builtin_bswap32(MProfileProgram::stackTop));
            program.data(4, __builtin_bswap32(MProfileProgram::codeStart | 1));
        }
        program.write(word, 0x81);
        program.write(alias + 1 * 4, 1);
        program.write(alias + 7 * 4, 0xFE);
        program.read(0, word);
        program.read(1, alias + 0 * 4);
        program.code({0x0109, 0x1840, 0x7871, 0x1840}); // lsls r1, #4; adds r0, r0, r1; ldrb r1, [r6, #1]; adds r0, r0, r1
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Orvik", {{"BIGENDINIT", isBigEndian ? "1" : "0"}}), "19") << isBigEndian;
    }
}

// The word with the bit may be in a coupled memory or in the data cache.
TEST(MProfile, ReachesBitsOfItsOwnMemories)
{
    constexpr std::uint32_t word = 0x20002000, alias = 0x22000000 + 0x2000 * 32, caches = 3 << 16;
    for (const char *const owner : {"dtcm_enable", "dcache-state_modelled"}) {
        MProfileProgram program;
        program.write(configuration, caches);
        program.write(word, 0x80);
        program.write(alias, 1);
        program.read(0, word);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"SECEXT", "0"}, {"BB_PRESENT", "1"}, {owner, "1"}}), std::to_string(0x81)) << owner;
    }
}

// The machine is saved in a handler on the process stack, with the timer running and another exception pending.
TEST(MProfile, GoesOnFromACheckpoint)
{
    MProfileProgram program;
    program.handler(svCall, handlerCode, [&] {
        program.write(interruptControl, pendPendSv);
        for (int i = 0; i < 200; ++i)
            program.code({0x3001}); // adds r0, #1
        program.mrs(1, psp);
        program.store(0, 1);
        program.returnToCaller();
    });
    program.handler(pendSv, 0x1000, [&] {
        program.count(variable);
        program.returnToCaller();
    });
    program.mov(0, 0x18000);
    program.msr(psp, 0);
    program.mov(0, 2);
    program.msr(control, 0);
    program.write(tickReload, 99);
    program.write(tickControl, 5);
    program.mov(0, 5);
    program.svc();
    program.read(1, variable);
    program.code({0x1840}); // adds r0, r0, r1
    program.exit(0);

    EXPECT_EQ(program.runAcrossCheckpoint("QOR_Pravo-Orvik", 100), "206");
}
