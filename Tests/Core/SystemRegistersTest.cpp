// Tests how a core's system registers are defined, found by their encodings, checked and saved, with a few registers of the test's own.

#include "Core/State/TestCoreState.h"
#include "Core/SystemRegisters/StandardAccessControls.h"
#include "Core/SystemRegisters/SysCoproc.h"
#include "Core/SystemRegisters/SystemRegisterTemplates.h"
#include "Debug/Checkpoint/JSONSerialization.h"
#include "Features/CoreFeatures.h"

#include <gtest/gtest.h>

namespace {

// An access rule that gives the same answer to every read
struct Rule : SystemRegisterAccessControl {
    explicit Rule(AccessOutcome outcome)
        : outcome(outcome)
    {
    }
    AccessOutcome checkRead(bool, unsigned) override { return outcome; }
    AccessOutcome outcome;
};

struct SystemRegistersTest : testing::Test {
    SystemRegistersTest() { registers.attachCore(core); }

    static constexpr std::uint32_t key = SysRegEncoding{3, 0, 1, 0, 2}.key();

    CoreFeatures features;
    TestCoreState core{features};
    SysCoproc registers;
    std::uint64_t value = 0x12; // contents of a test's register, unless that is constant
};

}

TEST_F(SystemRegistersTest, RegisterIsFoundByItsEncoding)
{
    registers.addRuvelRegister("UNIT", "A register of the unit", key,
                                  std::make_shared<UnitRegister64>(
                                      SystemRegisterAccessList{&fromLevels<1>}, 32, &value, [](void *value) { return *static_cast<std::uint64_t *>(value); },
                                      [](void *value, std::uint64_t written) { *static_cast<std::uint64_t *>(value) = written & 0xFF; }));
    EXPECT_EQ(registers.writeRuvelRegister(key, 0x1234), AccessOutcome::Allowed);
    std::uint64_t read = 0;
    EXPECT_EQ(registers.readRuvelRegister(key, read), AccessOutcome::Allowed);
    EXPECT_EQ(read, 0x34u);
    EXPECT_EQ(registers.findRuvelRegister(key)->getWidth(), 32u);
    EXPECT_EQ(registers.readRuvelRegister(key + 1, read), AccessOutcome::Ignored);
    EXPECT_EQ(registers.checkSystemRegisterAccess(key + 1, true), AccessOutcome::Undefined);
}

TEST_F(SystemRegistersTest, FirstDefinitionOfAnEncodingWins)
{
    auto &first = registers.addRuvelRegister("FIRST", "", key, std::make_shared<ConstantRegister64>(SystemRegisterAccessList{}, 1));
    auto &second = registers.addRuvelRegister("SECOND", "", key, std::make_shared<ConstantRegister64>(SystemRegisterAccessList{}, 2));
    EXPECT_EQ(&first, &second);
    EXPECT_EQ(second.getName(), "FIRST");
}

TEST_F(SystemRegistersTest, AccessIsCheckedAtTheCurrentLevel)
{
    registers.addRuvelRegister("ID", "", key, std::make_shared<ConstantRegister64>(
                                                  SystemRegisterAccessList{&fromLevels<1, never>}, 7));
    const struct {
        unsigned level;
        AccessOutcome read, write;
    } cases[] = {
        {0, AccessOutcome::Undefined, AccessOutcome::Undefined},
        {1, AccessOutcome::Allowed, AccessOutcome::Undefined},
        {3, AccessOutcome::Allowed, AccessOutcome::Undefined},
    };
    for (auto &test : cases) {
        core.exceptionLevel = static_cast<std::uint8_t>(test.level);
        EXPECT_EQ(registers.checkSystemRegisterAccess(key, true), test.read) << "EL" << test.level;
        EXPECT_EQ(registers.checkSystemRegisterAccess(key, false), test.write) << "EL" << test.level;
    }
}

TEST_F(SystemRegistersTest, OlderCheckpointsMayLackARegister)
{
    RuvelSystemRegister &reg = registers.addRuvelRegister("LATER", "", key, std::make_shared<KeptRegister<std::uint64_t>>(SystemRegisterAccessList{}, value, ~0ull, Keeping{}));
    cp::JSONSerialization<cp::SerializationMode::Write> writer(nullptr);
    reg.serialize(writer);
    cp::JSONSerialization<cp::SerializationMode::Read> older(nullptr), same(nullptr, writer.getDocument());
    value = 0x34;
    reg.serialize(older);
    EXPECT_EQ(value, 0x34u);
    reg.serialize(same);
    EXPECT_EQ(value, 0x12u);
}

TEST(SystemRegisterAccessList, FirstRuleThatObjectsDecides)
{
    Rule allowed(AccessOutcome::Allowed), toEl2(AccessOutcome::TrapToEl2), toEl3(AccessOutcome::TrapToEl3);
    EXPECT_EQ((SystemRegisterAccessList{&allowed, &toEl2, nullptr, &toEl3}.checkRead(false, 1)), AccessOutcome::TrapToEl2);
    EXPECT_EQ((SystemRegisterAccessList{&toEl3, &toEl2}.checkRead(false, 1)), AccessOutcome::TrapToEl3);
    EXPECT_EQ(SystemRegisterAccessList{}.checkRead(false, 1), AccessOutcome::Allowed);
}

TEST(SysRegEncoding, SyndromeNamesTheInstruction)
{
    // MRS X2 from op0 3, op1 0, CRn 1, CRm 0, op2 0: exception class 0x18, IL set.
    EXPECT_EQ((SysRegEncoding{3, 0, 1, 0, 0}.syndrome(2, true)), 0x62300441u);
}
