#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>
#include <vector>

// Tests branches of version 8.1 of the M profile that cost no instruction: the ends of loops that the core remembers, and branches that
// software announces before they come (BF).

namespace {

constexpr std::uint32_t configuration = MProfileProgram::systemControl + 0xD14, allowsCache = 1 << 19, alignsStack = 1 << 9;
constexpr std::uint32_t announcedAt = 0x500, target = 0x540;
const char *const model = "QOR_Pravo-Plovo";

// Writes an instruction of the BF family. It announces a branch that lies behind the next two halfwords.
void announce(MProfileProgram &program, std::uint32_t form, std::uint32_t operand)
{
    const std::uint32_t word = form | 2u << 23 | operand;
    program.code({static_cast<std::uint16_t>(word >> 16), static_cast<std::uint16_t>(word)});
}

constexpr std::uint32_t toTarget = (target - announcedAt - 4) / 4 << 1; // bits 11 to 2 of the distance
constexpr std::uint32_t bf = 0xF040E001, bfx = 0xF060E001, bfl = 0xF000C001, bflx = 0xF070E001, bfcsel = 0xF000E001;

}

TEST(MProfileBranches, HappenWhereTheyAreAnnounced)
{
    constexpr std::uint32_t register3 = 3 << 16, ifEqual = 0, ifNotEqual = 1 << 18, isLong = 1 << 17;
    constexpr std::uint16_t nop = 0xBF00, overNext = 0xE000;
    const struct {
        const char *rule;
        std::uint32_t form, operand, control;
        std::uint16_t between;
        host::Settings settings;
        const char *result;
    } cases[] = {
        {"BF", bf, toTarget, allowsCache, nop, {}, "0"},
        {"BFX", bfx, register3, allowsCache, nop, {}, "0"},
        {"BFL returns behind four bytes", bfl, toTarget, allowsCache, nop, {}, "13"},
        {"BFLX returns behind two bytes", bflx, register3, allowsCache, nop, {}, "11"},
        {"BFCSEL with its condition", bfcsel, toTarget | ifNotEqual, allowsCache, nop, {}, "0"},
        {"BFCSEL without it goes on behind the branch", bfcsel, toTarget | ifEqual, allowsCache, nop, {}, "6"},
        {"BFCSEL without it, over a long branch", bfcsel, toTarget | ifEqual | isLong, allowsCache, nop, {}, "4"},
        {"software hasn't allowed it", bf, toTarget, 0, nop, {}, "7"},
        {"the model has none", bf, toTarget, allowsCache, nop, {{"BF_is_nop", "1"}}, "7"},
        {"another branch comes first", bf, toTarget, allowsCache, overNext, {}, "7"},
    };
    for (const auto &[rule, form, operand, control, between, settings, result] : cases) {
        MProfileProgram program;
        program.write(configuration, control | alignsStack);
        program.mov(3, target | 1);
        program.branchTo((announcedAt - 2) | 1);
        program.at(announcedAt - 2);
        program.code({0x2401}); // movs r4, #1
        announce(program, form, operand);
        program.code({between, nop, 0x3401, 0x3402, 0x3404, 0x3C01}); // the branch point; adds r4, #1, #2 and #4; subs r4, #1
        program.exit(4);
        program.at(target);
        program.mov(4, 0);
        if (form == bfl || form == bflx) {
            program.mov(0, announcedAt);
            program.code({0xEBAE, 0x0400}); // sub r4, lr, r0
        }
        program.exit(4);
        EXPECT_EQ(program.run(model, settings), result) << rule;
    }
}

// Software can have the core check that calls lead to a BTI instruction. Calls that are announced are checked, too.
TEST(MProfileBranches, GuardTheTargetsThatAreAnnounced)
{
    constexpr std::uint32_t callee = 0x700, guardPrivileged = 1 << 4;
    constexpr unsigned control = 20, usageFault = 6;
    for (const std::uint32_t cache : {0u, allowsCache}) {
        MProfileProgram program;
        program.handler(usageFault, 0x600, [&] { program.exitWithCause(2); });
        program.write(MProfileProgram::handlerControl, 7 << 16);
        program.write(configuration, cache | alignsStack);
        program.mov(0, guardPrivileged);
        program.msr(control, 0);
        program.mov(3, callee | 1);
        program.code({0xF0F3, 0xE001, 0xBF00, 0x4798}); // bflx, which announces the call; nop; blx r3
        program.exit(0);
        program.at(callee);
        program.code({0xBF00, 0xBF00}); // there is no BTI instruction
        program.mov(0, 5);
        program.returnToCaller();
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"enable_ovalin_extension", "1"}, {"ID_ISAR5.PACBTI", "1"}}), "2") << "INVSTATE, cache " << cache;
    }
}

