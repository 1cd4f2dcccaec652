#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"

#include <gtest/gtest.h>

// Tests the control bits by which hypervisors, monitors and operating systems trap instructions of lower levels, beyond what the table of
// PermissionsTest.cpp says of each. Programs exit with what they have found, such as the exception class.

namespace {

constexpr std::uint64_t guestIsAArch64 = 1ull << 31, ofScr = nonSecure | hypervisorCalls | lowerIsAArch64;

}

// The program reads a register and calls the hypervisor, which sets the trap and starts the program again. Now the same read must trap.
TEST(Traps, CountFromWhenTheyAreSetForCodeThatHasRun)
{
    constexpr SysRegEncoding elrEL2{3, 4, 4, 0, 1};
    constexpr std::uint64_t trapsReads = 1 << 30, vectorsOfSecondRound = vectorsEL3;
    constexpr unsigned readOfRegister = 0x18;
    for (const host::Settings &version : {host::Settings{}, host::Settings{{"has_qor_v8-1", "1"}}, host::Settings{{"has_qor_v8-8", "1"}}}) {
        LeveledProgram program;
        program.exitWith(vectorsOfSecondRound + fromLowerLevel, esrEL2, 26, 6);
        program.mrs(6, farEL1);
        program.word(0xD4000002); // hvc
        program.at(vectorsEL2 + fromLowerLevel);
        program.set(hcrEL2, guestIsAArch64 | trapsReads);
        program.set(vbarEL2, vectorsOfSecondRound);
        program.set(elrEL2, codeEL1);
        program.eret();
        EXPECT_EQ(outcomeOf(program, version), std::to_string(readOfRegister));
    }
}

// The guest reads MPIDR_EL1, and gets what the hypervisor has written to VMPIDR_EL2. Only bit 31 always is 1.
TEST(Traps, LetGuestsReadTheAffinityThatTheyAreGiven)
{
    LeveledProgram program({{{3, 4, 0, 0, 5}, 0x3F'00000000}});
    program.mrs(5, {3, 0, 0, 0, 5});
    program.word(0xD35FFCA5); // lsr x5, x5, #31
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), std::to_string(0x3F << 1 | 1));
}

// TLB maintenance has a second form, which doesn't wait for slow accesses (nXS). A hypervisor that traps TLB maintenance can except that
// form.
TEST(Traps, CanSpareMaintenanceWithoutSlowAccesses)
{
    constexpr SysRegEncoding hfgitrEL2{3, 4, 1, 1, 6}, hcrxEL2{3, 4, 1, 2, 2};
    constexpr std::uint64_t trapsVmalle1 = 1ull << 42, traps = 1 << 27, mayUseHcrx = 1ull << 38;
    const struct {
        const char *rule;
        unsigned crn;
        std::uint64_t hcrx;
        unsigned outcome;
    } cases[] = {{"the ordinary form", 8, 0, 0x18}, {"the other", 9, 0, 0x18}, {"the ordinary form isn't spared", 8, 1 << 4, 0x18}, {"the other is", 9, 1 << 4, 0xFF}};
    for (const auto &test : cases) {
        LeveledProgram program({{scrEL3, ofScr | traps | mayUseHcrx}, {hfgitrEL2, trapsVmalle1}, {hcrxEL2, test.hcrx}});
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.msr({1, 0, test.crn, 7, 0}, 31);
        program.mov(5, 0xFF);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-8", "1"}}), std::to_string(test.outcome)) << test.rule;
    }
}

// Registers with a trap for each single register or instruction (fine-grained traps): trace tools are told their values after a reset.
TEST(Traps, OfSingleRegistersAreShownToTraceToolsAtAReset)
{
    host::Machine machine("QOR_Sarnv8-A_MP", {{"has_qor_v8-6", "1"}, {"register_reset_data", "1"}});
    const RegisterUpdateLog log(machine);
    machine.getModel().control.reset(0);
    for (const char *const name : {"HFGRTR_EL2", "HFGWTR_EL2", "HFGITR_EL2", "HDFGRTR_EL2", "HDFGWTR_EL2"})
        EXPECT_EQ(log.values.at(name), 1u) << name << " starts with what is UNKNOWN";
}

TEST(Traps, OfAHypervisorComeBeforeThoseOfTheMonitor)
{
    constexpr SysRegEncoding hfgrtrEL2{3, 4, 1, 1, 4}, cptrEL3{3, 6, 1, 1, 2}, currentEL{3, 0, 4, 2, 2};
    constexpr std::uint64_t fineTraps = 1 << 27, cpacr = 1 << 12, tcpac = 1ull << 31;
    for (const bool isTrapped : {true, false}) {
        LeveledProgram program({{scrEL3, ofScr | fineTraps}, {hfgrtrEL2, isTrapped ? cpacr : 0}, {cptrEL3, tcpac}});
        program.exitWith(vectorsEL2 + fromLowerLevel, currentEL, 2, 2);
        program.exitWith(vectorsEL3 + fromLowerLevel, currentEL, 2, 2);
        program.mrs(5, {3, 0, 1, 0, 2});
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-6", "1"}}), isTrapped ? "2" : "3");
    }
}

TEST(Traps, OfAHypervisorLeaveFirmwareAlone)
{
    constexpr SysRegEncoding cptrEL2{3, 4, 1, 1, 2}, cptrEL3{3, 6, 1, 1, 2}, fpexc32{3, 4, 5, 3, 0};
    constexpr std::uint64_t floatingPoint = 1 << 10;
    GuestProgram program;
    program.set(vbarEL3, vectorsEL3);
    program.set(cptrEL3, 0);
    program.set(cptrEL2, floatingPoint);
    program.isb();
    program.exitWith(vectorsEL3 + fromSameLevel, {3, 6, 5, 2, 0}, 26, 6);
    program.mrs(5, fpexc32);
    program.mov(5, 1);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), "1");
}

