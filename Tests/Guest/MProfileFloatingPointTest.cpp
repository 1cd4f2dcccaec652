// Tests floating point in programs of the M profile, mainly how exceptions save and restore its registers.

#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Framework/Component.h"
#include "Framework/ValuePort.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

#include <set>
#include <utility>
#include <vector>

namespace {

constexpr const char *single = "QOR_Pravo-Oskel", *withDouble = "QOR_Pravo-Ovrat", *version8 = "QOR_Pravo-Pelko";
constexpr const char *models[] = {single, withDouble, version8};
constexpr std::uint32_t space = MProfileProgram::systemControl;
constexpr std::uint32_t systemHandlers = space + 0xD1C, coprocessorAccess = space + 0xD88, contextControl = space + 0xF34,
                        contextAddress = space + 0xF38, defaultStatus = space + 0xF3C, setEnable = space + 0x100, setPending = space + 0x200;
constexpr std::uint32_t variable = 0x9000, handlerCode = 0x600, otherHandlerCode = 0x700;
constexpr unsigned control = 20, hardFault = 3, memManage = 4, usageFault = 6, svCall = 11, interrupt0 = 16;

class FloatingPointProgram : public MProfileProgram {
public:
    explicit FloatingPointProgram(std::uint32_t coprocessors = 0xF) { write(coprocessorAccess, coprocessors << 20); }

    void toS0(unsigned rt) { code({0xEE00, static_cast<std::uint16_t>(rt << 12 | 0x0A10)}); }
    void fromS0(unsigned rt) { code({0xEE10, static_cast<std::uint16_t>(rt << 12 | 0x0A10)}); }
    void setS0(std::uint32_t value)
    {
        mov(7, value);
        toS0(7);
    }
    // Ends the program at this exception, with the byte of CFSR that has its causes.
    void expectFault(unsigned exception, unsigned byte)
    {
        handler(exception, otherHandlerCode, [&] { exitWithCause(byte); });
        write(handlerControl, 7 << 16);
    }
};

}

TEST(MProfileFloatingPoint, Calculates)
{
    FloatingPointProgram program;
    program.setS0(7);
    program.code({0xEEB8, 0x0AC0, 0xEE30, 0x0A00, 0xEEBD, 0x0AC0}); // vcvt.f32.s32 s0, s0; vadd.f32 s0, s0, s0; vcvt.s32.f32 s0, s0
    program.fromS0(0);
    program.exit(0);
    for (const char *model : models)
        EXPECT_EQ(program.run(model), "14") << model;
    EXPECT_EQ(program.run(version8, {{"SECEXT", "0"}}), "14");

    FloatingPointProgram wide;
    wide.expectFault(usageFault, 2);
    wide.setS0(7);
    wide.code({0xEEB8, 0x0BC0, 0xEE30, 0x0B00, 0xEEBD, 0x0BC0}); // the same in double precision
    wide.fromS0(0);
    wide.exit(0);
    EXPECT_EQ(wide.run(single), "1");
    EXPECT_EQ(wide.run(withDouble), "14");
    EXPECT_EQ(wide.run(withDouble, {{"DP_FLOAT", "0"}}), "1");
    EXPECT_EQ(wide.run(withDouble, {{"dovo-present", "0"}}), "8");
    EXPECT_EQ(wide.run(version8, {{"FPU", "0"}}), "8");
}

TEST(MProfileFloatingPoint, IsDeniedWithoutAccess)
{
    const struct {
        std::uint32_t coprocessors;
        bool isPrivileged;
        const char *expected;
    } cases[] = {{0, true, "8"}, {5, true, "3"}, {5, false, "8"}, {15, false, "3"}};
    for (const auto &[coprocessors, isPrivileged, expected] : cases) {
        FloatingPointProgram program(coprocessors);
        program.expectFault(usageFault, 2);
        program.mov(0, !isPrivileged);
        program.msr(control, 0);
        program.setS0(3);
        program.fromS0(0);
        program.exit(0);
        EXPECT_EQ(program.run(single), expected) << coprocessors << isPrivileged;
    }
}

