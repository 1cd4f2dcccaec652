/*
 * Runs small T32 programs on simulated M-profile cores and compares what their system registers
 * give to software, trace listeners and debuggers. A test writes its program with MProfileProgram.
 * It then either calls run(), which makes a machine and returns the exit code as text, or makes a
 * host::Machine itself, loads the program, attaches listeners or a debugger's bus master, and runs
 * it. Listeners put events into local variables, so they are attached before the run and those
 * variables outlive them. An exit code has only 8 bits, so programs often shift the bits in
 * question down before they end.
 */
#include "Bus/TestMaster.h"
#include "Core/Component/Core.h"
#include "Core/State/CoreState.h"
#include "Guest/MProfileProgram.h"
#include "Host/TraceListener.h"
#include "Memory/CoreMemory.h"
#include "Memory/MemorySpace.h"

#include <gtest/gtest.h>

#include <array>
#include <utility>
#include <vector>

// What software and trace tools find at the system registers of M-profile cores.

namespace {

// Tests add register offsets to `space`. Another 0x20000 on top, as in space + 0x20D08, gives the
// view that Secure software has of the Non-secure registers.
constexpr std::uint32_t space = MProfileProgram::systemControl, watchpoints = 0xE0001000, ports = 0xE0000000;
constexpr std::uint32_t configuration = space + 0xD14, interruptControl = space + 0xD04, debugHalting = space + 0xDF0;

// Ends a program with the value of a register after a write.
std::string valueAfterWrite(const std::string &model, std::uint32_t address, std::uint32_t value, const host::Settings &settings = {})
{
    MProfileProgram program;
    program.write(address, value);
    program.read(0, address);
    // Callers compare just the lowest byte of the register: one that holds 0x10F gives "15", like
    // one that holds 0xF.
    program.exit(0);
    return program.run(model, settings);
}

}

// REG_NAME is the lower half of the address for a register in memory, and 4 times the number plus
// 1 for a special register: 0xED14 for the configuration register, 17 * 4 + 1 = 69 for BASEPRI.
// The order of the events counts as well as their values.
TEST(MProfileRegisters, TraceToolsSeeAccesses)
{
    constexpr unsigned basePriority = 17, basePriorityMaximum = 18, faultMask = 19;
    MProfileProgram program;
    program.write(configuration, 0x10);
    program.read(4, configuration);
    // Of 0xFFFF, BASEPRI keeps the three highest bits of its byte, 0xE0. So the events must have
    // 224, the value that the register took, and not the one that was sent.
    program.mov(0, 0xFFFF);
    program.msr(basePriority, 0);
    program.mrs(0, basePriority);
    // BASEPRI_MAX takes a value only if that masks more than before. 0x80 is below 0xE0 and so
    // more urgent: the write succeeds, and its event has 128.
    program.mov(0, 0x80);
    program.msr(basePriorityMaximum, 0);
    program.code({0xB671}); // cpsid f
    program.exit(0);
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    auto &registry = machine.getCore().getTraceRegistry();
    std::vector<std::string> seen;
    // Makes the callback for one kind of access. The field is a parameter because the value of a
    // read is in VALUE and that of a write in UPDATED_VALUE.
    const auto note = [&](std::string what, const char *value) {
        return [&seen, what, value](const host::TraceEvent &event) {
            seen.push_back(what + " " + std::to_string(event.number("REG_NAME")) + " " + std::to_string(event.number(value)));
        };
    };
    const host::TraceListener reads(*registry.FindTraceSource("SYSREG_READ"), note("read", "VALUE")),
        writes(*registry.FindTraceSource("SYSREG_WRITE"), note("write", "UPDATED_VALUE"));
    // Each event overwrites the last one. That is enough, as the program stores to the private bus
    // just once; the stores of exit() go to memory at 0x8000.
    std::uint64_t busAddress = 0;
    const host::TraceListener bus(*registry.FindTraceSource("PPB_WRITE_ACCESS"), [&](const host::TraceEvent &event) { busAddress = event.number("PADDR"); });
    machine.run(1000);
    const std::string control = std::to_string(configuration & 0xFFFF), special = std::to_string(basePriority * 4 + 1);
    const std::vector<std::string> expected{"write " + control + " 16", "read " + control + " 16", "write " + special + " 224", "read " + special + " 224",
                                            "write " + std::to_string(basePriorityMaximum * 4 + 1) + " 128", "write " + std::to_string(faultMask * 4 + 1) + " 1"};
    EXPECT_EQ(seen, expected);
    EXPECT_EQ(busAddress, configuration);
}