// Secure software in AArch32 at EL1 reaches for Monitor mode's stack pointer. That traps to Secure EL2 if it is on, otherwise to EL3.
TEST(Traps, KeepSecureSoftwareFromMonitorMode)
{
    constexpr std::uint64_t supervisorMode = 0x1D3, secureHypervisor = 1 << 18, fromAArch32 = 0x600;
    for (const std::uint32_t instruction : {0xF96D0516u /* srsdb sp!, #mon */, 0xE10D0300u /* mrs r0, sp_mon */}) {
        for (const bool hasHypervisor : {false, true}) {
            GuestProgram program;
            program.set(scrEL3, hasHypervisor ? secureHypervisor : 0);
            program.set(vbarEL2, vectorsEL2);
            program.set(vbarEL3, vectorsEL3);
            program.set(elrEL3, codeEL1);
            program.set(spsrEL3, supervisorMode);
            program.eret();
            program.at(codeEL1);
            program.word(instruction);
            for (const unsigned level : {2, 3}) {
                program.at((level == 2 ? vectorsEL2 : vectorsEL3) + fromAArch32);
                program.mov(5, level);
                program.exit(5);
            }
            EXPECT_EQ(program.run({{"has_qor_v8-4", "1"}}).exitCode, hasHypervisor ? 2 : 3) << std::hex << instruction;
        }
    }
}

// A kernel in AArch32 calls the monitor. The width of the level below the monitor, which is the hypervisor's if there is one, chooses the
// vector.
TEST(Traps, ArriveAsTheNextLowerLevelWants)
{
    constexpr std::uint64_t supervisorMode = 0x1D3, fromAArch32 = 0x600;
    for (const bool hasHypervisor : {false, true}) {
        GuestProgram program;
        program.set(scrEL3, hasHypervisor ? nonSecure | lowerIsAArch64 : 0);
        program.set(vbarEL3, vectorsEL3);
        program.set(elrEL3, codeEL1);
        program.set(spsrEL3, supervisorMode);
        program.eret();
        program.at(codeEL1);
        program.word(0xE1600070); // smc #0
        for (const std::uint64_t origin : {fromLowerLevel, fromAArch32}) {
            program.at(vectorsEL3 + origin);
            program.mov(5, origin >> 8);
            program.exit(5);
        }
        EXPECT_EQ(outcomeOf(program), hasHypervisor ? "4" : "6");
    }
}

// DCZID_EL0 tells applications whether DC ZVA, which clears a block of memory, is allowed. The operating system changes that between reads.
TEST(Traps, SoftwareLearnsEachTimeWhetherItMayClearBlocks)
{
    constexpr SysRegEncoding dczid{3, 3, 0, 0, 7};
    constexpr std::uint64_t off = 0x30D00800, on = off | 1 << 14, done = 0x3000;
    LeveledProgram program;
    program.set(sctlrEL1, on);
    program.isb();
    program.mov(20, 0);
    program.mov(21, 4);
    program.mov(22, 1);
    program.goToEL0();
    program.mrs(9, dczid);
    program.extract(9, 9, 4, 1);
    program.add(20, 9, 20, 1);
    program.svc(0);
    program.at(vectorsEL1 + fromLowerLevel);
    program.mrs(10, sctlrEL1);
    program.mov(11, on + off);
    program.subtract(10, 11, 10); // on and off in turn
    program.msr(sctlrEL1, 10);
    program.subtract(21, 21, 22);
    program.branchIfZero(21, done);
    program.set(elrEL1, codeEL0);
    program.eret();
    program.at(done);
    program.exit(20);
    EXPECT_EQ(outcomeOf(program), std::to_string(0b0101));
}
