// Tests accesses to the system registers of AArch32 (coprocessor 15), with registers of the test's own.

#include "Core/StateRuvel/CoreAR.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

using Register = SystemRegisterHandler<std::uint32_t>;
using Values = std::uint32_t[2];

std::uint32_t readBank(void *values, std::uint32_t bank) { return (*static_cast<Values *>(values))[bank]; }
AccessOutcome writeBank(void *values, std::uint32_t value, std::uint32_t bank)
{
    (*static_cast<Values *>(values))[bank] = value;
    return AccessOutcome::Allowed;
}
AccessOutcome refuse(void *, std::uint32_t, std::uint32_t) { return AccessOutcome::Refused; }

// MRC p15, 0, R0, c12, c0, 0 and the matching MCR.
constexpr std::uint32_t mrcVbar = 0xEE1C0F10, mcrVbar = 0xEE0C0F10;
constexpr Cp15Encoding vbar = Cp15Encoding::fromInstruction(mrcVbar);

struct Cp15RegistersTest : testing::Test {
    Cp15RegistersTest() { registers.attachCore(core.state); }

    // A core that can use AArch32 at EL3, so that registers have a copy for each security state.
    CoreAR core{[](CoreFeatures &features) { features.max32BitEL = 3; }};
    SysCoproc registers;
    Values values = {0x10, 0x11};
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
    const SystemRegisterAccessList rules{&fromLevels<1>};
    registers.addRegister32("VBAR", vbar, std::make_shared<Register>(rules, rules, &values, readBank, writeBank, true));
    EXPECT_EQ(registers.writeCP15(mcrVbar, 0x20), AccessOutcome::Allowed);
    EXPECT_EQ(values[0], 0x10u);
    EXPECT_EQ(values[1], 0x20u);
    EXPECT_TRUE(registers.findRegister32(vbar)->isBanked());
}

TEST_F(Cp15RegistersTest, HypervisorTrapsByPrimaryRegister)
{
    registers.addRegister32("VBAR", vbar, std::make_shared<Register>(SystemRegisterAccessList(), SystemRegisterAccessList(), &values, readBank, nullptr, true));
    core.state.hstr = 1 << 1;
    core.enter(5);
    std::uint32_t value;
    EXPECT_EQ(registers.readCP15(mrcVbar, value), AccessOutcome::Allowed) << "trapping c1 doesn't concern c12";
}

TEST_F(Cp15RegistersTest, OutcomeOfAnInstructionReachesTheCore)
{
    registers.addRegister32("OPERATION", vbar, std::make_shared<Register>(SystemRegisterAccessList(), SystemRegisterAccessList(), nullptr, nullptr, refuse, false));
    EXPECT_EQ(registers.writeCP15(mcrVbar, 0), AccessOutcome::Refused);
    EXPECT_FALSE(registers.findRegister32(vbar)->isBanked());
}