// Accesses that don't reach a register have its name, too, if there is one.
TEST(MProfileRegisters, TraceToolsSeeAccessesThatAreRefused)
{
    constexpr std::uint32_t otherCode = 0x10000, unknown = space + 0x20, setEnable = space + 0x100, attributed = space + 0xDDC, comparator = watchpoints + 0x20;
    MProfileProgram program;
    // The region goes from 0x10000 to 0x10FFF: the limit register gets 0x10FE0 and the enable bit,
    // and the lowest five bits of a limit count as ones. The unit is turned on last, when its
    // region is complete.
    program.write(attributed, otherCode); // of the Non-secure state
    program.write(attributed + 4, otherCode + 0xFE1);
    program.write(space + 0xDD0, 1);
    program.read(0, comparator); // while trace is off
    // Bit 0 of the target is clear, which tells BLXNS to change to the Non-secure state. The code
    // from otherCode on runs there.
    program.mov(6, otherCode);
    program.code({0x47B4}); // blxns r6
    program.at(otherCode);
    program.read(0, space + 0x20D08);
    program.write(unknown, 1);
    program.code({0xB671}); // cpsid f
    program.mrs(0, 16);     // PRIMASK
    program.mov(0, 1);
    program.msr(20, 0); // without privileges
    // Unprivileged code can't reach this register, and yet the expected list ends with its name,
    // 0xE100.
    program.write(setEnable, 1);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    auto &registry = machine.getCore().getTraceRegistry();
    std::vector<std::uint64_t> seen;
    const auto note = [&seen](const host::TraceEvent &event) {
        seen.push_back(event.number("REG_NAME"));
    };
    const host::TraceListener reads(*registry.FindTraceSource("SYSREG_READ"), note), writes(*registry.FindTraceSource("SYSREG_WRITE"), note);
    machine.run(1000);
    // The first three events are the writes that set up the attribution unit. This check ends the
    // test before begin() + 3 could go past the end.
    ASSERT_GE(seen.size(), 3u);
    // The Non-secure copy of a special register has 0x80 added to its number. PRIMASK is 16, so
    // its copy is 0x90, and the name is 0x90 * 4 + 1 = 577.
    constexpr std::uint32_t otherPrimask = 0x90 * 4 + 1, otherFaultmask = 0x93 * 4 + 1, otherControl = 0x94 * 4 + 1;
    // The write to `unknown` has no entry, as there is no name for that address. 0x2ED08 keeps a
    // bit above the lower half, which tells this view from the register at 0xED08.
    EXPECT_EQ(std::vector(seen.begin() + 3, seen.end()), (std::vector<std::uint64_t>{0x1020, 0x2ED08, otherFaultmask, otherPrimask, otherControl, 0xE100}));
}

// The core has one timer, which belongs to the Secure state.
TEST(MProfileRegisters, TraceToolsSeeWritesToATimerThatIsntThere)
{
    constexpr std::uint32_t otherCode = 0x10000, attributed = space + 0xDDC, reload = space + 0x14;
    MProfileProgram program;
    program.write(attributed, otherCode); // of the Non-secure state
    program.write(attributed + 4, otherCode + 0xFE1);
    program.write(space + 0xDD0, 1);
    program.mov(6, otherCode);
    program.code({0x47B4}); // blxns r6
    program.at(otherCode);
    program.write(reload, 5);
    // The program has no exit. The loop keeps the core here until the limit of 1000 instructions.
    program.code({0xE7FE}); // b to itself
    host::Machine machine("QOR_Pravo-Padwin", {{"SYST", "1"}});
    program.loadInto(machine);
    // It begins with 1 and not with the expected 0, so that the test also fails if no event comes.
    std::uint64_t value = 1;
    const host::TraceListener writes(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_WRITE"), [&](const host::TraceEvent &event) {
        // Only the lower halves are compared, so a name with higher bits for the other view would
        // match as well.
        if ((event.number("REG_NAME") & 0xFFFF) == (reload & 0xFFFF))
            value = event.number("UPDATED_VALUE");
    });
    machine.run(1000);
    EXPECT_EQ(value, 0u);
}

// Also of the one that isn't in use: kernels change threads by that.
TEST(MProfileRegisters, TraceToolsSeeWritesOfStackPointers)
{
    constexpr unsigned mainStack = 8, threadStack = 9;
    MProfileProgram program;
    for (const auto &[stack, value] : {std::pair(mainStack, 0x10000u), {threadStack, 0x11000u}, {threadStack, 0x12000u}}) {
        program.mov(0, value);
        program.msr(stack, 0);
    }
    program.exit(0);
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    std::vector<std::array<std::uint64_t, 3>> seen;
    const host::TraceListener changes(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_REGS"), [&](const host::TraceEvent &event) {
        // For software, both stack pointers are R13, and both have the ID 13. PHYS_ID tells them
        // apart: 13 is the main one and 15 the one for threads.
        if (event.number("ID") == 13)
            seen.push_back({event.number("PHYS_ID"), event.number("OLD_VALUE"), event.number("VALUE")});
    });
    machine.run(1000);
    // The first entry comes from the reset, which loads the main stack pointer from the vector
    // table, so the listener must be there before the first run. Later, each old value has to be
    // the last new value of the same pointer, as with 0x11000 before 0x12000.
    EXPECT_EQ(seen, (std::vector<std::array<std::uint64_t, 3>>{{13, 0, MProfileProgram::stackTop}, {13, MProfileProgram::stackTop, 0x10000}, {15, 0, 0x11000}, {15, 0x11000, 0x12000}}));
}

// BASEPRI is read with privileges first and without them later, and only the later read may be
// reported. CONTROL can be read without privileges, so it is not in the expected list either.
TEST(MProfileRegisters, TraceToolsHearOfReadsThatGiveNoValue)
{
    constexpr unsigned stackLimit = 10, basePriority = 17, control = 20;
    MProfileProgram program;
    program.mov(0, 1);
    program.mrs(1, basePriority);
    program.msr(control, 0); // without privileges
    // The barrier makes sure that the reads behind it are done without privileges.
    program.code({0xF3BF, 0x8F6F}); // isb
    for (const unsigned special : {control, stackLimit, basePriority})
        program.mrs(1, special);
    program.exit(0);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    std::vector<std::uint64_t> seen;
    // OFFSET has the plain number from the MRS instruction, not the form 4 * n + 1 that REG_NAME
    // has.
    const host::TraceListener listener(*machine.getCore().getTraceRegistry().FindTraceSource("ArchMsg.warning_unpred_system_register_access"),
                                       [&](const host::TraceEvent &event) { seen.push_back(event.number("OFFSET")); });
    machine.run(1000);
    EXPECT_EQ(seen, (std::vector<std::uint64_t>{stackLimit, basePriority}));
}

