#include "Guest/LeveledProgram.h"
#include "Guest/RegisterUpdateLog.h"

#include <gtest/gtest.h>

// Tests the control bits by which hypervisors, monitors and operating systems trap instructions of lower levels: the exception must go to
// the right level, with the right syndrome. Programs exit with what they have found, such as the exception class.

namespace {

constexpr SysRegEncoding cptrEL2{3, 4, 1, 1, 2}, cptrEL3{3, 6, 1, 1, 2}, mdcrEL2{3, 4, 1, 1, 1}, mdcrEL3{3, 6, 1, 3, 1}, esrEL3{3, 6, 5, 2, 0};
constexpr std::uint64_t guestIsAArch64 = 1ull << 31, ofScr = nonSecure | hypervisorCalls | lowerIsAArch64, reservedOfSctlr = 0x30D00800;

enum When { Set, Clear };

struct Trap {
    const char *name;
    SysRegEncoding control; // belongs to the level that takes the exception, unless the instruction is UNDEFINED
    unsigned bit;
    When when;
    std::uint32_t instruction; // the instruction that is trapped; it may use X0
    unsigned exceptionClass = 0x18; // by default that of MSR, MRS and system instructions; 0 if the instruction is UNDEFINED
    host::Settings settings = {};
};

// A value of the control register that traps nothing but what the bit is for.
std::uint64_t permissive(const Trap &trap)
{
    std::uint64_t value = 0;
    if (trap.control.key() == hcrEL2.key())
        value = guestIsAArch64 | 3ull << 40 | 1ull << 53 | 1ull << 56;
    else if (trap.control.key() == scrEL3.key())
        value = ofScr | 3 << 16 | 0xF << 25 | 1ull << 38;
    else if (trap.control.key() == sctlrEL1.key())
        value = reservedOfSctlr | 1 << 10 | 1 << 14 | 1 << 15 | 1 << 26;
    const std::uint64_t bit = 1ull << trap.bit;
    return trap.when == Set ? value | bit : value & ~bit;
}

std::uint32_t read(SysRegEncoding reg)
{
    return 0xD5200000 | reg.op0 << 19 | reg.op1 << 16 | reg.crn << 12 | reg.crm << 8 | reg.op2 << 5;
}

std::uint32_t write(SysRegEncoding reg) { return read(reg) & ~(1u << 21); }

}

