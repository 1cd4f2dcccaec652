/*
 * Assembles small guest programs by hand, runs them on simulated M-profile cores and checks what
 * the outside sees: output signals, bus accesses, trace events, memory and the program's exit
 * code. A typical test fills a program, builds a machine from a model name and settings, connects
 * ports, loads the program, runs a limited number of steps and compares the result as text.
 * Programs with fault handlers end with a different number there, so that a refused access shows
 * in the result. Signals and inputs that matter from the beginning are driven before the first
 * run, because several of them take effect at reset.
 */
#include "Bus/ChannelBusMaster.h"
#include "Bus/CommonRAM.h"
#include "Bus/QXBusMapper.h"
#include "Bus/QXBusMapperControl.h"
#include "Bus/TestMaster.h"
#include "Bus/TransactionGenerator.h"
#include "Core/Component/CacheSwitch.h"
#include "Core/Component/Core.h"
#include "Core/StateM/CoreStateM.h"
#include "Core/StateM/ErrorRecordsM.h"
#include "Core/StateM/SystemControlSpace.h"
#include "Core/StateM/TestBenchPortsM.h"
#include "Framework/Component.h"
#include "Framework/PChannel.h"
#include "Framework/Signal.h"
#include "Framework/ValuePort.h"
#include "Guest/AddingCoprocessor.h"
#include "Guest/MProfileProgram.h"
#include "Guest/ReadOnlyMemory.h"
#include "Host/TraceListener.h"

#include <gtest/gtest.h>

// What a platform finds at M-profile cores beside interrupts: ways to their memories, and units that watch over their sleep.

namespace {

// Programs add register offsets to this base. Tests that go through SystemControlSpace directly
// pass the low 16 bits of the address instead, as 0xEDF0 in place of space + 0xDF0.
constexpr std::uint32_t space = MProfileProgram::systemControl;

// Holds the last level of an output. It starts as clear, so a port that has not driven anything
// yet looks the same as one that is low.
struct Observer {
    void onLevel(kq::Signal::State state) { isSet = state == kq::Signal::Set; }
    kq::Signal port;
    bool isSet = false;
    // The behaviour is added before the ports are connected, so no level that arrives from then on
    // is missed. It holds a pointer to this object, which therefore has to stay where it was
    // built.
    Observer(host::Machine &machine, const std::string &name)
    {
        port.setValue.addBehaviour<&Observer::onLevel>(this);
        kq::connectPorts(machine.getModel().findPort(name), port);
    }
};

// A device of one page that answers at all addresses of a core's port. Notes for which state the last access is.
struct OnePageDevice {
    // Accesses go from the core's port to the mapper, which asks route() through the control port,
    // and then on to the memory.
    OnePageDevice(host::Machine &machine, const char *port)
        : memory("memory", machine.getModel().getSimulationContext(), 0x1000)
        , mapper("mapper", machine.getModel().getSimulationContext(), 1, {})
    {
        kq::connectPorts(mapper.findPort("control"), control);
        control.remap.addBehaviour<&OnePageDevice::route>(this);
        kq::connectPorts(mapper.findPort("qxbus_m"), memory.findPort("qxbus_s"));
        kq::connectPorts(machine.getModel().findPort(port), mapper.findPort("qxbus_s"));
    }
    // Every access ends in the single page of memory, whatever its address: 0x40000000 and 0x30000
    // both reach offset 0. The security note changes only when the mapper asks here, so tests
    // announce a change of the bus map before they expect a new answer.
    std::uint32_t route(qx::RemapRequest &request)
    {
        isForNonSecure = (request.attributes.attributes & qx::MemoryAttributes::NonSecure) != 0;
        request.targetPage = 0;
        return 0;
    }

    qx::CommonRAM memory;
    qx::QXBusMapper mapper;
    qx::QXBusMapperControl control;
    bool isForNonSecure = false;
};

// Sleeps deeply until the interrupt comes, and ends with 5.
struct SleepingProgram : MProfileProgram {
    // The interrupt is taken after the wait and not during it. Clearing the flag mayBeOff writes 0
    // as the low-power state, and a request to switch the core off is then expected to be denied.
    explicit SleepingProgram(std::uint32_t interrupt = 3, bool mayBeOff = true)
    {
        // Each enable register holds 32 interrupts. Interrupt 3 gives word 0 and bit 8; interrupt
        // 63 gives word 63 / 32 * 4 = 4 and bit 1 << 31.
        const std::uint32_t word = interrupt / 32 * 4, bit = 1u << interrupt % 32;
        // External interrupts follow the 16 exceptions of the system, so interrupt 3 has vector
        // 19.
        handler(16 + interrupt, 0x600, [&] {
            // Disables the interrupt. Tests leave the input high, and the handler would otherwise
            // be entered again as soon as it returned.
            write(space + 0x180 + word, bit);
            returnToCaller();
        });
        write(space + 0x100 + word, bit);
        write(space + 0xD10, 1 << 2); // SCR.SLEEPDEEP
        write(0xE001E300, mayBeOff ? 3 : 0); // CPDLPSTATE
        // A pending interrupt ends the wait even while it is masked. Its handler runs once cpsie i
        // has unmasked it, two instructions later, and before R0 gets the result.
        code({0xB672});       // cpsid i, as kernels do before they wait
        wfi();
        code({0xB662});
        // The result is set after the handler has run, so nothing that the handler does to R0 can
        // change it.
        mov(0, 5);
        exit(0);
    }
};

}

// The program reads the same address twice, before and after it switches the data memory off. The
// master's word 0x21 is found the first time and 0 the second, so the sum is 0x21 and not 0x42.
TEST(MProfilePlatform, SharesCoupledMemories)
{
    constexpr std::uint32_t dataMemory = 0x20000000;
    MProfileProgram program;
    program.read(4, dataMemory);
    // This word is looked at by the master in the end, when the program has already switched its
    // own view of the memory off.
    program.write(dataMemory + 4, 0x77);
    program.write(0xE001E014, 0); // DTCMCR
    program.read(5, dataMemory);
    program.code({0x1960}); // adds r0, r4, r5
    program.exit(0);

    host::Machine machine("QOR_Pravo-Plovo", {});
    program.loadInto(machine);
    qx::TestMaster master(machine.getModel().findPort("ahbs"));
    // Written before the program runs, so the value can reach the program only through the shared
    // memory.
    master.write32(dataMemory, 0x21);
    // Address 0 holds the vector table, whose first word is the initial stack pointer. The port
    // thus reaches the instruction memory as well as the data memory.
    EXPECT_EQ(master.read32(0), MProfileProgram::stackTop);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), std::to_string(0x21));
    // Switching the memory off for the program doesn't take it from the master: the word that the
    // program wrote is still there.
    EXPECT_EQ(master.read32(dataMemory + 4), 0x77u);
}

// The port exists on these models too, so the lookup succeeds and it is the access itself that has
// to fail.
TEST(MProfilePlatform, RefusesThoseWhoLookForCoupledMemoriesThatArentThere)
{
    for (const char *const model : {"QOR_Pravo-Pelko", "QOR_Pravo-Pindro"}) {
        host::Machine machine(model, {});
        qx::TestMaster master(machine.getModel().findPort("ahbs"));
        std::uint32_t word = 0;
        EXPECT_EQ(master.access<qx::AccessRead>(0, &word, 2), qx::Tx_Result::SlaveError) << model;
    }
}

// The first row has the port disabled by its input, the second has it enabled, and in the third
// software closes it after one access. A refused read ends in the fault handler with 99; a
// successful one gives 0x66, which is 102.
TEST(MProfilePlatform, HasAPortForPeripherals)
{
    // Lives longer than the machines of the loop, each of which is connected to it anew. The word
    // at offset 0x10 answers the program's read of 0x40000010.
    qx::CommonRAM device{"device", nullptr, 0x1000};
    qx::TestMaster(device.findPort("qxbus_s")).write32(0x10, 0x66);
    constexpr std::uint32_t control = space + 0xF98; // AHBPCR
    for (const auto &[isEnabled, isClosed, result] : {std::tuple("0", false, "99"), {"1", false, "102"}, {"1", true, "99"}}) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 99);
            program.exit(0);
        });
        program.read(5, 0x40000010);
        // The first read has succeeded at this point, or the fault handler would have ended the
        // program already. The second read has to fail for the result 99, so the case tells
        // closing the port from not having it.
        if (isClosed) {
            program.write(control, 0);
            program.read(5, 0x40000010);
        }
        program.exit(5);
        host::Machine machine("QOR_Pravo-Ovrat", {{"CFGAHBPSZ", "1"}, {"INITAHBPEN", isEnabled}});
        kq::connectPorts(machine.getModel().findPort("ahbp_m"), device.findPort("qxbus_s"));
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), result) << isEnabled << isClosed;
    }
    // Here no setting asks for the port, and it has to exist nevertheless.
    EXPECT_TRUE(host::Machine("QOR_Pravo-Ovrat", {}).getModel().findPortIfExists("ahbp_m")) << "platforms connect it anyway";
}

