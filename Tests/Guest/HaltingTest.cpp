// Tests external debuggers that halt A64 cores, and have them execute instructions in debug state.

#include "Core/Component/Core.h"
#include "Core/Performance/ActivityMonitors.h"
#include "Core/Performance/BranchRecords.h"
#include "Core/Performance/PerformanceMonitors.h"
#include "Core/StateRuvel/CoreStateRuvel.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Debug/External/ClassicRegisterBlock.h"
#include "Debug/External/DebugRegisterBlock.h"
#include "Debug/External/MonitorRegisterBlock.h"
#include "Framework/CorePlugins.h"
#include "Guest/AArch32Kernel.h"
#include "Guest/LeveledProgram.h"
#include "Guest/Pravo32Kernel.h"
#include "Guest/TransactionalProgram.h"
#include "Guest/WarningLog.h"
#include "Host/SavedFiles.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

using Input = V8DebugBackend::Input;

// Offsets of registers, and fields of EDSCR
enum Register : std::uint32_t { EDESR = 0x20, EDECR = 0x24, EDWAR = 0x30, DTRRX = 0x80, EDITR = 0x84, EDSCR = 0x88, DTRTX = 0x8C, EDRCR = 0x90, EDECCR = 0x98,
                                OSLAR = 0x300, EDPRCR = 0x310, EDPRSR = 0x314, DBGBVR0 = 0x400, DBGBCR0 = 0x408, DBGWVR0 = 0x800, DBGWCR0 = 0x808 };
// These are single bits of EDSCR, to be combined or tested one by one. The values on the next line
// are different: they are numbers in its six lowest bits, and are compared as a whole with what
// status() returns.
constexpr std::uint32_t hasError = 1 << 6, haltingDebug = 1 << 14, memoryAccess = 1 << 20, trapsAccesses = 1 << 21, isReady = 1 << 24;
// A core that runs shows 2 here. The other values each stand for one reason for a halt, so a test
// that compares them also proves that the core halted by the expected event and not by some other
// one.
constexpr std::uint32_t running = 2, byBreakpoint = 0x07, byRequest = 0x13, byStep = 0x1B, byExclusiveStep = 0x1F, byWatchpoint = 0x2B, byHlt = 0x2F, byAccess = 0x33, byException = 0x37;

// A debugger that works with the registers of the first core, while the machine runs now and then.
struct ExternalDebugger {
    // Members are initialized in the order of their declaration, so the core is already bound when
    // the register block is made from it. The constructor neither runs nor halts the machine;
    // tests can attach to a core that is halted already, as they do with copied state.
    explicit ExternalDebugger(host::Machine &machine)
        : machine(machine)
        , core(machine.getCore().getRuvelState())
        , block(core, machine.getCore().getSystemRegisters(), 0)
    {
        // Both inputs are opened, so that tests start with a debugger that may halt the core at
        // each level, also in the Secure state. Tests of closed levels have to close an input
        // after the construction, since it would be opened again here.
        block.debug.setInput(Input::Enable, true);
        block.debug.setInput(Input::SecureEnable, true);
        // Releases the lock of the operating system. While it is set, the block refuses to read
        // registers such as EDSCR, and the expectations in read() and write() would fail.
        write(OSLAR, 0);
    }

    // A refused access fails the test but doesn't end it, and gives 0. Tests that expect a refusal
    // therefore call the block themselves. Some reads change what they read: bits of EDPRSR tell
    // of an event once and are 0 at the next read.
    std::uint32_t read(std::uint32_t offset)
    {
        std::uint64_t value = 0;
        EXPECT_TRUE(block.read(offset, 4, value, {})) << std::hex << offset;
        return static_cast<std::uint32_t>(value);
    }
    // Control registers are written with 4 bytes. The address registers of breakpoints and
    // watchpoints hold 64 bits, for which callers pass 8.
    void write(std::uint32_t offset, std::uint64_t value, unsigned bytes = 4) { EXPECT_TRUE(block.write(offset, bytes, value, {})) << std::hex << offset; }

    // Keeps the six lowest bits, so that flags above them, such as errors and readiness, don't
    // disturb comparisons.
    std::uint32_t status() { return read(EDSCR) & 0x3F; }
    // The exception level is in bits 8 and 9. For a halted core it is the one the debugger works
    // at, which DCPS instructions and trapped ones can change without a restart.
    std::uint32_t level() { return read(EDSCR) >> 8 & 3; }
    // The request stands while the machine runs, because the core notices it only as it goes on.
    // It is withdrawn afterwards, so that it no longer stands when the core is restarted.
    void halt()
    {
        block.debug.setInput(Input::HaltRequest, true);
        machine.run(1000);
        block.debug.setInput(Input::HaltRequest, false);
    }
    // When this returns, the core has already executed up to 1000 instructions of the program, or
    // has halted again for another reason. Tests of steps and of caught exceptions rely on the
    // second: they call this once and then look at the new status.
    void restart()
    {
        block.debug.setInput(Input::RestartRequest, true);
        machine.run(1000);
    }
    // Writing EDITR merely hands the instruction over; the core takes it when the machine runs. An
    // instruction that fails leaves the core ready, too, so callers who care have to look at the
    // error bit. Until that bit is cleared through EDRCR, later instructions are dropped.
    void execute(std::uint32_t instruction)
    {
        write(EDITR, instruction);
        machine.run(100);
        EXPECT_TRUE(read(EDSCR) & isReady);
    }
    // The transfer register has 32 bits, so the result is the lower half of the register. The
    // number goes to the five lowest bits of the instruction: for X3, 0xD5130500 becomes
    // 0xD5130503.
    std::uint32_t readRegister(unsigned number)
    {
        execute(0xD5130500 | number); // msr dbgdtrtx_el0, x
        return read(DTRTX);
    }
    // The word has to be there before the instruction that fetches it. The upper half of the
    // register becomes 0, which is why addresses and states sent this way have to fit into 32
    // bits.
    void writeRegister(unsigned number, std::uint32_t value)
    {
        write(DTRRX, value);
        execute(0xD5330500 | number); // mrs x, dbgdtrrx_el0
    }

    // A reference, so the machine has to outlive the debugger. Several debuggers can be attached
    // to one machine, one after the other, and find the core as the last one left it.
    host::Machine &machine;
    CoreStateRuvel &core;
    DebugRegisterBlock block;
};

// The loop has a fixed address, so that tests can name its instructions: the addition is at loop,
// the store at loop + 4, the barrier at loop + 8 and the branch at loop + 12. The 0x40 bytes
// before it leave room for the code that sets up the registers.
constexpr std::uint64_t counter = 0x4000, loop = codeEL1 + 0x40;

// Counts in x3 and in memory, without end.
LeveledProgram counting()
{
    LeveledProgram program;
    program.mov(3, 0);
    program.mov(4, counter);
    program.branch(loop);
    program.at(loop);
    program.addConstant(3, 3, 1);
    program.store(3, 4);
    program.dsb();
    program.branch(loop);
    return program;
}

// Reads 64 bits by way of the machine, not the debugger, so it works whether the core runs or is
// halted.
std::uint64_t wordAt(host::Machine &machine, std::uint64_t address)
{
    std::uint64_t value = 0;
    machine.read(address, &value, sizeof value);
    return value;
}

// Replaces each instruction by nothing, and adds one that only debuggers execute.
struct Usurper final : kq::CoreExtension, kq::CorePlugin<kq::CoreExtension> {
    static constexpr std::uint32_t setX6 = 0x00005678;

    // Claims each instruction, and execute() then reports it as done. A program would come to
    // nothing once the plugin is registered, so whatever still works in the test is due to the
    // debugger's own path.
    bool replaces(const kq::Instruction &) override { return true; }
    bool execute(const kq::Instruction &instruction) override
    {
        if (instruction.opcode == setX6)
            core->writeRegister(6, 8);
        return true;
    }
    // In debug state the plugin claims a single opcode. All others are left to the core, which
    // executes those it knows and reports an error for the rest.
    bool worksInDebugState(const kq::Instruction &instruction) override { return instruction.opcode == setX6; }
    // The plugin and its extension are one object: it remembers the core and returns itself. So it
    // serves one core at a time, and destroy() has nothing to free, as the object belongs to the
    // test.
    kq::CoreExtension *create(kq::ExtensibleCore &newCore) override { return core = &newCore, this; }
    void destroy(kq::CoreExtension *) override {}

    // Null until create() is called, so execute() depends on the registration having come first.
    kq::ExtensibleCore *core = nullptr;
};

}

// A halt and the restart after it give trace tools one event together, of type 11, and no warning
// about a sequence that doesn't fit.
TEST(Halting, IsAStepOfItsOwnForTraceTools)
{
    constexpr std::uint64_t entry = 11;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    auto &registry = machine.getCore().getTraceRegistry();
    std::vector<std::uint64_t> types;
    unsigned warnings = 0;
    // The listeners are attached after the first 1000 instructions, so that the program's own way
    // to EL1 isn't among the events. They change local variables by reference, which are declared
    // before them and so outlive them.
    const host::TraceListener steps(*registry.FindTraceSource("VALDO_EXC"), [&](const host::TraceEvent &event) { types.push_back(event.number("TYPE")); }),
        problems(*registry.FindTraceSource("ArchMsg.Warning.ValdoReconstructor"), [&](const host::TraceEvent &) { ++warnings; });
    ExternalDebugger debugger(machine);
    debugger.halt();
    debugger.restart();
    EXPECT_EQ(types, std::vector{entry});
    EXPECT_EQ(warnings, 0u);
}