TEST(Traps, GoToWhoeverAskedForThem)
{
    const host::Settings newest{{"has_qor_v8-8", "1"}, {"pfr1_csv2_frac", "2"}, {"restriction_on_speculative_execution", "1"},
                                {"restriction_on_speculative_execution_aarch32", "2"}, {"memory_tagging_support_level", "2"}, {"has_amu", "1"}};
    const Trap traps[] = {
        {"HCR_EL2.TWI", hcrEL2, 13, Set, 0xD503207F, 0x01},
        {"HCR_EL2.TWE", hcrEL2, 14, Set, 0xD503205F, 0x01},
        {"HCR_EL2.TID1", hcrEL2, 16, Set, read({3, 1, 0, 0, 7})},
        {"HCR_EL2.TID2", hcrEL2, 17, Set, read({3, 1, 0, 0, 0})},
        {"HCR_EL2.TID3", hcrEL2, 18, Set, read({3, 0, 0, 4, 0})},
        {"HCR_EL2.TSC", hcrEL2, 19, Set, 0xD4000003, 0x17},
        {"HCR_EL2.TIDCP", hcrEL2, 20, Set, read({3, 0, 11, 0, 0})},
        {"HCR_EL2.TACR", hcrEL2, 21, Set, read({3, 0, 1, 0, 1})},
        {"HCR_EL2.TSW", hcrEL2, 22, Set, write({1, 0, 7, 6, 2})},
        {"HCR_EL2.TPC", hcrEL2, 23, Set, write({1, 3, 7, 14, 1})},
        {"HCR_EL2.TPU", hcrEL2, 24, Set, write({1, 0, 7, 5, 0}) | 31},
        {"HCR_EL2.TTLB", hcrEL2, 25, Set, write({1, 0, 8, 7, 1})},
        {"HCR_EL2.TTLB, without slow accesses", hcrEL2, 25, Set, write({1, 0, 9, 7, 1})},
        {"HCR_EL2.TVM", hcrEL2, 26, Set, write({3, 0, 2, 0, 0})},
        {"HCR_EL2.TDZ", hcrEL2, 28, Set, write({1, 3, 7, 4, 1})},
        {"HCR_EL2.TRVM", hcrEL2, 30, Set, read({3, 0, 2, 0, 0})},
        {"HCR_EL2.TRVM of a plain register", hcrEL2, 30, Set, read(farEL1)},
        {"HCR_EL2.TLOR", hcrEL2, 35, Set, read({3, 0, 10, 4, 7})},
        {"HCR_EL2.TERR", hcrEL2, 36, Set, read({3, 0, 5, 3, 0})},
        {"HCR_EL2.APK", hcrEL2, 40, Clear, read({3, 0, 2, 1, 0})},
        {"HCR_EL2.API", hcrEL2, 41, Clear, 0x9AC03000, 0x09},
        {"HCR_EL2.TID4", hcrEL2, 49, Set, read({3, 1, 0, 0, 1})},
        {"HCR_EL2.TICAB", hcrEL2, 50, Set, write({1, 0, 7, 1, 0}) | 31},
        {"HCR_EL2.TOCU", hcrEL2, 52, Set, write({1, 0, 7, 5, 0}) | 31},
        {"HCR_EL2.EnSCXT", hcrEL2, 53, Clear, read({3, 0, 13, 0, 7})},
        {"HCR_EL2.TTLBIS", hcrEL2, 54, Set, write({1, 0, 8, 3, 1})},
        {"HCR_EL2.TTLBOS", hcrEL2, 55, Set, write({1, 0, 8, 1, 1})},
        {"HCR_EL2.ATA", hcrEL2, 56, Clear, read({3, 0, 1, 0, 6})},
        {"HCR_EL2.TID5", hcrEL2, 58, Set, read({3, 1, 0, 0, 4})},
        {"CPTR_EL2.TFP", cptrEL2, 10, Set, 0x1E200000 | 0x2800, 0x07},
        {"CPTR_EL2.TAM", cptrEL2, 30, Set, read({3, 3, 13, 2, 0})},
        {"CPTR_EL2.TCPAC", cptrEL2, 31, Set, read({3, 0, 1, 0, 2})},
        {"MDCR_EL2.TPMCR", mdcrEL2, 5, Set, read({3, 3, 9, 12, 0})},
        {"MDCR_EL2.TPM", mdcrEL2, 6, Set, read({3, 3, 9, 13, 0})},
        {"MDCR_EL2.TDA", mdcrEL2, 9, Set, read({2, 0, 0, 2, 2})},
        {"MDCR_EL2.TDOSA", mdcrEL2, 10, Set, read({2, 0, 1, 1, 4})},
        {"MDCR_EL2.TDRA", mdcrEL2, 11, Set, read({2, 0, 1, 0, 0})},
        {"HFGRTR_EL2.FAR_EL1", {3, 4, 1, 1, 4}, 17, Set, read(farEL1)},
        {"HDFGRTR_EL2.PMEVCNTRn_EL0", {3, 4, 3, 1, 4}, 12, Set, read({3, 3, 9, 13, 2})},
        {"HDFGWTR_EL2.TRFCR_EL1", {3, 4, 3, 1, 5}, 49, Set, write({3, 0, 1, 2, 1})},
        {"MDCR_EL2.TTRF", mdcrEL2, 19, Set, read({3, 0, 1, 2, 1})},

        {"SCR_EL3.SMD", scrEL3, 7, Set, 0xD4000003, 0x00},
        {"SCR_EL3.TWI", scrEL3, 12, Set, 0xD503207F, 0x01},
        {"SCR_EL3.TWE", scrEL3, 13, Set, 0xD503205F, 0x01},
        {"SCR_EL3.TLOR", scrEL3, 14, Set, read({3, 0, 10, 4, 7})},
        {"SCR_EL3.TERR", scrEL3, 15, Set, read({3, 0, 5, 3, 0})},
        {"SCR_EL3.APK", scrEL3, 16, Clear, read({3, 0, 2, 1, 0})},
        {"SCR_EL3.API", scrEL3, 17, Clear, 0x9AC03000, 0x09},
        {"SCR_EL3.EnSCXT", scrEL3, 25, Clear, read({3, 0, 13, 0, 7})},
        {"SCR_EL3.ATA", scrEL3, 26, Clear, read({3, 0, 1, 0, 6})},
        {"CPTR_EL3.TFP", cptrEL3, 10, Set, 0x1E200000 | 0x2800, 0x07},
        {"CPTR_EL3.TAM", cptrEL3, 30, Set, read({3, 3, 13, 2, 0})},
        {"CPTR_EL3.TCPAC", cptrEL3, 31, Set, read({3, 0, 1, 0, 2})},
        {"MDCR_EL3.TPM", mdcrEL3, 6, Set, read({3, 3, 9, 13, 0})},
        {"MDCR_EL3.TDA", mdcrEL3, 9, Set, read({2, 0, 0, 2, 2})},
        {"MDCR_EL3.TDOSA", mdcrEL3, 10, Set, read({2, 0, 1, 1, 4})},
        {"MDCR_EL3.TTRF", mdcrEL3, 19, Set, read({3, 0, 1, 2, 1})},
    };
    for (const Trap &trap : traps) {
        const bool isUndefined = trap.exceptionClass == 0, byMonitor = trap.control.op1 == 6;
        std::vector<LeveledProgram::Setting> settings{
            {hcrEL2, guestIsAArch64 | 3ull << 40 | 1ull << 53 | 1ull << 56}, {scrEL3, ofScr | 3 << 16 | 0xF << 25 | 1ull << 38}, {cptrEL2, 0x33FF & ~(1u << 10)}};
        settings.push_back({trap.control, permissive(trap)});
        LeveledProgram program(settings);
        program.set({3, 0, 1, 0, 2}, 3 << 20); // lets EL1 use floating point
        program.isb();
        program.exitWith(isUndefined ? vectorsEL1 + fromSameLevel : (byMonitor ? vectorsEL3 : vectorsEL2) + fromLowerLevel,
                         isUndefined ? esrEL1 : byMonitor ? esrEL3 : esrEL2, 26, 6);
        program.mov(0, 0x20000);
        program.word(trap.instruction);
        program.word(trap.instruction); // an exception return is an event, so that the first WFE doesn't wait
        program.mov(5, 0xFF);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, newest), std::to_string(trap.exceptionClass)) << trap.name;
    }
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
        program.word(write({1, 0, test.crn, 7, 0}) | 31);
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
    constexpr SysRegEncoding hfgrtrEL2{3, 4, 1, 1, 4}, currentEL{3, 0, 4, 2, 2};
    constexpr std::uint64_t fineTraps = 1 << 27, cpacr = 1 << 12, tcpac = 1ull << 31;
    for (const bool isTrapped : {true, false}) {
        LeveledProgram program({{scrEL3, ofScr | fineTraps}, {hfgrtrEL2, isTrapped ? cpacr : 0}, {cptrEL3, tcpac}});
        program.exitWith(vectorsEL2 + fromLowerLevel, currentEL, 2, 2);
        program.exitWith(vectorsEL3 + fromLowerLevel, currentEL, 2, 2);
        program.mrs(5, {3, 0, 1, 0, 2});
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-6", "1"}}), isTrapped ? "2" : "3");
    }
}

