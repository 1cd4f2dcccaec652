// Tests how software of the M profile debugs itself: the DebugMonitor exception, comparators for addresses and values, and text for trace
// tools.

#include "Core/Component/Core.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Framework/Component.h"
#include "Guest/MProfileProgram.h"
#include "Guest/WarningLog.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t space = MProfileProgram::systemControl, watchpoints = 0xE0001000, breakpoints = 0xE0002000, ports = 0xE0000000;
constexpr std::uint32_t monitorControl = space + 0xDFC, debugFaultStatus = space + 0xD30;
constexpr std::uint32_t monitorEnable = 1 << 16, monitorPending = 1 << 17, monitorStep = 1 << 18, traceEnable = 1 << 24;
constexpr std::uint32_t variable = 0x9000, handlerCode = 0x600;
constexpr unsigned debugMonitor = 12;

struct {
    const char *model;
    host::Settings settings;
    bool isVersion8;
} const models[] = {{"QOR_Pravo-Orvik", {}, false}, {"QOR_Pravo-Pelko", {{"SECEXT", "0"}}, true}};

// Returns from a handler to the place after the interrupted instruction, which has two bytes.
void returnBehind(MProfileProgram &program)
{
    program.code({0x9806, 0x3002, 0x9006}); // ldr r0, [sp, #24]; adds r0, #2; str r0, [sp, #24]
    program.returnToCaller();
}

// Has the DebugMonitor count what comparators report.
void countEvents(MProfileProgram &program, std::uint32_t place)
{
    program.handler(debugMonitor, handlerCode, [&] {
        program.count(place);
        program.returnToCaller();
    });
    program.write(monitorControl, monitorEnable | traceEnable);
}

// Ends the program with a bit for each comparator, given by its control register, that says whether it has matched.
void exitWithMatches(MProfileProgram &program, std::uint32_t first, std::uint32_t second = 0)
{
    program.read(0, first);
    program.code({0x01C0, 0x0FC0}); // lsls r0, #7; lsrs r0, #31
    if (second) {
        program.read(1, second);
        program.code({0x01C9, 0x0FC9, 0x0049, 0x4308}); // the same with r1; lsls r1, #1; orrs r0, r1
    }
    program.exit(0);
}

}

TEST(MProfileDebug, TakesTheMonitorForABreakpointInstruction)
{
    for (const auto &[model, settings, isVersion8] : models) {
        MProfileProgram program;
        program.handler(debugMonitor, handlerCode, [&] {
            program.count(variable);
            returnBehind(program);
        });
        program.write(monitorControl, monitorEnable);
        program.code({0xBE10, 0xBE11}); // bkpt #0x10; bkpt #0x11
        program.read(0, variable);
        program.read(1, debugFaultStatus);
        program.code({0x0109, 0x1840}); // lsls r1, #4; adds r0, r0, r1
        program.exit(0);
        EXPECT_EQ(program.run(model, settings), "34") << model;
    }
}

// The handler lets the program execute four instructions, one at a time.
TEST(MProfileDebug, StepsThroughAProgram)
{
    for (const auto &[model, settings, isVersion8] : models) {
        MProfileProgram program;
        program.handler(debugMonitor, handlerCode, [&] {
            program.count(variable);
            program.code({0x2F05, 0xD000, 0x4770}); // cmp r7, #5; beq .+4; bx lr
            program.write(monitorControl, 0);
            program.mov(6, variable + 4);
            program.store(5, 6);
            program.returnToCaller();
        });
        program.mov(5, 0);
        program.mov(0, monitorControl);
        program.mov(1, monitorEnable | monitorPending | monitorStep);
        program.store(1, 0);
        program.code({0xF3BF, 0x8F6F}); // isb, the first of them
        for (int i = 0; i < 8; ++i)
            program.code({0x3501}); // adds r5, #1
        program.read(0, variable + 4);
        program.exit(0);
        EXPECT_EQ(program.run(model, settings), "3") << model;
    }
}