// A handler takes the unit away from the application that it has interrupted. Its registers are neither saved later nor restored.
TEST(MProfileFloatingPoint, IsDeniedToInterruptedApplications)
{
    constexpr std::uint32_t automatically = 1u << 31, lazily = 1 << 30, forAll = 0xF << 20, forPrivileged = 5 << 20;
    for (const std::uint32_t laziness : {0u, lazily}) {
        FloatingPointProgram program;
        program.expectFault(usageFault, 2);
        program.write(contextControl, automatically | laziness);
        program.handler(svCall, handlerCode, [&] {
            program.write(coprocessorAccess, forPrivileged);
            program.setS0(9);
            if (laziness)
                program.write(coprocessorAccess, forAll);
            program.returnToCaller();
        });
        program.mov(0, 1);
        program.msr(control, 0);
        program.setS0(5);
        program.svc();
        program.mov(0, 0);
        program.exit(0);
        EXPECT_EQ(program.run(version8), "8") << laziness;
    }
}

// A store to a control register takes effect without a barrier, between two floating-point instructions.
TEST(MProfileFloatingPoint, ObeysStoresAtOnce)
{
    constexpr std::uint32_t lazily = 0xC0000000;
    const struct {
        const char *name;
        std::uint32_t address, before, after;
        const char *expected;
    } cases[] = {
        {"access taken away", coprocessorAccess, 0xF << 20, 0, "8"},
        {"context kept from now on", contextControl, 0, lazily, "4"}, // CONTROL.FPCA
    };
    for (const auto &[name, address, before, after, expected] : cases) {
        FloatingPointProgram program;
        program.expectFault(usageFault, 2);
        program.write(address, before);
        program.setS0(3);
        program.write(address, after);
        program.fromS0(0);
        program.mrs(0, control);
        program.exit(0);
        EXPECT_EQ(program.run(single), expected) << name;
    }
}

// What there is of Advanced SIMD and of the other profiles' system registers is undefined; other coprocessors are absent.
TEST(MProfileFloatingPoint, RefusesWhatTheProfileLacks)
{
    const struct {
        std::uint16_t first, second;
        const char *expected;
    } cases[] = {
        {0xEF00, 0x0A00, "1"}, // vqsub.. of vectors
        {0xF920, 0x070F, "1"}, // vld1
        {0xEEF8, 0x0A10, "1"}, // vmrs r0, fpexc
        {0xEE31, 0x0B80, "1"}, // vadd.f64 d0, d17, d0
        {0xEE10, 0x0F10, "8"}, // mrc p15
    };
    for (const auto &[first, second, expected] : cases) {
        FloatingPointProgram program;
        program.expectFault(usageFault, 2);
        program.code({first, second});
        program.exit(0);
        EXPECT_EQ(program.run(withDouble), expected) << std::hex << first;
    }
}