TEST(MProfilePlatform, HasOthersWatchWhileItSleeps)
{
    SleepingProgram program;
    host::Machine machine("QOR_Pravo-Plovo", {{"WICLINES", "16"}});
    program.loadInto(machine);
    Observer forInterrupt(machine, "wicsense[0]"), third(machine, "wicsense[6]"), fourth(machine, "wicsense[7]"), isEnabled(machine, "wicenack");
    kq::Signal enable;
    kq::connectPorts(enable, machine.getModel().findPort("wicenreq"));
    // The request comes before the core sleeps, so that the watching unit is already in charge
    // when the core reaches its wait.
    enable.drive(true);
    machine.run(1000);
    EXPECT_TRUE(forInterrupt.isSet && third.isSet && !fourth.isSet && isEnabled.isSet);
    kq::Signal interrupt;
    kq::connectPorts(interrupt, machine.getModel().findPort("irq", 3));
    // The level stays high. The program copes with that because its handler disables the
    // interrupt.
    interrupt.drive(true);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "5");
    // Once the core is awake it watches for itself again, and both the line and the
    // acknowledgement go back.
    EXPECT_FALSE(third.isSet || isEnabled.isSet);
}

TEST(MProfilePlatform, HasOthersWatchForEachInterruptUnlessThePlatformSaysOtherwise)
{
    constexpr std::uint32_t last = 63, fixedLines = 3;
    for (const bool isLimited : {false, true}) {
        SleepingProgram program(last);
        // The number of interrupts is one more than the highest, as they count from 0.
        host::Settings settings{{"NUMIRQ", std::to_string(last + 1)}};
        if (isLimited)
            settings.emplace_back("WICLINES", "35"); // what all lines are with the usual number of interrupts
        host::Machine machine("QOR_Pravo-Plovo", settings);
        program.loadInto(machine);
        Observer line(machine, "wicsense[" + std::to_string(fixedLines + last) + "]");
        kq::Signal enable;
        kq::connectPorts(enable, machine.getModel().findPort("wicenreq"));
        enable.drive(true);
        machine.run(1000);
        // Without the limit the line is set for the sleeping program; with it, the line stays
        // clear although the interrupt is just as enabled.
        EXPECT_EQ(line.isSet, !isLimited);
    }
}

// The lines are for interrupts in general, debug events, and the interrupt of the program.
TEST(MProfilePlatform, HasOthersWatchForDebugEventsThatSoftwareHandles)
{
    // The addresses are the low 16 bits, as SystemControlSpace takes them. The upper half of
    // enablesHalting is the key that the register demands of a write.
    constexpr std::uint32_t haltingControl = 0xEDF0, monitorControl = 0xEDFC, enablesHalting = 0xA05F0001, enablesMonitor = 1 << 16;
    const struct {
        const char *rule;
        bool isAsked;
        std::uint32_t halting, monitor;
        std::array<bool, 3> lines;
    } cases[] = {
        {"nobody handles debug events", true, 0, 0, {true, false, true}},
        {"software does", true, 0, enablesMonitor, {true, true, true}},
        {"a debugger does", true, enablesHalting, enablesMonitor, {true, false, true}},
        {"nobody is to watch", false, 0, enablesMonitor, {false, false, false}},
    };
    // In the second and third rows software enables the monitor both times. Only halting debug
    // differs, and it takes the line for debug events away because a halting debugger handles
    // those events itself.
    for (const auto &[rule, isAsked, halting, monitor, lines] : cases) {
        host::Machine machine("QOR_Pravo-Plovo", {{"WICLINES", "16"}});
        SleepingProgram().loadInto(machine);
        Observer forInterrupt(machine, "wicsense[0]"), debugEvent(machine, "wicsense[2]"), third(machine, "wicsense[6]");
        kq::Signal enable;
        kq::connectPorts(enable, machine.getModel().findPort("wicenreq"));
        enable.drive(isAsked);
        // The registers are set after the first step and before the long run, so they have their
        // values when the program gets to its wait.
        machine.run(1);
        // The cast to a reference throws if the core has a state of another kind, so a wrong model
        // ends the test here.
        SystemControlSpace &registers = *dynamic_cast<CoreStateM &>(machine.getCore().getState()).controlSpace;
        registers.write(haltingControl, 4, halting, SystemControlSpace::Source::Debugger, msecurity::Secure);
        registers.write(monitorControl, 4, monitor, SystemControlSpace::Source::Debugger, msecurity::Secure);
        machine.run(1000);
        // The additional parentheses keep the commas inside the braces from separating arguments
        // of the macro.
        EXPECT_EQ((std::array{forInterrupt.isSet, debugEvent.isSet, third.isSet}), lines) << rule;
    }
}

// When an input has taken the protection unit away, software finds none from the next reset on.
TEST(MProfilePlatform, TakesTheProtectionUnitAway)
{
    // The program leaves both registers in ordinary memory at found, from where the host reads
    // them without taking part in the program.
    constexpr std::uint32_t type = space + 0xD90, control = space + 0xD94, found = 0x9000;
    MProfileProgram program;
    // Sets bit 2 but not bit 0, which would enable the unit. The program can thus go on without
    // any regions, and the value reads back as 4 if the unit is there.
    program.write(control, 4);
    program.read(4, type);
    program.read(5, control);
    program.mov(6, found);
    // The registers are read once and the program then stays in a loop, so it takes a restart to
    // look at the unit again.
    program.code({0x6034, 0x6075, 0xE7FE}); // str r4, [r6]; str r5, [r6, #4]; b to itself
    for (const char *const model : {"QOR_Pravo-Oskel", "QOR_Pravo-Ovrat", "QOR_Puvel"}) {
        host::Machine machine(model, {});
        program.loadInto(machine);
        kq::Signal disable, reset;
        kq::connectPorts(disable, machine.getModel().findPort("mpudisable"));
        kq::connectPorts(reset, machine.getModel().findPort("sysreset"));
        // Both registers have to agree: a type other than 0 goes with a control register that kept
        // its 4, and a type of 0 with one that didn't.
        const auto isThere = [&] {
            machine.run(200);
            std::uint32_t registers[2];
            machine.read(found, registers, sizeof registers);
            EXPECT_EQ(registers[0] != 0, registers[1] == 4) << model;
            return registers[0] != 0;
        };
        // Driven before the first step, so it counts for the first start of the core.
        disable.drive(true);
        EXPECT_FALSE(isThere()) << model;
        disable.drive(false);
        EXPECT_FALSE(isThere()) << model << ": it has begun";
        // A pulse: the core begins again when the input has gone back to low. By then mpudisable
        // is low, and the program finds the unit.
        reset.drive(true);
        reset.drive(false);
        EXPECT_TRUE(isThere()) << model;
    }
}

