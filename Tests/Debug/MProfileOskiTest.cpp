// Tests the component debug interface of M-profile cores.

#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Debug/AttachedDebugger.h"
#include "Framework/ComponentTrace.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"

#include <algorithm>
#include <utility>

// The registers that an M-profile core has in memory, by their names: not those of other models.
TEST(MProfileOski, ShowsThePrivateBus)
{
    // Each model has one name that it must show and one that it must not. The absent name is close
    // to a real one, such as NVIC_ISER0 where the model says NVIC_ISER.
    const struct {
        const char *model, *present, *absent;
    } cases[] = {
        {"QOR_Pravo-Odmar", "NVIC_ISER", "NVIC_ISER0"},
        {"QOR_Pravo-Orvik", "MPU_RASR_A3", "VTOR_S"},
        {"QOR_Pravo-Pelko", "MPU_RLAR_A3_NS", "NVIC_ISER1"},
        {"QOR_Pravo-Padwin", "SAU_RBAR", "CFSR_S"},
    };
    for (const auto &[model, present, absent] : cases) {
        host::Machine machine(model, {});
        AttachedDebugger debugger(machine, "cluster");
        // The list of registers is fetched once, when the lambda is made, and serves both lookups.
        const auto has = [registers = debugger.registers()](std::string_view name) {
            return std::ranges::any_of(registers, [name](const auto &info) { return info.name == name; });
        };
        EXPECT_TRUE(has(present)) << model;
        EXPECT_FALSE(has(absent)) << model;
    }
}

TEST(MProfileOski, ShowsBothStackPointersAndWhatStopsTheCore)
{
    host::Machine machine("QOR_Pravo-Pelko", {});
    AttachedDebugger debugger(machine, "cluster");
    debugger.write("R13_PROCESS_NS", 0x2000);
    EXPECT_EQ(debugger.read("R13_PROCESS_NS"), 0x2000u);
    // The core starts in Secure state on its main stack, so R13 and R13_MAIN_S have to show the
    // same value.
    EXPECT_EQ(debugger.read("R13_MAIN_S"), debugger.read("R13"));
    EXPECT_EQ(debugger.read("Secure_HARDFAULT"), 0u);
    EXPECT_EQ(debugger.read("SECURITY_STATE"), 0u);
}

// After a reset, the core has yet to read SP and PC from its vectors. It still does when a debugger writes back the values that it has
// read.
TEST(MProfileOski, LeavesTheStartToTheVectorsUnlessADebuggerSaysOtherwise)
{
    MProfileProgram program;
    // The exit code is r5, so it tells which stack pointer the core had at its first instruction.
    program.code({0x466D}); // mov r5, sp
    program.exit(5);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    AttachedDebugger debugger(machine, "cluster");
    // The first round starts from a new machine and the second from a reset one.
    for (unsigned start = 0; start < 2; ++start) {
        for (const char *const name : {"R15", "R13", "R13_MAIN_S"})
            debugger.write(name, debugger.read(name));
        EXPECT_EQ(machine.run(1000).exitCode, static_cast<int>(MProfileProgram::stackTop)) << start;
        machine.reset();
    }
    // This value differs from the one that a read would give, so it has to win over the stack
    // pointer in the vectors.
    debugger.write("R13", 0x1000);
    EXPECT_EQ(machine.run(1000).exitCode, 0x1000);
    // A new PC counts even if the core had the same one before the reset, here after the first instruction.
    debugger.write("R15", MProfileProgram::codeStart + 2);
    machine.reset();
    // Starting two bytes later skips the mov, so r5 never receives stackTop. If the write were
    // dropped as no change, the core would start from its vectors and exit with stackTop.
    debugger.write("R15", MProfileProgram::codeStart + 2);
    EXPECT_NE(machine.run(1000).exitCode, static_cast<int>(MProfileProgram::stackTop));
}