// The handler notes its return code, and whether registers wait to be written, before and after it may have used the unit.
TEST(MProfileFloatingPoint, KeepsTheRegistersOfInterruptedPrograms)
{
    constexpr std::uint32_t lazily = 0xC0000000, atOnce = 0x80000000, never = 0;
    const struct {
        const char *name;
        std::uint32_t control;
        bool isUsedBefore, isUsedInHandler;
        std::uint32_t returnCode, before, after, frameWord, result;
    } cases[] = {
        {"not used at all", lazily, false, false, 0xF9, 0, 0, 0, 0},
        {"used by the program", lazily, true, false, 0xE9, 1, 1, 0, 5},
        {"used by both", lazily, true, true, 0xE9, 1, 0, 5, 5},
        {"saved at once", atOnce, true, true, 0xE9, 0, 0, 5, 5},
        {"not saved", never, true, true, 0xF9, 0, 0, 0, 9},
    };
    for (const char *model : models) {
        for (const auto &test : cases) {
            FloatingPointProgram program;
            program.handler(svCall, handlerCode, [&] {
                program.code({0x4674, 0xB2E4}); // mov r4, lr; uxtb r4, r4
                program.read(5, contextControl);
                if (test.isUsedInHandler)
                    program.setS0(9);
                program.read(3, contextControl);
                program.mov(6, variable);
                program.code({0x6034, 0x6075, 0x60B3, 0x9C08, 0x60F4}); // str r4, r5, r3 [r6, #0 to #8]; ldr r4, [sp, #32]; str r4, [r6, #12]
                program.returnToCaller();
            });
            program.write(MProfileProgram::stackTop - 72, 0);
            program.write(contextControl, test.control);
            if (test.isUsedBefore)
                program.setS0(5);
            program.svc();
            program.fromS0(0);
            // Each value that is right sets a bit.
            program.mov(2, 0);
            const auto check = [&](unsigned bit, std::uint32_t value) {
                program.mov(1, value);
                program.code({0x428B, 0xBF08, 0xF042, static_cast<std::uint16_t>(0x0200 | 1 << bit)}); // cmp r3, r1; it eq; orreq r2, r2, #bit
            };
            const std::uint32_t expected[] = {test.returnCode, test.before, test.after, test.frameWord};
            for (unsigned i = 0; i < 4; ++i) {
                program.read(3, variable + i * 4);
                if (i == 1 || i == 2)
                    program.code({0xF003, 0x0301}); // and r3, r3, #1
                if (i < 3 || test.isUsedInHandler)
                    check(i, expected[i]);
                else
                    check(i, 0);
            }
            program.code({0x466B}); // mov r3, sp
            check(4, MProfileProgram::stackTop);
            program.code({0x4603}); // mov r3, r0
            check(5, test.result);
            program.exit(2);
            EXPECT_EQ(program.run(model), "63") << test.name << " " << model;
        }
    }
}

// A more urgent interrupt comes while the handler uses the unit; each finds its own value again.
TEST(MProfileFloatingPoint, KeepsTheRegistersOfInterruptedHandlers)
{
    FloatingPointProgram program;
    program.handler(svCall, handlerCode, [&] {
        program.setS0(7);
        program.write(setPending, 1);
        program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
        program.fromS0(5);
        program.mov(6, variable);
        program.store(5, 6);
        program.returnToCaller();
    });
    program.handler(interrupt0, otherHandlerCode, [&] {
        program.setS0(99);
        program.returnToCaller();
    });
    program.write(setEnable, 1);
    program.write(systemHandlers, 0x40000000); // the supervisor call is less urgent
    program.setS0(20);
    program.svc();
    program.fromS0(0);
    program.read(1, variable);
    program.code({0x1840}); // adds r0, r0, r1
    program.exit(0);
    for (const char *model : models)
        EXPECT_EQ(program.run(model), "27") << model;
}

// Two programs take turns, as an operating system has them do. Both use all kinds of registers, and neither notices the other.
TEST(MProfileFloatingPoint, LetsProgramsTakeTurns)
{
    constexpr std::uint32_t stacks = variable, otherProgram = 0xC00, otherFrame = 0x18000 - 17 * 4, switchProgram = 1 << 28;
    constexpr unsigned pendSv = 14, psp = 9;
    FloatingPointProgram program;
    program.handler(pendSv, handlerCode, [&] {
        program.mrs(0, psp);
        program.code({0xF01E, 0x0F10, 0xBF08, 0xED20, 0x8A10}); // tst lr, #16; it eq; vstmdbeq r0!, {s16-s31}
        program.code({0xE920, 0x4FF0});                         // stmdb r0!, {r4-r11, lr}
        program.mov(1, stacks);
        program.code({0x688A, 0x5088, 0xF082, 0x0204, 0x608A, 0x5888}); // ldr r2, [r1, #8]; str r0, [r1, r2]; eor r2, r2, #4; str r2, [r1, #8]; ldr r0, [r1, r2]
        program.code({0xE8B0, 0x4FF0});                         // ldmia r0!, {r4-r11, lr}
        program.code({0xF01E, 0x0F10, 0xBF08, 0xECB0, 0x8A10}); // tst lr, #16; it eq; vldmiaeq r0!, {s16-s31}
        program.msr(psp, 0);
        program.returnToCaller();
    });
    const auto countInBoth = [&](std::uint32_t start) {
        program.setS0(start);
        program.code({0xEE08, 0x7A10, 0xEEF7, 0x0A00}); // vmov s16, r7; vmov.f32 s1, #1.0
        const std::uint32_t loop = program.here();
        program.code({0xEE30, 0x0A20, 0xEE38, 0x8A20}); // vadd.f32 s0, s0, s1; vadd.f32 s16, s16, s1
        program.write(space + 0xD04, switchProgram);
        program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F, 0x3C01}); // dsb; isb; subs r4, #1
        program.branchIf(MProfileProgram::NotEqual, loop);
    };
    program.data(otherFrame + 8 * 4, 0xFFFFFFFD);
    program.data(otherFrame + 15 * 4, otherProgram);
    program.data(otherFrame + 16 * 4, 1 << 24);
    program.data(stacks + 4, otherFrame);
    program.mov(0, 0x17000);
    program.msr(psp, 0);
    program.mov(0, 2);
    program.msr(control, 0);
    program.mov(4, 10);
    countInBoth(0);
    program.code({0xEE30, 0x0A08, 0xEEBD, 0x0AC0}); // vadd.f32 s0, s0, s16; vcvt.s32.f32 s0, s0
    program.fromS0(0);
    program.exit(0);
    program.at(otherProgram);
    countInBoth(0x42C80000); // and never reaches the end
    for (const char *model : models)
        EXPECT_EQ(program.run(model), "20") << model;
}