// The platform says which memory is Secure, and tells the core by its bus when that has changed.
TEST(MProfilePlatform, ChangesWhoseMemoryItIs)
{
    // The bit isSecure belongs to the answer of the instruction tt. The other constants are
    // registers of the core's own attribution unit and the region that both sides speak of.
    constexpr std::uint32_t attributionControl = space + 0xDD0, regionBase = space + 0xDDC, regionLimit = space + 0xDE0, found = 0x9000, place = 0x30000, isSecure = 1 << 22;
    constexpr std::uint64_t isRegion = 1 << 8, nonSecure = 1 << 9;
    MProfileProgram program;
    // The core's unit calls the region Non-secure for the whole test. Memory is Non-secure only if
    // the platform says so as well, so the platform's answer decides each result.
    program.write(regionBase, place); // of the Non-secure state, if the platform agrees
    // The low five bits of the limit count as ones, so the region ends at 0x3FFFF; bit 0 enables
    // it.
    program.write(regionLimit, (place + 0xFFE0) | 1);
    program.write(attributionControl, 1);
    program.mov(1, place);
    program.mov(6, found);
    // The loop asks again each time round, so a new answer of the platform reaches found without a
    // restart.
    program.code({0xE841, 0xF000, 0x6030, 0xE7FB}); // tt r0, r1; str r0, [r6]; b to the tt
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    OnePageDevice platform(machine, "idau");
    // Writes the platform's answer, announces that the map has changed, lets the program loop for
    // a while and returns whether tt called the address Secure.
    const auto answer = [&](std::uint64_t flags) {
        // Three values of 64 bits: first address, last address and flags. For this region these
        // are 0x30000, 0x3FFFF, and isRegion with or without nonSecure.
        const std::uint64_t region[] = {place, place + 0xFFFF, flags | isRegion};
        // Each value goes out as two words, the lower half first: the last address is at offsets 8
        // and 12. The writes go directly to the memory and don't pass the mapper.
        for (std::uint32_t i = 0; i < std::size(region); ++i)
            for (const unsigned half : {0, 1})
                qx::TestMaster(platform.memory.findPort("qxbus_s")).write32(8 * i + 4 * half, static_cast<std::uint32_t>(region[i] >> 32 * half));
        // Without this the core could go on with the answer it got earlier.
        platform.control.allBusMapChanging();
        machine.run(200);
        std::uint32_t attributes = 0;
        machine.read(found, &attributes, sizeof attributes);
        return (attributes & isSecure) != 0;
    };
    EXPECT_TRUE(answer(0));
    EXPECT_FALSE(answer(nonSecure));
    // Going back shows that the change works in both directions, and that the second answer wasn't
    // simply the last one the core accepted.
    EXPECT_TRUE(answer(0));
}

TEST(MProfilePlatform, TellsPeripheralsForWhomDebuggersAccessThem)
{
    // No program is loaded here. The test sets up the attribution unit itself, in the role of a
    // debugger.
    constexpr std::uint32_t peripheral = 0x40000000, attributionBase = 0xEDDC, attributionLimit = 0xEDE0, attributionControl = 0xEDD0;
    host::Machine machine("QOR_Pravo-Plovo", {{"CFGPAHBSZ", "1"}, {"INITPAHBEN", "1"}});
    machine.run(1);
    OnePageDevice peripherals(machine, "ahbp_m");
    qx::TestMaster debugger(machine.getModel().findPort("ahbd"));
    SystemControlSpace &registers = *dynamic_cast<CoreStateM &>(machine.getCore().getState()).controlSpace;
    // With 0 the attribution unit is off and the peripheral is Secure; with 1 the unit is on, and
    // its region makes the page Non-secure.
    for (const std::uint32_t isNonSecure : {0, 1}) {
        // The limit 0x40000FE1 has bit 0 set and stands for the region up to 0x40000FFF. The base
        // and limit are written before the control register that puts them to use.
        for (const auto &[place, value] : {std::pair(attributionBase, peripheral), {attributionLimit, peripheral | 0xFE1}, {attributionControl, isNonSecure}})
            registers.write(place, 4, value, SystemControlSpace::Source::Debugger, msecurity::Secure);
        machine.run(1);
        // Makes the mapper ask route() again, which is what updates isForNonSecure. The value that
        // the debugger reads doesn't matter.
        peripherals.control.allBusMapChanging();
        debugger.read32(peripheral);
        EXPECT_EQ(peripherals.isForNonSecure, isNonSecure);
    }
}

TEST(MProfilePlatform, SwitchesTheCoreOffAndOn)
{
    constexpr std::uint32_t off = 0, on = 8;
    SleepingProgram program;
    host::Machine machine("QOR_Lobrin", {});
    program.loadInto(machine);
    kq::PChannel controller;
    kq::connectPorts(controller, machine.getModel().findPort("prequest"));
    EXPECT_EQ(controller.prequest(on), kq::PChannel::Accept);
    // The program hasn't run yet, so the core isn't asleep and refuses to be switched off.
    EXPECT_EQ(controller.prequest(off), kq::PChannel::Deny);
    machine.run(1000);
    // By now the program sleeps deeply and has allowed the off state, so the same request is
    // accepted.
    EXPECT_EQ(controller.prequest(off), kq::PChannel::Accept);
    MProfileProgram other;
    other.mov(0, 6);
    other.exit(0);
    // The new program is loaded while the core is off. Its result of 6 shows that the core starts
    // from the reset vector and doesn't continue behind its wait.
    other.loadInto(machine);
    EXPECT_EQ(controller.prequest(on), kq::PChannel::Accept);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "6") << "it begins again";

    SleepingProgram(3, false).loadInto(machine);
    // The core has just ended the other program, so it needs a reset to begin with the one loaded
    // last.
    machine.reset();
    machine.run(1000);
    // The core sleeps as deeply as before. The difference to the accepted request is the low-power
    // state, in which the program has written 0.
    EXPECT_EQ(controller.prequest(off), kq::PChannel::Deny) << "software forbids it";
}

TEST(MProfilePlatform, KeepsErrorRecords)
{
    MProfileProgram program;
    program.write(0xE0005010, 0xFFFFFFFF);
    // An arbitrary value that has to read back. With the one record that the settings ask for, R4
    // + R5 is 0x12 + 1 = 0x13.
    program.write(0xE0005020, 0x12);
    program.read(4, 0xE0005020);
    program.read(5, 0xE0005FC8); // how many
    program.code({0x1960});      // adds r0, r4, r5
    program.exit(0);
    EXPECT_EQ(program.run("QOR_Lobrin", {{"ERRDEVID.NUM", "1"}, {"ras_error_record", "1"}}), std::to_string(0x13));
}

TEST(MProfilePlatform, ReachesCoprocessors)
{
    // The number by which msr addresses the limit of the main stack.
    constexpr unsigned mspLimit = 10;
    const host::Settings ofProduct{{"CPIF", "1"}, {"CPSPRESENT", "4"}};
    // The sum is what the coprocessor has received in the end, also if the program stops early in
    // its fault handler. In the second row it is 4, so cdp and the first mcr were done and ldc was
    // refused.
    const struct {
        const char *model;
        host::Settings settings;
        std::uint32_t access;
        const char *outcome;
        std::uint32_t sum;
    } cases[] = {
        {"QOR_Sarnv8M", {{"baseline", "0"}, {"dbg_coproc_load_store_enable", "1"}}, 3 << 4, "42", 34}, // 8 more for what R3 has moved
        {"QOR_Pravo-Pelko", ofProduct, 3 << 4, "99", 4}, // Products have no such loads.
        {"QOR_Pravo-Pelko", ofProduct, 0, "99", 0},
    };
    for (const auto &[model, settings, access, outcome, sum] : cases) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 99);
            program.exit(0);
        });
        // Each coprocessor has two bits here, so 3 << 4 gives full access to number 2. With 0, the
        // very first coprocessor instruction faults and the sum stays 0.
        program.write(space + 0xD88, access); // CPACR
        // 32 bytes are the eight words that an exception saves at least. The fault handler needs
        // them in the rows that end with 99.
        program.mov(0, MProfileProgram::stackTop - 32); // room for an exception
        program.msr(mspLimit, 0);                       // only instructions that move the stack pointer obey it
        program.data(0x9000, 10);
        program.data(0x9004, 20);
        program.mov(0, 0);
        program.mov(3, 0x9000);
        program.mov(4, 3);
        // The transfer of R4 adds 3, and cdp accounts for the remaining 1 of the sum of 4.
        program.code({0xEE00, 0x0200, 0xEE00, 0x4210}); // cdp p2; mcr p2, 0, r4, c0, c0
        // R4 is 3, so the condition fails and the second transfer must not reach the coprocessor.
        // If it did, the first row would have a sum of 37.
        program.code({0x2C04, 0xBF08, 0xEE00, 0x4210}); // cmp r4, #4; it eq; mcreq p2, 0, r4, c0, c0
        // The load passes on both words at 0x9000, 10 and 20, and moves R3 by 8. The sum becomes 4
        // + 30 = 34, which mrc then puts into R0.
        program.code({0xECB3, 0x0202, 0xEE10, 0x0210}); // ldc p2, c0, [r3], #8; mrc p2, 0, r0, c0, c0
        program.mov(4, 0x9000);
        // R3 - R4 is 0x9008 - 0x9000 = 8, so the result is 34 + 8 = 42. It would differ if the
        // load had left its base register alone.
        program.code({0x1B1B, 0x18C0}); // subs r3, r3, r4; adds r0, r0, r3
        program.exit(0);
        host::Machine machine(model, settings);
        AddingCoprocessor adder(machine, 2);
        kq::ValueStatePort enabled;
        kq::connectPorts(enabled, machine.getModel().findPort("cpenabled"));
        program.loadInto(machine);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), outcome);
        EXPECT_EQ(adder.sum, sum);
        // One bit for each coprocessor, in contrast to the two bits in CPACR: number 2 is bit 2
        // here and bits 4 and 5 there.
        EXPECT_EQ(enabled.getValue(), access ? 1u << 2 : 0);
    }
}