TEST(MProfileOski, ReachesBothSecurityStates)
{
    host::Machine machine("QOR_Pravo-Pelko", {});
    AttachedDebugger debugger(machine, "cluster");
    // The two states get different values, so a write that landed in the wrong bank would show in
    // one of the reads.
    debugger.write("VTOR_S", 0x1000);
    debugger.write("VTOR_NS", 0x2000);
    EXPECT_EQ(debugger.read("VTOR_S"), 0x1000u);
    EXPECT_EQ(debugger.read("VTOR_NS"), 0x2000u);
    debugger.write("CFSR_S", 0x30000);
    // For software, ones clear bits here: after 0x30000, writing 0x10000 would leave 0x20000. A
    // debugger's write stores the value itself, so 0x10000 remains.
    debugger.write("CFSR_S", 0x10000);
    EXPECT_EQ(debugger.read("CFSR_S"), 0x10000u) << "what is written, not what remains of ones";
}

// Writing all ones and reading back shows which bits a model has. CFSR_S and CFSR_NS differ in
// bits 8 to 15, the bus fault causes: 0x031FBFBB against 0x031F00BB. CFSR of the Orvik model lacks
// bit 20, the stack overflow cause, and its DFSR has five causes where the Plovo model has six.
TEST(MProfileOski, SetsOnlyCausesOfFaultsThatThereAre)
{
    const struct {
        const char *model, *name;
        std::uint32_t causes;
    } registers[] = {
        {"QOR_Pravo-Orvik", "CFSR", 0x030FBFBB}, {"QOR_Pravo-Plovo", "CFSR_S", 0x031FBFBB}, {"QOR_Pravo-Plovo", "CFSR_NS", 0x031F00BB},
        {"QOR_Pravo-Plovo", "HFSR", 0xC0000002}, {"QOR_Pravo-Plovo", "SFSR", 0xFF}, {"QOR_Pravo-Orvik", "DFSR", 0x1F}, {"QOR_Pravo-Plovo", "DFSR", 0x3F},
    };
    for (const auto &[model, name, causes] : registers) {
        host::Machine machine(model, {});
        AttachedDebugger debugger(machine, "cluster");
        debugger.write(name, 0xFFFFFFFF);
        EXPECT_EQ(debugger.read(name), causes) << model << ' ' << name;
    }
}