// The core leaves a program when it halts and comes back when it restarts, and both are recorded
// like branches. The two types, 33 and 57, tell them apart.
TEST(Halting, IsARecordedBranch)
{
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, brbcr{2, 1, 9, 0, 0};
    constexpr std::uint64_t isAllowed = 3ull << 32, recordsEL1 = 2;
    constexpr unsigned halt = 33, restart = 57;
    LeveledProgram program({{mdcrEL3, isAllowed}});
    program.set(brbcr, recordsEL1);
    // The barrier makes the new setting take effect before the loop begins.
    program.isb();
    program.branch(program.here());
    // The logarithm 3 gives 8 records. The loop's own branches after the restart must not be
    // recorded, or they would push out the two that are looked for within 1000 instructions.
    host::Machine machine("QOR_Sarn-A_MP", {{"has_brbe", "1"}, {"brbe_log2_num_records", "3"}});
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    debugger.restart();
    const BranchRecords &records = *debugger.core.branchRecords;
    // Record 0 is the newest, so the restart comes first and the halt is behind it. The type is in
    // the six bits from bit 8 on.
    EXPECT_EQ(records.information(0) >> 8 & 0x3F, restart);
    EXPECT_EQ(records.information(1) >> 8 & 0x3F, halt);
    // The place that the halt left is the one the restart goes to: the core continues exactly
    // where it was interrupted.
    EXPECT_EQ(records.source(1), records.target(0));
}

// Instructions that a debugger has the core execute belong to no program, and aren't counted.
TEST(Halting, StopsPerformanceMonitors)
{
    constexpr SysRegEncoding pmcr{3, 3, 9, 12, 0}, pmcntenset{3, 3, 9, 12, 1}, eventType0{3, 3, 14, 12, 0};
    constexpr std::uint32_t nop = 0xD503201F, instructions = 8, cycles = 31;
    // Counter 0 counts instructions and is enabled by bit 0, the cycle counter by bit 31, which
    // together give 0x80000001. The 1 in PMCR then lets the enabled counters run.
    LeveledProgram program({{eventType0, instructions}, {pmcntenset, 1u << cycles | 1}, {pmcr, 1}});
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    PerformanceMonitors &monitor = *debugger.core.find<PerformanceMonitors>();
    const std::uint64_t instructionsBefore = monitor.readCounter(0), cyclesBefore = monitor.readCounter(cycles);
    // Of the 1000 instructions executed, those before the counters were enabled are missing. The
    // lower bound leaves room for up to 99 of them and still shows that the counter works, without
    // which the equalities below would prove nothing.
    EXPECT_GT(instructionsBefore, 900u);
    for (unsigned i = 0; i < 100; ++i)
        debugger.execute(nop);
    EXPECT_EQ(monitor.readCounter(0), instructionsBefore);
    EXPECT_EQ(monitor.readCounter(cycles), cyclesBefore);
    debugger.restart();
    // The counters were stopped but not disabled: they count again as soon as the program goes on.
    EXPECT_GT(monitor.readCounter(0), instructionsBefore);
}