// Software also lets the floating-point unit lose its state, which isn't one of these coprocessors.
TEST(MProfilePlatform, TellsWhichCoprocessorsMayLoseTheirState)
{
    MProfileProgram program;
    // Two bits for each coprocessor: bit 4 is for number 2 and bit 20 for number 10, which belongs
    // to floating point. The port reports only the first of them, as bit 2.
    program.write(space + 0x00C, 1 << 20 | 1 << 4); // CPPWR
    program.exit(0);
    host::Machine machine("QOR_Pravo-Pelko", {});
    kq::ValueStatePort lost;
    kq::connectPorts(lost, machine.getModel().findPort("cppwrsu"));
    program.loadInto(machine);
    machine.run(1000);
    EXPECT_EQ(lost.getValue(), 1u << 2);
}

// Instructions that no core has, of the floating-point unit or of coprocessors that software may not use
TEST(MProfilePlatform, TellsWhatIsWrongWithAnInstruction)
{
    // Of floating point; of its half precision; mcr p14; ldc p2
    constexpr std::uint16_t unknown[][2] = {{0xEEB9, 0x0A40}, {0xEC41, 0x0900}, {0xEE00, 0x0E10}, {0xEC90, 0x0200}};
    for (const auto &[first, second] : unknown) {
        // The same instruction is reported in two ways, depending on the setting: as an undefined
        // instruction, which is 1 in the fault status, or as a missing coprocessor, which is 8.
        for (const char *const tellsUndefined : {"0", "1"}) {
            MProfileProgram program;
            // Nothing enables faults of their own kind, so all of them escalate to vector 3.
            program.handler(3, 0x600, [&] { program.exitWithCause(2); });
            program.code({first, second});
            const host::Settings settings{{"baseline", "0"}, {"enable_ovalin_extension", "1"}, {"always_undefinstr_over_nocp", tellsUndefined}};
            EXPECT_EQ(program.run("QOR_Sarnv8M", settings), *tellsUndefined == '1' ? "1" : "8") << std::hex << first;
        }
    }
}

TEST(MProfilePlatform, OpensUnprivilegedCodeToTheMonitor)
{
    constexpr unsigned control = 20, debugMonitor = 12;
    constexpr std::uint32_t isEnabled = 1 << 21, closesSecure = 1, monitorsSecure = 1 << 8;
    // The result is 2 if the monitor's handler runs and 1 if the breakpoint escalates to vector 3.
    // The last two rows show that closesSecure alone shuts the monitor out even though it is
    // enabled, and that monitorsSecure lets it in again.
    constexpr struct {
        std::uint32_t authentication, enable;
        const char *result;
    } cases[] = {{0, 0, "1"}, {0, isEnabled, "2"}, {closesSecure, isEnabled, "1"}, {closesSecure | monitorsSecure, isEnabled, "2"}};
    for (const auto &[authentication, enable, result] : cases) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 1);
            program.exit(0);
        });
        program.handler(debugMonitor, 0x700, [&] {
            program.mov(0, 2);
            program.exit(0);
        });
        program.write(space + 0xE04, authentication); // DAUTHCTRL
        program.write(space + 0xDFC, enable);
        // Value 1 in CONTROL makes the code unprivileged. Everything that needs privilege has to
        // be written before this.
        program.mov(0, 1);
        program.msr(control, 0);
        // The isb makes the new privilege hold for the breakpoint itself.
        program.code({0xF3BF, 0x8F6F, 0xBE00}); // isb; bkpt
        EXPECT_EQ(program.run("QOR_Lobrin"), result) << authentication << ' ' << enable;
    }
}

TEST(MProfilePlatform, SwitchesFloatingPointOff)
{
    // The two bits belong to coprocessor 10. Access is granted in both rounds, so the fault in the
    // second one comes from the permission to lose state and not from CPACR.
    for (const std::uint32_t isUnknown : {0u, 3u << 20}) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 3);
            program.exit(0);
        });
        program.write(space + 0xD88, 0xF << 20); // CPACR
        program.write(space + 0xC, isUnknown);   // CPPWR
        program.code({0xEEB7, 0x0A00});          // vmov.f32 s0, #1.0
        program.mov(0, 7);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Pelko"), isUnknown ? "3" : "7");
    }
}

// Cores differ in what they check of the code that ends an exception: of its upper bits, and of bit 4, which is clear if floating-point registers
// were saved. Most cores without such registers ignore it.
TEST(MProfilePlatform, ChecksReturnCodes)
{
    // The result 4 means that the return worked and the program went on. The result 3 stands for a
    // fault of which only the occurrence is checked, and the others are the fault status.
    const struct {
        const char *model;
        std::uint16_t clearedBit;
        const char *result;
    } cores[] = {{"QOR_Pravo-Orvik", 8, "1"}, {"QOR_Pravo-Orvik", 4, "4"}, {"QOR_Pravo-Orvik", 0, "0"}, {"QOR_Pravo-Pelko", 8, "4"}, {"QOR_Pravo-Pelko", 0, "0"}, {"QOR_Pravo-Padwin", 8, "3"},
                 {"QOR_Pravo-Padwin", 4, "3"}, {"QOR_Sarnv8M", 8, "3"},    {"QOR_Sarnv8M", 4, "4"}};
    for (const auto &[model, clearedBit, result] : cores) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            // The expected result itself decides what the handler reports, so a new row with 3
            // says nothing about the status that the core leaves.
            if (*result == '3')
                program.mov(0, 3);
            else
                program.read(0, MProfileProgram::faultStatus);
            program.exit(0);
        });
        program.handler(11, 0x700, [&] {
            // Clears one bit of the return code and returns with it. The shift is encoded in bits
            // 6 and up: for bit 4 the instruction is 0x0109, R1 becomes 0x10, and bics takes that
            // bit out of the code.
            program.code({0x4670, 0x2101, static_cast<std::uint16_t>(0x0009 | clearedBit << 6), 0x4388, 0x4700}); // mov r0, lr; movs r1, #1; lsls r1, #bit; bics r0, r1; bx r0
        });
        // Enters vector 11, whose handler tries the altered return. The next instruction is
        // reached only if the core accepts it.
        program.svc();
        program.mov(0, 4);
        program.exit(0);
        EXPECT_EQ(program.run(model), result) << model << ' ' << clearedBit;
    }
}

TEST(MProfilePlatform, DebuggersHaveAWindowToMemory)
{
    // Offsets in the debugger's port. Data accesses the word at Address; SecondWord and the
    // register 4 below it access fixed words of the 16 bytes around Address and don't move it.
    enum Register : std::uint32_t { Control = 0x00, Address = 0x04, Data = 0x0C, SecondWord = 0x14 };
    constexpr std::uint32_t dataMemory = 0x9000, wordsInARow = 0x12, singleByte = 0, debugHalting = space + 0xDF0;
    host::Machine machine("QOR_Pravo-Plovo", {});
    // The machine isn't run in this test, so the port has to work without any progress of the
    // core.
    qx::TestMaster debugger(machine.getModel().findPort("dap_s"));
    debugger.write32(Control, wordsInARow);
    debugger.write32(Address, dataMemory);
    debugger.write32(Data, 0x11);
    debugger.write32(Data, 0x22);
    // Each of the two writes has moved the address by one word.
    EXPECT_EQ(debugger.read32(Address), dataMemory + 8);
    // The address goes on across 1 KiB, from 0x93FC to 0x9400, but wraps within 4 KiB, from 0x9FFC
    // to 0x9000.
    for (const auto &[last, next] : {std::pair(dataMemory + 0x3FC, dataMemory + 0x400), {dataMemory + 0xFFC, dataMemory}}) { // debuggers write a new address each 4 KiB
        debugger.write32(Address, last);
        debugger.write32(Data, 0);
        EXPECT_EQ(debugger.read32(Address), next);
    }
    debugger.write32(Address, dataMemory);
    EXPECT_EQ(debugger.read32(SecondWord), 0x22u);
    debugger.write32(Control, singleByte);
    debugger.write32(Address, dataMemory + 1);
    // Address 0x9001 is the second byte of its word, so the data is in bits 8 to 15. The word was
    // 0x11 and becomes 0x3311, which the read 4 below SecondWord shows whole.
    debugger.write32(Data, 0x3300); // in the place that the byte has in its word
    EXPECT_EQ(debugger.read32(Data), 0x3300u);
    EXPECT_EQ(debugger.read32(SecondWord - 4), 0x3311u);
    debugger.write32(Address, debugHalting);
    debugger.write32(SecondWord - 4, 0xA05F0001);
    EXPECT_EQ(debugger.read32(SecondWord - 4) & 1, 1u);
}