// Software has to write a region's number before it reads the region, and the core then forgets the loops whose branches cost no time.
TEST(MProfileOski, ReadsRegionsWithoutCostingTheProgramTime)
{
    constexpr std::uint32_t configuration = MProfileProgram::systemControl + 0xD14, knowsLoops = 1 << 19, alignsStack = 1 << 9;
    MProfileProgram program;
    program.write(configuration, knowsLoops | alignsStack);
    program.mov(0, 1000);
    program.countTurns();
    program.exit(5);
    std::uint64_t counts[2];
    // Both rounds run the same program in the same two portions, 100 and then 10,000. The read
    // between them is the only difference, so unequal counts could come only from the debugger.
    for (const bool isWatched : {false, true}) {
        host::Machine machine("QOR_Pravo-Plovo", {});
        program.loadInto(machine);
        machine.run(100);
        // The debugger is a temporary that is gone at the end of this statement, so the second
        // portion runs without it.
        if (isWatched)
            AttachedDebugger(machine, "cluster").read("MPU_RBAR_S1");
        machine.run(10'000);
        counts[isWatched] = machine.instructionCount();
    }
    EXPECT_EQ(counts[true], counts[false]);
}

// A debugger that accesses a region leaves the number that the program has selected, so that trace tools see no change.
TEST(MProfileOski, ReachesRegionsUnseen)
{
    for (const auto &[model, ofRegion] : {std::pair("QOR_Pravo-Orvik", "MPU_RASR5"), {"QOR_Pravo-Pelko", "MPU_RBAR_NS5"}, {"QOR_Pravo-Pelko", "SAU_RBAR3"}}) {
        host::Machine machine(model, {});
        AttachedDebugger debugger(machine, "cluster");
        int changes = 0;
        // Counts the reported updates of system registers. The region number is one, so selecting
        // a region and putting the old number back would show up here.
        const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE32"), [&](const host::TraceEvent &) { ++changes; });
        debugger.write(ofRegion, 0); // the first write also reports what has changed before
        changes = 0;
        // The value differs from the 0 written before, so the read proves that the write arrived.
        // The counter covers both the write and the read, since it is checked after them.
        debugger.write(ofRegion, 0x20);
        EXPECT_EQ(debugger.read(ofRegion), 0x20u) << model;
        EXPECT_EQ(changes, 0) << model << ' ' << ofRegion;
    }
}

// A debugger enables halting by the core's own registers: at a breakpoint instruction, at a fault, and at a watched address.
// Nothing halts where the platform forbids debugging.
TEST(MProfileOski, HaltsTheCore)
{
    // DHCSR ignores writes that lack 0xA05F in their upper half; the lowest bit of enable then
    // permits halting. The program has its first endless loop at 0x408, the instruction under test
    // at stopAddress, 0x40A, and the second loop at 0x40C.
    constexpr std::uint32_t enable = 0xA05F0001, isHalted = 1 << 17, catchHardFaults = 1 << 10, traceEnable = 1 << 24, stopAddress = 0x40A;
    const struct {
        const char *rule;
        std::uint16_t instruction;
        std::uint32_t monitorControl;
        std::uint64_t pc, cause;
    } cases[] = {
        {"breakpoint", 0xBE10, 0, stopAddress, 2},
        {"fault", 0xDE00, catchHardFaults, 0x600, 8},
        {"watched address", 0x6000, traceEnable, stopAddress + 2, 4}, // str r0, [r0]
    };
    for (const auto &test : cases) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] { program.code({0xE7FE}); });
        program.mov(0, 0x9000);
        program.code({0xE7FE, test.instruction, 0xE7FE}); // b .; the instruction; b .
        host::Machine machine("QOR_Pravo-Orvik", {});
        program.loadInto(machine);
        AttachedDebugger debugger(machine, "cluster");
        machine.run(1);
        debugger.write("DHCSR", enable);
        // Trace is enabled in the third case only, so the comparator that is set up below does
        // nothing in the other two.
        debugger.write("DEMCR", test.monitorControl);
        debugger.write("DWT_COMP1", 0x9000);
        debugger.write("DWT_FUNCTION1", 6);
        // Takes the core out of the first endless loop and onto the instruction under test.
        debugger.write("R15", stopAddress);
        machine.run(1000);
        EXPECT_TRUE(debugger.read("DHCSR") & isHalted) << test.rule;
        EXPECT_EQ(debugger.read("R15"), test.pc) << test.rule;
        EXPECT_EQ(debugger.read("DFSR"), test.cause) << test.rule;

        // The PC moves on to the last loop before the core resumes; otherwise it would meet the
        // same instruction again and halt once more. Writing DHCSR without the halt request is
        // what lets the core go.
        debugger.write("R15", stopAddress + 2);
        debugger.write("DHCSR", enable);
        machine.run(10);
        EXPECT_FALSE(debugger.read("DHCSR") & isHalted) << test.rule;

        kq::Signal permission;
        kq::connectPorts(permission, machine.getModel().findPort("dbgen"));
        // With dbgen low, the same instruction must not halt the core, though DHCSR, DEMCR and the
        // comparator are still set up from before.
        permission.setValue(kq::Signal::Clear);
        debugger.write("R15", stopAddress);
        machine.run(1000);
        EXPECT_FALSE(debugger.read("DHCSR") & isHalted) << test.rule;
    }
}