TEST(Halting, StopsActivityMonitorsThatSoftwareWantsStopped)
{
    constexpr SysRegEncoding amcr{3, 3, 13, 2, 0}, amcntenset0{3, 3, 13, 2, 5};
    constexpr std::uint64_t stopsWhileHalted = 1 << 10, systemTicks = 1;
    // Runs the same steps with and without the bit that stops the counters in halted cores, so it
    // is shown to be the cause of the difference.
    for (const bool stops : {false, true}) {
        LeveledProgram program({{amcr, stops ? stopsWhileHalted : 0}, {amcntenset0, 1 << systemTicks}});
        program.branch(program.here());
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}, {"has_amu", "1"}, {"NUM_CORES", "2"}}); // a second core, so that time passes
        // Short slices let the two cores take turns often, so time goes on by the second one while
        // the first is halted.
        machine.setSliceLength(100);
        program.loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        // Tells whether the tick counter has changed while the action ran. It compares for
        // inequality only, since the number of ticks depends on how the machine passes its time.
        const auto passesWithin = [&](auto action) {
            const ActivityMonitors &monitor = *debugger.core.find<ActivityMonitors>();
            const std::uint64_t before = monitor.valueOf(ActivityMonitors::Architected, systemTicks);
            action();
            return monitor.valueOf(ActivityMonitors::Architected, systemTicks) != before;
        };
        debugger.halt();
        EXPECT_EQ(passesWithin([&] { machine.run(100'000); }), !stops);
        debugger.restart();
        // After a restart the counter goes on in both cases, so the bit stops it for the duration
        // of the halt and no longer.
        EXPECT_TRUE(passesWithin([&] { machine.run(100'000); }));
    }
}

// Follows a whole session: halt, look at registers, write memory, change the level, make an error
// and clear it, restart. What the debugger changes in registers that the program uses has to be
// put back by the test itself; the place and state of the program are kept by the core.
TEST(Halting, DebuggerWorksWithAHaltedCoreAndTheGuestNoticesNothing)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    EXPECT_EQ(debugger.status(), running);
    debugger.halt();
    ASSERT_EQ(debugger.status(), byRequest);
    EXPECT_EQ(debugger.level(), 1u);

    // The place is noted now and compared before the restart, to show that nothing the debugger
    // has executed in between has moved it.
    const std::uint64_t count = wordAt(machine, counter), place = debugger.core.restartAddress;
    machine.run(1000);
    EXPECT_EQ(wordAt(machine, counter), count) << "it stands still";
    // The program adds first and stores afterwards. If the core halts between the two, at loop +
    // 4, X3 is one ahead of memory, for instance 101 against 100; otherwise they are equal.
    const std::uint32_t x3 = debugger.readRegister(3);
    EXPECT_LE(x3 - count, 1u);

    // Writes a block of memory as debuggers do when they load programs.
    const std::uint32_t x0 = debugger.readRegister(0);
    debugger.writeRegister(0, 0x5000);
    // In this mode each word written to DTRRX is stored at the address in X0, which then moves on
    // by 4. So X0 has to be set before the mode is turned on, and no instructions are sent by
    // EDITR until it is turned off.
    debugger.write(EDSCR, memoryAccess);
    // 1024 words of 4 bytes take 0x1000 bytes, from 0x5000 up to 0x6000, which is where X0 has to
    // point afterwards. The machine needn't run between the words.
    for (std::uint32_t word = 0; word < 1024; ++word)
        debugger.write(DTRRX, word * 3);
    debugger.write(EDSCR, 0);
    debugger.execute(0xD5033F9F); // dsb sy
    // Reads the last two words at once, from 0x5FF8 on. The lower half is word 1022 with the value
    // 3066, the upper half word 1023 with 3069, so a shift by one word or a missing last one would
    // show.
    EXPECT_EQ(wordAt(machine, 0x5000 + 4 * 1022), (1023ull * 3) << 32 | 1022 * 3);
    EXPECT_EQ(debugger.readRegister(0), 0x6000u);
    debugger.writeRegister(0, x0);

    // Goes up to EL3 without an exception. Loads still work there, and the restart below brings
    // the program back to EL1, since its level comes from the saved state and not from the one the
    // debugger is at.
    debugger.execute(0xD4A00003); // dcps3
    EXPECT_EQ(debugger.level(), 3u);
    debugger.execute(0xF8400481); // ldr x1, [x4], #0
    EXPECT_FALSE(debugger.read(EDSCR) & hasError);
    // An exception instruction isn't for debug state. It doesn't lead to a handler but sets the
    // error bit, and the core stays halted.
    debugger.execute(0xD4200000); // brk
    EXPECT_TRUE(debugger.read(EDSCR) & hasError);
    debugger.write(EDITR, 0xD503201F);
    EXPECT_TRUE(debugger.read(EDSCR) & hasError) << "until it is cleared";
    // Bit 2 of EDRCR clears the errors. Without it the instructions that follow would be dropped.
    debugger.write(EDRCR, 4);
    EXPECT_FALSE(debugger.read(EDSCR) & hasError);

    EXPECT_EQ(debugger.core.restartAddress, place);
    debugger.restart();
    EXPECT_EQ(debugger.status(), running);
    EXPECT_EQ(debugger.core.exceptionLevel, 1);
    // A round of the loop takes 4 instructions, so 1000 of them give about 250 counts, well above
    // the 100 asked for.
    EXPECT_GT(wordAt(machine, counter), count + 100);
    // The first read returns bit 11 and clears it, as the second one shows. The two reads must not
    // be swapped or joined.
    EXPECT_EQ(debugger.read(EDPRSR) & 0x800, 0x800u) << "it tells once that the core has restarted";
    EXPECT_EQ(debugger.read(EDPRSR) & 0x800, 0u);
}

TEST(Halting, LeavesDebuggersTheInstructionsOfTheCore)
{
    Usurper plugin;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    // Registered while the core is halted, after the program has done its part. From here on the
    // plugin would swallow the program's instructions, which is why the test never restarts the
    // core.
    ASSERT_TRUE(kq::registerPlugin(*machine.getModel().getSimulationContext(), plugin));
    debugger.execute(0xD28000E5); // mov x5, #7
    EXPECT_EQ(debugger.readRegister(5), 7u);
    debugger.execute(Usurper::setX6);
    EXPECT_EQ(debugger.readRegister(6), 8u);
    // Neither the plugin nor the core knows this opcode in debug state, so it ends in an error and
    // isn't silently accepted by execute(), which returns true for anything.
    debugger.execute(0x00001234);
    EXPECT_TRUE(debugger.read(EDSCR) & hasError);
}

TEST(Halting, ACoreThatWaitsHaltsAndWaitsAgain)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    LeveledProgram program;
    const std::uint64_t wait = program.here();
    program.word(0xD503207F); // wfi
    program.branch(wait);
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    EXPECT_EQ(debugger.status(), byRequest);
    // The WFI counts as executed when the core halts out of it, so the program would go on behind
    // it. There it finds the branch back and waits again, which is the state seen at the end.
    EXPECT_EQ(debugger.core.restartAddress, wait + 4);
    debugger.restart();
    EXPECT_EQ(debugger.core.getRunState(), CoreRunState::StandbyWfi);
}

// Each kind of request has to end both waits, the WFI and the WFE behind it, and trace tools have
// to hear which kind it was. The two events have numbers of their own, which differ by 8 in each
// case.
TEST(Halting, EndsWaitsForADebuggersReasons)
{
    // The catch works at the moment of unlocking. The debugger's constructor has unlocked the
    // registers already, so the third case has to lock them once more before it can unlock them.
    constexpr std::uint32_t osUnlockCatch = 1;
    const struct {
        const char *request;
        std::function<void(ExternalDebugger &)> make;
        std::uint64_t wakeup, event; // reasons as trace tools know them
    } cases[] = {
        {"of the platform", [](auto &d) { d.halt(); }, 8, 16},
        {"of a register", [](auto &d) { d.block.debug.requestHalt(); }, 9, 17},
        {"when software unlocks the registers", [](auto &d) { d.write(EDECR, osUnlockCatch); d.write(OSLAR, 1); d.write(OSLAR, 0); }, 10, 18},
    };
    for (const auto &[request, make, wakeup, event] : cases) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        GuestProgram program;
        program.word(0xD503207F); // wfi
        program.word(0xD503205F); // wfe, which the event ends
        program.exit(31);
        program.loadInto(machine);
        // The core reaches the WFI before any listener is attached, so what is heard afterwards
        // comes from the debugger.
        machine.run(1000);
        std::vector<std::uint64_t> wakeups, events;
        kq::ComponentTrace &traces = machine.getCore().getTraceRegistry();
        const host::TraceListener wakeupListener(*traces.FindTraceSource("WFI_WAKEUP"), [&](const auto &heard) { wakeups.push_back(heard.number("REASON")); });
        const host::TraceListener eventListener(*traces.FindTraceSource("WFE_EVENT_REGISTER"), [&](const auto &heard) { events.push_back(heard.number("REASON")); });
        ExternalDebugger debugger(machine);
        make(debugger);
        // The first case has let the machine run already, within halt(). The others only make the
        // request, which the core notices here.
        machine.run(1000);
        EXPECT_EQ(wakeups, std::vector{wakeup}) << request;
        EXPECT_EQ(events, std::vector{event}) << request;
        debugger.block.debug.setInput(Input::RestartRequest, true);
        // The program exits only if both waits are over. If the WFE still waited, the run would
        // reach its limit.
        EXPECT_EQ(machine.run(1000).end, host::Machine::Result::Exited) << request;
    }
}

TEST(Halting, EventsHaltTheCoreWhereTheyHappen)
{
    // The breakpoint's value is 0x1E7: bit 0 enables it, bits 1 and 2 choose EL1 and EL0, and the
    // rest matches all bytes of the instruction. The watchpoint's is 0x1FF7: it matches stores, by
    // the 2 in bits 3 and 4, to any of 8 bytes.
    constexpr std::uint32_t enabled = 1 | 3 << 1 | 15 << 5, watched = 1 | 3 << 1 | 2 << 3 | 0xFF << 5;
    constexpr std::uint64_t irqMask = 1 << 7;
    // The address is the place where the program would go on. For breakpoints, watchpoints,
    // trapped accesses and HLT it is that of the instruction itself, which hasn't been executed.
    // For steps it is the next one: a step from loop + 4 ends at loop + 8. If an exception is
    // taken, it is the vector.
    const struct {
        const char *event;
        std::function<void(ExternalDebugger &)> prepare;
        std::uint32_t status;
        std::uint64_t address;
    } cases[] = {
        {"a breakpoint", [](auto &d) { d.write(DBGBVR0, loop + 8, 8); d.write(DBGBCR0, enabled); }, byBreakpoint, loop + 8},
        {"a watchpoint", [](auto &d) { d.write(DBGWVR0, counter, 8); d.write(DBGWCR0, watched); }, byWatchpoint, loop + 4},
        {"a step", [](auto &d) { d.halt(); d.core.restartAddress = loop + 4; d.write(EDECR, 4); d.restart(); }, byStep, loop + 8},
        {"a step that takes an interrupt",
         [](auto &d) {
             // The interrupt is raised while the core is halted, and its mask is removed from the
             // saved state. So it is due as soon as the core restarts, and the step ends at the
             // IRQ vector instead of behind an instruction.
             kq::Signal irq;
             kq::connectPorts(irq, d.machine.getModel().findPort("irq", 0));
             d.halt();
             irq.drive(true);
             d.core.restartStatus &= ~irqMask;
             d.write(EDECR, 4);
             d.restart();
         },
         byStep, vectorsEL1 + fromSameLevel + 0x80},
        {"a step that begins an exclusive sequence",
         [](auto &d) { const std::uint32_t ldxr = 0xC85F7C85; d.halt(); d.core.restartAddress = 0x7000; d.machine.write(0x7000, &ldxr, 4); d.write(EDECR, 4); d.restart(); },
         byExclusiveStep, 0x7004},
        {"software's access to breakpoints",
         [](auto &d) { const std::uint32_t readDBGBVR0 = 0xD5300080; d.halt(); d.write(EDSCR, haltingDebug | trapsAccesses); d.core.restartAddress = 0x7000; d.machine.write(0x7000, &readDBGBVR0, 4); d.restart(); },
         byAccess, 0x7000},
        {"HLT", [](auto &d) { const std::uint32_t hlt = 0xD4400000; d.halt(); d.core.restartAddress = 0x7000; d.machine.write(0x7000, &hlt, 4); d.restart(); }, byHlt, 0x7000},
        {"an exception", [](auto &d) { const std::uint32_t smc = 0xD4000003; d.halt(); d.write(EDECCR, 1 << 3); d.core.restartAddress = 0x7000; d.machine.write(0x7000, &smc, 4); d.restart(); },
         byException, vectorsEL3 + fromLowerLevel},
    };
    for (const auto &test : cases) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        counting().loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        // Events halt the core only while this bit is set. It comes before the preparation, since
        // some of the cases restart the core within it. A case that writes EDSCR itself has to
        // repeat the bit.
        debugger.write(EDSCR, haltingDebug);
        test.prepare(debugger);
        // Breakpoints and watchpoints are met here. In the other cases the core has halted
        // already, and the run changes nothing.
        machine.run(1000);
        EXPECT_EQ(debugger.status(), test.status) << test.event;
        EXPECT_EQ(debugger.core.restartAddress, test.address) << test.event;
    }
}

TEST(Halting, SecureSoftwareHaltsOnlyForThoseWhoMayDebugIt)
{
    // The handler branches back to the HLT, so the program goes round in EL3 for ever. It offers
    // an HLT again and again, besides the request that stands from outside.
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    GuestProgram program; // stays in EL3, where HLT is UNDEFINED for now
    program.set(vbarEL3, vectorsEL3);
    const std::uint64_t hlt = program.here();
    program.word(0xD4400000);
    program.at(vectorsEL3 + fromSameLevel);
    program.branch(hlt);
    program.loadInto(machine);
    ExternalDebugger debugger(machine);
    debugger.write(EDSCR, haltingDebug);
    // With the Secure input closed, neither the HLT nor the request may halt a core in EL3. Both
    // stay in place, and opening the input is all that changes before the second run.
    debugger.block.debug.setInput(Input::SecureEnable, false);
    debugger.block.debug.setInput(Input::HaltRequest, true);
    machine.run(1000);
    EXPECT_EQ(debugger.status(), running);
    debugger.block.debug.setInput(Input::SecureEnable, true);
    machine.run(1000);
    // The request was made while the core was closed and has been kept. It halts the core now,
    // with its own reason and not that of the HLT.
    EXPECT_EQ(debugger.status(), byRequest);
}

// A debugger gets to no level that is closed to it, neither by an instruction that is trapped there nor by a call.
TEST(Halting, DebuggersStayOutOfLevelsThatAreClosedToThem)
{
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1}, ichHcr{3, 4, 12, 11, 0}, iccSreEL3{3, 6, 12, 12, 5}, iccSreEL2{3, 4, 12, 9, 5}, iccSreEL1{3, 0, 12, 12, 5};
    // The last two are T32 instructions, for the core in AArch32 state. The halfword that comes
    // first is in the lower half: DCPS2 is 0xF78F, 0x8002 and is sent as 0x8002F78F.
    constexpr std::uint32_t readDBGWVR0 = 0xD53000C5, readICC_CTLR = 0xD538CC85, smc = 0xD4000003, dcps3 = 0xD4A00003, dcps2 = 0x8002F78F, hvc = 0x8000F7E0;
    // Sends instructions that would lead to the closed level, and expects the core to stay at
    // level 1 after each. The input is closed after the construction, which would open it again,
    // and before the halt.
    const auto checkLevel = [](host::Machine &machine, Input closed, std::initializer_list<std::uint32_t> instructions) {
        ExternalDebugger debugger(machine);
        debugger.block.debug.setInput(closed, false);
        debugger.halt();
        for (const std::uint32_t instruction : instructions) {
            ASSERT_EQ(debugger.level(), 1u);
            debugger.write(EDITR, instruction);
            machine.run(100);
            // Instructions refused leave an error behind. If it weren't cleared, the next one
            // would be dropped, and the level would stay the same for the wrong reason.
            debugger.write(EDRCR, 4); // errors
            EXPECT_EQ(debugger.level(), 1u) << std::hex << instruction;
        }
    };
    LeveledProgram program({{iccSreEL3, 15}, {iccSreEL2, 15}, {iccSreEL1, 1}, {mdcrEL3, 1 << 9}, {ichHcr, 1 << 10}, {scrEL3, nonSecure | lowerIsAArch64 | 6}}); // TDA, TC, FIQ and IRQ
    program.branch(program.here());
    host::Machine machine("QOR_Sarnv8-A_MP", {{"GICDISABLE", "0"}, {"gicv3.el3_trap_priority_when_secure_debug_disabled", "1"}, {"el3_trap_priority_when_secure_debug_disabled", "1"}});
    program.loadInto(machine);
    machine.run(1000);
    checkLevel(machine, Input::SecureEnable, {readDBGWVR0, smc, readICC_CTLR, dcps3});
    // The core is still halted at level 1 by the debugger of checkLevel(), which is gone. The
    // constructor opens the Secure input again.
    ExternalDebugger debugger(machine); // which may go everywhere
    SysCoproc &registers = machine.getCore().getSystemRegisters();
    // Removes the trap, so that the same instruction can be tried with EL3 closed and nothing to
    // lead there. It has to succeed: a closed level forbids the way to it, not the registers at
    // lower levels.
    registers.debugWriteRegister(mdcrEL3.key(), 0);
    debugger.block.debug.setInput(Input::SecureEnable, false);
    debugger.execute(readDBGWVR0);
    EXPECT_FALSE(debugger.read(EDSCR) & hasError) << "EL3 is closed, but doesn't trap the register";
    debugger.block.debug.setInput(Input::SecureEnable, true);
    registers.debugWriteRegister(mdcrEL3.key(), 1 << 9);
    debugger.restart();
    debugger.halt();
    debugger.execute(readDBGWVR0);
    // Now the trap is back and EL3 is open, so the instruction takes the debugger to level 3. This
    // shows that it was the closed input that kept it at level 1 in checkLevel().
    EXPECT_EQ(debugger.level(), 3u);

    constexpr std::uint32_t guest = 0x800;
    AArch32Kernel kernel;
    kernel.leaveHypMode(guest);
    kernel.at(guest);
    kernel.branch(guest);
    // This model has no EL3, so the level to be closed is Hyp mode. The program leaves it first,
    // so that there is a way up for DCPS2 and HVC.
    host::Machine realTime("QOR_Sarnv8-R_MP", {});
    kernel.loadInto(realTime);
    realTime.run(1000);
    checkLevel(realTime, Input::HypEnable, {dcps2, hvc});
}

// The debugger's instructions are T32 code then.
TEST(Halting, WorksInAArch32)
{
    host::Machine machine("QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32);
    AArch32Kernel program;
    program.mov(3, 0x1234);
    program.branch(program.here());
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    ASSERT_EQ(debugger.status(), byRequest);
    // The program is in a branch to itself, so this address is also where it has to be after the
    // restart, however many instructions it executes until then.
    const std::uint64_t place = debugger.core.restartAddress;
    // The halfwords are sent in the order of memory, the first one in the lower half: 0xEE00,
    // 0x3E15 becomes 0x3E15EE00.
    debugger.execute(0x3E15EE00); // mcr p14, 0, r3, c0, c5, 0
    EXPECT_EQ(debugger.read(DTRTX), 0x1234u);
    const WarningLog log(machine.getCore().getTraceRegistry());
    debugger.execute(0x8002F3AF); // wfe: there is nothing to wait for
    EXPECT_FALSE(debugger.read(EDSCR) & hasError);
    debugger.execute(0x4000E92D); // push {lr}, which isn't for debuggers
    EXPECT_TRUE(debugger.read(EDSCR) & hasError);
    // Both instructions are reported, although only the second one is an error. The list has to
    // have exactly these two entries, so the transfer instruction before the log was attached
    // isn't the matter.
    EXPECT_EQ(log.entries, std::vector<std::string>(2, "warning_unpredictable_in_debug_state 0"));
    debugger.restart();
    EXPECT_EQ(debugger.status(), running);
    EXPECT_EQ(debugger.core.getCurrentPC(), place);
}

TEST(Halting, HappensAtTheAddressThatSoftwareWouldStepFrom)
{
    // Bit 22 selects a breakpoint that software uses to step: it is meant to match at addresses
    // other than the given one.
    constexpr std::uint32_t enabled = 1 | 3 << 1 | 15 << 5, mismatch = 4 << 20, start = 0x40;
    host::Machine machine("QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32);
    AArch32Kernel program;
    program.branch(start);
    program.at(start);
    program.add(3, 1);
    program.add(3, 1);
    program.branch(start);
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.write(EDSCR, haltingDebug);
    debugger.write(DBGBVR0, start + 4, 8);
    debugger.write(DBGBCR0, enabled | mismatch);
    machine.run(1000);
    EXPECT_EQ(debugger.status(), byBreakpoint);
    // The loop also contains start and start + 8, at which a mismatch would have halted the core.
    // It has to halt at start + 4, the address in the register.
    EXPECT_EQ(debugger.core.restartAddress, start + 4);
}

TEST(Halting, AHaltedCoreCanBeSavedAndGoesOnElsewhere)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();

    host::Machine other("QOR_Sarnv8-A_MP", {});
    // The copy is made while the core is halted, so the halt itself is part of the state. The
    // second debugger finds it without having asked for it.
    copyState(machine, other);
    ExternalDebugger second(other);
    EXPECT_EQ(second.status(), byRequest);
    const std::uint64_t count = wordAt(other, counter);
    other.run(1000);
    // The copied core stands still like the first one, which shows that it is really halted and
    // doesn't only say so.
    EXPECT_EQ(wordAt(other, counter), count);
    second.restart();
    EXPECT_GT(wordAt(other, counter), count);
}

// Instructions and words that a debugger has sent, and the core hasn't dealt with yet
TEST(Halting, OrdersToAHaltedCoreAreSaved)
{
    constexpr std::uint32_t sendX4 = 0xD5130504;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    // Written without execute(), so that the machine doesn't run: the instruction is still waiting
    // when the state is copied.
    debugger.write(EDITR, sendX4);
    host::Machine other("QOR_Sarnv8-A_MP", {});
    copyState(machine, other);
    other.run(1000);
    // A plain register block and not an ExternalDebugger, whose constructor would write to the
    // registers and drive inputs. So what is read comes from the copied state alone.
    DebugRegisterBlock registers(other.getCore().getRuvelState(), other.getCore().getSystemRegisters(), 0);
    const auto read = [&](std::uint32_t offset) {
        std::uint64_t value = 0;
        registers.read(offset, 4, value, {});
        return value;
    };
    EXPECT_TRUE(read(EDSCR) & isReady);
    // X4 holds the address of the counter, 0x4000. The value can only be there if the other
    // machine has executed the instruction it got with the state.
    EXPECT_EQ(read(DTRTX), counter);

    machine.run(100);
    // The same for a restart: it is requested, but the first machine doesn't run before the state
    // is copied. The other one has to carry it out.
    debugger.block.debug.setInput(Input::RestartRequest, true);
    copyState(machine, other);
    other.run(1000);
    EXPECT_EQ(read(EDSCR) & 0x3F, running);
}

TEST(Halting, ACaughtExceptionHaltsTheCoreBehindACheckpoint)
{
    constexpr std::uint64_t handler = vectorsEL1 + fromSameLevel, ofNonSecureEL1 = 1 << 5;
    LeveledProgram program;
    const std::uint64_t call = program.here();
    program.svc(0);
    program.at(handler);
    program.branch(handler);
    host::Machine machine("QOR_Sarnv8-A_MP", {}), other("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    // Runs one instruction at a time, so that the machine stops exactly in front of the address.
    // It doesn't return if the program never gets there.
    const auto runTo = [&](std::uint64_t address) {
        while (machine.getCore().getState().getCurrentPC() != address)
            machine.run(1);
    };
    runTo(call);
    ExternalDebugger debugger(machine);
    // The catch is set just before the SVC, which is the first entry to EL1 after it.
    debugger.write(EDECCR, ofNonSecureEL1);
    // The SVC has been taken and the core is at the vector, but has had no further step in which
    // to halt. This gap is what the copied state has to bridge: the other machine halts as soon as
    // it runs.
    runTo(handler);
    copyState(machine, other);
    other.run(1000);
    EXPECT_EQ(ExternalDebugger(other).status(), byException);
}

TEST(Halting, ADebuggerResetsTheCoreAndStopsItThere)
{
    constexpr std::uint32_t catchesReset = 2, resetRequest = 2, wasReset = 8, byReset = 0x27;
    for (const bool isIgnored : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        counting().loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        // The same request is made with and without the option, so the second round shows that it
        // alone prevents the reset.
        debugger.block.debug.options.ignoresResetRequests = isIgnored;
        // Clears what the register still tells of the reset at the start. Otherwise the bit would
        // be set later even if the request was ignored.
        debugger.read(EDPRSR);
        // The catch has to be set before the reset is requested, or the program would run again
        // from its beginning.
        debugger.write(EDECR, catchesReset);
        debugger.write(EDPRCR, resetRequest);
        machine.run(1000);
        EXPECT_EQ(debugger.status(), isIgnored ? running : byReset);
        EXPECT_EQ(debugger.read(EDPRSR) & wasReset, isIgnored ? 0 : wasReset);
        if (!isIgnored) {
            // The core halts before its first instruction: at the highest level and at address 0,
            // where programs start.
            EXPECT_EQ(debugger.level(), 3u);
            EXPECT_EQ(debugger.core.restartAddress, 0u);
        }
    }
}

TEST(Halting, ACoreTellsOfItsPowerOnAlsoWhenThePlatformHoldsItInResetMeanwhile)
{
    constexpr std::uint32_t wasPoweredDown = 2;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    ExternalDebugger debugger(machine);
    kq::Signal reset;
    kq::connectPorts(reset, machine.getModel().findPort("reset", 0));
    // The line is held from here on, so the power-on below happens to a core that can't run.
    reset.drive(true);
    // The first read takes what was told before, the second one shows that nothing is left. The
    // bit seen after the reset is then a new one.
    debugger.read(EDPRSR);
    EXPECT_EQ(debugger.read(EDPRSR) & wasPoweredDown, 0u);
    machine.reset(0);
    EXPECT_EQ(debugger.read(EDPRSR) & wasPoweredDown, wasPoweredDown);
    reset.drive(false);
    machine.run(1000);
    // The read above has cleared the bit. Leaving the reset isn't another power-on and mustn't set
    // it again.
    EXPECT_EQ(debugger.read(EDPRSR) & wasPoweredDown, 0u) << "it has been told";
}

TEST(Halting, InstructionsCanBeSentAhead)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    // With a buffer of 3, the debugger can send three instructions before the core has executed
    // the first. It is ready until the third is in, and not afterwards.
    debugger.block.debug.options.instructionBuffer = 3;
    debugger.halt();
    debugger.execute(0xD2800003); // mov x3, #0
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(debugger.read(EDSCR) & isReady) << i;
        debugger.write(EDITR, 0x91000463); // add x3, x3, #1
    }
    EXPECT_FALSE(debugger.read(EDSCR) & isReady);
    // The core works off all three in one run. Each adds 1 to X3, which was 0, so a lost or
    // repeated one would show.
    machine.run(100);
    EXPECT_EQ(debugger.readRegister(3), 3u);

    // Both are sent before the machine runs. The BRK fails, and the addition behind it mustn't be
    // executed, as a debugger relies on the order of what it sends.
    debugger.write(EDITR, 0xD4200000); // brk
    debugger.write(EDITR, 0x91000463);
    machine.run(100);
    debugger.write(EDRCR, 4);
    EXPECT_EQ(debugger.readRegister(3), 3u) << "what follows a failure is dropped";
}

TEST(Halting, DebuggersInAHurryCanGoOn)
{
    constexpr std::uint32_t overrun = 1 << 28, next = 0x91000463; // add x3, x3, #1
    for (const std::uint32_t buffer : {0u, 2u}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {});
        counting().loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        debugger.block.debug.options.instructionBuffer = buffer;
        debugger.halt();
        debugger.execute(0xD2800003); // mov x3, #0
        // Sends one instruction more than there is room for: 2 without a buffer, 3 with a buffer
        // of 2. The machine doesn't run in between, so the last one is too much.
        for (std::uint32_t i = 0; i <= std::max(buffer, 1u); ++i)
            debugger.write(EDITR, next);
        EXPECT_EQ(debugger.read(EDSCR) & (overrun | hasError), overrun | hasError);
        machine.run(100);
        debugger.write(EDRCR, 4);
        // The errors from the overrun also drop instructions that were waiting in the buffer, so
        // X3 stays 0 there. Without a buffer the first instruction was already in the core's
        // hands, and X3 becomes 1.
        EXPECT_EQ(debugger.readRegister(3), buffer ? 0u : 1u) << "without a buffer, the core had begun with the first";
    }
}

