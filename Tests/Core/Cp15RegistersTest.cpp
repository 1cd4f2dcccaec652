#include "Core/StateRuvel/RuvelCore.h"
#include "Core/SystemRegisters/SysCoproc.h"

#include <gtest/gtest.h>

namespace {

struct Unit {
    std::uint32_t get(std::uint32_t bank) const { return values[bank]; }
    void set(std::uint32_t value, std::uint32_t bank) { values[bank] = value; }
    AccessOutcome refuse(std::uint32_t) { return AccessOutcome::Refused; }
    std::uint32_t values[2] = {0x10, 0x11};
};

// MRC p15, 0, R0, c12, c0, 0 and the matching MCR.
constexpr std::uint32_t mrcVbar = 0xEE1C0F10, mcrVbar = 0xEE0C0F10;
constexpr Cp15Encoding vbar = Cp15Encoding::fromInstruction(mrcVbar);

struct Cp15RegistersTest : testing::Test {
    Cp15RegistersTest() { registers.attachCore(core.state); }

    // AArch32 at EL3 has a copy of the register for each security state.
    RuvelCore core{[](CoreFeatures &features) { features.max32BitEL = 3; }};
    SysCoproc registers;
    Unit unit;
};

}

TEST_F(Cp15RegistersTest, ReadsOfUndefinedEncodingsAreMarked)
{
    std::uint32_t value = 5;
    EXPECT_EQ(registers.readCP15(mrcVbar, value), AccessOutcome::Undefined);
    EXPECT_EQ(value, 0xDEADDEAD);
}

TEST_F(Cp15RegistersTest, AArch64EL3LeavesOneCopy)
{
    SystemRegisterAccessControl *rule = registers.controls().rwFromEL1.get();
    registers.addRegister32("VBAR", vbar, cp15Register<std::uint32_t, &Unit::get, &Unit::set>({rule}, {rule}, &unit));
    EXPECT_EQ(registers.writeCP15(mcrVbar, 0x20), AccessOutcome::Allowed);
    EXPECT_EQ(unit.values[0], 0x10u);
    EXPECT_EQ(unit.values[1], 0x20u);
    EXPECT_TRUE(registers.findRegister32(vbar)->isBanked());
}

TEST_F(Cp15RegistersTest, HypervisorTrapsByPrimaryRegister)
{
    registers.addRegister32("VBAR", vbar, cp15Register<std::uint32_t, &Unit::get>({}, {}, &unit));
    core.state.hstr = 1 << 1;
    core.enter(5);
    std::uint32_t value;
    EXPECT_EQ(registers.readCP15(mrcVbar, value), AccessOutcome::Allowed) << "trapping c1 doesn't concern c12";
}

TEST_F(Cp15RegistersTest, OutcomeOfAnInstructionReachesTheCore)
{
    registers.addRegister32("OPERATION", vbar, cp15Register<std::uint32_t, nullptr, &Unit::refuse>({}, {}, &unit));
    EXPECT_EQ(registers.writeCP15(mcrVbar, 0), AccessOutcome::Refused);
    EXPECT_FALSE(registers.findRegister32(vbar)->isBanked());
}
