#include "Core/Component/Core.h"
#include "Core/StateM/CoreStateM.h"
#include "Framework/Component.h"
#include "Framework/Signal.h"
#include "Guest/MProfileProgram.h"

#include <gtest/gtest.h>

#include <tuple>

// Tests rules of the M profile for exceptions, privileges and protected memory on which only few programs depend.

namespace {

constexpr std::uint32_t space = MProfileProgram::systemControl, interruptControl = space + 0xD04, setPendSv = 1 << 28;
constexpr unsigned control = 20, mspLimit = 10, msp = 8, hardFault = 3, usageFault = 6, supervisorCall = 11, pendSv = 14;
constexpr const char *mainlines[] = {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko"};

// Has just dropped its privileges. R4 has the place of a register that it may no longer read: then it ends with 3.
struct Application : MProfileProgram {
    Application()
    {
        handler(hardFault, 0x600, [&] {
            mov(0, 3);
            exit(0);
        });
        mov(4, space + 0xD00);
        mov(0, 1);
        msr(control, 0);
    }
};

}

// When software drops its privileges, the next instruction still has them. So a routine in privileged memory can return afterwards.
TEST(MProfileRules, PrivilegesLastForOneMoreInstruction)
{
    constexpr std::uint16_t load = 0x6822, nop = 0xBF00; // ldr r2, [r4]
    for (const char *const model : mainlines)
        for (const bool isNext : {true, false}) {
            Application program;
            program.code({isNext ? load : nop, isNext ? nop : load});
            program.mov(0, 7);
            program.exit(0);
            EXPECT_EQ(program.run(model), isNext ? "7" : "3") << model;
            for (unsigned instructions = 1; instructions < 6; ++instructions)
                EXPECT_EQ(program.runAcrossCheckpoint(model, instructions), isNext ? "7" : "3") << model << ", saved after " << instructions;
        }
}

TEST(MProfileRules, ApplicationsGetNoPrivilegesByWritingRegisters)
{
    constexpr unsigned stackOfNonSecure = 0x98;
    constexpr const char *refused = "3", *allowed = "1";
    const std::tuple<const char *, unsigned, const char *> cases[] = {{"1", control, refused}, {"1", stackOfNonSecure, refused}, {"0", control, allowed}};
    for (const auto &[hasApplications, special, outcome] : cases) {
        Application program;
        program.code({0xBF00}); // nop
        program.msr(special, 0);
        program.load(2, 4);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"supports_unprivileged", hasApplications}}), outcome) << hasApplications << ' ' << special;
    }
}

// That next instruction can be a store that the bus only answers after the core has gone on.
TEST(MProfileRules, PrivilegesLastForAStoreBehindTheInstruction)
{
    constexpr std::uint32_t configuration = space + 0xD14;
    for (const char *const model : {"QOR_Pravo-Orvik", "QOR_Pravo-Pelko", "QOR_Pravo-Ovrat"})
        for (const bool isNext : {true, false}) {
            MProfileProgram program;
            program.handler(hardFault, 0x600, [&] {
                program.mov(0, 3);
                program.exit(0);
            });
            program.handler(supervisorCall, 0x700, [&] {
                program.read(0, configuration);
                program.code({0x0900, 0x2101, 0x4008}); // lsrs r0, r0, #4; movs r1, #1; ands r0, r1
                program.exit(0);
            });
            program.read(2, configuration);
            program.code({0x3210}); // sets the bit by which a division by 0 faults
            program.mov(4, configuration);
            program.mov(0, 1);
            program.msr(control, 0);
            if (!isNext)
                program.code({0xBF00}); // nop
            program.code({0x6022}); // str r2, [r4]
            program.svc();
            EXPECT_EQ(program.run(model), isNext ? "1" : "3") << model;
        }
}

TEST(MProfileRules, AHandlerCanReturnToOneThatHasEndedItself)
{
    for (const char *const model : mainlines) {
        MProfileProgram program;
        program.handler(hardFault, 0x600, [&] {
            program.mov(0, 3);
            program.exit(0);
        });
        program.handler(pendSv, 0x700, [&] { program.returnToCaller(); });
        program.handler(supervisorCall, 0x800, [&] {
            program.write(MProfileProgram::handlerControl, 0);
            program.write(interruptControl, setPendSv);
            program.code({0xF3BF, 0x8F6F}); // isb
            program.mov(0, 7);
            program.exit(0);
        });
        program.svc();
        EXPECT_EQ(program.run(model), "7") << model;
    }
}