TEST(Halting, DebuggersAreToldWhatTheyForgotToRestore)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    const WarningLog log(machine.getCore().getTraceRegistry());
    ExternalDebugger debugger(machine);
    debugger.halt();
    // Taken from an undisturbed halt. The program is the same loop all the time, so the values can
    // be used to restore a later halt.
    const std::uint64_t place = debugger.core.restartAddress, status = debugger.core.restartStatus;
    debugger.restart();
    EXPECT_EQ(log.entries, std::vector<std::string>{});

    debugger.halt();
    debugger.execute(0xD4A00003); // dcps3
    // The debugger writes the saved state of EL1 while it is at EL3, but DRPS uses that of EL3. So
    // that one is still unknown at the DRPS, and the place and state of the program are unknown at
    // the restart: one warning for each.
    debugger.execute(0xD5184000); // msr spsr_el1, x0: that of another level
    debugger.execute(0xD6BF03E0); // drps
    debugger.restart();
    EXPECT_EQ(log.entries, (std::vector<std::string>{"unknown_ELR_SPSR 0", "unknown_DLR_DSPSR 0"}));

    debugger.halt();
    debugger.execute(0xD4A00003);
    // This time everything is restored before the DRPS: the saved state of EL3, by which the core
    // goes down again, and then the state and place of the program. X1 carries both values in
    // turn, so each has to be used before the next is sent.
    debugger.writeRegister(1, static_cast<std::uint32_t>(status));
    debugger.execute(0xD51E4001); // msr spsr_el3, x1
    debugger.execute(0xD51B4501); // msr dspsr_el0, x1
    debugger.writeRegister(1, static_cast<std::uint32_t>(place));
    debugger.execute(0xD51B4521); // msr dlr_el0, x1
    debugger.execute(0xD6BF03E0);
    debugger.restart();
    // Still the two entries from before: a debugger that restores everything gets no warning.
    EXPECT_EQ(log.entries.size(), 2u);
}