TEST(MProfileDebug, WatchesAddressesAndValues)
{
    const struct {
        const char *rule;
        std::uint32_t function7, function8, written, expected;
    } cases[] = {
        {"stores match", 6, 0x815, 7, 1},
        {"loads are something else", 5, 0x816, 7, 0},
        {"both match", 7, 0x814, 7, 1},
    };
    for (const auto &[model, settings, isVersion8] : models)
        for (const auto &test : cases) {
            MProfileProgram program;
            countEvents(program, variable + 16);
            program.write(watchpoints + 0x30, variable); // the second comparator
            program.write(watchpoints + 0x38, isVersion8 ? test.function8 : test.function7);
            program.write(variable, test.written);
            program.write(variable + 8, test.written);
            program.read(0, variable + 16);
            program.exit(0);
            EXPECT_EQ(program.run(model, settings), std::to_string(test.expected)) << test.rule << " " << model;
        }
}

// The DebugMonitor comes behind a watched instruction, so its handler returns to the next one. Packets come once for each execution, too.
TEST(MProfileDebug, WatchesAnInstructionEachTimeItIsExecuted)
{
    constexpr std::uint32_t place = 0x500, turns = 100, ofHalfwords = 1 << 10;
    for (const auto &[model, settings, isVersion8] : models) {
        MProfileProgram program;
        countEvents(program, variable);
        program.write(ports + 0xFB0, 0xC5ACCE55); // unlocks the registers, of some models
        program.write(ports + 0xE80, 1 | 1 << 3);
        for (const std::uint32_t comparator : {0x20, 0x30}) {
            program.write(watchpoints + comparator, place);
            program.write(watchpoints + comparator + 8, !isVersion8 ? 4 : ofHalfwords | (comparator == 0x20 ? 2 : 1) << 4 | 2);
        }
        program.mov(4, turns);
        program.branchTo(place | 1);
        program.at(place);
        program.code({0x3C01, 0xD1FD}); // subs r4, #1; bne
        program.read(0, variable);
        program.exit(0);
        host::Machine machine(model, settings);
        program.loadInto(machine);
        unsigned packets = 0;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ITM"), [&](const host::TraceEvent &) { ++packets; });
        EXPECT_EQ(MProfileProgram::outcome(machine.run(10'000)), std::to_string(turns)) << model;
        EXPECT_EQ(packets, isVersion8 ? turns : 0) << model;
    }
}

// The instruction after the one that gives up privileges still has them, for which some cores execute it on its own.
TEST(MProfileDebug, WatchesTheInstructionBehindALossOfPrivileges)
{
    constexpr std::uint32_t place = 0x500, control = 20, unprivileged = 1;
    MProfileProgram program;
    countEvents(program, variable);
    program.write(watchpoints + 0xFB0, 0xC5ACCE55); // unlocks the registers
    program.write(watchpoints + 0x20, place + 4);
    program.write(watchpoints + 0x28, 4);
    program.mov(4, unprivileged);
    program.branchTo(place | 1);
    program.at(place);
    program.msr(control, 4);
    program.code({0xF3BF, 0x8F6F}); // isb
    program.read(0, variable);
    program.exit(0);
    EXPECT_EQ(program.run("QOR_Pravo-Ovrat"), "1");
}

// Before version 8, a comparator for values can take the addresses from two others.
TEST(MProfileDebug, WatchesAValueAtTwoAddresses)
{
    constexpr std::uint32_t stores = 6, ofValue = 1 << 8, ofWords = 2 << 10, atThirdAndFourth = 2 << 12 | 3 << 16;
    MProfileProgram program;
    countEvents(program, variable + 16);
    program.write(watchpoints + 0x30, 7); // the second comparator
    program.write(watchpoints + 0x40, variable);
    program.write(watchpoints + 0x50, variable + 8);
    program.write(watchpoints + 0x38, stores | ofValue | ofWords | atThirdAndFourth);
    for (const std::uint32_t offset : {0, 4, 8})
        for (const std::uint32_t value : {7, 8})
            program.write(variable + offset, value);
    program.read(0, variable + 16);
    program.exit(0);
    EXPECT_EQ(program.run("QOR_Pravo-Orvik"), "2");
}

// A comparator for values of eight bytes, which don't exist, matches nothing, although an instruction accesses as many.
TEST(MProfileDebug, ComparesNoValuesOfAReservedSize)
{
    constexpr std::uint32_t comparator = watchpoints + 0x20, accesses = 7, ofValue = 1 << 8, value = 0x12345678;
    for (const std::uint32_t size : {2, 3}) {
        MProfileProgram program;
        program.data(variable, value);
        program.write(monitorControl, traceEnable);
        program.write(comparator, value);
        program.write(comparator + 8, accesses | ofValue | size << 10);
        program.mov(0, variable);
        program.code({0xE9D0, 0x2300}); // ldrd r2, r3, [r0]
        exitWithMatches(program, comparator + 8);
        EXPECT_EQ(program.run("QOR_Pravo-Orvik"), size == 2 ? "1" : "0") << size;
    }
}

TEST(MProfileDebug, ComparesTheValueOfAnUnalignedAccess)
{
    constexpr std::uint32_t comparator = watchpoints + 0x50, stores = 6, ofValue = 1 << 8, anywhere = 3 << 12 | 3 << 16, ofWords = 2 << 10, storedValue = 9, stored = 0x12345678;
    for (const auto &[model, settings, isVersion8] : models)
        for (const std::uint32_t value : {stored, 0u}) {
            MProfileProgram program;
            program.write(monitorControl, traceEnable);
            program.write(comparator, value);
            program.write(comparator + 8, ofWords | (isVersion8 ? storedValue : stores | ofValue | anywhere));
            program.write(variable + 1, stored);
            exitWithMatches(program, comparator + 8);
            EXPECT_EQ(program.run(model, settings), value == stored ? "1" : "0") << model << ' ' << value;
        }
}

// The DebugMonitor comes before the handler of a call that is less urgent.
TEST(MProfileDebug, WatchesTheStackWhileExceptionsUseIt)
{
    constexpr std::uint32_t supervisorCall = 11, systemHandlerPriority2 = 0xE000ED1C, lowest = 0xC0u << 24;
    for (const auto &[model, settings, isVersion8] : models) {
        MProfileProgram program;
        program.handler(debugMonitor, handlerCode, [&] {
            program.write(watchpoints + 0x38, 0);
            program.count(variable + 16);
            program.returnToCaller();
        });
        program.handler(supervisorCall, handlerCode + 0x100, [&] {
            program.count(variable + 16);
            program.returnToCaller();
        });
        program.write(monitorControl, monitorEnable | traceEnable);
        program.write(systemHandlerPriority2, lowest);
        program.mov(0, variable + 0x100);
        program.code({0xF380, 0x8808}); // msr msp, r0
        program.write(watchpoints + 0x30, variable + 0x100 - 32);
        program.write(watchpoints + 0x38, isVersion8 ? 0x815 : 6);
        program.code({0xDF00}); // svc #0
        program.read(0, variable + 16);
        program.exit(0);
        EXPECT_EQ(program.run(model, settings), "2") << model;
    }
}

// Floating-point registers are saved lazily in a handler that the DebugMonitor can't interrupt, for a program that it could have
// interrupted.
TEST(MProfileDebug, WatchesWhereRegistersAreSavedLater)
{
    constexpr std::uint32_t supervisorCall = 11, systemHandlerPriority3 = 0xE000ED20, low = 0x40, frame = 0x68, firstRegister = 0x20;
    const auto useFloatingPoint = [](MProfileProgram &program) { program.code({0xEEB0, 0x0A40}); }; // vmov s0, s0
    for (const auto &[model, function] : {std::pair("QOR_Pravo-Oskel", 6u), std::pair("QOR_Pravo-Pelko", 0x815u)})
        for (const bool couldInterrupt : {true, false}) {
            MProfileProgram program;
            program.handler(debugMonitor, handlerCode, [&] {
                program.count(variable);
                program.returnToCaller();
            });
            program.handler(supervisorCall, handlerCode + 0x100, [&] {
                program.write(monitorControl, monitorEnable | traceEnable);
                useFloatingPoint(program);
                program.read(5, variable);
                program.returnToCaller();
            });
            program.write(variable, 0);
            program.write(space + 0xD88, 0xF << 20); // CPACR
            program.write(systemHandlerPriority3, low);
            program.write(monitorControl, traceEnable | (couldInterrupt ? monitorEnable : 0));
            program.write(watchpoints + 0x30, MProfileProgram::stackTop - frame + firstRegister);
            program.write(watchpoints + 0x38, function);
            program.code({0xF3BF, 0x8F6F}); // isb
            useFloatingPoint(program);
            program.svc();
            program.read(0, variable);
            program.code({0x012D, 0x1940}); // lsls r5, #4; adds r0, r0, r5
            program.exit(0);
            EXPECT_EQ(program.run(model), couldInterrupt ? "1" : "0") << model;
        }
}

TEST(MProfileDebug, StopsAtCodeThatSoftwareChose)
{
    for (const auto &[model, settings, isVersion8] : models) {
        for (const auto &[control, result] : {std::pair(3u, "20"), {2u, "1"}}) { // the unit is enabled, or isn't
            MProfileProgram program;
            program.handler(debugMonitor, handlerCode, [&] {
                program.count(variable);
                returnBehind(program);
            });
            program.write(monitorControl, monitorEnable);
            const std::uint32_t place = 0x500;
            program.write(breakpoints + 8, place | (isVersion8 ? 1 : 0x40000001));
            program.write(breakpoints, control);
            program.mov(5, 3);
            program.branchTo(place | 1);
            program.at(place);
            program.code({0x2500, 0x3501}); // movs r5, #0, which doesn't happen if the core stops there; adds r5, #1
            program.read(0, variable);
            program.code({0x0100, 0x1940}); // lsls r0, #4; adds r0, r0, r5
            program.exit(0);
            EXPECT_EQ(program.run(model, settings), result) << model;
        }
    }
}

TEST(MProfileDebug, StopsAtTheSecondHalfOfAnInstruction)
{
    for (const char *const counts : {"1", "0"}) {
        MProfileProgram program;
        program.handler(debugMonitor, handlerCode, [&] { program.exit(5); });
        program.write(monitorControl, monitorEnable);
        const std::uint32_t place = 0x500;
        program.write(breakpoints + 8, place | 3);
        program.write(breakpoints, 3);
        program.mov(5, 3);
        program.branchTo(place | 1);
        program.at(place);
        program.code({0xF240, 0x0504}); // movw r5, #4
        program.exit(5);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"SECEXT", "0"}, {"FPB_HAS_LSR", "0"}, {"bp_on_2nd_halfword", counts}}), *counts == '1' ? "3" : "4");
    }
}