// A handler that has interrupted another one can return to the thread only if software has allowed that.
TEST(MProfileRules, ANestedHandlerMayNotReturnToTheThread)
{
    constexpr std::uint32_t configuration = space + 0xD14, toThread = 0xFFFFFFF9, priorityOfCalls = space + 0xD1C;
    for (const bool isAllowed : {false, true}) {
        MProfileProgram program;
        program.handler(hardFault, 0x600, [&] {
            program.mov(0, 3);
            program.exit(0);
        });
        program.handler(pendSv, 0x700, [&] {
            program.code({0x9807, 0x0A40, 0x0240, 0x9007}); // clears the number of the exception in the saved status: ldr r0, [sp, #28]; lsrs; lsls; str
            program.branchTo(toThread);
        });
        program.handler(supervisorCall, 0x800, [&] {
            program.write(interruptControl, setPendSv);
            program.code({0xF3BF, 0x8F6F}); // isb
            program.mov(0, 7);
            program.exit(0);
        });
        program.write(configuration, isAllowed);
        program.write(priorityOfCalls, 0x80000000);
        program.svc();
        EXPECT_EQ(program.run(mainlines[0]), isAllowed ? "7" : "3");
    }
}

// An exception that would save registers below the limit of the stack faults and writes nothing there, whether floating-point registers are
// saved lazily or at once.
TEST(MProfileRules, NothingIsSavedBelowTheLimitOfTheStack)
{
    constexpr std::uint32_t limit = 0x1FFE0, below = limit - 40, found = 0x77, lazily = 1 << 30, automatically = 1u << 31;
    for (const std::uint32_t laziness : {0u, lazily}) {
        MProfileProgram program;
        program.handler(usageFault, 0x600, [&] {
            program.read(0, below);
            program.exit(0);
        });
        program.write(MProfileProgram::handlerControl, 1 << 18);
        program.write(space + 0xD88, 0xF << 20);
        program.write(space + 0xF34, automatically | laziness);
        program.write(below, found);
        program.code({0xEEB7, 0x0A00}); // vmov.f32 s0, #1.0
        program.mov(0, limit);
        program.msr(mspLimit, 0);
        program.svc();
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), std::to_string(found)) << laziness;
    }
}

// The frame would lie below the limit of the stack, and the program has lost access to the floating-point unit: only the first counts.
TEST(MProfileRules, AFrameBelowTheStackLimitIsTheOnlyFault)
{
    constexpr std::uint32_t access = space + 0xD88, automatically = 1u << 31, limit = 0x1FFE0;
    for (const bool hasRoom : {false, true}) {
        MProfileProgram program;
        program.handler(usageFault, 0x600, [&] {
            program.read(0, MProfileProgram::faultStatus);
            program.code({0x0C00}); // lsrs r0, #16
            program.exit(0);
        });
        program.write(MProfileProgram::handlerControl, 1 << 18);
        program.write(access, 0xF << 20);
        program.write(space + 0xF34, automatically);
        program.code({0xEEB7, 0x0A00}); // vmov.f32 s0, #1.0
        program.write(access, 0);
        program.mov(0, hasRoom ? 0 : limit);
        program.msr(mspLimit, 0);
        program.svc();
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), hasRoom ? "8" : "16");
    }
}

// A handler changes the saved program state, as if an IT block had been interrupted. This core has no IT instruction, and must ignore that
// on its return.
TEST(MProfileRules, AReturnTakesOverWhatTheCoreHas)
{
    MProfileProgram program;
    program.handler(supervisorCall, 0x600, [&] {
        program.code({0x9807, 0x2103, 0x0649});         // ldr r0, [sp, #28]; movs r1, #3; lsls r1, #25
        program.code({0x4308, 0x9007, 0x4770});         // orrs r0, r1; str r0, [sp, #28]; bx lr
    });
    program.code({0x2001, 0xDF00, 0x3001, 0x3001}); // movs r0, #1; svc; adds r0, #1, twice
    program.exit(0);
    EXPECT_EQ(program.run("QOR_Pravo-Padwin"), "3");
}