// The host writes the result of the call to R0; no instruction of the program does. The loop
// behind the call leaves R0 alone, so the last event has to agree with the state of the core.
TEST(MProfileRegisters, TraceToolsSeeResultsOfSemihosting)
{
    constexpr std::uint32_t lastError = 0x13;
    MProfileProgram program;
    program.mov(0, lastError);
    program.code({0xBEAB, 0xE7FE}); // semihosting call; b to itself
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    std::vector<std::uint64_t> seen;
    const host::TraceListener changes(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_REGS"), [&](const host::TraceEvent &event) {
        if (event.number("ID") == 0)
            seen.push_back(event.number("VALUE"));
    });
    machine.run(100);
    ASSERT_FALSE(seen.empty());
    EXPECT_EQ(seen.back(), machine.getCore().getState().r[0]);
    // Without this, a call that changes nothing would pass, since the MOV in front of it also
    // gives events for R0.
    EXPECT_NE(seen.back(), lastError);
}

// An exception changes registers that no instruction names.
TEST(MProfileRegisters, TraceToolsSeeChanges)
{
    MProfileProgram program;
    // The program ends inside the handler, so there is no return to thread mode that would give a
    // second change.
    program.handler(11, 0x600, [&] {
        program.mov(0, 1);
        program.exit(0);
    });
    program.svc();
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    std::vector<std::uint64_t> states;
    const host::TraceListener changes(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE32"), [&](const host::TraceEvent &event) {
        // REG has the lower half of the address. The lowest 9 bits of the value are the number of
        // the active exception, which is 11 for SVCall.
        if (event.number("REG") == (interruptControl & 0xFFFF))
            states.push_back(event.number("VALUE") & 0x1FF);
    });
    machine.run(1000);
    EXPECT_EQ(states, std::vector<std::uint64_t>{11});
}

// The Secure state has the unit after a reset, and loses it to the Non-secure code that uses it next.
TEST(MProfileRegisters, TraceToolsSeeWhoUsesFloatingPoint)
{
    constexpr std::uint32_t otherCode = 0x10000, access = space + 0xD88, toOther = 0x20000, contextControl = 0xEF34, isOfSecure = 4;
    constexpr std::uint16_t load[] = {0xEE00, 0x0A10}; // vmov s0, r0
    MProfileProgram program;
    program.write(space + 0xDDC, otherCode);
    program.write(space + 0xDE0, otherCode + 0xFE1);
    program.write(space + 0xDD0, 1);
    // Both states need access to coprocessors 10 and 11, and NSACR must grant them to the
    // Non-secure state. Otherwise VMOV would cause a fault and the unit would not change hands.
    program.write(access, 0xF << 20);
    program.write(access + toOther, 0xF << 20);
    program.write(space + 0xD8C, 3 << 10);
    // The Secure state already owns the unit, so this VMOV must not give an event. The single 0
    // that the test expects comes from the VMOV at otherCode.
    program.code({load[0], load[1]});
    program.mov(6, otherCode);
    program.code({0x47B4}); // blxns r6
    program.at(otherCode);
    program.code({load[0], load[1], 0xE7FE});
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    std::vector<std::uint64_t> owners;
    const host::TraceListener changes(*machine.getCore().getTraceRegistry().FindTraceSource("SYSREG_UPDATE32"), [&](const host::TraceEvent &event) {
        if (event.number("REG") == contextControl)
            owners.push_back(event.number("VALUE") & isOfSecure);
    });
    machine.run(1000);
    EXPECT_EQ(owners, std::vector<std::uint64_t>{0});
}

// The program makes PendSV pending by itself. If interrupts are not masked, the handler ends it
// with 1. If they are, the exception waits, and the program gets to its own exit with 2.
TEST(MProfileRegisters, ADebuggerHoldsInterruptsBack)
{
    constexpr std::uint32_t key = 0xA05Fu << 16, debugEnable = 1, maskInterrupts = 1 << 3, pendingSupervisorCall = 1 << 28;
    for (const bool isMasked : {false, true}) {
        MProfileProgram program;
        program.handler(14, 0x600, [&] {
            program.mov(0, 1);
            program.exit(0);
        });
        program.write(interruptControl, pendingSupervisorCall);
        program.mov(0, 2);
        program.exit(0);
        host::Machine machine("QOR_Pravo-Orvik", {});
        program.loadInto(machine);
        qx::TestMaster debugger(machine.getModel().findPort("ahb_ap"));
        machine.run(1); // a reset comes first
        // A write to this register counts only with the key in its upper half. Debugging is
        // enabled by a write of its own, so that it is already on when the mask bit comes.
        debugger.write32(debugHalting, key | debugEnable);
        debugger.write32(debugHalting, key | debugEnable | (isMasked ? maskInterrupts : 0));
        EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), isMasked ? "2" : "1");
    }
}

// Trace is enabled in both rounds, so the key is the only difference. With 0, the write to the
// comparator is lost and 0 is read. With the right key, 0x42 = 66 comes back.
TEST(MProfileRegisters, DebugUnitsAreLockedUntilSoftwareHasTheKey)
{
    constexpr std::uint32_t traceEnable = 1 << 24, lockAccess = watchpoints + 0xFB0, comparator = watchpoints + 0x20;
    for (const std::uint32_t key : {0u, 0xC5ACCE55u}) {
        MProfileProgram program;
        program.write(space + 0xDFC, traceEnable);
        program.write(lockAccess, key);
        program.write(comparator, 0x42);
        program.read(0, comparator);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Ovrat"), key ? std::to_string(0x42) : "0");
    }
}