// Software has several ways to share memory with devices in spite of a cache, which has a word already.
TEST(MProfilePlatform, CachesLeaveWhatSoftwareSharesWithDevices)
{
    using Writes = std::vector<std::pair<std::uint32_t, std::uint32_t>>;
    // The two words are 0x40 apart and so on different cache lines: fetching or writing one of
    // them doesn't touch the other.
    constexpr std::uint32_t region = 0x20109000, received = region, sent = region + 0x40;
    constexpr std::uint32_t protection = space + 0xD94, regionBase = space + 0xD9C, regionAttributes = space + 0xDA0, cacheControl = space + 0xF9C, activeCaches = 0xE001E000;
    // The value of caches contains 0x200 because the register is written as a whole, and stack
    // alignment has its bit there.
    constexpr std::uint32_t shareable = 3 << 24 | 1 << 19 | 7 << 16 | 11 << 1 | 1, forcesWriteThrough = 4, both = 3 << 12, caches = 0x200 | 3 << 16;
    // The device finds 0 if the store of 7 is still in the cache. The core reads 0 if it uses its
    // old copy, and 5 if it sees what the device has written.
    const struct {
        const char *what, *model;
        Writes before, after; // the device accesses memory in between
        std::uint32_t deviceReads;
        const char *coreReads;
    } cases[] = {
        {"nothing is shared", "QOR_Pravo-Ovrat", {}, {}, 0, "0"},
        {"shareable memory", "QOR_Pravo-Ovrat", {{regionBase, region}, {regionAttributes, shareable}, {protection, 5}}, {}, 7, "5"},
        {"stores go through", "QOR_Pravo-Ovrat", {{cacheControl, forcesWriteThrough}}, {}, 7, "0"},
        {"an inactive cache", "QOR_Pravo-Plovo", {{activeCaches, 0}}, {}, 7, "5"},
        {"a cache that is active again", "QOR_Pravo-Plovo", {{activeCaches, 0}}, {{activeCaches, both}}, 7, "5"},
    };
    for (const auto &[what, model, before, after, deviceReads, coreReads] : cases) {
        MProfileProgram program;
        // The barriers follow each group of writes, even an empty one, so that the settings hold
        // for the accesses behind them.
        const auto write = [&](const Writes &writes) {
            for (const auto &[address, value] : writes)
                program.write(address, value);
            program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
        };
        write({{space + 0xD14, caches}});
        // Brings the word into the cache while it is still 0. Without this early read there would
        // be no old copy that could hide the device's value later.
        program.read(4, received);
        write(before);
        program.write(sent, 7);
        program.code({0xBF00}); // nop
        // The address at which the test stops the core to play the device, between the two groups
        // of settings.
        const std::uint32_t shared = program.here();
        write(after);
        program.read(4, received);
        program.exit(4);
        host::Machine machine(model, {{"dcache-state_modelled", "1"}});
        program.loadInto(machine);
        // Goes on by single steps, so that the core stops exactly there. A program that ends too
        // early fails the assertion and doesn't leave the loop waiting for an address it won't
        // reach.
        while (machine.getCore().getState().getCurrentPC() != shared)
            ASSERT_EQ(machine.run(1).end, host::Machine::Result::LimitReached) << what;
        // One variable serves both directions: 5 goes to received, and then the word in sent
        // replaces it. Both are accesses to memory that pass the core's cache by.
        std::uint32_t value = 5;
        machine.write(received, &value, sizeof value);
        machine.read(sent, &value, sizeof value);
        EXPECT_EQ(value, deviceReads) << what;
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), coreReads) << what;
    }
}

// Debuggers that ask for cacheable accesses find what the program has in its cache, and change it there.
TEST(MProfilePlatform, DebuggersReachTheCache)
{
    enum Register : std::uint32_t { Control = 0x00, Address = 0x04, Data = 0x0C, SecondWord = 0x14 };
    // The access size in words has no automatic increment here, in contrast to 0x12 in the test of
    // the window, so Address still points to the variable after each access.
    constexpr std::uint32_t variable = 0x20109000, dataCacheOn = 0x200 | 1 << 16, words = 2, isCacheable = 1 << 27;
    MProfileProgram program;
    program.write(space + 0xF5C, variable); // DCIMVAC
    program.write(space + 0xD14, dataCacheOn);
    program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
    program.write(variable, 77);
    const std::uint32_t written = program.here();
    program.code({0xBF00}); // nop
    program.read(5, variable);
    program.read(4, variable + 4);
    program.code({0x192D}); // adds r5, r5, r4
    program.exit(5);
    host::Machine machine("QOR_Pravo-Plovo", {{"dcache-state_modelled", "1"}});
    program.loadInto(machine);
    // Stops the core right after the store of 77, while the cache holds the value and memory
    // doesn't.
    while (machine.getCore().getState().getCurrentPC() != written)
        ASSERT_EQ(machine.run(1).end, host::Machine::Result::LimitReached);
    qx::TestMaster debugger(machine.getModel().findPort("dap_s"));
    debugger.write32(Address, variable);
    EXPECT_EQ(debugger.read32(Data), 0u) << "memory still has the old value";
    // From here on the debugger's accesses are cacheable and go by the cache, where the program's
    // value is.
    debugger.write32(Control, isCacheable | words);
    EXPECT_EQ(debugger.read32(Control) & isCacheable, isCacheable);
    EXPECT_EQ(debugger.read32(Data), 77u);
    debugger.write32(Data, 50);
    // Writes the word after the variable. The program then adds both, 50 + 5 = 55, and finds the
    // debugger's values without any cache maintenance.
    debugger.write32(SecondWord, 5);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "55");
}

// While a test bench forbids that, no interrupt or event wakes the core.
TEST(MProfilePlatform, DecidesWhenTheCoreMayWakeUp)
{
    constexpr unsigned nmi = 2;
    for (const std::uint16_t wait : {0xBF30, 0xBF20}) { // wfi, wfe
        MProfileProgram program;
        program.handler(nmi, 0x600, [&] {
            program.mov(0, 5);
            program.exit(0);
        });
        // If the core woke up without taking the interrupt, it would stay in this loop, so 5 can
        // come only from the handler.
        program.code({wait, 0xE7FE}); // b to itself
        host::Machine machine("QOR_Pravo-Plovo", {});
        program.loadInto(machine);
        TestBenchPortsM bench(dynamic_cast<CoreStateM &>(machine.getCore().getState()));
        kq::Signal permission, interrupt;
        kq::connectPorts(permission, bench.wakeUpEnable);
        kq::connectPorts(interrupt, machine.getModel().findPort("nmi"));
        const Observer sleepsDeeply(machine, "sleepdeep");
        // Forbidden before the first step, so the core can't wake up between its wait and this
        // input.
        permission.drive(false);
        machine.run(1000);
        // The program doesn't ask for deep sleep, and the output must not claim it.
        EXPECT_FALSE(sleepsDeeply.isSet) << std::hex << wait;
        interrupt.drive(true);
        EXPECT_NE(MProfileProgram::outcome(machine.run(1000)), "5") << std::hex << wait;
        // The interrupt isn't driven again: it has stayed pending, and the permission alone is
        // enough for the handler to run.
        permission.drive(true);
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "5") << std::hex << wait;
    }
}

