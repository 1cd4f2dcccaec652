// Tests the state of cores with exception levels while they are in AArch32: modes and their registers, exceptions, and changes to and from
// AArch64.

#include "Core/StateRuvel/CoreAR.h"

#include <gtest/gtest.h>

namespace {

// Values of the mode field. Those with bit 4 set, from 0x10 on, are AArch32 modes; the others name
// an AArch64 level and its stack pointer.
constexpr std::uint32_t el1h = 5, el2h = 9, el3h = 13, user = 0x10, irq = 0x12, supervisor = 0x13, abortMode = 0x17, fiq = 0x11;
constexpr std::uint64_t lowerIsAArch64 = 1u << 10; // SCR_EL3.RW

void allowAArch32(CoreFeatures &features)
{
    // The highest level that may use AArch32. CoreAR presets -1, which means none.
    features.max32BitEL = 3;
}

// A core that is in the given AArch32 mode. EL3 uses AArch64, and EL2 isn't used.
struct AArch32Core : CoreAR {
    explicit AArch32Core(std::uint32_t mode)
        : CoreAR(allowAArch32)
    {
        // Has to come before the return: it makes the levels below EL3 non-secure and AArch32,
        // without which the return to such a mode would be illegal.
        state.writeScrEl3((state.scr | 1) & ~lowerIsAArch64);
        state.exceptionReturnTo(0x4000, mode);
    }
};

}

// The signal CONFIG64 chooses whether a core starts in AArch32 or AArch64.
TEST(AArch32State, ResetsToSupervisorModeWhenAsked)
{
    CoreAR core(allowAArch32);
    // The return value says whether the core will start in AArch64. The choice counts from the
    // next reset on, hence the call after it.
    EXPECT_FALSE(core.state.setResetRegisterWidth(false));
    core.state.reset(false, true);
    EXPECT_TRUE(core.state.isAArch32State());
    // Supervisor mode, 0x13, with asynchronous aborts, IRQs and FIQs masked, 0x1C0.
    EXPECT_EQ(core.state.getCPSR(), 0x1D3u);
    EXPECT_EQ(core.state.exceptionLevel, 3);

    CoreAR only64;
    // Without AArch32 the request is refused, and the core stays with AArch64.
    EXPECT_TRUE(only64.state.setResetRegisterWidth(false));
}

// Secure software grants them by the NSACR. The CPACR's fields for others read as zero.
TEST(AArch32State, NonSecureCodeSeesOnlyTheCoprocessorsGrantedToIt)
{
    CoreAR core(allowAArch32);
    CoreStateRuvel &state = core.state;
    state.setResetRegisterWidth(false);
    state.reset(false, true);
    // Bits 20 and 21 are the field of coprocessor 10. Written while the core is secure, it holds 3
    // from here on.
    state.writeCpacr(0x00300000);
    state.nonSecure = 1;
    EXPECT_EQ(state.readCpacr(), 0u);
    // Must be ignored, since bit 10 of the NSACR, 0x400, doesn't grant the coprocessor yet. After
    // the grant the 3 from above shows again.
    state.writeCpacr(0);
    state.writeNsacr(0x400);
    EXPECT_EQ(state.readCpacr(), 0x00300000u) << "the write before the grant must not have changed the field";
}

TEST(AArch32State, AArch64SeesTheBankedRegistersAsTheArchitectureNumbersThem)
{
    const struct {
        const char *rule;
        // "number" is the register as code in the mode names it, "index" the X register that holds
        // it in AArch64. IRQ mode has no R8 of its own, so there R8 is X8, while FIQ mode's R8 is
        // X24.
        std::uint32_t mode, number, index;
    } cases[] = {
        {"R3", supervisor, 3, 3},         {"R8_usr", irq, 8, 8},    {"SP_usr", user, 13, 13}, {"LR_irq", irq, 14, 16},
        {"SP_svc", supervisor, 13, 19},   {"SP_abt", abortMode, 13, 21}, {"R8_fiq", fiq, 8, 24}, {"LR_fiq", fiq, 14, 30},
    };
    for (const auto &test : cases) {
        AArch32Core core(test.mode);
        EXPECT_EQ(core.state.getCurrentMode(), test.mode) << test.rule;
        // The index is part of the value, so a register that lands in the wrong place is
        // recognised.
        core.state.r[test.number] = 0xCAFE0000 | test.index;
        EXPECT_EQ(core.state.readRegisterByIndex(test.index), 0xCAFE0000 | test.index) << test.rule << " by a debugger";
        // EL3 uses AArch64, so this trap leaves AArch32 and spreads the banked registers over X0
        // to X30.
        core.state.raiseTrapToLevel(3, 0);
        EXPECT_TRUE(core.state.isAArch64State());
        EXPECT_EQ(core.state.x[test.index], 0xCAFE0000 | test.index) << test.rule << " after an exception to AArch64";

        // The way back counts too: what an AArch64 handler changes must reach the mode's register
        // on the return.
        core.state.x[test.index] = 0x1234;
        core.state.exceptionReturn();
        EXPECT_EQ(core.state.r[test.number], 0x1234u) << test.rule << " after the return";
    }
}