TEST(MProfileFloatingPoint, BeginsWithTheDefaultModes)
{
    FloatingPointProgram program;
    program.handler(svCall, handlerCode, [&] {
        program.code({0xEEF1, 0x4A10}); // vmrs r4, fpscr
        program.mov(6, variable);
        program.store(4, 6);
        program.returnToCaller();
    });
    program.setS0(1);
    program.write(defaultStatus, 3 << 22);
    program.svc();
    program.code({0xEEF1, 0x0A10}); // vmrs r0, fpscr
    program.read(1, variable);
    program.code({0x0D80, 0x0D89, 0x0080, 0x1840}); // lsrs r0, #22; lsrs r1, #22; lsls r0, #2; adds r0, r0, r1
    program.exit(0);
    EXPECT_EQ(program.run(single), "3");
}

// A core can have the loops of version 8.1 without its vectors.
TEST(MProfileFloatingPoint, SaysThatLoopsHaveNoTail)
{
    for (const char *const loops : {"1", "2"}) {
        MProfileProgram program;
        program.write(MProfileProgram::systemControl + 0xD88, 0xF << 20); // CPACR
        program.mov(0, 0);
        program.code({0xEEE1, 0x0A10, 0xEEF1, 0x0A10, 0x0C00}); // vmsr fpscr, r0; vmrs r0, fpscr; lsrs r0, #16
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"enable_ovalin_extension", "1"}, {"MVFR1.MVE", "0"}, {"ID_ISAR0.CmpBranch", loops}}), *loops == '2' ? "4" : "0");
    }
}

// The memory where the registers are to be saved has become read-only, or its second half has.
TEST(MProfileFloatingPoint, ReportsRegistersThatCannotBeSaved)
{
    constexpr std::uint32_t readOnly = 0xA200, mpuControl = space + 0xD94, halfOfPlace = 0x20;
    for (const bool isReady : {true, false})
        for (const std::uint32_t place : {readOnly, readOnly - halfOfPlace}) {
            FloatingPointProgram program;
            program.expectFault(isReady ? memManage : hardFault, 0);
            if (!isReady)
                program.write(MProfileProgram::handlerControl, 0);
            program.write(mpuControl + 8, readOnly | 1 << 4);
            program.write(mpuControl + 12, 6 << 24 | 4 << 1 | 1);
            program.write(mpuControl, 5); // for all else, the default map
            program.write(systemHandlers, 0x40000000);
            program.handler(svCall, handlerCode, [&] {
                program.write(readOnly - halfOfPlace, 0);
                program.write(contextAddress, place);
                program.setS0(9);
                program.returnToCaller();
            });
            program.setS0(5);
            program.svc();
            program.exit(0);
            EXPECT_EQ(program.run(single), "32") << isReady << ' ' << std::hex << place;
        }
}