TEST(Traps, OfApplicationsGoToTheirOperatingSystem)
{
    const Trap traps[] = {
        {"SCTLR_EL1.UMA", sctlrEL1, 9, Clear, 0xD50342DF},
        {"SCTLR_EL1.EnRCTX", sctlrEL1, 10, Clear, write({1, 3, 7, 3, 4})},
        {"SCTLR_EL1.DZE", sctlrEL1, 14, Clear, write({1, 3, 7, 4, 1})},
        {"SCTLR_EL1.UCT", sctlrEL1, 15, Clear, read({3, 3, 0, 0, 1})},
        {"SCTLR_EL1.nTWI", sctlrEL1, 16, Clear, 0xD503207F, 0x01},
        {"SCTLR_EL1.nTWE", sctlrEL1, 18, Clear, 0xD503205F, 0x01},
        {"SCTLR_EL1.UCI", sctlrEL1, 26, Clear, write({1, 3, 7, 11, 1})},
        {"SCTLR_EL1.TIDCP", sctlrEL1, 63, Set, read({3, 3, 11, 0, 0})},
    };
    for (const Trap &trap : traps) {
        LeveledProgram program({{trap.control, permissive(trap)}});
        program.exitWith(vectorsEL1 + fromLowerLevel, esrEL1, 26, 6);
        program.goToEL0();
        program.mov(0, 0x20000);
        program.word(trap.instruction);
        program.word(trap.instruction); // an exception return is an event, so that the first WFE doesn't wait
        program.mov(5, 0xFF);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-8", "1"}}), std::to_string(trap.exceptionClass)) << trap.name;
    }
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