// Unprivileged code asks whether the trace unit and the port are enabled, as the usual function does that prints a character. It can't
// change the ports of privileged code, and no fault tells it so.
TEST(MProfileDebug, SendsTextToTraceTools)
{
    constexpr std::uint32_t enables = ports + 0xE00, privileges = ports + 0xE40, control = ports + 0xE80;
    MProfileProgram program;
    program.write(monitorControl, traceEnable);
    program.write(ports + 0xFB0, 0xC5ACCE55); // unlocks the registers, of some models
    program.write(control, 1);
    program.write(enables, 1 | 1 << 8);
    program.write(privileges, 2);
    program.write(ports + 32, '>');
    program.mov(0, 1);
    program.msr(20, 0); // without privileges
    program.write(control, 0);
    program.write(privileges, 15);
    program.write(enables, 1);
    program.read(4, control);
    program.read(5, enables);
    program.code({0x0A2D, 0x4025}); // lsrs r5, r5, #8; ands r5, r4
    program.mov(6, ports);
    for (const char letter : {'H', 'i'}) {
        program.mov(7, letter);
        program.code({0x7037}); // strb r7, [r6]
    }
    program.code({0x6077, 0x6237}); // str r7, [r6, #4]; str r7, [r6, #32]: a port that is off, and one of privileged code
    program.exit(5);
    for (const char *const model : {"QOR_Pravo-Orvik", "QOR_Pravo-Ovrat", "QOR_Pravo-Pelko"}) {
        host::Machine machine(model, {});
        program.loadInto(machine);
        std::string text;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ITM"), [&](const host::TraceEvent &event) {
            EXPECT_EQ(event.number("PACKET_HEADER"), text.empty() ? 0x43u : 1u) << "port and size";
            text += static_cast<char>(event.number("PACKET_PAYLOAD"));
        });
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "1") << model;
        EXPECT_EQ(text, ">Hi") << model;
    }
}