// The checkpoint is taken in a handler, while the registers of the program have yet to be saved.
TEST(MProfileFloatingPoint, GoesOnFromACheckpoint)
{
    FloatingPointProgram program;
    program.handler(svCall, handlerCode, [&] {
        for (int i = 0; i < 100; ++i)
            program.code({0xBF00});
        program.setS0(9);
        program.returnToCaller();
    });
    program.setS0(5);
    program.svc();
    program.fromS0(0);
    program.exit(0);

    for (const char *model : models)
        EXPECT_EQ(program.runAcrossCheckpoint(model, 50), "5") << model;
}

// Models that have them execute them all in one program. On the others, each one is UNDEFINED by itself.
TEST(MProfile, HasSignalProcessingOnSomeModels)
{
    constexpr std::uint32_t words[] = {
        0xEAC00001, 0xEAC00021, 0xF3200000, 0xF3A00000,                                     // PKH, SSAT16 and USAT16
        0xFA01F082, 0xFA11F082, 0xFA21F082, 0xFA31F082, 0xFA41F082, 0xFA51F082,             // extends that add
        0xFA2FF081, 0xFA3FF081,                                                             // SXTB16 and UXTB16
        0xFA80F081, 0xFA80F091, 0xFA80F0A1, 0xFA80F0B1, 0xFAA0F081,                         // QADD and its like, and SEL
        0xFA80F001, 0xFA90F011, 0xFAA0F021, 0xFAC0F041, 0xFAD0F051, 0xFAE0F061,             // on parts of registers
        0xFB10F001, 0xFB102001, 0xFB20F001, 0xFB202001, 0xFB302001, 0xFB402001, 0xFB502001, // multiplications
        0xFB602001, 0xFB70F001, 0xFB702001, 0xFBC01282, 0xFBC012C2, 0xFBD012C2, 0xFBE01262,
    };
    MProfileProgram all;
    for (const std::uint32_t word : words) {
        all.code({static_cast<std::uint16_t>(word >> 16), static_cast<std::uint16_t>(word)});
        MProfileProgram program;
        program.handler(hardFault, handlerCode, [&] {
            program.mov(0, 1);
            program.exit(0);
        });
        program.code({static_cast<std::uint16_t>(word >> 16), static_cast<std::uint16_t>(word)});
        program.mov(0, 2);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Orvik"), "1") << std::hex << word;
    }
    all.mov(0, 2);
    all.exit(0);
    EXPECT_EQ(all.run(single), "2");
    EXPECT_EQ(all.run(withDouble), "2");
}

TEST(MProfile, StartsFromTheVectorTableThatItIsGiven)
{
    constexpr std::uint32_t table = 0x4000;
    MProfileProgram program;
    program.data(table, MProfileProgram::stackTop);
    program.data(table + 4, MProfileProgram::codeStart | 1);
    program.data(4, 0);
    program.read(0, space + 0xD08); // VTOR
    program.code({0x0A00}); // lsrs r0, #8
    program.exit(0);
    const std::pair<const char *, host::Settings> cases[] = {
        {withDouble, {{"INITVTOR", "0x4000"}}},
        {"QOR_Pravo-Pelko", {{"INITSVTOR", "0x4000"}, {"INITNSVTOR", "0"}}},
        {"QOR_Pravo-Pelko", {{"SECEXT", "0"}, {"INITSVTOR", "0"}, {"INITNSVTOR", "0x4000"}}},
        {"QOR_Pravo-Padwin", {{"SECEXT", "0"}, {"INITVTOR", "0x4000"}, {"INITVTORNS", "0"}}},
    };
    for (const auto &[model, settings] : cases)
        EXPECT_EQ(program.run(model, settings), std::to_string(table >> 8)) << model << ' ' << settings.front().first;
}