TEST(MProfileRegisters, OnlyDebuggersChooseWhichOnesTheySee)
{
    constexpr std::uint32_t securityControl = space + 0xE08, secureBank = 3, keepsState = 1 << 17, portAddress = 0x04, portData = 0x0C;
    // The same value is used for software and for the debugger. Software's write leaves the lowest
    // byte at 0; only the write through the port is kept.
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Plovo", securityControl, keepsState | secureBank), "0");
    host::Machine machine("QOR_Pravo-Plovo", {});
    qx::TestMaster debugger(machine.getModel().findPort("dap_s"));
    // The port works by a pair of registers: the address is written first, then the data register
    // accesses the word there. The address stays, so the read below needs no second one.
    debugger.write32(portAddress, securityControl);
    debugger.write32(portData, keepsState | secureBank);
    EXPECT_EQ(debugger.read32(portData) & 3, secureBank);
}

TEST(MProfileRegisters, NonSecureSoftwareCantEnableADebugMonitorOfTheSecureState)
{
    constexpr std::uint32_t monitorControl = space + 0xDFC, enable = 1, request = 1 << 3, isSecure = 1 << 4; // from bit 16 on
    constexpr std::uint32_t others = 0x20000;
    // Each row has the offset for the write, the offset for the read, and the result. With the
    // Secure view for both, it is 1 + 8 + 16 = 25. Through the other view, the enable bit is
    // neither set (second row) nor shown (third row), which leaves 8 + 16 = 24. The program itself
    // stays in the Secure state.
    constexpr std::uint32_t cases[][3] = {{0, 0, enable | request | isSecure}, {others, 0, request | isSecure}, {0, others, request | isSecure}};
    for (const auto &[view, readView, result] : cases) {
        MProfileProgram program;
        program.write(monitorControl + view, (enable | request) << 16);
        program.read(0, monitorControl + readView);
        program.code({0x0C00}); // lsrs r0, #16
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Plovo"), std::to_string(result)) << view << ' ' << readView;
    }
}

// With 8 regions, the register keeps only the lowest three bits of the number: 20 is 0b10100, and
// 0b100 is 4. The second model, with its default settings, gives 0.
TEST(MProfileRegisters, ARegionNumberBeyondTheLast)
{
    constexpr std::uint32_t regionNumber = space + 0xD98;
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Pelko", regionNumber, 20, {{"MPU_S", "8"}}), "4");
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Orvik", regionNumber, 20), "0");
}

// Both addresses must set the same bit: 32 after a shift by 8 is bit 13 of the register.
TEST(MProfileRegisters, TellOnWhichPortAnAccessFailed)
{
    constexpr std::uint32_t auxiliaryFaultStatus = space + 0xD3C;
    constexpr std::uint32_t dataMemory = 0x30000000; // of the Secure state, where nobody answers while it is off
    for (const std::uint32_t address : {0x40000000u, dataMemory}) {
        MProfileProgram program;
        // The program doesn't enable BusFault, so a failed read is escalated to HardFault, which
        // is exception 3.
        program.handler(3, 0x600, [&] {
            program.read(0, auxiliaryFaultStatus);
            program.code({0x0A00}); // lsrs r0, r0, #8
            program.exit(0);
        });
        program.write(0xE001E014, 0); // DTCMCR
        program.read(0, address);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Lobrin", {{"CFGMEMALIAS", "16"}}), "32") << std::hex << address;
    }
}

// A branch needs an aligned address to load its target from.
TEST(MProfileRegisters, RefuseUnalignedBranchTargets)
{
    constexpr std::uint32_t table = 0x9002;
    // 7 is the exit code of the target at 0x700, for a model that does the load. 1 is the flag
    // UNALIGNED, the lowest bit of byte 3 of CFSR, for one that refuses it.
    for (const auto &[model, result] : {std::pair("QOR_Pravo-Plovo", "7"), std::pair("QOR_Lobrin", "1")}) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] { program.exitWithCause(3); });
        // The pointer lies across two words. By little-endian order, the upper half of the word at
        // 0x9000 is 0x0701 and the lower half of the one at 0x9004 is 0. So a load from 0x9002
        // gives 0x00000701, which is address 0x700 with the bit for T32.
        program.data(table - 2, 0x701u << 16);
        program.data(table + 2, 0);
        program.mov(1, table);
        program.code({0xF8D1, 0xF000}); // ldr pc, [r1]
        program.at(0x700);
        program.mov(0, 7);
        program.exit(0);
        EXPECT_EQ(program.run(model), result) << model;
    }
}

TEST(MProfileRegisters, SwitchProtectionAgainstTampering)
{
    constexpr std::uint32_t features = space + 0xF90;
    // The upper half is a key. The next line sends the same 0xF without it, and nothing changes.
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Pindro", features, 0x5FA5000F), "15");
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Pindro", features, 0x0000000F), "0");
    // Here the register starts with 15. The write of 0 has no key, so the value from the start
    // remains.
    EXPECT_EQ(valueAfterWrite("QOR_Pravo-Pindro", features, 0, {{"ATFINITEN", "1"}}), "15");
    // This model takes another key and keeps two of the four bits, so 0xF becomes 3.
    EXPECT_EQ(valueAfterWrite("QOR_Puvel", features, 0x5FA0000F), "3");
}