// Two views of the same core are compared: a bus master at the ahbd port, which is subject to the
// permissions, and the attached debugger, which shows what the registers really hold.
TEST(MProfileOski, GivesDebuggersOfUnprivilegedCodeOnlyWhatIsTheirs)
{
    constexpr std::uint32_t vectors = 0xE000ED08, configuration = 0xE000ED14, errors = 0xE0005000, identification = 0xE000ED00;
    host::Machine machine("QOR_Pravo-Plovo", {});
    machine.run(1);
    AttachedDebugger debugger(machine, "cluster");
    debugger.write("VTOR_S", 0x1000);
    // The permission for unprivileged debugging is given while dbgen is still high. Clearing dbgen
    // then leaves the outside master with that permission alone.
    debugger.write("DAUTHCTRL", 0x600);
    kq::Signal permission;
    kq::connectPorts(permission, machine.getModel().findPort("dbgen"));
    permission.setValue(kq::Signal::Clear);
    qx::TestMaster outside(machine.getModel().findPort("ahbd"));
    // Returns the result of the access instead of its data, which the read32 and write32 calls do
    // not show. The value is the lambda's own copy, so a read can store into it.
    const auto access = [&]<class Access>(std::uint32_t address, std::uint32_t value = 0) { return outside.access<Access>(address, &value, 2); };
    EXPECT_NE(outside.read32(identification), 0u);
    // The register holds 0x1000, so the 0 shows that its content is hidden. The write below is
    // dropped without an error, as the debugger's two reads prove for both states.
    EXPECT_EQ(outside.read32(vectors), 0u);
    outside.write32(vectors, 0x2000);
    EXPECT_EQ(debugger.read("VTOR_S"), 0x1000u);
    EXPECT_EQ(debugger.read("VTOR_NS"), 0u);
    EXPECT_EQ(access.operator()<qx::AccessRead>(configuration), qx::Tx_Result::Ok);
    // Three outcomes are told apart here: the configuration register can be read but not written,
    // and the error registers refuse even a read.
    EXPECT_EQ(access.operator()<qx::AccessWrite>(configuration), qx::Tx_Result::SlaveError);
    EXPECT_EQ(access.operator()<qx::AccessRead>(errors), qx::Tx_Result::SlaveError);
    constexpr std::uint32_t toOtherState = 0x20000, tracePrivileges = 0xE0000E40;
    // The registers of the other state are 0x20000 higher, here at 0xE002ED14.
    EXPECT_EQ(access.operator()<qx::AccessRead>(configuration + toOtherState), qx::Tx_Result::Ok);
    outside.write32(tracePrivileges, 15);
    EXPECT_EQ(debugger.read("ITM_TPR"), 0u);
    constexpr std::uint32_t trigger = 0xE000EF00;
    // Writing 3 would make interrupt 3 pending, which is bit 3 of NVIC_ISPR0. The register stays
    // 0, so the request was ignored.
    outside.write32(trigger, 3);
    EXPECT_EQ(debugger.read("NVIC_ISPR0"), 0u);
}

TEST(MProfileOski, TellsOfAWatchedAccessAcrossPagesAsAWhole)
{
    constexpr std::uint64_t page = 0xA000;
    // The load takes four bytes from 0x9FFE, two on each side of the page boundary at 0xA000.
    // Watching 0x9FFF hits the first part and watching 0xA000 the second; both have to report
    // address 0x9FFE and size 4, not the part that was hit.
    for (const std::uint64_t watched : {page - 1, page}) {
        MProfileProgram program;
        program.mov(0, page - 2);
        program.code({0x6801, 0x4608}); // ldr r1, [r0]; mov r0, r1
        program.exit(0);
        host::Machine machine("QOR_Pravo-Pelko", {});
        program.loadInto(machine);
        AttachedDebugger debugger(machine, "cluster");
        debugger.startStopped();
        zorvane::OskiBptRequest_t watch = AttachedDebugger::at(zorvane::OskiBptMemory, watched);
        watch.trigger = zorvane::OskiTriggerRead;
        const std::uint32_t id = debugger.setBreakpoint(watch);
        EXPECT_EQ(debugger.go(), id);
        EXPECT_EQ(debugger.read("memoryBptAccessVA"), page - 2) << watched;
        EXPECT_EQ(debugger.read("memoryBptAccessSize"), 4u) << watched;
        // The core is let go before the program is finished, since it is still stopped at the
        // watched access.
        debugger.letGo();
        debugger.finish();
    }
}