// An announced call writes the link register like any other.
TEST(MProfileBranches, ToolsSeeTheLinksOfAnnouncedCalls)
{
    constexpr std::uint32_t callee = 0x700;
    for (const std::uint32_t cache : {0u, allowsCache}) {
        MProfileProgram program;
        program.write(configuration, cache | alignsStack);
        program.mov(3, callee | 1);
        program.code({0xF0F3, 0xE001, 0xBF00, 0x4798}); // bflx, which announces the call; nop; blx r3
        const std::uint32_t behindCall = program.here();
        program.at(callee);
        program.mov(0, 7);
        program.exit(0);
        host::Machine machine(model, {});
        program.loadInto(machine);
        std::vector<std::uint64_t> links;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("VALDO_REG"), [&](const host::TraceEvent &event) {
            if (event.text("NAME") == "LR")
                links.push_back(event.number("VALUE"));
        });
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "7");
        EXPECT_EQ(links, std::vector<std::uint64_t>{behindCall | 1}) << "cache " << cache;
    }
}

// A trace event for each DLS and WLS says whether the instruction has branched over the loop.
TEST(MProfileBranches, ToolsSeeLoopsStart)
{
    enum : std::uint64_t { LoopStart = 1, NoBranch = 3, Branch = 4 };
    MProfileProgram program;
    program.mov(0, 0);
    program.mov(3, 5);
    program.code({0xF043, 0xE001, 0xF043, 0xC003, 0xF040, 0xC003, 0xBF00, 0xBF00}); // dls lr, r3; wls lr, r3, .+8; wls lr, r0, .+8
    program.exit(0);
    host::Machine machine(model, {});
    program.loadInto(machine);
    std::vector<std::uint64_t> effects;
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("LO_BRANCH_INSTR"), [&](const host::TraceEvent &event) {
        EXPECT_EQ(event.number("INSTR"), LoopStart);
        effects.push_back(event.number("EFFECT"));
    });
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "0");
    EXPECT_EQ(effects, (std::vector<std::uint64_t>{NoBranch, NoBranch, Branch}));
}

TEST(MProfileBranches, OfKnownLoopsCostNoInstruction)
{
    constexpr std::uint32_t turns = 100;
    std::uint64_t counts[2];
    for (const std::uint32_t control : {0u, allowsCache}) {
        MProfileProgram program;
        program.write(configuration, control | alignsStack);
        program.mov(0, turns);
        program.mov(5, 0);
        program.countTurns();
        program.exit(5);
        host::Machine machine(model, {});
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), std::to_string(turns));
        counts[control != 0] = machine.getCore().getState().instructionCount;
    }
    EXPECT_EQ(counts[0] - counts[1], turns - 1);
}

// Once the core knows these loops, the branch back costs no instruction. Still, time has to pass, and interrupts have to be taken.
TEST(MProfileBranches, LetInterruptsIntoDelayLoops)
{
    constexpr std::uint32_t space = MProfileProgram::systemControl, loop = 0x500;
    constexpr unsigned sysTick = 15, link = 14;
    const struct {
        const char *loop;
        std::initializer_list<std::uint16_t> code;
    } cases[] = {
        {"the loop's end branches to itself", {0xF02F, 0xC003}},
        {"the same with a count", {0xF00F, 0xC003}},
        {"the branch is announced", {0x3801, 0xF105, 0xEFFD, 0xBF00, 0xBF00, 0xD1F9}}, // subs r0, #1; bfcsel; nop; nop; bne loop
    };
    for (const auto &[name, code] : cases) {
        MProfileProgram program;
        program.handler(sysTick, 0x800, [&] {
            program.mov(3, 1);
            program.exit(3);
        });
        program.write(configuration, allowsCache | alignsStack);
        program.write(space + 0x14, 1000);
        program.write(space + 0x18, 0);
        program.write(space + 0x10, 7);
        program.mov(0, ~0u);
        program.mov(link, ~0u);
        program.mov(5, loop | 1);
        program.code({0x4728}); // bx r5
        program.at(loop);
        program.code(code);
        program.mov(3, 2);
        program.exit(3);
        EXPECT_EQ(program.run(model), "1") << name;
    }
}