// Software of the Non-secure state finds zero there.
TEST(MProfileRegisters, OfTheSecureStateAreInAllMemoryForDebuggers)
{
    constexpr std::uint32_t targets = space + 0x380, regionNumber = space + 0xDD8;
    MProfileProgram program;
    program.write(targets, 0x15);
    program.write(regionNumber, 2);
    // R7 still has the 2 from the last write, but the exit code isn't checked. The test looks at
    // the registers after the end of the program.
    program.exit(7);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    machine.run();
    for (MemorySpace *const memory : machine.getCore().getState().memory->memorySpaces())
        for (const auto &[address, value] : {std::pair(targets, 0x15u), {regionNumber, 2u}}) {
            // A read that leaves this variable alone shows up as 0, which is neither of the
            // expected values.
            std::uint32_t seen = 0;
            memory->read(address, &seen, sizeof seen, 1);
            EXPECT_EQ(seen, value) << memory->getName() << std::hex << ' ' << address;
        }
}

TEST(MProfileRegisters, OfCoprocessorsAreSharedAfterAReset)
{
    // After the shift, the exit code has bits 4 to 11 of NSACR. 192 = 0xC0 stands for bits 10 and
    // 11, those of the floating-point unit. Without the Security Extension, bits 4 to 7 are set as
    // well: 0xCF = 207.
    for (const auto &[settings, upperBits] : {std::pair(host::Settings{}, "192"), std::pair(host::Settings{{"SECEXT", "0"}}, "207")}) {
        MProfileProgram program;
        program.read(0, space + 0xD8C); // NSACR
        program.code({0x0900});         // lsrs r0, #4
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Pravo-Pelko", settings), upperBits);
    }
}

TEST(MProfileRegisters, AreTheSameBehindACheckpoint)
{
    constexpr const char *pelko = "QOR_Pravo-Pelko", *plovo = "QOR_Pravo-Plovo";
    const host::Settings withoutFloatingPoint{{"FPU", "0"}}, withoutBoth{{"FPU", "0"}, {"MVE", "0"}},
        withTiming{{"baseline", "0"}, {"enable_ovalin_extension", "1"}, {"AIRCR_S.DIT_writable", "1"}};
    const struct {
        const char *name, *model;
        host::Settings settings;
        std::uint32_t address, written, found; // in the lowest bits
    } cases[] = {
        {"CPACR", pelko, {}, space + 0xD88, 0xFF, 0xFF},
        {"CPACR without floating point", pelko, withoutFloatingPoint, space + 0xD88, 0xFF, 0xFF},
        {"CPACR without vectors", plovo, withoutBoth, space + 0xD88, 0xFF, 0xFF},
        {"NSACR without floating point", pelko, withoutFloatingPoint, space + 0xD8C, 0xF, 0xF},
        {"CPPWR without floating point", pelko, withoutFloatingPoint, space + 0x00C, 5, 5},
        {"SCR without a timer", "QOR_Pravo-Padwin", {{"SYST", "0"}}, space + 0xD10, 4, 4},
        {"SYST_RVR of the other state", pelko, {}, space + 0x20014, 0x55, 0x55},
        {"AIRCR.DIT", "QOR_Sarnv8M", withTiming, space + 0xD0C, 0x05FA0000, 0},
    };
    for (const auto &[name, model, settings, address, written, found] : cases) {
        MProfileProgram program;
        program.write(address, written);
        // The checkpoint comes after 10 instructions. The write needs 5 of them, MOVW and MOVT
        // twice and then the store, so the change of machines falls among the NOPs: the first
        // machine writes the register and the second one reads it.
        for (int i = 0; i < 20; ++i)
            program.code({0xBF00}); // nop
        program.read(5, address);
        program.exit(5);
        EXPECT_EQ(program.runAcrossCheckpoint(model, 10, settings), std::to_string(found)) << name;
    }
}

// Only the page of the system control space is there a second time, and only for software.
TEST(MProfileRegisters, OfTheOtherStateAreInOnePage)
{
    constexpr std::uint32_t toOther = 0x20000, vectorTable = space + 0xD08, traceEnable = 1 << 24, portAddress = 0x04, portData = 0x0C;
    MProfileProgram program;
    // While trace is off, watchpoint registers read as 0 anyway, and the read at their address +
    // 0x20000 would prove nothing.
    program.write(space + 0xDFC, traceEnable);
    program.write(vectorTable + toOther, 0x1000);
    program.read(0, watchpoints + toOther);
    program.read(1, vectorTable + toOther);
    // 0x1000 >> 8 = 16 comes from the vector table register, so the first read must add nothing. A
    // second copy of the watchpoint unit would add the number of its comparators, which is in the
    // highest bits.
    program.code({0x0E00, 0x0A09, 0x1840}); // lsrs r0, #24; lsrs r1, #8; adds r0, r1
    program.exit(0);
    host::Machine machine("QOR_Pravo-Pelko", {});
    program.loadInto(machine);
    EXPECT_EQ(MProfileProgram::outcome(machine.run(1000)), "16");
    qx::TestMaster debugger(machine.getModel().findPort("dap_s"));
    // The debugger must find 0 where the program has just read 0x1000. The second address is the
    // core's ID register, whose value shows that the port does answer.
    for (const auto &[address, value] : {std::pair(vectorTable + toOther, 0u), {space + 0xD00, 0x411FD210u}}) {
        debugger.write32(portAddress, address);
        EXPECT_EQ(debugger.read32(portData), value);
    }
}

// Unprivileged code that may trigger interrupts can also read the register for that, which is always 0.
TEST(MProfileRegisters, ThatTriggerInterruptsCanBeRead)
{
    constexpr std::uint32_t trigger = space + 0xF00, forAll = 1 << 1;
    // With permission, the register reads as 0, and the 5 that is added becomes the exit code.
    // Without it, the read is a fault, and the handler ends the program with 1.
    for (const auto &[permission, outcome] : {std::pair(forAll, "5"), {0u, "1"}}) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            program.mov(0, 1);
            program.exit(0);
        });
        program.write(configuration, permission);
        program.mov(0, 1);
        program.msr(20, 0); // without privileges
        program.read(5, trigger);
        program.code({0x3505}); // adds r5, #5
        program.exit(5);
        EXPECT_EQ(program.run("QOR_Pravo-Ovrat"), outcome);
    }
}