// Software can read which comparators have matched, and have each match reported to trace tools.
TEST(MProfileDebug, NotesAndTracesMatchesWithoutADebugger)
{
    constexpr std::uint32_t function = 0x700, matched = 1 << 24;
    const struct {
        const char *what, *model;
        std::uint32_t action, value, packet;
    } cases[] = {
        {"cycles", "QOR_Pravo-Pelko", 0x21, 100, 0x45},
        {"an instruction", "QOR_Pravo-Pelko", 0x22, function, 0x45},
        {"a store", "QOR_Pravo-Pelko", 0x825, variable, 0x45},
        {"cycles, before version 8", "QOR_Pravo-Orvik", 0x84, 100, 0},
        {"an instruction, before version 8", "QOR_Pravo-Orvik", 4, function, 0},
        {"a store, before version 8", "QOR_Pravo-Orvik", 6, variable, 0},
    };
    for (const auto &test : cases) {
        MProfileProgram program;
        program.at(function);
        program.returnToCaller();
        program.at(MProfileProgram::codeStart);
        program.write(monitorControl, traceEnable);
        program.write(ports + 0xFB0, 0xC5ACCE55);
        program.write(ports + 0xE80, 1 | 1 << 3); // also forwards packets of other units
        program.write(watchpoints + 0x20, test.value);
        program.write(watchpoints + 0x28, test.action);
        program.write(watchpoints, 1);
        program.mov(3, function | 1);
        program.code({0x4798}); // blx r3
        program.write(variable, 1);
        program.mov(4, 100);
        program.code({0x3C01, 0xD1FD}); // subs r4, #1; bne
        program.read(5, watchpoints + 0x28);
        program.code({0x0E2D}); // lsrs r5, #24
        program.exit(5);
        host::Machine machine(test.model, {});
        program.loadInto(machine);
        std::uint64_t packet = 0;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ITM"), [&](const host::TraceEvent &event) { packet = event.number("PACKET_HEADER"); });
        EXPECT_TRUE(machine.run(2000).exitCode & matched >> 24) << test.what;
        EXPECT_EQ(packet, test.packet) << test.what;
    }
}