TEST(MProfilePlatform, HasOtherUnitsOnThePrivateBus)
{
    constexpr std::uint32_t outside = 0xE0042000;
    MProfileProgram program;
    program.write(outside, 0x44);
    program.read(0, outside);
    program.exit(0);
    qx::CommonRAM unit{"unit", nullptr, 0x100000};
    host::Machine machine("QOR_Pravo-Plovo", {});
    kq::connectPorts(machine.getModel().findPort("qx_ppbus_m"), unit.findPort("qxbus_s"));
    program.loadInto(machine);
    // Declared before the listeners that refer to it, so it outlives them.
    unsigned traced = 0;
    // Adds 1 for an access to the unit and 0 for any other on this bus. The store and the load of
    // the program make 2 in both listeners together.
    const auto count = [&](const host::TraceEvent &event) { traced += event.number("PADDR") == outside; };
    auto &registry = machine.getCore().getTraceRegistry();
    const host::TraceListener reads(*registry.FindTraceSource("PPB_READ_ACCESS"), count), writes(*registry.FindTraceSource("PPB_WRITE_ACCESS"), count);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), std::to_string(0x44));
    EXPECT_EQ(traced, 2u);

    MProfileProgram application;
    application.handler(3, 0x600, [&] {
        application.mov(0, 3);
        application.exit(0);
    });
    application.mov(0, 1);
    // Gives up privilege. The same load that succeeded above has to end in the fault handler now,
    // so 3 shows that the core refuses unprivileged accesses to this bus.
    application.msr(20, 0); // CONTROL
    application.code({0xF3BF, 0x8F6F}); // isb
    application.read(0, outside);
    application.exit(0);
    application.loadInto(machine);
    // The core has ended the first program and begins with the second one after the reset.
    machine.reset();
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "3");
}

TEST(MProfilePlatform, RecordsWhatItReports)
{
    constexpr std::uint64_t detects = 1, failsAccesses = 1 << 8, interruptsForFaults = 1 << 6;
    constexpr std::uint32_t line = 5, isValid = 1u << 31;
    // Uses the records without a core around them: one record that is implemented, with its
    // features and the interrupt that it raises.
    ErrorRecordsM records({.features = {detects | failsAccesses | interruptsForFaults}, .implemented = 1, .interrupts = {line}});
    const auto consequences = records.record({0, ras::ErrorType::Unrecoverable, 0x9000}, true);
    EXPECT_TRUE(consequences.failsAccess);
    EXPECT_EQ(consequences.interrupts, std::vector<std::uint32_t>{line});
    EXPECT_EQ(records.readFaultStatus(), isValid | 1);
    EXPECT_EQ(records.readAddress({}), 0x9000u);
    // The machine has one record, number 0. An error for number 1 is dropped and has no
    // consequences.
    EXPECT_FALSE(records.record({1, ras::ErrorType::Unrecoverable, 0}, true).failsAccess) << "there is no such record";
    // Kept for the comparison after the reset. Status and address are still there then, while the
    // fault status is cleared.
    const std::uint64_t status = records.readStatus({});
    records.reset(true);
    EXPECT_EQ(records.readStatus({}), status) << "it survives";
    EXPECT_EQ(records.readAddress({}), 0x9000u);
    EXPECT_EQ(records.readFaultStatus(), 0u);

    constexpr std::uint64_t countsCorrected = 2 << 12;
    ErrorRecordsM counting({.features = {detects | countsCorrected}, .implemented = 1});
    counting.record({0, ras::ErrorType::Corrected, 0}, true);
    // The counter is part of the miscellaneous register, so the status has to mark that register
    // as valid; one corrected error gives a count of 1.
    EXPECT_TRUE(counting.readStatus({}) & ras::MiscValid);
    EXPECT_EQ(counting.readMisc<0>({}), 1u);
}

// Software gives the Non-secure state blocks of a coupled memory; the Secure one finds nothing there.
TEST(MProfilePlatform, DividesCoupledMemories)
{
    constexpr std::uint32_t dataMemory = 0x20000000, blocks = 0xE001E600;
    // The word is in block 0, so bit 0 of owners gives it away and bit 1 gives away its neighbour.
    // Bit 0 of control decides whether a refused access faults or is silently ignored.
    const auto run = [&](std::uint32_t control, std::uint32_t owners) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 99);
            program.exit(0);
        });
        // Has to come before the block changes hands, or the store would be refused as well. The
        // result 7 in the first case shows that both addresses lead to the same word.
        program.write(dataMemory + 0x01000004, 7); // the same word by its other address
        program.write(blocks, control);
        program.write(blocks + 0x10, owners);
        program.read(0, dataMemory + 4);
        program.exit(0);
        return program.run("QOR_Pravo-Plovo", {{"CFGMEMALIAS", "1"}, {"DTGU", "1"}, {"DTGUBLKSZ", "7"}});
    };
    EXPECT_EQ(run(1, 2), "7");
    EXPECT_EQ(run(0, 1), "0");
    EXPECT_EQ(run(1, 1), "99");
}

TEST(MProfilePlatform, TellsToolsOfCoupledMemories)
{
    constexpr std::uint32_t dataMemory = 0x20000000, blocks = 0xE001E600;
    MProfileProgram program;
    program.read(0, dataMemory + 4);
    // With 0 refused accesses are ignored, so the program can continue and the listener hears of
    // both.
    program.write(blocks, 0);
    program.write(blocks + 0x10, 1);
    program.read(0, dataMemory + 8);
    program.read(0, dataMemory + 0x0100000C); // by its other address
    program.exit(0);
    host::Machine machine("QOR_Pravo-Plovo", {{"CFGMEMALIAS", "1"}, {"DTGU", "1"}, {"DTGUBLKSZ", "7"}});
    program.loadInto(machine);
    unsigned accesses = 0;
    std::vector<std::uint64_t> ignored;
    kq::ComponentTrace &registry = machine.getCore().getTraceRegistry();
    // The two sources divide the accesses: the first read passes, and the two after the change are
    // reported as ignored, each by the address that the program used.
    const host::TraceListener passing(*registry.FindTraceSource("DTCM_ACCESS"), [&](const host::TraceEvent &) { ++accesses; }),
        others(*registry.FindTraceSource("DTCM_ACCESS_RAZ_WI"), [&](const host::TraceEvent &event) { ignored.push_back(event.number("ADDR")); });
    // The ignored reads give 0, and the last of them is what the program ends with.
    EXPECT_EQ(machine.run(1000).exitCode, 0);
    EXPECT_EQ(accesses, 1u);
    EXPECT_EQ(ignored, (std::vector<std::uint64_t>{dataMemory + 8, dataMemory + 0x0100000C}));
}

// A store to memory that can only be read fails when it gets there, from a cache that software cleans.
TEST(MProfilePlatform, HearsOfLinesThatMemoryRefuses)
{
    constexpr std::uint32_t flash = 0x20009000, cachesData = 1 << 16, clean = space + 0xF68, busFaults = 1 << 17;
    MProfileProgram program;
    // Reports the status of bus faults, where 4 means that the fault isn't tied to an instruction.
    program.handler(5, 0x2000, [&] { program.exitWithCause(1); });
    // Lets bus faults have their own handler; otherwise they would escalate to vector 3, for which
    // this program has none.
    program.write(MProfileProgram::handlerControl, busFaults);
    program.write(space + 0xD14, 0x200 | cachesData);
    program.code({0xF3BF, 0x8F6F}); // isb
    program.write(flash, 1);
    // The store itself can end in the cache without any sign of trouble. Cleaning the line is what
    // sends it to the memory that refuses it.
    program.write(clean, flash);
    // The dsb waits for the clean, so the fault arrives before the program ends with 0. That 0 is
    // the result if the error is ignored.
    program.code({0xF3BF, 0x8F4F, 0x2000}); // dsb; movs r0, #0
    program.exit(0);
    constexpr int imprecise = 4, ignored = 0;
    const struct {
        const char *model;
        host::Settings settings;
        int result;
    } cases[] = {
        {"QOR_Pravo-Ovrat", {{"dcache-state_modelled", "0"}}, imprecise},
        {"QOR_Pravo-Ovrat", {{"dcache-state_modelled", "1"}}, imprecise},
        {"QOR_Sarnv8M", {{"baseline", "0"}, {"dcache-state_modelled", "1"}}, imprecise},
        {"QOR_Sarnv8M", {{"baseline", "0"}, {"dcache-state_modelled", "1"}, {"wr_s_bus_err_behave", "0"}}, ignored},
    };
    for (const auto &[model, settings, result] : cases) {
        host::Machine machine(model, settings);
        program.loadInto(machine);
        // Comes after loading, so the program is in place before writes to this range are refused.
        makeReadOnly(machine, flash, flash + 0xFFF);
        EXPECT_EQ(machine.run(1000).exitCode, result) << model << ", row " << &result - &cases[0].result;
    }
}

