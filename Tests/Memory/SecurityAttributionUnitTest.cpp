// Tests which security state an address of an M-profile core belongs to, as software and the platform say.

#include "Memory/PMSA/SecurityAttributionUnit.h"

#include "Bus/CommonRAM.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using Unit = SecurityAttributionUnit;

// Flags in the third word of the platform's answer. The bits below them hold the number of the
// platform's region, such as the 7 in isRegion | nonSecure | 7.
constexpr std::uint64_t isRegion = 0x100, nonSecure = 0x200, callable = 0x400, exempt = 0x800;

// The unit reads the platform's answer for an address from a bus, where the test has put it into memory.
struct SecurityAttributionUnitTest : testing::Test {
    SecurityAttributionUnitTest()
    {
        answers.memoryControl.setFillPattern(0, 0);
        kq::connectPorts(unit.getPlatform().port, answers.findPort("qxbus_s"));
    }
    // Puts three words at the very address that the unit will ask about: the first and last
    // address of the region, then its flags.
    void answer(std::uint32_t address, std::uint64_t first, std::uint64_t last, std::uint64_t flags)
    {
        const std::uint64_t words[] = {first, last, flags};
        std::memcpy(answers.memoryControl.getWriteStorage(address, nullptr), words, sizeof words);
    }
    // RNR has to be written first, because it selects the region that RBAR and RLAR then change.
    // Bit 0 of RLAR enables the region, bit 0 of CTRL the whole unit.
    void setRegion(std::uint32_t number, std::uint32_t base, std::uint32_t limit)
    {
        unit.writeSauRnr(number);
        unit.writeSauRbar(base);
        unit.writeSauRlar(limit | 1);
        unit.writeSauCtrl(1);
    }

    const MProfileFeatures features{.attributedRegions = std::vector<MProfileFeatures::AttributedRegion>(4)};
    qx::CommonRAM answers{"idau", nullptr, 0xFFFFF};
    Unit unit{features};
};

}

TEST_F(SecurityAttributionUnitTest, TheMoreSecureAnswerHolds)
{
    constexpr std::uint32_t ofSoftware[] = {0x10000, 0x20000, 0x30000}; // Secure, Non-secure callable, Non-secure
    // With isRegion | callable, for example, the platform says Secure but callable. Software's
    // Non-secure at 0x30000 then becomes NonSecureCallable, while its Secure at 0x10000 stays. An
    // exempt address ignores software altogether.
    const struct {
        std::uint64_t flags;
        Unit::Kind expected[3];
    } cases[] = {
        {isRegion, {Unit::Secure, Unit::SecureByPlatform, Unit::SecureByPlatform}},
        {isRegion | callable, {Unit::Secure, Unit::NonSecureCallable, Unit::NonSecureCallable}},
        {isRegion | nonSecure, {Unit::Secure, Unit::NonSecureCallable, Unit::NonSecure}},
        {isRegion | exempt, {Unit::Exempt, Unit::Exempt, Unit::Exempt}},
        {0, {Unit::Secure, Unit::NonSecureCallable, Unit::NonSecure}},
    };
    // Bit 1 of the limit makes the region callable. No region covers 0x10000, which leaves it
    // Secure.
    setRegion(0, 0x20000, 0x2FFE2);
    setRegion(1, 0x30000, 0x3FFE0);
    for (const auto &[flags, expected] : cases) {
        for (std::uint32_t i = 0; i < 3; ++i) {
            answer(ofSoftware[i], ofSoftware[i], ofSoftware[i] + 0xFFF, flags);
            // The unit keeps answers, and would otherwise judge these addresses by the flags of
            // the previous case.
            unit.forgetPlatform();
            EXPECT_EQ(unit.attributionOf(ofSoftware[i], true).kind, expected[i]) << std::hex << flags << " " << ofSoftware[i];
        }
    }
}

TEST_F(SecurityAttributionUnitTest, AsksOnceForEachRegion)
{
    answer(0x1000, 0x1000, 0x2FFF, isRegion | nonSecure | 7);
    // Bit 1 without bit 0: software's unit is off and calls everything Non-secure, so the platform
    // alone decides.
    unit.writeSauCtrl(2);
    EXPECT_EQ(unit.attributionOf(0x1004, true).platformRegion, 7u);
    answer(0x1000, 0x1000, 0x2FFF, isRegion | 8);
    // 0x2FFC lies in the region from 0x1000 to 0x2FFF that is already known, so the changed answer
    // isn't read until forgetPlatform.
    EXPECT_EQ(unit.attributionOf(0x2FFC, true).kind, Unit::NonSecure);
    // The edge is the first address after the region, here 0x2FFF + 1.
    EXPECT_EQ(unit.edgeBehind(0x2000), 0x3000u);
    unit.forgetPlatform();
    EXPECT_EQ(unit.attributionOf(0x1004, true).kind, Unit::SecureByPlatform);
    answer(0x3000, 0x3000, 0x8FFF, 0); // the platform leaves this to software
    EXPECT_EQ(unit.edgeBehind(0x3000), 0x9000u);
}