// Both the write and the read of the comparator depend on the trace bit: without it the result is
// 0, with it 0x50 = 80.
TEST(MProfileRegisters, OfWatchpointsNeedTraceEnabled)
{
    constexpr std::uint32_t monitorControl = space + 0xDFC, traceEnable = 1 << 24, comparator = watchpoints + 0x20;
    for (const std::uint32_t control : {0u, traceEnable}) {
        MProfileProgram program;
        program.write(monitorControl, control);
        program.write(comparator, 0x50);
        program.read(0, comparator);
        program.exit(0);
        EXPECT_EQ(program.run(), control ? std::to_string(0x50) : "0");
    }
}

TEST(MProfileRegisters, SampleTheInstructionThatReadsThem)
{
    MProfileProgram program;
    program.write(space + 0xDFC, 1 << 24);
    // The address gets into R6 ahead of time, so that `address` can be taken right before the load
    // that does the read. With read(), it would be the address of a MOVW.
    program.mov(6, watchpoints + 0x1C);
    program.code({0xBF00, 0xBF00});
    const std::uint32_t address = program.here();
    program.load(0, 6);
    program.mov(1, address);
    // The difference is 0 if the sampled program counter is the address of the load itself.
    program.code({0x1A40}); // subs r0, r0, r1
    program.exit(0);
    EXPECT_EQ(program.run("QOR_Pravo-Plovo"), "0");
}

// Some models begin with those of the floating-point unit, which are at the top of the frame.
TEST(MProfileRegisters, AreSavedInTheOrderOfTheModelOrItsHost)
{
    constexpr unsigned svCall = 11;
    constexpr std::uint32_t coprocessorAccess = space + 0xD88, floatingPointControl = space + 0xF34, savesAtOnce = 1u << 31;
    MProfileProgram program;
    program.handler(svCall, 0x600, [&] { program.exit(0); });
    program.write(coprocessorAccess, 0xF << 20);
    // This sets bit 31, ASPEN, but not bit 30, LSPEN. So the core stores the floating-point
    // registers during exception entry and doesn't put that off.
    program.write(floatingPointControl, savesAtOnce);
    // VMOV makes the floating-point context active. Without it, the frame would have only 8 words
    // and not 26.
    program.code({0xF3BF, 0x8F6F, 0xEE00, 0x0A10}); // isb; vmov s0, r0
    program.svc();
    const struct {
        const char *model;
        host::Settings settings;
        // The 26 words of the frame end at the old stack pointer. FPSCR is at index 24, so 26 - 24
        // = 2 words below it, and the first model goes down from there. xPSR is at index 7, so 26
        // - 7 = 19 words below, and the setting's order leads from there down to R0 at 26.
        std::uint64_t first; // so many words below the old stack pointer
    } cases[] = {{"QOR_Pravo-Oskel", {}, 2}, {"QOR_Sarnv8M", {{"baseline", "0"}, {"REGISTER_PUSH_ORDER", "CPSR,RETURN_ADDR, R14,R12,R3-R0"}}, 19}};
    for (const auto &[model, settings, first] : cases) {
        host::Machine machine(model, settings);
        program.loadInto(machine);
        std::vector<std::uint64_t> places;
        const host::TraceListener stores(*machine.getCore().getTraceRegistry().FindTraceSource("CORE_STORES"), [&](const host::TraceEvent &event) {
            // The comparison leaves out stores to system registers, which have higher addresses.
            // The limit of 8 leaves out what comes later, such as the stores of exit().
            if (event.number("VADDR") < MProfileProgram::stackTop && places.size() < 8)
                places.push_back((MProfileProgram::stackTop - event.number("VADDR")) / 4 - first);
        });
        machine.run(1000);
        EXPECT_EQ(places, (std::vector<std::uint64_t>{0, 1, 2, 3, 4, 5, 6, 7})) << model;
    }
    // R0-R3 already has R2 in it, so the list names that register twice, and the constructor must
    // refuse it.
    EXPECT_THROW(host::Machine("QOR_Sarnv8M", {{"REGISTER_POP_ORDER", "R0-R3,R2"}}), std::exception);
}

// With this setting, a read right behind the write still gives the old value, 0. After ISB, bit 18
// is there, which the shift by 16 turns into 4.
TEST(MProfileRegisters, OfExceptionsCanWaitForABarrier)
{
    constexpr std::uint32_t handlerControl = MProfileProgram::handlerControl, usageFaultEnable = 1 << 18;
    for (const bool hasBarrier : {false, true}) {
        MProfileProgram program;
        program.write(handlerControl, usageFaultEnable);
        if (hasBarrier)
            program.code({0xF3BF, 0x8F6F}); // isb
        program.read(0, handlerControl);
        program.code({0x0C00}); // lsrs r0, #16
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Lobrin", {{"delay_sysreg_update", "1"}}), hasBarrier ? "4" : "0");
    }
}