// The return was to load them from the frame, and nobody has used the floating-point unit since.
TEST(MProfileFloatingPoint, RegistersAreLostByAReturnThatLocksTheCoreUp)
{
    constexpr unsigned nmi = 2, mainStack = 8;
    constexpr std::uint32_t noMemory = 0x60000000, interruptControl = space + 0xD04, pendsNmi = 1u << 31, lost = 0x5A5A5A5A, kept = 3;
    for (const bool isInUse : {true, false}) {
        FloatingPointProgram program;
        program.handler(hardFault, handlerCode, [&] {
            if (isInUse)
                program.setS0(kept);
            program.write(interruptControl, pendsNmi);
            program.code({0xE7FE}); // b .
        });
        program.handler(nmi, otherHandlerCode, [&] {
            program.mov(0, noMemory);
            program.msr(mainStack, 0);
            program.returnToCaller();
        });
        program.setS0(kept);
        program.code({0xDE00});
        host::Machine machine("QOR_Sarnv8M", {{"baseline", "0"}, {"write_unknown_regs_at_exception", "1"}, {"unknown_regs_at_exception_value", std::to_string(lost)}});
        program.loadInto(machine);
        machine.run(1000);
        CoreState &core = machine.getCore().getState();
        EXPECT_EQ(core.readSRegister(0), isInUse ? lost : kept);
        EXPECT_EQ(core.readSRegister(31), isInUse ? lost : 0);
    }
}

// A compiler for big-endian data puts the half with sign and exponent of a double first.
TEST(MProfileFloatingPoint, DoublesBeginWithTheirUpperHalfInBigEndianMemory)
{
    constexpr std::uint32_t number = 0x10000, copy = number + 8, fortyTwo = 0x40450000; // 42.0
    MProfileProgram program;
    program.data(0, __builtin_bswap32(MProfileProgram::stackTop));
    program.data(4, __builtin_bswap32(MProfileProgram::codeStart | 1));
    program.data(number, __builtin_bswap32(fortyTwo));
    program.write(coprocessorAccess, 0xF << 20);
    program.mov(1, number);
    program.code({0xECB1, 0x0B02, 0xED81, 0x0B00}); // vldmia r1!, {d0}; vstr d0, [r1]
    program.code({0xEEBD, 0x1BC0, 0xEE11, 0x5A10}); // vcvt.s32.f64 s2, d0; vmov r5, s2
    program.exit(5);
    host::Machine machine(withDouble, {{"BIGENDINIT", "1"}});
    program.loadInto(machine);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "42");
    std::uint32_t first = 0;
    machine.read(copy, &first, sizeof first);
    EXPECT_EQ(__builtin_bswap32(first), fortyTwo);
}

// Trace tools see floating-point registers saved to the frame of an exception, and not only loaded from there.
TEST(MProfileFloatingPoint, ToolsSeeRegistersSaved)
{
    constexpr std::uint32_t firstRegister = MProfileProgram::stackTop - 0x68 + 0x20;
    FloatingPointProgram program;
    program.write(contextControl, 1u << 31); // at once
    program.handler(svCall, handlerCode, [&] { program.returnToCaller(); });
    program.setS0(0);
    program.svc();
    program.mov(0, 7);
    program.exit(0);
    host::Machine machine(version8, {});
    program.loadInto(machine);
    std::set<std::uint64_t> stored, loaded;
    kq::ComponentTrace &registry = machine.getCore().getTraceRegistry();
    const auto noteIn = [](auto &addresses) { return [&addresses](const host::TraceEvent &event) { addresses.insert(event.number("VADDR")); }; };
    const host::TraceListener stores(*registry.FindTraceSource("CORE_STORES"), noteIn(stored)), loads(*registry.FindTraceSource("CORE_LOADS"), noteIn(loaded));
    ASSERT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
    EXPECT_TRUE(loaded.contains(firstRegister));
    EXPECT_TRUE(stored.contains(firstRegister));
}