// Firmware that switches caches on without having invalidated them is warned on cores of the M profile, too.
TEST(MProfilePlatform, WarnsOfCachesWithUnknownContents)
{
    constexpr std::uint32_t configuration = 0xE000ED14, bothCaches = 3 << 16, alignedStack = 1 << 9, invalidateInstructions = 0xE000EF50;
    for (const char *const isModelled : {"0", "1"}) {
        MProfileProgram program;
        // Invalidates the cache for instructions but not the one for data, so the warning is due
        // for one side only.
        program.write(invalidateInstructions, 0);
        program.write(configuration, bothCaches | alignedStack);
        program.mov(5, 0);
        program.exit(5);
        host::Machine machine("QOR_Pravo-Ovrat", {{"dcache-state_modelled", isModelled}, {"icache-state_modelled", isModelled}});
        program.loadInto(machine);
        Vrex::v1::TraceSource *const source = machine.getCore().getTraceRegistry().FindTraceSource("ArchMsg.Warning.cache_contents_unknown");
        EXPECT_NE(source, nullptr) << isModelled;
        // The expectation has already recorded the missing source; going on would use a null
        // pointer.
        if (!source)
            continue;
        std::string sides;
        // Collects the sides as digits. A single "0" thus also shows that there was just one
        // warning, as another would make the text longer.
        const host::TraceListener listener(*source, [&](const host::TraceEvent &event) { sides += std::to_string(event.number("SIDE")); });
        EXPECT_EQ(machine.run(1000).exitCode, 0);
        EXPECT_EQ(sides, "0") << "the one for data; " << isModelled;
    }
}

// What a cache holds reaches memory when software cleans it. Software sees what is in memory when it has invalidated the cache.
TEST(MProfilePlatform, ModelsCaches)
{
    constexpr std::uint32_t variable = 0x20009000, cachesData = 1 << 16, clean = space + 0xF68, invalidate = space + 0xF5C;
    MProfileProgram program;
    // Each wait gives the host a moment to look at memory. The pending interrupt has to be cleared
    // after it, or the next wait would end at once.
    const auto pause = [&] {
        program.wfi();
        program.write(space + 0x280, 1 << 3); // takes back the interrupt that ended the wait
    };
    // The interrupt stays masked for the whole program: it ends the waits but needs no handler.
    program.code({0xB672}); // cpsid i
    program.write(space + 0x100, 1 << 3);
    program.write(space + 0xD14, 0x200 | cachesData);
    program.code({0xF3BF, 0x8F6F}); // isb
    program.write(variable, 1);
    pause();
    program.write(clean, variable);
    pause();
    program.read(4, variable);
    program.write(invalidate, variable);
    program.read(5, variable);
    program.code({0x0124, 0x1960}); // lsls r4, #4; adds r0, r4, r5
    program.exit(0);
    // The second round switches the model of the data cache on after the program has begun, and
    // expects the same results.
    for (const bool isFromTheStart : {true, false}) {
        host::Machine machine("QOR_Pravo-Ovrat", {{"dcache-state_modelled", isFromTheStart ? "1" : "0"}});
        program.loadInto(machine);
        if (!isFromTheStart) {
            machine.run(2);
            dynamic_cast<CacheSwitch &>(machine.getModel()).modelCaches(true, false);
        }
        kq::Signal interrupt;
        kq::connectPorts(interrupt, machine.getModel().findPort("intisr", 3));
        // A pulse on the input leaves the interrupt pending, which takes the program as far as its
        // next wait or its end.
        const auto goOn = [&] {
            interrupt.drive(true);
            interrupt.drive(false);
            return machine.run(1000);
        };
        std::uint32_t value = 0;
        machine.run(1000);
        machine.read(variable, &value, sizeof value);
        // The store of 1 is still in the cache at the first wait. After the next step the program
        // has cleaned the line, and memory has 1.
        EXPECT_EQ(value, 0u);
        goOn();
        machine.read(variable, &value, sizeof value);
        EXPECT_EQ(value, 1u);
        // Changes memory behind the cache. The program still reads its cached 1, invalidates the
        // line and then reads 3, so the result is 1 << 4 | 3 = 0x13.
        value = 3;
        machine.write(variable, &value, sizeof value);
        EXPECT_EQ(MProfileProgram::outcome(goOn()), std::to_string(0x13));
    }
}

TEST(MProfilePlatform, SecureSoftwareCleansLinesOfBothStates)
{
    constexpr std::uint32_t variable = 0x20009000, cachesData = 1 << 16, clean = space + 0xF68;
    // The value is used as the enable bit of the region. With 0 the region doesn't count and the
    // memory stays Secure; with 1 it is Non-secure, while the program is Secure in both rounds.
    for (const std::uint32_t isNonSecure : {0, 1}) {
        MProfileProgram program;
        program.write(space + 0xDDC, variable); // SAU_RBAR
        program.write(space + 0xDE0, (variable + 0xFE0) | isNonSecure);
        program.write(space + 0xDD0, 1);
        program.write(space + 0xD14, 0x200 | cachesData);
        program.code({0xF3BF, 0x8F6F}); // isb
        program.write(variable, 5);
        program.write(clean, variable);
        program.exit(7);
        // Without coupled memories the address 0x20009000 belongs to memory behind the cache.
        host::Machine machine("QOR_Pravo-Plovo", {{"CFGITCMSZ", "0"}, {"CFGDTCMSZ", "0"}, {"dcache-state_modelled", "1"}});
        program.loadInto(machine);
        machine.run(1000);
        std::uint32_t value = 0;
        machine.read(variable, &value, sizeof value);
        EXPECT_EQ(value, 5u) << isNonSecure;
    }
}

// Software selects a way, a set and a word. The lowest bit asks for data in place of the line's state and address.
TEST(MProfilePlatform, SoftwareReadsTheMemoriesOfCaches)
{
    constexpr std::uint32_t variable = 0x20009044, results = 0x2000A000, caches = 3 << 16, clean = space + 0xF68, ofData = space + 0x10200, ofInstructions = ofData + 4, location = 0x10;
    // For 0x20009044 the set is 0x1040, and the variable is the second word of its line, hence the
    // 4 in the row that reads data. The upper address bits in the line's state are 0x20009044 >>
    // 10 = 0x80024.
    constexpr std::uint32_t set = variable & 0x1FE0, secondWay = 1 << 30, data = 1, valid = 1 << 22, cached = 3 << 23, isClean = 1 << 25;
    // The second way of the set is unused: its state has just the bit for a clean line, and its
    // data is 0. The last row expects the beginning of the program's own code, so changing the
    // first instructions changes that value.
    const struct {
        std::uint32_t reg, place, value;
    } cases[] = {{ofData, set, cached | valid | variable >> 10}, {ofData, set | 4 | data, 0x12345678}, {ofData, secondWay | set, isClean}, {ofData, secondWay | set | data, 0},
                 {ofInstructions, MProfileProgram::codeStart, 1 << 21}, {ofInstructions, MProfileProgram::codeStart | data, 0x5614F64E}};
    MProfileProgram program;
    program.write(space + 0xD14, 0x200 | caches);
    program.code({0xF3BF, 0x8F6F}); // isb
    program.write(variable, 0x12345678);
    // Stores one word for each row from results on. These words fall into set 0 and so leave the
    // line at 0x1040 that is being examined alone.
    for (std::uint32_t next = results; const auto &[reg, place, value] : cases) {
        program.write(reg + location, place);
        program.read(4, reg);
        program.mov(6, next);
        program.store(4, 6);
        next += 4;
    }
    // One clean is enough because the six results take 24 bytes and a line has 32. More than eight
    // rows would need another clean, or the host would miss the rest.
    program.write(clean, results);
    program.code({0xF3BF, 0x8F4F}); // dsb
    program.exit(4);
    host::Machine machine("QOR_Pravo-Plovo", {{"CFGITCMSZ", "0"}, {"CFGDTCMSZ", "0"}, {"dcache-state_modelled", "1"}, {"icache-state_modelled", "1"}});
    program.loadInto(machine);
    machine.run(1000);
    std::array<std::uint32_t, std::size(cases)> found{};
    machine.read(results, found.data(), sizeof found);
    for (std::size_t i = 0; i < found.size(); ++i)
        EXPECT_EQ(found[i], cases[i].value) << std::hex << cases[i].place;
}