// A run can begin with a branch that costs nothing, or with a return after which the core sleeps. It still executes as many instructions as it
// may, though many others follow.
TEST(MProfileBranches, LeaveLimitsExact)
{
    constexpr std::uint32_t space = MProfileProgram::systemControl, pageEnd = 0x2000, length = 300, sleepOnExit = 2;
    constexpr unsigned sysTick = 15, link = 14;
    const struct {
        const char *name;
        std::initializer_list<std::uint16_t> code; // at the end of a page, behind 300 other instructions
        const char *product;
    } cases[] = {
        {"the end of a loop", {0xF00F, 0xC12F}, model},
        {"an announced branch", {0xF107, 0xE6D3, 0xBF00, 0xBF00, 0xF47F, 0xAECE}, model}, // bfcsel; nop; nop; bne
        {"a return to sleep", {0x4770}, "QOR_Pravo-Orvik"},
    };
    for (const auto &[name, code, product] : cases) {
        const auto start = static_cast<std::uint32_t>(pageEnd - 2 * (length + code.size()));
        MProfileProgram program;
        program.vector(sysTick, start);
        program.write(configuration, allowsCache | alignsStack);
        program.write(space + 0xD10, sleepOnExit);
        program.mov(link, ~0u);
        program.mov(5, start | 1);
        if (code.size() == 1) {
            program.write(space + 0x14, 2 * length);
            program.write(space + 0x10, 7);
            program.wfi();
        }
        program.code({0x4728}); // bx r5
        program.at(start);
        for (std::uint32_t i = 0; i < length; ++i)
            program.code({0x3001}); // adds r0, #1
        program.code(code);
        host::Machine machine(product, {});
        program.loadInto(machine);
        for (std::uint64_t count = 2; count < 4 * length; count += 2) {
            machine.run(2);
            ASSERT_EQ(machine.instructionCount(), count) << name;
        }
    }
}

// An interrupt just before an announced branch makes the core forget it. That mustn't depend on how the run is divided, also where long code
// checks the time.
TEST(MProfileBranches, MeetTheSameInterruptsInSteps)
{
    constexpr std::uint32_t space = MProfileProgram::systemControl, loop = 0x1000 - 12;
    constexpr unsigned sysTick = 15;
    MProfileProgram program;
    program.handler(sysTick, 0x800, [&] { program.returnToCaller(); });
    program.write(configuration, allowsCache | alignsStack);
    program.write(space + 0x14, 100);
    program.write(space + 0x10, 7);
    program.mov(0, ~0u);
    program.mov(5, loop | 1);
    program.code({0x4728}); // bx r5
    program.at(loop);
    program.code({0x3801, 0xF105, 0xEFFD, 0xBF00, 0xBF00, 0xD1F9}); // subs r0, #1; bfcsel; nop; nop; bne loop
    host::Machine whole(model, {}), stepped(model, {});
    program.loadInto(whole);
    program.loadInto(stepped);
    constexpr std::uint64_t length = 2000;
    whole.run(length);
    for (std::uint64_t i = 0; i < length; ++i)
        stepped.run(1);
    EXPECT_EQ(stepped.getCore().getState().r[0], whole.getCore().getState().r[0]);
}

TEST(MProfileBranches, AreTraced)
{
    MProfileProgram program;
    program.write(configuration, allowsCache | alignsStack);
    program.mov(0, 3);
    program.countTurns();
    program.exit(5);
    host::Machine machine(model, {});
    program.loadInto(machine);
    std::vector<std::uint64_t> causes;
    const host::TraceListener changes(*machine.getCore().getTraceRegistry().FindTraceSource("LO_BRANCH_INFO"),
                                      [&](const host::TraceEvent &event) { causes.push_back(event.number("CAUSE")); });
    machine.run(1000);
    constexpr std::uint64_t found = 19, continued = 15, ended = 14, byRegister = 12;
    EXPECT_EQ(causes, (std::vector<std::uint64_t>{byRegister, found, continued, ended}));
}