TEST(Halting, EL3KeepsNonSecureDebuggersOut)
{
    constexpr SysRegEncoding mdcrEL3{3, 6, 1, 3, 1};
    constexpr std::uint64_t debugDisabled = 1 << 20, monitorsDisabled = 1 << 21;
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}});
    LeveledProgram program({{mdcrEL3, debugDisabled | monitorsDisabled}});
    program.branch(program.here());
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    std::uint64_t value = 0;
    // The access itself carries the state of who makes it: 0 is Secure and 1 is Non-secure. EL3
    // has closed the registers for the second kind, so the same offset is accepted or refused
    // depending on it.
    EXPECT_TRUE(debugger.block.read(DBGBVR0, 8, value, {.security = 0}));
    EXPECT_FALSE(debugger.block.read(DBGBVR0, 8, value, {.security = 1}));
    constexpr std::uint32_t cycleCounter = 0xF8;
    MonitorRegisterBlock monitors(debugger.core, *debugger.core.find<PerformanceMonitors>(), 0, false);
    EXPECT_TRUE(monitors.read(cycleCounter, 8, value, {.security = 0}));
    EXPECT_FALSE(monitors.read(cycleCounter, 8, value, {.security = 1}));
    EXPECT_TRUE(debugger.block.read(EDSCR, 4, value, {.security = 1})) << "the status is everybody's";
    // All four bits from 7 to 10 are set. After the lock is set, bits 8 and 10 are 0 and 0x280 is
    // left: the register tells a refusal by EL3 from one by the lock.
    EXPECT_EQ(debugger.read(EDPRSR) & 0x780, 0x780u) << "and says so";
    debugger.write(OSLAR, 1);
    // The lock holds for everybody: it refuses a Secure debugger, and also the status that EL3 had
    // left open.
    EXPECT_FALSE(debugger.block.read(EDSCR, 4, value, {.security = 0}));
    EXPECT_FALSE(monitors.read(cycleCounter, 8, value, {.security = 0}));
    EXPECT_EQ(debugger.read(EDPRSR) & 0x780, 0x280u) << "but this was the operating system";
}

TEST(Halting, ProcessStateIsLockedWhileTheCoreIsHalted)
{
    // The number is added to the opcodes, whose register field is 0. In the forms with a constant
    // this field is 31 already, which the 9 doesn't change.
    constexpr std::uint32_t intoX9 = 9;
    const struct {
        const char *instruction;
        std::uint32_t word;
        bool isAllowed;
    } cases[] = {
        {"mrs spsel", 0xD5384200, false},     {"msr spsel", 0xD5184200, false}, {"mrs currentel", 0xD5384240, false},
        {"mrs nzcv", 0xD53B4200, false},      {"msr daif", 0xD51B4220, false},  {"mrs ssbs", 0xD53B42C0, false},
        {"mrs uao", 0xD5384280, false},       {"msr uao", 0xD5184280, true},    {"mrs pan", 0xD5384260, true},
        {"mrs dit", 0xD53B42A0, true},        {"mrs tco", 0xD53B42E0, false},   {"mrs dspsr_el0", 0xD53B4500, true},
        {"msr pan, #1", 0xD500419F, false},   {"msr uao, #1", 0xD500417F, false}, {"msr ssbs, #1", 0xD503413F, false},
        {"msr dit, #1", 0xD503415F, false},
    };
    // The settings bring in the fields that a plain core wouldn't have. Otherwise their
    // instructions would fail for lack of the feature, and not because the core is halted.
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}, {"memory_tagging_support_level", "2"}, {"pstate_ssbs_type", "2"}});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    debugger.execute(0xD2800009); // mov x9, #0
    for (const auto &test : cases) {
        debugger.execute(test.word | intoX9);
        EXPECT_EQ(!(debugger.read(EDSCR) & hasError), test.isAllowed) << test.instruction;
        // Needed after each row, since an error would drop the next instruction and stay visible
        // in its result.
        debugger.write(EDRCR, 4);
    }
}

TEST(Halting, ExceptionLevelsAreCaughtInSeveralWays)
{
    constexpr std::uint32_t entriesOfEL1 = 1 << 5, returnsToEL1 = 1 << 13, isPending = 8;
    // The status is looked at twice: after the catch is set while the program runs within EL1, and
    // after a restart into EL1. The program takes no exception, so the first one tells whether
    // being at the level is enough.
    const struct {
        const char *rule;
        host::Settings settings;
        std::uint32_t caught, haltedAfterWrite, haltedAfterRestart, pending;
    } cases[] = {
        {"a restart is a return", {}, entriesOfEL1, running, byException, 0},
        {"... that later versions tell from entries", {{"has_qor_v8-2", "1"}, {"has_qor_v8-1", "1"}}, entriesOfEL1 | returnsToEL1, running, running, 0},
        {"... and catch alone", {{"has_qor_v8-2", "1"}, {"has_qor_v8-1", "1"}}, returnsToEL1, running, byException, 0},
        {"another form catches all that runs at the level", {{"exception_catch_type", "1"}}, entriesOfEL1, byException, byException, 0},
    };
    for (const auto &test : cases) {
        host::Machine machine("QOR_Sarnv8-A_MP", test.settings);
        counting().loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        debugger.write(EDECCR, test.caught);
        machine.run(1000);
        EXPECT_EQ(debugger.status(), test.haltedAfterWrite) << test.rule;
        debugger.halt();
        const std::uint64_t place = debugger.core.restartAddress;
        debugger.restart();
        EXPECT_EQ(debugger.status(), test.haltedAfterRestart) << test.rule;
        // A caught restart halts the core before it has executed anything, so the place hasn't
        // moved.
        if (test.haltedAfterRestart != running) {
            EXPECT_EQ(debugger.core.restartAddress, place) << test.rule;
        }
        // Nothing may stay pending: a catch that has halted the core is used up, and one that
        // hasn't mustn't halt it later.
        EXPECT_EQ(debugger.read(EDESR) & isPending, test.pending) << test.rule;
    }
}

// A step and a caught exception can halt the core at the same place.
TEST(Halting, StepsThatAreDueCanComeBeforeCaughtExceptions)
{
    constexpr std::uint32_t step = 4, smc = 0xD4000003, place = 0x7000;
    // In the first case the SMC is executed as the step, and its exception is caught at the
    // vector, so both reasons are due at once and the setting decides. In the second the restart
    // itself is caught, before the SMC. The step hasn't happened yet, and the setting makes no
    // difference.
    const struct {
        const char *event;
        std::uint32_t caught, ifStepsComeFirst, otherwise;
    } cases[] = {
        {"the exception that was stepped", 1 << 3, byStep, byException},
        {"the restart, before the step", 1 << 5, byException, byException},
    };
    for (const auto &[event, caught, ifStepsComeFirst, otherwise] : cases)
        for (const bool isCatchFirst : {false, true}) {
            host::Machine machine("QOR_Sarnv8-A_MP", {{"exception_catch_before_software_step", isCatchFirst ? "1" : "0"}});
            counting().loadInto(machine);
            // The SMC is placed in memory that the loop doesn't use. The core comes to it by the
            // changed restart address.
            machine.write(place, &smc, sizeof smc);
            machine.run(1000);
            ExternalDebugger debugger(machine);
            debugger.halt();
            debugger.core.restartAddress = place;
            debugger.write(EDECCR, caught);
            debugger.write(EDECR, step);
            const WarningLog log(machine.getCore().getTraceRegistry());
            debugger.block.debug.setMDSCR(1); // software steps, too, though not here
            EXPECT_EQ(log.entries, std::vector<std::string>{});
            debugger.restart();
            // The name of the case is followed by the setting, so that a failure shows which of
            // the four combinations it was.
            EXPECT_EQ(debugger.status(), isCatchFirst ? otherwise : ifStepsComeFirst) << event << isCatchFirst;
        }
}