// The HardFault handler has put its stack where there is no memory. An NMI can't save registers there, which locks up the core.
TEST(MProfileRules, ACoreLocksUpWhereNoHandlerCouldReturn)
{
    for (const char *const model : mainlines) {
        MProfileProgram program;
        program.handler(2, 0x600, [&] {
            program.mov(0, 2);
            program.exit(0);
        });
        program.handler(hardFault, 0x700, [&] {
            program.mov(0, 0x30001000);
            program.msr(msp, 0);
            program.write(interruptControl, 1u << 31);
            program.code({0xF3BF, 0x8F6F, 0xE7FE}); // isb; b to itself
        });
        program.code({0xDE00}); // udf
        EXPECT_NE(program.run(model).find("locked up"), std::string::npos) << model;
    }
}

// The HardFault handler itself stores where nothing is. The core only hears of that after the store, and has no handler for it.
TEST(MProfileRules, ACoreLocksUpAfterAStoreThatFailsInItsLastHandler)
{
    const struct {
        const char *model;
        host::Settings settings;
        std::uint32_t place;
    } cases[] = {{"QOR_Pravo-Odmar", {}, 0xFFFFFFFE}, {"QOR_Pravo-Plovo", {{"aircr_iesb_reset", "1"}}, 0xEFFFFFFE}};
    for (const auto &[model, settings, place] : cases)
        for (const unsigned instructions : {1000, 1}) {
            MProfileProgram program;
            program.handler(hardFault, 0x700, [&] {
                program.code({0x4E01, 0x6036, 0xE7FE, 0xBF00}); // ldr r6, the word below; str r6, [r6]; b to itself
                program.code({0, 0x6000});
            });
            program.code({0xDE00}); // udf
            host::Machine machine(model, settings);
            program.loadInto(machine);
            while (machine.run(instructions).end == host::Machine::Result::LimitReached && machine.instructionCount() < 1000)
                ;
            EXPECT_EQ(machine.getCore().getState().pc, place) << model << instructions;
        }
}

// The return of an NMI fails, and its fault can't be taken. The core locks up in the program to which the NMI would have returned.
TEST(MProfileRules, AReturnThatLocksTheCoreUpDropsItsFrame)
{
    for (const auto &[model, toHandler] : {std::pair("QOR_Pravo-Plovo", false), {"QOR_Pravo-Plovo", true}, {"QOR_Pravo-Padwin", true}}) {
        MProfileProgram program;
        const auto interrupt = [&] {
            program.write(interruptControl, 1u << 31);
            program.code({0xF3BF, 0x8F6F, 0xE7FE}); // isb; b to itself
        };
        program.handler(2, 0x600, [&] { program.code({0x4670, 0x2102, 0x4048, 0x4700}); }); // mov r0, lr; movs r1, #2; eors r0, r1; bx r0
        program.handler(hardFault, 0x700, interrupt);
        if (toHandler)
            program.code({0xDE00}); // udf
        program.mov(0, 1);
        program.msr(19, 0); // FAULTMASK
        interrupt();
        host::Machine machine(model, {});
        program.loadInto(machine);
        machine.run(1000);
        const auto &core = dynamic_cast<const CoreStateM &>(machine.getCore().getState());
        EXPECT_EQ(core.getExceptionNumber(), toHandler ? hardFault : 0) << model;
        EXPECT_EQ(core.r[13], MProfileProgram::stackTop - (toHandler ? 32 : 0)) << model;
        EXPECT_EQ(core.r[14], toHandler ? 0xFFFFFFF3 : 0xFFFFFFFB) << model;
    }
}