// Before version 8
TEST(MProfileDebug, ForgetsTheMatchWhenAComparatorChanges)
{
    constexpr std::uint32_t stores = 6, function = watchpoints + 0x28;
    MProfileProgram program;
    program.write(monitorControl, traceEnable);
    program.write(watchpoints + 0x20, variable);
    program.write(function, stores);
    program.write(variable, 1);
    program.write(function, stores);
    program.read(5, function);
    program.code({0x0E2D}); // lsrs r5, #24
    program.exit(5);
    EXPECT_EQ(program.run("QOR_Pravo-Orvik"), "0");
}

TEST(MProfileDebug, WarnsOfWhatTheArchitectureLeavesOpen)
{
    constexpr std::uint32_t interruptControl = space + 0xD04, resetControl = space + 0xD0C, handlerPriorities = space + 0xD1C, regionOfSecurity = space + 0xDD8, haltingControl = space + 0xDF0;
    constexpr unsigned supervisorCall = 11, pendableCall = 14;
    MProfileProgram program;
    program.handler(supervisorCall, handlerCode, [&] {
        program.write(handlerPriorities, 0x80u << 24); // the priority of this handler itself
        program.returnToCaller();
    });
    program.handler(pendableCall, handlerCode + 0x40, [&] { program.returnToCaller(); });
    program.write(resetControl, 0x12340000);
    program.write(resetControl, 0x05FA0002);
    program.write(interruptControl, 3 << 27);
    program.write(haltingControl, 0xA05F0008);
    program.write(MProfileProgram::handlerControl, 1 << 15);
    program.write(regionOfSecurity, 200); // which a core without the security extension lacks
    program.exit(0);
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    const WarningLog log(machine.getCore().getTraceRegistry());
    machine.run(1000);
    EXPECT_EQ(log.entries, (std::vector<std::string>{
                               "warning_unpredictable_AIRCR_incorrect_VKEY 0", "warning_unpredictable_AIRCR_VECTCLRACTIVE_when_not_in_debug 0",
                               "warning_unpredictable_write_ICSR 0", "warning_unpredictable_write_DHCSR 0", "warning_unpredictable_write_SHCSR 0",
                               "warning_unpredictable_change_to_priority_of_active_exception 0"}));
}