// The core halts in the middle of a transaction, which fails. So the program goes on behind the beginning.
TEST(Halting, EndsTransactions)
{
    constexpr std::uint64_t failed = 0x3000;
    constexpr std::uint32_t byDebugger = 1 << 22;
    TranslatedTransactionalProgram program;
    // X3 is 7 before the transaction, and counts down from 50 within it. If it is 7 again after
    // the halt, the transaction has really been undone.
    program.mov(3, 7);
    program.startOr(failed);
    program.countDown(3, 50);
    program.commit();
    program.exit(3);
    program.at(failed);
    program.branch(failed);
    host::Machine machine("QOR_Sarn-A_MP", hasTransactions);
    machine.setSliceLength(1000);
    program.loadInto(machine);
    ExternalDebugger debugger(machine);
    // Looks at each instruction and asks for a halt when X3 has come down to 40, so it happens in
    // the middle. The check of the depth keeps it from asking outside the transaction.
    const host::TraceListener begins(*machine.getCore().getTraceRegistry().FindTraceSource("INST"), [&](const host::TraceEvent &) {
        if (debugger.core.transactionDepth && debugger.core.x[3] == 40)
            debugger.block.debug.setInput(Input::HaltRequest, true);
    });
    machine.run(1000);
    EXPECT_EQ(debugger.status(), byRequest);
    EXPECT_EQ(debugger.core.x[3], 7u);
    // The program finds the reason of the failure in X5, as with any other failure. It is there
    // already while the core is halted.
    EXPECT_EQ(debugger.core.x[5], byDebugger);
    // The listener has set the request and never withdraws it, so it is done here, before the
    // restart.
    debugger.block.debug.setInput(Input::HaltRequest, false);
    debugger.restart();
    EXPECT_EQ(debugger.core.getCurrentPC(), failed);
}

// A debugger can't start a step in the name of software that doesn't step.
TEST(Halting, RestartsWithoutASoftwareStep)
{
    constexpr std::uint64_t isStepped = 1 << 21;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    // Sets the step bit in the state that the restart takes over. No software has turned steps on,
    // so the core has to drop the bit.
    debugger.core.restartStatus |= isStepped;
    debugger.restart();
    EXPECT_FALSE(debugger.core.getPstateAsSpsr() & isStepped);
}

TEST(Halting, ATransferCanBeSeenOnlyAfterABarrier)
{
    constexpr std::uint32_t isSending = 1 << 29;
    LeveledProgram program;
    program.mov(0, 0x1234);
    program.word(0xD5130500); // msr dbgdtrtx_el0, x0
    // X1 is 0 at first, so the program waits before the barrier until the test puts something else
    // into X1. This way one can look at the registers from outside on both sides of the barrier.
    const std::uint64_t waits = program.here();
    program.branchIfZero(1, waits);
    program.isb();
    program.branch(program.here());
    for (const bool isDelayed : {false, true}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-4", "1"}, {"has_delayed_dbgreg", isDelayed ? "1" : "0"}});
        program.loadInto(machine);
        machine.run(1000);
        ExternalDebugger debugger(machine);
        // The program has written the word long ago, but with the delay the debugger mustn't see
        // it before the program's ISB.
        EXPECT_EQ(debugger.read(EDSCR) & isSending, isDelayed ? 0 : isSending);
        debugger.write(EDSCR, haltingDebug);
        EXPECT_EQ(debugger.read(EDSCR) & haltingDebug, haltingDebug) << "who writes reads it back";
        // The same in the other direction: the debugger reads back what it wrote, while the core
        // still works with the old value.
        EXPECT_EQ(debugger.core.debugBackend->getMDSCR() & haltingDebug, isDelayed ? 0 : haltingDebug);
        // Reads the breakpoint's address as a Secure debugger for 0 or a Non-secure one for 1. The
        // two see different values while a write is on its way. Refusals aren't checked, and would
        // give 0.
        const auto readAs = [&](std::uint8_t security) {
            std::uint64_t value = 0;
            debugger.block.read(DBGBVR0, 8, value, {.security = security});
            return value;
        };
        debugger.write(DBGBVR0, 0x1000, 8);
        EXPECT_EQ(readAs(0), 0x1000u);
        EXPECT_EQ(readAs(1), isDelayed ? 0u : 0x1000u) << "Non-secure debuggers wait for it";
        // Ends the wait: the program passes its barrier during the next run, and all delayed
        // values arrive, in both directions.
        debugger.core.writeRegisterByIndex(1, 1);
        machine.run(1000);
        EXPECT_EQ(readAs(1), 0x1000u);
        EXPECT_EQ(debugger.read(EDSCR) & isSending, isSending);
        EXPECT_EQ(debugger.read(DTRTX), 0x1234u);
        EXPECT_EQ(debugger.core.debugBackend->getMDSCR() & haltingDebug, haltingDebug);
        kq::Signal reset;
        kq::connectPorts(reset, machine.getModel().findPort("reset", 0));
        reset.drive(true);
        machine.run(1000);
        debugger.write(DBGBVR0, 0x2000, 8);
        // With the reset held, the write has to be visible at once, whether or not there is a
        // delay, because no program runs whose barrier could bring it.
        EXPECT_EQ(readAs(1), 0x2000u) << "a core in reset has no barrier to wait for";
    }
}

TEST(Halting, ADebuggerIsToldWhatItMayDo)
{
    constexpr std::uint32_t secureDebugDisabled = 1 << 16, wasReset = 8, staysPowered = 1, stayPoweredAndReset = 3, isPowered = 1, isDoubleLocked = 0x40, caught = 0x20;
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    counting().loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    V8DebugBackend &debug = debugger.block.debug;
    EXPECT_EQ(debugger.read(EDSCR) & secureDebugDisabled, 0u);
    debug.setInput(Input::SecureEnable, false);
    EXPECT_EQ(debugger.read(EDSCR) & secureDebugDisabled, secureDebugDisabled);
    debug.setInput(Input::SecureEnable, true);

    debugger.write(EDECCR, caught);
    // A catch set from outside stays hidden from software unless the lock is set. It is taken back
    // on the next line, so that it doesn't halt the core in the rest of the test.
    EXPECT_EQ(debug.getOSECCR(), 0u) << "for software that hasn't locked it";
    debugger.write(EDECCR, 0);

    debugger.read(EDPRSR);
    debugger.write(OSLAR, 1);
    // Asks for power and a reset while the lock is set. Neither happens: the core isn't reset, and
    // software doesn't see the request for power.
    debugger.write(EDPRCR, stayPoweredAndReset);
    machine.run(1000);
    EXPECT_EQ(debugger.read(EDPRSR) & wasReset, 0u);
    EXPECT_EQ(debug.getDBGPRCR(), 0u);
    debug.setDBGPRCR(staysPowered);
    // The value that software has set is hidden from the debugger while the lock is set and
    // appears without it. The order leaves the registers unlocked for what follows.
    for (const bool isLocked : {true, false}) {
        debugger.write(OSLAR, isLocked);
        EXPECT_EQ(debugger.read(EDPRCR) & staysPowered, isLocked ? 0 : staysPowered) << "software has asked for it";
    }
    debug.setDBGPRCR(0);
    debug.setOSDLR(1);
    // Compares the whole register, 0x41: under the double lock it tells that the core has power
    // and is locked, and nothing else.
    EXPECT_EQ(debugger.read(EDPRSR), isDoubleLocked | isPowered);
}

// Debuggers of a core that is only Secure don't reach its trace buffer. EL3 can also close it to them.
TEST(Halting, ADebuggerIsToldWhetherItReachesTraces)
{
    constexpr std::uint32_t isClosed = 1 << 12, closesTraces = 1 << 22;
    for (const char *const hasSecurity : {"0", "1"})
        for (const char *const hasTraceBuffer : {"0", "1"}) {
            host::Machine machine("QOR_Sarn-A_MP", {{"has_el3", hasSecurity}, {"has_el2", hasSecurity}, {"has_trbe", hasTraceBuffer}});
            ExternalDebugger debugger(machine);
            // Closed to debuggers only if there is a trace buffer and no EL3: of the four
            // combinations, that is one.
            EXPECT_EQ((debugger.read(EDPRSR) & isClosed) != 0, *hasSecurity == '0' && *hasTraceBuffer == '1') << hasSecurity << hasTraceBuffer;
            dynamic_cast<CoreStateRuvel &>(machine.getCore().getState()).writeMdcrEl3(closesTraces);
            // With the bit set, the security of the core no longer matters, and the flag depends
            // on the trace buffer alone. A core without one has nothing to close.
            EXPECT_EQ((debugger.read(EDPRSR) & isClosed) != 0, *hasTraceBuffer == '1') << hasSecurity << hasTraceBuffer;
        }
}