// An NMI handler ignores the protection unit while the unit is off for it. Its return reads registers from the stack, which isn't in any
// region, and must fault.
TEST(MProfileRules, AnNmiReturnsToAStackThatIsProtectedAgain)
{
    constexpr std::uint32_t unitControl = space + 0xD94, base = space + 0xD9C, attributes = space + 0xDA0, end = 0x10000; // below the stack
    for (const char *const model : mainlines) {
        const bool isVersion8 = model == mainlines[1];
        MProfileProgram program;
        program.handler(4, 0x600, [&] { program.exitWithCause(0); });
        program.handler(2, 0x700, [&] {
            program.write(unitControl, 1);
            program.code({0xF3BF, 0x8F6F, 0xB401, 0xBC01}); // isb; push {r0}; pop {r0}
            program.returnToCaller();
        });
        program.write(MProfileProgram::handlerControl, 1 << 16);
        program.write(base, isVersion8 ? 2 : 0);
        program.write(attributes, isVersion8 ? (end - 32) | 1 : 3 << 24 | 15 << 1 | 1);
        program.write(interruptControl, 1u << 31);
        program.code({0xF3BF, 0x8F6F}); // isb
        program.mov(0, 77);
        program.exit(0);
        EXPECT_EQ(program.run(model), "8") << model; // MUNSTKERR: a fault on return from an exception
    }
}

// A change of a region takes effect at once, whatever software has accessed there before. That also holds for changes while the protection
// unit is off.
TEST(MProfileRules, ARegionCountsFromItsChangeOn)
{
    constexpr std::uint32_t unitControl = space + 0xD94, number = space + 0xD98, base = space + 0xD9C, attributes = space + 0xDA0, memoryAttributes = space + 0xDC0;
    constexpr std::uint32_t faults = 0x9000, on = 5;
    const struct {
        std::uint32_t page, log2Size;
    } regions[] = {{0xA000, 12}, {0xA020, 5}};
    for (const char *const model : mainlines)
        for (const auto [page, log2Size] : regions) {
            const bool isVersion8 = model == mainlines[1];
            MProfileProgram program;
            program.handler(4, 0x2000, [&] {
                program.count(faults);
                program.mov(1, page);
                program.code({0x9806, 0x4288, 0xD301, 0x9805, 0x3803}); // ldr r0, [sp, #24]; cmp r0, r1; blo .+6; ldr r0, [sp, #20]; subs r0, #3
                program.code({0x3002, 0x9006, 0x4770});                 // adds r0, #2; str r0, [sp, #24]; bx lr
            });
            const auto protect = [&](bool isWritable, bool isCode) {
                program.write(base, isVersion8 ? page | (isWritable ? 2 : 6) | !isCode : page);
                program.write(attributes, isVersion8 ? (page + (1 << log2Size) - 32) | 1 : (isWritable ? 3u : 7u) << 24 | !isCode << 28 | (log2Size - 1) << 1 | 1);
                program.code({0xF3BF, 0x8F6F}); // isb
            };
            const auto use = [&] { // stores to the page, and calls code on it
                program.mov(4, page);
                program.code({0x6065});          // str r5, [r4, #4]
                program.mov(5, (page - 4) | 1);
                program.code({0x47A8, 0xBF00}); // blx r5; nop
            };
            program.data(page - 4, 0xBF00BF00);
            program.data(page, 0xBF004770); // bx lr; nop
            program.write(MProfileProgram::handlerControl, 7 << 16);
            program.write(memoryAttributes, 0xFF);
            program.write(number, 1);
            program.write(unitControl, on);
            use();
            protect(true, true);
            use();
            protect(false, true); // the store faults
            use();
            protect(true, false); // the call faults
            use();
            protect(true, true);
            use();
            program.write(unitControl, 0);
            protect(false, true);
            use();
            program.write(unitControl, on); // the store faults, now that the unit is on
            use();
            program.write(attributes, 0);
            use();
            program.read(0, faults);
            program.exit(0);
            EXPECT_EQ(program.run(model), "3") << model << ' ' << page;
        }
}

