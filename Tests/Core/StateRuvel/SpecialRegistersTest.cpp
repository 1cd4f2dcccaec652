// Tests the host code that checks and performs accesses to special registers of A64, such as DAIF, SPSel and the saved program states.

#include "Core/StateRuvel/CoreAR.h"
#include "Core/StateRuvel/SpecialRegisters.h"
#include "Core/SystemRegisters/SystemRegister.h"
#include "HostCode/Routine.h"

#include <gtest/gtest.h>

using namespace x64;

namespace {

constexpr std::uint32_t el0t = 0, el1h = 5, el2h = 9, el3h = 13;
constexpr std::uint32_t undefined = 1, trapToEl1 = 7, floatingPointTrap = 10;

constexpr std::uint32_t spsrEL1 = 0xC040, spEL0 = 0xC041, spSel = 0xC042, currentEL = 0xC242, daif = 0xD942, nzcv = 0xD842,
                        fpsr = 0xD944, spEL1 = 0xE041, elrEL3 = 0xF140;

// Executes the check of an access at the core's current level. Returns its outcome: 0 allows the access.
std::uint64_t check(CoreStateRuvel &state, std::uint32_t key, bool isRead)
{
    Routine routine;
    const std::uint32_t outcomes =
        isRead ? SpecialRegisters(state).emitReadCheck(routine.code, key) : SpecialRegisters(state).emitWriteCheck(routine.code, key);
    if (outcomes == SpecialRegisters::undefinedAlways)
        return undefined;
    routine.code.mov(eax, ecx);
    routine.code.ret();
    return routine();
}

std::uint64_t read(CoreStateRuvel &state, std::uint32_t key)
{
    Routine routine;
    routine.code.push(r12);
    SpecialRegisters(state).emitRead(routine.code, key);
    routine.code.mov(rax, r12);
    routine.code.pop(r12);
    routine.code.ret();
    return routine();
}

void write(CoreStateRuvel &state, std::uint32_t key, std::uint64_t value)
{
    Routine routine;
    routine.code.push(r12);
    routine.code.mov(r12, rcx);
    SpecialRegisters(state).emitWrite(routine.code, key);
    routine.code.pop(r12);
    routine.code.ret();
    routine(value);
}

}

TEST(SpecialRegisters, AreOpenToTheLevelsThatTheArchitectureNames)
{
    const struct {
        const char *rule;
        std::uint32_t mode, key;
        bool isRead;
        std::uint64_t outcome;
    } cases[] = {
        {"EL0 has no access to SPSel", el0t, spSel, false, undefined},
        {"EL1 has", el1h, spSel, false, 0},
        {"the current level can't be written", el3h, currentEL, false, undefined},
        {"EL0 needs permission for the interrupt masks", el0t, daif, true, trapToEl1},
        {"the flags are everybody's", el0t, nzcv, false, 0},
        {"a stack pointer in use goes by its other name", el0t, spEL0, true, undefined},
        {"SP_EL0 from EL1", el1h, spEL0, true, 0},
        {"SP_EL1 is for those above EL1", el1h, spEL1, true, undefined},
        {"SP_EL1 from EL2", el2h, spEL1, true, 0},
        {"ELR_EL3 is EL3's", el2h, elrEL3, true, undefined},
        {"without floating point its status is trapped", el1h, fpsr, true, floatingPointTrap},
    };
    for (const auto &test : cases) {
        CoreAR core;
        core.enter(test.mode);
        EXPECT_EQ(check(core.state, test.key, test.isRead), test.outcome) << test.rule;
    }
}

TEST(SpecialRegisters, ReadWhatWasWritten)
{
    const struct {
        std::uint32_t key;
        std::uint64_t written, read;
    } cases[] = {
        {spsrEL1, ~0ull, 0xF03003CF},   // the fields of a version 8.0 core without AArch32
        {spEL0, 0x123456789ABCDEF0, 0x123456789ABCDEF0},
        {spEL1, 0x10, 0x10},
        {elrEL3, 0xFFFF000012345678, 0xFFFF000012345678},
        {daif, 0x3C0, 0x3C0},
        {daif, 0x40, 0x40},
        {nzcv, 0xA0000000, 0xA0000000},
        {nzcv, 0x5FFFFFFF, 0x50000000},
    };
    for (const auto &test : cases) {
        CoreAR core;
        write(core.state, test.key, test.written);
        EXPECT_EQ(read(core.state, test.key), test.read) << std::hex << test.key;
    }
    CoreAR core;
    EXPECT_EQ(read(core.state, currentEL), 12u);
}

TEST(SpecialRegisters, SelectingTheStackPointerExchangesIt)
{
    CoreAR core;
    core.state.writeStackPointer(0x1000, 0);
    core.state.sp = 0x3000;
    write(core.state, spSel, 0);
    EXPECT_EQ(core.state.sp, 0x1000u);
    EXPECT_EQ(read(core.state, spSel), 0u);
    write(core.state, spSel, 1);
    EXPECT_EQ(core.state.sp, 0x3000u);
}