TEST(Halting, UnitsAreIdentified)
{
    constexpr std::uint32_t EDPFR = 0xD20, EDDFR = 0xD28, EDAA32PFR = 0xD60, EDDEVARCH = 0xFBC, EDDEVID = 0xFC8, samples = 3, hasAuxiliaryControl = 1 << 24, isOverPowerDown = 1 << 4;
    // Most rows differ from a neighbour by few settings, so a wrong value points to its cause: the
    // last two differ in debug over power down, and in the registers just in bit 4 of the
    // capabilities.
    const struct {
        const char *model;
        host::Settings settings;
        std::uint32_t architecture, capabilities, aarch32, processor, debug;
    } cases[] = {
        {"QOR_Sarnv8-A_MP", {}, 0x6A15, hasAuxiliaryControl | samples, 0, 0x2222, 0xF0F0F100},
        {"QOR_Sarnv8-A_MP", {{"has_qor_v8-5", "1"}, {"has_v8_5_debug_over_power_down", "2"}}, 0x9A15, hasAuxiliaryControl | isOverPowerDown, 0, 0x20112222, 0xF0F0F600},
        {"QOR_Sarnv8-R_MP", {}, 0x6A05, hasAuxiliaryControl | samples, 0x145, 0, 0xF0F0F100},
        {"QOR_Sarnv8-R_MP", {{"has_aarch64", "1"}}, 0x9A05, hasAuxiliaryControl, 0x2000F, 0x20110111, 0xF0F0F500},
        {"QOR_Sarnv8-R_MP", {{"has_aarch64", "1"}, {"has_v8_5_debug_over_power_down", "1"}}, 0x9A05, hasAuxiliaryControl | isOverPowerDown, 0x2000F, 0x20110111, 0xF0F0F500},
    };
    for (const auto &[model, settings, architecture, capabilities, aarch32, processor, debug] : cases) {
        host::Machine machine(model, settings);
        DebugRegisterBlock block(machine.getCore().getRuvelState(), machine.getCore().getSystemRegisters(), 0);
        // A refused access isn't noticed here and gives 0.
        const auto read = [&](std::uint32_t offset) {
            std::uint64_t value = 0;
            block.read(offset, 4, value, {});
            return static_cast<std::uint32_t>(value);
        };
        // Compares the lower half only. The values in the message tell apart most of the rows that
        // share a model.
        EXPECT_EQ(read(EDDEVARCH) & 0xFFFF, architecture) << model << std::hex << architecture;
        EXPECT_EQ(read(EDDEVID), capabilities) << model << std::hex << architecture;
        EXPECT_EQ(read(EDAA32PFR), aarch32) << model << std::hex << architecture;
        EXPECT_EQ(read(EDPFR), processor) << model << std::hex << architecture;
        EXPECT_EQ(read(EDDFR), debug) << model << std::hex << architecture;
    }
}

// In breakpoint registers, one bit stands for each halfword, and addresses have 49 bits.
TEST(Halting, PointsKeepWhatTheyCanMatch)
{
    host::Machine machine("QOR_Pravo-Hestra", {});
    V8DebugBackend &debug = *machine.getCore().getRuvelState().debugBackend;
    // The value enables the breakpoint and selects a byte by bit 5. The core keeps whole
    // halfwords, so bit 6 follows it and 0x25 becomes 0x65.
    debug.setDBGBCR(0x25, 0);
    EXPECT_EQ(debug.getDBGBCR(0), 0x65u);
    // The two lowest bits are dropped, which makes 0x1003 into 0x1000. Bit 48 is the highest bit
    // of an address and is 1, so it is repeated in all bits above it, which gives 0xFFFF at the
    // top.
    constexpr std::uint64_t written = 0x0001'0000'0000'1003, address = 0xFFFF'0000'0000'1000;
    debug.setDBGBVR(written, 0);
    EXPECT_EQ(debug.getDBGBVR(0), address);
    debug.setDBGWVR(written, 0);
    EXPECT_EQ(debug.getDBGWVR(0), address);
}

TEST(Halting, SomeRegistersAreThereByChoice)
{
    constexpr std::uint32_t EDACR = 0x94, EDDEVID = 0xFC8, saysSo = 1 << 24;
    for (const bool isThere : {true, false}) {
        host::Machine machine("QOR_Sarnv8-A_MP", {{"has_edacr", isThere ? "1" : "0"}});
        ExternalDebugger debugger(machine);
        // The write is accepted in both cases, as write() checks. Without the register it has no
        // effect and 0 is read, and the identification says the same by bit 24.
        debugger.write(EDACR, 0x12345678);
        EXPECT_EQ(debugger.read(EDACR), isThere ? 0x12345678u : 0u);
        EXPECT_EQ(debugger.read(EDDEVID) & saysSo, isThere ? saysSo : 0u);
    }
}

TEST(Halting, DebuggersMaskVirtualInterruptsToo)
{
    constexpr std::uint32_t masksInterrupts = 1 << 22;
    constexpr std::uint64_t virtualIrq = 1ull << 31 | 1 << 7 | 1 << 4, unmasked = 5, handler = vectorsEL1 + fromSameLevel + 0x80;
    // The virtual interrupt is pending from the start, and EL1 is entered with interrupts
    // unmasked. So the debugger's mask is the only thing in its way.
    LeveledProgram program({{hcrEL2, virtualIrq}}, unmasked);
    program.branch(codeEL1);
    program.at(handler);
    program.branch(handler);
    host::Machine machine("QOR_Sarnv8-A_MP", {});
    program.loadInto(machine);
    ExternalDebugger debugger(machine);
    // Set before the machine runs for the first time, or the interrupt would be taken on entry to
    // EL1.
    debugger.write(EDSCR, masksInterrupts);
    machine.run(1000);
    EXPECT_EQ(debugger.core.getCurrentPC(), codeEL1);
    EXPECT_EQ(debugger.core.takeableInterrupts(false) & 0b001010, 0u); // what test benches are told of virtual ones
    // The interrupt was held back, not lost: it is taken once the debugger lets go of the mask.
    debugger.write(EDSCR, 0);
    machine.run(1000);
    EXPECT_EQ(debugger.core.getCurrentPC(), handler);
}

TEST(Halting, DebuggersCouldntMaskErrorsBeforeVersion8)
{
    constexpr std::uint32_t masksInterrupts = 1 << 11;
    Pravo32Kernel kernel;
    // Each handler ends the program with a code of its own, 1 for the interrupt and 2 for the
    // abort, so the exit code tells which one was taken. They are at 0x200 and 0x400.
    for (const auto &[vector, code] : {std::pair{Pravo32Kernel::IrqVector, 1u}, {Pravo32Kernel::DataVector, 2u}}) {
        const std::uint32_t handler = 0x200 * code;
        kernel.at(vector);
        kernel.branch(handler);
        kernel.at(handler);
        kernel.mov(4, code);
        kernel.exit(4);
    }
    kernel.at(Pravo32Kernel::start);
    kernel.word(0xF1080180); // cpsie ai
    kernel.branch(kernel.here());
    host::Machine machine("QOR_Pravo-Dimorx1", {});
    kernel.loadInto(machine);
    ClassicRegisterBlock debugger(machine.getCore().getRuvelState(), machine.getCore().getSystemRegisters(), 0);
    debugger.debug.setInput(Input::Enable, true);
    EXPECT_TRUE(debugger.write(OSLAR, 4, 0, {}) && debugger.write(EDSCR, 4, masksInterrupts | haltingDebug, {}));
    debugger.core.inputs.drive(CoreSignal::Irq, true);
    // The program allows both kinds, so that only the debugger can hold the interrupt back. An
    // exit with code 1 would show that it didn't.
    EXPECT_EQ(machine.run(1000).end, host::Machine::Result::LimitReached);
    debugger.core.inputs.drive(CoreSignal::Abort, true);
    // The interrupt still stands, and the abort gets through all the same.
    EXPECT_EQ(machine.run(1000).exitCode, 2);
}

TEST(Halting, AnIllegalReturnToA32CodeIsNotToT32Code)
{
    constexpr std::uint32_t undefined = 4, hypMode = 0x1A, t32 = 1 << 5;
    host::Machine machine("QOR_Sarnv8-A_MP", AArch32Kernel::resetToAArch32);
    AArch32Kernel program;
    program.branch(0x40);
    program.at(undefined);
    program.branch(undefined);
    program.at(0x40);
    program.branch(0x40);
    program.loadInto(machine);
    machine.run(1000);
    ExternalDebugger debugger(machine);
    debugger.halt();
    // Replaces the mode bits by those of Hyp mode, to which the core can't return from where it
    // is. The restart therefore ends in an exception, at the vector 4.
    debugger.core.restartStatus = (debugger.core.restartStatus & ~0x1Full) | hypMode;
    debugger.restart();
    EXPECT_EQ(debugger.core.getCurrentPC(), undefined);
    // The program was at 0x40. For A32 code the link register is 4 behind it, for T32 code it
    // would be 2, so together with the saved state below this shows which instruction set the core
    // assumed.
    EXPECT_EQ(debugger.core.r[14], 0x44u);
    EXPECT_FALSE(debugger.core.banked.spsr & t32);
}

// A debugger of a core from before version 8, which executes A32 instructions for it.
struct ClassicDebugger {
    // These are bits of EDRCR. Halts and restarts are commands in a register here, not inputs of
    // the core as with ExternalDebugger.
    static constexpr std::uint32_t halt = 1, restart = 2, clearErrors = 4; // commands

    // Leaves the core halted and ready for instructions, so tests run their program first. It
    // doesn't touch the Secure input, which a test can thus set before.
    explicit ClassicDebugger(host::Machine &machine)
        : machine(machine)
        , block(machine.getCore().getRuvelState(), machine.getCore().getSystemRegisters(), 0)
    {
        constexpr std::uint32_t sendsInstructions = 1 << 13;
        block.debug.setInput(Input::Enable, true);
        write(OSLAR, 0);
        command(halt);
        // Written after the halt, since instructions are for a halted core. Tests write EDSCR
        // again without this bit before they restart the core.
        write(EDSCR, sendsInstructions | haltingDebug);
    }