// The program watches one of its own instructions, and a debugger stops there. Each gets the core on.
TEST(MProfileOski, StopsAtAnInstructionThatTheProgramWatches)
{
    constexpr std::uint32_t taken = 0x9000, monitorAndTraceEnable = 1 << 16 | 1 << 24, place = 0x500;
    // The two models encode the comparator's function differently, hence a value for each.
    for (const auto &[model, function] : {std::pair("QOR_Pravo-Orvik", 4), {"QOR_Pravo-Pelko", 0x412}}) {
        MProfileProgram program;
        program.handler(12, 0x600, [&] { // DebugMonitor
            program.count(taken);
            program.returnToCaller();
        });
        program.write(taken, 0);
        program.write(MProfileProgram::systemControl + 0xDFC, monitorAndTraceEnable);
        // Comparator 0 gets its address before its function, so it does not start matching at an
        // old address.
        program.write(0xE0001020, place);
        program.write(0xE0001028, function);
        program.mov(5, 0);
        // The lowest bit of a branch target selects Thumb code, the only kind that these cores
        // run; the instruction itself is at 0x500.
        program.branchTo(place | 1);
        program.at(place);
        program.code({0x3501, 0xE7FD}); // adds r5, #1; b to it
        host::Machine machine(model, {});
        program.loadInto(machine);
        AttachedDebugger debugger(machine, "cluster");
        debugger.startStopped();
        const std::uint32_t id = debugger.breakAt(place);
        // The debugger stops before the add. From one stop to the next, the core does one add and
        // takes one monitor exception, so r5 and the counter both equal the turn: 0, 1, 2. A lost
        // or repeated exception would part them.
        for (std::uint32_t turn = 0; turn < 3; ++turn) {
            EXPECT_EQ(debugger.go(), id) << model;
            EXPECT_EQ(debugger.read("R5"), turn) << model;
            EXPECT_EQ(static_cast<std::uint32_t>(debugger.readMemory(0, taken)), turn) << model;
        }
        // The step returns 0 as it meets no breakpoint, and it ends at the branch after the add,
        // 0x502, not in the handler.
        EXPECT_EQ(debugger.step(), 0u) << model;
        EXPECT_EQ(debugger.read("R15"), place + 2) << model;
    }
}

// A test bench that compares the core with another one decides when the core takes which exception.
TEST(MProfileOski, ATestBenchChoosesWhenAnExceptionComes)
{
    constexpr unsigned pendSv = 14;
    constexpr std::uint32_t interruptControl = MProfileProgram::systemControl + 0xD04, taken = 0x2000, setPending = 1 << 28;
    MProfileProgram program;
    // Exception entry saves r0 to r3, r12 and lr, but not r6 and r7, so the handler keeps those
    // itself. Popping the saved lr into pc returns from the exception.
    program.handler(pendSv, 0x600, [&] {
        program.code({0xB5C0}); // push {r6, r7, lr}
        program.count(taken);
        program.code({0xBDC0}); // pop {r6, r7, pc}
    });
    // The main program asks for PendSV again and again, so the number taken depends only on what
    // the test bench allows.
    const std::uint32_t start = program.here();
    program.write(interruptControl, setPending);
    program.branchTo(start | 1);
    host::Machine machine("QOR_Pravo-Orvik", {{"scheduler_mode", "3"}});
    program.loadInto(machine);
    AttachedDebugger debugger(machine);
    // Memory keeps the total since the start, so the difference gives the exceptions of this run
    // alone.
    const auto countTaken = [&] {
        std::uint32_t before = 0, after = 0;
        machine.read(taken, &before, sizeof before);
        machine.run(1000);
        machine.read(taken, &after, sizeof after);
        return after - before;
    };
    EXPECT_GT(countTaken(), 10u);
    debugger.write("SUPPRESS_EXCEPTION_PEND", pendSv);
    EXPECT_LE(countTaken(), 1u) << "one may have been pending";
    EXPECT_EQ(countTaken(), 0u);
    // A suppressed exception still shows as pending in bit 28. Bits 12 to 20 name the exception
    // that comes next: 0 while DHCSR masks interrupts, which gives 0x10000000, and 14 without the
    // mask, which gives 0x1000E000.
    for (const auto &[masksInterrupts, next] : {std::pair(0xA05F0009, 0u), {0xA05F0000, pendSv}}) {
        debugger.write("DHCSR", masksInterrupts);
        EXPECT_EQ(debugger.read("ICSR") & (setPending | 0x1FF << 12), setPending | next << 12);
    }
    // An injected exception comes although it is still suppressed, and just once, whatever the
    // program asks for.
    debugger.write("INJECT_EXCEPTION", pendSv);
    EXPECT_EQ(countTaken(), 1u);
    debugger.write("UNSUPPRESS_EXCEPTION_PEND", pendSv);
    EXPECT_GT(countTaken(), 10u);
}