TEST(MProfileFloatingPoint, ToolsSeeLongListsStoredInBlocks)
{
    FloatingPointProgram program;
    program.expectFault(usageFault, 3);
    program.mov(0, variable);
    program.code({0xEC80, 0x0A0A, 0xEC80, 0x0B0A}); // vstm r0, {s0-s9}; vstm r0, {d0-d4}
    program.code({0x3001, 0xEC80, 0x0A0A});         // adds r0, #1; vstm r0, {s0-s9}, which fails as a whole
    host::Machine machine(version8, {});
    program.loadInto(machine);
    std::vector<std::pair<std::uint64_t, std::uint64_t>> seen;
    const host::TraceListener stores(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_STORES"), [&](const host::TraceEvent &event) {
        if (const std::uint64_t address = event.number("VADDR"); address >= variable && address < variable + 64)
            seen.emplace_back(address - variable, event.number("SIZE"));
    });
    ASSERT_EQ(MProfileProgram::outcome(machine.run(1000)), "1");
    EXPECT_EQ(seen, (std::vector<std::pair<std::uint64_t, std::uint64_t>>{{0, 32}, {32, 8}, {0, 32}, {32, 8}, {1, 40}}));
}

TEST(MProfileFloatingPoint, ToolsSeeChangesOfAHalfAndOfAnAddress)
{
    const struct {
        const char *instructions;
        std::initializer_list<std::uint16_t> code;
        const char *source;
        std::uint64_t number, value;
    } cases[] = {
        {"vmov s0, r0; vmov s1, r0; vins.f16 s0, s1", {0xEE00, 0x0A10, 0xEE00, 0x0A90, 0xFEB0, 0x0AE0}, "DOVO_S_REGS", 0, 0x56785678},
        {"vldr fpcxtns, [r3], #-500", {0xEC73, 0xCFFD}, "CORE_REGS", 3, 0x20000200 - 500},
    };
    for (const auto &[instructions, code, source, number, value] : cases) {
        FloatingPointProgram program;
        program.mov(0, 0x12345678);
        program.mov(3, 0x20000200);
        program.code(code);
        program.exit(0);
        host::Machine machine("QOR_Pravo-Plovo", {});
        program.loadInto(machine);
        std::uint64_t last = 0;
        const host::TraceListener registers(*machine.getCore().getTraceRegistry().FindTraceSource(source), [&](const host::TraceEvent &event) {
            if (event.number("ID") == number)
                last = event.number("VALUE");
        });
        machine.run(1000);
        EXPECT_EQ(last, value) << instructions;
    }
}

// Software can keep the flags of floating-point exceptions from the platform, which may interrupt it for them.
TEST(MProfileFloatingPoint, KeepsItsExceptionsFromThePlatform)
{
    constexpr std::uint32_t auxiliaryControl = space + 0x8, divisionByZero = 2;
    struct Listener {
        void onFlags(std::uint32_t now) { seen |= now; }
        std::uint32_t seen = 0;
    };
    for (const char *const model : {withDouble, version8}) {
        for (const bool isKept : {false, true}) {
            FloatingPointProgram program;
            program.write(auxiliaryControl, isKept << 10);
            program.setS0(0x3F800000);
            program.mov(1, 0);
            program.code({0xEE00, 0x1A90, 0xEE80, 0x0A20}); // vmov s1, r1; vdiv.f32 s0, s0, s1
            program.exit(0);
            host::Machine machine(model, {});
            program.loadInto(machine);
            Listener listener;
            kq::ValuePort flags;
            kq::connectPorts(flags, machine.getModel().findPort("fpxxc"));
            flags.setValue.addBehaviour<&Listener::onFlags>(&listener);
            machine.run(1000);
            EXPECT_EQ(listener.seen, isKept ? 0 : divisionByZero) << model;
        }
    }
}

// VLLDM reads beyond the end of memory. What it has loaded until then isn't left in the registers.
TEST(MProfileFloatingPoint, AContextIsLoadedAsAWholeOrNotAtAll)
{
    constexpr std::uint32_t readable = host::Machine::ramSizeOfMProfile - 8;
    FloatingPointProgram program;
    program.write(contextControl, 1u << 31); // saved at once
    program.write(readable, 3);
    program.handler(hardFault, handlerCode, [&] {
        program.mrs(5, 8);
        program.code({0x6A28}); // ldr r0, [r5, #32], where S0 is saved
        program.exit(0);
    });
    program.setS0(5);
    program.mov(4, readable);
    program.code({0xEC34, 0x0A00}); // vlldm r4
    EXPECT_EQ(program.run(version8), "0");
}