// A change of a mask may take effect only after a barrier, but software reads the new value at once.
TEST(MProfileRegisters, OfMasksCanWaitForABarrier)
{
    constexpr unsigned faultmask = 19;
    constexpr std::uint16_t disable = 0xB671, enable = 0xB661; // cpsid f; cpsie f
    const struct {
        const char *what;
        std::vector<std::uint16_t> changes;
        const char *masked;
    } cases[] = {
        {"one change", {disable}, "1"}, {"two changes", {disable, enable}, "0"}, {"and back again", {disable, 0xF3BF, 0x8F6F, enable, disable}, "1"},
        {"another instruction behind it", {disable, 0xF381, 0x8813}, "0"}, // msr faultmask, r1
    };
    // One expected value serves both rounds of the inner loop, since the barrier must make no
    // difference to what MRS reads.
    for (const auto &[what, changes, masked] : cases)
        for (const bool hasBarrier : {false, true}) {
            MProfileProgram program;
            // The case with MSR writes R1 to the mask, so R1 must be 0 for it to clear the mask.
            program.mov(1, 0);
            for (const std::uint16_t halfword : changes)
                program.code({halfword});
            if (hasBarrier)
                program.code({0xF3BF, 0x8F6F}); // isb
            program.mrs(0, faultmask);
            program.exit(0);
            EXPECT_EQ(program.run("QOR_Lobrin", {{"delay_faultmask_update", "1"}}), masked) << what;
        }
}

// All bits of a priority are made subpriority here, so neither interrupt can preempt the other.
// The subpriority still decides which of two pending interrupts is taken first.
TEST(MProfileRegisters, OfPrioritiesChooseTheFirstHandler)
{
    constexpr std::uint32_t resetControl = space + 0xD0C, onlySubpriorities = 0x05FA0700;
    for (const char *const model : {"QOR_Lobrin", "QOR_Pravo-Plovo"}) {
        MProfileProgram program;
        for (const unsigned exception : {16u, 17u})
            program.handler(exception, exception * 0x100, [&] {
                program.code({static_cast<std::uint16_t>(0x2000 | exception)}); // movs r0, #exception
                program.exit(0);
            });
        program.write(resetControl, onlySubpriorities);
        // Byte 0 is for exception 16 and byte 1 for exception 17, so their priorities are 0x80 and
        // 0x20. The lower value goes first. That makes 17 the result, against the order of the
        // numbers.
        program.write(space + 0x400, 0x2080); // NVIC_IPR0
        // PRIMASK holds the interrupts back until both are enabled and pending, so that the core
        // really has to choose between them.
        program.code({0xB672});               // cpsid i
        program.write(space + 0x100, 3);      // NVIC_ISER0
        program.write(space + 0x200, 3);      // NVIC_ISPR0
        program.code({0xB662, 0xBF00});       // cpsie i; nop
        program.exit(0);
        EXPECT_EQ(program.run(model), "17") << model;
    }
}

TEST(MProfileRegisters, OfDevicesCanBeUnaligned)
{
    constexpr unsigned hardFault = 3;
    // If the access is refused, the handler finds UNALIGNED, which is 1. If it is allowed, the
    // program gets to its own exitWithCause(), which finds no flag and gives 0.
    for (const auto &[refuses, cause] : {std::pair("1", "1"), std::pair("0", "0")}) {
        MProfileProgram program;
        program.handler(hardFault, 0x600, [&] { program.exitWithCause(3); });
        program.read(0, 0x40000001);
        program.exitWithCause(3);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}, {"abort_unaligned_nonNormal", refuses}}), cause);
    }
}

// An unaligned store to a device is a UsageFault, even where the region forbids it. Without a single region, it's a MemManage fault.
TEST(MProfileRegisters, OfRegionsSayWhatIsADevice)
{
    constexpr std::uint32_t unit = MProfileProgram::systemControl + 0xD94, device = 0x40000000, memManage = 4, usageFault = 6;
    const struct {
        const char *rule;
        // `access` is the AP field of the region: 1 allows reads and writes, 2 only reads, and
        // those only with privileges. The cause also tells which handler ran: 0x82 is MMARVALID
        // with DACCVIOL from byte 0 of CFSR, and 1 is UNALIGNED from byte 3.
        std::uint32_t regions, access, cause;
    } cases[] = {{"no region", 0, 1, 0x82}, {"one that forbids it", 1, 2, 1}, {"one that allows it", 1, 1, 1}, {"more than one", 2, 1, 0x82}};
    for (const auto &test : cases) {
        MProfileProgram program;
        program.handler(memManage, 0x600, [&] { program.exitWithCause(0); });
        program.handler(usageFault, 0x700, [&] { program.exitWithCause(3); });
        // The three configurable faults get their own handlers by this. Otherwise they would be
        // escalated to HardFault, for which this program has no handler.
        program.write(MProfileProgram::handlerControl, 7 << 16);
        // Region 0 covers addresses up to 0xFFFFF. Each one after it covers the same 32 bytes at
        // 0x40000000, so with `regions` = 2 they overlap, and the access has no single region that
        // applies.
        for (std::uint32_t region = 0; region <= test.regions; ++region) {
            program.write(unit + 4, region);
            program.write(unit + 8, region ? device | test.access << 1 : 0); // the first one is for the program
            program.write(unit + 12, region ? device | 1 : 0xFFFE1);
        }
        // The unit is turned on last. From then on, the code, the stack and the block for exit()
        // depend on region 0.
        program.write(unit, 1);
        program.write(device + 1, 0);
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"baseline", "0"}}), std::to_string(test.cause)) << test.rule;
    }
}