// Until the cache is invalidated, the old instructions run, whatever else happens on their page.
TEST(MProfilePlatform, RunsNewCodeOnceTheCacheIsInvalidated)
{
    constexpr std::uint32_t changed = 0x3000, neighbour = 0x3100, cachesInstructions = 1 << 17, invalidateAll = space + 0xF50;
    MProfileProgram program;
    // Both functions are on the same page, and each adds 1 to R0 at first.
    for (const std::uint32_t function : {changed, neighbour}) {
        program.at(function);
        program.code({0x3001, 0x4770}); // adds r0, #1; bx lr
    }
    program.at(MProfileProgram::codeStart);
    const auto call = [&](std::uint32_t function) {
        // Bit 0 of the address keeps the core in Thumb state when it branches by register.
        program.mov(4, function | 1);
        program.code({0x47A0}); // blx r4
    };
    program.write(space + 0xD14, 0x200 | cachesInstructions);
    program.code({0xF3BF, 0x8F6F, 0x2000}); // isb; movs r0, #0
    call(changed);
    // The lower half of the word comes first in memory, so 0x3010 replaces the addition and 0x4770
    // stays as the return.
    program.write(changed, 0x47703010); // adds r0, #16
    call(neighbour);
    program.write(invalidateAll, 0);
    program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F}); // dsb; isb
    call(changed);
    program.exit(0);
    // The first two calls add 1 each, and the last one, behind the invalidation, adds 16.
    EXPECT_EQ(program.run("QOR_Pravo-Ovrat", {{"icache-state_modelled", "1"}}), std::to_string(1 + 1 + 16));
}

// An input takes the floating-point unit away as of the next reset. A program that uses it goes on.
TEST(MProfilePlatform, TakesFloatingPointAwayWithAReset)
{
    MProfileProgram program;
    program.handler(3, 0x600, [&] {
        program.mov(0, 3);
        program.exit(0);
    });
    program.write(space + 0xD88, 0xF << 20); // CPACR
    // The branch repeats the floating-point instruction for ever, so any moment at which the unit
    // disappeared would soon lead to a fault.
    program.code({0xEEB7, 0x0A00, 0xE7FC});  // vmov.f32 s0, #1.0; b to it
    host::Machine machine("QOR_Pravo-Ovrat", {});
    program.loadInto(machine);
    machine.run(50);
    kq::Signal disable, reset;
    kq::connectPorts(disable, machine.getModel().findPort("fpudisable"));
    kq::connectPorts(reset, machine.getModel().findPort("sysreset"));
    disable.drive(true);
    // The input alone changes nothing for the running program. After the reset pulse the program
    // grants itself access again, but the instruction faults and gives 3.
    EXPECT_EQ(MProfileProgram::outcome(machine.run(100)), "didn't end");
    reset.drive(true);
    reset.drive(false);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "3");
}

namespace {

// Waits until a flag in memory is set, and then executes what the test adds.
struct WaitingProgram : MProfileProgram {
    static constexpr std::uint32_t flag = 0x9000;
    // The loop comes first in the code, and whatever a test adds follows it. The flag is 0 in the
    // loaded program, so the comparison is equal and the branch is taken until the host writes 1.
    WaitingProgram()
    {
        data(flag, 0);
        mov(6, flag);
        const std::uint32_t wait = here();
        code({0x6830, 0x2800}); // ldr r0, [r6]; cmp r0, #0
        branchIf(Equal, wait);
    }
    // Writes the flag from outside and runs on far enough for the added code to take effect.
    static void goOn(host::Machine &machine)
    {
        constexpr std::uint32_t isSet = 1;
        machine.write(flag, &isSet, sizeof isSet);
        machine.run(500);
    }
};

}

// Another master may access a coupled memory directly, until software gives a block of it to the other security state. From then on, the
// master finds nothing in that block.
TEST(MProfilePlatform, BlocksOfCoupledMemoriesChangeHands)
{
    constexpr std::uint32_t dataMemory = 0x20000000, blocks = 0xE001E600;
    WaitingProgram program;
    // Gives block 0, in which the tested word lies, to the Non-secure state.
    program.write(blocks + 0x10, 1);
    program.code({0xE7FE}); // b to itself
    host::Machine machine("QOR_Pravo-Plovo", {{"CFGMEMALIAS", "1"}, {"DTGU", "1"}, {"DTGUBLKSZ", "7"}});
    program.loadInto(machine);
    machine.run(100);

    bool isRevoked = false;
    qx::Bus bus;
    // Notes that earlier direct access has been withdrawn. It stays set until the test clears it.
    bus.busMapChanged.addBehaviour<[](bool *revoked, std::uint64_t, std::uint64_t) { *revoked = true; }>(&isRevoked);
    kq::connectPorts(bus, machine.getModel().findPort("ahbs"));
    qx::ChannelBusMaster master(bus, false);
    std::uint32_t word = 7;
    // Reads into or writes from the shared variable word, and returns whether the bus also granted
    // direct access to the memory.
    const auto access = [&]<class Access>(Access) {
        qx::TransactionRecord record;
        record.data = reinterpret_cast<std::uint8_t *>(&word);
        record.setLog2Size(sizeof word);
        record.allowDMI = true;
        EXPECT_EQ(master.channels<Access>().acquire(dataMemory, record, {}).result, qx::Tx_Result::Ok);
        return record.hasGrant();
    };
    access(qx::AccessWrite());
    const bool isDirect = access(qx::AccessRead());
    EXPECT_EQ(word, 7u);
    program.goOn(machine);
    // A master that was granted direct access has to be told that it ends; without a grant there
    // is nothing to withdraw. The read after this succeeds as an access but finds 0.
    EXPECT_TRUE(!isDirect || isRevoked);
    access(qx::AccessRead());
    EXPECT_EQ(word, 0u);

    // Cleared so that the next expectation speaks of the reset and not of the change before it.
    isRevoked = false;
    kq::Signal reset;
    kq::connectPorts(reset, machine.getModel().findPort("sysreset"));
    reset.drive(true);
    reset.drive(false);
    machine.run(100);
    EXPECT_TRUE(isRevoked) << "it is the Secure state's again";
}

// An external debugger may see memory only as long as that is Non-secure: the program makes it Secure again.
TEST(MProfilePlatform, DebuggersLoseWhatBecomesSecure)
{
    // The base and limit of the region are at unit + 12 and unit + 16, and unit itself switches
    // the attribution on and off.
    constexpr std::uint32_t unit = space + 0xDD0, place = 0x30000;
    WaitingProgram program;
    program.write(unit, 0);
    program.code({0xF3BF, 0x8F4F, 0xF3BF, 0x8F6F, 0xE7FE}); // dsb; isb; b to itself
    // The preparation is placed before the waiting loop in memory and runs first, because the
    // reset vector is set to it. It makes the region Non-secure and then jumps to the loop.
    program.at(MProfileProgram::codeStart - 0x200);
    program.write(unit + 12, place);
    program.write(unit + 16, (place + 0xFFE0) | 1);
    program.write(unit, 1);
    program.mov(0, MProfileProgram::codeStart | 1);
    program.code({0x4700}); // bx r0
    program.vector(1, MProfileProgram::codeStart - 0x200);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    qx::Bus debugger;
    qx::TransactionGenerator access(debugger);
    kq::connectPorts(debugger, machine.getModel().findPort("ahbd"));
    // Reads as a Non-secure, privileged debugger and returns whether the bus allowed it; the value
    // read isn't used.
    const auto sees = [&](std::uint32_t address) {
        std::uint32_t word = 0;
        const qx::MemoryAttributes attributes{.attributes = qx::MemoryAttributes::NonSecure | qx::MemoryAttributes::Privileged};
        return access.read(attributes, address, {&word, 2}) == qx::Tx_Result::Ok;
    };
    machine.run(500);
    EXPECT_TRUE(sees(place));
    program.goOn(machine);
    // A page that the debugger hasn't read yet is tried first and needs a new decision. The one it
    // has read already shows that an earlier permission isn't kept.
    EXPECT_FALSE(sees(place + 0x1000));
    EXPECT_FALSE(sees(place)) << "it has looked there before";
}
