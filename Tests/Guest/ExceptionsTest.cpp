#include "Guest/LeveledProgram.h"

#include <gtest/gtest.h>

static constexpr SysRegEncoding
    esrEL3{3, 6, 5, 2, 0};

TEST(Exceptions, CallsReachTheLevelAboveAndComeBack)
{
    LeveledProgram program;
    program.at(vectorsEL1 + fromLowerLevel);
    program.mrs(6, esrEL1);
    program.extract(7, 6, 0, 16);
    program.add(5, 5, 7); // what the call said
    program.addConstant(8, 8, 1);
    program.eret();
    program.at(codeEL1);
    program.goToEL0();
    program.mov(5, 0);
    program.mov(8, 0);
    program.svc(20);
    program.svc(30);
    program.add(5, 5, 8, 6); // 64 for each call
    program.exit(5);
    EXPECT_EQ(outcomeOf(program), std::to_string(20 + 30 + 2 * 64));
}

TEST(Exceptions, ExceptionsSayWhatHappened)
{
    constexpr unsigned classAt = 26;
    const struct {
        const char *rule;
        void (*prepare)(LeveledProgram &);
        std::uint64_t vector;
        SysRegEncoding syndrome;
        unsigned lsb, width, expected;
    } cases[] = {
        {"HVC goes to EL2", [](LeveledProgram &p) { p.hvc(1); }, vectorsEL2 + fromLowerLevel, esrEL2, classAt, 6, 0x16},
        {"SMC goes to EL3", [](LeveledProgram &p) { p.smc(1); }, vectorsEL3 + fromLowerLevel, esrEL3, classAt, 6, 0x17},
        {"an UNDEFINED instruction stays at EL1", [](LeveledProgram &p) { p.word(0); }, vectorsEL1 + fromSameLevel, esrEL1, classAt, 6, 0},
        {"EL1 can't write a register of EL3", [](LeveledProgram &p) { p.msr(scrEL3, 31); }, vectorsEL1 + fromSameLevel, esrEL1, classAt, 6, 0},
        {"EL0 can't read a register of EL1", [](LeveledProgram &p) { p.goToEL0(); p.mrs(0, tpidrEL1); }, vectorsEL1 + fromLowerLevel, esrEL1, classAt, 6, 0},
        {"a return to a higher level makes the next instruction an illegal one",
         [](LeveledProgram &p) { p.set(spsrEL1, 0x3C9); p.set(elrEL1, p.here()); p.eret(); },
         vectorsEL1 + fromSameLevel, esrEL1, classAt, 6, 0x0E},
        {"SVC at EL1 stays there", [](LeveledProgram &p) { p.svc(0x55); }, vectorsEL1 + fromSameLevel, esrEL1, 0, 8, 0x55},
    };
    for (auto &test : cases) {
        LeveledProgram program;
        program.exitWith(test.vector, test.syndrome, test.lsb, test.width);
        test.prepare(program);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

// Such a program must still let others have their turn.
TEST(Exceptions, ExceptionsWithoutEndEndWithTheTime)
{
    LeveledProgram program;
    program.at(vectorsEL1 + fromSameLevel);
    program.eret();
    program.at(codeEL1);
    program.word(0);
    EXPECT_EQ(program.run().end, host::Machine::Result::LimitReached);
}

TEST(Exceptions, AbortsDescribeTheAccess)
{
    constexpr std::uint64_t readOnly = 1 << 7, neverByEL0 = 1ull << 54;
    const struct {
        const char *rule;
        void (*prepare)(TranslatedProgram &);
        std::uint64_t vector;
        SysRegEncoding reg;
        unsigned lsb, width, expected;
    } cases[] = {
        {"a load without a translation: fault at level 1", [](TranslatedProgram &p) { p.mov(9, 0x80001238); p.load(5, 9); },
         vectorsEL1 + fromSameLevel, esrEL1, 0, 6, 0x05},
        {"the address is reported", [](TranslatedProgram &p) { p.mov(9, 0x80001238); p.load(5, 9); },
         vectorsEL1 + fromSameLevel, farEL1, 0, 8, 0x38},
        {"a store to a read-only block: permission fault at level 2",
         [](TranslatedProgram &p) {
             p.data(TranslatedProgram::level2, TranslatedProgram::memory | readOnly);
             p.mov(9, TranslatedProgram::gigabyte);
             p.store(5, 9);
         },
         vectorsEL1 + fromSameLevel, esrEL1, 0, 7, 0x4E},
        {"zeroing by address is a store like others", [](TranslatedProgram &p) { p.mov(9, 0x80000000); p.msr({1, 3, 7, 4, 1}, 9); },
         vectorsEL1 + fromSameLevel, esrEL1, 0, 7, 0x45},
        {"EL0 can't execute what is marked so",
         [](TranslatedProgram &p) {
             p.data(TranslatedProgram::level1, TranslatedProgram::memory | neverByEL0);
             p.goToEL0();
         },
         vectorsEL1 + fromLowerLevel, esrEL1, 26, 6, 0x20},
        {"a jump to nowhere aborts the fetch", [](TranslatedProgram &p) { p.mov(9, 0x80000000); p.word(0xD61F0120); },
         vectorsEL1 + fromSameLevel, esrEL1, 26, 6, 0x21},
    };
    for (auto &test : cases) {
        TranslatedProgram program;
        program.exitWith(test.vector, test.reg, test.lsb, test.width);
        test.prepare(program);
        EXPECT_EQ(outcomeOf(program), std::to_string(test.expected)) << test.rule;
    }
}

TEST(Exceptions, AllInterruptsCanBeMaskedAtOnce)
{
    constexpr SysRegEncoding allint{3, 0, 4, 3, 0}, hcrxEL2{3, 4, 1, 2, 2};
    constexpr std::uint32_t maskAll = 0xD501411F;
    constexpr std::uint64_t extendedControls = 1ull << 38, trapped = 1 << 6;
    for (const bool isTrapped : {false, true}) {
        LeveledProgram program;
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.at(vectorsEL3 + fromLowerLevel);
        program.set(scrEL3, nonSecure | lowerIsAArch64 | extendedControls);
        program.set(hcrxEL2, isTrapped ? trapped : 0);
        program.eret();
        program.at(codeEL1);
        program.smc(0);
        program.word(maskAll);
        program.mrs(5, allint);
        program.extract(5, 5, 13, 1);
        program.exit(5);
        EXPECT_EQ(outcomeOf(program, {{"has_qor_v8-8", "1"}}), isTrapped ? std::to_string(0x18) : "1");
    }
}

TEST(Exceptions, GuestHypervisorsTrapWhenTheyUseRegistersOfEL2)
{
    constexpr std::uint64_t nested = 1ull << 42, systemRegister = 0x18;
    constexpr SysRegEncoding elrEL2{3, 4, 4, 0, 1}, currentLevel{3, 0, 4, 2, 2};
    const auto outcome = [&](SysRegEncoding reg, std::uint64_t hypervisorControls) {
        LeveledProgram program;
        program.exitWith(vectorsEL2 + fromLowerLevel, esrEL2, 26, 6);
        program.exitWith(vectorsEL1 + fromSameLevel, esrEL1, 26, 6);
        program.at(vectorsEL3 + fromLowerLevel);
        program.set(hcrEL2, 1ull << 31 | hypervisorControls);
        program.eret();
        program.at(codeEL1);
        program.smc(0);
        program.mrs(5, reg);
        program.exit(5);
        return outcomeOf(program, {{"has_qor_v8-3", "1"}});
    };
    for (const SysRegEncoding reg : {vbarEL2, elrEL2}) {
        EXPECT_EQ(outcome(reg, nested), std::to_string(systemRegister));
        EXPECT_EQ(outcome(reg, 0), "0") << "UNDEFINED to others";
    }
    EXPECT_EQ(outcome(currentLevel, nested), std::to_string(2 << 2));
    EXPECT_EQ(outcome(currentLevel, 0), std::to_string(1 << 2));
}

// The barrier lets a guest learn of an error that its hypervisor gave it while it masks errors.
TEST(Exceptions, BarriersDeferErrorsOfGuests)
{
    constexpr SysRegEncoding vsesrEL2{3, 4, 5, 2, 3}, disrEL1{3, 0, 12, 1, 1}, erxstatusEL1{3, 0, 5, 4, 2};
    constexpr std::uint64_t virtualError = 1 << 8, errorsToHypervisor = 1 << 5, syndrome = 0x25;
    LeveledProgram program;
    program.at(vectorsEL3 + fromLowerLevel);
    program.set(vsesrEL2, syndrome);
    program.set(hcrEL2, 1ull << 31 | virtualError | errorsToHypervisor);
    program.eret();
    program.at(codeEL1);
    program.smc(0);
    program.word(0xD503221F); // ESB
    program.mrs(5, disrEL1);
    program.extract(6, 5, 31, 1);
    program.extract(5, 5, 0, 24);
    program.add(5, 5, 6);
    program.mrs(6, erxstatusEL1);
    program.add(5, 5, 6);
    program.exit(5);
    EXPECT_EQ(outcomeOf(program, {{"has_ras", "1"}}), std::to_string(syndrome + 1));
}