TEST(MProfileDebug, ShowsWhatComesAfterAHaltAndEndsWithPower)
{
    constexpr std::uint32_t haltingControl = 0xEDF0, halted = 1 << 17, setEnable = 0xE100, setPending = 0xE200, interruptControl = 0xED04, comesNext = 1 << 23;
    host::Machine machine("QOR_Pravo-Orvik", {});
    MProfileProgram program;
    program.code({0xE7FE}); // b to itself
    program.loadInto(machine);
    machine.run(100);
    auto &space = *dynamic_cast<CoreStateM &>(machine.getCore().getState()).controlSpace;
    const auto read = [&](std::uint32_t offset) {
        std::uint32_t value = 0;
        space.read(offset, 4, value, SystemControlSpace::Source::Debugger, msecurity::Secure);
        return value;
    };
    const auto write = [&](std::uint32_t offset, std::uint32_t value) { space.write(offset, 4, value, SystemControlSpace::Source::Debugger, msecurity::Secure); };
    write(haltingControl, 0xA05F0003);
    machine.run(100);
    EXPECT_TRUE(read(haltingControl) & halted);
    EXPECT_FALSE(read(interruptControl) & comesNext);
    write(setEnable, 1);
    write(setPending, 1);
    EXPECT_TRUE(read(interruptControl) & comesNext);
    constexpr std::uint32_t catches = 0xEDFC, atReset = 1, causes = 0xED30, wasCaught = 8, resetControl = 0xED0C;
    write(catches, atReset);
    write(resetControl, 0x05FA0004);
    machine.run(100);
    EXPECT_TRUE(read(haltingControl) & halted);
    EXPECT_TRUE(read(causes) & wasCaught);
    kq::Signal reset;
    kq::connectPorts(reset, machine.getModel().findPort("poreset"));
    reset.drive(true);
    reset.drive(false);
    machine.run(100);
    EXPECT_FALSE(read(haltingControl) & 1);
    EXPECT_EQ(read(catches), 0u);
}

// Of each exception, trace tools get three packets: it begins, it ends, and what goes on then.
TEST(MProfileDebug, TellsTraceToolsWhereExceptionsReturn)
{
    constexpr std::uint32_t supervisorCall = 11, begins = 1 << 12, ends = 2 << 12, goesOn = 3 << 12;
    MProfileProgram program;
    program.handler(supervisorCall, handlerCode, [&] { program.returnToCaller(); });
    program.write(monitorControl, traceEnable);
    program.write(ports + 0xFB0, 0xC5ACCE55); // unlocks the registers, of some models
    program.write(ports + 0xE80, 9);          // with packets of the watchpoint unit
    program.write(watchpoints, 1 << 16);      // which sends them for exceptions
    program.svc();
    program.exit(0);
    for (const char *const model : {"QOR_Pravo-Pelko", "QOR_Pravo-Plovo"}) {
        host::Machine machine(model, {});
        program.loadInto(machine);
        std::vector<std::uint64_t> packets;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ITM"),
                                           [&](const host::TraceEvent &event) { packets.push_back(event.number("PACKET_PAYLOAD")); });
        machine.run(1000);
        EXPECT_EQ(packets, (std::vector<std::uint64_t>{begins | supervisorCall, ends | supervisorCall, goesOn})) << model;
    }
}