// Kernels guard the end of the current stack by a small region that nobody may access. It moves within a page that software has accessed
// before. Accesses must fault exactly where it is now.
TEST(MProfileRules, AGuardedPartOfAPageMoves)
{
    constexpr std::uint32_t unitControl = space + 0xD94, base = space + 0xD9C, attributes = space + 0xDA0, faults = 0x9000, page = 0x2000A000, elsewhere = 0x2000B000;
    constexpr std::uint32_t places[] = {0, 0x1FC, 0x200, 0x21C, 0x220, 0x3FC, 0x41C, 0x7FC, 0x800, 0xFE0, 0xFFC};
    constexpr std::uint32_t guards[] = {0x200, 0x220, 0x400, 0, elsewhere - page, 0xFE0, 0x200, 0x800, 0x800};
    for (const char *const model : mainlines) {
        const bool isVersion8 = model == mainlines[1];
        MProfileProgram program;
        program.handler(4, 0x2000, [&] {
            program.count(faults);
            program.code({0x9806, 0x3002, 0x9006, 0x4770}); // ldr r0, [sp, #24]; adds r0, #2; str r0, [sp, #24]; bx lr
        });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(faults, 0);
        program.write(space + 0xD14, 0x200 | 1 << 16); // switches data caches on, where there are any
        program.write(space + 0xD98, 1);
        program.write(unitControl, 5);
        std::uint32_t expectedFaults = 0, expected[std::size(places)] = {}, round = 0;
        for (const std::uint32_t guard : guards) {
            const std::uint32_t begin = page + guard;
            program.write(attributes, 0);
            program.write(base, isVersion8 ? begin | 7 : begin);
            program.write(attributes, isVersion8 ? begin | 1 : 7u << 24 | 1 << 28 | 4 << 1 | 1);
            program.mov(5, ++round);
            for (std::size_t i = 0; i < std::size(places); ++i) {
                program.mov(4, page + places[i]);
                program.load(3, 4);
                program.store(5, 4);
                const bool isGuarded = places[i] - guard < 32;
                expectedFaults += isGuarded;
                expected[i] = isGuarded ? expected[i] : round;
            }
        }
        program.read(0, faults);
        program.exit(0);
        EXPECT_EQ(program.run(isVersion8 ? "QOR_Pravo-Plovo" : "QOR_Pravo-Ovrat", {{"dcache-state_modelled", "1"}}), std::to_string(expectedFaults)) << model;
        host::Machine machine(model, {});
        program.loadInto(machine);
        EXPECT_EQ(machine.run(100'000).exitCode, expectedFaults) << model;
        for (std::size_t i = 0; i < std::size(places); ++i) {
            std::uint32_t word = 0;
            machine.read(page + places[i], &word, sizeof word);
            EXPECT_EQ(word, expected[i]) << model << " " << std::hex << places[i];
        }
    }
}

// The input for NMIs is set before a reset, and still set afterwards.
TEST(MProfileRules, AnNmiThatOutlastsAResetIsTaken)
{
    constexpr unsigned nmi = 2;
    for (const auto &[model, input] : {std::pair("QOR_Pravo-Orvik", "intnmi"), {"QOR_Pravo-Pelko", "nmi"}}) {
        MProfileProgram program;
        program.handler(nmi, 0x600, [&] {
            program.code({0x2C00, 0xD000, 0x4770}); // cmp r4, #0; beq after the next; bx lr
            program.exit(4);
        });
        program.code({0x3401, 0xE7FD}); // adds r4, #1; b to it
        host::Machine machine(model, {});
        program.loadInto(machine);
        machine.run(100);
        kq::Signal interrupt, reset;
        kq::connectPorts(interrupt, machine.getModel().findPort(input));
        kq::connectPorts(reset, machine.getModel().findPort("sysreset"));
        interrupt.drive(true);
        machine.run(100);
        reset.drive(true);
        reset.drive(false);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "0") << model;
    }
}

// The core's priority keeps a BusFault waiting that a store has caused. With AIRCR.IESB it becomes a HardFault at once.
TEST(MProfileRules, LateErrorsOfTheBusWaitOnlyIfTheyMay)
{
    constexpr std::uint32_t priorities = space + 0xD18, resetControl = space + 0xD0C, nowhere = 0x70000000;
    constexpr unsigned basepri = 17, busFault = 5;
    for (const std::uint32_t barrier : {0, 1 << 5}) {
        MProfileProgram program;
        for (const unsigned fault : {hardFault, busFault})
            program.handler(fault, 0x600 + fault * 0x20, [&] {
                program.mov(0, fault);
                program.exit(0);
            });
        program.write(priorities, 0x4000);
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(resetControl, 0x05FA0000 | barrier);
        program.mov(0, 0x20);
        program.msr(basepri, 0);
        program.write(nowhere, 1);
        program.mov(0, 0);
        program.msr(basepri, 0);
        EXPECT_EQ(program.run("QOR_Pravo-Plovo"), barrier ? "3" : "5");
    }
}