// Also of a timer that the core lacks
TEST(MProfileOski, ATestBenchNamesTheStateWhoseExceptionComes)
{
    constexpr unsigned pendSv = 14, sysTick = 15, ofNonSecure = 0x200;
    constexpr std::uint32_t isPending = 1 << 28, clear = 1 << 27;
    MProfileProgram program;
    program.handler(sysTick, 0x600, [&] {
        program.mov(0, 5);
        program.exit(0);
    });
    program.code({0xE7FE}); // b to itself
    // Without its timer, the core cannot raise SysTick by itself, so the exit through that handler
    // proves the injection.
    host::Machine machine("QOR_Pravo-Padwin", {{"scheduler_mode", "3"}, {"SYST", "0"}});
    program.loadInto(machine);
    machine.run(10);
    AttachedDebugger debugger(machine);
    for (const auto &[state, name, other] : {std::tuple(0u, "ICSR_S", "ICSR_NS"), {ofNonSecure, "ICSR_NS", "ICSR_S"}}) {
        // The state is a flag above the exception number: 14 means the Secure PendSV and 0x20E the
        // Non-secure one.
        debugger.write("INJECT_EXCEPTION", pendSv | state);
        EXPECT_EQ(debugger.read(name) & isPending, isPending) << name;
        EXPECT_EQ(debugger.read(other) & isPending, 0u) << name;
        // The core does not run in this loop, so the exception stays pending until it is cleared.
        // Otherwise the next round would find it in the register that has to be 0.
        debugger.write(name, clear);
    }
    debugger.write("INJECT_EXCEPTION", sysTick);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "5");
}

// What a debugger writes can go to a coupled memory, whether it is on or off, and to the memory behind it.
TEST(MProfileOski, WritesBehindCoupledMemoriesToo)
{
    constexpr std::uint32_t place = 0x20001000, control = 0xE000EF94, value = 7;
    for (const char *const isEnabled : {"0", "1"}) {
        MProfileProgram program;
        // The nops keep the program away from the control register during run(1), so the debugger
        // writes while the memory is still on or off as the parameter says.
        program.code({0xBF00, 0xBF00}); // nops
        // The program reads the same address twice: r4 with the coupled memory on, r5 with it off,
        // which reaches the memory behind it.
        for (const unsigned result : {4u, 5u}) {
            program.write(control, result == 4); // DTCMCR
            // The barriers make the switch take effect before the read that follows.
            program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
            program.read(result, place);
        }
        program.code({0x0124, 0x1960}); // lsls r4, #4; adds r0, r4, r5
        program.exit(0);
        host::Machine machine("QOR_Pravo-Ovrat", {{"dtcm_enable", isEnabled}, {"duplicate_OSKI_TCM_writes", "1"}});
        program.loadInto(machine);
        machine.run(1);
        AttachedDebugger(machine).writeMemory(0, place, &value, sizeof value);
        // Two sevens combine to 7 * 16 + 7 = 0x77. A write that reached one memory only would
        // spoil one of the digits.
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), std::to_string(0x77)) << isEnabled;
    }
}