    std::uint32_t read(std::uint32_t offset)
    {
        std::uint64_t value = 0;
        EXPECT_TRUE(block.read(offset, 4, value, {})) << std::hex << offset;
        return static_cast<std::uint32_t>(value);
    }
    void write(std::uint32_t offset, std::uint32_t value) { EXPECT_TRUE(block.write(offset, 4, value, {})) << std::hex << offset; }
    void command(std::uint32_t which)
    {
        write(EDRCR, which);
        machine.run(10'000); // long enough for the platform's time to reach the core's
    }
    void execute(std::uint32_t instruction)
    {
        write(EDITR, instruction);
        machine.run(1000);
        read(EDSCR);
    }
    // What an instruction moves to R0
    std::uint32_t result(std::uint32_t instruction)
    {
        // Sends R0 to the debugger, so the instruction before it has to put its result there. R0
        // keeps the value afterwards, which later instructions can use, but what the program had
        // in it is lost.
        constexpr std::uint32_t toDebugger = 0xEE000E15;
        execute(instruction);
        execute(toDebugger);
        return read(DTRTX);
    }

    host::Machine &machine;
    ClassicRegisterBlock block;
};

// Both move their value to R0, as result() expects: the first is MRS R0, CPSR, the second MOV R0,
// PC.
constexpr std::uint32_t readStatus = 0xE10F0000, readPc = 0xE1A0000F;

// Debuggers read and choose the instruction set of the program. Other instructions of theirs leave its PC alone.
TEST(Halting, DebuggersFindT32CodeBeforeVersion8)
{
    constexpr std::uint32_t thumbLoop = 0x200, otherLoop = 0x300, t32 = 1 << 5, isUndefined = 1 << 8, writeStatus = 0xE12FF000, toSystemMode = 0xE321F0DF, exchange = 0xE12FFF10;
    Pravo32Kernel kernel;
    // Bit 0 of the address makes the BX change to T32 code, where the program stays in a branch to
    // itself.
    kernel.mov(3, thumbLoop | 1);
    kernel.word(0xE12FFF13); // bx r3
    kernel.at(thumbLoop);
    kernel.halfwords({0xE7FE}); // b .
    kernel.at(otherLoop);
    kernel.add(4, 1);
    kernel.branch(otherLoop);
    host::Machine machine("QOR_Pravo-Dimorx1", {});
    kernel.loadInto(machine);
    machine.run(1000);
    ClassicDebugger debugger(machine);
    EXPECT_TRUE(debugger.result(readStatus) & t32);
    // Writes R0 to the whole status register. R0 still has the status that result() has just read,
    // so the instruction set has to stay as it was, and also with the change of the mode on the
    // next line.
    debugger.execute(writeStatus);
    debugger.execute(toSystemMode);
    EXPECT_TRUE(debugger.result(readStatus) & t32);
    // T32 code reads the PC as 4 bytes ahead, A32 code as 8. The result 0x204 shows the first, and
    // also that the instructions before haven't moved the PC.
    EXPECT_EQ(debugger.result(readPc), thumbLoop + 4);
    debugger.execute(0xEE740F15); // mrc p15, 3, r0, c4, c5, 0: DSPSR, which only version 8 has
    EXPECT_TRUE(debugger.read(EDSCR) & isUndefined);
    // The address has bit 0 clear, so the BX chooses A32 code for the program. If the core
    // restarted in T32 state there, the loop wouldn't count R4.
    debugger.execute(0xE3A00C03); // mov r0, #otherLoop
    debugger.execute(exchange);
    debugger.write(EDSCR, haltingDebug);
    debugger.command(ClassicDebugger::restart);
    EXPECT_GT(machine.getCore().getState().readRegisterByIndex(4), 100u);
}

// A debugger has the rights of the monitor, unless the core is in the Non-secure state.
TEST(Halting, DebuggersReachRegistersOfTheirStateBeforeVersion8)
{
    constexpr Cp15Encoding scr{1, 0, 1, 0};
    constexpr std::uint32_t readScr = 0xEE110F11, readSctlr = 0xEE110F10, isUndefined = 1 << 8;
    for (const bool isNonSecure : {false, true}) {
        Pravo32Kernel kernel;
        kernel.set(scr, isNonSecure);
        // User mode has no right to either register. That SCTLR can be read nevertheless is due to
        // the debugger's own rights, not to those of the program.
        kernel.word(0xF1020010); // cps #16: to User mode
        kernel.branch(kernel.here());
        host::Machine machine("QOR_Pravo-Dimorx1", {});
        kernel.loadInto(machine);
        machine.run(1000);
        ClassicDebugger debugger(machine);
        debugger.execute(readSctlr);
        EXPECT_FALSE(debugger.read(EDSCR) & isUndefined);
        debugger.execute(readScr);
        // In the Non-secure state SCR is out of reach for the debugger, too, and its read is
        // marked as undefined.
        EXPECT_EQ((debugger.read(EDSCR) & isUndefined) != 0, isNonSecure);
    }
}

// Debuggers go to any mode to see its registers, but into the Secure state only if the platform allows that.
TEST(Halting, DebuggersChangeTheModeBeforeVersion8)
{
    using enum Pravo32Kernel::Mode;
    constexpr Cp15Encoding scr{1, 0, 1, 0};
    constexpr std::uint32_t changeMode = 0xE321F0C0; // msr cpsr_c, #0xC0
    // A change that isn't permitted leaves the core in User mode, where the program was. That
    // concerns Hyp mode in the Secure state, which hasn't one, and both Monitor and Hyp mode if
    // the program is Non-secure and the Secure state is closed.
    const struct {
        bool isNonSecure, isOpen;
        std::uint32_t mode, result;
    } cases[] = {
        {false, true, Supervisor, Supervisor}, {false, true, Monitor, Monitor}, {false, true, Hyp, User},
        {true, true, Supervisor, Supervisor}, {true, true, Monitor, Monitor}, {true, true, Hyp, Hyp},
        {true, false, Supervisor, Supervisor}, {true, false, Monitor, User}, {true, false, Hyp, User},
    };
    for (const auto &[isNonSecure, isOpen, mode, result] : cases) {
        Pravo32Kernel kernel;
        kernel.set(scr, isNonSecure);
        kernel.cps(User);
        kernel.branch(kernel.here());
        host::Machine machine("QOR_Pravo-Dimorx1", {});
        kernel.loadInto(machine);
        machine.run(1000);
        CoreStateRuvel &core = machine.getCore().getRuvelState();
        // Set before the debugger is made, whose constructor leaves this input alone.
        core.debugBackend->setInput(Input::SecureEnable, isOpen);
        ClassicDebugger debugger(machine);
        // The constant of the instruction has the mode in its five lowest bits, which are 0 here,
        // so the mode can be added to it.
        debugger.execute(changeMode | mode);
        EXPECT_EQ(core.getCurrentMode(), result) << "to mode " << mode << ", " << isNonSecure << isOpen;
        debugger.write(EDSCR, haltingDebug);
        debugger.command(ClassicDebugger::restart);
        // The mode belongs to the state of the program: it goes on in the one the debugger has
        // chosen.
        EXPECT_EQ(core.getCurrentMode(), result) << "after a restart, " << mode;
    }
}

// Debuggers replace instructions by BKPT, which the program takes itself unless they want it, and while the operating system keeps them out.
TEST(Halting, BreakpointInstructionsHaltCoresBeforeVersion8)
{
    // The two lowest bits tell whether the core is halted, by 3, or runs, by 2. The reason is
    // above them and is the same in both cases, so the register shows the BKPT even if the program
    // took it itself.
    constexpr std::uint32_t broken = 0x200, bkpt = 0xE1200070, state = 0x3F, byInstruction = 3 << 2 | 3, runsBehindException = 3 << 2 | 2;
    // Three of the four combinations: the core halts only if the debugger wants it and isn't
    // locked out.
    for (const auto &[isWanted, isLocked] : {std::pair{true, false}, {false, false}, {true, true}}) {
        const bool halts = isWanted && !isLocked;
        Pravo32Kernel kernel;
        kernel.at(Pravo32Kernel::PrefetchVector);
        kernel.branch(Pravo32Kernel::PrefetchVector);
        kernel.at(Pravo32Kernel::start);
        kernel.branch(Pravo32Kernel::start);
        kernel.at(broken);
        kernel.word(bkpt);
        host::Machine machine("QOR_Pravo-Dimorx1", {});
        kernel.loadInto(machine);
        machine.run(1000);
        ClassicDebugger debugger(machine);
        debugger.execute(0xE3A00C02); // mov r0, #broken
        // Moves the program to the BKPT, which it would never reach by itself. The restart goes on
        // there.
        debugger.execute(0xE1A0F000); // mov pc, r0
        debugger.write(EDSCR, isWanted ? haltingDebug : 0);
        // Locked after EDSCR has been written, and unlocked again before it is read, so the lock
        // holds just while the program meets the BKPT.
        debugger.block.debug.lock(isLocked);
        debugger.command(ClassicDebugger::restart);
        debugger.block.debug.lock(false);
        EXPECT_EQ(debugger.read(EDSCR) & state, halts ? byInstruction : runsBehindException);
        EXPECT_EQ(machine.getCore().getState().getCurrentPC(), halts ? broken : +Pravo32Kernel::PrefetchVector);
    }
}

// On these cores, a store to nowhere is only reported later, by an asynchronous abort.
TEST(Halting, ProgramsArentToldOfADebuggersStoresToNowhere)
{
    constexpr std::uint32_t discardedAbort = 1 << 7;
    Pravo32Kernel kernel;
    kernel.at(Pravo32Kernel::DataVector);
    kernel.branch(Pravo32Kernel::DataVector);
    kernel.at(Pravo32Kernel::start);
    // The program lets asynchronous aborts through. One that was left over from the debugger's
    // store would take it to the handler as soon as it goes on.
    kernel.word(0xF1080100); // cpsie a
    kernel.branch(kernel.here());
    host::Machine machine("QOR_Pravo-Lidvo", {});
    kernel.loadInto(machine);
    machine.run(1000);
    ClassicDebugger debugger(machine);
    // An address at which there is nothing. It also serves as the value stored, since only the
    // failure of the store matters.
    debugger.execute(0xE3A00209); // mov r0, #0x90000000
    EXPECT_FALSE(debugger.read(EDSCR) & discardedAbort);
    debugger.execute(0xE5800000); // str r0, [r0]
    // The abort is noted in this bit and discarded, instead of waiting for the program.
    EXPECT_TRUE(debugger.read(EDSCR) & discardedAbort);
    debugger.command(ClassicDebugger::clearErrors);
    debugger.write(EDSCR, haltingDebug);
    debugger.command(ClassicDebugger::restart);
    // The handler is a branch to itself, so a program that had been there even once would still be
    // there now.
    EXPECT_NE(machine.getCore().getState().getCurrentPC(), +Pravo32Kernel::DataVector);
}