TEST(AArch32State, ModesKeepTheirOwnRegisters)
{
    AArch32Core core(supervisor);
    CoreStateRuvel &state = core.state;
    // The mask 0x1F limits the write to the mode field. The registers in r are then exchanged for
    // those of the new mode.
    const auto change = [&](std::uint32_t mode) { EXPECT_TRUE(state.writeCPSR(mode, 0x1F)) << mode; };

    state.r[8] = 8;
    state.r[13] = 0x5C;
    change(fiq);
    state.r[8] = 0xF8;
    state.r[13] = 0xF1;
    // R8 was last written in FIQ mode, as 0xF8. IRQ mode must find the 8 written in supervisor
    // mode instead.
    change(irq);
    EXPECT_EQ(state.r[8], 8u) << "IRQ mode shares R8 with User mode";
    change(supervisor);
    EXPECT_EQ(state.r[13], 0x5Cu);
    change(fiq);
    EXPECT_EQ(state.r[8], 0xF8u);
    EXPECT_EQ(state.r[13], 0xF1u);
}

TEST(AArch32State, ExceptionsReachTheirVector)
{
    constexpr std::uint32_t masked = 0x80; // the bit of the CPSR that masks IRQs
    const struct {
        const char *rule;
        std::uint32_t mode;
        void (*raise)(CoreStateRuvel &);
        // The CPSR in the handler, its address, the return address in R14 and the CPSR from
        // before. SVC uses 0x8000 + 8 and undefined instructions 0x8000 + 4; both link to 0x4000 +
        // 4.
        std::uint32_t status, vector, link, saved;
    } cases[] = {
        {"SVC returns behind itself", user, [](CoreStateRuvel &state) { state.raiseSupervisorCall(4, 0x46000000); },
         supervisor | masked, 0x8008, 0x4004, user},
        {"an undefined instruction, with its own return offset", supervisor,
         [](CoreStateRuvel &state) { state.raiseUndefinedInstruction(4); }, 0x1B | masked, 0x8004, 0x4004, supervisor},
    };
    for (const auto &test : cases) {
        AArch32Core core(test.mode);
        // AArch32Core has made the core non-secure, so the exceptions use this bank of the vector
        // base.
        core.state.writeVBAR(0x8000, CoreStateRuvel::NonSecureBank);
        test.raise(core.state);
        EXPECT_EQ(core.state.getCPSR(), test.status) << test.rule;
        EXPECT_EQ(core.state.pc, test.vector) << test.rule;
        EXPECT_EQ(core.state.r[14], test.link) << test.rule;
        EXPECT_EQ(core.state.banked.spsr, test.saved) << test.rule;
    }
}

// An AArch64 kernel has vectors for exceptions from AArch32, at offset 0x600.
TEST(AArch32State, ApplicationsUseTheVectorsForAArch32)
{
    // Only EL0 may use AArch32 here, so a supervisor call changes to AArch64 on its way to EL1.
    CoreAR core([](CoreFeatures &features) { features.max32BitEL = 0; });
    core.state.writeVbar(0x10000, 1);
    core.enter(user);
    core.state.raiseSupervisorCall(4, 0x46000000);
    EXPECT_EQ(core.state.pc, 0x10600u);
    EXPECT_EQ(core.state.readElr(1), 0x4004u);
    EXPECT_EQ(core.state.readSpsr(1), user);
}