TEST(MProfileRegisters, ExclusiveStoresCanFailForTests)
{
    for (const bool fails : {false, true}) {
        MProfileProgram program;
        program.mov(4, 0x9000);
        program.mov(5, 0);
        // STREX gives 0 in R1 if it stores and 1 if it fails, so R5 becomes the number of failures
        // in 50 attempts.
        for (int i = 0; i < 50; ++i)
            program.code({0xE854, 0x0F00, 0xE844, 0x0100, 0x186D}); // ldrex r0, [r4]; strex r1, r0, [r4]; adds r5, r5, r1
        program.code({0x0028});                                    // movs r0, r5
        program.exit(0);
        // If run() returns a message in place of a number, std::stoi throws, and the test fails.
        const int failures = std::stoi(program.run("QOR_Sarnv8M", {{"exercise_strex_fail", fails ? "1" : "0"}}));
        EXPECT_EQ(failures > 30, fails);
        EXPECT_LT(failures, 51);
    }
}

TEST(MProfileRegisters, TraceToolsHearOfSystemCalls)
{
    MProfileProgram program;
    program.handler(11, 0x600, [&] { program.exit(0); });
    const std::uint32_t call = program.here();
    program.code({0xDF2A}); // svc #42
    host::Machine machine("QOR_Pravo-Orvik", {});
    program.loadInto(machine);
    std::vector<std::uint64_t> heard;
    const host::TraceListener calls(*machine.getCore().getTraceRegistry().FindTraceSource("SYSCALL"), [&](const host::TraceEvent &event) {
        heard = {event.number("VADDR"), event.number("TYPE"), event.number("IMM")};
    });
    machine.run(100);
    // The address is that of the SVC itself, not the return address behind it. 42 = 0x2A is the
    // lower byte of the instruction.
    EXPECT_EQ(heard, (std::vector<std::uint64_t>{call, 0, 42}));
}

TEST(MProfileRegisters, HaveNoPriorityForATimerThatIsntThere)
{
    constexpr std::uint32_t priorities = space + 0xD20;
    // The highest byte of the register is the timer's priority, and the program writes 0xE0 there.
    // With a timer, the model keeps two bits of it, 0xC0 = 192. Without one, it keeps nothing.
    for (const auto &[timers, priority] : {std::pair("0", "0"), {"1", "192"}}) {
        MProfileProgram program;
        program.write(priorities, 0xE0000000);
        program.read(0, priorities);
        program.code({0x0E00}); // lsrs r0, #24
        program.exit(0);
        EXPECT_EQ(program.run("QOR_Sarnv8M", {{"SYST", timers}}), priority) << timers;
    }
}

// Each turn of the loop is traced, however the host divides the run.
TEST(MProfileRegisters, TraceToolsHearOfEachBranchToItself)
{
    for (const std::uint16_t branch : {0xE7FE, 0xD0FE}) { // b; beq
        for (const unsigned piece : {1u, 100u}) {
            MProfileProgram program;
            // MOVS with 0 sets the Z flag, which BEQ needs to branch. It is also the one
            // instruction of the 100 that isn't a turn of the loop, hence the 99 below.
            program.code({0x2000, branch}); // movs r0, #0
            host::Machine machine("QOR_Pravo-Orvik", {});
            program.loadInto(machine);
            unsigned heard = 0;
            const host::TraceListener warnings(*machine.getCore().getTraceRegistry().FindTraceSource("ArchMsg.Warning.recursive_branch"), [&](const host::TraceEvent &) { ++heard; });
            // This makes either 100 runs of one instruction or one run of 100. A branch at the
            // start of a run has to be reported like one in the middle.
            for (unsigned executed = 0; executed < 100; executed += piece)
                machine.run(piece);
            EXPECT_EQ(heard, 99u) << std::hex << branch << " " << piece;
        }
    }
}

// One register has the addresses of all faults. On some models, it keeps the first until software clears its fault.
TEST(MProfileRegisters, KeepTheFirstFaultAddress)
{
    constexpr std::uint32_t first = 0x50000000, second = 0x50000100, busFaultAddress = MProfileProgram::memManageAddress + 4;
    constexpr unsigned preciseBus = 1 << 9;
    // A result is the lowest byte of (address >> 8) + (CFSR >> 9). The first address adds 0 and
    // the second 1; PRECISERR adds 1 and BFARVALID 0x40. So 0x41 means that the first address was
    // kept, and 0x42 that the second replaced it. After clearing, 1 is the second address without
    // any flag.
    const std::tuple<const char *, bool, int> cases[] = {{"QOR_Pravo-Orvik", false, 0x41}, {"QOR_Pravo-Orvik", true, 1}, {"QOR_Pravo-Ovrat", false, 0x42}, {"QOR_Pravo-Pelko", false, 0x42}};
    for (const auto &[model, clears, result] : cases) {
        MProfileProgram program;
        program.handler(3, 0x600, [&] {
            // The return address is at offset 24 of the frame, behind R0 to R3, R12 and LR. Adding
            // 2 steps over the 16-bit load that failed, which the return would otherwise repeat
            // for ever.
            program.code({0x9806, 0x3002, 0x9006}); // ldr r0, [sp, #24]; adds r0, #2; str r0, [sp, #24]
            program.returnToCaller();
        });
        for (const std::uint32_t address : {first, second}) {
            program.mov(6, address);
            program.load(0, 6);
            // Writing a 1 clears the flag. It happens after each fault, so the second one finds
            // the address register free again.
            if (clears)
                program.write(MProfileProgram::faultStatus, preciseBus);
        }
        program.read(0, busFaultAddress);
        program.code({0x0A00}); // lsrs r0, #8
        program.read(1, MProfileProgram::faultStatus);
        program.code({0x0A49, 0x1840, 0xB2C0}); // lsrs r1, #9; adds r0, r0, r1; uxtb r0, r0
        program.exit(0);
        EXPECT_EQ(program.run(model), std::to_string(result)) << model << clears;
    }
}