// VLSTM and VLLDM stop after a watched word as other loads and stores do.
TEST(MProfileDebug, WatchesFloatingPointContexts)
{
    constexpr std::uint32_t floatingPointControl = space + 0xF34, comparator = watchpoints + 0x30, anyAccessOfAWord = 0x814;
    for (const std::uint16_t instruction : {0xEC25, 0xEC35}) { // vlstm r5; vlldm r5
        MProfileProgram program;
        program.handler(debugMonitor, handlerCode, [&] { program.exit(4); });
        program.write(space + 0xD88, 0xF << 20);
        program.write(floatingPointControl, 1u << 31); // registers are saved at once, and not lazily
        program.write(monitorControl, monitorEnable | traceEnable);
        program.write(comparator, variable);
        program.write(comparator + 8, anyAccessOfAWord);
        program.mov(4, 0);
        program.mov(5, variable);
        program.code({0xEE00, 0x0A10}); // vmov s0, r0
        program.code({instruction, 0x0A00, 0x3401, 0x3401}); // adds r4, #1, twice
        program.exit(4);
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), "0") << std::hex << instruction;
    }
}

// From version 8 on, sizes say whether two comparators fit together. Where they don't, nothing matches.
TEST(MProfileDebug, ComparesWithPairsThatFit)
{
    constexpr std::uint32_t code = 0x500, instruction = 2, instructionLimit = 3, address = 4, addressLimit = 7, value = 11;
    constexpr struct {
        std::uint32_t match, size, next, nextSize;
        const char *matches;
    } cases[] = {
        {address, 0, addressLimit, 0, "1"},         {address, 2, addressLimit, 0, "0"},         {address, 2, value, 2, "1"},
        {address, 2, value, 1, "0"},                {instruction, 1, instructionLimit, 1, "1"}, {instruction, 1, instructionLimit, 2, "0"},
    };
    for (const auto &[match, size, next, nextSize, matches] : cases) {
        const std::uint32_t comparator = watchpoints + (next == value ? 0x40 : 0x20), start = match == instruction ? code : variable;
        MProfileProgram program;
        program.data(variable, 0);
        program.write(monitorControl, traceEnable);
        program.write(comparator, start);
        program.write(comparator + 0x10, next == value ? 0 : start + 8);
        program.write(comparator + 0x18, next | nextSize << 10);
        program.write(comparator + 8, match | size << 10);
        program.branchTo(code | 1);
        program.at(code);
        program.read(0, variable);
        program.read(0, comparator + 8);
        program.code({0x0E00, 0x2101, 0x4008}); // lsrs r0, #24; movs r1, #1; ands r0, r1
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), matches) << match << " " << size << " " << next << " " << nextSize;
    }
}