// An access of any size to a bit's own address changes that bit alone.
TEST(MProfileOski, SetsBitsThroughTheirAddresses)
{
    // Each bit has a word of its own from 0x22000000 on: 32 bytes for each byte and 4 for each
    // bit. This gives 0x22040040 for bit 16 of the word at 0x20002000.
    constexpr std::uint32_t place = 0x20002000, bit16 = 0x22000000 + 0x2000 * 32 + 16 * 4;
    host::Machine machine("QOR_Pravo-Orvik", {});
    machine.run(1);
    AttachedDebugger debugger(machine);
    for (const std::uint32_t size : {1, 2, 4, 8, 16}) {
        // Bit 16 is clear and its neighbour, bit 17, is set. A wide write that spilled its zeros
        // into the next bits would clear bit 17 and show in the comparison.
        const std::uint32_t before[4] = {0x22222222, 0x44444444, 0x88888888, 0x11111111};
        const std::uint64_t isSet[2] = {1, 0};
        std::uint8_t after[16], bit[16];
        std::uint32_t done = 0;
        debugger.writeMemory(0, place, before, sizeof before);
        EXPECT_EQ(debugger.target.OskiMemWrite({0, 0, bit16}, 1, size, reinterpret_cast<const std::uint8_t *>(isSet), &done), zorvane::OskiStatusOk);
        EXPECT_EQ(debugger.target.OskiMemRead({0, 0, place}, 16, 1, after, &done), zorvane::OskiStatusOk);
        EXPECT_EQ(debugger.target.OskiMemRead({0, 0, bit16}, 1, size, bit, &done), zorvane::OskiStatusOk);
        EXPECT_EQ(bit[0], 1) << size;
        std::uint8_t expected[16];
        std::memcpy(expected, before, sizeof before);
        // Bit 16 is the lowest bit of the third byte, which goes from 0x22 to 0x23.
        expected[2] |= 1;
        EXPECT_EQ(std::memcmp(after, expected, sizeof after), 0) << "by " << size << " bytes";
    }
    for (const std::uint32_t size : {0u, 3u, 32u, ~0u}) {
        std::uint8_t bytes[64] = {};
        // Starts at 1, so the 0 checked below must come from the refused call.
        std::uint32_t done = 1;
        EXPECT_NE(debugger.target.OskiMemWrite({0, 0, place}, 1, size, bytes, &done), zorvane::OskiStatusOk) << size;
        EXPECT_EQ(done, 0u) << size;
    }
}

// Debuggers find the data of the cache in the space of physical memory, whether the core has a Secure state or not.
TEST(MProfileOski, FindsPhysicalMemoryBehindTheCache)
{
    constexpr std::uint32_t variable = 0x20109000, invalidate = MProfileProgram::systemControl + 0xF5C, physical = 1, other = 55;
    for (const char *const hasStates : {"1", "0"}) {
        MProfileProgram program;
        // The line is invalidated before the cache goes on, so no old line can take the place of
        // the variable.
        program.write(invalidate, variable);
        program.write(MProfileProgram::systemControl + 0xD14, 0x200 | 1 << 16); // CCR: the data cache is on
        program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
        program.write(variable, 77);
        const std::uint32_t written = program.here();
        program.code({0xBF00}); // nop
        program.read(5, variable);
        program.exit(5);
        host::Machine machine("QOR_Pravo-Plovo", {{"SECEXT", hasStates}, {"dcache-state_modelled", "1"}});
        program.loadInto(machine);
        AttachedDebugger debugger(machine);
        // Goes one step at a time to just after the store, before the program reads the variable.
        // The assertion ends the test if the program finishes early, where the loop would never
        // end.
        while (debugger.read("R15") != written)
            ASSERT_EQ(machine.run(1).end, host::Machine::Result::LimitReached);
        EXPECT_EQ(static_cast<std::uint32_t>(debugger.readMemory(physical, variable)), 77u) << "SECEXT " << hasStates;
        debugger.writeMemory(physical, variable, &other, sizeof other);
        // The program reads through its cache, so 55 shows that the debugger's write also reached
        // what the core sees there, not only the memory behind it.
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "55") << "SECEXT " << hasStates;
    }
}