// Also of a pair, each comparator notes and traces what its own register says.
TEST(MProfileDebug, EachComparatorOfAPairDoesWhatItIsAskedFor)
{
    constexpr std::uint32_t code = 0x500, instruction = 2, instructionLimit = 3, write = 5, addressLimit = 7, value = 11, writeWithValue = 13, ofWords = 2 << 10, ofHalfwords = 1 << 10;
    constexpr std::uint32_t onlyNotes = 0, sendsMatch = 2 << 4, sendsMore = 3 << 4, stored = 0x1234;
    const struct {
        std::uint32_t first, second;
        std::vector<std::uint64_t> packets;
        std::uint32_t matches; // a bit for each
    } cases[] = {
        {write | onlyNotes, addressLimit | onlyNotes, {}, 1},
        {write | onlyNotes, addressLimit | sendsMore, {0x4F, variable}, 3},
        {write | sendsMore, addressLimit | onlyNotes, {0x47, code}, 1},
        {writeWithValue | sendsMore, addressLimit | sendsMore, {0x47, code, 0x8F, stored, 0x4F, variable}, 3},
        {instruction | onlyNotes, instructionLimit | sendsMore | ofHalfwords, {0x57, code}, 3},
        {write | onlyNotes | ofWords, value | sendsMatch | ofWords, {0x75, 1}, 3},
        {write | sendsMatch | ofWords, value | onlyNotes | ofWords, {0x65, 1}, 3},
    };
    for (const auto &[first, second, packets, matches] : cases) {
        const bool hasValue = (second & 15) == value, ofCode = (first & 15) == instruction;
        const std::uint32_t comparator = watchpoints + (hasValue ? 0x40 : 0x20);
        MProfileProgram program;
        program.write(monitorControl, traceEnable);
        program.write(ports + 0xE80, 1 | 1 << 3); // the trace unit is on, also for packets of other units
        program.write(comparator, ofCode ? code : variable);
        program.write(comparator + 0x10, hasValue ? stored : ofCode ? code : variable + 8);
        program.write(comparator + 0x18, second);
        program.write(comparator + 8, first);
        program.mov(6, variable);
        program.mov(7, stored);
        program.branchTo(code | 1);
        program.at(code);
        program.store(7, 6);
        exitWithMatches(program, comparator + 8, comparator + 0x18);
        host::Machine machine("QOR_Pravo-Pelko", {});
        program.loadInto(machine);
        std::vector<std::uint64_t> sent;
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ITM"), [&](const host::TraceEvent &event) {
            sent.push_back(event.number("PACKET_HEADER"));
            sent.push_back(event.number("PACKET_PAYLOAD"));
        });
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), std::to_string(matches)) << std::hex << first << ' ' << second;
        EXPECT_EQ(sent, packets) << std::hex << first << ' ' << second;
    }
}

// A wider access has other bytes beside those that a pair watches.
TEST(MProfileDebug, ComparesAValueAtItsAddress)
{
    constexpr std::uint32_t comparator = watchpoints + 0x40, write = 5, linkedValue = 11;
    const struct {
        std::uint32_t log2Size, offset, value;
        const char *matches;
    } cases[] = {{0, 0, 0x78, "1"}, {0, 0, 0x56, "0"}, {0, 1, 0x56, "1"}, {1, 2, 0x1234, "1"}, {1, 2, 0x5678, "0"}, {2, 0, 0x12345678, "1"}};
    for (const auto &[log2Size, offset, value, matches] : cases) {
        MProfileProgram program;
        program.write(monitorControl, traceEnable);
        program.write(comparator, variable + offset);
        program.write(comparator + 0x10, value);
        program.write(comparator + 0x18, linkedValue | log2Size << 10);
        program.write(comparator + 8, write | log2Size << 10);
        program.write(variable, 0x12345678);
        exitWithMatches(program, comparator + 0x18);
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), matches) << log2Size << ' ' << offset << std::hex << ' ' << value;
    }
}

TEST(MProfileDebug, MatchesCyclesThatAreStillToCome)
{
    const struct {
        const char *model;
        host::Settings settings;
        std::uint32_t second; // what the second comparator waits for
        const char *matches;
    } cases[] = {
        {"QOR_Sarnv8M", {{"baseline", "0"}, {"DWT_FUNCTION1.ID", "11"}}, 900, "3"},
        {"QOR_Sarnv8M", {{"baseline", "0"}, {"DWT_FUNCTION1.ID", "11"}}, 100, "1"},
        {"QOR_Pravo-Pelko", {}, 900, "1"}, // only the first one can compare cycles
    };
    for (const auto &[model, settings, second, matches] : cases) {
        MProfileProgram program;
        const auto wait = [&] {
            program.mov(4, 100);
            program.code({0x3C01, 0xD1FD}); // subs r4, #1; bne
        };
        program.write(monitorControl, traceEnable);
        program.write(watchpoints + 0xFB0, 0xC5ACCE55);
        program.write(watchpoints, 1);
        wait();
        for (const auto &[comparator, cycles] : {std::pair(0x30u, second), {0x20u, 1000u}}) {
            program.write(watchpoints + comparator, cycles);
            program.write(watchpoints + comparator + 8, 1);
        }
        for (int i = 0; i < 5; ++i)
            wait();
        exitWithMatches(program, watchpoints + 0x28, watchpoints + 0x38);
        EXPECT_EQ(program.run(model, settings), matches) << model << second;
    }
}
